#include "platform/media/picture_area.h"

#include <gtest/gtest.h>

namespace {

TEST(PictureArea, KeepsTheShapeOfFilms) {
    const PictureShape dvd{720, 576, 16.0 / 15}, wideDvd{720, 576, 64.0 / 45}, videoCd{352, 240, 1 / 1.095};
    struct {
        const char* name;
        PictureShape film, picture;
        int columns, lines;
        PictureArea area;
    } const cases[] = {
        {"upright", {1080, 1920, 1}, dvd, 2, 2, {208, 0, 304, 576}},
        {"wide", {1920, 1080, 1}, dvd, 2, 4, {0, 72, 720, 432}},
        {"narrow pixels", wideDvd, videoCd, 2, 2, {0, 30, 352, 180}},
        {"wide pixels", dvd, wideDvd, 2, 2, {90, 0, 540, 576}},
        {"lines by two", {2200, 1000, 1}, dvd, 2, 2, {0, 114, 720, 348}},
        {"lines by four", {2200, 1000, 1}, dvd, 2, 4, {0, 112, 720, 352}},
        {"the old way to count DV's pixels", {720, 576, 59.0 / 54}, dvd, 2, 2, {0, 0, 720, 576}},
        {"a little more", {1850, 1000, 1}, wideDvd, 2, 2, {0, 12, 720, 552}},
        {"nobody says", {640, 480, 0}, {320, 240, 0}, 2, 2, {0, 0, 320, 240}},
        {"a line", {4000, 10, 1}, {32, 32, 1}, 2, 4, {0, 12, 32, 8}},
    };
    for (const auto& test : cases) {
        const PictureArea area = AreaForFilm(test.film, test.picture, test.columns, test.lines);
        EXPECT_EQ(area, test.area) << test.name << ": " << area.left << " " << area.top << " " << area.width << " "
                                   << area.height;
    }
}

}  // namespace
