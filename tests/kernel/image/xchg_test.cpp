#include <gtest/gtest.h>

#include <cmath>
#include <cstring>
#include <vector>

#include "kernel/image/xchg_select.h"

namespace {

template <class T>
std::vector<BYTE> Bytes(std::initializer_list<T> values) {
    std::vector<BYTE> bytes(values.size() * sizeof(T));
    std::memcpy(bytes.data(), values.begin(), bytes.size());
    return bytes;
}

QVXCHGFUNCS Select(QVPIXELTYPE to, QVPIXELTYPE from, DWORD flags, const QVXCHGPARAMS* parameters = nullptr) {
    QVXCHGFUNCS exchange;
    EXPECT_EQ(QvXCHGGetFunctionPointers(to, from, flags, &exchange, parameters), S_OK);
    return exchange;
}

TEST(Exchange, SelectsByTypesAndQuality) {
    const struct {
        QVPIXELTYPE from, to;
        DWORD flags, effective;
    } cases[] = {
        {27, 28, 1, 0x180},   {27, 28, 2, 0x1C0},
        {27, 28, 3, 0x1E0},   {27, 28, 4, 0x1F0},
        {27, 26, 0, 0x10},    {27, 26, 3, 0x1F0},
        {20, 28, 1, 0x190},   {24, 29, 0x23, 0x1E0},
        {27, 28, 0x25, 0x25}, {27, 28, 0x0F050003, 0x070501E0},
    };
    for (const auto& c : cases) EXPECT_EQ(Select(c.to, c.from, c.flags).flags, c.effective) << c.flags;
    EXPECT_EQ(Select(28, 27, 0x00AB0003).flagByte, 0xABu);

    QVXCHGFUNCS exchange;
    for (const auto& [to, from] : {std::pair{28, 15}, {28, 33}, {0, 28}}) {
        EXPECT_EQ(QvXCHGGetFunctionPointers(to, from, 3, &exchange, nullptr), E_INVALIDARG);
        EXPECT_EQ(exchange.readOne, nullptr);
    }
    for (const LONG operation : {-1, 20}) {
        const QVXCHGPARAMS parameters{.operation = operation};
        EXPECT_EQ(QvXCHGGetFunctionPointers(28, 28, 3, &exchange, &parameters), E_INVALIDARG);
    }
}

/// What is stored, how it reads quickly and exactly, and what is stored when that is written back.
TEST(Exchange, EveryTypeReadsAndWritesItsPixels) {
    constexpr float Step = 1.0f / 65535;
    constexpr WORD Full = 65535;
    const struct {
        QVPIXELTYPE type;
        LONG bit;
        std::vector<BYTE> stored;
        QVRGBA16 quick, exact;
        std::vector<BYTE> written;
    } cases[] = {
        {16, 0, {0x80}, {Full, Full, Full, Full}, {Full, Full, Full, Full}, {0x80}},
        {17, 7, {0xFE}, {0, 0, 0, Full}, {0, 0, 0, Full}, {0xFE}},
        {18, 2, {0x20}, {43690, 43690, 43690, Full}, {43690, 43690, 43690, Full}, {0x20}},
        {19, 4, {0xF3}, {13107, 13107, 13107, Full}, {13107, 13107, 13107, Full}, {0xF3}},
        {20, 0, {255}, {65280, 65280, 65280, Full}, {Full, Full, Full, Full}, {255}},
        {21, 0, Bytes<WORD>({12345}), {12345, 12345, 12345, Full}, {12345, 12345, 12345, Full}, Bytes<WORD>({12345})},
        {22,
         0,
         Bytes<float>({0.5f}),
         {32767, 32767, 32767, Full},
         {32767, 32767, 32767, Full},
         Bytes<float>({32767 * Step})},
        {25, 0, Bytes<WORD>({0x7FFF}), {63488, 63488, 63488, Full}, {63488, 63488, 63488, Full}, Bytes<WORD>({0x7FFF})},
        {25, 0, Bytes<WORD>({0x8000}), {0, 0, 0, Full}, {0, 0, 0, Full}, Bytes<WORD>({0})},
        {26, 0, Bytes<WORD>({0x0841}), {2048, 2048, 2048, Full}, {2048, 2048, 2048, Full}, Bytes<WORD>({0x0841})},
        {27, 0, {10, 20, 30}, {2560, 5120, 7680, Full}, {2570, 5140, 7710, Full}, {10, 20, 30}},
        {28, 0, {10, 20, 30, 40}, {2560, 5120, 7680, 10240}, {2570, 5140, 7710, 10280}, {10, 20, 30, 40}},
        {30, 0, Bytes<DWORD>({0xC00003FF}), {65472, 0, 0, Full}, {65472, 0, 0, Full}, Bytes<DWORD>({0xC00003FF})},
        {31, 0, Bytes<WORD>({1, 2, 3, 4}), {1, 2, 3, 4}, {1, 2, 3, 4}, Bytes<WORD>({1, 2, 3, 4})},
        {32,
         0,
         Bytes<float>({1.5f, -0.25f, NAN, 0.5f}),
         {Full, 0, 0, 32767},
         {Full, 0, 0, 32767},
         Bytes<float>({Full * Step, 0, 0, 32767 * Step})},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.type);
        QVXCHGFUNCS quick = Select(c.type, c.type, QVDIB_WIDE), exact = Select(c.type, c.type, 4);
        quick.source = exact.source = c.stored.data();
        quick.sourceBit = exact.sourceBit = c.bit;
        quick.readOne(&quick);
        exact.readOne(&exact);
        EXPECT_EQ(quick.pixels[0].wide, c.quick);
        EXPECT_EQ(exact.pixels[0].wide, c.exact);
        EXPECT_EQ((quick.source - c.stored.data()) * 8 + quick.sourceBit, c.bit + BitsPerPixel(c.type));

        std::vector<BYTE> written = c.stored;  // the other pixels of a byte stay
        quick.destination = written.data();
        quick.destinationBit = c.bit;
        quick.writeOne(&quick);
        EXPECT_EQ(written, c.written);
    }
}

