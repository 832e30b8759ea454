#include "plugins/quicktime/read_file.h"

#include <gtest/gtest.h>

#include <array>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <random>

#include "kernel/runtime/results.h"
#include "platform/base/text.h"
#include "plugins/framework/side_file.h"
#include "plugins/quicktime/read_class.h"
#include "plugins/quicktime/streams.h"
#include "tests/support/gray_film.h"

namespace {

std::string Number(std::size_t number, int bytes) {
    std::string text;
    while (bytes-- > 0) text += static_cast<char>(number >> 8 * bytes);
    return text;
}

/// Keeps the pictures' own times, in so many ticks a second, which the encoder takes for their rate: it would leave
/// them no bits. FFmpeg has no length for the last one.
std::string OwnTimes(int ticks, double last) {
    const std::string rate = std::to_string(ticks);
    return " -c:v libx264 -qp 10 -fps_mode passthrough -enc_time_base:v 1/" + rate + " -video_track_timescale " + rate +
           " -bsf:v setts=pts=PTS:dts=DTS:duration=" + std::to_string(std::lround(last * ticks));
}

/// How a track's header says where its pictures' columns and rows go.
std::string Matrix(int a, int b, int c, int d) {
    const auto fixed = [](int number) { return Number(static_cast<std::size_t>(number) << 16, 4); };
    return fixed(a) + fixed(b) + fixed(0) + fixed(c) + fixed(d);
}

/// The header of a movie whose data lie in another file: the path is that of an old desktop, of which the last parts
/// count.
std::string WithDataIn(const std::string& path, std::size_t parts, const std::string& atoms) {
    std::string out;
    for (std::size_t at = 0, size = 0; at + 8 <= atoms.size(); at += size) {
        size = 0;
        for (std::size_t i = 0; i < 4; ++i) size = size << 8 | static_cast<BYTE>(atoms[at + i]);
        const std::string type = atoms.substr(at + 4, 4);
        std::string body = atoms.substr(at + 8, size - 8);
        if (type == "moov" || type == "trak" || type == "mdia" || type == "minf" || type == "dinf")
            body = WithDataIn(path, parts, body);
        if (type == "dref") {
            const std::string alias = std::string(10, '\0') + "\4Disk" + std::string(23 + 12 + 1 + 63 + 16, '\0') +
                                      Number(1, 2) + Number(parts, 2) + std::string(16, '\0') + Number(2, 2) +
                                      Number(path.size(), 2) + path + std::string(path.size() % 2, '\0') +
                                      Number(0xFFFF, 2) + Number(0, 2);
            body = Number(1, 8) + Number(alias.size() + 12, 4) + "alis" + Number(0, 4) + alias;
        }
        out += Number(body.size() + 8, 4) + type + body;
    }
    return out;
}

/// Films of gray numbers, 25 or 29.97 a second, and their sound.
class QTReading : public testing::Test {
protected:
    ComPtr<IQvReadFile> Open(const std::string& name) {
        ComPtr<IQvReadFile> file;
        EXPECT_EQ(reader->CreateInstance(file.Out(), INVALID_HANDLE_VALUE, ToWide(folder.Path(name)).c_str(), 1), S_OK);
        return file;
    }
    template <typename Stream>
    static ComPtr<Stream> StreamOf(const ComPtr<IQvReadFile>& file, DWORD kind) {
        ComPtr<IQvFileStream> stream;
        EXPECT_EQ(file->GetStream(stream.Out(), static_cast<LONG>(kind), 0, 0, 0, 0), S_OK);
        return stream.As<Stream>();
    }
    static std::vector<int> NumbersOf(const ComPtr<IQvReadFile>& file) {
        const auto pictures = StreamOf<IQvVideoStream>(file, QVSTREAM_VIDEO);
        std::vector<int> numbers;
        std::vector<BYTE> plain(GrayFilmWidth * GrayFilmHeight * 3);
        void* bits = nullptr;
        for (LONGLONG i = 0; pictures->ReadFrame(i, &bits, nullptr, nullptr, nullptr, nullptr, 0, nullptr) == S_OK;
             ++i) {
            for (std::size_t k = 0; k < plain.size(); ++k) plain[k] = static_cast<BYTE*>(bits)[k / 3 * 4 + k % 3];
            numbers.push_back(GrayNumber(plain.data()));
            pictures->UnlockFrame(1);
        }
        return numbers;
    }
    /// Where the tone begins, in samples.
    static int BeginOfSound(const ComPtr<IQvReadFile>& file) {
        const auto sound = StreamOf<IQvAudioStream>(file, QVSTREAM_AUDIO);
        const WAVEFORMATEX* format = nullptr;
        sound->GetFormatPointers(&format, nullptr);
        std::vector<SHORT> samples(std::size_t{format->nSamplesPerSec} * format->nChannels);
        DWORD read = 0;
        sound->ReadSamples(0, samples.data(), format->nSamplesPerSec, &read);
        const auto loud = std::ranges::find_if(samples, [](SHORT sample) { return std::abs(sample) > 200; });
        return static_cast<int>(loud - samples.begin()) / format->nChannels;
    }
    void Copy(const std::string& from, const std::string& arguments, const std::string& to) const {
        ASSERT_EQ(MakeFilm("-i " + folder.Native(from) + " -c copy " + arguments + " " + folder.Native(to)), "");
    }

