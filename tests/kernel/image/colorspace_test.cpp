/*
 * Tests the conversions between RGB and HSL and the colour checks for broadcasting. Known colours
 * are pinned to their places on the hue circle, a grid of colours is converted there and back, and
 * hues and opacities out of range are tried. For each broadcast system one pixel then goes through
 * check, correction and check again, in place.
 */
#include "kernel/image/colorspace.h"

#include <gtest/gtest.h>

#include <cmath>

namespace {

TEST(Hsl, PlacesColoursOnTheCircle) {
    const struct {
        // Channels run blue, green, red, alpha, so {0, 0, 255, 255} is red, which is expected at
        // hue 1 and not at 0.
        QVRGBA colour;
        double hue, saturation, luminance;
    } cases[] = {
        {{255, 255, 255, 255}, 0, 0, 1},     {{0, 0, 0, 255}, 0, 0, 0},           {{0, 0, 255, 255}, 1, 1, 0.5},
        {{0, 255, 0, 255}, 1 / 3.0, 1, 0.5}, {{255, 0, 0, 255}, 2 / 3.0, 1, 0.5}, {{0, 255, 255, 255}, 1 / 6.0, 1, 0.5},
    };
    for (const auto& c : cases) {
        QVHSL hsl;
        QVRGBA_To_QVHSL(&hsl, &c.colour);
        EXPECT_NEAR(hsl.hue, c.hue, 1e-12);
        EXPECT_NEAR(hsl.saturation, c.saturation, 1e-12);
        EXPECT_NEAR(hsl.luminance, c.luminance, 1e-12);
    }
}

TEST(Hsl, EveryColourComesBack) {
    // Four bits of i for each channel give 16 levels, so 4096 covers every combination; i = 0xF0
    // is pure green.
    for (int i = 0; i < 4096; ++i) {
        const QVDIBPIXEL colour{(i & 15) / 15.0f, (i >> 4 & 15) / 15.0f, (i >> 8) / 15.0f, 0.5f};
        QVHSL hsl;
        QVDIBPIXEL back;
        QVDIBPIXEL_To_QVHSL(&hsl, &colour);
        QVHSL_To_QVDIBPIXEL(&back, &hsl);
        ASSERT_NEAR(back.blue, colour.blue, 1e-6) << i;
        ASSERT_NEAR(back.green, colour.green, 1e-6) << i;
        ASSERT_NEAR(back.red, colour.red, 1e-6) << i;
        ASSERT_EQ(back.alpha, colour.alpha);
    }
}

TEST(Hsl, AHueBeyondTheCircleLeavesTheColour) {
    QVRGBA out{1, 2, 3, 4};
    // Opacity is clamped to 0 to 1 even where hue 1.5 keeps the old colour; hues 0 and 1 both give
    // red.
    const QVHSL beyond{1.5, 1, 0.5, 1.5}, start{0, 1, 0.5, -0.1}, end{1, 1, 0.5, 1};
    QVHSL_To_QVRGBA(&out, &beyond);
    EXPECT_EQ(out, (QVRGBA{1, 2, 3, 255}));
    QVHSL_To_QVRGBA(&out, &start);
    EXPECT_EQ(out, (QVRGBA{0, 0, 255, 0}));
    QVHSL_To_QVRGBA(&out, &end);
    EXPECT_EQ(out, (QVRGBA{0, 0, 255, 255}));
}

TEST(HotCheck, FindsAndCoolsWhatBroadcastersRefuse) {
    const struct {
        BOOL (*check)(const QVDIBPIXEL*);
        BOOL (*cool)(QVDIBPIXEL*);
    } systems[] = {{HotCheckNTSCYIQ, HotCheckNTSCYIQReturn},
                   {HotCheckNTSCYUV, HotCheckNTSCYUVReturn},
                   {HotCheckPALYUV, HotCheckPALYUVReturn}};
    for (const auto& [check, cool] : systems) {
        for (const float grey : {0.0f, 0.5f}) {
            QVDIBPIXEL safe{grey, grey, grey, 1};
            EXPECT_FALSE(check(&safe));
            EXPECT_FALSE(cool(&safe));
            EXPECT_EQ(safe.green, grey);
        }
        QVDIBPIXEL yellow{0, 1, 1, 0.25f};
        EXPECT_TRUE(check(&yellow));
        EXPECT_TRUE(cool(&yellow));
        EXPECT_FALSE(check(&yellow));
        // Blue rises from 0 while red stays high, so the colour turns paler and not merely darker.
        EXPECT_GT(yellow.blue, 0.05f);
        EXPECT_GT(yellow.red, 0.7f);
        EXPECT_EQ(yellow.alpha, 0.25f);
    }
}

}  // namespace