TEST(Exchange, PalettesReadTheirColoursAndWriteThroughTheMap) {
    RGBQUAD palette[256] = {};
    palette[5] = {10, 20, 30, 99};
    std::vector<BYTE> map(32768);
    map[(30 >> 3) << 10 | (20 >> 3) << 5 | 10 >> 3] = 7;
    for (const DWORD flags : {DWORD{0}, QVDIB_WIDE}) {
        const BYTE stored[] = {5};
        BYTE written[] = {0xFF};
        QVXCHGFUNCS exchange = Select(24, 24, flags);
        exchange.source = stored;
        exchange.destination = written;
        exchange.sourcePalette = palette;
        exchange.inverseMap = map.data();
        exchange.readOne(&exchange);
        if (flags)
            EXPECT_EQ(exchange.pixels[0].wide, (QVRGBA16{2560, 5120, 7680, 65535}));
        else
            EXPECT_EQ(exchange.pixels[0].narrow, (QVRGBA{10, 20, 30, 255}));
        exchange.writeOne(&exchange);
        EXPECT_EQ(written[0], 7);
    }
}

TEST(Exchange, ALonePixelTurnsWhiteOneStepEarlier) {
    QVXCHGFUNCS exchange = Select(17, 31, 0);
    BYTE byte = 0;
    for (QVXCHGPIXEL& pixel : exchange.pixels) pixel.wide = {32767, 32768, 32768, 0};
    exchange.destination = &byte;
    exchange.writeOne(&exchange);
    exchange.writeFour(&exchange);
    EXPECT_EQ(byte, 0x80);
}

TEST(Exchange, NeighboursCrossBytesAndRows) {
    const BYTE rows[] = {0x01, 0x80, 0x00, 0x00};  // two rows of 16 pixels
    QVXCHGFUNCS exchange = Select(17, 17, 3);
    exchange.source = rows;
    exchange.sourceBit = 7;
    exchange.rowOffset = 2;
    exchange.fractionX = 8192;
    exchange.fractionY = 8192;
    exchange.readInterpolated(&exchange);
    EXPECT_EQ(exchange.pixels[0].wide.red, 32767);
    exchange.readVertical(&exchange);
    EXPECT_EQ(exchange.pixels[0].wide.red, 32767);
    exchange.readBlock(&exchange);
    EXPECT_EQ(exchange.pixels[1].wide.red, 65535);
    EXPECT_EQ(exchange.pixels[3].wide.red, 0);
}

