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
        std::unique_ptr<MovieSound> sound;
        ASSERT_EQ(MovieSound::Open(movie, 1, &sound), S_OK);
        // Half a second in the last recording.
        std::vector<std::array<std::int16_t, 2>> samples(16000);
        const LONGLONG position = movie.duration / 10'000'000 * 32000 - 24000;
        ASSERT_EQ(sound->Read(position, samples.data(), static_cast<DWORD>(samples.size())), S_OK);
        int waves = 0;
        for (std::size_t i = 1; i < samples.size(); ++i) waves += samples[i - 1][0] < 0 && samples[i][0] >= 0;
        EXPECT_NEAR(waves, 200, 1) << what;
    }
}

}  // namespace
