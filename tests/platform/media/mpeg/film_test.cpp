#include "platform/media/mpeg/mpeg_film.h"

#include <gmock/gmock.h>

#include <cstring>
#include <filesystem>
#include <optional>
#include <random>

#include "platform/media/ffmpeg/ffmpeg.h"
#include "platform/media/mpeg/picture_reader.h"
#include "platform/media/mpeg/program_stream.h"
#include "platform/media/mpeg/sound_reader.h"
#include "tests/support/gray_film.h"

namespace {

using testing::ElementsAreArray;

std::shared_ptr<MpegFilm> Open(const std::string& native) {
    std::shared_ptr<MpegFilm> film;
    EXPECT_EQ(MpegFilm::Open(native.c_str(), film), S_OK);
    return film;
}

/// Of the first stream of a kind; the number of streams when there is none.
std::size_t StreamOf(const MpegFilm& film, bool isPictures) {
    std::size_t stream = 0;
    while (stream < film.Streams().size() && film.Streams()[stream].isPictures != isPictures) ++stream;
    return stream;
}

std::size_t PictureBytes(const MpegFilm::Stream& format) {
    return (static_cast<std::size_t>(format.width) * 3 + 3) / 4 * 4 * static_cast<std::size_t>(format.height);
}

HRESULT Read(PictureReader& reader, std::int64_t frame, std::vector<BYTE>& bits) {
    ComPtr<IMediaPicture> picture;
    const HRESULT hr = reader.Read(frame, picture.Out());
    return hr == S_OK ? picture->CopyBits(bits.data(), 24) : hr;
}

struct Pictures {
    explicit Pictures(const std::shared_ptr<MpegFilm>& film) {
        EXPECT_EQ(PictureReader::Open(film, StreamOf(*film, true), reader), S_OK);
        picture.resize(PictureBytes(film->Streams()[StreamOf(*film, true)]));
    }
    /// -1 behind the end.
    int Number(std::int64_t frame) {
        const HRESULT hr = Read(*reader, frame, picture);
        EXPECT_GE(hr, 0);
        return hr == S_OK ? GrayNumber(picture.data()) : -1;
    }
    std::vector<int> All() {
        std::vector<int> numbers;
        for (int number; (number = Number(static_cast<std::int64_t>(numbers.size()))) >= 0;) numbers.push_back(number);
        return numbers;
    }

    std::unique_ptr<PictureReader> reader;
    std::vector<BYTE> picture;
};

struct Sound {
    explicit Sound(const std::shared_ptr<MpegFilm>& film) {
        const std::size_t stream = StreamOf(*film, false);
        EXPECT_EQ(SoundReader::Open(film, stream, reader), S_OK);
        channels = film->Streams()[stream].channels;
    }
    std::vector<std::int16_t> Read(std::int64_t position, int count) {
        std::vector<std::int16_t> samples(static_cast<std::size_t>(count) * channels);
        int read = 0;
        EXPECT_GE(reader->Read(position, samples.data(), count, &read), 0);
        samples.resize(static_cast<std::size_t>(read) * channels);
        return samples;
    }

