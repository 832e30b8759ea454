#include "platform/media/quicktime/movie_writer.h"

#include <gtest/gtest.h>

extern "C" {
#include <libavutil/cpu.h>
}

#include <cmath>
#include <fstream>
#include <numbers>
#include <random>

#include "platform/base/file.h"
#include "platform/media/quicktime/codes.h"
#include "platform/media/quicktime/encoders.h"
#include "platform/media/quicktime/flatten.h"
#include "tests/support/child.h"
#include "tests/support/media_tools.h"
#include "tests/support/test_folder.h"

namespace {

constexpr int Rate = 25;
constexpr int SoundRate = 44100;

std::string LettersOf(DWORD code) {
    std::string letters;
    for (int i = 24; i >= 0; i -= 8) letters += static_cast<char>(code >> i);
    return letters;
}

/// A calm film: colours that run into each other, and a square that moves.
struct CalmFilm {
    int width, height;

    int Stride() const { return (width * 3 + 3) / 4 * 4; }
    BITMAPINFOHEADER Header() const {
        return {.biSize = sizeof(BITMAPINFOHEADER),
                .biWidth = width,
                .biHeight = height,
                .biPlanes = 1,
                .biBitCount = 24,
                .biSizeImage = static_cast<DWORD>(Stride() * height)};
    }
    /// Blue, green and red.
    std::array<BYTE, 3> Pixel(int x, int y, int number) const {
        const int left = (width / 8 + number) % width, side = width / 4 + 1;
        if (x >= left && x < left + side && y >= height / 4 && y < height / 4 + side) return {40, 90, 200};
        return {static_cast<BYTE>(60 + 120 * x / width), static_cast<BYTE>(50 + 130 * y / height),
                static_cast<BYTE>(200 - 100 * x / width)};
    }
    std::vector<BYTE> Bits(int number) const {
        std::vector<BYTE> bits(static_cast<std::size_t>(Stride()) * height);
        for (int y = 0; y < height; ++y)
            for (int x = 0; x < width; ++x) {
                const auto pixel = Pixel(x, y, number);
                std::copy(pixel.begin(), pixel.end(), bits.begin() + (height - 1 - y) * Stride() + x * 3);
            }
        return bits;
    }
    /// Of decoded red, green and blue bytes; 1000 when they are the same.
    double Likeness(const std::string& decoded, int count) const {
        double sum = 0;
        std::size_t place = 0;
        for (int i = 0; i < count; ++i)
            for (int y = 0; y < height; ++y)
                for (int x = 0; x < width; ++x) {
                    const auto pixel = Pixel(x, y, i);
                    for (int k = 2; k >= 0; --k) {
                        const int error = static_cast<BYTE>(decoded[place++]) - pixel[static_cast<std::size_t>(k)];
                        sum += error * error;
                    }
                }
        return sum == 0 ? 1000 : 10 * std::log10(255.0 * 255 * static_cast<double>(place) / sum);
    }
};

/// Tells what it made of a film.
const ChildRole coder("coder", [](const std::vector<std::string>&) {
    const CalmFilm film{352, 240};
    const PictureEncoder encoder =
        OpenPictureEncoder({.code = MovieCode("avc1"), .width = film.width, .height = film.height, .rate = Rate});
    PictureFeed feed(film.Header(), encoder.form);
    std::string coded;
    const auto take = [&](const PacketPtr& packet) {
        coded.append(reinterpret_cast<const char*>(packet->data), packet->size);
    };
    for (int i = 0; i < 50; ++i) {
        std::vector<BYTE> bits = film.Bits(i * i % 170);
        for (std::size_t place = 0; place < bits.size(); ++place) bits[place] ^= (place + i * 21) * place >> 9 & 31;
        encoder.coder->Encode(feed.NextFrame(bits.data(), i), take);
    }
    encoder.coder->Encode(nullptr, take);
    std::printf("%zu %zx", coded.size(), std::hash<std::string>()(coded));
    return 0;
});

class Movies : public testing::Test {
protected:
    /// With a tone beside the pictures, both of a second unless said otherwise.
    HRESULT Write(const CalmFilm& film, PictureCompression pictures, const SoundCompression& sound, MovieStyle style,
                  bool isStreamed = false, int count = Rate) {
        const UniqueFile movie(Create("movie.tmp")), finished(Create("film.mov"));
        const auto writer = MovieWriter::Create(movie.get(), isStreamed);
        const WAVEFORMATEX format{WAVE_FORMAT_PCM, 2, SoundRate, SoundRate * 4, 4, 16, 0};
        std::size_t tone = 0, picture = 0;
        pictures.width = film.width;
        pictures.height = film.height;
        pictures.rate = Rate;
        HRESULT hr = writer->AddSound(format, sound, &tone);
        if (SUCCEEDED(hr)) hr = writer->AddPictures(film.Header(), pictures, &picture);
        std::vector<SHORT> samples(std::size_t{SoundRate} * 2 * count / Rate);
        for (std::size_t i = 0; i < samples.size(); ++i)
            samples[i] = static_cast<SHORT>(12000 * std::sin(static_cast<double>(i / 2) * 0.05));
        if (SUCCEEDED(hr)) hr = writer->WriteSound(tone, samples.data(), static_cast<DWORD>(samples.size() * 2));
        if (SUCCEEDED(hr)) hr = writer->EndTrack(tone);
        for (int i = 0; i < count && SUCCEEDED(hr); ++i)
            hr = writer->WritePicture(picture, nullptr, film.Bits(i).data());
        if (SUCCEEDED(hr)) hr = writer->EndTrack(picture);
        if (SUCCEEDED(hr)) hr = writer->Finish();
        if (SUCCEEDED(hr)) hr = FlattenMovie(movie.get(), finished.get(), style, {}, [](double) { return true; });
        return hr;
    }
    /// The samples as players have them when they were a song in AAC.
    std::vector<SHORT> InAac(const std::vector<SHORT>& samples, WORD channels) {
        {
            const UniqueFile movie(Create("film.mov"));
            const auto writer = MovieWriter::Create(movie.get(), false);
            const auto block = static_cast<WORD>(channels * 2);
            std::size_t track = 0;
            EXPECT_EQ(writer->AddSound({WAVE_FORMAT_PCM, channels, SoundRate, SoundRate * DWORD{block}, block, 16, 0},
                                       {MovieCode("mp4a"), SoundRate, channels, 16, 0}, &track),
                      S_OK);
            EXPECT_EQ(writer->WriteSound(track, samples.data(), static_cast<DWORD>(samples.size() * 2)), S_OK);
            EXPECT_EQ(writer->EndTrack(track), S_OK);
            EXPECT_EQ(writer->Finish(), S_OK);
        }
        const std::string bytes = DecodedBytes(Film(), "-f s16le");
        const auto* const decoded = reinterpret_cast<const SHORT*>(bytes.data());
        return {decoded, decoded + bytes.size() / 2};
    }
    UniqueFile Create(const std::string& name) const {
        return UniqueFile(CreateFile(folder.Path(name).c_str(), GENERIC_READ | GENERIC_WRITE, FILE_SHARE_READ, nullptr,
                                     CREATE_ALWAYS, 0, nullptr));
    }
    std::string Film() const { return folder.Native("film.mov"); }

