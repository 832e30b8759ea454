#include "platform/media/gomotion/gomotion.h"

#include <gmock/gmock.h>

#include <cmath>
#include <numbers>
#include <random>

#include "platform/base/file.h"
#include "tests/support/full_disk.h"
#include "tests/support/media_tools.h"
#include "tests/support/test_folder.h"

namespace {

int WriteToFile(const void* data, DWORD bytes, HANDLE file) {
    return WriteFile(file, data, bytes, nullptr, nullptr) ? 0 : -1;
}

GOMOTION_VIDEO_BLOCK Settings() {
    GOMOTION_VIDEO_BLOCK block{};
    block.nGopSize = 12;
    block.nAnchorDistance = 3;
    block.nFrameRateCode = 3;
    block.nVideoBitrate = 1856000;
    block.nMotionQuality = 20;
    block.nProfile = 4;
    block.nLevel = 8;
    block.nAspectCode = 2;
    block.nVideoFormat = 5;
    block.nAudioMode = 1;
    block.nAudioBitrateIndex = 6;
    block.nAudioRate = 44100;
    block.nClosedGop = 1;
    block.nBitrateType = 1;
    block.nVbrMode = 1;
    block.nQuantScale = 4;
    block.nMaxBitrate = 2400000;
    block.nAvgBitrate = 1856000;
    block.nMaxAvgBitrate = 2000000;
    block.nMinAvgBitrate = 1000000;
    return block;
}

constexpr double Rates[] = {0, 24000 / 1001.0, 24, 25, 30000 / 1001.0, 30};

/// A film of a bright square that moves over a coloured ground, with a tone, written into a folder.
struct Film {
    GOMOTION_VIDEO_BLOCK settings = Settings();
    int width = 352, height = 288, frames = 30;
    DWORD fieldOrder = 0;
    bool hasPictures = true, hasSound = true, isSeparate = false, isNoisy = false, isSnow = false;
    WORD bits = 24;

    TestFolder folder;

    std::string Path() const { return folder.Native("film.mpg"); }

    std::vector<BYTE> Picture(int frame) const {
        const int pixelBytes = bits / 8, stride = (width * pixelBytes + 3) / 4 * 4;
        std::vector<BYTE> picture(static_cast<std::size_t>(stride) * height);
        std::minstd_rand snow(static_cast<unsigned>(frame + 1));
        for (int y = 0; y < height; ++y)
            for (int x = 0; x < width; ++x) {
                // Rows lie from the bottom up: the square is near the picture's top.
                const bool isSquare = y >= height - 80 && y < height - 48 && x >= 32 + 4 * frame && x < 64 + 4 * frame;
                BYTE* pixel = &picture[static_cast<std::size_t>(y) * stride + x * pixelBytes];
                pixel[0] = isSquare ? 255 : 200;
                pixel[1] = isSquare ? 255 : 60;
                pixel[2] = isSquare ? 255 : static_cast<BYTE>(20 + x % 64);
                if (isNoisy) pixel[1] = static_cast<BYTE>(pixel[1] + (x * 7919 + y * 104729 + frame * 1299709) % 61);
                if (isSnow) std::fill_n(pixel, 3, static_cast<BYTE>(snow() >> 16));
            }
        return picture;
    }

