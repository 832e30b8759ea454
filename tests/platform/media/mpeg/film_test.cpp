#include "platform/media/mpeg/mpeg_film.h"

#include <gmock/gmock.h>

#include <random>

#include "platform/media/mpeg/picture_reader.h"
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
    MakeGrayFilm(folder.Native("b.mpg"), "25", 1.2,
                 "-s 128x96 -c:v mpeg2video -bf 2 -ar 44100 -af volume=0.1 -c:a mp2");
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

TEST(MpegFilm, HostileFilesEndSomehow) {
    TestFolder folder;
    std::shared_ptr<MpegFilm> film;
    EXPECT_NE(MpegFilm::Open(folder.Native("none.mpg").c_str(), film), S_OK);
    folder.Write("empty.mpg", "");
    EXPECT_NE(MpegFilm::Open(folder.Native("empty.mpg").c_str(), film), S_OK);
    MakeGrayFilm(folder.Native("film.mkv"), "25", 0.4, "-c:v mpeg2video -c:a mp2");
    EXPECT_NE(MpegFilm::Open(folder.Native("film.mkv").c_str(), film), S_OK);

    MakeGrayFilm(folder.Native("film.mpg"), "25", 1);
    const std::string whole = folder.Read("film.mpg");
    std::mt19937 random(3);
    for (int round = 0; round < 30; ++round) {
        std::string bytes = whole.substr(0, 100 + random() % whole.size());
        for (int i = 0; i < 1 + round * 10; ++i) bytes[random() % bytes.size()] = static_cast<char>(random());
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
