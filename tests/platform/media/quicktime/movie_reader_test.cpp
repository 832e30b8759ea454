#include "platform/media/quicktime/movie_reader.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <array>
#include <bit>
#include <cstdint>
#include <memory>
#include <random>
#include <vector>

#include "platform/base/time_units.h"
#include "platform/media/ffmpeg/ffmpeg.h"
#include "platform/media/quicktime/reference_movie.h"
#include "tests/support/media_tools.h"
#include "tests/support/test_folder.h"

namespace {

struct MovieReading : testing::Test {
    /// A movie of pictures alone, with other bytes some way behind the name of one of its atoms.
    HRESULT Open(const std::string& arguments, const std::string& atom, std::size_t place, const std::string& bytes) {
        EXPECT_EQ(MakeFilm("-f lavfi -i " + arguments + " -c:v mjpeg '" + folder.Native("film.mov") + "'"), "");
        std::string film = folder.Read("film.mov");
        const std::size_t found = film.find(atom);
        EXPECT_NE(found, std::string::npos);
        folder.Write("film.mov", film.replace(found + atom.size() + place, bytes.size(), bytes));
        return OpenMovie(folder.Path("film.mov"), &movie);
    }
    /// Opens a film and gives the pixels of some of its pictures. Negative numbers count from its end.
    std::vector<std::vector<BYTE>> ReadPictures(const std::string& name, std::initializer_list<LONGLONG> numbers) {
        EXPECT_EQ(OpenMovie(folder.Path(name), &movie), S_OK);
        std::unique_ptr<MoviePictures> pictures;
        EXPECT_EQ(MoviePictures::Open(movie, 0, &pictures), S_OK);
        const MovieTrack& track = movie.tracks.at(0);
        std::vector<std::vector<BYTE>> all;
        for (const LONGLONG number : numbers) {
            ComPtr<IMediaPicture> picture;
            EXPECT_EQ(pictures->Read(number < 0 ? track.count + number : number, picture.Out()), S_OK);
            std::vector<BYTE>& bits = all.emplace_back(std::size_t{3} * track.width * track.height);
            EXPECT_EQ(picture->CopyBits(bits.data(), 24), S_OK);
        }
        return all;
    }
    /// The pitch of half a second near the end, in Hertz.
    int LastPitch() {
        std::unique_ptr<MovieSound> sound;
        const std::size_t track = movie.tracks.size() - 1;
        EXPECT_EQ(MovieSound::Open(movie, track, &sound), S_OK);
        const DWORD rate = movie.tracks[track].sampleRate;
        std::vector<std::array<std::int16_t, 2>> samples(rate / 2);
        const LONGLONG position = movie.duration * rate / 10'000'000 - rate * 3 / 4;
        EXPECT_EQ(sound->Read(position, samples.data(), static_cast<DWORD>(samples.size())), S_OK);
        int waves = 0;
        for (std::size_t i = 1; i < samples.size(); ++i) waves += samples[i - 1][0] < 0 && samples[i][0] >= 0;
        return waves * 2;
    }
    /// Two seconds with a tone of 400 Hertz.
    std::string MakeTape() {
        EXPECT_EQ(MakeFilm("-f lavfi -i testsrc=s=720x576:r=25:d=2 -f lavfi -i sine=400:d=2.2 -ac 2 -ar 48000 -pix_fmt "
                           "yuv420p '" +
                           folder.Native("tape.dv") + "'"),
                  "");
        return folder.Read("tape.dv");
    }
    static constexpr std::size_t TapeFrame = 144000;  ///< in bytes
    const TestFolder folder;
    Movie movie;
};

TEST_F(MovieReading, KnowsWhichFieldComesFirst) {
    for (const auto& [stored, order] : {std::pair{1, 1}, {6, 2}, {9, 1}, {14, 2}}) {
        const std::string fields{2, static_cast<char>(stored)};
        ASSERT_EQ(Open("color=s=64x48:r=25:d=0.2 -vf setfield=tff", "fiel", 0, fields), S_OK);
        EXPECT_EQ(movie.tracks.at(0).fieldOrder, order) << stored;
    }
    constexpr std::size_t matrix = 40;
    std::string turned(20, '\0');
    turned[0] = turned[1] = turned[16] = turned[17] = '\xFF';  // -1 across and down
    ASSERT_EQ(Open("color=s=64x48:r=25:d=0.2 -vf setfield=tff", "tkhd", matrix, turned), S_OK);
    EXPECT_EQ(movie.tracks.at(0).turns, 2);
    EXPECT_EQ(movie.tracks.at(0).fieldOrder, 2) << "upside down";
}

/// As recordings of television have them. FFmpeg writes whole frames alone, so the headers say it here.
TEST_F(MovieReading, KnowsWhichOfTheFieldsThatAreCodedByThemselvesComesFirst) {
    ASSERT_EQ(MakeFilm("-f lavfi -i testsrc=s=64x48:r=25:d=0.2 -vf setfield=bff -c:v mpeg2video -flags +ilme+ildct '" +
                       folder.Native("film.mp4") + "'"),
              "");
    std::string film = folder.Read("film.mp4");
    const std::size_t coding = film.find(std::string("\0\0\1\xB5\x8F", 5));
    const std::size_t picture = film.rfind(std::string("\0\0\1\0", 4), coding);
    const std::size_t slice = film.find(std::string("\0\0\1\1", 4), coding);
    ASSERT_LT(slice, film.size() - 100);
    const auto setField = [&](int field) {
        film[coding + 6] = static_cast<char>((film[coding + 6] & ~3) | field);
        return film.substr(picture, slice - picture);
    };
    for (const int field : {1, 2}) {
        film.replace(slice + 8, slice - picture, setField(3 - field));
        setField(field);
        folder.Write("field.mp4", film);
        ASSERT_EQ(OpenMovie(folder.Path("field.mp4"), &movie), S_OK);
        EXPECT_EQ(movie.tracks.at(0).fieldOrder, field);
    }
}

/// Also where the pictures begin half a frame behind the sound, and wander.
TEST_F(MovieReading, StoredPicturesAreThoseThatShow) {
    ASSERT_EQ(MakeFilm("-f lavfi -i testsrc=s=64x48:r=30:d=2 -f lavfi -i sine=d=2 -vf \"settb=1/600,"
                       "setpts='N*20+10+gt(N,0)*(mod(N,3)-1)'\" -fps_mode passthrough -enc_time_base:v 1/600 "
                       "-video_track_timescale 600 -c:v mjpeg '" +
                       folder.Native("film.mov") + "'"),
              "");
    ASSERT_EQ(OpenMovie(folder.Path("film.mov"), &movie), S_OK);
    std::unique_ptr<MoviePictures> pictures;
    ASSERT_EQ(MoviePictures::Open(movie, 0, &pictures), S_OK);
    ComPtr<IMediaPicture> last;
    std::vector<BYTE> lastStored;
    for (LONGLONG i = 0; i < movie.tracks[0].count; ++i) {
        ComPtr<IMediaPicture> picture;
        std::vector<BYTE> stored;
        ASSERT_EQ(pictures->Read(i, picture.Out()), S_OK);
        ASSERT_EQ(pictures->ReadStored(i, &stored), S_OK);
        EXPECT_EQ(picture.Get() == last.Get(), stored == lastStored) << i;
        last = std::move(picture);
        lastStored = std::move(stored);
    }
}

/// Those of phones have a form of their own, and some programs leave out the header of the usual one.
TEST_F(MovieReading, FilmsKeepTheirTitlesInAllForms) {
    for (const std::string name : {"film.3gp", "film.mp4"}) {
        ASSERT_EQ(MakeFilm("-f lavfi -i color=s=176x144:d=1 -metadata title=Nele -metadata artist=Jan -metadata "
                           "comment=Gr\u00FC\u00DFe '" +
                           folder.Native(name) + "'"),
                  "");
        std::string film = folder.Read(name);
        if (const std::size_t header = film.find("hdlr", film.find("meta")); header != std::string::npos)
            folder.Write(name, film.replace(header, 4, "free"));
        ASSERT_EQ(OpenMovie(folder.Path(name), &movie), S_OK);
        for (const auto& [kind, text] : {std::pair{"title", "Nele"}, {"artist", "Jan"}, {"comment", "Gr\u00FC\u00DFe"}})
            EXPECT_THAT(movie.texts, testing::Contains(testing::FieldsAre(kind, text))) << name;
    }
}

TEST_F(MovieReading, TracksThatAreOffComeLast) {
    ASSERT_EQ(MakeFilm("-f lavfi -i sine=d=1 -filter_complex [0]asplit[a][b] -map [a] -map [b] -ac:a:0 1 -ac:a:1 2 "
                       "-disposition:a:0 0 -disposition:a:1 default '" +
                       folder.Native("film.mov") + "'"),
              "");
    ASSERT_EQ(OpenMovie(folder.Path("film.mov"), &movie), S_OK);
    ASSERT_EQ(movie.tracks.size(), 2U);
    EXPECT_EQ(movie.tracks[0].channels, 2);
}

std::string BigEndian(std::uint32_t number) {
    std::string bytes(4, '\0');
    for (char& byte : bytes) byte = static_cast<char>((number = std::rotl(number, 8)) & 0xFF);
    return bytes;
}

/// Each has a length in milliseconds, the place in the track and the rate. The film's header lies behind its data.
std::string WithEdits(std::string film, const std::vector<std::array<std::uint32_t, 3>>& edits) {
    std::string rows = BigEndian(static_cast<std::uint32_t>(edits.size()));
    for (const auto& edit : edits)
        for (const std::uint32_t number : edit) rows += BigEndian(number);
    rows += BigEndian(4000) + "skip" + BigEndian(0);  // some writers leave room for another
    film.replace(film.find("elst") + 8, 16, rows);
    for (const char* const atom : {"moov", "trak", "edts", "elst"}) {
        const std::size_t place = film.find(atom) - 4;
        std::uint32_t size = static_cast<std::uint32_t>(rows.size()) - 16;
        for (int i = 0; i < 4; ++i) size += std::uint32_t{static_cast<BYTE>(film[place + i])} << (24 - 8 * i);
        film.replace(place, 4, BigEndian(size));
    }
    return film;
}

TEST_F(MovieReading, PicturesAreStretchedOverTheSound) {
    ASSERT_EQ(MakeFilm("-f lavfi -i testsrc=s=64x48:r=10:d=1 -c:v png '" + folder.Native("film.mov") + "'"), "");
    const auto last = ReadPictures("film.mov", {-1});
    folder.Write("film.mov", WithEdits(folder.Read("film.mov"), {{4000, 0, 0x4000}}));
    EXPECT_TRUE(ReadPictures("film.mov", {-1}) == last);
    EXPECT_EQ(movie.tracks[0].count * movie.tracks[0].rateDenominator, movie.tracks[0].rateNumerator * 4);
}

TEST_F(MovieReading, PartsAreShownAgain) {
    ASSERT_EQ(MakeFilm("-f lavfi -i testsrc=s=64x48:r=10:d=1 -c:v png '" + folder.Native("film.mov") + "'"), "");
    const auto once = ReadPictures("film.mov", {0, 9});
    std::string film = WithEdits(folder.Read("film.mov"), {{1000, 0, 0x10000}, {1000, 0, 0x10000}});
    film.replace(film.find("mvhd") + 20, 4, BigEndian(2000));
    folder.Write("film.mov", film);
    EXPECT_TRUE(ReadPictures("film.mov", {10, 19}) == once);
}

TEST_F(MovieReading, SoundPausesAndStretches) {
    constexpr std::uint32_t pause = 0xFFFFFFFF, normal = 0x10000;
    ASSERT_EQ(MakeFilm("-f lavfi -i sine=400:r=8000:d=1 -c:a pcm_s16be '" + folder.Native("film.mov") + "'"), "");
    folder.Write("film.mov",
                 WithEdits(folder.Read("film.mov"),
                           {{500, 0, normal}, {500, pause, normal}, {500, 4000, normal}, {500, 0, 0x8000}}));
    ASSERT_EQ(OpenMovie(folder.Path("film.mov"), &movie), S_OK);
    ASSERT_EQ(movie.tracks[0].count, 16000);
    std::unique_ptr<MovieSound> sound;
    ASSERT_EQ(MovieSound::Open(movie, 0, &sound), S_OK);
    std::vector<std::int16_t> samples(16000);
    ASSERT_EQ(sound->Read(0, samples.data(), 16000), S_OK);
    std::array<int, 4> waves{};
    for (std::size_t i = 1; i < samples.size(); ++i) waves[i / 4000] += samples[i - 1] < 0 && samples[i] >= 0;
    EXPECT_THAT(waves, testing::Pointwise(testing::FloatNear(1), {200, 0, 200, 100}));
    std::array<std::int16_t, 1000> part{};
    ASSERT_EQ(sound->Read(12345, part.data(), 1000), S_OK);
    EXPECT_TRUE(std::equal(part.begin(), part.end(), samples.begin() + 12345));
}

/// With the rate of the connection that each is meant for.
TEST_F(MovieReading, ReferenceMoviesLeadToTheLargestFilmBesideThem) {
    const auto atom = [](const std::string& type, const std::string& data) {
        return BigEndian(static_cast<std::uint32_t>(data.size()) + 8) + type + data;
    };
    std::string films;
    for (const auto& [name, rate] :
         {std::pair{"small.mov", 2800U}, {"large%20film.mov", 100000U}, {"gone.mov", 200000U}, {"", 300000U}}) {
        const std::string address = name + std::string(1, '\0');
        const std::string length = BigEndian(static_cast<std::uint32_t>(address.size()));
        films += atom("rmda", atom("rdrf", BigEndian(0) + "url " + length + address) +
                                  atom("rmdr", BigEndian(0) + BigEndian(rate)));
    }
    folder.Write("film.mov", atom("moov", atom("rmra", films)));
    for (const auto& [name, size] : {std::pair{"small.mov", "32x24"}, {"large film.mov", "64x48"}})
        ASSERT_EQ(MakeFilm("-f lavfi -i color=d=1:s=" + std::string(size) + " '" + folder.Native(name) + "'"), "");
    ASSERT_EQ(OpenMovie(folder.Path("film.mov"), &movie), S_OK);
    EXPECT_EQ(movie.tracks.at(0).width, 64);
    EXPECT_EQ(MissingFileOf(folder.Path("film.mov")), "gone.mov");

    const std::string name = std::string(50, '\0') +
                             "\x09"
                             "clip.data";
    const std::string places = BigEndian(0) + BigEndian(1) + atom("alis", BigEndian(0) + name);
    const std::string pictures = atom("vmhd", "") + atom("dinf", atom("dref", places));
    folder.Write("film.mov", atom("moov", atom("trak", atom("mdia", atom("minf", pictures)))));
    EXPECT_EQ(MissingFileOf(folder.Path("film.mov")), "clip.data");
    folder.Write("clip.data", "pictures");
    EXPECT_EQ(MissingFileOf(folder.Path("film.mov")), "");
}

TEST_F(MovieReading, BoundsLengthsThatNobodyCanCount) {
    const std::string endless = "\x6F" + std::string(7, '\xFF');
    ASSERT_EQ(Open("color=s=64x48:r=1/100:d=5000 -movie_timescale 1000000", "mvhd", 24, endless), S_OK);
    EXPECT_GT(movie.duration, 0);
}

TEST_F(MovieReading, ADamagedClockMakesNoDaysOfAFilm) {
    ASSERT_EQ(
        MakeFilm("-f lavfi -i testsrc=s=64x48:r=10:d=2 -f lavfi -i sine=r=8000:d=2 -bf 0 -c:a aac -use_editlist 0 '" +
                 folder.Native("film.mp4") + "'"),
        "");
    const std::string film = folder.Read("film.mp4");
    for (const std::size_t clock : {film.find("mdhd"), film.rfind("mdhd")}) {
        std::string damaged = film;
        damaged[clock + 16] = '\xC5';
        folder.Write("film.mp4", damaged);
        ASSERT_EQ(OpenMovie(folder.Path("film.mp4"), &movie), S_OK);
        EXPECT_NEAR(static_cast<double>(movie.tracks.at(0).count), 20, 1);
        EXPECT_NEAR(static_cast<double>(movie.tracks.at(1).count), 16000, 2000);
    }
}

/// As those that were cut out of longer ones with their times.
TEST_F(MovieReading, FilmsThatBeginLateEndWithTheirLastPicture) {
    ASSERT_EQ(MakeFilm("-f lavfi -i testsrc=s=64x48:r=10:d=2 -vf 'select=lt(n\\,5)+gt(n\\,9)' -vsync passthrough "
                       "-c:v mpeg4 -bf 2 -output_ts_offset 60 '" +
                       folder.Native("film.mp4") + "'"),
              "");
    ASSERT_EQ(OpenMovie(folder.Path("film.mp4"), &movie), S_OK);
    EXPECT_EQ(movie.tracks.at(0).count, 20);
    EXPECT_EQ(movie.duration, 20'000'000);
}

/// Recorders that wait for a voice store nothing meanwhile.
TEST_F(MovieReading, SoundGoesOnBehindALongPause) {
    ASSERT_EQ(MakeFilm("-f lavfi -i sine=r=8000:d=4 -af 'asetpts=PTS+gt(T\\,2)*3600/TB' -c:a aac '" +
                       folder.Native("call.m4a") + "'"),
              "");
    ASSERT_EQ(OpenMovie(folder.Path("call.m4a"), &movie), S_OK);
    EXPECT_NEAR(static_cast<double>(movie.tracks.at(0).count) / 8000, 3604, 1);
}

TEST_F(MovieReading, FragmentsFindTheirDataBehindWhatWasInserted) {
    ASSERT_EQ(Open("testsrc=s=64x48:r=10:d=2 -movflags empty_moov -frag_duration 1000000", "ftyp", 0, ""), S_OK);
    const std::string film = folder.Read("film.mov");
    const auto pictures = ReadPictures("film.mov", {0, 1, 12, -1});
    for (const std::uint32_t bytes : {60U, 20'000U}) {
        folder.Write("film.mov", BigEndian(bytes) + "free" + std::string(bytes - 8, '\0') + film);
        EXPECT_TRUE(ReadPictures("film.mov", {0, 1, 12, -1}) == pictures) << bytes;
    }
}

TEST_F(MovieReading, FilmsInFragmentsAreAsLongAsThese) {
    const std::string film = "testsrc=s=64x48:r=10:d=4 -movflags empty_moov -frag_duration 9000000";
    const struct {
        const char *what, *atom;
        std::size_t place;
        std::string bytes;
    } headers[] = {{"a broadcast that went on", "mdhd", 16, std::string(4, '\xFF')},
                   {"the whole film", "mvhd", 16, {0, 1, 0, 0}},
                   {"a part from its middle", "tfdt", 4, {0, 0, 0, 0, 0, 8, 0, 0}}};
    for (const auto& header : headers) {
        ASSERT_EQ(Open(film, header.atom, header.place, header.bytes), S_OK) << header.what;
        EXPECT_EQ(movie.duration, 40'000'000) << header.what;
        EXPECT_EQ(movie.tracks.at(0).count, 40) << header.what;
    }
}

TEST_F(MovieReading, EachTrackHasItsLastFragment) {
    ASSERT_EQ(MakeFilm("-f lavfi -i testsrc=s=64x48:r=10:d=4 -f lavfi -i sine=r=8000:d=4 -c:v mpeg4 -g 10 -c:a aac "
                       "-movflags dash+frag_keyframe+delay_moov '" +
                       folder.Native("film.mp4") + "'"),
              "");
    ASSERT_EQ(OpenMovie(folder.Path("film.mp4"), &movie), S_OK);
    EXPECT_EQ(movie.tracks.at(0).count, 40);
    EXPECT_NEAR(static_cast<double>(movie.tracks.at(1).count), 32000, 1024);
}

/// Such as the beginning of another one, which can have an index of hours.
TEST_F(MovieReading, WhatLiesBehindAFilmMakesItNoLonger) {
    ASSERT_EQ(Open("testsrc=s=64x48:r=10:d=2", "mvhd", 0, {0}), S_OK);
    const std::uint32_t index[] = {44, 0x73696478, 0, 1, 1, 0, 0, 1, 8, 9999, 0x90000000};
    std::string film = folder.Read("film.mov");
    for (const std::uint32_t number : index) film += BigEndian(number);
    folder.Write("film.mov", film);
    ASSERT_EQ(OpenMovie(folder.Path("film.mov"), &movie), S_OK);
    EXPECT_EQ(movie.tracks.at(0).count, 20);
}

TEST_F(MovieReading, ProtectedFilmsArentReadAsNoise) {
    EXPECT_EQ(Open("color=s=64x48:d=1", "stsd", 12, "encv"), MEDIA_E_PROTECTED);
}

TEST_F(MovieReading, RecordingsThatLostTheirPowerLastUntilThen) {
    for (const std::string begin : {"", "+empty_moov"}) {
        ASSERT_EQ(MakeFilm("-f lavfi -i testsrc=s=64x48:r=10:d=8 -c:v mjpeg -frag_duration 4000000 -movflags "
                           "frag_keyframe" +
                           begin + " '" + folder.Native("film.mov") + "'"),
                  "");
        const std::string film = folder.Read("film.mov");
        folder.Write("film.mov", film.substr(0, film.size() * 5 / 8));
        ASSERT_EQ(OpenMovie(folder.Path("film.mov"), &movie), S_OK);
        EXPECT_NEAR(static_cast<double>(movie.duration) / 1e7, 5, 0.2) << begin;
        EXPECT_NEAR(static_cast<double>(movie.tracks[0].count), 50, 2) << begin;
        std::unique_ptr<MoviePictures> pictures;
        ASSERT_EQ(MoviePictures::Open(movie, 0, &pictures), S_OK);
        ComPtr<IMediaPicture> last;
        EXPECT_EQ(pictures->Read(movie.tracks[0].count - 1, last.Out()), S_OK) << begin;
    }
}

/// FFmpeg 5 neither writes nor reads such sound.
TEST_F(MovieReading, SoundInPartsThatNobodyMixesIsRefused) {
    const std::string error = MakeFilm(
        "-f lavfi -i anullsrc=cl=stereo -f lavfi -i anullsrc=cl=mono -map 0 -map 0 -map 1 -map 1 -t 1 "
        "-c:a libopus -streamid 0:0 -streamid 1:1 -streamid 2:2 -streamid 3:3 "
        "-stream_group type=iamf_audio_element:id=1:st=0:st=1:st=2:st=3,layer=ch_layout=5.1 "
        "-stream_group 'type=iamf_mix_presentation:id=3:stg=0:annotations=en-us=x,"
        "submix=parameter_id=100:parameter_rate=48000|element=stg=0:parameter_id=100:annotations=en-us=x|"
        "layout=sound_system=stereo:integrated_loudness=0' '" +
        folder.Native("song.mp4") + "'");
    if (error.find("stream_group") != std::string::npos) GTEST_SKIP() << error;
    ASSERT_EQ(error, "");
    EXPECT_EQ(OpenMovie(folder.Path("song.mp4"), &movie), E_INVALIDARG);
}

/// At high bit rates, a packet of Enhanced AC-3 has six frames. Here each passes for a packet.
TEST_F(MovieReading, ShortFramesWithTheTimeOfFullOnesFollowOn) {
    ASSERT_EQ(
        MakeFilm("-f lavfi -i sine=400:r=48000:d=5 -ac 2 -c:a eac3 -b:a 6000k '" + folder.Native("song.mp4") + "'"),
        "");
    std::string song = folder.Read("song.mp4");
    folder.Write("song.mp4", song.replace(song.find("stsz") + 8, 4, BigEndian(4000)));
    ASSERT_EQ(OpenMovie(folder.Path("song.mp4"), &movie), S_OK);
    ASSERT_EQ(movie.tracks.at(0).count, 156 * 256);
    std::unique_ptr<MovieSound> sound;
    ASSERT_EQ(MovieSound::Open(movie, 0, &sound), S_OK);
    // In the first one the coder begins.
    std::vector<std::array<std::int16_t, 2>> samples(155 * 256);
    ASSERT_EQ(sound->Read(256, samples.data(), 155 * 256), S_OK);
    int waves = 0;
    for (std::size_t i = 1; i < samples.size(); ++i) waves += samples[i - 1][0] < 0 && samples[i][0] >= 0;
    EXPECT_NEAR(waves, 400 * 155 * 256 / 48000, 4);
}

TEST_F(MovieReading, SoundThatCantBeDecodedIsNoSilence) {
    ASSERT_EQ(MakeFilm("-f lavfi -i sine=d=1 -c:a aac '" + folder.Native("song.mov") + "'"), "");
    std::string song = folder.Read("song.mov");
    const std::size_t data = song.find("mdat") + 4, end = song.find("moov") - 4;
    folder.Write("song.mov", song.replace(data, end - data, end - data, '\xFF'));
    ASSERT_EQ(OpenMovie(folder.Path("song.mov"), &movie), S_OK);
    std::unique_ptr<MovieSound> sound;
    ASSERT_EQ(MovieSound::Open(movie, 0, &sound), S_OK);
    std::int16_t samples[100];
    EXPECT_EQ(sound->Read(0, samples, 100), E_FAIL);
}

TEST_F(MovieReading, TracksForSoundCanBeEmpty) {
    ASSERT_EQ(MakeFilm("-f lavfi -i testsrc=s=64x48:r=10:d=1 -f lavfi -i sine=d=1 -c:v mjpeg -c:a aac '" +
                       folder.Native("film.mov") + "'"),
              "");
    std::string film = folder.Read("film.mov");
    for (const auto& [table, count] : {std::pair{"stts", 8}, {"stsc", 8}, {"stsz", 12}, {"stco", 8}})
        film.replace(film.rfind(table) + static_cast<std::size_t>(count), 4, BigEndian(0));
    folder.Write("film.mov", film);
    ASSERT_EQ(OpenMovie(folder.Path("film.mov"), &movie), S_OK);
    EXPECT_EQ(movie.tracks.at(0).kind, MovieTrackKind::Pictures);
    EXPECT_EQ(movie.tracks.at(1).kind, MovieTrackKind::Other);
}

/// For no time at all, as FFmpeg once made a film of it.
TEST_F(MovieReading, TheCoverOfASongIsNoFilm) {
    ASSERT_EQ(MakeFilm("-f lavfi -i color=s=64x48:d=0.04 -f lavfi -i sine=d=1 -c:v mjpeg -c:a aac '" +
                       folder.Native("song.mov") + "'"),
              "");
    std::string song = folder.Read("song.mov");
    folder.Write("song.mov", song.replace(song.find("elst") + 12, 4, BigEndian(0)));
    ASSERT_EQ(OpenMovie(folder.Path("song.mov"), &movie), S_OK);
    EXPECT_EQ(movie.tracks.at(0).kind, MovieTrackKind::Other);
    EXPECT_EQ(movie.tracks.at(1).kind, MovieTrackKind::Sound);
}

TEST_F(MovieReading, SoundThatWasCutOffIsSilence) {
    const std::string whole = "'" + folder.Native("whole.mov") + "'", film = "'" + folder.Native("film.mov") + "'";
    ASSERT_EQ(MakeFilm("-f lavfi -i testsrc=s=64x48:r=10:d=4 -f lavfi -i sine=d=1 -c:v mjpeg -c:a aac " + whole), "");
    ASSERT_EQ(MakeFilm("-ss 2 -i " + whole + " -c copy " + film), "");
    ASSERT_EQ(OpenMovie(folder.Path("film.mov"), &movie), S_OK);
    std::unique_ptr<MovieSound> sound;
    ASSERT_EQ(MovieSound::Open(movie, 1, &sound), S_OK);
    std::array<std::int16_t, 100> samples;
    EXPECT_EQ(sound->Read(0, samples.data(), 100), S_OK);
    EXPECT_THAT(samples, testing::Each(0));
}

TEST_F(MovieReading, TapesKeepTheSoundOfAllTheirRecordings) {
    const std::string tone = " -f lavfi -i sine=400:d=1 -ac 2 -ar ";
    struct Tape {
        const char* what;
        std::array<std::string, 2> parts;
    };
    for (const auto& [what, parts] : {Tape{"with two sample rates", {":d=1" + tone + "32000", ":d=1" + tone + "48000"}},
                                      Tape{"with a blank beginning", {":d=2", ":d=1" + tone + "32000"}}}) {
        std::string tape;
        for (const std::string& part : parts) {
            EXPECT_EQ(
                MakeFilm("-f lavfi -i color=s=720x576" + part + " -pix_fmt yuv420p '" + folder.Native("part.dv") + "'"),
                "");
            tape += folder.Read("part.dv");
        }
        folder.Write("tape.dv", tape);
        ASSERT_EQ(OpenMovie(folder.Path("tape.dv"), &movie), S_OK);
        ASSERT_EQ(movie.tracks.size(), 2U) << what;
        EXPECT_NEAR(LastPitch(), 400, 2) << what;
    }
}

TEST_F(MovieReading, TapesGoOnBehindAHole) {
    constexpr std::size_t frame = TapeFrame;
    const std::string whole = MakeTape();
    const auto expected = ReadPictures("tape.dv", {9, 9, 9, 21, 45});
    std::mt19937 random(1);
    for (const bool isNoise : {false, true}) {
        std::string tape = whole;
        for (std::size_t i = frame * 21 / 2; i < frame * 41 / 2; ++i)
            tape[i] = isNoise ? static_cast<char>(random()) : 0;
        folder.Write("tape.dv", tape);
        EXPECT_TRUE(ReadPictures("tape.dv", {9, 10, 20, 21, 45}) == expected) << isNoise;
        EXPECT_NEAR(LastPitch(), 400, 2) << isNoise;
    }

    // Of a picture that was cut off, what there is shows. Rows come from the bottom up.
    folder.Write("tape.dv", whole.substr(0, frame * 459 / 10));
    const std::vector<BYTE> last = ReadPictures("tape.dv", {45}).front();
    EXPECT_TRUE(
        std::equal(last.begin() + std::ssize(last) / 2, last.end(), expected.back().begin() + std::ssize(last) / 2));
}

TEST_F(MovieReading, TapesGoOnBehindWhatIsMissingOrTooMuch) {
    std::string tape = MakeTape();
    const auto expected = ReadPictures("tape.dv", {5, 15, 30, 45});
    tape.erase(tape.size() - 12345);
    tape.erase(TapeFrame * 206 / 10, 50001);
    tape.erase(TapeFrame * 18, 12000);  // as long as a part of a frame
    tape.insert(TapeFrame * 103 / 10, 33333, '\x1F');
    folder.Write("tape.dv", tape);
    EXPECT_TRUE(ReadPictures("tape.dv", {5, 15, 30, 45}) == expected);
    EXPECT_NEAR(LastPitch(), 400, 2);
    folder.Write("tape.dv", tape.substr(100001));
    EXPECT_TRUE(ReadPictures("tape.dv", {4, 14, 29, 44}) == expected) << "cut within its first picture";
}

TEST_F(MovieReading, TapesInHighDefinitionKeepTheirLastPicture) {
    ASSERT_EQ(MakeFilm("-f lavfi -i testsrc2=s=1440x1080:r=25:d=0.08 -f lavfi -i sine=400:d=0.2 -ac 2 -ar 48000 "
                       "-pix_fmt yuv422p '" +
                       folder.Native("tape.dv") + "'"),
              "");
    const auto pictures = ReadPictures("tape.dv", {0, 1});
    EXPECT_TRUE(pictures[0] != pictures[1]);
}

TEST_F(MovieReading, RecordingsOfATapeInAnotherShapeGetBorders) {
    const auto make = [&](const std::string& shape) {
        EXPECT_EQ(MakeFilm("-f lavfi -i color=white:s=720x576:d=1 -pix_fmt yuv420p -aspect " + shape + " '" +
                           folder.Native("part.dv") + "'"),
                  "");
        return folder.Read("part.dv");
    };
    const std::string narrow = make("4:3"), wide = make("16:9");
    const struct {
        std::string tape;
        int x, y;  ///< where the second recording's border lies
    } rows[] = {{narrow + wide + narrow, 360, 68}, {wide + narrow + wide, 632, 288}};
    for (const auto& row : rows) {
        folder.Write("tape.dv", row.tape);
        ASSERT_EQ(OpenMovie(folder.Path("tape.dv"), &movie), S_OK);
        std::unique_ptr<MoviePictures> pictures;
        ASSERT_EQ(MoviePictures::Open(movie, 0, &pictures), S_OK);
        for (const int number : {40, 10, 60}) {
            ComPtr<IMediaPicture> picture;
            ASSERT_EQ(pictures->Read(number, picture.Out()), S_OK);
            std::vector<BYTE> bits(std::size_t{720} * 576 * 3);
            ASSERT_EQ(picture->CopyBits(bits.data(), 24), S_OK);
            const BYTE blue = bits[static_cast<std::size_t>(row.y * 720 + row.x) * 3];
            EXPECT_EQ(blue < 10, number == 40) << number << " at " << row.x << ", " << row.y;
        }
    }
}

TEST_F(MovieReading, JoinedClipsWithDifferentSampleRatesKeepTheirPitch) {
    std::string clips;
    for (const char* const rate : {"48000", "32000", "44100"}) {
        const std::string form = " -ac 2 -write_xing 0 -id3v2_version 0 -ar " + std::string(rate);
        EXPECT_EQ(MakeFilm("-f lavfi -i sine=400:d=1" + form + " '" + folder.Native("clip.mp3") + "'"), "");
        clips += folder.Read("clip.mp3");
        folder.Write("clips.mp3", clips);
        EXPECT_EQ(MakeFilm("-i '" + folder.Native("clips.mp3") + "' -c copy '" + folder.Native("film.mov") + "'"), "");
        ASSERT_EQ(OpenMovie(folder.Path("film.mov"), &movie), S_OK);
        EXPECT_NEAR(LastPitch(), 400, 4) << rate;
    }
}

std::string Number(std::size_t number, int bytes = 4) {
    std::string text;
    while (bytes-- > 0) text += static_cast<char>(number >> 8 * bytes);
    return text;
}

std::string Atom(const std::string& type, const std::string& data) { return Number(data.size() + 8) + type + data; }

std::string Table(const std::string& type, std::initializer_list<std::size_t> numbers) {
    std::string data = Number(0);
    for (const std::size_t number : numbers) data += Number(number);
    return Atom(type, data);
}

/// Of one track, which lasts so long at this rate.
std::string FilmOf(const std::string& data, const std::string& kind, std::size_t rate, std::size_t length,
                   const std::string& tables) {
    const std::string handler = Atom("hdlr", std::string(8, 0) + kind + std::string(13, 0));
    const std::string media = Table("mdhd", {0, 0, rate, length, 0}) + handler + Atom("minf", Atom("stbl", tables));
    const std::string track = Atom("tkhd", Number(1) + std::string(80, 0)) + Atom("mdia", media);
    const std::string header = Atom("mvhd", std::string(12, 0) + Number(rate) + Number(length) + std::string(80, 0));
    return Atom("mdat", data) + Atom("moov", header + Atom("trak", track));
}

std::string PictureForm(const std::string& coding) {
    return Atom(coding, Number(1, 8) + std::string(16, 0) + Number(64, 2) + Number(48, 2) + std::string(12, 0) +
                            Number(1, 2) + std::string(32, 0) + Number(24, 2) + Number(0xFFFF, 2));
}

TEST_F(MovieReading, JoinedClipsMayHaveDifferentCodings) {
    std::string data;
    std::vector<std::size_t> sizes;
    for (const auto& [name, colour] : {std::pair{"1.png", "0x404040"}, {"2.jpg", "0xC0C0C0"}}) {
        EXPECT_EQ(MakeFilm("-f lavfi -i color=s=64x48:c=" + std::string(colour) + " -frames:v 1 -update 1 '" +
                           folder.Native(name) + "'"),
                  "");
        const std::string bytes = folder.Read(name);
        sizes.push_back(bytes.size());
        data += bytes;
    }
    const std::string forms = Atom("stsd", Number(0) + Number(2) + PictureForm("png ") + PictureForm("jpeg"));
    const std::string tables = forms + Table("stts", {1, 2, 25}) + Table("stsc", {2, 1, 1, 1, 2, 1, 2}) +
                               Table("stsz", {0, 2, sizes[0], sizes[1]}) + Table("stco", {2, 8, 8 + sizes[0]});
    folder.Write("film.mov", FilmOf(data, "vide", 25, 50, tables));

    ASSERT_EQ(OpenMovie(folder.Path("film.mov"), &movie), S_OK);
    ASSERT_EQ(movie.tracks.at(0).count, 2);
    std::unique_ptr<MoviePictures> pictures;
    ASSERT_EQ(MoviePictures::Open(movie, 0, &pictures), S_OK);
    for (const int number : {0, 1, 0}) {
        ComPtr<IMediaPicture> picture;
        ASSERT_EQ(pictures->Read(number, picture.Out()), S_OK);
        std::vector<BYTE> bits(std::size_t{64} * 48 * 3);
        ASSERT_EQ(picture->CopyBits(bits.data(), 24), S_OK);
        EXPECT_NEAR(bits[5000], number == 0 ? 0x40 : 0xC0, 3) << number;
    }
}

TEST_F(MovieReading, ChannelsOfPlainSoundComeInOneOrder) {
    struct Case {
        std::size_t layout;
        std::vector<std::size_t> speakers;  ///< where the movie names each one
        std::vector<std::size_t> stored;    ///< the place where each channel belongs
    };
    const Case cases[] = {
        {121, {}, {1, 2, 3, 4, 5, 6}},
        {122, {}, {1, 2, 5, 6, 3, 4}},
        {123, {}, {1, 3, 2, 5, 6, 4}},
        {124, {}, {3, 1, 2, 5, 6, 4}},
        {120, {}, {3, 1, 2, 4, 5}},
        {125, {}, {1, 2, 3, 4, 6, 7, 5}},
        {128, {}, {1, 2, 3, 4, 7, 8, 5, 6}},
        {0, {1, 3, 2, 5, 6, 33, 34, 4}, {1, 3, 2, 7, 8, 5, 6, 4}},
        {0, {38, 39, 3, 1, 2, 5, 6, 4}, {7, 8, 3, 1, 2, 5, 6, 4}},
        {0, {1, 2, 1, 2}, {1, 2, 3, 4}},
    };
    constexpr std::size_t count = 1000;
    for (const auto& [layout, speakers, stored] : cases) {
        const std::size_t channels = stored.size();
        std::string order =
            Number(0) + Number(layout ? layout << 16 | channels : 0) + Number(0) + Number(speakers.size());
        for (const std::size_t speaker : speakers) order += Number(speaker) + std::string(16, 0);
        std::string data;
        for (std::size_t i = 0; i < count * channels; ++i) data += Number(stored[i % channels], 2);
        const std::string form = Atom("twos", Number(1, 8) + Number(0, 8) + Number(channels, 2) + Number(16, 2) +
                                                  Number(0) + Number(8000 << 16) + Atom("chan", order));
        const std::string tables = Atom("stsd", Number(0) + Number(1) + form) + Table("stts", {1, count, 1}) +
                                   Table("stsc", {1, 1, count, 1}) + Table("stsz", {1, count}) + Table("stco", {1, 8});
        folder.Write("film.mov", FilmOf(data, "soun", 8000, count, tables));
        ASSERT_EQ(OpenMovie(folder.Path("film.mov"), &movie), S_OK);
        std::unique_ptr<MovieSound> sound;
        ASSERT_EQ(MovieSound::Open(movie, 0, &sound), S_OK);
        ASSERT_EQ(movie.tracks[0].channels, channels) << layout;
        std::vector<std::int16_t> samples(count * channels), expected;
        ASSERT_EQ(sound->Read(0, samples.data(), count), S_OK);
        for (std::size_t i = 0; i < count * channels; ++i)
            expected.push_back(static_cast<std::int16_t>(i % channels + 1));
        EXPECT_EQ(samples, expected) << layout;
    }
}

TEST_F(MovieReading, SpeechIsWholeWhereFramesShareAPacket) {
    struct Case {
        std::string coding;
        std::size_t rate, bytes;
    };
    for (const auto& [coding, rate, bytes] : {Case{"samr", 8000, 13}, Case{"sawb", 16000, 18}}) {
        constexpr std::size_t packets = 10, frames = 5;
        const std::size_t length = rate / 50, count = packets * frames * length;
        std::string data;
        for (std::size_t i = 0; i < packets * frames; ++i) data += '\x04' + std::string(bytes - 1, 'a');
        const std::string form =
            Atom(coding, Number(1, 8) + Number(0, 8) + Number(1, 2) + Number(16, 2) + Number(0) + Number(rate << 16));
        const std::string tables = Atom("stsd", Number(0) + Number(1) + form) +
                                   Table("stts", {1, packets, frames * length}) + Table("stsc", {1, 1, packets, 1}) +
                                   Table("stsz", {frames * bytes, packets}) + Table("stco", {1, 8});
        folder.Write("film.mov", FilmOf(data, "soun", rate, count, tables));
        ASSERT_EQ(OpenMovie(folder.Path("film.mov"), &movie), S_OK);
        std::unique_ptr<MovieSound> sound;
        ASSERT_EQ(MovieSound::Open(movie, 0, &sound), S_OK);
        std::vector<std::int16_t> samples(count);
        ASSERT_EQ(sound->Read(0, samples.data(), static_cast<DWORD>(count)), S_OK);
        EXPECT_LT(std::ranges::count(samples, 0), static_cast<std::ptrdiff_t>(count / 2)) << coding;
    }
}

TEST_F(MovieReading, FilmsCutBetweenTheirKeyFramesBeginThere) {
    ASSERT_EQ(MakeFilm("-f lavfi -i testsrc=s=64x48:r=10:d=2 -c:v libx264 -g 3 -bf 2 -x264-params "
                       "open-gop=1:scenecut=0:b-adapt=0 -video_track_timescale 1000 '" +
                       folder.Native("film.mov") + "'"),
              "");
    const std::vector<BYTE> second = ReadPictures("film.mov", {1}).front();
    std::string film = folder.Read("film.mov");
    film.replace(film.find("elst") + 16, 4, Number(300));  // the order delays all by 200
    folder.Write("film.mov", film);
    EXPECT_TRUE(ReadPictures("film.mov", {0}).front() == second);
}

/// Some phones leave out which pictures are key frames: then all of them are said to be.
TEST_F(MovieReading, PartsOfFilmsWithoutTheirKeyFramesAreWhole) {
    for (const std::string codec : {"h263", "mpeg4 -bf 2"}) {
        ASSERT_EQ(MakeFilm("-f lavfi -i testsrc=s=128x96:r=10:d=2 -g 100 -c:v " + codec + " '" +
                           folder.Native("film.3gp") + "'"),
                  "");
        std::string film = folder.Read("film.3gp");
        folder.Write("film.3gp", film.replace(film.find("stss"), 4, "free"));
        EXPECT_EQ(ReadPictures("film.3gp", {15}).back(), ReadPictures("film.3gp", {0, 15}).back()) << codec;
    }
}

TEST_F(MovieReading, FilmsCutWhileASlideStandsBeginWithIt) {
    constexpr std::uint32_t slideLength = 12'000, partLength = 3000;
    for (const std::uint32_t slides : {1U, 40U}) {
        SCOPED_TRACE(slides);
        const std::uint32_t length = slides * slideLength;
        ASSERT_EQ(MakeFilm("-f lavfi -i testsrc=s=64x48:r=1/12:d=" + std::to_string(length / 1000) +
                           " -c:v mjpeg -video_track_timescale 1000 '" + folder.Native("film.mov") + "'"),
                  "");
        const std::vector<BYTE> last = ReadPictures("film.mov", {-1}).front();
        std::string film = folder.Read("film.mov");
        film.replace(film.find("mvhd") + 20, 4, Number(partLength));
        film.replace(film.find("elst") + 12, 8, Number(partLength) + Number(length - partLength));
        folder.Write("film.mov", film);
        EXPECT_TRUE(ReadPictures("film.mov", {0}).front() == last);
        const MovieTrack& track = movie.tracks.at(0);
        EXPECT_EQ(track.count * track.rateDenominator, 3 * track.rateNumerator);
    }
}

/// Without any, only the film's header tells how long the last one stays.
TEST_F(MovieReading, SlidesInAnotherOrderStandUntilTheSoundEnds) {
    for (const auto& [sound, seconds] : {std::pair{"-f lavfi -i sine=d=80", 80}, {"", 50}}) {
        ASSERT_EQ(MakeFilm("-f lavfi -i testsrc=s=64x48:r=1:d=50 " + std::string(sound) +
                           " -vf 'select=not(mod(sqrt(n)\\,1))' -fps_mode vfr -c:v mpeg4 -bf 2 '" +
                           folder.Native("film.mp4") + "'"),
                  "");
        ASSERT_EQ(OpenMovie(folder.Path("film.mp4"), &movie), S_OK);
        const MovieTrack& track = movie.tracks.at(0);
        EXPECT_NEAR(static_cast<double>(track.count) * track.rateDenominator / track.rateNumerator, seconds, 0.1);
    }
}

/// Recorders that don't know a length fill its place with ones.
TEST_F(MovieReading, PausesMakeNoDaysOfAFilm) {
    ASSERT_EQ(MakeFilm("-f lavfi -i testsrc=s=64x48:r=25:d=8 -vf 'select=not(between(n\\,100\\,120))' -fps_mode vfr "
                       "-c:v mpeg4 -bf 2 '" +
                       folder.Native("film.mp4") + "'"),
              "");
    std::string film = folder.Read("film.mp4");
    for (const char* const header : {"mvhd", "mdhd"}) {
        film.replace(film.find(header) + 20, 4, 4, '\xFF');
        folder.Write("film.mp4", film);
        ASSERT_EQ(OpenMovie(folder.Path("film.mp4"), &movie), S_OK);
        EXPECT_NEAR(movie.tracks.at(0).count, 200, 1) << header;
        EXPECT_NEAR(movie.duration, 8 * UnitsPerSecond, UnitsPerSecond / 10) << header;
    }
}

TEST_F(MovieReading, PlainSoundOfMpeg4IsReadInItsSize) {
    struct Case {
        std::string coding;
        std::size_t bits;
        bool isLowFirst;
        std::string half;  ///< of the loudest sample
    };
    for (auto& [coding, bits, isLowFirst, half] :
         {Case{"ipcm", 16, false, Number(0x4000, 2)}, Case{"ipcm", 24, true, Number(0x400000, 3)},
          Case{"ipcm", 32, false, Number(0x40000000)}, Case{"fpcm", 32, true, Number(0x3F000000)},
          Case{"fpcm", 64, false, Number(0x3FE0000000000000, 8)}}) {
        constexpr std::size_t count = 1000, rate = 8000;
        const std::string sample = isLowFirst ? std::string(half.rbegin(), half.rend()) : half;
        std::string data;
        for (std::size_t i = 0; i < count; ++i) data += sample;
        const std::string facts = Atom("pcmC", Number(0) + Number(isLowFirst, 1) + Number(bits, 1));
        const std::string form = Atom(coding, Number(1, 8) + Number(0, 8) + Number(1, 2) + Number(16, 2) + Number(0) +
                                                  Number(rate << 16) + facts);
        const std::string tables = Atom("stsd", Number(0) + Number(1) + form) + Table("stts", {1, count, 1}) +
                                   Table("stsc", {1, 1, count, 1}) + Table("stsz", {sample.size(), count}) +
                                   Table("stco", {1, 8});
        folder.Write("song.mp4", FilmOf(data, "soun", rate, count, tables));
        ASSERT_EQ(OpenMovie(folder.Path("song.mp4"), &movie), S_OK);
        std::unique_ptr<MovieSound> sound;
        ASSERT_EQ(MovieSound::Open(movie, 0, &sound), S_OK);
        std::vector<BYTE> samples(count * movie.tracks[0].sampleBits / 8);
        ASSERT_EQ(sound->Read(0, samples.data(), count), S_OK);
        EXPECT_EQ(samples.back(), 0x40) << coding << bits;
        EXPECT_EQ(std::ranges::count(samples, 0x40), count) << coding << bits;
    }
}

TEST_F(MovieReading, SongsInOpusBeginAtOnceWhereTheirHeaderHasLowBytesFirst) {
    ASSERT_EQ(MakeFilm("-f lavfi -i sine=d=2 -c:a libopus -movflags empty_moov '" + folder.Native("song.mp4") + "'"),
              "");
    std::string song = folder.Read("song.mp4");
    const auto delay = song.begin() + static_cast<std::ptrdiff_t>(song.find("dOps")) + 6;
    std::reverse(delay, delay + 2);
    std::reverse(delay + 2, delay + 6);
    folder.Write("song.mp4", song);
    ASSERT_EQ(OpenMovie(folder.Path("song.mp4"), &movie), S_OK);
    std::unique_ptr<MovieSound> sound;
    ASSERT_EQ(MovieSound::Open(movie, 0, &sound), S_OK);
    std::vector<std::int16_t> samples(4800);
    ASSERT_EQ(sound->Read(0, samples.data(), static_cast<DWORD>(samples.size())), S_OK);
    EXPECT_LT(std::ranges::count(samples, 0), 1000);
}

/// Its coder keeps half of the samples, and the decoder doubles all that it is told to leave out.
TEST_F(MovieReading, SongsInHighEfficiencyAacBeginAtOnce) {
    ASSERT_EQ(MakeFilm("-f lavfi -i sine=400:r=22050:d=1 -ac 2 -c:a aac '" + folder.Native("song.mp4") + "'"), "");
    std::string song = folder.Read("song.mp4");
    song.replace(song.find("\x56\xE5"), 3, "\x56\xE5\xA0");
    for (const auto& [atom, place, value] :
         {std::tuple{"mdhd", 12, 44100U}, {"mdhd", 16, 44100U}, {"stts", 12, 2048U}, {"elst", 12, 2048U}})
        song.replace(song.find(atom) + 4 + static_cast<std::size_t>(place), 4, BigEndian(value));
    folder.Write("song.mp4", song);
    ASSERT_EQ(OpenMovie(folder.Path("song.mp4"), &movie), S_OK);
    ASSERT_EQ(movie.tracks.at(0).sampleRate, 44100U);
    std::unique_ptr<MovieSound> sound;
    ASSERT_EQ(MovieSound::Open(movie, 0, &sound), S_OK);
    std::array<std::int16_t, 2 * 2048> samples;
    ASSERT_EQ(sound->Read(0, samples.data(), 2048), S_OK);
    EXPECT_LT(std::ranges::count(samples, 0), 200);
}

/// Their edits count whole milliseconds. The last packet lies behind the end that this one says.
TEST_F(MovieReading, SongsOfAnAlbumFollowOnWithoutAGap) {
    constexpr DWORD count = 43 * 1024 + 10;
    ASSERT_EQ(MakeFilm("-f lavfi -i sine=d=2 -af atrim=end_sample=" + std::to_string(count) + " -c:a aac '" +
                       folder.Native("song.m4a") + "'"),
              "");
    ASSERT_EQ(OpenMovie(folder.Path("song.m4a"), &movie), S_OK);
    EXPECT_EQ(movie.tracks.at(0).count, count);
    std::unique_ptr<MovieSound> sound;
    ASSERT_EQ(MovieSound::Open(movie, 0, &sound), S_OK);
    std::array<std::int16_t, 8> last{};
    ASSERT_EQ(sound->Read(count - 8, last.data(), 8), S_OK);
    EXPECT_LT(std::ranges::count(last, 0), 4);
}

/// Recordings in fragments can state the first one alone, and damaged songs more than they have.
TEST_F(MovieReading, SoundLastsAsLongAsItsPacketsWhateverHeaderAndEditAgreeOn) {
    const std::pair<const char*, std::uint32_t> songs[] = {
        {"", 9}, {"-use_editlist 1 -movflags frag_keyframe -frag_duration 2000000 ", 2}};
    for (const auto& [form, seconds] : songs) {
        ASSERT_EQ(MakeFilm("-f lavfi -i sine=r=8000:d=4 -c:a aac " + (form + folder.Native("song.m4a"))), "");
        std::string song = folder.Read("song.m4a");
        song.replace(song.find("mdhd") + 20, 4, BigEndian(seconds * 8000 + 1024));
        folder.Write("song.m4a", song.replace(song.find("elst") + 12, 4, BigEndian(seconds * 1000)));
        ASSERT_EQ(OpenMovie(folder.Path("song.m4a"), &movie), S_OK);
        EXPECT_NEAR(static_cast<double>(movie.tracks.at(0).count), 32000, 2048) << form;
    }
}

/// Effects that measure first hear all of it twice.
TEST_F(MovieReading, SoundBeginsAnewTheSecondTime) {
    ASSERT_EQ(MakeFilm("-f lavfi -i sine=440:r=16000:d=2 -c:a g722 '" + folder.Native("sound.mov") + "'"), "");
    ASSERT_EQ(OpenMovie(folder.Path("sound.mov"), &movie), S_OK);
    std::unique_ptr<MovieSound> sound;
    ASSERT_EQ(MovieSound::Open(movie, 0, &sound), S_OK);
    std::array<std::int16_t, 1000> first, last, again;
    ASSERT_EQ(sound->Read(0, first.data(), 1000), S_OK);
    ASSERT_EQ(sound->Read(25000, last.data(), 1000), S_OK);
    ASSERT_EQ(sound->Read(0, again.data(), 1000), S_OK);
    EXPECT_EQ(again, first);
}

TEST_F(MovieReading, SoundThatNobodyDecodesIsNamed) {
    const std::string form =
        Atom("mha1", Number(1, 8) + Number(0, 8) + Number(0, 2) + Number(16, 2) + Number(0) + Number(48000U << 16));
    const std::string tables = Atom("stsd", Number(0) + Number(1) + form) + Table("stts", {1, 10, 1024}) +
                               Table("stsc", {1, 1, 10, 1}) + Table("stsz", {10, 10}) + Table("stco", {1, 8});
    folder.Write("song.mp4", FilmOf(std::string(100, 'a'), "soun", 48000, 10240, tables));
    ASSERT_EQ(OpenMovie(folder.Path("song.mp4"), &movie), S_OK);
    std::unique_ptr<MovieSound> sound;
    EXPECT_EQ(MovieSound::Open(movie, 0, &sound), E_FAIL);
}

}  // namespace
