#pragma once

#include <gtest/gtest.h>

#include <cmath>
#include <string>
#include <vector>

#include "tests/support/media_tools.h"
#include "tests/support/test_folder.h"

// Films whose pictures carry their number as a shade of gray, with a tone.

constexpr int GrayFilmWidth = 160;
constexpr int GrayFilmHeight = 128;
constexpr int GrayShades = 25;

/// Arguments for ffmpeg: the sources of such a film, then how to code it.
inline void MakeGrayFilm(const std::string& native, const std::string& rate, double seconds,
                         const std::string& arguments = "-c:v mpeg2video -bf 2 -g 12 -c:a mp2") {
    const std::string length = ":d=" + std::to_string(seconds);
    ASSERT_EQ(
        MakeFilm("-f lavfi -i \"color=black:s=" + std::to_string(GrayFilmWidth) + "x" + std::to_string(GrayFilmHeight) +
                 ":r=" + rate + length + ",geq=lum='20+mod(N*8,200)':cb=128:cr=128\" -f lavfi -i \"sine=440:r=48000" +
                 length + "\" -ac 2 -b:v 1500k " + arguments + " '" + native + "'"),
        "");
}

/// The number that a picture of blue, green and red bytes carries.
inline int GrayNumber(const BYTE* picture) {
    double sum = 0;
    const int bytes = GrayFilmWidth * GrayFilmHeight * 3;
    for (int i = 0; i < bytes; ++i) sum += picture[i];
    return static_cast<int>(std::lround((sum / bytes * 219 / 255 + 16 - 20) / 8));
}

/// first, first + 1, ... as the shades repeat.
inline std::vector<int> GrayNumbers(int first, int count) {
    std::vector<int> numbers;
    for (int i = first; i < first + count; ++i) numbers.push_back(i % GrayShades);
    return numbers;
}
