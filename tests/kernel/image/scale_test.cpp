#include "kernel/image/scale.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <random>
#include <vector>

#include "kernel/image/dibcopy.h"

namespace {

constexpr LONG One = 0x4000, Half = One / 2;

/// Four equal channels a pixel, rows from the top.
template <class Channel>
struct Image {
    Image(LONG width, LONG height, Channel value = {}) : size{width, height}, pixels(width * height * 4, value) {}
    Channel& At(LONG x, LONG y, LONG channel = 0) { return pixels[(y * size.cx + x) * 4 + channel]; }
    LONG Stride() const { return size.cx * 4 * static_cast<LONG>(sizeof(Channel)); }

    SIZE size;
    std::vector<Channel> pixels;
};

template <class Channel>
void Scale(QVDIBSCALE scale, Image<Channel>& to, const RECT* toRect, const Image<Channel>& from, const RECT* fromRect,
           bool area = false, bool hard = false) {
    EXPECT_EQ(scale(to.pixels.data(), &to.size, to.Stride(), toRect, from.pixels.data(), &from.size, from.Stride(),
                    fromRect, sizeof(Channel) * 4, area, hard),
              S_OK);
}

Image<BYTE> RandomImage(LONG width, LONG height, std::mt19937& random) {
    Image<BYTE> image(width, height);
    for (BYTE& channel : image.pixels) channel = static_cast<BYTE>(random());
    return image;
}

/// The bilinear rule for whole pixels, from its text: end-aligned steps, edges mixed with 255 of 256.
BYTE BilinearAt(Image<BYTE>& from, LONG x, LONG y, SIZE to, LONG channel, BYTE old) {
    const auto step = [](LONG source, LONG size) {
        const LONG sample = source * One / size * size;  // what the scale leaves of the source
        return size < 2 ? 0 : (sample - One) / (size - 1);
    };
    const LONG px = x * step(from.size.cx, to.cx), py = y * step(from.size.cy, to.cy);
    const LONG i = px >> 14, j = py >> 14, fx = px & (One - 1), fy = py & (One - 1);
    const LONG right = std::min(i + 1, from.size.cx - 1), below = std::min(j + 1, from.size.cy - 1);
    const LONG p[] = {from.At(i, j, channel), from.At(right, j, channel), from.At(i, below, channel),
                      from.At(right, below, channel)};
    const bool edge = x == 0 || y == 0 || x == to.cx - 1 || y == to.cy - 1;
    const LONG one = edge ? One : One - 1;
    const LONG w[] = {(one - fx) * (one - fy) / One, fx * (one - fy) / One, (one - fx) * fy / One, fx * fy / One};
    LONG sum = 0;
    if (edge) {
        for (int k = 0; k < 4; ++k) sum += w[k] * p[k];
        return static_cast<BYTE>(old + 255 * ((sum >> 14) - old) / 256);
    }
    for (int k = 0; k < 4; ++k) sum += w[k] * p[k] * 32 >> 16;
    return static_cast<BYTE>(sum >> 3);
}

TEST(ScaleBilinear, AgreesWithTheRuleInBothDirections) {
    std::mt19937 random(2);
    for (const SIZE& size : {SIZE{64, 48}, {33, 17}, {31, 50}, {1, 9}, {2, 2}, {7, 1}, {100, 75}}) {
        Image<BYTE> from = RandomImage(33, 29, random), to = RandomImage(size.cx, size.cy, random), old = to;
        Scale(QvDibScale_Bilinear, to, nullptr, from, nullptr);
        for (LONG y = 0; y < size.cy; ++y)
            for (LONG x = 0; x < size.cx; ++x)
                for (LONG c = 0; c < 4; ++c)
                    ASSERT_EQ(to.At(x, y, c), BilinearAt(from, x, y, size, c, old.At(x, y, c)))
                        << size.cx << " x " << size.cy << " at " << x << ", " << y;
    }
}

TEST(Scale, CopiesWholePixelsOfEqualSizeUnchanged) {
    std::mt19937 random(3);
    const Image<BYTE> from = RandomImage(20, 10, random);
    for (const QVDIBSCALE scale : {QvDibScale_Bilinear, QvDibScale_BiCubic}) {
        Image<BYTE> to(20, 10);
        Scale(scale, to, nullptr, from, nullptr, true);
        EXPECT_EQ(to.pixels, from.pixels);
        // The same part of both, partly outside the destination.
        Image<BYTE> part(5, 5);
        const RECT there{-3, 2, 7, 12};
        const RECT here{4, 0, 14, 10};
        Scale(scale, part, &there, from, &here);
        EXPECT_EQ(part.At(0, 2, 1), Image<BYTE>(from).At(7, 0, 1));
        EXPECT_EQ(part.At(4, 4, 3), Image<BYTE>(from).At(11, 2, 3));
        EXPECT_EQ(part.At(0, 1), 0);
    }
}

TEST(Scale, BicubicReproducesAndDoesntOvershoot) {
    std::mt19937 random(4);
    const Image<BYTE> from = RandomImage(20, 10, random);
    Image<BYTE> same(20, 10);
    Scale(QvDibScale_BiCubicSubPixel, same, nullptr, from, nullptr, false, true);
    EXPECT_EQ(same.pixels, from.pixels);

    Image<BYTE> edge(8, 4), large(40, 20);
    Image<float> floatEdge(8, 4), floatLarge(40, 20);
    for (LONG y = 0; y < 4; ++y)
        for (LONG x = 4; x < 8; ++x)
            for (LONG c = 0; c < 4; ++c) edge.At(x, y, c) = 255, floatEdge.At(x, y, c) = 1;
    Scale(QvDibScale_BiCubic, large, nullptr, edge, nullptr, false, true);
    Scale(QvDibScale_BiCubic, floatLarge, nullptr, floatEdge, nullptr, false, true);
    for (LONG x = 0; x < 40; ++x) {
        EXPECT_NEAR(large.At(x, 10), floatLarge.At(x, 10) * 255, 2) << x;
        EXPECT_GE(large.At(x, 10) + 1, large.At(std::max(x - 1, 0), 10)) << x;
    }
    EXPECT_EQ(large.At(2, 10), 0);
    EXPECT_EQ(large.At(37, 10), 255);
}

TEST(Scale, FloatsAgreeWithBytes) {
    std::mt19937 random(5);
    const Image<BYTE> from = RandomImage(17, 13, random);
    Image<float> floats(17, 13);
    std::transform(from.pixels.begin(), from.pixels.end(), floats.pixels.begin(), [](BYTE v) { return v / 255.0f; });
    for (const QVDIBSCALE scale : {QvDibScale_Bilinear, QvDibScale_BiCubic}) {
        for (const SIZE& size : {SIZE{40, 30}, {8, 5}, {8, 30}, {40, 5}}) {
            for (const bool area : {false, true}) {
                Image<BYTE> bytes(size.cx, size.cy);
                Image<float> result(size.cx, size.cy);
                Scale(scale, bytes, nullptr, from, nullptr, area);
                Scale(scale, result, nullptr, floats, nullptr, area);
                for (std::size_t i = 0; i < bytes.pixels.size(); ++i)
                    ASSERT_NEAR(bytes.pixels[i], result.pixels[i] * 255, 2.5) << size.cx << " x " << size.cy << area;
            }
        }
    }
}

TEST(ScaleArea, AveragesWhatEachPixelCovers) {
    Image<BYTE> stripes(30, 6);
    for (LONG y = 0; y < 6; ++y)
        for (LONG x = 2; x < 30; x += 3)
            for (LONG c = 0; c < 4; ++c) stripes.At(x, y, c) = 255;
    for (const QVDIBSCALE scale : {QvDibScale_Bilinear, QvDibScale_BiCubic}) {
        for (const LONG height : {2, 6, 12}) {
            Image<BYTE> to(10, height);
            Scale(scale, to, nullptr, stripes, nullptr, true);
            for (const BYTE channel : to.pixels) EXPECT_EQ(channel, 85) << height;
        }
    }
    const Image<BYTE> white(1000, 1000, 255);
    for (const SIZE& size : {SIZE{1, 1}, {10, 10}, {10, 1000}, {1000, 5}}) {
        for (const QVDIBSCALE scale : {QvDibScale_Bilinear, QvDibScale_BiCubic}) {
            Image<BYTE> to(size.cx, size.cy);
            Scale(scale, to, nullptr, white, nullptr, true);
            EXPECT_EQ(*std::min_element(to.pixels.begin(), to.pixels.end()), 255) << size.cx << " x " << size.cy;
        }
    }
}

TEST(ScaleArea, FloatsBeyondTheRangeStayWithEitherFilter) {
    const Image<float> bright(40, 40, 1.5f);
    for (const QVDIBSCALE scale : {QvDibScale_Bilinear, QvDibScale_BiCubic}) {
        Image<float> to(8, 8);
        Scale(scale, to, nullptr, bright, nullptr, true);
        EXPECT_FLOAT_EQ(to.At(4, 4), 1.5f);
    }
}

TEST(ScaleArea, PartlyCoveredPixelsAreMixedOrScaledDown) {
    const Image<BYTE> grey(40, 40, 200);
    const RECT place{Half, One, 5 * One + Half, 5 * One};
    Image<BYTE> soft(8, 8), hard(8, 8), rows(8, 8);
    Scale(QvDibScale_BilinearSubPixel, soft, &place, grey, nullptr, true, false);
    Scale(QvDibScale_BilinearSubPixel, hard, &place, grey, nullptr, true, true);
    EXPECT_EQ(soft.At(0, 2), 99);
    EXPECT_EQ(hard.At(0, 2), 100);
    EXPECT_EQ(soft.At(1, 2), 200);
    const Image<BYTE> narrow(4, 40, 200);
    Scale(QvDibScale_BilinearSubPixel, rows, &place, narrow, nullptr, true, true);
    EXPECT_EQ(rows.At(0, 2), 200);
}

/// Whatever the geometry, the pictures' neighbours in memory stay untouched: the address sanitizer watches.
TEST(Scale, StaysInsideBothPictures) {
    std::mt19937 random(6);
    const auto pick = [&](LONG low, LONG high) { return low + static_cast<LONG>(random() % (high - low + 1)); };
    const auto rectangle = [&](const SIZE& size) {
        const LONG left = pick(-20 * One, size.cx * One), top = pick(-20 * One, size.cy * One);
        const LONG reach = random() % 4 ? 30 : 20000;
        return RECT{left, top, left + pick(One / 2, reach * One), top + pick(One / 2, reach * One)};
    };
    for (int i = 0; i < 3000; ++i) {
        const Image<BYTE> from(pick(1, 20), pick(1, 20), 200);
        Image<BYTE> to(pick(1, 20), pick(1, 20), 200);
        const RECT toRect = rectangle(to.size), fromRect = rectangle(from.size);
        const QVDIBSCALE scale = random() % 2 ? QvDibScale_BilinearSubPixel : QvDibScale_BiCubicSubPixel;
        Scale(scale, to, &toRect, from, &fromRect, random() % 2, false);
        ASSERT_GE(*std::min_element(to.pixels.begin(), to.pixels.end()), 198) << i;
        ASSERT_LE(*std::max_element(to.pixels.begin(), to.pixels.end()), 200) << i;
    }
}

}  // namespace
