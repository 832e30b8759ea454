#include <gmock/gmock.h>

#include "platform/media/ffmpeg/film_writer.h"
#include "platform/media/ffmpeg/picture_feed.h"
#include "platform/media/ffmpeg/releases.h"
#include "platform/media/ffmpeg/sound_feed.h"
#include "platform/media/ffmpeg/steady_pictures.h"
#include "platform/media/ffmpeg/steady_sound.h"
#include "tests/support/gray_film.h"

// Films of any format on their way through the layer: from a container into planes or bitmaps, and into another one.

namespace {

constexpr const char* Readers = "mov,asf,matroska";
constexpr AVRational Rate{25, 1};

/// How an encoder of FFmpeg is asked for, and the container for it.
struct Coding {
    const char* encoder;
    const char* container;
    AVPixelFormat format = AV_PIX_FMT_YUV420P;
    AVColorSpace space = AVCOL_SPC_SMPTE170M;
    AVColorRange range = AVCOL_RANGE_UNSPECIFIED;
};

CodecPtr OpenSoundEncoder(const char* encoder) {
    const AVCodec* found = CheckMedia(avcodec_find_encoder_by_name(encoder));
    CodecPtr codec(CheckMedia(avcodec_alloc_context3(found)));
    codec->sample_fmt = *SampleFormatsOf(*found);
    codec->sample_rate = 48000;
    codec->time_base = {1, 48000};
    codec->bit_rate = 128000;
    codec->flags |= AV_CODEC_FLAG_GLOBAL_HEADER;
    av_channel_layout_default(&codec->ch_layout, 2);
    CheckMedia(avcodec_open2(codec.get(), nullptr, nullptr));
    return codec;
}

CodecPtr OpenEncoder(const Coding& coding, int width, int height, bool hasFields = false) {
    CodecPtr codec(CheckMedia(avcodec_alloc_context3(CheckMedia(avcodec_find_encoder_by_name(coding.encoder)))));
    codec->width = width;
    codec->height = height;
    codec->pix_fmt = coding.format;
    codec->colorspace = coding.space;
    codec->color_range = coding.range;
    codec->time_base = av_inv_q(Rate);
    codec->framerate = Rate;
    codec->flags |= AV_CODEC_FLAG_GLOBAL_HEADER | AV_CODEC_FLAG_QSCALE;
    if (hasFields) codec->flags |= AV_CODEC_FLAG_INTERLACED_DCT | AV_CODEC_FLAG_INTERLACED_ME;
    codec->global_quality = FF_QP2LAMBDA;
    codec->qmin = 1;
    CheckMedia(avcodec_open2(codec.get(), nullptr, nullptr));
    return codec;
}

/// Writes the first pictures of a film into another one, as they were decoded or by way of bitmaps.
void Convert(SteadyPictures& source, int count, bool asBitmaps, const std::string& path, const Coding& coding,
             int width, int height, DWORD fieldOrder = 0) {
    const AVCodecParameters& stream = *source.Track().Stream().codecpar;
    const BITMAPINFOHEADER header{sizeof(BITMAPINFOHEADER), stream.width, stream.height, 1, 24};
    std::vector<BYTE> bits((stream.width * std::size_t{3} + 3) / 4 * 4 * stream.height);
    const UniqueFile file(
        CreateFile(path.c_str(), GENERIC_READ | GENERIC_WRITE, 0, nullptr, CREATE_ALWAYS, 0, nullptr));
    MediaOutput output(file.get(), coding.container, MediaOutput::Order::ByTime);
    auto coder = std::make_unique<CodecCoder>(OpenEncoder(coding, width, height, fieldOrder != 0));
    output.AddTrack(*coder);
    output.WriteHeader();
    PictureFeed feed(header, FormFor(coder->Codec(), fieldOrder));
    FilmWriter writer([&](std::size_t track, PacketPtr packet) { output.Write(track, std::move(packet)); });
    writer.AddTrack(std::move(coder));
    for (int frame = 0; frame < count; ++frame) {
        ComPtr<DecodedPicture> picture = source.Read(frame);
        ASSERT_TRUE(picture);
        if (!asBitmaps) {
            writer.Add(0, feed.NextFrame(std::move(picture), frame));
            continue;
        }
        ASSERT_EQ(picture->CopyBits(bits.data(), 24), S_OK);
        writer.Add(0, feed.NextFrame(bits.data(), frame));
    }
    writer.Finish();
    output.Finish();
}

/// Where the first picture does, in microseconds.
std::int64_t BeginOf(const std::string& path, int track = 0) {
    const MediaContainer container(path.c_str(), Readers);
    const AVStream& pictures = *container->streams[track];
    return av_rescale_q(pictures.start_time, pictures.time_base, AV_TIME_BASE_Q);
}

/// Silence where the track hasn't begun.
float SampleAt(SteadySound& sound, std::int64_t position) {
    int offset = 0;
    const AVFrame* frame = sound.At(position, &offset);
    return frame && offset >= 0 ? reinterpret_cast<const float*>(frame->extended_data[0])[offset] : 0.0f;
}

TEST(Formats, PicturesKeepTheirOrderFromContainerToContainer) {
    const TestFolder folder;
    struct {
        const char* name;
        const char* arguments;
    } const sources[] = {{"h264.mov", "-c:v libx264 -bf 3 -g 25 -an"}, {"old.wmv", "-c:v wmv2 -g 25 -an"}};
    const Coding codings[] = {{"mpeg2video", "mov"}, {"wmv2", "asf"}, {"mpeg4", "mov"}};
    for (const auto& source : sources) {
        MakeGrayFilm(folder.Native(source.name), "25", 3, source.arguments);
        const std::string path = folder.Path(source.name);
        SteadyPictures pictures(path.c_str(), {Readers, 0, BeginOf(path)}, Rate);
        for (const Coding& coding : codings)
            for (const bool asBitmaps : {false, true}) {
                SCOPED_TRACE(std::string(source.name) + " " + coding.encoder + (asBitmaps ? " bitmaps" : ""));
                const std::string result = folder.Path("new");
                Convert(pictures, 75, asBitmaps, result, coding, GrayFilmWidth, GrayFilmHeight);
                SteadyPictures written(result.c_str(), {Readers, 0, BeginOf(result)}, Rate);
                std::vector<BYTE> bits(GrayFilmWidth * GrayFilmHeight * 3);
                std::vector<int> numbers;
                for (int frame = 0; frame < 75; ++frame) {
                    EXPECT_EQ(written.Read(frame)->CopyBits(bits.data(), 24), S_OK);
                    numbers.push_back(GrayNumber(bits.data()));
                }
                EXPECT_EQ(numbers, GrayNumbers(0, 75));
            }
    }
}

constexpr int Width = 96, Height = 80;
constexpr int Upper[] = {0x20, 0x60, 0xC0}, Lower[] = {0xD0, 0x30, 0x20};  // red, green, blue

/// A film of two colours in exact numbers: one in the upper half or field, one in the lower.
void MakeTwoColours(const std::string& native, const char* format, int bits, const char* space, bool isFullRange,
                    const std::string& arguments, bool hasFields = false) {
    const bool is709 = std::string(space) == "bt709", is2020 = std::string(space) == "bt2020nc";
    const double red = is709 ? 0.2126 : is2020 ? 0.2627 : 0.299, blue = is709 ? 0.0722 : is2020 ? 0.0593 : 0.114;
    const std::string range = isFullRange ? "pc" : "tv";
    const std::string start = hasFields ? "if(eq(mod(Y,2),0)," : "if(lt(Y,H/2),";
    std::string planes[3];
    for (const int* colour : {Upper, Lower}) {
        const double y = red * colour[0] + (1 - red - blue) * colour[1] + blue * colour[2];
        const double scale = (1 << (bits - 8)) / 255.0;
        const double values[] = {(isFullRange ? 255 * y : 16 * 255 + 219 * y) * scale,
                                 (128 * 255 + (isFullRange ? 255 : 224) * (colour[2] - y) / 2 / (1 - blue)) * scale,
                                 (128 * 255 + (isFullRange ? 255 : 224) * (colour[0] - y) / 2 / (1 - red)) * scale};
        for (int i = 0; i < 3; ++i)
            planes[i] += (colour == Upper ? start : ",") + std::to_string(std::lround(values[i]));
    }
    ASSERT_EQ(
        MakeFilm("-f lavfi -i \"color=black:r=25:d=0.2:s=" + std::to_string(Width) + "x" + std::to_string(Height) +
                 ",format=" + format + ",geq=lum='" + planes[0] + ")':cb='" + planes[1] + ")':cr='" + planes[2] + ")'" +
                 (hasFields ? ",setfield=tff" : "") + ",setparams=colorspace=" + space + ":range=" + range +
                 "\" -colorspace " + space + " -color_range " + range + " " + arguments + " '" + native + "'"),
        "");
}

void ExpectTwoColours(const ComPtr<DecodedPicture>& picture, bool hasFields = false) {
    ASSERT_TRUE(picture);
    for (const int pixelBytes : {3, 4}) {
        const int width = picture->Width(), height = picture->Height();
        const std::size_t stride = (static_cast<std::size_t>(width) * pixelBytes + 3) / 4 * 4;
        std::vector<BYTE> bits(stride * height);
        ASSERT_EQ(picture->CopyBits(bits.data(), pixelBytes * 8), S_OK);
        for (const bool isUpper : {true, false}) {
            const int line = hasFields ? height / 4 * 2 + !isUpper : isUpper ? height / 8 : height * 5 / 8;
            const int* colour = isUpper ? Upper : Lower;
            // Ten bits become eight by turns of the next lower and the next higher number.
            for (int i = 0; i < 3; ++i) {
                double sum = 0;
                for (int y = 0; y < 8; ++y)
                    for (int x = 8; x < 16; ++x)
                        sum += bits[stride * (height - 1 - line - (hasFields ? 2 * y : y)) + x * pixelBytes + 2 - i];
                EXPECT_NEAR(std::lround(sum / 64), colour[i], 2) << (isUpper ? "upper " : "lower ") << i;
            }
            EXPECT_TRUE(pixelBytes == 3 || bits[stride * (height - 1 - line) + 3] == 255);
        }
    }
}

TEST(Formats, ColoursStayInEveryPixelForm) {
    const TestFolder folder;
    struct {
        const char* format;
        int bits;
        const char* space;
        bool isFullRange;
        const char* arguments;
    } const sources[] = {
        {"yuv420p", 8, "smpte170m", false, "-c:v ffv1"},
        {"yuv420p", 8, "bt709", true, "-c:v libx264 -qp 0"},
        {"yuv420p", 8, "bt709", true, "-c:v ffv1"},
        {"yuv422p", 8, "bt709", false, "-c:v ffv1"},
        {"yuv422p", 8, "smpte170m", true, "-c:v ffv1"},
        {"yuv444p", 8, "bt709", false, "-c:v ffv1"},
        {"yuv444p", 8, "smpte170m", true, "-c:v ffv1"},
        {"yuv420p10", 10, "bt2020nc", false, "-c:v ffv1"},
        {"yuv422p10", 10, "bt709", false, "-c:v ffv1"},
        {"yuv420p10", 10, "bt709", true, "-c:v ffv1"},
        {"yuv410p", 8, "smpte170m", false, "-c:v ffv1"},
        {"yuv411p", 8, "smpte170m", false, "-c:v ffv1"},
        {"yuv444p", 8, "smpte170m", false, "-c:v png -pix_fmt rgb24 -sws_flags accurate_rnd+full_chroma_int"},
    };
    using enum AVColorSpace;
    const Coding codings[] = {
        {"mpeg2video", "matroska"},
        {"mpeg2video", "matroska", AV_PIX_FMT_YUV420P, AVCOL_SPC_BT709},
        {"wmv2", "asf"},
        {"mpeg4", "mov"},
        {"mjpeg", "mov", AV_PIX_FMT_YUVJ420P},
        {"ffv1", "matroska", AV_PIX_FMT_YUV420P, AVCOL_SPC_BT709, AVCOL_RANGE_JPEG},
        {"ffv1", "matroska", AV_PIX_FMT_YUV422P},
        {"ffv1", "matroska", AV_PIX_FMT_YUV444P, AVCOL_SPC_BT709},
        {"ffv1", "matroska", AV_PIX_FMT_YUV444P, AVCOL_SPC_SMPTE170M, AVCOL_RANGE_JPEG},
        {"ffv1", "matroska", AV_PIX_FMT_YUV420P10, AVCOL_SPC_BT709},
        {"ffv1", "matroska", AV_PIX_FMT_YUV410P},
        {"png", "mov", AV_PIX_FMT_RGB24, AVCOL_SPC_RGB},
        {"qtrle", "mov", AV_PIX_FMT_ARGB, AVCOL_SPC_RGB},
    };
    for (const auto& source : sources) {
        SCOPED_TRACE(std::string(source.format) + " " + source.space + (source.isFullRange ? " full " : " ") +
                     source.arguments);
        MakeTwoColours(folder.Native("film.mkv"), source.format, source.bits, source.space, source.isFullRange,
                       source.arguments);
        SteadyPictures pictures(folder.Path("film.mkv").c_str(), {Readers, 0}, Rate);
        ExpectTwoColours(pictures.Read(0));
        for (const Coding& coding : codings)
            for (const bool asBitmaps : {false, true}) {
                SCOPED_TRACE(std::string("to ") + coding.encoder + " " + std::to_string(coding.format) +
                             (asBitmaps ? " by bitmaps" : ""));
                Convert(pictures, 2, asBitmaps, folder.Path("new"), coding, Width, Height);
                SteadyPictures written(folder.Path("new").c_str(), {Readers, 0}, Rate);
                ExpectTwoColours(written.Read(0));
            }
    }
}

TEST(Formats, FieldsStayApartInEverySize) {
    const TestFolder folder;
    for (const auto& [format, space, arguments] :
         {std::tuple{"yuv420p", "bt709", "-c:v libx264 -qp 0 -flags +ildct"},
          {"yuv422p", "bt709", "-c:v libx264 -qp 0 -flags +ildct"},
          {"yuv444p", "smpte170m",
           "-vf setfield=tff -c:v png -pix_fmt rgb24 -sws_flags accurate_rnd+full_chroma_int"}}) {
        MakeTwoColours(folder.Native("film.mkv"), format, 8, space, false, arguments, true);
        SteadyPictures pictures(folder.Path("film.mkv").c_str(), {Readers, 0}, Rate);
        ASSERT_TRUE(HasFields(pictures.Read(0)->Frame()));
        ExpectTwoColours(pictures.Read(0), true);
        for (const auto& [width, height] : {std::pair{Width, Height}, {64, 48}, {160, 128}})
            for (const bool asBitmaps : {false, true}) {
                SCOPED_TRACE(std::string(format) + " " + std::to_string(width) + (asBitmaps ? " by bitmaps" : ""));
                Convert(pictures, 2, asBitmaps, folder.Path("new"), {"mpeg2video", "matroska"}, width, height, 1);
                SteadyPictures written(folder.Path("new").c_str(), {Readers, 0}, Rate);
                ExpectTwoColours(written.Read(0), true);
            }
    }
}

/// Phones film on their side and say how far the picture is to be turned.
TEST(Formats, PicturesAreTurned) {
    const TestFolder folder;
    for (const auto& [format, depth] : {std::pair{"yuv420p", 8}, {"yuv422p", 8}, {"yuv420p10", 10}}) {
        MakeTwoColours(folder.Native("film.mkv"), format, depth, "bt709", false, "-c:v ffv1");
        for (int turns = 0; turns < 4; ++turns) {
            SteadyPictures pictures(folder.Path("film.mkv").c_str(), {.readers = Readers, .stream = 0, .turns = turns},
                                    Rate);
            const ComPtr<DecodedPicture> picture = pictures.Read(0);
            const int width = picture->Width(), height = picture->Height();
            EXPECT_EQ(width, turns % 2 ? Height : Width);
            std::vector<BYTE> bits(static_cast<std::size_t>(width) * height * 4);
            ASSERT_EQ(picture->CopyBits(bits.data(), 32), S_OK);
            // Where the upper half went: up, right, down, left.
            const int x = width / 2 + (turns == 1 ? 10 : turns == 3 ? -10 : 0);
            const int y = height / 2 + (turns == 0 ? -10 : turns == 2 ? 10 : 0);
            EXPECT_NEAR(bits[(static_cast<std::size_t>(height - 1 - y) * width + x) * 4], Upper[2], 2) << turns;
            EXPECT_NEAR(bits[(static_cast<std::size_t>(y) * width + width - 1 - x) * 4], Lower[2], 2) << turns;
        }
    }
}

/// In step with the pictures, and the same samples from any place as in one go.
TEST(Formats, SoundIsExactFromAnywhere) {
    const TestFolder folder;
    struct {
        const char* name;
        const char* coding;
        int runUp, frame;
    } const films[] = {{"film.mov", "-c:v libx264 -bf 3 -c:a aac -aac_pns 0", 1, 1},
                       {"film.wmv", "-c:v wmv2 -c:a wmav2", 2, 2048}};
    for (const auto& film : films) {
        SCOPED_TRACE(film.name);
        ASSERT_EQ(MakeFilm("-f lavfi -i color=black:s=160x128:r=25:d=5 -f lavfi -i "
                           "\"aevalsrc='0.3*sin(2*PI*440*t)*gte(t,1)':s=48000:d=5\" -b:a 128k " +
                           std::string(film.coding) + " '" + folder.Native(film.name) + "'"),
                  "");
        const std::string path = folder.Path(film.name);
        const TrackFacts facts{Readers, 1, BeginOf(path)};
        SteadySound inOrder(path.c_str(), facts, film.runUp, film.frame);
        std::vector<float> all;
        for (int i = 0; i < 4 * 48000; ++i) all.push_back(SampleAt(inOrder, i));
        const auto loud = std::find_if(all.begin(), all.end(), [](float sample) { return std::abs(sample) > 0.02; });
        EXPECT_NEAR(static_cast<double>(loud - all.begin()), 48000, 480);
        SteadySound jumping(path.c_str(), facts, film.runUp, film.frame);
        for (int i = 0; i < 50; ++i) {
            const int from = i * 7919 * 13 % (4 * 48000 - 1000);
            for (int k = from; k < from + 1000; ++k) ASSERT_EQ(SampleAt(jumping, k), all[k]) << from;
        }
    }
}

/// One picture feeds two bands, with sound in between; or all sound comes first.
TEST(Formats, TracksGoSideBySideOrOneAfterTheOther) {
    const TestFolder folder;
    MakeGrayFilm(folder.Native("film.mov"), "25", 3, "-c:v libx264 -bf 3 -an");
    SteadyPictures source(folder.Path("film.mov").c_str(), {Readers, 0}, Rate);
    const BITMAPINFOHEADER header{sizeof(BITMAPINFOHEADER), GrayFilmWidth, GrayFilmHeight, 1, 24};
    const WAVEFORMATEX wave{WAVE_FORMAT_PCM, 1, 48000, 96000, 2, 16, 0};
    for (const bool isSoundFirst : {false, true}) {
        SCOPED_TRACE(isSoundFirst);
        const std::string path = folder.Path("new");
        {
            const UniqueFile file(
                CreateFile(path.c_str(), GENERIC_READ | GENERIC_WRITE, 0, nullptr, CREATE_ALWAYS, 0, nullptr));
            MediaOutput output(file.get(), isSoundFirst ? "mov" : "asf",
                               isSoundFirst ? MediaOutput::Order::AsTheyCome : MediaOutput::Order::ByTime);
            FilmWriter writer([&](std::size_t track, PacketPtr packet) { output.Write(track, std::move(packet)); });
            std::vector<std::unique_ptr<CodecCoder>> coders;
            coders.push_back(std::make_unique<CodecCoder>(OpenSoundEncoder(isSoundFirst ? "aac" : "wmav2")));
            const Coding coding{isSoundFirst ? "mpeg4" : "wmv2", ""};
            coders.push_back(std::make_unique<CodecCoder>(OpenEncoder(coding, GrayFilmWidth, GrayFilmHeight)));
            coders.push_back(std::make_unique<CodecCoder>(OpenEncoder(coding, GrayFilmWidth / 2, GrayFilmHeight / 2)));
            SoundFeed sound(wave, coders[0]->Codec());
            PictureFeed large(header, FormFor(coders[1]->Codec())), small(header, FormFor(coders[2]->Codec()));
            for (auto& coder : coders) {
                output.AddTrack(*coder);
                writer.AddTrack(std::move(coder));
            }
            output.WriteHeader();
            // A tone that begins after one second.
            const auto addSound = [&](int frame) {
                std::vector<std::int16_t> samples(1920);
                for (int i = 0; i < 1920 && frame >= 25; ++i) samples[i] = i / 50 % 2 ? 8000 : -8000;
                sound.Add(samples.data(), 1920 * 2);
                if (frame == 74) sound.End();
                while (FramePtr part = sound.NextFrame()) writer.Add(0, std::move(part));
            };
            for (int frame = 0; frame < 75 && isSoundFirst; ++frame) addSound(frame);
            if (isSoundFirst) writer.End(0);
            for (int frame = 0; frame < 75; ++frame) {
                const ComPtr<DecodedPicture> picture = source.Read(frame);
                writer.Add(1, large.NextFrame(picture, frame));
                writer.Add(2, small.NextFrame(picture, frame));
                if (!isSoundFirst) addSound(frame);
            }
            if (isSoundFirst) writer.End(1);
            writer.Finish();
            output.Finish();
        }
        const std::int64_t filmBegin = BeginOf(path, 1);
        for (const int track : {1, 2}) {
            SteadyPictures written(path.c_str(), {Readers, track, filmBegin}, Rate);
            for (int frame = 0; frame < 75; ++frame) {
                const ComPtr<DecodedPicture> picture = written.Read(frame);
                ASSERT_EQ(picture->Width(), GrayFilmWidth / track);
                const double shade = picture->Frame().data[0][picture->Frame().linesize[0] * 20 + 20];
                EXPECT_EQ(std::lround((shade - 20) / 8), frame % GrayShades) << track;
            }
        }
        SteadySound heard(path.c_str(), {Readers, 0, filmBegin}, 2, isSoundFirst ? 1 : 2048);
        int begin = 0;
        while (begin < 100000 && std::abs(SampleAt(heard, begin)) < 0.1) ++begin;
        EXPECT_NEAR(begin, 48000, 2 * 2048 + 100);  // codecs of Windows Media lose their beginning
    }
}

}  // namespace