TEST(Exchange, AveragesAreas) {
    BYTE pixels[4 * 4 * 3];
    for (int i = 0; i < 16; ++i) pixels[i * 3] = static_cast<BYTE>(i), pixels[i * 3 + 1] = 100, pixels[i * 3 + 2] = 200;
    QVXCHGFUNCS exchange = Select(28, 27, 3);
    exchange.source = pixels;
    exchange.rowOffset = 4;
    exchange.fractionX = exchange.fractionY = 0x4000;
    exchange.areaWidth = exchange.areaHeight = 0x8000;
    exchange.readShrinking(&exchange);
    EXPECT_EQ(exchange.pixels[0].narrow, (QVRGBA{7, 100, 200, 255}));
    exchange.fractionX = 0x2000;  // half a pixel on either side: no whole one inside
    exchange.areaWidth = 0x4000;
    exchange.readShrinking(&exchange);
    EXPECT_EQ(exchange.pixels[0].narrow, (QVRGBA{0, 0, 0, 255}));
}

// ---- Blending

QVRGBA16 Blend(LONG operation, QVRGBA16 a, QVRGBA16 b, QVXCHGPARAMS parameters = {}) {
    parameters.operation = operation;
    QVXCHGFUNCS first = Select(31, 31, 0, &parameters), second = first;
    first.pixels[0].wide = a;
    first.pixels[1].wide = b;
    first.blendOne(&first);
    const QVRGBA16 result = first.pixels[0].wide;
    if (operation == 15 || operation == 17) return result;  // no form for four

    for (int i = 0; i < 4; ++i) first.pixels[i].wide = a, second.pixels[i].wide = b;
    first.parameters = {};
    first.blendFour(&first, &second);
    for (const QVXCHGPIXEL& pixel : first.pixels) EXPECT_EQ(pixel.wide, result) << operation;
    return result;
}

TEST(Blend, OperationsOn16Bits) {
    constexpr WORD Full = 65535;
    const QVRGBA16 grey{1000, 1000, 1000, 1000}, black{}, white{Full, Full, Full, Full};
    const struct {
        LONG operation;
        QVRGBA16 a, b, result;
        QVXCHGPARAMS parameters = {};
    } cases[] = {
        {0, grey, white, white},
        {1, {0, 100, Full, 7}, {Full, 200, 0, 32768}, {32767, 150, 32767, 16387}},
        {2, {1000, 2000, 3000, 4000}, {10, 20, 30, 32768}, {510, 1020, 1530, 34768}},
        {2, white, {Full, 0, 0, 0}, {Full, Full, Full, Full}},
        {3, grey, white, grey},
        {3, black, white, {65534, 65534, 65534, 65534}, {.factor = Full}},
        {3, {0, 0, 1, 0}, black, black, {.factor = 32768}},
        {4, grey, {5, 5, 5, 5}, {5, 5, 5, 5}, {.key = {5, 5, 5, 0}, .threshold = -1}},
        {4, grey, {5, 5, 5, 5}, grey, {.key = {5, 5, 5, 0}, .threshold = 0}},
        {5, black, grey, {500, 500, 500, 500}, {.threshold = 2999, .factor = 32768}},
        {6, white, white, white, {.threshold = 200000, .secondFactor = Full}},
        {6,
         {40000, 40000, 40000, 9},
         {32767, 0, 0, 0},
         {20000, 20000, 20000, 9},
         {.threshold = 200000, .secondFactor = Full}},
        {7, {Full, 0, 0, 9}, {99, 0, 0, 0}, {65534, 0, 0, 9}, {.threshold = -1, .secondFactor = Full}},
        {8, {1, 500, 3, 4}, {4, 300, 2, 1}, {3, 200, 1, 3}},
        {11, grey, {0, 0, 0, 77}, {500, 0, 0, 1000}, {.key = {1000, 0, 0, 0}, .factor = 32768}},
        {12, black, white, black, {.factor = 32768}},
        {13, black, {300, 600, 900, 100}, {300, 300, 300, 50}, {.factor = 32768}},
        {14, {40000, 30000, 0, 9}, {100, 100, 100, 0}, {7332, 0, 0, 9}, {.key = {32768, 32768, 32768, 0}}},
        {15, {100, 100, 100, 9}, white, {0, 0, 0, 9}, {.key = {100, 100, 100, 0}}},
        {15, white, black, {Full, Full, Full, Full}},
        {16, grey, white, grey},
        {17, {30, 30, 30, 9}, white, {32767, 32767, 32767, 9}, {.threshold = 40, .secondFactor = 10}},
        {17, {10, 10, 10, 9}, white, {Full, Full, Full, 9}, {.threshold = 0, .secondFactor = 10}},
        {17, {10, 10, 9, 9}, white, {0, 0, 0, 9}, {.threshold = 0, .secondFactor = 10}},
        {18, grey, white, grey},
        {19, {60000, 0, 0, 0}, {20000, 20000, 0, 0}, {Full, 10000, 0, 0}, {.factor = 32768}},
    };
    for (const auto& c : cases) EXPECT_EQ(Blend(c.operation, c.a, c.b, c.parameters), c.result) << c.operation;
}