    const TestFolder folder;
    static constexpr SoundCompression Plain{MovieCode("sowt"), SoundRate, 2, 16, 0};
};

TEST_F(Movies, EveryCompressorKeepsThePictures) {
    for (const PictureCompressor& compressor : PictureCompressors())
        for (const CalmFilm film : {CalmFilm{176, 144}, CalmFilm{161, 99}, CalmFilm{320, 240}}) {
            SCOPED_TRACE(LettersOf(compressor.code) + " " + std::to_string(film.width));
            ASSERT_EQ(Write(film, {.code = compressor.code, .pixelAspect = 1.5}, Plain, MovieStyle::FastStart), S_OK);
            EXPECT_EQ(DecodingErrors(Film()), "");
            EXPECT_EQ(ProbeStream(Film(), "v:0", "sample_aspect_ratio,nb_read_frames"), "3:2|25");
            const std::string crop =
                "-vf format=rgb24,crop=" + std::to_string(film.width) + ":" + std::to_string(film.height) + ":0:0";
            const double likeness = film.Likeness(DecodedBytes(Film(), crop + " -f rawvideo -pix_fmt rgb24"), Rate);
            const bool isExact = compressor.code == MovieCode("raw ") || compressor.code == MovieCode("rle ") ||
                                 compressor.code == MovieCode("png ");
            EXPECT_GE(likeness, isExact ? 1000 : 30);
        }
}

TEST_F(Movies, PlayersThatOverlookTheShapeOfPixelsShowTheFilmRight) {
    ASSERT_EQ(Write({160, 120}, {.code = MovieCode("SVQ1"), .pixelAspect = 1.5}, Plain, MovieStyle::FastStart), S_OK);
    std::string film = folder.Read("film.mov");
    const std::size_t shape = film.find("pasp");
    ASSERT_NE(shape, std::string::npos);
    folder.Write("film.mov", film.replace(shape, 4, "free"));
    EXPECT_EQ(ProbeStream(Film(), "v:0", "width,sample_aspect_ratio"), "160|3:2");
}

/// Players go by the size where a film doesn't say how its colours are coded.
TEST_F(Movies, LargePicturesHaveTheColoursOfHighDefinition) {
    for (const DWORD code : {MovieCode("SVQ1"), MovieCode("mp4v"), MovieCode("avc1")}) {
        const PictureEncoder encoder = OpenPictureEncoder({.code = code, .width = 160, .height = 720, .rate = Rate});
        EXPECT_EQ(encoder.form.colours.matrix, ColourMatrix::Bt709) << LettersOf(code);
    }
}

TEST_F(Movies, WhatWasInMemoryBeforeChangesNoFilm) {
    const auto coded = [](const std::string& byte) {
        return OutputOf("ASAN_OPTIONS=$ASAN_OPTIONS:max_malloc_fill_size=1000000000:malloc_fill_byte=" + byte + ' ' +
                        ChildCommandLine("coder"));
    };
    const std::string film = coded("85");
    EXPECT_GT(std::atoi(film.c_str()), 1000) << film;
    EXPECT_EQ(coded("170"), film);
}

TEST_F(Movies, EveryCompressorTakesTheOddRatesOfPhones) {
    for (const PictureCompressor& compressor : PictureCompressors())
        EXPECT_NO_THROW(OpenPictureEncoder({.code = compressor.code, .width = 320, .height = 240, .rate = 29.8742}))
            << LettersOf(compressor.code);
}

/// The encoder would end the process with the first picture.
TEST_F(Movies, SorensonRefusesPicturesThatAreTooLarge) {
    EXPECT_NO_THROW(OpenPictureEncoder({.code = MovieCode("SVQ1"), .width = 3840, .height = 1984, .rate = Rate}));
    EXPECT_THROW(OpenPictureEncoder({.code = MovieCode("SVQ1"), .width = 3840, .height = 2160, .rate = Rate}),
                 MediaFailure);
}

/// What is coded side by side can't see what its neighbours took. Behind busy scenes pictures would fall into blocks.
TEST_F(Movies, SorensonPicturesAreTheSameOnOneProcessorAndOnMany) {
    const CalmFilm film{160, 120};
    const int group = 15, count = 20 * group, busyFrom = 5 * group + 7, busyTo = 8 * group;
    const auto sizesOn = [&](int processors) {
        av_cpu_force_count(processors);
        const PictureEncoder encoder = OpenPictureEncoder({.code = MovieCode("SVQ1"),
                                                           .width = film.width,
                                                           .height = film.height,
                                                           .rate = Rate,
                                                           .keyFrameRate = group,
                                                           .dataRate = 30000});
        av_cpu_force_count(0);
        PictureFeed feed(film.Header(), encoder.form);
        std::vector<double> sizes(count / group);
        int taken = 0;
        const auto take = [&](const PacketPtr& packet) {
            EXPECT_EQ(packet->pts, taken);
            EXPECT_EQ((packet->flags & AV_PKT_FLAG_KEY) != 0, taken % group == 0);
            sizes[taken++ / group] += packet->size;
        };
        std::minstd_rand random;
        for (int i = 0; i < count; ++i) {
            std::vector<BYTE> bits = film.Bits(i);
            if (i >= busyFrom && i < busyTo)
                for (BYTE& value : bits) value ^= random() >> 8 & 63;
            encoder.coder->Encode(feed.NextFrame(bits.data(), i), take);
        }
        encoder.coder->Encode(nullptr, take);
        EXPECT_EQ(taken, count);
        return sizes;
    };
    const std::vector<double> one = sizesOn(1), many = sizesOn(8);
    for (std::size_t i = 0; i < one.size(); ++i) EXPECT_NEAR(many[i] / one[i], 1, 0.15) << "group " << i;
}

TEST_F(Movies, QualityTellsTheSize) {
    for (const DWORD code :
         {MovieCode("jpeg"), MovieCode("rpza"), MovieCode("SVQ1"), MovieCode("mp4v"), MovieCode("avc1")}) {
        std::size_t sizes[3];
        for (DWORD i = 0; i < 3; ++i) {
            ASSERT_EQ(Write({176, 144}, {.code = code, .quality = i * HighestQuality / 2}, Plain, MovieStyle::Plain),
                      S_OK);
            sizes[i] = folder.Read("film.mov").size();
        }
        EXPECT_LT(sizes[0], sizes[1]) << LettersOf(code);
        EXPECT_LT(sizes[1], sizes[2]) << LettersOf(code);
    }
}

TEST_F(Movies, EverySoundCompressorKeepsTheLength) {
    for (const SoundCompressor& compressor : SoundCompressors())
        for (const WORD channels : {WORD{1}, WORD{2}}) {
            SCOPED_TRACE(LettersOf(compressor.code));
            ASSERT_EQ(Write({64, 48}, {.code = MovieCode("jpeg")}, {compressor.code, SoundRate, channels, 16, 0},
                            MovieStyle::FastStart),
                      S_OK);
            EXPECT_EQ(DecodingErrors(Film()), "");
            // Decoders give the rest of the last packet, too.
            EXPECT_GE(DecodedBytes(Film(), "-vn -ac 1 -f s16le").size(), std::size_t{SoundRate} * 2);
            EXPECT_NEAR(std::stod(ProbeStream(Film(), "a:0", "duration")), 1, 0.0015);
        }
}

TEST_F(Movies, SongsEndWithTheirLastSampleBetweenTwoMilliseconds) {
    InAac(std::vector<SHORT>(10'042), 1);
    EXPECT_EQ(ProbeStream(Film(), "a:0", "duration_ts"), "10042");
}

TEST_F(Movies, ALoudSoundEndsWithoutAClick) {
    constexpr int end = 8500;
    std::vector<SHORT> samples(SoundRate * 2);
    for (int i = 0; i < end * 2; ++i) samples[i] = static_cast<SHORT>(18500 * std::sin(i / 2 * 1.13982));
    const std::vector<SHORT> decoded = InAac(samples, 2);
    ASSERT_GE(decoded.size(), samples.size());
    int worst = 0;
    for (int i = end; i < SoundRate * 2; ++i) worst = std::max(worst, std::abs(decoded[i] - samples[i]));
    EXPECT_LT(worst, 5000);
}

/// FFmpeg's quicker search has less noise, but cuts the peaks of such tones.
TEST_F(Movies, ALoudToneStaysClear) {
    std::vector<SHORT> samples(SoundRate * 2);
    for (int i = 0; i < SoundRate * 2; ++i)
        samples[i] = static_cast<SHORT>(29000 * std::sin(i / 2 * 1000 * 2 * std::numbers::pi / SoundRate));
    const std::vector<SHORT> decoded = InAac(samples, 2);
    ASSERT_GE(decoded.size(), samples.size());
    double noise = 0;
    for (std::size_t i = 0; i < samples.size(); ++i) noise += std::pow(decoded[i] - samples[i], 2);
    EXPECT_LT(std::sqrt(noise / SoundRate / 2), 1000);
}

TEST_F(Movies, ASoundThatIsThereAtOnceBeginsWithoutAClick) {
    for (const WORD channels : {WORD{1}, WORD{2}}) {
        const SoundCompression aac{MovieCode("mp4a"), SoundRate, channels, 16, channels * 64000u};
        ASSERT_EQ(Write({64, 48}, {.code = MovieCode("jpeg")}, aac, MovieStyle::FastStart), S_OK);
        const std::string decoded = DecodedBytes(Film(), "-vn -ac 1 -f s16le");
        ASSERT_GE(decoded.size(), 4000u);
        double worst = 0;
        for (int i = 0; i < 2000; ++i)
            worst = std::max(worst,
                             std::abs(reinterpret_cast<const SHORT*>(decoded.data())[i] - 12000 * std::sin(i * 0.05)));
        EXPECT_LT(worst, 500);
    }
}

TEST_F(Movies, EachStyleOpens) {
    const std::pair<MovieStyle, std::string> styles[] = {
        {MovieStyle::Plain, "wide"}, {MovieStyle::FastStart, "moov"}, {MovieStyle::CompressedHeader, "moov"}};
    std::string sounds[3], pictures[3];
    for (std::size_t i = 0; i < 3; ++i) {
        // MPEG-4, since the coder of H.264 may choose other bits the next time.
        ASSERT_EQ(Write({64, 48}, {.code = MovieCode("mp4v")}, {MovieCode("mp4a"), SoundRate, 2, 16, 0},
                        styles[i].first, false, 100),
                  S_OK);
        const std::string film = folder.Read("film.mov");
        EXPECT_EQ(film.substr(4, 8), "ftypqt  ") << "sites refuse it as unknown data";
        EXPECT_EQ(film.substr(24, 4), styles[i].second);
        EXPECT_EQ(DecodingErrors(Film()), "");
        sounds[i] = DecodedBytes(Film(), "-vn -f s16le");
        pictures[i] = DecodedBytes(Film(), "-an -f rawvideo");
    }
    EXPECT_FALSE(pictures[0].empty());
    EXPECT_TRUE(sounds[0] == sounds[1] && sounds[1] == sounds[2]);
    EXPECT_TRUE(pictures[0] == pictures[1] && pictures[1] == pictures[2]);
}

TEST_F(Movies, StreamedOnesHaveHintsOrFail) {
    ASSERT_EQ(Write({64, 48}, {.code = MovieCode("avc1")}, Plain, MovieStyle::FastStart, true), S_OK);
    EXPECT_EQ(DecodingErrors(Film()), "");
    EXPECT_EQ(ProbeStream(Film(), "2", "codec_tag_string"), "rtp ");
    EXPECT_EQ(Write({64, 48}, {.code = MovieCode("rpza")}, Plain, MovieStyle::FastStart, true), E_FAIL);
}

TEST_F(Movies, OnlyHintsNeedThePicturesOfH264InTurn) {
    for (const bool isStreamed : {false, true}) {
        ASSERT_EQ(Write({64, 48}, {.code = MovieCode("avc1")}, Plain, MovieStyle::FastStart, isStreamed), S_OK);
        EXPECT_EQ(ProbeStream(Film(), "v:0", "has_b_frames") == "0", isStreamed) << "in turn they take more";
    }
}

}  // namespace
