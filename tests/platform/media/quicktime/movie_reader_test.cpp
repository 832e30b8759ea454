#include "platform/media/quicktime/movie_reader.h"

#include <gtest/gtest.h>

#include <array>
#include <cstdint>
#include <memory>
#include <vector>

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
    const TestFolder folder;
    Movie movie;
};

TEST_F(MovieReading, KnowsWhichFieldComesFirst) {
    for (const auto& [stored, order] : {std::pair{1, 1}, {6, 2}, {9, 1}, {14, 2}}) {
        const std::string fields{2, static_cast<char>(stored)};
        ASSERT_EQ(Open("color=s=64x48:r=25:d=0.2 -field_order tt", "fiel", 0, fields), S_OK);
        EXPECT_EQ(movie.tracks.at(0).fieldOrder, order) << stored;
    }
}

TEST_F(MovieReading, BoundsLengthsThatNobodyCanCount) {
    const std::string endless = "\x6F" + std::string(7, '\xFF');
    ASSERT_EQ(Open("color=s=64x48:r=1/100:d=5000 -movie_timescale 1000000", "mvhd", 24, endless), S_OK);
    EXPECT_GT(movie.duration, 0);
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

}  // namespace
