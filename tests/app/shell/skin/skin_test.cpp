#include <gtest/gtest.h>

#include <cstring>
#include <fstream>
#include <random>

#include "app/preferences.h"
#include "app/shell/skin/skin.h"
#include "platform/base/file.h"
#include "platform/base/module.h"
#include "platform/window/headless.h"
#include "platform/window/window.h"
#include "tests/app/shell/language.h"

namespace {

/// An 8-bit picture of 4 x 2 pixels: the lower row in the first colour, the upper one in the second.
std::string Picture(COLORREF lower, COLORREF upper) {
    const DWORD colours = 2, bits = 14 + 40 + 4 * colours;
    std::string file(bits + 8, '\0');
    const auto put = [&](std::size_t at, DWORD value, std::size_t size) { std::memcpy(&file[at], &value, size); };
    put(0, 'B' | 'M' << 8, 2);
    put(2, static_cast<DWORD>(file.size()), 4);
    put(10, bits, 4);
    put(14, 40, 4);
    put(18, 4, 4);
    put(22, 2, 4);
    put(26, 1, 2);
    put(28, 8, 2);
    put(46, colours, 4);
    for (const auto& [at, colour] : {std::pair(54, lower), std::pair(58, upper)})
        put(at, GetRValue(colour) << 16 | GetGValue(colour) << 8 | GetBValue(colour), 4);
    std::memset(&file[bits + 4], 1, 4);
    return file;
}

struct Skins : testing::Test {
    void SetUp() override {
        user::StartHeadless();
        program = {};
        preferences = {};
        OpenLanguage();
        target = CreateCompatibleBitmap(GetDC(nullptr), 16, 16);
        dc = CreateCompatibleDC(nullptr);
        SelectObject(dc, target);
    }
    void TearDown() override {
        DeleteDC(dc);
        DeleteObject(target);
        for (const char* name : {"/skins.ini", "/back.bmp"}) std::remove((DataFolder() + name).c_str());
        CloseLanguage();
        program = {};
    }
    static void Write(const std::string& name, const std::string& contents) {
        std::ofstream(DataFolder() + "/" + name, std::ios::binary) << contents;
    }
    void Load(const std::string& profile) {
        Write("skins.ini", "[skins]\n" + profile);
        Skin_Load(skin, preferences.skin);
    }
    COLORREF Fill() const {
        RECT all{0, 0, 16, 16};
        Skin_DrawEdge(skin, dc, &all, 0, BF_MIDDLE);
        return GetPixel(dc, 0, 0);
    }

    Skin skin;
    HBITMAP target = nullptr;
    HDC dc = nullptr;
};

}  // namespace

TEST_F(Skins, TheProgramHasItsOwnPictures) {
    Skin_Load(skin, preferences.skin);
    EXPECT_GT(ImageList_GetImageCount(skin.mainButtons.normal), 98);
    EXPECT_TRUE(skin.mainButtons.hot && skin.mainButtons.disabled);
    EXPECT_EQ(skin.explorerIcons.size.cy, 16);
    for (const TabEdges& edges : skin.tabEdges) EXPECT_GT(ImageList_GetImageCount(edges.images), 0);
    EXPECT_EQ(Fill(), GetSysColor(COLOR_BTNFACE));
}

TEST_F(Skins, AFrameIsDrawnOnceEverywhere) {
    const auto count = [&](int width, int height) {
        PatBlt(dc, 0, 0, 16, 16, BLACKNESS);
        Draw_FrameRect(dc, {2, 3, 12, 9}, width, height, DSTINVERT);
        int inverted = 0;
        for (int i = 0; i < 256; ++i) inverted += GetPixel(dc, i % 16, i / 16) != 0;
        return inverted;
    };
    EXPECT_EQ(count(2, 1), 60 - 6 * 4);
    EXPECT_EQ(count(5, 1), 60);
}

TEST_F(Skins, ABackgroundIsTiledAndTakesTheUsersColours) {
    Write("back.bmp", Picture(RGB(192, 192, 192), RGB(255, 0, 0)));
    Load("Background=back.bmp\nColorizeBackground=0\n");
    EXPECT_EQ(Fill(), RGB(255, 0, 0));
    EXPECT_EQ(GetPixel(dc, 9, 3), RGB(192, 192, 192));
    Load("Background=back.bmp\n");
    Skin_Colorize(skin);
    Fill();
    EXPECT_EQ(GetPixel(dc, 9, 3), GetSysColor(COLOR_BTNFACE)) << "from the colours of the picture each time";
}

/// People write these files by hand, and copy them from elsewhere.
TEST_F(Skins, DamagedOnesGiveWayToTheProgramsOwn) {
    const std::string whole = Picture(0, RGB(255, 255, 255));
    const std::string profile = "Background=back.bmp\nMainButtonGlyphs=back.bmp\nMainButtonGlyphSize=";
    for (const char* size : {"0", "-5", "1", "99999999999", "x"}) {
        Write("back.bmp", whole);
        Load(profile + size);
        EXPECT_NE(skin.mainButtons.normal, nullptr) << size;
        Fill();
    }
    std::mt19937 random(3);
    for (int round = 0; round < 100; ++round) {
        std::string damaged = whole;
        for (int i = 0; i < 3; ++i) damaged[2 + random() % 60] = static_cast<char>(random());
        damaged.resize(random() % 4 ? damaged.size() : random() % damaged.size());
        Write("back.bmp", damaged);
        Load(profile + "18");
        Fill();
    }
    for (const char* value : {"0999", "99", "999", "/", "C:", "..\\..\\none.bmp"}) {
        Load(std::string("Background=") + value + "\nMainButtonGlyphs=" + value);
        EXPECT_EQ(Fill(), GetSysColor(COLOR_BTNFACE)) << value;
        EXPECT_GT(ImageList_GetImageCount(skin.mainButtons.normal), 98) << value;
    }
}