    std::unique_ptr<SoundReader> reader;
    int channels = 0;
};

int Loudest(const std::vector<std::int16_t>& samples) {
    int loudest = 0;
    for (const std::int16_t sample : samples) loudest = std::max(loudest, std::abs(int{sample}));
    return loudest;
}

TEST(MpegFilm, FramesAndSamplesAreThoseOfTheSource) {
    TestFolder folder;
    for (const char* coding : {"-c:v mpeg2video -bf 2 -g 12 -c:a mp2", "-c:v mpeg1video -g 15 -c:a mp2",
                               "-c:v mpeg2video -flags +ilme+ildct -bf 2 -c:a ac3 -f vob"}) {
        SCOPED_TRACE(coding);
        const std::string path = folder.Native("film.mpg");
        MakeGrayFilm(path, "30000/1001", 2, coding);
        const auto film = Open(path);
        ASSERT_EQ(film->Streams().size(), 2u);
        EXPECT_EQ(film->Streams()[0].rate, (Fraction{30000, 1001}));
        EXPECT_EQ(film->Length(0), 60);
        EXPECT_THAT(Pictures(film).All(), ElementsAreArray(GrayNumbers(0, 60)));

        // The first sound belongs to the first picture, so what lies before is left out.
        const std::string decoded = DecodedBytes(path, "-vn -f s16le -ac 2");
        const auto sound = Sound(film).Read(0, 1 << 20);
        ASSERT_LT(sound.size() * 2, decoded.size());
        const auto* expected = reinterpret_cast<const std::int16_t*>(decoded.data() + decoded.size()) - sound.size();
        for (std::size_t i = 0; i < sound.size(); ++i) ASSERT_NEAR(sound[i], expected[i], 1) << i;
        EXPECT_EQ(static_cast<std::size_t>(film->Length(1)) * 2, sound.size());
    }
}

TEST(MpegFilm, SeekingHitsTheExactFrameAndSample) {
    TestFolder folder;
    for (const char* coding : {"-c:v mpeg2video -bf 2 -g 10 -c:a mp2",
                               "-c:v mpeg2video -flags +cgop -sc_threshold 1000000000 -bf 2 -g 10 -c:a mp2"}) {
        SCOPED_TRACE(coding);
        const std::string path = folder.Native("film.mpg");
        MakeGrayFilm(path, "25", 3, coding);
        const auto film = Open(path);
        Pictures pictures(film);
        Sound inOrder(film), jumping(film);
        const auto all = inOrder.Read(0, 1 << 20);
        std::mt19937 random(1);
        for (int i = 0; i < 60; ++i) {
            const int frame = static_cast<int>(random() % 75);
            EXPECT_EQ(pictures.Number(frame), frame % GrayShades);
            const int sample = static_cast<int>(random() % (all.size() / 2 - 3000));
            const auto part = jumping.Read(sample, 2000);
            EXPECT_TRUE(std::equal(part.begin(), part.end(), all.begin() + sample * 2)) << sample;
        }
        EXPECT_EQ(pictures.Number(75), -1);
    }
}

TEST(MpegFilm, JoinedFilmsRunOn) {
    TestFolder folder;
    MakeGrayFilm(folder.Native("a.mpg"), "25", 2);
    MakeGrayFilm(folder.Native("b.mpg"), "25", 1.2, "-s 80x64 -c:v mpeg2video -bf 2 -ar 44100 -af volume=0.1 -c:a mp2");
    folder.Write("both.mpg", folder.Read("a.mpg") + folder.Read("b.mpg"));
    const auto film = Open(folder.Native("both.mpg"));
    std::vector<int> expected = GrayNumbers(0, 50);
    for (const int number : GrayNumbers(0, 30)) expected.push_back(number);
    Pictures pictures(film);
    EXPECT_THAT(pictures.All(), ElementsAreArray(expected));
    EXPECT_EQ(pictures.Number(52), 2);
    EXPECT_EQ(pictures.Number(49), 24);

    // The second film is quieter from its first picture on.
    Sound sound(film);
    EXPECT_GT(Loudest(sound.Read(95000, 600)), 2000);
    EXPECT_LT(Loudest(sound.Read(96400, 20000)), 1000);
    EXPECT_GT(Loudest(sound.Read(96400, 20000)), 200);
    EXPECT_NEAR(static_cast<double>(film->Length(1)), 3.2 * 48000, 1500);
}

TEST(MpegFilm, PicturesOfAnotherShapeGetBorders) {
    TestFolder folder;
    for (const std::string name : {"4", "16"})
        MakeGrayFilm(folder.Native(name), "25", 1,
                     "-vf lutyuv=y=200 -c:v mpeg2video -c:a mp2 -f vob -aspect " + name + (name == "4" ? ":3" : ":9"));
    const std::string narrow = folder.Read("4"), wide = folder.Read("16");
    constexpr int edge = 12;
    const struct {
        std::string film;
        int x, y;  ///< where the second recording's border lies
    } rows[] = {{narrow + wide + narrow, GrayFilmWidth / 2, edge}, {wide + narrow + wide, edge, GrayFilmHeight / 2}};
    for (const auto& row : rows) {
        folder.Write("film.mpg", row.film);
        for (const std::vector<int>& frames : {std::vector{0, 30, 60}, {30, 0}, {60, 30}}) {
            Pictures pictures(Open(folder.Native("film.mpg")));
            for (const int frame : frames) {
                pictures.Number(frame);
                const BYTE blue = pictures.picture[static_cast<std::size_t>(row.y * GrayFilmWidth + row.x) * 3];
                EXPECT_EQ(blue < 10, frame == 30) << frame << " at " << row.x << ", " << row.y;
            }
        }
    }
}

TEST(MpegFilm, DamagedFilmsKeepTheirTime) {
    TestFolder folder;
    MakeGrayFilm(folder.Native("whole.mpg"), "25", 4,
                 "-b:v 800k -minrate 800k -maxrate 800k -bufsize 300k -c:v mpeg2video -bf 2 -g 10 -c:a mp2");
    const std::string whole = folder.Read("whole.mpg");
    const std::size_t third = whole.size() / 3;
    const auto lastOf = [&](const char* name, const std::string& bytes) {
        folder.Write(name, bytes);
        const auto film = Open(folder.Native(name));
        const std::vector<int> all = Pictures(film).All();
        EXPECT_THAT(std::vector<int>(all.end() - 20, all.end()), ElementsAreArray(GrayNumbers(80, 20))) << name;
        const auto sound = Sound(film).Read(0, 1 << 20);
        EXPECT_NEAR(sound.size() / 2 / 48000.0, all.size() / 25.0, 0.05) << name;
        return all;
    };
    // Without its start a film begins with the first picture that needs no other.
    const std::vector<int> rest = lastOf("cut.mpg", whole.substr(third + 777));
    EXPECT_LT(rest.size(), 80u);
    EXPECT_EQ(rest, GrayNumbers(100 - static_cast<int>(rest.size()), static_cast<int>(rest.size())));
    // Copies of scratched discs, and unfinished downloads, have zeros there.
    EXPECT_EQ(lastOf("zeros.mpg", std::string(1 << 17, '\0') + whole.substr(third + 777)), rest);
    // What was lost shows the last picture.
    EXPECT_EQ(lastOf("gap.mpg", whole.substr(0, third) + whole.substr(third + 90000)).size(), 100u);
    // A film that breaks off has its last frame wherever one comes from.
    folder.Write("short.mpg", whole.substr(0, whole.size() - third));
    const auto broken = Open(folder.Native("short.mpg"));
    const auto frames = static_cast<int>(Pictures(broken).All().size());
    EXPECT_GT(frames, 50);
    EXPECT_GE(Pictures(broken).Number(frames - 1), 0);
    std::string noisy = whole;
    std::mt19937 random(2);
    for (std::size_t i = third; i < third + 5000; ++i) noisy[i] = static_cast<char>(random());
    EXPECT_EQ(lastOf("noisy.mpg", noisy).size(), 100u);
}

TEST(MpegFilm, WhatLooksLikeAFewFramesOfSoundIsASongOnlyByName) {
    TestFolder folder;
    const std::string frame = "\xFF\xFB\x90\x04" + std::string(413, 'x');
    std::shared_ptr<MpegFilm> film;
    for (const char* name : {"program", "table.dat", "damaged song.mp3"}) {
        folder.Write(name, "begin" + frame + frame);
        EXPECT_EQ(MpegFilm::Open(folder.Native(name).c_str(), film) == S_OK, std::strstr(name, "song") != nullptr);
    }
}

struct Stamps {
    std::int64_t clock = 0;  ///< of the pack
    std::optional<std::int64_t> shown, decoded;
};

/// Gives the packs and packets of a program stream other times.
template <typename Change>
std::string WithStamps(std::string film, Change change) {
    const auto byte = [&](std::size_t at) { return static_cast<BYTE>(film[at]); };
    const auto read = [&](std::size_t at) {
        return std::int64_t{byte(at) & 0x0E} << 29 | byte(at + 1) << 22 | (byte(at + 2) & 0xFE) << 14 |
               byte(at + 3) << 7 | byte(at + 4) >> 1;
    };
    const auto write = [&](std::size_t at, std::int64_t stamp) {
        film[at] = static_cast<char>((byte(at) & 0xF1) | (stamp >> 29 & 0x0E));
        film[at + 1] = static_cast<char>(stamp >> 22);
        film[at + 2] = static_cast<char>(stamp >> 14 | 1);
        film[at + 3] = static_cast<char>(stamp >> 7);
        film[at + 4] = static_cast<char>(stamp << 1 | 1);
    };
    Stamps stamps;
    for (std::size_t at = 0; at + 14 < film.size();) {
        if (byte(at + 3) == 0xBA) {
            const std::int64_t high = byte(at + 4), low = byte(at + 6);
            stamps.clock = (high & 0x38) << 27 | (high & 3) << 28 | byte(at + 5) << 20 | (low & 0xF8) << 12 |
                           (low & 3) << 13 | byte(at + 7) << 5 | byte(at + 8) >> 3;
            stamps.shown.reset();
            change(at, stamps);
            const std::int64_t clock = stamps.clock;
            film[at + 4] = static_cast<char>(0x44 | (clock >> 27 & 0x38) | (clock >> 28 & 3));
            film[at + 5] = static_cast<char>(clock >> 20);
            film[at + 6] = static_cast<char>(4 | (clock >> 12 & 0xF8) | (clock >> 13 & 3));
            film[at + 7] = static_cast<char>(clock >> 5);
            film[at + 8] = static_cast<char>((clock << 3 & 0xF8) | (byte(at + 8) & 7));
            at += 14 + (byte(at + 13) & 7);
            continue;
        }
        const int code = byte(at + 3), flags = byte(at + 7) >> 6;
        if ((code == 0xBD || code >= 0xC0) && flags >= 2) {
            stamps.shown = read(at + 9);
            stamps.decoded = flags == 3 ? std::optional(read(at + 14)) : std::nullopt;
            change(at, stamps);
            write(at + 9, *stamps.shown);
            if (flags == 3) write(at + 14, *stamps.decoded);
        }
        at += 6 + (byte(at + 4) << 8 | byte(at + 5));
    }
    return film;
}

TEST(MpegFilm, SmallDamageShiftsNothing) {
    TestFolder folder;
    MakeGrayFilm(folder.Native("whole.mpg"), "25", 20,
                 "-filter:v noise=alls=20:allf=t -b:v 3M -maxrate 5M -bufsize 1800k -c:v mpeg2video -bf 2 -g 12 "
                 "-c:a ac3 -f dvd");
    const std::string whole = folder.Read("whole.mpg");
    // Some encoders stamp pictures in the order in which they are decoded. Their places are known to a frame.
    const std::string loose = WithStamps(whole, [](std::size_t, Stamps& stamps) {
        if (stamps.shown && stamps.decoded) stamps.shown = stamps.decoded;
    });
    constexpr std::size_t lost = 60000;
    constexpr int films = 12;
    for (const std::string* bytes : {&whole, &loose}) {
        folder.Write("film.mpg", *bytes);
        const std::vector<int> all = Pictures(Open(folder.Native("film.mpg"))).All();
        ASSERT_EQ(all.size(), 500u);
        EXPECT_EQ(all[499], 499 % GrayShades);
        for (int i = 0; i < films; ++i) {
            SCOPED_TRACE(i);
            const std::size_t from = whole.size() / 10 + whole.size() * 8 / 10 / films * i + 1234;
            folder.Write("film.mpg", bytes->substr(0, from) + bytes->substr(from + lost));
            const auto film = Open(folder.Native("film.mpg"));
            Pictures pictures(film);
            const int late = bytes == &loose ? 1 : 0;
            const int last = pictures.Number(499);
            EXPECT_LE((499 - last) % GrayShades, late);
            EXPECT_EQ(pictures.Number(490), (last + 16) % GrayShades);
            EXPECT_LE(film->Length(0) - 500, late);
            EXPECT_GE(film->Length(0), 500);
            EXPECT_NEAR(static_cast<double>(film->Length(1)), 20 * 48000, 2000);
        }
    }
}

TEST(MpegFilm, AClockThatIsSetAnewInsideAGroupLosesNothing) {
    TestFolder folder;
    for (const char* coding : {"-c:v mpeg2video -b:v 3M -bf 2 -g 25 -c:a mp2 -f vob",
                               "-c:v mpeg2video -b:v 3M -bf 0 -g 25 -c:a ac3 -f vob"}) {
        MakeGrayFilm(folder.Native("whole.mpg"), "25", 4, std::string("-filter:v noise=alls=20:allf=t ") + coding);
        const std::string whole = folder.Read("whole.mpg");
        const std::vector<int> all = Pictures(Open(folder.Native("whole.mpg"))).All();
        ASSERT_EQ(all.size(), 100u);
        for (const std::int64_t leap : {-30000, 90000 * 3600}) {
            for (const int tenth : {3, 4, 7}) {
                SCOPED_TRACE(testing::Message() << coding << ' ' << leap << ' ' << tenth);
                const std::size_t from = whole.size() * tenth / 10;
                bool hasLeapt = false;
                folder.Write("film.mpg", WithStamps(whole, [&](std::size_t at, Stamps& stamps) {
                                 hasLeapt |= at >= from && !stamps.shown;
                                 if (!hasLeapt) return;
                                 if (!stamps.shown) {
                                     stamps.clock += leap;
                                     return;
                                 }
                                 *stamps.shown += leap;
                                 if (stamps.decoded) *stamps.decoded += leap;
                             }));
                const auto film = Open(folder.Native("film.mpg"));
                EXPECT_EQ(Pictures(film).All(), all);
                EXPECT_NEAR(static_cast<double>(Sound(film).Read(0, 1 << 20).size()) / 2, 4 * 48000, 2000);
            }
        }
    }
}

TEST(MpegFilm, TimeStampsMayRunOver) {
    TestFolder folder;
    MakeGrayFilm(folder.Native("film.mpg"), "25", 6);
    // 33 bits of 90 kHz are full after 95443.7 seconds.
    ASSERT_EQ(MakeFilm("-i '" + folder.Native("film.mpg") + "' -c copy -output_ts_offset 95440 -f vob '" +
                       folder.Native("late.mpg") + "'"),
              "");
    const auto film = Open(folder.Native("late.mpg"));
    EXPECT_THAT(Pictures(film).All(), ElementsAreArray(GrayNumbers(0, 150)));
    EXPECT_NEAR(static_cast<double>(Sound(film).Read(0, 1 << 20).size()) / 2, 6 * 48000, 1200);
}

TEST(MpegFilm, SoundWithoutPicturesMayLastMoreThanHalfTheRangeOfTimeStamps) {
    TestFolder folder;
    const std::string minute = folder.Native("minute.mp2"), path = folder.Native("film.mpg");
    ASSERT_EQ(MakeFilm("-f lavfi -i sine=440:r=16000:d=60 -b:a 8k '" + minute + "'"), "");
    ASSERT_EQ(MakeFilm("-stream_loop 209 -i '" + minute + "' -c copy -f vob '" + path + "'"), "");
    // Four times as long, with silence between the packets: 14 hours.
    folder.Write("film.mpg", WithStamps(folder.Read("film.mpg"), [](std::size_t, Stamps& stamps) {
                     stamps.clock *= 4;
                     if (stamps.shown) *stamps.shown *= 4;
                 }));
    EXPECT_GT(Loudest(Sound(Open(path)).Read(LONGLONG{13 * 60 + 30} * 60 * 16000, 10 * 16000)), 1000);
}

TEST(MpegFilm, SoundStampedByAnotherClockBeginsWithTheFilm) {
    TestFolder folder;
    MakeGrayFilm(folder.Native("film.mpg"), "25", 4, "-c:v mpeg2video -c:a mp2 -f vob");
    const std::string whole = folder.Read("film.mpg");
    folder.Write("film.mpg", WithStamps(whole, [&](std::size_t at, Stamps& stamps) {
                     const bool isSound = static_cast<BYTE>(whole[at + 3]) == FirstSoundStream;
                     if (isSound) *stamps.shown += 5000 * StampsPerSecond;
                 }));
    EXPECT_NEAR(static_cast<double>(Open(folder.Native("film.mpg"))->Length(1)), 4 * 48000, 2000);
}

TEST(MpegFilm, SoundOfARecorderWithTwoClocksKeepsUpWithoutTicking) {
    TestFolder folder;
    MakeGrayFilm(folder.Native("whole.mpg"), "25", 6, "-c:v mpeg2video -c:a mp2 -f vob");
    const std::string whole = folder.Read("whole.mpg");
    for (const int percent : {-1, 1}) {
        SCOPED_TRACE(percent);
        folder.Write("film.mpg", WithStamps(whole, [&](std::size_t at, Stamps& stamps) {
                         const bool isSound = static_cast<BYTE>(whole[at + 3]) == FirstSoundStream;
                         if (isSound) *stamps.shown += *stamps.shown * percent / 100;
                     }));
        const std::vector<std::int16_t> sound = Sound(Open(folder.Native("film.mpg"))).Read(0, 1 << 20);
        EXPECT_NEAR(static_cast<double>(sound.size()) / 2, (6 + 0.06 * percent) * 48000, 1500);
        constexpr std::size_t begin = 9600, end = 5 * 48000 * 2;
        constexpr int steepest = 300, period = 110 * 2;
        for (std::size_t i = begin; i < end; ++i) ASSERT_LT(std::abs(sound[i] - sound[i - 2]), steepest) << i;
        for (std::size_t i = begin; i < end; i += period)
            ASSERT_GT(Loudest({sound.begin() + i, sound.begin() + i + period}), 2000) << i;
    }
}

TEST(MpegFilm, StampsThatStandStillCostNothing) {
    TestFolder folder;
    MakeGrayFilm(folder.Native("film.mpg"), "25", 4, "-c:v mpeg2video -c:a mp2 -f vob");
    folder.Write("film.mpg", WithStamps(folder.Read("film.mpg"), [](std::size_t, Stamps& stamps) {
                     stamps.clock = 0;
                     if (stamps.shown) stamps.shown = 0;
                     if (stamps.decoded) stamps.decoded = 0;
                 }));
    const auto film = Open(folder.Native("film.mpg"));
    EXPECT_THAT(Pictures(film).All(), ElementsAreArray(GrayNumbers(0, 100)));
    EXPECT_NEAR(static_cast<double>(film->Length(1)), 4 * 48000, 2000);
}

TEST(MpegFilm, RandomStampsKeepAFilmAsLongAsItIs) {
    TestFolder folder;
    MakeGrayFilm(folder.Native("film.mpg"), "25", 20,
                 "-b:v 3M -minrate 3M -maxrate 3M -bufsize 1M -c:v mpeg2video -bf 2 -c:a mp2 -f vob");
    const std::string whole = folder.Read("film.mpg");
    for (unsigned seed = 0; seed < 6; ++seed) {
        SCOPED_TRACE(seed);
        std::mt19937_64 random(seed);
        const auto damage = [&](std::int64_t& stamp) {
            if (random() % 10 == 0) stamp = static_cast<std::int64_t>(random() % StampCycle);
        };
        folder.Write("film.mpg", WithStamps(whole, [&](std::size_t, Stamps& stamps) {
                         damage(stamps.shown ? *stamps.shown : stamps.clock);
                     }));
        const auto film = Open(folder.Native("film.mpg"));
        EXPECT_NEAR(static_cast<double>(film->Length(0)), 500, 15) << "before it is read";
        Pictures pictures(film);
        EXPECT_GE(pictures.Number(495), 0);
        EXPECT_EQ(pictures.Number(505), -1);
        EXPECT_NEAR(static_cast<double>(film->Length(1)), 20 * 48000, 10000);
    }
}

TEST(MpegFilm, TheFirstPictureStandsWhileAFilmIsOnlyHeard) {
    TestFolder folder;
    MakeGrayFilm(folder.Native("film.mpg"), "25", 4);
    const std::string film = "-i '" + folder.Native("film.mpg") + "' ";
    ASSERT_EQ(MakeFilm("-itsoffset 0.42 " + film + film + "-map 0:v -map 1:a -c copy -f vob '" +
                       folder.Native("late.mpg") + "'"),
              "");
    folder.Write("late.mpg", WithStamps(folder.Read("late.mpg"), [](std::size_t, Stamps& stamps) {
                     constexpr std::int64_t later = StampsPerSecond / 2;  // as some programs begin
                     (stamps.shown ? *stamps.shown : stamps.clock) += later;
                     if (stamps.shown && stamps.decoded) *stamps.decoded += later;
                 }));
    const auto late = Open(folder.Native("late.mpg"));
    std::vector<int> expected(11, 0);
    for (const int number : GrayNumbers(0, 100)) expected.push_back(number);
    EXPECT_THAT(Pictures(late).All(), ElementsAreArray(expected));
    EXPECT_NEAR(static_cast<double>(Sound(late).Read(0, 1 << 20).size()) / 2, 4 * 48000, 2400);

    // What is left in front of the first picture of a part belongs to pictures that are gone.
    const std::string whole = folder.Read("late.mpg");
    for (const std::size_t parts : {2, 10}) {
        folder.Write("part.mpg", whole.substr(whole.size() / parts / 2048 * 2048));
        Pictures part(Open(folder.Native("part.mpg")));
        EXPECT_EQ(part.Number(1), (part.Number(0) + 1) % GrayShades) << parts;
    }
}

/// Gives the pictures of a film at 24 frames a second the flags with which they show at 30.
std::string WithRepeatFlags(std::string stream) {
    constexpr int upperFirst[] = {0x80, 0, 0, 0x80}, repeats[] = {0x02, 0, 0x02, 0};
    int picture = 0;
    for (std::size_t i = 0; (i = stream.find(std::string("\0\0\1", 3), i)) != std::string::npos; i += 4) {
        const int code = static_cast<BYTE>(stream[i + 3]), extension = static_cast<BYTE>(stream[i + 4]) >> 4;
        if (code == 0xB3) stream[i + 7] = static_cast<char>((stream[i + 7] & 0xF0) | 4);
        if (code == 0xB5 && extension == 1) stream[i + 5] = static_cast<char>(stream[i + 5] & ~0x08);
        if (code != 0xB5 || extension != 8) continue;
        stream[i + 7] = static_cast<char>((stream[i + 7] & 0x7D) | upperFirst[picture % 4] | repeats[picture % 4]);
        ++picture;
    }
    return stream;
}

TEST(MpegFilm, RepeatFlagsGiveWholeFrames) {
    TestFolder folder;
    MakeGrayFilm(folder.Native("film.m2v"), "24000/1001", 2, "-an -c:v mpeg2video -bf 0");
    folder.Write("flags.m2v", WithRepeatFlags(folder.Read("film.m2v")));
    const auto film = Open(folder.Native("flags.m2v"));
    EXPECT_EQ(film->Streams()[0].rate, (Fraction{30000, 1001}));
    std::vector<int> expected;
    for (int i = 0; i < 48; ++i) expected.insert(expected.end(), i % 4 == 0 ? 2 : 1, i % GrayShades);
    EXPECT_THAT(Pictures(film).All(), ElementsAreArray(expected));
}

TEST(MpegFilm, OldFrameRateCodesAreRead) {
    TestFolder folder;
    MakeGrayFilm(folder.Native("film.m1v"), "25", 1, "-an -c:v mpeg1video -g 100");
    std::string film = folder.Read("film.m1v");
    const std::string sequence("\0\0\1\xB3", 4);
    for (const auto& [code, rate] : {std::pair(9, 15), {10, 5}, {11, 10}, {12, 12}, {13, 15}}) {
        for (std::size_t at = 0; (at = film.find(sequence, at)) != std::string::npos; at += 4)
            film[at + 7] = static_cast<char>((film[at + 7] & 0xF0) | code);
        folder.Write("old.m1v", film);
        const auto old = Open(folder.Native("old.m1v"));
        EXPECT_EQ(old->Streams()[0].rate, (Fraction{rate, 1}));
        EXPECT_EQ(Pictures(old).All(), GrayNumbers(0, 25));
    }
}

TEST(MpegFilm, UncompressedSoundOfDiscsIsReadExactly) {
    TestFolder folder;
    const std::string path = folder.Native("film.mpg");
    // Of 24 bits, packets end inside of groups of samples.
    for (const char* coding : {"-c:a pcm_dvd", "-c:a pcm_dvd -ac 1", "-c:a pcm_dvd -ar 96000",
                               "-c:a pcm_dvd -sample_fmt s32", "-c:a pcm_dvd -sample_fmt s32 -ac 1"}) {
        SCOPED_TRACE(coding);
        MakeGrayFilm(path, "25", 2, std::string("-c:v mpeg2video -bf 2 -f vob ") + coding);
        const auto film = Open(path);
        const int channels = film->Streams().at(1).channels;
        const std::string decoded = DecodedBytes(path, "-vn -f s16le");
        const std::vector<std::int16_t> sound = Sound(film).Read(0, 1 << 20);
        ASSERT_GT(sound.size(), film->Streams()[1].rate.numerator * channels * 19 / 10);
        ASSERT_LE(sound.size() * 2, decoded.size());
        std::vector<std::int16_t> expected(sound.size());
        std::memcpy(expected.data(), decoded.data() + decoded.size() - sound.size() * 2, sound.size() * 2);
        // Out of 24 bits, we round and FFmpeg cuts.
        const int isRich = std::strstr(coding, "s32") != nullptr;
        for (std::size_t i = 0; i < sound.size(); ++i) ASSERT_NEAR(sound[i], expected[i], isRich) << i;
        Sound jumping(film);
        for (const int place : {90001, 60007, 335}) {
            const std::vector<std::int16_t> part = jumping.Read(place, 700);
            EXPECT_TRUE(std::equal(part.begin(), part.end(), sound.begin() + std::ptrdiff_t{place} * channels))
                << place;
        }
    }
}

/// A film of nothing but private packets with so many bytes of the data each.
std::string InPrivatePackets(const std::string& data, std::size_t bytes, const std::string& inFront) {
    const std::size_t length = 3 + inFront.size() + bytes;
    std::string header("\0\0\1\xBA\x44\0\4\0\4\1\0\0\3\xF8\0\0\1\xBD\0\0\x80\0\0", 23);
    header[18] = static_cast<char>(length >> 8);
    header[19] = static_cast<char>(length);
    std::string film;
    for (std::size_t at = 0; at + bytes <= data.size(); at += bytes)
        film.append(header).append(inFront).append(data, at, bytes);
    return film;
}

TEST(MpegFilm, UncompressedSoundMayHaveMoreBits) {
    TestFolder folder;
    for (const int channels : {1, 2}) {
        SCOPED_TRACE(channels);
        const std::string source = "-f lavfi -i \"aevalsrc=0.3*sin(880*t)" +
                                   std::string(channels == 2 ? "|0.2*sin(3000*t)" : "") + ":s=48000:d=0.35\" ";
        ASSERT_EQ(MakeFilm(source + "-c:a pcm_dvd -sample_fmt s32 -map 0 -f data '" + folder.Native("packets") + "'"),
                  "");
        ASSERT_EQ(MakeFilm(source + "-f f32le '" + folder.Native("samples") + "'"), "");
        const std::string samples = folder.Read("samples");
        const std::size_t packetBytes = 3 + 168 * 3 * static_cast<std::size_t>(channels);
        folder.Write("film.mpg", InPrivatePackets(folder.Read("packets"), packetBytes, std::string("\xA0\7\0\4", 4)));
        const std::vector<std::int16_t> sound = Sound(Open(folder.Native("film.mpg"))).Read(0, 1 << 20);
        ASSERT_GT(sound.size(), 16000u * channels);
        for (std::size_t i = 0; i < sound.size(); ++i) {
            float expected;
            std::memcpy(&expected, &samples[i * sizeof expected], sizeof expected);
            ASSERT_NEAR(sound[i], expected * 32768, 0.51) << i;
        }
    }
}

TEST(MpegFilm, Ac3OfRecordersIsRead) {
    TestFolder folder;
    ASSERT_EQ(MakeFilm("-f lavfi -i sine=440:r=48000:d=1 -ac 2 -c:a ac3 -b:a 192k '" + folder.Native("film.ac3") + "'"),
              "");
    folder.Write("film.mpg", InPrivatePackets(folder.Read("film.ac3"), 768, ""));
    const auto film = Open(folder.Native("film.mpg"));
    ASSERT_EQ(film->Streams().size(), 1u);
    const std::vector<std::int16_t> sound = Sound(film).Read(0, 1 << 20);
    EXPECT_NEAR(static_cast<double>(sound.size()) / 2, 48000, 1600);
    EXPECT_GT(Loudest(sound), 2000);
}

TEST(MpegFilm, RecordingsOfADiscMayDifferInTheCodingOfTheirSound) {
    TestFolder folder;
    std::string disc;
    for (const char* coding : {"mp2", "ac3 -f vob", "pcm_dvd -f vob", "mp2 -ar 44100", "ac3 -f vob"}) {
        MakeGrayFilm(folder.Native("part"), "25", 2, std::string("-f mpeg -c:v mpeg2video -bf 2 -c:a ") + coding);
        disc += folder.Read("part");
    }
    folder.Write("disc.mpg", disc);
    const auto film = Open(folder.Native("disc.mpg"));
    ASSERT_EQ(film->Streams().size(), 2u);
    constexpr int second = 48000;
    EXPECT_NEAR(static_cast<double>(film->Length(1)), 10 * second, 3000);
    const std::vector<std::int16_t> sound = Sound(film).Read(0, 11 * second);
    ASSERT_NEAR(static_cast<double>(sound.size()), 10 * second * 2, 6000);
    for (int part = 0; part < 100; ++part) {
        const auto begin = sound.begin() + part * static_cast<std::ptrdiff_t>(sound.size()) / 100;
        EXPECT_GT(Loudest({begin, begin + second / 10}), 2000) << part;
    }
    for (const int place : {5 * second, 4 * second + 1000, 2 * second + 300, 0}) {
        const std::vector<std::int16_t> part = Sound(film).Read(place, 700);
        EXPECT_TRUE(std::equal(part.begin(), part.end(), sound.begin() + std::ptrdiff_t{place} * 2)) << place;
    }
}

/// Whatever its number is.
TEST(MpegFilm, AFurtherSoundOfALaterRecordingDoesntReplaceTheFirst) {
    TestFolder folder;
    const std::string coding = "-c:v mpeg2video -c:a mp2 -f vob -map 0:v -map 1:a ";
    MakeGrayFilm(folder.Native("one.vob"), "25", 2, coding);
    MakeGrayFilm(folder.Native("two.vob"), "25", 2, coding + "-map 1:a -filter:a:1 volume=0");
    const std::string firstSound("\0\0\1\xC0", 4), secondSound("\0\0\1\xC1", 4);
    std::string one = folder.Read("one.vob");
    for (std::size_t at = 0; (at = one.find(firstSound, at)) != std::string::npos;) one.replace(at, 4, secondSound);
    folder.Write("disc.vob", one + folder.Read("two.vob"));
    Sound sound(Open(folder.Native("disc.vob")));
    EXPECT_GT(Loudest(sound.Read(48000, 24000)), 2000);
    EXPECT_EQ(Loudest(sound.Read(105000, 80000)), 0);
}

TEST(MpegFilm, ADamagedFirstFrameOfSoundIsSilent) {
    TestFolder folder;
    ASSERT_EQ(MakeFilm("-f lavfi -i sine=440:r=48000:d=1 -ac 2 -c:a ac3 -b:a 192k '" + folder.Native("film.ac3") + "'"),
              "");
    std::string bytes = folder.Read("film.ac3");
    bytes[6] = static_cast<char>(bytes[6] ^ 0x80);  // other channels than there are
    folder.Write("film.mpg", InPrivatePackets(bytes, 768, ""));
    Sound sound(Open(folder.Native("film.mpg")));
    EXPECT_EQ(Loudest(sound.Read(0, 1536)), 0);
    EXPECT_GT(Loudest(sound.Read(1536, 9600)), 2000);
}

TEST(MpegFilm, SaysWhatCantBeRead) {
    TestFolder folder;
    const std::string path = folder.Native("film.mpg");
    struct {
        const char* coding;
        std::size_t streams;
        bool hasPictures, hasSound;  ///< that can't be read
    } const films[] = {
        {"-c:v mpeg2video -c:a mp2", 2, false, false},       {"-c:v libx264 -c:a mp2", 1, true, false},
        {"-c:v mpeg4 -g 10 -c:a mp2", 1, true, false},       {"-c:v mpeg2video -c:a dca -strict -2", 1, false, true},
        {"-c:v libx264 -c:a dca -strict -2", 0, true, true}, {"-c:v mpeg2video -an", 1, false, false},
    };
    for (const auto& expected : films) {
        SCOPED_TRACE(expected.coding);
        MakeGrayFilm(path, "25", 3, std::string(expected.coding) + " -f vob");
        const auto film = Open(path);
        ASSERT_TRUE(film);
        EXPECT_EQ(film->Streams().size(), expected.streams);
        EXPECT_EQ(film->HasUnreadable(true), expected.hasPictures);
        EXPECT_EQ(film->HasUnreadable(false), expected.hasSound);
    }
}

TEST(MpegFilm, SoundsComeInTheOrderOfTheFile) {
    TestFolder folder;
    const std::string path = folder.Native("film.mpg");
    for (const bool isAc3First : {false, true}) {
        MakeGrayFilm(path, "25", 1,
                     std::string("-c:v mpeg2video -map 0:v -map 1:a -map 1:a -f vob ") +
                         (isAc3First ? "-c:a:0 ac3 -c:a:1 mp2" : "-c:a:0 mp2 -c:a:1 ac3"));
        const auto film = Open(path);
        ASSERT_EQ(film->Streams().size(), 3u);
        EXPECT_EQ(film->Streams()[1].number, isAc3First ? 0x180 : 0xC0);
    }
}

TEST(MpegFilm, AFilmThatGoesOnInAnotherFileKeepsItsLanguage) {
    TestFolder folder;
    const std::string path = folder.Native("film.vob");
    MakeGrayFilm(path, "25", 2, "-c:v mpeg2video -g 5 -map 0:v -map 1:a -map 1:a -c:a ac3 -f vob");
    const std::string film = folder.Read("film.vob"), soundPacket("\0\0\1\xBD", 4);
    const std::size_t second = film.find(soundPacket, film.find(soundPacket) + 1);
    ASSERT_NE(second, std::string::npos);
    folder.Write("film.vob", film.substr(second / 2048 * 2048));
    const auto streams = Open(path)->Streams();
    ASSERT_EQ(streams.size(), 3u);
    EXPECT_EQ(streams[1].number, 0x180);
}

TEST(MpegFilm, FilmsOfVideoCdsAreReadWithTheirSectors) {
    TestFolder folder;
    MakeGrayFilm(folder.Native("film.mpg"), "25", 1, "-c:v mpeg2video -bf 2 -c:a mp2 -packetsize 2324 -f svcd");
    constexpr std::size_t packBytes = 2324, emptySectors = 30;
    std::string film = folder.Read("film.mpg");
    // What is coded may look like the beginning of a packet.
    const std::size_t sound = film.find(std::string("\0\0\1\xC0", 4), film.size() / 2);
    ASSERT_NE(sound, std::string::npos);
    film.replace(sound + 1000, 4, "\0\0\1\xF2", 4);
    folder.Write("film.mpg", film);
    const std::string packs = std::string(emptySectors * packBytes, '\0') + film;
    std::string disc = "RIFF....CDXAfmt " + std::string(28, '\0');
    for (std::size_t at = 0; at < packs.size(); at += packBytes)
        disc += '\0' + std::string(10, '\xFF') + std::string(13, '\0') + packs.substr(at, packBytes) + "\1\2\3\4";
    folder.Write("film.dat", disc);
    const auto copied = Open(folder.Native("film.dat"));
    ASSERT_TRUE(copied);
    EXPECT_THAT(Pictures(copied).All(), ElementsAreArray(GrayNumbers(0, 25)));
    EXPECT_EQ(Sound(copied).Read(0, 1 << 20), Sound(Open(folder.Native("film.mpg"))).Read(0, 1 << 20));
}

TEST(MpegFilm, SlidesOfADiscStayForTheirTime) {
    TestFolder folder;
    const std::string path = folder.Native("slides.vob");
    ASSERT_EQ(
        MakeFilm(
            "-f lavfi -i \"color=s=160x128:r=25:d=40,select='not(mod(n,300))',"
            "geq=lum='60+N*40':cb=128:cr=128,noise=alls=40\" -f lavfi -i sine=440:r=48000:d=40 "
            "-fps_mode passthrough -c:v mpeg2video -g 1 -qscale:v 2 -flags low_delay -strict -2 -c:a mp2 -f dvd '" +
            path + "'"),
        "");
    const std::string disc = folder.Read("slides.vob");
    folder.Write("slides.vob", disc + disc);
    const auto film = Open(path);
    Pictures pictures(film);
    for (const int frame : {0, 299, 300, 599, 600, 899, 900, 999})
        EXPECT_EQ(pictures.Number(frame), 5 + frame / 300 * 5);
    for (const int slide : {0, 1, 2, 3}) EXPECT_EQ(pictures.Number(1050 + slide * 300), 5 + slide * 5);
    EXPECT_NEAR(static_cast<double>(film->Length(0)) / 25, 80, 0.1);
    EXPECT_NEAR(static_cast<double>(film->Length(1)) / 48000, 80, 0.1);
}

TEST(MpegFilm, ASilentTitleMayComeFirst) {
    TestFolder folder;
    const std::string pictures = "-f lavfi -i \"testsrc=s=352x288:r=25:d=4,noise=alls=60:allf=t\" ";
    const std::string coding = "-c:v mpeg2video -b:v 4M -f vob '";
    ASSERT_EQ(MakeFilm(pictures + coding + folder.Native("title.mpg") + "'"), "");
    ASSERT_EQ(MakeFilm(pictures + "-f lavfi -i sine=r=48000:d=4 " + coding + folder.Native("film.mpg") + "'"), "");
    folder.Write("joined.mpg", folder.Read("title.mpg") + folder.Read("film.mpg"));
    const auto film = Open(folder.Native("joined.mpg"));
    ASSERT_EQ(film->Streams().size(), 2u);
    Sound sound(film);
    EXPECT_EQ(Loudest(sound.Read(3 * 48000, 9600)), 0);
    EXPECT_GT(Loudest(sound.Read(5 * 48000, 9600)), 2000);
}

TEST(MpegFilm, LengthsAreKnownBeforeTheFilmIsRead) {
    TestFolder folder;
    // Noise makes the files so large that only their ends are looked at.
    const std::string noise =
        "-f lavfi -i \"testsrc=s=352x288:r=25:d=12,noise=alls=60:allf=t\" -f lavfi -i \"sine=r=48000:d=12\" "
        "-c:v mpeg2video -b:v 4M -bf 2 -g 12 -c:a mp2 '";
    ASSERT_EQ(MakeFilm(noise + folder.Native("film.mpg") + "'"), "");
    ASSERT_EQ(MakeFilm("-i '" + folder.Native("film.mpg") + "' -c copy -an '" + folder.Native("film.m2v") + "'"), "");
    const auto film = Open(folder.Native("film.mpg"));
    EXPECT_EQ(film->Length(0), 300);
    EXPECT_NEAR(static_cast<double>(film->Length(1)), 12 * 48000, 1200);
    EXPECT_EQ(Open(folder.Native("film.m2v"))->Length(0), 300);
    const std::string bytes = folder.Read("film.mpg");
    folder.Write("joined.mpg", bytes + bytes + bytes);
    EXPECT_NEAR(static_cast<double>(Open(folder.Native("joined.mpg"))->Length(0)), 900, 60);
}

TEST(MpegFilm, ManyShortRecordingsOfADiscAreAsLongAsTheyAreTogether) {
    TestFolder folder;
    ASSERT_EQ(MakeFilm("-f lavfi -i \"testsrc=s=352x288:r=25:d=2,noise=alls=60:allf=t\" -c:v mpeg2video -b:v 1M "
                       "-maxrate 1M -bufsize 1M -muxrate 10080000 -f vob '" +
                       folder.Native("clip.vob") + "'"),
              "");
    const std::string clip = folder.Read("clip.vob");
    std::string disc;
    for (int i = 0; i < 176; ++i) disc += clip;
    folder.Write("disc.vob", disc);
    EXPECT_NEAR(static_cast<double>(Open(folder.Native("disc.vob"))->Length(0)), 176 * 50, 900);
}

TEST(MpegFilm, SongsAreAsLongAsTheyWereBeforeCoding) {
    constexpr int samples = 44100 * 160 + 700;
    TestFolder folder;
    const std::string path = folder.Native("song.mp3");
    // Its rate is another one where it begins, and it is so large that it isn't read at once.
    const std::string noise = "(random(0)-0.5)*gt(t,40)|(random(1)-0.5)*gt(t,40)";
    ASSERT_EQ(MakeFilm("-f lavfi -i \"aevalsrc='" + noise + "':s=44100\" -af atrim=end_sample=" +
                       std::to_string(samples) + " -c:a libmp3lame -q:a 0 '" + path + "'"),
              "");
    const auto film = Open(path);
    EXPECT_EQ(film->Length(0), samples);
    const double average = static_cast<double>(std::filesystem::file_size(path)) * 8 * 44100 / samples;
    EXPECT_NEAR(film->Streams()[0].bitRate, average, average / 100) << "not that of its silent beginning";
    const auto sound = Sound(film).Read(0, samples + 5000);
    EXPECT_EQ(film->Length(0), samples);
    const std::string decoded = DecodedBytes(path, "-f s16le");
    ASSERT_EQ(sound.size() * 2, decoded.size());
    const auto* expected = reinterpret_cast<const std::int16_t*>(decoded.data());
    for (std::size_t i = 0; i < sound.size(); ++i) ASSERT_NEAR(sound[i], expected[i], 1) << i;

    const std::string part = folder.Read("song.mp3").substr(0, 1 << 20);
    folder.Write("part.mp3", part);
    folder.Write("joined.mp3", folder.Read("song.mp3") + part);
    const std::int64_t both = samples + Open(folder.Native("part.mp3"))->Length(0);
    EXPECT_NEAR(Open(folder.Native("joined.mp3"))->Length(0), both, 2 * 1152) << "with a shorter song behind it";

    const std::string framed = folder.Native("framed.mp3");
    ASSERT_EQ(MakeFilm("-t 9 -i '" + path + "' -c copy -f wav '" + framed + "'"), "");
    EXPECT_NEAR(Open(framed)->Length(0), 9 * 44100, 3 * 1152) << "in the frame of a .wav file";

    // Another encoder names its notes so, and they are no sound.
    ASSERT_EQ(MakeFilm("-t 9 -i '" + path + "' -c copy '" + folder.Native("other.mp3") + "'"), "");
    std::string other = folder.Read("other.mp3");
    folder.Write("other.mp3", other.replace(std::min(other.find("Xing"), other.find("Info")), 4, "VBRI"));
    EXPECT_EQ(Sound(Open(folder.Native("other.mp3"))).Read(0, 10 * 44100).size() * 2,
              DecodedBytes(folder.Native("other.mp3"), "-f s16le").size());
}

TEST(MpegFilm, SaysThatItsDiskCantBeRead) {
    std::shared_ptr<MpegFilm> film;
    // Nothing is mapped at the beginning of this process, so reading there fails as on a broken disk.
    EXPECT_EQ(MpegFilm::Open("/proc/self/mem", film), MEDIA_E_READ);
}

TEST(MpegFilm, SaysThatItsDiscIsProtected) {
    TestFolder folder;
    MakeGrayFilm(folder.Native("disc.vob"), "25", 2,
                 "-filter:v noise=alls=20:allf=t -b:v 3M -c:v mpeg2video -bf 2 -c:a ac3 -f dvd");
    std::string marked = folder.Read("disc.vob");
    std::string scrambled = marked;
    constexpr std::size_t sector = 2048, code = 17, flags = 20, clear = 128;
    for (std::size_t at = 0; at < marked.size(); at += sector) {
        if (marked[at + code] != '\xE0') continue;
        marked[at + flags] = scrambled[at + flags] = static_cast<char>(marked[at + flags] | 0x10);
        std::fill_n(&scrambled[at + clear], sector - clear, 'x');
    }
    folder.Write("disc.vob", scrambled);
    std::shared_ptr<MpegFilm> film;
    EXPECT_EQ(MpegFilm::Open(folder.Native("disc.vob").c_str(), film), MEDIA_E_PROTECTED);
    // Copying programs make discs readable, but some leave the marks.
    folder.Write("copy.vob", marked);
    EXPECT_EQ(Pictures(Open(folder.Native("copy.vob"))).All().size(), 50u);
}

TEST(MpegFilm, IsReadWhereItWasMovedTo) {
    TestFolder folder;
    MakeGrayFilm(folder.Native("old.mpg"), "25", 1, "-c:v mpeg2video -c:a mp2");
    Open(folder.Native("old.mpg"));
    ASSERT_EQ(std::rename(folder.Native("old.mpg").c_str(), folder.Native("new.mpg").c_str()), 0);
    EXPECT_THAT(Pictures(Open(folder.Native("new.mpg"))).All(), ElementsAreArray(GrayNumbers(0, 25)));
}

TEST(MpegFilm, HostileFilesEndSomehow) {
    TestFolder folder;
    std::shared_ptr<MpegFilm> film;
    EXPECT_NE(MpegFilm::Open(folder.Native("none.mpg").c_str(), film), S_OK);
    folder.Write("empty.mpg", "");
    EXPECT_NE(MpegFilm::Open(folder.Native("empty.mpg").c_str(), film), S_OK);
    MakeGrayFilm(folder.Native("film.mkv"), "25", 0.4, "-c:v mpeg2video -c:a mp2");
    EXPECT_NE(MpegFilm::Open(folder.Native("film.mkv").c_str(), film), S_OK);

    std::vector<std::string> wholes;
    for (const char* coding : {"-c:v mpeg2video -bf 2 -g 12 -c:a mp2", "-c:v mpeg2video -bf 2 -c:a pcm_dvd -f vob",
                               "-c:v libx264 -c:a ac3 -f vob"}) {
        MakeGrayFilm(folder.Native("film.mpg"), "25", 1, coding);
        wholes.push_back(folder.Read("film.mpg"));
    }
    std::mt19937 random(3);
    for (int round = 0; round < 60; ++round) {
        const std::string& whole = wholes[static_cast<std::size_t>(round) % wholes.size()];
        std::string bytes = whole.substr(0, 100 + random() % whole.size());
        for (int i = 0; i < 1 + round * 5; ++i) bytes[random() % bytes.size()] = static_cast<char>(random());
        folder.Write("bad.mpg", bytes);
        if (MpegFilm::Open(folder.Native("bad.mpg").c_str(), film) != S_OK) continue;
        for (std::size_t stream = 0; stream < film->Streams().size(); ++stream) {
            const MpegFilm::Stream& format = film->Streams()[stream];
            int read = 0;
            if (!format.isPictures) {
                std::unique_ptr<SoundReader> reader;
                ASSERT_EQ(SoundReader::Open(film, stream, reader), S_OK);
                std::vector<std::int16_t> samples(static_cast<std::size_t>(4800) * format.channels);
                for (int at = 0; at < 96000 && reader->Read(at, samples.data(), 4800, &read) == S_OK;) at += read;
                continue;
            }
            std::unique_ptr<PictureReader> reader;
            ASSERT_EQ(PictureReader::Open(film, stream, reader), S_OK);
            if (PictureBytes(format) > (1 << 24)) continue;
            std::vector<BYTE> picture(PictureBytes(format));
            for (int frame = 0; frame < 60 && Read(*reader, frame, picture) == S_OK;) ++frame;
        }
    }
}

}  // namespace
