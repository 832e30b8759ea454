#include <gmock/gmock.h>

#include <cmath>
#include <memory>
#include <string>
#include <vector>

#include "platform/media/quicktime/movie_reader.h"
#include "tests/support/test_folder.h"

namespace {

using testing::ElementsAreArray;

std::string Number(int number) { return {static_cast<char>(number), static_cast<char>(number >> 8)}; }

/// Pixels are the colours '0' to '3': black, red, green and blue.
struct Drawn {
    int left, top, width, height;
    std::string pixels;
    int after = 0;         ///< what happens to it: 2 clears its place, 3 brings back what was there
    char transparent = 0;  ///< a colour
    int delay = 10;
    bool isInterlaced = false;
};

std::string Stored(const Drawn& picture) {
    constexpr int clear = 4, end = 5, bits = 3;
    std::vector<int> codes;
    for (const char pixel : picture.pixels) codes.insert(codes.end(), {clear, pixel - '0'});
    codes.push_back(end);
    std::string data(codes.size() * bits / 8 + 1, '\0');
    for (std::size_t i = 0; i < codes.size() * bits; ++i)
        if (codes[i / bits] >> i % bits & 1) data[i / 8] |= static_cast<char>(1 << i % 8);
    const char flags = static_cast<char>(picture.after << 2 | (picture.transparent != 0));
    const char transparent = static_cast<char>(picture.transparent ? picture.transparent - '0' : 0);
    return "!\xF9\4" + std::string{flags} + Number(picture.delay) + transparent + std::string(1, '\0') + "," +
           Number(picture.left) + Number(picture.top) + Number(picture.width) + Number(picture.height) +
           (picture.isInterlaced ? "\x40" : std::string(1, '\0')) + "\2" + static_cast<char>(data.size()) + data +
           std::string(1, '\0');
}

/// On a green background that nobody shows, in a shape that isn't that of its pixels.
std::string Gif(int width, int height, const std::vector<Drawn>& pictures) {
    std::string file = "GIF89a" + Number(width) + Number(height) + "\x81\2\x64";
    file += {0, 0, 0, '\xFF', 0, 0, 0, '\xFF', 0, 0, 0, '\xFF'};
    for (const Drawn& picture : pictures) file += Stored(picture);
    return file + ";";
}

struct GifFilms : testing::Test {
    /// Each picture that shows, from the top down, with its time in frames. '.' is white.
    std::vector<std::pair<std::string, int>> Shown(const std::string& file) {
        folder.Write("film.gif", file);
        EXPECT_EQ(OpenMovie(folder.Path("film.gif"), &movie), S_OK);
        const MovieTrack& track = movie.tracks.at(0);
        EXPECT_EQ(track.pixelAspect, 1);
        std::unique_ptr<MoviePictures> pictures;
        EXPECT_EQ(MoviePictures::Open(movie, 0, &pictures), S_OK);
        std::vector<std::pair<std::string, int>> all;
        ComPtr<IMediaPicture> last;
        for (LONGLONG i = 0; i < track.count; ++i) {
            ComPtr<IMediaPicture> picture;
            EXPECT_EQ(pictures->Read(i, picture.Out()), S_OK) << i;
            if (!picture) break;
            if (picture.Get() != last.Get()) all.emplace_back(PixelsOf(*picture.Get()), 0);
            ++all.back().second;
            last = std::move(picture);
        }
        // From any place on the same.
        for (const LONGLONG number : {track.count - 1, LONGLONG{0}}) {
            ComPtr<IMediaPicture> picture;
            EXPECT_EQ(pictures->Read(number, picture.Out()), S_OK);
            EXPECT_EQ(PixelsOf(*picture.Get()), (number == 0 ? all.front() : all.back()).first);
        }
        return all;
    }
    std::string PixelsOf(IMediaPicture& picture) const {
        const auto width = static_cast<std::size_t>(movie.tracks[0].width);
        const auto height = static_cast<std::size_t>(movie.tracks[0].height);
        std::vector<BYTE> bits(width * height * 4);
        EXPECT_EQ(picture.CopyBits(bits.data(), 32), S_OK);
        std::string pixels;
        for (std::size_t i = 0; i < width * height; ++i) {
            const BYTE* const pixel = &bits[((height - 1 - i / width) * width + i % width) * 4];
            pixels += "0321..."[(pixel[0] > 0) + (pixel[1] > 0) * 2 + (pixel[2] > 0) * 3];
        }
        return pixels;
    }
    const TestFolder folder;
    Movie movie;
};

TEST_F(GifFilms, ShowAsInBrowsers) {
    const struct {
        const char* what;
        int width;
        std::vector<Drawn> pictures;
        std::vector<std::string> shown;
    } films[] = {
        {"what nobody paints is white", 4, {{1, 0, 2, 1, "01", 0, '1'}, {3, 0, 1, 1, "3"}}, {".0..", ".0.3"}},
        {"cleared", 3, {{0, 0, 3, 1, "111", 2}, {0, 0, 1, 1, "3"}}, {"111", "3.."}},
        {"brought back",
         3,
         {{0, 0, 3, 1, "111"}, {0, 0, 2, 1, "33", 3}, {1, 0, 1, 1, "0", 3}, {2, 0, 1, 1, "2"}},
         {"111", "331", "101", "112"}},
        {"larger than the screen", 1, {{1, 0, 2, 1, "12"}, {2, 0, 2, 1, "30"}}, {".12", ".13"}},
        {"in every second line", 1, {{0, 0, 1, 4, "0213", 0, 0, 10, true}}, {"0123"}},
    };
    for (const auto& film : films) {
        std::vector<std::string> shown;
        for (const auto& [pixels, frames] : Shown(Gif(film.width, 1, film.pictures))) shown.push_back(pixels);
        EXPECT_THAT(shown, ElementsAreArray(film.shown)) << film.what;
    }
}

TEST_F(GifFilms, EachPictureStandsForItsOwnTime) {
    const std::vector<std::vector<int>> films{{10, 10, 20},      {7, 3, 7, 3, 7}, {0, 1, 2, 50}, {3, 3, 4, 3, 3, 4},
                                              {13, 17, 29, 600}, {30000, 2, 500}, {300}};
    for (const std::vector<int>& delays : films) {
        std::vector<Drawn> pictures;
        for (const int delay : delays)
            pictures.push_back({0, 0, 1, 1, std::string(1, static_cast<char>('0' + pictures.size() % 4)), 0, 0, delay});
        const auto shown = Shown(Gif(1, 1, pictures));
        ASSERT_EQ(shown.size(), delays.size()) << delays[0];
        const MovieTrack& track = movie.tracks[0];
        double wanted = 0, given = 0;
        for (std::size_t i = 0; i < delays.size(); ++i) {
            wanted += delays[i] > 1 ? delays[i] / 100.0 : 0.1;
            given += static_cast<double>(shown[i].second) * track.rateDenominator / track.rateNumerator;
            EXPECT_NEAR(given, wanted, 0.021) << delays[0] << ", " << i;
        }
        EXPECT_LE(track.rateNumerator, 50 * track.rateDenominator);
        EXPECT_GE(track.rateNumerator, 5 * track.rateDenominator) << "some players leave out the last frame's time";
    }
}

TEST_F(GifFilms, ADamagedPictureCostsNoOthers) {
    std::string film = Gif(2, 1, {{0, 0, 2, 1, "11"}, {0, 0, 2, 1, "22"}, {0, 0, 2, 1, "33"}});
    film[film.find("!\xF9") + 18] = 13;  // no such codes
    const auto shown = Shown(film);
    ASSERT_EQ(shown.size(), 3U);
    EXPECT_EQ(shown[2].first, "33");
    const std::size_t second = film.find("!\xF9", film.find("!\xF9") + 1);
    folder.Write("film.gif", film.substr(0, second));
    ASSERT_EQ(OpenMovie(folder.Path("film.gif"), &movie), S_OK);
    std::unique_ptr<MoviePictures> pictures;
    ASSERT_EQ(MoviePictures::Open(movie, 0, &pictures), S_OK);
    ComPtr<IMediaPicture> picture;
    EXPECT_EQ(pictures->Read(0, picture.Out()), E_FAIL);
}

}  // namespace