TEST(Blend, TheMixOf8BitsDependsOnTheFlags) {
    const QVRGBA nibbles{15 * 7, 15 * 8, 0, 0};
    const struct {
        DWORD flags;
        QVRGBA one, four;
    } cases[] = {
        {0, nibbles, nibbles},
        {QVDIB_FINEBLEND, {128, 127, 1, 0}, {128, 127, 1, 0}},
        {QVDIB_FLOORBLEND, {127, 127, 0, 0}, nibbles},
        {QVDIB_FLOORBLEND | QVDIB_FINEBLEND, {127, 127, 0, 0}, {127, 127, 0, 0}},
    };
    for (const auto& c : cases) {
        const QVXCHGPARAMS parameters{.operation = 3, .factor8 = 128};
        QVXCHGFUNCS first = Select(28, 28, c.flags, &parameters), second = first;
        const QVRGBA a{255, 0, 1, 0}, b{0, 255, 0, 0};
        first.pixels[0].narrow = a;
        first.pixels[1].narrow = b;
        first.blendOne(&first);
        EXPECT_EQ(first.pixels[0].narrow, c.one) << c.flags;
        for (int i = 0; i < 4; ++i) first.pixels[i].narrow = a, second.pixels[i].narrow = b;
        first.blendFour(&first, &second);
        EXPECT_EQ(first.pixels[3].narrow, c.four) << c.flags;
    }
}

TEST(Blend, KeyMaskAndKeySample) {
    const QVXCHGPARAMS parameters{.operation = 4, .key8 = {9, 9, 9, 0}, .threshold8 = 0};
    QVXCHGFUNCS exchange = Select(28, 28, 0, &parameters);
    exchange.pixels[1].narrow = {1, 2, 3, 4};
    exchange.keyMask(&exchange);
    EXPECT_EQ(exchange.pixels[0].narrow, (QVRGBA{255, 255, 0, 0}));
    exchange.pixels[1].narrow = {9, 9, 9, 4};
    exchange.keyMask(&exchange);
    EXPECT_EQ(exchange.pixels[0].narrow, (QVRGBA{}));

    const QVRGBA block[] = {{0, 0, 0, 0}, {100, 100, 100, 100}, {9, 9, 9, 50}, {200, 200, 200, 200}};
    for (int i = 0; i < 4; ++i) exchange.pixels[i].narrow = block[i];
    exchange.fractionX = 8192;
    exchange.keySample(&exchange);
    EXPECT_EQ(exchange.pixels[0].narrow, block[2]);
    exchange.pixels[0].narrow = exchange.pixels[2].narrow = {};
    exchange.keySample(&exchange);
    EXPECT_EQ(exchange.pixels[0].narrow, (QVRGBA{50, 50, 50, 50}));
}

TEST(Blend, MattesGoThroughTheTable) {
    const QVXCHGPARAMS parameters{.operation = 15};
    QVXCHGFUNCS exchange = Select(28, 28, 0, &parameters);
    BYTE table[256] = {};
    table[100] = 42;
    exchange.table8 = table;
    exchange.pixels[0].narrow = {100, 100, 100, 7};
    exchange.blendOne(&exchange);
    EXPECT_EQ(exchange.pixels[0].narrow, (QVRGBA{42, 42, 42, 7}));
}

}  // namespace
