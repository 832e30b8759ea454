#include <gmock/gmock.h>

#include <atomic>
#include <cmath>
#include <cstring>
#include <random>

#include "platform/base/clock.h"
#include "platform/media/ffmpeg/decoded_sound.h"
#include "platform/media/ffmpeg/film_writer.h"
#include "platform/media/ffmpeg/picture_feed.h"
#include "platform/media/ffmpeg/releases.h"
#include "platform/media/ffmpeg/sound_feed.h"
#include "platform/media/ffmpeg/steady_pictures.h"
#include "platform/media/ffmpeg/steady_sound.h"
#include "tests/support/full_disk.h"
#include "tests/support/gray_film.h"

// Films as other programs make them, films that were damaged, and what goes into an encoder.

namespace {

constexpr const char* Readers = "mov,asf";
constexpr AVRational Rate{25, 1};

std::int64_t BeginOf(const std::string& path) {
    const MediaContainer container(path.c_str(), Readers);
    return av_rescale_q(container->streams[0]->start_time, container->streams[0]->time_base, AV_TIME_BASE_Q);
}

int NumberOf(const ComPtr<DecodedPicture>& picture) {
    std::vector<BYTE> bits(GrayFilmWidth * GrayFilmHeight * 3);
    return picture && picture->CopyBits(bits.data(), 24) == S_OK ? GrayNumber(bits.data()) : -1;
}

struct SourceCase {
    const char* name;
    const char* coding;
};

class Sources : public testing::TestWithParam<SourceCase> {};

TEST_P(Sources, GiveEachPictureFromAnywhere) {
    const TestFolder folder;
    const std::string path = folder.Path(GetParam().name);
    MakeGrayFilm(folder.Native(GetParam().name), "25", 8, std::string("-an ") + GetParam().coding);
    SteadyPictures pictures(path.c_str(), {Readers, 0, BeginOf(path)}, Rate);
    std::mt19937 random(1);
    for (int i = 0; i < 60; ++i) {
        const auto number = static_cast<int>(random() % 200);
        ASSERT_EQ(NumberOf(pictures.Read(number)), number % GrayShades) << number;
        ASSERT_EQ(pictures.Read(number).Get(), pictures.Read(number).Get());
    }
    EXPECT_EQ(NumberOf(pictures.Read(1000)), 199 % GrayShades) << "the last one stays";
}

INSTANTIATE_TEST_SUITE_P(
    All, Sources,
    testing::Values(SourceCase{"open.mov", "-c:v libx264 -bf 3 -x264-params open-gop=1:keyint=30:scenecut=0"},
                    SourceCase{"pieces.mp4", "-c:v libx264 -bf 2 -g 25 -movflags frag_keyframe+empty_moov"},
                    SourceCase{"sparse.wmv", "-c:v wmv2 -g 150"}, SourceCase{"old.mov", "-c:v mpeg4 -bf 2 -g 60"}),
    [](const auto& info) { return std::string(info.param.name, std::strchr(info.param.name, '.')); });

/// What was lost stays lost, and what comes behind it keeps its time.
TEST(Tracks, DamageMovesNothing) {
    const TestFolder folder;
    for (const auto& [name, coding] :
         {std::pair{"film.wmv", "-c:v wmv2 -g 12 -c:a wmav2"}, {"film.mov", "-c:v mpeg4 -g 12 -c:a aac"}}) {
        SCOPED_TRACE(name);
        MakeGrayFilm(folder.Native(name), "25", 8, coding);
        const std::string path = folder.Path(name);
        const std::int64_t begin = BeginOf(path);
        std::string bytes = folder.Read(name);
        for (std::size_t i = bytes.size() * 2 / 5; i < bytes.size() / 2; ++i)
            bytes[i] = static_cast<char>(i * 7919 >> 3);
        folder.Write(name, bytes);
        SteadyPictures pictures(path.c_str(), {Readers, 0, begin}, Rate);
        for (int number = 0; number < 200; ++number) {
            const int shown = NumberOf(pictures.Read(number));
            const bool isLost = number >= 70 && number < 125;
            EXPECT_TRUE(isLost || shown == number % GrayShades) << number << " shows " << shown;
        }
        SteadySound sound(path.c_str(), {Readers, 1, begin}, 2, 1);
        int offset = 0;
        std::int64_t samples = 0;
        while (sound.At(samples, &offset)) samples += 100;
        EXPECT_NEAR(static_cast<double>(samples), 8 * 48000, 48000 / 10);
    }
}

/// A frame that began in the packet before has the time of the next one. Those of speech last for 60 ms.
TEST(Tracks, SoundWhoseTimesWanderHasNoGaps) {
    const TestFolder folder;
    ASSERT_EQ(MakeFilm("-f lavfi -i sine=r=8000:d=3 -c:a wmav2 -b:a 32k "
                       "-bsf:a 'setts=time_base=1/1000:ts=64*N+60*mod(N\\,2)' '" +
                       folder.Native("speech.wma") + "'"),
              "");
    SteadySound sound(folder.Path("speech.wma").c_str(), {Readers, 0}, 2, 1);
    int offset = 0;
    for (int position = 2000; position < 20000; position += 40) {
        ASSERT_TRUE(sound.At(position, &offset));
        ASSERT_GE(offset, 0) << position;
    }
}

/// Whatever a file holds, reading it ends: the sanitizers watch.
TEST(Tracks, DamagedFilesAreReadOrRefused) {
    const TestFolder folder;
    std::mt19937 random(1);
    for (const auto& [name, coding] : {std::pair{"film.wmv", "-c:v wmv2 -g 12 -c:a wmav2"},
                                       {"film.mov", "-c:v libx264 -bf 2 -g 12 -c:a aac -movflags faststart"}}) {
        MakeGrayFilm(folder.Native(name), "25", 1, coding);
        const std::string whole = folder.Read(name);
        const std::string path = folder.Path(name);
        for (int i = 0; i < 60; ++i) {
            std::string bytes = whole;
            const std::size_t reach = i % 2 ? bytes.size() : std::min<std::size_t>(bytes.size(), 2000);
            for (int k = 0; k < 12; ++k) bytes[random() % reach] = static_cast<char>(random());
            if (i % 3 == 0) bytes.resize(random() % bytes.size());
            folder.Write(name, bytes);
            for (const int track : {0, 1}) try {
                    SteadyPictures pictures(path.c_str(), {Readers, track}, Rate);
                    for (const int number : {0, 1, 2, 20, 5, 100000}) NumberOf(pictures.Read(number));
                } catch (const MediaFailure&) {
                }
            try {
                SteadySound sound(path.c_str(), {Readers, 1}, 2, 1);
                int offset = 0;
                for (const int position : {0, 1000, 2000, 40000, 10, 100000000}) sound.At(position, &offset);
            } catch (const MediaFailure&) {
            }
        }
    }
}

CodecPtr Encoder(const char* name, const auto& set) {
    CodecPtr codec(CheckMedia(avcodec_alloc_context3(CheckMedia(avcodec_find_encoder_by_name(name)))));
    codec->time_base = {1, 25};
    codec->framerate = Rate;
    codec->flags |= AV_CODEC_FLAG_GLOBAL_HEADER;
    set(*codec);
    CheckMedia(avcodec_open2(codec.get(), nullptr, nullptr));
    return codec;
}

CodecPtr PictureEncoder(const char* name, int width, int height, AVPixelFormat format) {
    return Encoder(name, [&](AVCodecContext& codec) {
        codec.width = width;
        codec.height = height;
        codec.pix_fmt = format;
    });
}

CodecPtr SoundEncoder(const char* name, int channels) {
    return Encoder(name, [&](AVCodecContext& codec) {
        codec.sample_fmt = *SampleFormatsOf(*codec.codec);
        codec.sample_rate = 48000;
        codec.time_base = {1, 48000};
        codec.bit_rate = 128000;
        av_channel_layout_default(&codec.ch_layout, channels);
    });
}

TEST(Tracks, AFullDiskIsToldAsOne) {
    const TestFolder folder;
    for (const char* container : {"asf", "mov"}) {
        const UniqueFile file(CreateFile(folder.Path(container).c_str(), GENERIC_READ | GENERIC_WRITE, 0, nullptr,
                                         CREATE_ALWAYS, 0, nullptr));
        const FullDisk disk(200000);
        try {
            MediaOutput output(file.get(), container, MediaOutput::Order::ByTime);
            FilmWriter writer([&](std::size_t track, PacketPtr packet) { output.Write(track, std::move(packet)); });
            auto coder = std::make_unique<CodecCoder>(PictureEncoder("mjpeg", 320, 240, AV_PIX_FMT_YUVJ420P));
            const BITMAPINFOHEADER header{sizeof(BITMAPINFOHEADER), 320, 240, 1, 24};
            PictureFeed feed(header, FormFor(coder->Codec()));
            output.AddTrack(*coder);
            output.WriteHeader();
            writer.AddTrack(std::move(coder));
            std::vector<BYTE> bits(320 * 240 * 3);
            for (int frame = 0; frame < 200; ++frame) {
                for (std::size_t i = 0; i < bits.size(); ++i) bits[i] = static_cast<BYTE>((i * 7919 + frame * i) >> 5);
                writer.Add(0, feed.NextFrame(bits.data(), frame));
            }
            writer.Finish();
            output.Finish();
            ADD_FAILURE() << container;
        } catch (const MediaFailure& failure) {
            EXPECT_EQ(ResultOf(failure), MakeHresult(0x8004E002)) << container;
        }
    }
}

/// Holds all frames back, and is never through with them.
class EndlessCoder final : public TrackCoder {
public:
    void Describe(AVStream&) const override {}
    AVRational Unit() const override { return av_inv_q(Rate); }
    void Encode(FramePtr frame, const TakePacket&) override {
        for (; !frame && !isGivenUp_; Sleep(1)) reached_ += 0.001;
    }
    void GiveUp() override { isGivenUp_ = true; }
    double Reached() const override { return reached_; }

private:
    std::atomic<bool> isGivenUp_ = false;
    std::atomic<double> reached_ = 0;
};

TEST(Tracks, TellHowFarTheyAreAndCanBeGivenUpUntilTheLastPicture) {
    std::vector<double> heard;
    FilmWriter writer([](std::size_t, PacketPtr) {},
                      [&](std::size_t, double seconds) {
                          heard.push_back(seconds);
                          return seconds < 0.5;
                      });
    writer.AddTrack(std::make_unique<EndlessCoder>());
    for (int i = 0; i < 5; ++i) {
        FramePtr frame = NewFrame();
        frame->pts = i;
        writer.Add(0, std::move(frame));
    }
    try {
        writer.Finish();
        ADD_FAILURE();
    } catch (const MediaFailure& failure) {
        EXPECT_EQ(ResultOf(failure), MEDIA_E_CANCELLED);
    }
    EXPECT_TRUE(std::ranges::is_sorted(heard));
    EXPECT_GE(std::ranges::count_if(heard, [](double seconds) { return seconds > 0.1; }), 3);
}

double LoudnessOf(const AVFrame& frame, int channel) {
    std::vector<std::int16_t> samples(frame.nb_samples * 2);
    CopySamples(frame, 0, frame.nb_samples, {2, 16}, samples.data());
    double sum = 0;
    for (int i = 0; i < frame.nb_samples; ++i) sum += std::abs(samples[i * 2 + channel] / 32768.0);
    return sum / frame.nb_samples;
}

/// Of any form, in the samples and frames of any encoder, and as loud as before.
TEST(SoundFeeds, KeepLoudnessAndLength) {
    for (const char* name : {"aac", "pcm_s16le", "libtwolame", "libmp3lame"})
        for (const int channels : {1, 2})
            for (const WORD bits : {8, 16, 24}) {
                SCOPED_TRACE(std::string(name) + " " + std::to_string(channels) + " " + std::to_string(bits));
                const CodecPtr encoder = SoundEncoder(name, 2);
                const auto block = static_cast<WORD>(channels * bits / 8);
                const WAVEFORMATEX wave{WAVE_FORMAT_PCM, static_cast<WORD>(channels), 48000, 0, block, bits, 0};
                SoundFeed feed(wave, *encoder);
                // A square wave at half of what there is.
                std::vector<BYTE> samples;
                for (int i = 0; i < 5000 * channels; ++i) {
                    const int level = i / channels / 50 % 2 ? 1 << 30 : -(1 << 30);
                    for (int byte = 4 - bits / 8; byte < 4; ++byte)
                        samples.push_back(static_cast<BYTE>((level >> 8 * byte) + (bits == 8 ? 128 : 0)));
                }
                feed.Add(samples.data(), static_cast<DWORD>(samples.size()));
                feed.End();
                int count = 0;
                while (const FramePtr frame = feed.NextFrame()) {
                    EXPECT_EQ(frame->pts, count);
                    EXPECT_EQ(frame->format, encoder->sample_fmt);
                    for (const int channel : {0, 1}) EXPECT_NEAR(LoudnessOf(*frame, channel), 0.5, 0.001);
                    count += frame->nb_samples;
                }
                EXPECT_EQ(count, 5000);
            }
}

/// Voices are in the middle one.
TEST(SoundFeeds, TakeEachOfThreeChannels) {
    const CodecPtr encoder = SoundEncoder("pcm_s16le", 2);
    for (const int only : {0, 1, 2}) {
        SoundFeed feed({WAVE_FORMAT_PCM, 3, 48000, 288000, 6, 16, 0}, *encoder);
        std::vector<std::int16_t> samples(3 * 1024);
        for (std::size_t i = only; i < samples.size(); i += 3) samples[i] = 10000;
        feed.Add(samples.data(), static_cast<DWORD>(samples.size() * sizeof samples[0]));
        const FramePtr frame = feed.NextFrame();
        ASSERT_TRUE(frame);
        EXPECT_GT(LoudnessOf(*frame, 0) + LoudnessOf(*frame, 1), 0.1) << only;
    }
}

/// Its last samples wait in the converter until the end.
TEST(SoundFeeds, KeepTheLengthAtAnotherRate) {
    const CodecPtr encoder = SoundEncoder("pcm_s16le", 1);
    SoundFeed feed({WAVE_FORMAT_PCM, 1, 24000, 48000, 2, 16, 0}, *encoder);
    const std::vector<std::int16_t> samples(24000, 1000);
    feed.Add(samples.data(), 48000);
    feed.End();
    int count = 0;
    while (const FramePtr frame = feed.NextFrame()) count += frame->nb_samples;
    EXPECT_NEAR(count, 48000, 1);
}

/// FFmpeg writes a sample behind those of the left now and then.
TEST(SoundFeeds, KeepTheSidesApartAtAnotherRate) {
    const CodecPtr encoder = SoundEncoder("adpcm_ima_qt", 2);
    SoundFeed feed({WAVE_FORMAT_PCM, 2, 52245, 208980, 4, 16, 0}, *encoder, BlockFrames);
    std::vector<std::int16_t> second(2 * 52245);
    for (std::size_t i = 0; i < second.size(); ++i)
        second[i] = static_cast<std::int16_t>(8000 * std::sin(static_cast<double>(i / 2) * 0.0529));
    for (int i = 0; i < 10; ++i) feed.Add(second.data(), 208980);
    while (const FramePtr frame = feed.NextFrame())
        EXPECT_EQ(std::memcmp(frame->data[0], frame->data[1], frame->nb_samples * sizeof second[0]), 0) << frame->pts;
}

ComPtr<DecodedPicture> PictureOf(AVPixelFormat format, int width, int height) {
    FramePtr frame = NewFrame();
    frame->format = format;
    frame->width = width;
    frame->height = height;
    CheckMedia(av_frame_get_buffer(frame.get(), 0));
    for (const AVBufferRef* buffer : frame->buf)
        if (buffer) std::memset(buffer->data, 100, buffer->size);
    return ComPtr<DecodedPicture>::Adopt(new DecodedPicture(std::move(frame), width, height));
}

TEST(PictureFeeds, CopyNothingThatFitsAndScaleNothingTwice) {
    const BITMAPINFOHEADER header{sizeof(BITMAPINFOHEADER), 64, 48, 1, 24};
    for (const AVPixelFormat format : {AV_PIX_FMT_YUV420P, AV_PIX_FMT_YUV422P10, AV_PIX_FMT_GBRP}) {
        const ComPtr<DecodedPicture> picture = PictureOf(format, 64, 48);
        PictureFeed same(header, {64, 48, format}), smaller(header, {32, 24, format});
        EXPECT_EQ(same.NextFrame(picture, 0)->data[0], picture->Frame().data[0]);
        const FramePtr first = smaller.NextFrame(picture, 0), second = smaller.NextFrame(picture, 1);
        EXPECT_EQ(first->data[0], second->data[0]);
        EXPECT_EQ(second->pts, 1);
    }
}

/// A bar that goes to the right: where it was in the upper field, and in the lower one.
ComPtr<DecodedPicture> BarAt(int upper, int lower, bool hasFields, AVPixelFormat format = AV_PIX_FMT_YUV420P,
                             int turns = 0, std::int64_t time = AV_NOPTS_VALUE) {
    FramePtr frame(CheckMedia(av_frame_clone(&PictureOf(format, 128, 96)->Frame())));
    SetFields(*frame, hasFields, upper < lower);
    SetDuration(*frame, 1);
    frame->pts = time;
    for (int y = 0; y < 96; ++y)
        std::fill_n(frame->data[0] + y * frame->linesize[0] + (y % 2 ? lower : upper), 20, BYTE{200});
    std::fill_n(frame->data[0] + 50 * frame->linesize[0] + upper, 20, BYTE{20});  // a fine line on it
    return ComPtr<DecodedPicture>::Adopt(new DecodedPicture(Turned(std::move(frame), turns), 128, 96));
}

/// Of the first plane, down to that row.
int LargestDifference(const AVFrame& a, const AVFrame& b, int rows) {
    int largest = 0;
    for (int y = 0; y < rows; ++y)
        for (int x = 0; x < a.width; ++x)
            largest = std::max(largest, std::abs(a.data[0][y * a.linesize[0] + x] - b.data[0][y * b.linesize[0] + x]));
    return largest;
}

/// As if the whole picture had been taken together with its first field.
TEST(PictureFeeds, ShowOneMomentWhereFilmsHaveNoFields) {
    const BITMAPINFOHEADER header{sizeof(BITMAPINFOHEADER), 128, 96, 1, 24};
    struct {
        PictureForm form;
        AVPixelFormat source = AV_PIX_FMT_YUV420P;
        int turns = 0;
    } const cases[] = {{{128, 96}},
                       {{80, 60}},
                       {{128, 96, AV_PIX_FMT_GBRP}},
                       {{128, 96}, AV_PIX_FMT_GBRP},
                       {{128, 96}, AV_PIX_FMT_YUV420P, 2},
                       {{128, 96}, AV_PIX_FMT_YUV420P, MirroredTurns}};
    for (const auto& [form, source, turns] : cases) {
        SCOPED_TRACE(std::to_string(form.width) + " " + std::to_string(source) + " " + std::to_string(turns));
        PictureFeed upperFirst(header, form), lowerFirst(header, form), plain(header, form);
        for (int i = 0; i < 16; ++i) {
            const int first = 4 + 6 * i, second = first + 3, rows = form.height * 2 / 5;
            const FramePtr wanted = plain.NextFrame(BarAt(first, first, false, source, turns), i);
            const FramePtr upper = upperFirst.NextFrame(BarAt(first, second, true, source, turns), i);
            const FramePtr lower = lowerFirst.NextFrame(BarAt(second, first, true, source, turns), i);
            EXPECT_LE(LargestDifference(*upper, *wanted, rows), 2) << i;
            EXPECT_LE(LargestDifference(*lower, *wanted, rows), 2) << i;
        }
    }
}

/// Beside a picture that was taken long before, both moments of an interlaced one look like the same.
TEST(PictureFeeds, ShowOneMomentWhereFilmsGetFewerPictures) {
    const BITMAPINFOHEADER header{sizeof(BITMAPINFOHEADER), 128, 96, 1, 24};
    PictureFeed feed(header, {128, 96}), plain(header, {128, 96});
    for (int i = 0; i < 24; ++i) {
        const int first = 4 + 4 * i;
        const FramePtr wanted = plain.NextFrame(BarAt(first, first, false), i);
        const FramePtr frame = feed.NextFrame(BarAt(first, first + 1, true, AV_PIX_FMT_YUV420P, 0, 2 * i), i);
        EXPECT_LE(LargestDifference(*frame, *wanted, 38), 2) << i;
    }
}

/// Films on discs are often stored as interlaced.
TEST(PictureFeeds, LeaveWholePicturesWhole) {
    const BITMAPINFOHEADER header{sizeof(BITMAPINFOHEADER), 128, 96, 1, 24};
    PictureFeed feed(header, {128, 96});
    for (int i = 0; i < 30; ++i) {
        const ComPtr<DecodedPicture> picture = BarAt(10 + 3 * i, 10 + 3 * i, true);
        const FramePtr frame = feed.NextFrame(picture, i);
        EXPECT_TRUE(i < 10 || frame->data[0] == picture->Frame().data[0]) << i;
    }
}

/// As films whose fields are coded by themselves, this one tells half the length of its pictures.
TEST(PictureFeeds, LeavePicturesWholeWhoseLengthIsToldWrongly) {
    const TestFolder folder;
    ASSERT_EQ(MakeFilm("-f lavfi -i testsrc2=s=128x96:r=50:d=0.6,scroll=horizontal=0.03 -vf setpts=2*PTS,setfield=tff "
                       "-fps_mode passthrough -pix_fmt yuv420p -c:v ffv1 '" +
                       folder.Native("film.mkv") + "'"),
              "");
    SteadyPictures pictures(folder.Path("film.mkv").c_str(), {"matroska", 0}, Rate);
    PictureFeed feed({sizeof(BITMAPINFOHEADER), 128, 96, 1, 24}, {128, 96});
    for (int i = 0; i < 30; ++i) {
        const ComPtr<DecodedPicture> picture = pictures.Read(i);
        ASSERT_TRUE(HasFields(picture->Frame()));
        const FramePtr frame = feed.NextFrame(picture, i);
        EXPECT_TRUE(i < 10 || frame->data[0] == picture->Frame().data[0]) << i;
    }
}

/// Above and below films that are wider, in both fields and in each frame that comes again.
TEST(PictureFeeds, PutBlackAroundFilmsOfAnotherShape) {
    const BITMAPINFOHEADER header{sizeof(BITMAPINFOHEADER), 64, 48, 1, 24};
    for (const DWORD fieldOrder : {0, 1}) {
        PictureFeed feed(header, {64, 48, AV_PIX_FMT_YUV420P, {}, fieldOrder, 1});
        for (int i = 0; i < 3; ++i) {
            const FramePtr frame = feed.NextFrame(PictureOf(AV_PIX_FMT_YUV420P, 96, 48), i);
            ASSERT_EQ(frame->height, 48);
            for (int plane = 0; plane < 3; ++plane)
                for (int y = 0, lines = plane ? 24 : 48; y < lines; ++y) {
                    const BYTE* const row = frame->data[plane] + std::ptrdiff_t{y} * frame->linesize[plane];
                    const int wanted = y >= lines / 6 && y < lines - lines / 6 ? 100 : plane ? 128 : 16;
                    ASSERT_EQ(std::count(row, row + (plane ? 32 : 64), wanted), plane ? 32 : 64) << plane << " " << y;
                }
        }
    }
}

TEST(PictureFeeds, RepeatTheEdgesOfOddSizes) {
    std::vector<std::uint32_t> bits(97 * 81);
    for (std::size_t i = 0; i < bits.size(); ++i) bits[i] = static_cast<std::uint32_t>(i * 2654435761u);
    const BITMAPINFOHEADER header{sizeof(BITMAPINFOHEADER), 97, 81, 1, 32};
    for (const AVPixelFormat format : {AV_PIX_FMT_YUV420P, AV_PIX_FMT_YUV444P, AV_PIX_FMT_GBRP, AV_PIX_FMT_GRAY8}) {
        const FramePtr frame = PictureFeed(header, {98, 82, format}).NextFrame(bits.data(), 0);
        const BYTE* const rows = frame->data[0];
        const int stride = frame->linesize[0];
        for (int y = 0; y < 82; ++y) ASSERT_EQ(rows[y * stride + 97], rows[y * stride + 96]) << format << " " << y;
        EXPECT_TRUE(std::equal(rows + 80 * stride, rows + 80 * stride + 98, rows + 81 * stride)) << format;
    }
}

/// As a bitmap and as planes, HLG, PQ and Display P3 come near to what FFmpeg's filters make of them. FFmpeg 5 and 9
/// differ by 3 themselves, and a film that is shown as it is stored by 18, or by 4 with Display P3.
TEST(PictureFeeds, ShowFilmsForBetterScreensOnUsualOnes) {
    const TestFolder folder;
    const std::string film = folder.Native("phone.mov");
    const BITMAPINFOHEADER header{sizeof(BITMAPINFOHEADER), 320, 240, 1, 24};
    const std::string mapped =
        "zscale=t=linear:npl=100,format=gbrpf32,zscale=p=bt709,tonemap=hable:desat=0,zscale=t=bt709:";
    const struct {
        std::string curve, primaries, filters;
        double most;
    } rows[] = {
        {"arib-std-b67", "bt2020", mapped, 5}, {"smpte2084", "bt2020", mapped, 5}, {"bt709", "smpte432", "zscale=", 3}};
    for (const auto& [curve, primaries, filters, most] : rows) {
        const std::string colours =
            " -color_primaries " + primaries + " -colorspace bt2020nc -color_trc " + curve + " '" + film + "'";
        ASSERT_EQ(MakeFilm("-f lavfi -i smptehdbars=s=320x240:r=25:d=0.1 "
                           "-vf scale=out_color_matrix=bt2020,format=yuv420p10,setparams=colorspace=bt2020nc:"
                           "color_primaries=" +
                           primaries + ":color_trc=" + curve + " -c:v libx265 -x265-params log-level=none" + colours),
                  "");
        const std::string wanted = DecodedBytes(film, "-vf " + filters +
                                                          "p=bt709:m=gbr:r=pc,format=gbrp,vflip "
                                                          "-frames:v 1 -pix_fmt bgr24 -f rawvideo");
        const auto picture = SteadyPictures(folder.Path("phone.mov").c_str(), {Readers, 0}, Rate).Read(0);
        const auto planes = ComPtr<DecodedPicture>::Adopt(
            new DecodedPicture(PictureFeed(header, {320, 240}).NextFrame(picture, 0), 320, 240));
        for (const ComPtr<DecodedPicture>& shown : {picture, planes}) {
            std::vector<BYTE> bits(320 * 240 * 3);
            ASSERT_EQ(shown->CopyBits(bits.data(), 24), S_OK);
            ASSERT_EQ(wanted.size(), bits.size());
            double difference = 0;
            for (std::size_t i = 0; i < bits.size(); ++i)
                difference += std::abs(bits[i] - static_cast<BYTE>(wanted[i]));
            EXPECT_LT(difference / static_cast<double>(bits.size()), most)
                << curve << (shown.Get() == planes.Get() ? " planes" : "");
        }
    }
}

/// Stills count from 0 to 255, and films from 16 to 235.
TEST(PictureFeeds, GreyStillsKeepTheirContrast) {
    const BITMAPINFOHEADER header{sizeof(BITMAPINFOHEADER), 64, 48, 1, 24};
    for (const AVPixelFormat format : {AV_PIX_FMT_GRAY8, AV_PIX_FMT_GRAY16BE}) {
        FramePtr frame(CheckMedia(av_frame_clone(&PictureOf(format, 64, 48)->Frame())));
        std::fill_n(frame->data[0], std::ptrdiff_t{48} * frame->linesize[0], 255);
        const auto white = ComPtr<DecodedPicture>::Adopt(new DecodedPicture(std::move(frame), 64, 48));
        EXPECT_EQ(PictureFeed(header, {64, 48, AV_PIX_FMT_YUV420P}).NextFrame(white, 0)->data[0][0], 235) << format;
    }
}

/// Titles for television are drawn over other films, and have fields.
TEST(PictureFeeds, KeepTheOpacityOfFilmsWithFields) {
    const BITMAPINFOHEADER header{sizeof(BITMAPINFOHEADER), 64, 48, 1, 32};
    FramePtr frame(CheckMedia(av_frame_clone(&PictureOf(AV_PIX_FMT_YUVA444P10, 64, 48)->Frame())));
    for (int y = 0; y < 48; ++y)
        std::fill_n(reinterpret_cast<std::uint16_t*>(frame->data[3] + y * frame->linesize[3]), 64, 512);
    SetFields(*frame, true, true);
    const auto picture = ComPtr<DecodedPicture>::Adopt(new DecodedPicture(std::move(frame), 64, 48));
    EXPECT_NEAR(PictureFeed(header, {64, 48, AV_PIX_FMT_ARGB}).NextFrame(picture, 0)->data[0][0], 128, 1);
}

/// Of bitmaps with 32 bits, in both directions.
TEST(PictureFeeds, KeepOpacity) {
    const BITMAPINFOHEADER header{sizeof(BITMAPINFOHEADER), 64, 48, 1, 32};
    std::vector<std::uint32_t> bits(64 * 48), back(64 * 48);
    for (std::size_t i = 0; i < bits.size(); ++i) bits[i] = static_cast<std::uint32_t>(i * 2654435761u);
    for (const AVPixelFormat format : {AV_PIX_FMT_ARGB, AV_PIX_FMT_RGBA, AV_PIX_FMT_BGRA}) {
        DecodedPicture* const made =
            new DecodedPicture(PictureFeed(header, {64, 48, format}).NextFrame(bits.data(), 0), 64, 48);
        EXPECT_EQ(ComPtr<DecodedPicture>::Adopt(made)->CopyBits(reinterpret_cast<BYTE*>(back.data()), 32), S_OK);
        EXPECT_EQ(back, bits) << format;
    }
}

}  // namespace