    /// The result of closing, or that of the first call that failed.
    int Write() const {
        BITMAPINFOHEADER header{sizeof(BITMAPINFOHEADER), width, height, 1, bits};
        WAVEFORMATEX sound{WAVE_FORMAT_PCM, 2, static_cast<DWORD>(settings.nAudioRate), 0, 4, 16, 0};
        const auto create = [&](const char* name) {
            return UniqueFile(
                CreateFile(folder.Path(name).c_str(), GENERIC_WRITE, 0, nullptr, CREATE_ALWAYS, 0, nullptr));
        };
        const UniqueFile video = create("film.m2v"), audio = create("film.mp2"), system = create("film.mpg");
        GoMotionOutput output{hasPictures ? &header : nullptr, hasSound ? &sound : nullptr};
        if (isSeparate) {
            output.writeVideo = output.writeAudio = WriteToFile;
        } else {
            output.writeSystem = WriteToFile;
        }
        output.videoFile = video.get();
        output.audioFile = audio.get();
        output.systemFile = system.get();
        GOMOTION_STREAM_BLOCK streams{};
        streams.bHasVideo = hasPictures;
        streams.bHasAudio = hasSound;
        streams.nFieldOrder = fieldOrder;

        const int context = GoMotionCreateContext();
        int result = OpenGoMotionEncoder(context, &output, &streams, &settings);
        std::int64_t sample = 0;
        for (int frame = 0; frame < frames && result == 0; ++frame) {
            int status = -1;
            if (hasPictures) result = CompressVideoFrame(context, Picture(frame).data(), 0, &status);
            if (!hasSound || result != 0) continue;
            EXPECT_GE(hasPictures ? status : 0, 0);
            const auto end = std::llround((frame + 1) * settings.nAudioRate / Rates[settings.nFrameRateCode]);
            std::vector<std::int16_t> block;
            for (; sample < end; ++sample) {
                const double tone = std::sin(2 * std::numbers::pi * 1000 * sample / settings.nAudioRate);
                // One second in, the tone begins.
                const auto level = static_cast<std::int16_t>(sample < settings.nAudioRate / 2 ? 0 : 16000 * tone);
                block.insert(block.end(), 2, level);
            }
            const GoMotionAudioFrame data{block.data(), static_cast<DWORD>(block.size() * 2)};
            result = CompressAudioFrame(context, &data, &status);
        }
        const int closed = CloseGoMotionEncoder(context);
        EXPECT_EQ(GoMotionDeleteContext(context), 0);
        return result != 0 ? result : closed;
    }
};

struct StreamCase {
    const char* name;
    void (*change)(Film& film);
    const char* pictures;          ///< codec, profile, size, display aspect, rate and number of pictures
    const char* fields = nullptr;  ///< their order; MPEG-1 has none
};

class Streams : public testing::TestWithParam<StreamCase> {};

TEST_P(Streams, AreWhatTheSettingsSay) {
    Film film;
    GetParam().change(film);
    ASSERT_EQ(film.Write(), 0);
    EXPECT_EQ(DecodingErrors(film.Path()), "");
    EXPECT_EQ(ProbeStream(film.Path(), "v:0",
                          "codec_name,profile,width,height,display_aspect_ratio,avg_frame_rate,nb_read_frames"),
              GetParam().pictures);
    if (GetParam().fields) {
        EXPECT_EQ(ProbeStream(film.Path(), "v:0", "field_order"), GetParam().fields);
    }
    EXPECT_EQ(ProbeStream(film.Path(), "a:0", "codec_name,sample_rate,channels,bit_rate"),
              "mp2|" + std::to_string(film.settings.nAudioRate) + "|2|224000");
}

INSTANTIATE_TEST_SUITE_P(All, Streams,
                         testing::Values(StreamCase{"Default", [](Film&) {}, "mpeg2video|Main|352|288|4:3|25/1|30",
                                                    "progressive"},
                                         StreamCase{"VideoCd",
                                                    [](Film& film) {
                                                        film.settings.nStreamType = 2;
                                                        film.settings.nAspectCode = 8;
                                                        film.settings.nVideoBitrate = 1123000;
                                                    },
                                                    "mpeg1video|unknown|352|288|1958:1467|25/1|30"},
                                         StreamCase{"SuperVideoCd",
                                                    [](Film& film) {
                                                        film.width = film.height = 480;
                                                        film.settings.nFrameRateCode = 4;
                                                        film.settings.nVideoBitrate = 2216000;
                                                        film.fieldOrder = 2;
                                                    },
                                                    "mpeg2video|Main|480|480|4:3|30000/1001|30", "bb"},
                                         StreamCase{"Dvd",
                                                    [](Film& film) {
                                                        film.width = 720;
                                                        film.height = 576;
                                                        film.fieldOrder = 1;
                                                        film.settings.nVideoBitrate = 6000000;
                                                        film.settings.nAspectCode = 3;
                                                        film.settings.nAudioRate = 48000;
                                                    },
                                                    "mpeg2video|Main|720|576|16:9|25/1|30", "tt"},
                                         StreamCase{"SimpleProfileOpenGops",
                                                    [](Film& film) {
                                                        film.settings.nProfile = 5;
                                                        film.settings.nClosedGop = 0;
                                                        film.settings.nFrameRateCode = 1;
                                                        film.bits = 32;
                                                    },
                                                    "mpeg2video|Simple|352|288|4:3|24000/1001|30", "progressive"}),
                         [](const auto& info) { return info.param.name; });

TEST(GoMotion, RateControls) {
    struct Case {
        LONG type, mode, scale;
        int least, most;  ///< kbit/s
    };
    for (const auto& [type, mode, scale, least, most] :
         {Case{1, 0, 4, 1700, 2100}, Case{2, 1, 4, 1600, 2500}, Case{2, 2, 4, 1600, 2500}, Case{2, 3, 2, 3000, 20000},
          Case{2, 4, 2, 2000, 2700}, Case{2, 5, 4, 3400, 5000}}) {
        SCOPED_TRACE(mode);
        Film film;
        film.frames = 50;
        film.hasSound = false;
        film.isSeparate = film.isNoisy = true;
        film.settings.nBitrateType = type;
        film.settings.nVbrMode = mode;
        film.settings.nQuantScale = scale;
        film.settings.nMaxAvgBitrate = 4000000;
        ASSERT_EQ(film.Write(), 0);
        const auto rate = static_cast<int>(film.folder.Read("film.m2v").size() * 8 / 2000);
        EXPECT_GE(rate, least);
        EXPECT_LE(rate, most);
    }
}

TEST(GoMotion, PicturesOfVideoCdsKeepToTheirRateWhateverTheyShow) {
    for (const LONG type : {2, 0}) {
        Film film;
        film.settings.nStreamType = type;
        if (type == 0) film.width = 480, film.height = 576;
        film.frames = 50;
        film.isSnow = film.isSeparate = true;
        ASSERT_EQ(film.Write(), 0);
        constexpr double secondsInBuffer = 0.7;
        EXPECT_LE(film.folder.Read("film.m2v").size() * 8, film.settings.nVideoBitrate * (2 + secondsInBuffer)) << type;
    }
}

TEST(GoMotion, PicturesOfSuperVideoCdsHaveRoomForThePlacesThatPlayersWindBy) {
    Film film;
    film.width = 480, film.height = 576;
    film.isSeparate = true;
    ASSERT_EQ(film.Write(), 0);
    const std::string bytes = film.folder.Read("film.m2v"), places("\0\0\1\xB2\x10\x0E", 6);
    int pictures = 0;
    for (std::size_t at = 0; (at = bytes.find(places, at)) != std::string::npos; ++at) ++pictures;
    EXPECT_EQ(pictures, film.frames);
}

TEST(GoMotion, SoundStaysBesidePicturesThatNeedMoreThanTheirRate) {
    for (const auto& [type, isFinest] : {std::pair{0, false}, {1, false}, {0, true}}) {
        Film film;
        film.frames = 100;
        film.isNoisy = true;
        film.settings.nStreamType = type;
        film.settings.nGopSize = film.settings.nAnchorDistance = 1;
        film.settings.nVideoBitrate = 100000;
        if (isFinest) {  // and no rate counts
            film.width = 720, film.height = 576, film.frames = 25;
            film.isSnow = true;
            film.settings.nBitrateType = 2;
            film.settings.nVbrMode = 3;
            film.settings.nQuantScale = 1;
        }
        ASSERT_EQ(film.Write(), 0);
        const std::string bytes = film.folder.Read("film.mpg"), packet("\0\0\1\xC0", 4);
        std::vector<std::size_t> places;
        for (std::size_t at = 0; (at = bytes.find(packet, at)) != std::string::npos; ++at) places.push_back(at);
        ASSERT_GT(places.size(), 10u);
        EXPECT_NEAR(static_cast<double>(places[places.size() / 2]) / static_cast<double>(bytes.size()), 0.5, 0.15);
    }
}

TEST(GoMotion, Mpeg1TellsItsClockAsOftenAsPlayersNeedIt) {
    Film film;
    film.frames = 100;
    film.settings.nStreamType = 1;
    film.settings.nVideoBitrate = 400000;
    ASSERT_EQ(film.Write(), 0);
    const std::string bytes = film.folder.Read("film.mpg"), pack("\0\0\1\xBA", 4);
    double last = 0;
    for (std::size_t at = 0; (at = bytes.find(pack, at)) != std::string::npos; ++at) {
        const auto byte = [&](std::size_t offset) { return static_cast<BYTE>(bytes.at(at + offset)); };
        const double clock = ((byte(4) >> 1 & 7) << 30 | byte(5) << 22 | byte(6) >> 1 << 15 | byte(7) << 7) / 90000.0;
        EXPECT_LE(clock - last, 0.7);
        last = clock;
    }
    EXPECT_GT(last, 3);
}

TEST(GoMotion, VideoCdPacksFillTheSectorsOfTheDisc) {
    for (const LONG type : {2, 0}) {
        Film film;
        film.settings.nStreamType = type;
        if (type == 0) film.width = 480, film.height = 576;
        ASSERT_EQ(film.Write(), 0);
        const std::string bytes = film.folder.Read("film.mpg"), pack("\0\0\1\xBA", 4);
        std::size_t packs = 0;
        for (std::size_t at = 0; (at = bytes.find(pack, at)) != std::string::npos; ++at, ++packs)
            EXPECT_EQ(at % 2324, 0u);
        EXPECT_GT(packs, 20u);
    }
}

TEST(GoMotion, DvdProgramsFindTheGroupsOfAFilm) {
    for (const auto& [width, height] : {std::pair{720, 576}, {352, 288}}) {
        Film film;
        film.width = width;
        film.height = height;
        film.settings.nVideoBitrate = 6000000;
        ASSERT_EQ(film.Write(), 0);
        const std::string bytes = film.folder.Read("film.mpg"), navigation("\0\0\1\xBF\3\xD4", 6);
        std::size_t groups = 0;
        for (std::size_t at = 0; (at = bytes.find(navigation, at)) != std::string::npos; ++at) ++groups;
        EXPECT_EQ(groups, 3u) << width;
    }
}

TEST(GoMotion, PicturesOfDvdsSayForThemselvesThatTheyAreProgressive) {
    for (const auto& [height, saysSequence] : {std::pair{480, false}, {240, true}}) {
        Film film;
        film.height = height;
        ASSERT_EQ(film.Write(), 0);
        EXPECT_EQ(DecodingErrors(film.Path()), "");
        EXPECT_EQ(ProbeStream(film.Path(), "v:0", "field_order"), "progressive");
        const std::string bytes = film.folder.Read("film.mpg"), extension("\0\0\1\xB5\x14", 5);
        EXPECT_EQ((bytes.at(bytes.find(extension) + 5) & 0x08) != 0, saysSequence) << height;
    }
}

/// "H" for a sequence header, then "c" for a closed group of pictures or "o" for an open one.
std::string GroupsIn(const std::string& stream) {
    std::string groups;
    for (std::size_t at = 0; (at = stream.find(std::string("\0\0\1", 3), at)) != std::string::npos; at += 3) {
        const auto byte = [&](std::size_t offset) { return static_cast<BYTE>(stream.at(at + offset)); };
        if (byte(3) == 0xB3) groups += 'H';
        if (byte(3) != 0xB8) continue;
        const bool saysClosed = byte(7) & 0x40;
        // The group's first picture follows. In an open group others are shown before it.
        const bool isFirstShown = byte(12) == 0 && byte(13) >> 6 == 0;
        groups += saysClosed != isFirstShown ? '?' : saysClosed ? 'c' : 'o';
    }
    return groups;
}

TEST(GoMotion, GroupsAreClosedAndHaveHeadersAsTheSettingsSay) {
    for (const auto& [type, closed, headers, groups] :
         {std::tuple{0, 1, 1, "HcHcHcHcHcHc"}, {0, 0, 0, "Hcoooo"}, {0, 2, 3, "HcocHoco"}, {1, 3, 0, "Hcoocoo"}}) {
        SCOPED_TRACE(groups);
        Film film;
        film.frames = 58;
        film.isSeparate = true;
        film.settings.nStreamType = type;
        film.settings.nClosedGop = closed;
        film.settings.nSequenceHeaderPeriod = headers;
        ASSERT_EQ(film.Write(), 0);
        EXPECT_EQ(GroupsIn(film.folder.Read("film.m2v")), groups);
        film.isSeparate = false;
        ASSERT_EQ(film.Write(), 0);
        EXPECT_EQ(DecodingErrors(film.Path()), "");
        EXPECT_EQ(ProbeStream(film.Path(), "v:0", "nb_read_frames"), "58");
    }
}

TEST(GoMotion, ABetterSearchForMotionSavesSpace) {
    std::vector<std::size_t> sizes;
    for (const LONG quality : {20, 3, 1}) {
        Film film;
        film.hasSound = false;
        film.isSeparate = true;
        film.settings.nMotionQuality = quality;
        film.settings.nBitrateType = 2;
        film.settings.nVbrMode = 3;
        ASSERT_EQ(film.Write(), 0);
        sizes.push_back(film.folder.Read("film.m2v").size());
    }
    EXPECT_LT(sizes[0], sizes[1]);
    EXPECT_LT(sizes[1], sizes[2]);
}

TEST(GoMotion, PicturesStandUprightInTheirColours) {
    Film film;
    film.frames = 3;
    film.settings.nVideoBitrate = 6000000;
    ASSERT_EQ(film.Write(), 0);
    const std::string pixels = DecodedBytes(film.Path(), "-frames:v 1 -pix_fmt rgb24 -f rawvideo");
    ASSERT_EQ(pixels.size(), 352u * 288 * 3);
    const auto pixel = [&](int x, int y) {
        const auto* at = reinterpret_cast<const BYTE*>(&pixels[(y * 352 + x) * 3]);
        return std::vector<int>{at[0], at[1], at[2]};
    };
    using testing::ElementsAre;
    const auto near = [](int value) { return testing::AllOf(testing::Ge(value - 8), testing::Le(value + 8)); };
    EXPECT_THAT(pixel(48, 64), ElementsAre(near(255), near(255), near(255)));
    EXPECT_THAT(pixel(48, 230), ElementsAre(near(20 + 48), near(60), near(200)));
}

TEST(GoMotion, SoundIsInStepWithThePictures) {
    Film film;
    film.frames = 50;
    ASSERT_EQ(film.Write(), 0);
    // From the first picture's time on, as a player does it.
    const std::string start = ProbeStream(film.Path(), "v:0", "start_time");
    const std::string sound =
        DecodedBytes(film.Path(), "-copyts -af aresample=44100,atrim=start=" + start + " -ac 1 -f s16le");
    const auto* samples = reinterpret_cast<const std::int16_t*>(sound.data());
    const int count = static_cast<int>(sound.size() / 2);
    int first = 0;
    while (first < count && std::abs(samples[first]) < 4000) ++first;
    EXPECT_NEAR(first, 22050, 20);
    EXPECT_NEAR(count, 2 * 44100, 1152);
}

TEST(GoMotion, SeparateStreamsAndSoundAlone) {
    Film film;
    film.isSeparate = true;
    ASSERT_EQ(film.Write(), 0);
    EXPECT_EQ(film.folder.Read("film.mpg"), "");
    EXPECT_EQ(ProbeStream(film.folder.Native("film.m2v"), "v:0", "codec_name,nb_read_frames"), "mpeg2video|30");
    EXPECT_EQ(DecodingErrors(film.folder.Native("film.m2v")), "");
    EXPECT_THAT(film.folder.Read("film.m2v"), testing::EndsWith(std::string("\0\0\1\xB7", 4)));

    film.hasPictures = false;
    for (const auto& [mode, index, channels, rate] :
         {std::tuple{0, 0, 1, 32000}, {0, 9, 1, 192000}, {1, 0, 2, 64000}, {2, 9, 2, 384000}, {3, 256, 2, 256000}}) {
        film.settings.nAudioMode = mode;
        film.settings.nAudioBitrateIndex = index;
        film.settings.nAudioRate = 48000;
        ASSERT_EQ(film.Write(), 0);
        EXPECT_EQ(DecodingErrors(film.folder.Native("film.mp2")), "");
        EXPECT_EQ(ProbeStream(film.folder.Native("film.mp2"), "a:0", "codec_name,channels,bit_rate"),
                  "mp2|" + std::to_string(channels) + "|" + std::to_string(rate));
    }
}

TEST(GoMotion, FailuresAreTold) {
    const GOMOTION_VIDEO_BLOCK settings = Settings();
    const GOMOTION_STREAM_BLOCK none{};
    GoMotionOutput output;
    const int context = GoMotionCreateContext();
    EXPECT_NE(OpenGoMotionEncoder(context, &output, &none, &settings), 0);
    int status = 0;
    EXPECT_NE(CompressVideoFrame(context, &settings, 0, &status), 0);
    CloseGoMotionEncoder(context);
    EXPECT_EQ(GoMotionDeleteContext(context), 0);
    EXPECT_NE(GoMotionDeleteContext(context), 0);

    const TestFolder folder;
    const UniqueFile file(
        CreateFile(folder.Path("film").c_str(), GENERIC_WRITE, 0, nullptr, CREATE_ALWAYS, 0, nullptr));
    BITMAPINFOHEADER header{sizeof(BITMAPINFOHEADER), 64, 64, 1, 24};
    output.videoFormat = &header;
    output.systemFile = output.videoFile = file.get();
    GOMOTION_STREAM_BLOCK pictures{};
    pictures.bHasVideo = TRUE;
    const std::vector<BYTE> black(64 * 64 * 3);
    const FullDisk disk(0);
    for (const bool isSeparate : {false, true}) {
        output.writeSystem = isSeparate ? nullptr : WriteToFile;
        output.writeVideo = WriteToFile;
        const int film = GoMotionCreateContext();
        ASSERT_EQ(OpenGoMotionEncoder(film, &output, &pictures, &settings), 0);
        CompressVideoFrame(film, black.data(), 0, &status);
        EXPECT_EQ(CloseGoMotionEncoder(film), MakeHresult(0x8004E002));
        GoMotionDeleteContext(film);
    }
}

}  // namespace