    const TestFolder folder;
    const ComPtr<CQTReadClass> reader = ComPtr<CQTReadClass>::Adopt(new CQTReadClass);
};

TEST_F(QTReading, NoPictureIsLostAndSoundStaysInStep) {
    constexpr const char* coding = "-c:v libx264 -bf 2 -c:a aac";
    MakeGrayFilm(folder.Native("plain.mov"), "30000/1001", 4, coding);
    Copy("plain.mov", "-movflags frag_keyframe+empty_moov", "pieces.mov");
    Copy("plain.mov", "-movflags frag_keyframe+delay_moov+default_base_moof+global_sidx", "index.mov");
    MakeGrayFilm(folder.Native("uneven.mov"), "25", 4,
                 "-vf settb=1/1000,setpts='PTS+mod(N*7\\,11)' -c:a aac" + OwnTimes(16000, 0.04));
    for (const std::string name : {"plain.mov", "pieces.mov", "index.mov", "uneven.mov"}) {
        SCOPED_TRACE(name);
        const ComPtr<IQvReadFile> file = Open(name);
        EXPECT_EQ(NumbersOf(file), GrayNumbers(0, name == "uneven.mov" ? 100 : 120));
        EXPECT_LT(BeginOfSound(file), 100);
    }
}

TEST_F(QTReading, WhatTheMovieHidesStaysHidden) {
    MakeGrayFilm(folder.Native("whole.mov"), "25", 4, "-c:v libx264 -bf 2 -g 250 -c:a aac");
    ASSERT_EQ(MakeFilm("-ss 1.6 -i " + folder.Native("whole.mov") + " -c copy " + folder.Native("cut.mov")), "");
    EXPECT_EQ(NumbersOf(Open("cut.mov")), GrayNumbers(40, 60));
}

TEST_F(QTReading, PausesLeaveAllPictures) {
    MakeGrayFilm(folder.Native("pause.mov"), "25", 4,
                 "-vf setpts='PTS+(gte(N\\,50)*4+gte(N\\,99)*2)/TB' -bf 0 -an" + OwnTimes(12800, 0.04));
    std::vector<int> wanted = GrayNumbers(0, 50);
    wanted.insert(wanted.end(), 100, wanted.back());
    const std::vector<int> rest = GrayNumbers(50, 49);
    wanted.insert(wanted.end(), rest.begin(), rest.end());
    wanted.insert(wanted.end(), 50, wanted.back());
    wanted.push_back(GrayNumbers(99, 1)[0]);
    EXPECT_EQ(NumbersOf(Open("pause.mov")), wanted);

    MakeGrayFilm(folder.Native("pause.gif"), "10", 2,
                 "-vf settb=1/100,setpts='N*10+gte(N\\,7)*100' -fps_mode passthrough -an");
    wanted = GrayNumbers(0, 20);
    wanted.insert(wanted.begin() + 7, 10, 6);
    EXPECT_EQ(NumbersOf(Open("pause.gif")), wanted);
}

TEST_F(QTReading, PhoneFilmsKeepAllPictures) {
    const std::pair<std::string, std::string> films[] = {
        {"fewer a second when the light fades", "N*20+max(N-120\\,0)*5"},
        {"half a frame behind the sound, and not quite steady", "N*20+10+(gt(N\\,0)*(mod(N\\,3)-1))"},
        {"half a frame behind the first picture, and not quite steady", "N*20+gt(N\\,0)*(29+mod(N\\,3))"},
        {"wandering from an early first picture on", "N*20+gt(N\\,0)*(7+7*sin(N*N))"},
        {"with a gap where one was dropped, and not quite steady", "(N+gte(N\\,60))*20+mod(N\\,2)"},
    };
    for (const auto& [what, times] : films) {
        MakeGrayFilm(folder.Native("film.mov"), "30", 10,
                     "-vf settb=1/600,setpts='" + times + "' -bf 0 -c:a aac" + OwnTimes(600, 0.04));
        std::vector<int> numbers = NumbersOf(Open("film.mov"));
        numbers.erase(std::ranges::unique(numbers).begin(), numbers.end());
        EXPECT_EQ(numbers, GrayNumbers(0, 300)) << what;
    }
}

TEST_F(QTReading, SlidesStayForTheirOwnTime) {
    const std::vector<std::tuple<std::string, int, std::vector<double>>> films{
        {"-vf setpts=N*5/TB", 12800, {5, 5, 5, 1}},
        {"-vf settb=1/1000,setpts='(N*4+gte(N\\,2)*3.4)/TB'", 12800, {4, 7.4, 4, 1}},
        {"-vf settb=1/1000,setpts='(N*4+gte(N\\,2)*3.4)/TB'", 12800, {4, 7.4, 4, 0.04}},
        {"-frames:v 1 -vf setpts=N", 1, {40}},
    };
    for (const auto& [arguments, ticks, lengths] : films) {
        SCOPED_TRACE(arguments);
        MakeGrayFilm(folder.Native("slides.mov"), "1", 4, arguments + " -an" + OwnTimes(ticks, lengths.back()));
        const ComPtr<IQvReadFile> file = Open("slides.mov");
        double rate = 0;
        StreamOf<IQvVideoStream>(file, QVSTREAM_VIDEO)->GetFrameRate(&rate);
        const std::vector<int> numbers = NumbersOf(file);
        EXPECT_EQ(numbers.back(), static_cast<int>(lengths.size()) - 1);
        for (std::size_t i = 0; i < lengths.size(); ++i)
            EXPECT_NEAR(std::ranges::count(numbers, static_cast<int>(i)) / rate, lengths[i], 0.1) << i;
    }
}

TEST_F(QTReading, TracksCountFromTheFilmsBeginning) {
    MakeGrayFilm(folder.Native("plain.mov"), "25", 2, "-c:v libx264 -c:a pcm_s16le");
    ASSERT_EQ(MakeFilm("-i " + folder.Native("plain.mov") + " -itsoffset 0.5 -i " + folder.Native("plain.mov") +
                       " -map 0:v -map 1:a -c copy " + folder.Native("late.mov")),
              "");
    EXPECT_NEAR(BeginOfSound(Open("late.mov")), 24000, 30);
    EXPECT_EQ(NumbersOf(Open("late.mov")), GrayNumbers(0, 50));
}

TEST_F(QTReading, FilmsWithTheirMiddleCutOutBeginAtTheirFirstPicture) {
    MakeGrayFilm(folder.Native("plain.mov"), "25", 4, "-c:v libx264 -bf 0 -g 250 -sc_threshold 0 -an");
    ASSERT_EQ(MakeFilm("-itsoffset 1 -i " + folder.Native("plain.mov") + " -c copy -movie_timescale 1000 " +
                       "-video_track_timescale 12800 " + folder.Native("late.mov")),
              "");
    // The pause and the film become its first ten pictures and its third second.
    std::string film = folder.Read("late.mov");
    const std::size_t edits = film.find("elst") + 8;
    ASSERT_EQ(film.substr(edits, 4), Number(2, 4));
    const auto edit = [](std::size_t length, std::size_t from) {
        return Number(length, 4) + Number(from * 12800, 4) + Number(0x10000, 4);
    };
    folder.Write("cut.mov", film.replace(edits + 4, 24, edit(400, 0) + edit(1000, 2)));
    std::vector<int> numbers = NumbersOf(Open("cut.mov")), wanted = GrayNumbers(0, 10);
    std::ranges::copy(GrayNumbers(50, 25), std::back_inserter(wanted));
    ASSERT_GE(numbers.size(), wanted.size());
    numbers.resize(wanted.size());
    EXPECT_EQ(numbers, wanted);
}

TEST_F(QTReading, FilmsBehindSubtitlesAndUprightOnes) {
    folder.Write("text.srt", "1\n00:00:00,500 --> 00:00:01,000\nHello\n");
    MakeGrayFilm(folder.Native("plain.mov"), "25", 1, "-c:v libx264 -c:a aac");
    ASSERT_EQ(MakeFilm("-i " + folder.Native("text.srt") + " -i " + folder.Native("plain.mov") +
                       " -map 0 -map 1 -c copy -c:s mov_text " + folder.Native("film.mov")),
              "");
    std::string film = folder.Read("film.mov");
    const std::size_t matrix = film.rfind("tkhd", film.find("vmhd")) + 4 + 40;
    folder.Write("film.mov", film.replace(matrix, 20, Matrix(0, 1, -1, 0)));
    const ComPtr<IQvReadFile> file = Open("film.mov");
    DWORD kind = 0;
    LONG number = -1;
    EXPECT_EQ(file->GetStreamKind(0, &kind, &number), S_OK);
    EXPECT_EQ(kind, 8U);
    EXPECT_EQ(file->FindStream(0, QVSTREAM_VIDEO, &number), S_OK);
    EXPECT_EQ(number, 1);
    BITMAPINFOHEADER format{};
    DWORD needed = 0;
    const auto pictures = StreamOf<IQvVideoStream>(file, QVSTREAM_VIDEO);
    EXPECT_EQ(pictures->GetFormat(reinterpret_cast<BITMAPINFO*>(&format), sizeof format, &needed, nullptr, 0, nullptr),
              S_OK);
    EXPECT_EQ(format.biWidth, GrayFilmHeight);
    EXPECT_EQ(format.biHeight, GrayFilmWidth);
}

/// Phones lay their films on the side, or mirror them. Low ones turned upright stay films of standard definition.
TEST_F(QTReading, PicturesStandAsTheirMatrixSays) {
    constexpr int width = 640, height = 96;
    ASSERT_EQ(MakeFilm("-f lavfi -i testsrc=s=640x96:r=5:d=0.2 -c:v libx264 -qp 0 -pix_fmt yuv420p " +
                       folder.Native("plain.mov")),
              "");
    const std::string plain = folder.Read("plain.mov");
    const std::size_t matrix = plain.find("tkhd") + 4 + 40;
    for (const auto& [a, b, c, d] : {std::array{1, 0, 0, 1},
                                     {0, 1, -1, 0},
                                     {-1, 0, 0, -1},
                                     {0, -1, 1, 0},
                                     {-1, 0, 0, 1},
                                     {1, 0, 0, -1},
                                     {0, 1, 1, 0},
                                     {0, -1, -1, 0}}) {
        SCOPED_TRACE(std::to_string(a) + " " + std::to_string(b) + " " + std::to_string(c) + " " + std::to_string(d));
        std::string film = plain;
        film.replace(matrix, 20, Matrix(a, b, c, d));
        folder.Write("film.mov", film);
        const std::string wanted =
            DecodedBytes(folder.Native("film.mov"), "-frames:v 1 -vf vflip -pix_fmt bgr0 -f rawvideo");
        ASSERT_EQ(wanted.size(), width * height * 4U);
        const auto pictures = StreamOf<IQvVideoStream>(Open("film.mov"), QVSTREAM_VIDEO);
        void* bits = nullptr;
        ASSERT_EQ(pictures->ReadFrame(0, &bits, nullptr, nullptr, nullptr, nullptr, 0, nullptr), S_OK);
        int difference = 0;
        for (std::size_t i = 0; i < wanted.size(); ++i)
            if (i % 4 != 3) difference += std::abs(static_cast<BYTE*>(bits)[i] - static_cast<BYTE>(wanted[i]));
        EXPECT_LT(difference, width * height * 3 * 3);
        pictures->UnlockFrame(1);
    }
}

TEST_F(QTReading, PlainPixelsKeepTheirColoursAndRows) {
    constexpr const char* picture = "-f lavfi -i testsrc=s=161x40:r=5:d=1,format=rgb24 -pix_fmt ";
    const auto bitsOf = [&](const std::string& coding) {
        EXPECT_EQ(MakeFilm(picture + coding + " " + folder.Native("film.mov")), "");
        const auto pictures = StreamOf<IQvVideoStream>(Open("film.mov"), QVSTREAM_VIDEO);
        void* bits = nullptr;
        EXPECT_EQ(pictures->ReadFrame(3, &bits, nullptr, nullptr, nullptr, nullptr, 0, nullptr), S_OK);
        const std::string copy(static_cast<const char*>(bits), 161 * 40 * 4);
        pictures->UnlockFrame(1);
        return copy;
    };
    EXPECT_TRUE(bitsOf("rgb24 -c:v rawvideo") == bitsOf("rgb24 -c:v png"));
    EXPECT_TRUE(bitsOf("pal8 -c:v rawvideo") == bitsOf("pal8 -c:v png"));
}

TEST_F(QTReading, PicturesSayWhetherTheyMayBeTransparent) {
    for (const auto& [pixels, alpha] : {std::pair{"argb", -1}, {"rgb24", 0}}) {
        const std::string coding = std::string("-f lavfi -i testsrc=s=32x16:r=5:d=1 -c:v qtrle -pix_fmt ") + pixels;
        ASSERT_EQ(MakeFilm(coding + " " + folder.Native("film.mov")), "");
        QVVIDEO_FORMAT_EXTRA extra{};
        DWORD needed = 0;
        const auto pictures = StreamOf<IQvVideoStream>(Open("film.mov"), QVSTREAM_VIDEO);
        EXPECT_EQ(pictures->GetFormat(nullptr, 0, &needed, &extra, sizeof extra, &needed), S_OK);
        EXPECT_EQ(extra.alpha, alpha) << pixels;
    }
}

TEST_F(QTReading, KeyFramesAreGivenAsTheyAreStored) {
    MakeGrayFilm(folder.Native("keys.mov"), "25", 1, "-c:v mjpeg -an");
    MakeGrayFilm(folder.Native("others.mov"), "25", 1, "-c:v libx264 -an");
    const ComPtr<IQvReadFile> keys = Open("keys.mov"), others = Open("others.mov");
    void *bits = nullptr, *bytes = nullptr;
    const QVVIDEO_COMPRESSED_FORMAT* format = nullptr;
    DWORD size = 0;
    LONG length = 0;
    const auto read = [&](const ComPtr<IQvVideoStream>& stream, const QVVIDEO_COMPRESSED_FORMAT* wanted) {
        return stream->ReadFrame(7, &bits, &length, nullptr, nullptr, nullptr, QVREADFRAME_COMPRESSED, wanted);
    };
    const auto pictures = StreamOf<IQvVideoStream>(keys, QVSTREAM_VIDEO);
    pictures->GetCompressedFormat(&format, &size);
    EXPECT_EQ(size, 88U);
    ASSERT_EQ(read(pictures, format), S_OK);
    ASSERT_EQ(pictures->GetCompressedFrameInfo(7, &bytes), S_OK);
    const std::string stored(static_cast<const char*>(bits), *static_cast<DWORD*>(bytes));
    EXPECT_EQ(length, static_cast<LONG>(stored.size()));
    pictures->UnlockFrame(1);
    EXPECT_EQ(pictures->GetCompressedFrameInfo(7, &bytes), S_FALSE) << "it is held no more";
    EXPECT_EQ(stored, OutputOf("ffmpeg -v quiet -nostdin -i " + folder.Native("keys.mov") +
                               " -c copy -ss 0.28 -frames:v 1 -f mjpeg -"));
    QVVIDEO_COMPRESSED_FORMAT wider = *format;
    ++wider.width;
    EXPECT_EQ(read(pictures, &wider), S_FALSE);
    EXPECT_EQ(read(pictures, nullptr), S_FALSE);
    const auto mixed = StreamOf<IQvVideoStream>(others, QVSTREAM_VIDEO);
    mixed->GetCompressedFormat(&format, &size);
    EXPECT_EQ(read(mixed, format), S_FALSE);
}

TEST_F(QTReading, SoundIsTheSameFromAnywhere) {
    struct {
        const char* coding;
        WORD bits;
    } const codings[] = {{"aac -aac_pns 0", 16}, {"libmp3lame", 16}, {"adpcm_ima_qt", 16}, {"pcm_u8", 8},
                         {"pcm_s24le", 24},      {"pcm_s32be", 32},  {"pcm_mulaw", 16}};
    for (const auto& coding : codings) {
        SCOPED_TRACE(coding.coding);
        ASSERT_EQ(MakeFilm("-f lavfi -i aevalsrc='sin(t*t*900)*0.7|sin(t*700)*0.5:d=4:s=44100' -c:a " +
                           std::string(coding.coding) + " " + folder.Native("sound.mov")),
                  "");
        const ComPtr<IQvReadFile> file = Open("sound.mov");
        const auto sound = StreamOf<IQvAudioStream>(file, QVSTREAM_AUDIO);
        const WAVEFORMATEX* format = nullptr;
        LONGLONG count = 0;
        sound->GetFormatPointers(&format, nullptr);
        sound->GetSampleCount(&count);
        EXPECT_NEAR(static_cast<double>(count), 4 * 44100, 63);  // some codecs fill their last packet up
        EXPECT_EQ(format->wBitsPerSample, coding.bits);
        const std::size_t block = format->nBlockAlign;
        std::vector<BYTE> whole(static_cast<std::size_t>(count) * block), part(1000 * block);
        DWORD read = 0;
        ASSERT_EQ(sound->ReadSamples(0, whole.data(), static_cast<DWORD>(count), &read), S_OK);
        std::mt19937 random;
        for (int i = 0; i < 20; ++i) {
            const std::size_t place = random() % (static_cast<std::size_t>(count) - 1000);
            ASSERT_EQ(sound->ReadSamples(static_cast<LONGLONG>(place), part.data(), 1000, &read), S_OK);
            ASSERT_EQ(std::memcmp(part.data(), whole.data() + place * block, part.size()), 0) << place;
        }
        EXPECT_EQ(sound->ReadSamples(count, part.data(), 1000, &read), S_FALSE);
        EXPECT_EQ(read, 0U);
    }
}

TEST_F(QTReading, DataCanLieInAnotherFile) {
    std::filesystem::create_directory(folder.Native("media"));
    MakeGrayFilm(folder.Native("media/data.mov"), "25", 2, "-c:v libx264 -c:a aac");
    std::filesystem::copy(folder.Native("media/data.mov"), folder.Native("../outside.mov"));
    const std::string whole = folder.Read("media/data.mov");
    const std::string header = whole.substr(whole.rfind("moov") - 4);
    folder.Write("film.mov", WithDataIn("Disk:films:media:data.mov", 2, header));
    const ComPtr<IQvReadFile> file = Open("film.mov");
    EXPECT_EQ(NumbersOf(file), GrayNumbers(0, 50));
    DWORD flags = 0;
    StreamOf<IQvAudioStream>(file, QVSTREAM_AUDIO)->GetFlags(&flags);
    EXPECT_EQ(flags, 5U);
    // Out of the movie's folder nothing is opened.
    folder.Write("film.mov", WithDataIn("Disk:films:..:outside.mov", 2, header));
    EXPECT_EQ(NumbersOf(Open("film.mov")), std::vector<int>());
    std::filesystem::remove(folder.Native("../outside.mov"));
}

TEST_F(QTReading, AFilmThatWasCutOffIsNoShorterFilm) {
    MakeGrayFilm(folder.Native("film.mov"), "25", 8, "-c:v libx264 -g 25 -c:a pcm_s16le -movflags faststart");
    const std::string whole = folder.Read("film.mov");
    folder.Write("film.mov", whole.substr(0, whole.size() / 2));
    const ComPtr<IQvReadFile> file = Open("film.mov");
    void* bits = nullptr;
    EXPECT_TRUE(FAILED(StreamOf<IQvVideoStream>(file, QVSTREAM_VIDEO)
                           ->ReadFrame(180, &bits, nullptr, nullptr, nullptr, nullptr, 0, nullptr)));
    SHORT samples[200];
    DWORD read = 0;
    EXPECT_TRUE(FAILED(StreamOf<IQvAudioStream>(file, QVSTREAM_AUDIO)->ReadSamples(48000 * 6, samples, 100, &read)));
}

TEST_F(QTReading, RefusesWhatIsNoMovie) {
    folder.Write("list.mov", "#EXTM3U\n#EXTINF:1,\nplain.mov\n");
    folder.Write("text.mov", "moov, said the cow");
    folder.Write("empty.mov", "");
    MakeGrayFilm(folder.Native("mpeg.mov"), "25", 1, "-f mpeg");
    folder.Write("lines.srt", "1\n00:00:00,500 --> 00:00:01,000\nHello\n");
    ASSERT_EQ(MakeFilm("-i " + folder.Native("lines.srt") + " -c:s mov_text " + folder.Native("lines.mov")), "");
    for (const std::string name : {"list.mov", "text.mov", "empty.mov", "mpeg.mov", "lines.mov"})
        EXPECT_EQ(reader->CheckFile(ToWide(folder.Path(name)).c_str()), QV_E_FORMAT) << name;
}

TEST_F(QTReading, KnowsMoviesByTheirFirstAtoms) {
    const std::pair<std::string, HRESULT> headers[] = {
        {"....mdat........", S_OK},      {"....moov....mvhd", S_OK},      {"....moov....cmov", S_OK},
        {"....wide....mdat", S_OK},      {"....wide....moov", QV_E_OPEN}, {"....free....mvhd", S_OK},
        {"....ftyp....qt  ", QV_E_OPEN}, {"GIF89a..........", QV_E_OPEN}};
    for (const auto& [header, wanted] : headers)
        EXPECT_EQ(reader->CheckHeader(INVALID_HANDLE_VALUE, header.data(), 16, 0), wanted) << header;
}

TEST_F(QTReading, TextsAndMarkersLieBesideTheMovie) {
    MakeGrayFilm(folder.Native("film.mov"), "25", 1,
                 "-c:v libx264 -an -f mp4 -movflags use_metadata_tags -metadata title=own -metadata composer=me "
                 "-metadata com.apple.quicktime.creationdate=2026");
    const ComPtr<IQvReadFile> file = Open("film.mov");
    ComPtr<IQvSummaryInfo> summary;
    WCHAR text[64];
    file->GetSummary(summary.Out());
    EXPECT_EQ(summary->GetText(FourCC("ICMT"), text, 64), QV_E_NOTFOUND);
    EXPECT_EQ(summary->GetText(FourCC("INAM"), text, 64), S_OK);
    EXPECT_EQ(std::u16string(text), u"own") << "without a side file";

    struct Rows final : SummaryRows {};
    const auto rows = ComPtr<Rows>::Adopt(new Rows);
    rows->texts = {{FourCC("INAM"), u"Größe 日本"}};
    rows->markers = {{5'000'000, 0, false, u"here"}};
    ASSERT_EQ(QvMetadata_Write(folder.Path("film.mov"), false, true, 44100, rows.Get()), S_OK);
    summary.Reset();
    file->Close();
    ASSERT_EQ(file->Open(0, 0), S_OK);
    file->GetSummary(summary.Out());
    EXPECT_EQ(summary->GetText(FourCC("INAM"), text, 64), S_OK);
    EXPECT_EQ(std::u16string(text), u"Größe 日本");
    EXPECT_EQ(summary->GetText(FourCC("IART"), text, 64), S_OK);
    EXPECT_EQ(std::u16string(text), u"me") << "which the side file doesn't hold";
    EXPECT_EQ(summary->GetText(FourCC("ICRD"), text, 64), S_OK);
    EXPECT_EQ(std::u16string(text), u"2026") << "as phones name it";
    ComPtr<IStream> markers;
    summary->GetMarkers(markers.Out());
    const std::vector<MarkerRow> read = ReadMarkerRows(markers.Get());
    ASSERT_EQ(read.size(), 1U);
    EXPECT_EQ(read[0].start, 5'000'000);
}

TEST(QTSession, IsAskedOnceAndStaysAway) {
    static int questions = 0;
    ResetQuickTimeSession([] { return ++questions > 1; });
    const auto first = ComPtr<CQTReadClass>::Adopt(new CQTReadClass),
               second = ComPtr<CQTReadClass>::Adopt(new CQTReadClass);
    EXPECT_EQ(second->CheckFile(u"C:\\any.mov"), QV_E_NOQUICKTIME);
    EXPECT_EQ(questions, 1);
    ResetQuickTimeSession([] { return true; });
}

}  // namespace
