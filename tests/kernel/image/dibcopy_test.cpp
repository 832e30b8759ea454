/*
 * Tests QvDibCopy, mostly by what ends up in the destination's bytes. A slow reference copy drives
 * the exchange kernels one pixel at a time, and the fast copy has to match it byte for byte over
 * pairs of pixel types, flags and sizes. The other tests work from small pictures whose result can
 * be calculated by hand: averaging, orientation, palettes, clipping, feathering and placement by
 * fractions of a pixel. Random rectangles and flags finally look for accesses outside the
 * pictures.
 */
#include "kernel/image/dibcopy.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "kernel/image/palette.h"
#include "tests/kernel/image/pictures.h"

namespace {

/// Copies pixel by pixel through the exchange kernels, as slowly as the rules are written.
void CopySlowly(const UniqueDib& to, const RECT& toRect, const UniqueDib& from, const RECT& fromRect, DWORD flags) {
    const QVPIXELTYPE toType = QvGetPixelType(to.get()), fromType = QvGetPixelType(from.get());
    QVXCHGFUNCS exchange;
    QvXCHGGetFunctionPointers(toType, fromType, flags, &exchange, nullptr);
    const DibPalette palette(from.get());
    exchange.sourcePalette = palette.colours;
    // The exchange structure gets only a raw pointer to the map, so map has to live until the last
    // pixel is written.
    InverseMap map;
    MakeInverseMap(to.get(), &map);
    exchange.inverseMap = map.get();

    const DibRows toRows = RowsOfDib(to.get(), static_cast<void*>(nullptr), 0);
    const ConstDibRows fromRows = RowsOfDib(from.get(), static_cast<const void*>(nullptr), 0);
    const LONG width = toRect.right - toRect.left, height = toRect.bottom - toRect.top;
    const LONG fromWidth = fromRect.right - fromRect.left, fromHeight = fromRect.bottom - fromRect.top;
    const bool scaled = width != fromWidth || height != fromHeight;
    // Steps are in fixed point with 14 bits of fraction. Filters below 3 divide the sizes: 37 to
    // 20 pixels gives 37 * 16384 / 20 = 30310, or 1.85 pixels. From 3 on, the first and last
    // pixels of both sides are to meet, so it is 36 * 16384 / 19 = 31043. The maximum avoids a
    // division by zero when the destination is one pixel wide or high.
    const auto step = [&](LONG source, LONG destination) {
        return (flags & 15) < 3 ? source * 16384 / destination : (source - 1) * 16384 / std::max(destination - 1, 1);
    };
    const LONG stepX = step(fromWidth, width), stepY = step(fromHeight, height);
    for (LONG y = 0; y < height; ++y) {
        // The last row is set outright because the step is rounded down: for 11 to 7 rows it is
        // 27306, and 6 * 27306 >> 14 is 9, not 10. A destination of a single row therefore takes
        // the last source row. Rows are counted from the bottom of both rectangles.
        const LONG row = !scaled ? y : y == height - 1 ? fromHeight - 1 : y * stepY >> 14;
        const BYTE* source = fromRows[fromRect.bottom - 1 - row];
        // On the last row the offset is 0, so the row is blended with itself and nothing beyond
        // the rectangle is read. The fraction set next then makes no difference there.
        exchange.rowOffset = row == fromHeight - 1 ? 0 : static_cast<LONG>(fromRows.stride);
        exchange.fractionY = y * stepY & 0x3FFF;
        SetDestination(exchange, toRows[toRect.bottom - 1 - y], toRect.left);
        // Unscaled rows go in fours as far as they reach, 36 of 37 pixels. Scaled rows keep at
        // least the last two pixels out of the groups: 20 gives 18 / 4 * 4 = 16, and a width of 1
        // gives 0.
        const LONG inFours = (scaled ? width - 2 : width) / 4 * 4;
        const auto read = [&](LONG x) {
            const LONG column = !scaled ? x : x == width - 1 ? fromWidth - 1 : std::min(x * stepX >> 14, fromWidth - 1);
            SetSource(exchange, source, fromRect.left + column);
            exchange.fractionX = x * stepX & 0x3FFF;
            // The last column has no neighbour to its right inside the rectangle, so it is blended
            // only with the row next to it.
            if (!scaled)
                exchange.readOne(&exchange);
            else if (column == fromWidth - 1)
                exchange.readVertical(&exchange);
            else
                exchange.readInterpolated(&exchange);
        };
        for (LONG x = 0; x < width; ++x) {
            if (x % 4 == 0 && x < inFours) {
                // Each read leaves its result in pixels[0], from where it is moved to its place.
                // Going from 3 down to 0 brings the first pixel last, so that it is not
                // overwritten.
                for (LONG i = 3; i >= 0; --i) read(x + i), exchange.pixels[i] = exchange.pixels[0];
                exchange.writeFour(&exchange);
                x += 3;
            } else {
                read(x);
                exchange.writeOne(&exchange);
            }
        }
    }
}

// The kernels are no yardstick for these pairs, so the comparison leaves them out, but only for
// filters from 3 on. Flags 0x25 count as filter 5; with flags 0 or 1 the same pairs are still
// compared.
bool GoesToTheScalers(QVPIXELTYPE to, QVPIXELTYPE from, DWORD flags) {
    const auto is32Bit = [](QVPIXELTYPE type) { return type == QVPIXEL_RGB32 || type == QVPIXEL_RGBA32; };
    return (flags & 15) >= 3 && ((is32Bit(to) && is32Bit(from)) || (to == from && to == QVPIXEL_RGBAFLOAT));
}

/// The pairs that are copied without the kernels, and so without their loss.
bool IsCopiedDirectly(QVPIXELTYPE to, QVPIXELTYPE from) {
    return (to == from && BitsPerPixel(to) > 8) ||
           (from == QVPIXEL_RGBAFLOAT && (to == QVPIXEL_RGB32 || to == QVPIXEL_RGBA32));
}

TEST(DibCopy, EveryPairOfTypesAgreesWithTheKernels) {
    std::mt19937 random(1);
    // The source rectangle is 37 by 11, so the sizes stand for an unscaled copy, a reduction, a
    // single pixel and an enlargement.
    const SIZE sizes[] = {{37, 11}, {20, 7}, {1, 1}, {50, 23}};
    for (QVPIXELTYPE fromType = QVPIXEL_FIRST; fromType <= QVPIXEL_LAST; ++fromType) {
        const UniqueDib from = MakeDib(fromType, 45, 13, RandomPalette(fromType, random));
        FillAtRandom(from, random);
        for (QVPIXELTYPE toType = QVPIXEL_FIRST; toType <= QVPIXEL_LAST; ++toType) {
            const std::vector<RGBQUAD> palette = RandomPalette(toType, random);
            for (const DWORD flags : {0, 1, 3, 4, 0x25}) {
                if (GoesToTheScalers(toType, fromType, flags)) continue;
                for (const SIZE& size : sizes) {
                    const RECT fromRect{3, 1, 40, 12}, toRect{5, 2, 5 + size.cx, 2 + size.cy};
                    // Only 37 by 11 is unscaled, and only there would a direct copy keep what the
                    // kernels lose; the scaled sizes are compared for these pairs too.
                    if (size.cx == 37 && IsCopiedDirectly(toType, fromType)) continue;
                    // The largest copy ends at column 55 and row 25, so a margin remains on every
                    // side. Because whole buffers are compared, a pixel written outside the
                    // rectangle fails the test as well.
                    const UniqueDib expected = MakeDib(toType, 57, 27, palette), to = MakeDib(toType, 57, 27, palette);
                    CopySlowly(expected, toRect, from, fromRect, flags);
                    QvDibCopy(to.get(), nullptr, &toRect, 0, from.get(), nullptr, &fromRect, 0, flags);
                    ASSERT_EQ(BytesOf(to), BytesOf(expected))
                        << fromType << " to " << toType << ", flags " << flags << ", " << size.cx << " x " << size.cy;
                }
            }
        }
    }
}

TEST(DibCopy, AreasAreAveragedAlikeWithAndWithoutOpacity) {
    std::mt19937 random(1);
    const UniqueDib from24 = MakeDib(QVPIXEL_RGB24, 45, 33), from32 = MakeDib(QVPIXEL_RGB32, 45, 33);
    FillAtRandom(from24, random);
    // Both sources have to hold the same picture, or the results below could not be compared.
    QvDibCopy(from32.get(), nullptr, nullptr, 0, from24.get(), nullptr, nullptr, 0, 0);
    // The second rectangle is 420 by 315 pixels, of which only 20 by 15 lie in the picture;
    // reduced to 17 columns, less than one of them shows.
    const RECT inside{5, 3, 41, 30}, beyond{-400, -300, 20, 15};
    for (const DWORD filter : {0u, QVDIB_BICUBIC})
        for (const SIZE& size : {SIZE{17, 12}, {17, 50}, {60, 12}})
            for (const RECT* rect : {static_cast<const RECT*>(nullptr), &inside, &beyond}) {
                const UniqueDib to24 = MakeDib(QVPIXEL_RGB24, size.cx, size.cy),
                                back = MakeDib(QVPIXEL_RGB24, size.cx, size.cy),
                                mixed = MakeDib(QVPIXEL_RGB24, size.cx, size.cy);
                const UniqueDib to32 = MakeDib(QVPIXEL_RGB32, size.cx, size.cy);
                const DWORD flags = 3 | QVDIB_AREA | QVDIB_HARDEDGES | filter;
                QvDibCopy(to24.get(), nullptr, nullptr, 0, from24.get(), nullptr, rect, 0, flags);
                QvDibCopy(to32.get(), nullptr, nullptr, 0, from32.get(), nullptr, rect, 0, flags);
                QvDibCopy(mixed.get(), nullptr, nullptr, 0, from32.get(), nullptr, rect, 0, flags);
                // Going back to 24 bits drops the opacity byte, so that the path through 32 bits
                // can be compared directly with to24.
                QvDibCopy(back.get(), nullptr, nullptr, 0, to32.get(), nullptr, nullptr, 0, 0);
                if (rect == &beyond) continue;  // where little shows, only the neighbours in memory matter
                EXPECT_EQ(BytesOf(to24), BytesOf(back)) << size.cx << " x " << size.cy;
                EXPECT_EQ(BytesOf(to24), BytesOf(mixed)) << size.cx << " x " << size.cy;
            }
}

TEST(DibCopy, WholePicturesAreAveragedIntoPlacesByPartsOfAPixel) {
    const UniqueDib stripes = MakeDib(QVPIXEL_RGB32, 40, 40), to = MakeDib(QVPIXEL_RGB32, 8, 8);
    // Odd columns are white and even ones black. Taking single source pixels would give 0 or 255,
    // while an average comes out near the middle.
    for (LONG i = 0; i < 40 * 40 * 4; ++i) PixelsOf(stripes)[i] = i / 4 % 2 ? 255 : 0;
    // In units of 1/0x4000 pixel the place runs from 0.5 to 8, so about 5.3 source columns fall on
    // each pixel. Column 0 is only half covered, which is why the check starts at 1.
    const RECT place{0x2000, 0, 8 * 0x4000, 8 * 0x4000};
    QvDibCopy(to.get(), nullptr, &place, 0, stripes.get(), nullptr, nullptr, 0, 3 | QVDIB_FIXEDPOINT | QVDIB_AREA);
    for (LONG x = 1; x < 8; ++x) EXPECT_NEAR(PixelsOf(to)[x * 4], 127, 20) << x;
}

/// Top row red and green, bottom row blue and white.
const std::vector<RGBQUAD> FourColours = {{0, 0, 255, 0}, {0, 255, 0, 0}, {255, 0, 0, 0}, {255, 255, 255, 0}};
UniqueDib FourColourPicture() {
    UniqueDib dib = MakeDib(QVPIXEL_RGB24, 2, 2);
    // The bottom row comes first in memory, as blue, green, red. Six bytes of pixels are padded to
    // eight, hence the offset of 8 for the top row.
    const BYTE bottom[] = {255, 0, 0, 255, 255, 255}, top[] = {0, 0, 255, 0, 255, 0};
    std::copy_n(bottom, 6, PixelsOf(dib));
    std::copy_n(top, 6, PixelsOf(dib) + 8);
    return dib;
}

TEST(DibCopy, KeepsColoursAndOrientationThroughEveryType) {
    const UniqueDib picture = FourColourPicture();
    // Size 2 copies without scaling and 9 enlarges. With filter 3 the outer pixels fall on the
    // source's outer pixels, so the corners must keep their pure colours in both.
    for (const LONG size : {2, 9}) {
        for (const QVPIXELTYPE type : {23, 24, 25, 26, 27, 28, 29, 30, 31, 32}) {
            const UniqueDib there = MakeDib(type, size, size, HasPalette(type) ? FourColours : std::vector<RGBQUAD>{});
            const UniqueDib back = MakeDib(QVPIXEL_RGB24, size, size);
            QvDibCopy(there.get(), nullptr, nullptr, 0, picture.get(), nullptr, nullptr, 0, 3);
            QvDibCopy(back.get(), nullptr, nullptr, 0, there.get(), nullptr, nullptr, 0, 3);
            const ConstDibRows rows = RowsOfDib(back.get(), static_cast<const void*>(nullptr), 0);
            const struct {
                LONG x, y;
                RGBQUAD colour;
            } corners[] = {{0, 0, FourColours[0]},
                           {size - 1, 0, FourColours[1]},
                           {0, size - 1, FourColours[2]},
                           {size - 1, size - 1, FourColours[3]}};
            for (const auto& [x, y, colour] : corners) {
                const BYTE* pixel = rows[y] + x * 3;
                EXPECT_NEAR(pixel[0], colour.rgbBlue, 8) << type << " at " << x << ", " << y;
                EXPECT_NEAR(pixel[1], colour.rgbGreen, 8) << type << " at " << x << ", " << y;
                EXPECT_NEAR(pixel[2], colour.rgbRed, 8) << type << " at " << x << ", " << y;
            }
        }
    }
}

TEST(DibCopy, TopDownBuffersComeAsTheirLastRow) {
    const UniqueDib picture = FourColourPicture();
    for (const QVPIXELTYPE type : {QVPIXEL_RGB24, QVPIXEL_RGB32, QVPIXEL_RGB565}) {
        const UniqueDib topDown = MakeDib(type, 2, 2), back = MakeDib(QVPIXEL_RGB24, 2, 2);
        const LONG stride = PaddedRowSize(topDown.get());
        // The pointer names the picture's bottom row, and a negative stride leads upwards from it
        // through lower addresses. In a buffer stored from the top down, that bottom row is the
        // last one in memory.
        BYTE* lastRow = PixelsOf(topDown) + stride;
        QvDibCopy(topDown.get(), lastRow, nullptr, -stride, picture.get(), nullptr, nullptr, 0, 3);
        // Without the pointer and stride the buffer is read as bottom-up, so red from the top left
        // turns up in the bottom row. The second copy below passes both again and gets the picture
        // upright.
        QvDibCopy(back.get(), nullptr, nullptr, 0, topDown.get(), nullptr, nullptr, 0, 3);
        const ConstDibRows rows = RowsOfDib(back.get(), static_cast<const void*>(nullptr), 0);
        EXPECT_GT(rows[1][2], 240) << "red, upside down";
        EXPECT_GT(rows[0][0], 240) << "blue, upside down";
        QvDibCopy(back.get(), nullptr, nullptr, 0, topDown.get(), lastRow, nullptr, -stride, 3);
        EXPECT_GT(rows[0][2], 240) << "red, upright";
    }
}

TEST(DibCopy, APaletteWithoutACountHasAllItsColours) {
    const UniqueDib from = MakeDib(QVPIXEL_PALETTE8, 1, 1, std::vector<RGBQUAD>(256, {1, 2, 3, 0}));
    const UniqueDib to = MakeDib(QVPIXEL_RGB24, 1, 1);
    *PixelsOf(from) = 255;
    // A count of 0 means all 256 entries for 8 bits per pixel. The pixel uses the very last one,
    // index 255, so a palette cut short anywhere would show.
    from->biClrUsed = 0;
    QvDibCopy(to.get(), nullptr, nullptr, 0, from.get(), nullptr, nullptr, 0, 3);
    EXPECT_EQ(PixelsOf(to)[2], 3);
}

TEST(DibCopy, IndexesBehindAShortPaletteAreBlack) {
    const UniqueDib from = MakeDib(QVPIXEL_PALETTE8, 1, 1, {{1, 2, 3, 0}}), to = MakeDib(QVPIXEL_RGB32, 1, 1);
    *PixelsOf(from) = 200;
    QvDibCopy(to.get(), nullptr, nullptr, 0, from.get(), nullptr, nullptr, 0, 3);
    // Index 200 lies far behind the single entry, and the result is black but fully opaque.
    EXPECT_EQ(BytesOf(to), (std::vector<BYTE>{0, 0, 0, 255}));
}

TEST(DibCopy, ClipsBothRectanglesTogether) {
    const struct {
        // The trims tell how many pixels each side lost, and both rectangles lose the same number,
        // without regard to scale. A destination from -5 to 5 loses 5 on the left, so the source
        // starts at 5 too. In the last case this moves the source's left edge to 2000000000, far
        // past its right edge, and the copy must still return S_OK.
        RECT to, from, clippedTo, clippedFrom, trims;
    } cases[] = {
        {{0, 0, 10, 10}, {0, 0, 10, 10}, {0, 0, 10, 10}, {0, 0, 10, 10}, {}},
        {{-5, 0, 5, 10}, {0, 0, 10, 10}, {0, 0, 5, 10}, {5, 0, 10, 10}, {5, 0, 0, 0}},
        {{0, 0, 10, 10}, {5, -5, 15, 5}, {0, 5, 5, 10}, {5, 0, 10, 5}, {0, 5, 5, 0}},
        {{0, 0, 10, 10}, {10, 0, 20, 10}, {}, {}, {-10, 0, 20, 10}},
        {{-2000000000, 0, 5, 10}, {0, 0, 10, 10}, {0, 0, 5, 10}, {2000000000, 0, 10, 10}, {2000000000, 0, 0, 0}},
    };
    const UniqueDib picture = MakeDib(QVPIXEL_RGB24, 10, 10);
    // A RECT is four LONGs without padding, so comparing the bytes compares the values.
    const auto equal = [](const RECT& a, const RECT& b) { return std::memcmp(&a, &b, sizeof a) == 0; };
    for (const auto& c : cases) {
        RECT to, from, trims;
        QvDibPrepareRects(picture.get(), &to, &c.to, picture.get(), &from, &c.from, &trims);
        EXPECT_TRUE(equal(to, c.clippedTo)) << c.to.left << " " << to.left << " " << to.right;
        EXPECT_TRUE(equal(from, c.clippedFrom)) << c.to.left << " " << from.left << " " << from.right;
        EXPECT_TRUE(equal(trims, c.trims)) << c.to.left << " " << trims.left << " " << trims.right;
        // And whatever the rectangles, nothing outside the pictures is touched.
        for (const DWORD flags : {1, 3}) {
            const UniqueDib other = MakeDib(QVPIXEL_RGB565, 10, 10);
            EXPECT_EQ(QvDibCopy(other.get(), nullptr, &c.to, 0, picture.get(), nullptr, &c.from, 0, flags), S_OK);
        }
    }
}

TEST(DibCopy, FeathersIntoTheDestination) {
    const UniqueDib from = MakeDib(QVPIXEL_RGB24, 12, 12), to = MakeDib(QVPIXEL_RGB24, 12, 12);
    std::fill_n(PixelsOf(from), from->biSizeImage, BYTE{200});
    // The width of the feather, 4, goes into the flags from bit 16 up. Coverage rises in fifths
    // over the black destination: 200 * 1 / 5 = 40, then 80, 120 and 160, and the full 200 from
    // the fifth pixel on.
    QvDibCopy(to.get(), nullptr, nullptr, 0, from.get(), nullptr, nullptr, 0, 3 | QVDIB_FEATHERLEFT | 4 << 16);
    const BYTE* row = PixelsOf(to);
    const BYTE expected[] = {40, 80, 120, 160, 200, 200};
    for (int x = 0; x < 6; ++x) EXPECT_NEAR(row[x * 3], expected[x], 2) << x;

    // Feathered on all sides of an enlarged copy: the middle is covered, the corners are not.
    const UniqueDib large = MakeDib(QVPIXEL_RGB565, 40, 40), back = MakeDib(QVPIXEL_RGB24, 40, 40);
    QvDibCopy(large.get(), nullptr, nullptr, 0, from.get(), nullptr, nullptr, 0, 3 | QVDIB_FEATHER | 12 << 16);
    QvDibCopy(back.get(), nullptr, nullptr, 0, large.get(), nullptr, nullptr, 0, 3);
    const ConstDibRows rows = RowsOfDib(back.get(), static_cast<const void*>(nullptr), 0);
    // Byte 60 is column 20 at three bytes a pixel, so this is the middle of the picture.
    EXPECT_NEAR(rows[20][60], 200, 8);
    for (const LONG y : {0, 39})
        for (const LONG x : {0, 39}) EXPECT_LT(rows[y][x * 3], 120) << x << ", " << y;
}

TEST(DibCopy, PlacesByPartsOfAPixel) {
    constexpr LONG One = 0x4000, Half = One / 2;
    for (const QVPIXELTYPE type : {QVPIXEL_RGB24, QVPIXEL_RGBA64, QVPIXEL_GREY8, QVPIXEL_RGB32}) {
        const UniqueDib from = MakeDib(QVPIXEL_RGB24, 4, 4), to = MakeDib(type, 8, 8),
                        back = MakeDib(QVPIXEL_RGB24, 8, 8);
        std::fill_n(PixelsOf(from), from->biSizeImage, BYTE{200});
        // The place covers columns 1.5 to 5.5 and rows 1 to 5. Columns 1 and 5 are half covered
        // and get 100 of 200; row 5 is already outside and has to stay exactly 0.
        const RECT place{One + Half, One, 5 * One + Half, 5 * One};
        QvDibCopy(to.get(), nullptr, &place, 0, from.get(), nullptr, nullptr, 0, 3 | QVDIB_FIXEDPOINT);
        QvDibCopy(back.get(), nullptr, nullptr, 0, to.get(), nullptr, nullptr, 0, 3);
        const ConstDibRows rows = RowsOfDib(back.get(), static_cast<const void*>(nullptr), 0);
        const BYTE expected[] = {0, 100, 200, 200, 200, 100, 0, 0};
        for (LONG x = 0; x < 8; ++x) {
            EXPECT_NEAR(rows[2][x * 3], expected[x], 2) << type << " at " << x;
            EXPECT_EQ(rows[0][x * 3], 0);
            EXPECT_EQ(rows[5][x * 3], 0);
        }
        // Whole pixels in fixed point are whole pixels.
        const UniqueDib plain = MakeDib(type, 8, 8), fixed = MakeDib(type, 8, 8);
        const RECT pixels{1, 2, 5, 6}, samePixels{One, 2 * One, 5 * One, 6 * One};
        QvDibCopy(plain.get(), nullptr, &pixels, 0, from.get(), nullptr, nullptr, 0, 3);
        QvDibCopy(fixed.get(), nullptr, &samePixels, 0, from.get(), nullptr, nullptr, 0, 3 | QVDIB_FIXEDPOINT);
        EXPECT_EQ(BytesOf(plain), BytesOf(fixed));
    }
}

/// Whatever the types, rectangles and flags, nothing outside the pictures is touched: the address sanitizer watches.
TEST(DibCopy, StaysInsideBothPictures) {
    std::mt19937 random(7);
    // Both ends are included, so pick(0, 20) can also give a picture without any pixels.
    const auto pick = [&](LONG low, LONG high) { return low + static_cast<LONG>(random() % (high - low + 1)); };
    const auto rectangle = [&](DWORD flags) {
        const auto any = [&] { return static_cast<LONG>(random()); };
        // One rectangle in sixteen has arbitrary 32-bit edges, which may be reversed or too far
        // apart for their distance to fit a LONG.
        if (random() % 16 == 0) return RECT{any(), any(), any(), any()};
        // In fixed point the edges move in quarters of a pixel.
        const LONG unit = flags & QVDIB_FIXEDPOINT ? 0x1000 : 1;
        const LONG left = pick(-30, 40), top = pick(-30, 40), reach = random() % 8 ? 80 : 200000;
        return RECT{left * unit, top * unit, (left + pick(0, reach)) * unit, (top + pick(0, 80)) * unit};
    };
    for (int i = 0; i < 20000; ++i) {
        const QVPIXELTYPE toType = pick(QVPIXEL_FIRST, QVPIXEL_LAST), fromType = pick(QVPIXEL_FIRST, QVPIXEL_LAST);
        if (HasPalette(toType) && i % 16) continue;  // their maps take most of the time
        const UniqueDib to = MakeDib(toType, pick(0, 20), pick(0, 20), RandomPalette(toType, random));
        const UniqueDib from = MakeDib(fromType, pick(0, 20), pick(0, 20), RandomPalette(fromType, random));
        // The shifts by 12 and 24 keep the three random parts of the flags in separate bits.
        const DWORD flags = pick(0, 255) | (random() % 4 ? 0 : pick(0, 0xFFF) << 12) | (random() % 16) << 24;
        const RECT toRect = rectangle(flags), fromRect = rectangle(flags);
        // The pixels lie in heap blocks of exactly the image size, apart from the headers, so that
        // the sanitizer notices even one byte too far.
        std::vector<BYTE> toPixels(to->biSizeImage), fromPixels(from->biSizeImage);
        SCOPED_TRACE(testing::Message() << fromType << " to " << toType << ", flags " << std::hex << flags);
        ASSERT_EQ(QvDibCopy(to.get(), toPixels.data(), random() % 4 ? &toRect : nullptr, 0, from.get(),
                            fromPixels.data(), random() % 4 ? &fromRect : nullptr, 0, flags),
                  S_OK);
    }
}

TEST(DibCopy, PicturesWiderThanFixedPointStillScale) {
    // 200000 * 16384 does not fit into a signed 32-bit number, so a step calculated in a LONG
    // would overflow here.
    const UniqueDib from = MakeDib(QVPIXEL_RGB32, 200000, 1), to = MakeDib(QVPIXEL_RGB32, 100000, 1);
    // At four bytes a pixel this fills the right half, from pixel 100000 on. The edge comes to
    // pixel 50000 of the destination, and the checks stay two pixels away from it because the
    // filter blends across it.
    std::fill_n(PixelsOf(from) + 400000, 400000, BYTE{200});
    QvDibCopy(to.get(), nullptr, nullptr, 0, from.get(), nullptr, nullptr, 0, 3);
    EXPECT_EQ(PixelsOf(to)[49998 * 4], 0);
    EXPECT_GE(PixelsOf(to)[50002 * 4], 199);
    EXPECT_GE(PixelsOf(to)[99999 * 4], 199);
}

}  // namespace
