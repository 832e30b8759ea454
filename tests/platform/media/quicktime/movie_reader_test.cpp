#include "platform/media/quicktime/movie_reader.h"

#include <gtest/gtest.h>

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

}  // namespace
