#include <algorithm>
#include <cstring>

#include "tests/platform/screen/canvas.h"

namespace {

HFONT FontNamed(const char* face, int height, int weight = FW_NORMAL, int orientation = 0) {
    return CreateFont(height, 0, 0, orientation, weight, 0, 0, 0, 0, 0, 0, 0, 0, face);
}

TEST(Text, WidthIsThatOfItsParts) {
    Canvas canvas(1, 1);
    for (const char* face : {"Helv", "Courier New"}) {
        for (const int height : {-9, -11, -16, -24}) {
            const HFONT font = FontNamed(face, height);
            const HGDIOBJ old = SelectObject(canvas.dc, font);
            const char* whole = "AVATAR Tolle Wörter 100 %";
            int sum = 0;
            for (const char* part : {"A", "VAT", "AR T", "olle W", "ö", "rter 1", "00 %"})
                sum += WidthOf(canvas.dc, part);
            EXPECT_EQ(WidthOf(canvas.dc, whole), sum) << face << height;
            SelectObject(canvas.dc, old);
            DeleteObject(font);
        }
    }
}

TEST(Text, LayoutIsTheSameAtEveryScale) {
    Canvas one(1, 1, 1), two(1, 1, 2);
    for (const char* text : {"The quick brown fox", "日本語のファイル", "ملف الصوت"})
        EXPECT_EQ(WidthOf(one.dc, text), WidthOf(two.dc, text)) << text;
}

TEST(Text, LettersLookTheSameHoweverTheyAreWritten) {
    constexpr struct {
        const char *written, *usual;
    } Cases[] = {
        {"Gr\xFC\xDF\x65", "Grüße"},    // from before UTF-8
        {"Gru\u0308\u00DFe", "Grüße"},  // from a Mac
        {"\u30AB\u3099\u1100\u1161\u11A8", "\u30AC\uAC01"},
    };
    for (const auto& [written, usual] : Cases) {
        Canvas one(60, 20), other(60, 20);
        TextOut(one.dc, 2, 2, written, static_cast<int>(std::strlen(written)));
        TextOut(other.dc, 2, 2, usual, static_cast<int>(std::strlen(usual)));
        EXPECT_EQ(WidthOf(one.dc, written), WidthOf(other.dc, usual));
        for (int y = 0; y < 20; ++y)
            for (int x = 0; x < 60; ++x) ASSERT_EQ(one.At(x, y), other.At(x, y)) << usual << x << ", " << y;
    }
}

TEST(Text, LettersLieInTheirLineOnLargeScreens) {
    Canvas canvas(60, 20, 2);
    TextOut(canvas.dc, 2, 0, "gjpqy", 5);
    TEXTMETRIC metrics;
    GetTextMetrics(canvas.dc, &metrics);
    const std::uint32_t* const below = canvas.surface->Row(metrics.tmHeight * 2);
    EXPECT_TRUE(std::all_of(below, below + canvas.surface->Stride(), [](auto pixel) { return pixel == 0xFFFFFF; }));
}

TEST(Text, InterfaceFontFitsTheLayoutsOfTheProgram) {
    Canvas canvas(1, 1);
    TEXTMETRIC metrics;
    GetTextMetrics(canvas.dc, &metrics);
    EXPECT_EQ(metrics.tmHeight, 13);
    EXPECT_EQ(metrics.tmAscent, 11);
}

TEST(Text, EmptyRectangleDrawsNothing) {
    Canvas canvas(60, 20);
    SetBkColor(canvas.dc, RGB(255, 0, 0));
    const RECT empty{5, 5, 5, 15};
    for (const UINT options : {ETO_OPAQUE, ETO_CLIPPED, ETO_OPAQUE | ETO_CLIPPED})
        EXPECT_TRUE(ExtTextOut(canvas.dc, 2, 2, options, &empty, "Text", 4, nullptr));
    EXPECT_EQ(canvas.CountOf(0xFFFFFF), 60 * 20);
}

TEST(Text, OpaqueFillsAndClippedStaysInside) {
    Canvas canvas(60, 20);
    SetBkColor(canvas.dc, RGB(255, 255, 0));
    const RECT cell{10, 4, 20, 14};
    ExtTextOut(canvas.dc, 2, 2, ETO_OPAQUE | ETO_CLIPPED, &cell, "MMMMMM", 6, nullptr);
    int outside = 0, inked = 0;
    for (int y = 0; y < 20; ++y) {
        for (int x = 0; x < 60; ++x) {
            const bool isInside = PtInRect(&cell, {x, y});
            outside += !isInside && canvas.At(x, y) != 0xFFFFFF;
            inked += isInside && canvas.At(x, y) != 0xFFFF00;
        }
    }
    EXPECT_EQ(outside, 0);
    EXPECT_GT(inked, 10);
}

TEST(Text, AlignmentSaysWhichPointIsMeant) {
    Canvas canvas(100, 60);
    SetBkMode(canvas.dc, TRANSPARENT);
    const int width = WidthOf(canvas.dc, "HHHH");
    const struct {
        UINT align;
        int left, baseline;
    } cases[] = {{TA_LEFT | TA_TOP, 50, 41},
                 {TA_RIGHT | TA_TOP, 50 - width, 41},
                 {TA_CENTER | TA_TOP, 50 - width / 2, 41},
                 {TA_LEFT | TA_BOTTOM, 50, 28},
                 {TA_LEFT | TA_BASELINE, 50, 30}};
    for (const auto& test : cases) {
        canvas.Clear();
        SetTextAlign(canvas.dc, test.align);
        TextOut(canvas.dc, 50, 30, "HHHH", 4);
        const RECT box = canvas.InkBox();
        EXPECT_NEAR(box.left, test.left, 1) << test.align;
        EXPECT_EQ(box.bottom, test.baseline) << test.align;
    }
}

TEST(Text, UpwardTextIsTheSamePictureTurned) {
    const HFONT flat = FontNamed("Helv", -11), upwards = FontNamed("Helv", -11, FW_NORMAL, 900);
    Canvas across(60, 20), up(20, 60);
    SetBkMode(across.dc, TRANSPARENT);
    SetBkMode(up.dc, TRANSPARENT);
    SelectObject(across.dc, flat);
    SelectObject(up.dc, upwards);
    TextOut(across.dc, 3, 2, "Fader", 5);
    TextOut(up.dc, 2, 57, "Fader", 5);
    for (int y = 0; y < 20; ++y)
        for (int x = 0; x < 60; ++x) ASSERT_EQ(across.At(x, y), up.At(y, 59 - x)) << x << "," << y;
    DeleteObject(flat);
    DeleteObject(upwards);
}

TEST(Text, OneBitPicturesGetNoGreys) {
    Canvas canvas(60, 20);
    const HDC memory = CreateCompatibleDC(canvas.dc);
    const HBITMAP bitmap = CreateBitmap(60, 20, 1, 1, nullptr);
    const HGDIOBJ old = SelectObject(memory, bitmap);
    PatBlt(memory, 0, 0, 60, 20, WHITENESS);
    TextOut(memory, 2, 2, "Text", 4);
    BitBlt(canvas.dc, 0, 0, 60, 20, memory, 0, 0, SRCCOPY);
    EXPECT_GT(canvas.CountOf(0), 10);
    EXPECT_EQ(canvas.CountOf(0) + canvas.CountOf(0xFFFFFF), 60 * 20);
    SelectObject(memory, old);
    DeleteObject(bitmap);
    DeleteDC(memory);
}

TEST(Text, FacesOfOldNamesAreThere) {
    Canvas canvas(1, 1);
    for (const char* name : {"Helv", "Tahoma", "Courier New", "Inter", "JetBrains Mono"}) {
        const HFONT font = FontNamed(name, -11);
        const HGDIOBJ old = SelectObject(canvas.dc, font);
        char face[LF_FACESIZE];
        GetTextFace(canvas.dc, sizeof(face), face);
        EXPECT_STREQ(face, name);
        SelectObject(canvas.dc, old);
        DeleteObject(font);
    }
    const HFONT font = FontNamed("No Such Face", -11);
    const HGDIOBJ old = SelectObject(canvas.dc, font);
    char face[LF_FACESIZE];
    GetTextFace(canvas.dc, sizeof(face), face);
    EXPECT_STRNE(face, "No Such Face");
    SelectObject(canvas.dc, old);
    DeleteObject(font);
}

TEST(Text, FittingCutsBetweenCharacters) {
    Canvas canvas(1, 1);
    const char* text = "aäb";
    const int bytes = 4;
    int fits = 0, positions[bytes];
    SIZE size;
    const int upToUmlaut = WidthOf(canvas.dc, "aä");
    ASSERT_TRUE(GetTextExtentExPoint(canvas.dc, text, bytes, upToUmlaut, &fits, positions, &size));
    EXPECT_EQ(fits, 3);
    EXPECT_EQ(positions[0], WidthOf(canvas.dc, "a"));
    EXPECT_EQ(positions[1], upToUmlaut);
    EXPECT_EQ(positions[2], upToUmlaut);
    EXPECT_EQ(positions[3], size.cx);
    GetTextExtentExPoint(canvas.dc, text, bytes, upToUmlaut - 1, &fits, nullptr, &size);
    EXPECT_EQ(fits, 1);
    const std::string flagAndFamily = "🇯🇵👨‍👩‍👧";
    const int upToFlag = WidthOf(canvas.dc, "🇯🇵"), length = static_cast<int>(flagAndFamily.size());
    GetTextExtentExPoint(canvas.dc, flagAndFamily.c_str(), length, upToFlag + 1, &fits, nullptr, &size);
    EXPECT_EQ(fits, 8);
}

TEST(Text, ShowsTheStartOfALongNameInAnyScript) {
    Canvas canvas;
    for (const char* name : {"งานแต่งงานของพี่สาว", "शादी की सालगिरह", "حفل زفاف أحمد", "חתונה של יוסי ודנה"}) {
        const int bytes = static_cast<int>(std::strlen(name));
        SIZE size;
        int fits = 0;
        GetTextExtentExPoint(canvas.dc, name, bytes, 0, &fits, nullptr, &size);
        EXPECT_EQ(fits, 0) << name;
        const LONG room = size.cx / 2;
        GetTextExtentExPoint(canvas.dc, name, bytes, room, &fits, nullptr, &size);
        EXPECT_GT(fits, bytes / 4) << name;
        GetTextExtentPoint32(canvas.dc, name, fits, &size);
        EXPECT_LE(size.cx, room) << name;
    }
}

TEST(Text, WordsFromRightToLeftHaveTheirNumbersAndSignsWithThem) {
    Canvas canvas;
    const struct {
        std::string before, reversed, rest;
    } names[] = {{"", "חתונה 2004", ".mpg"},   {"", "حفلة 2006 رقم 3", ".mp4"}, {"", "عرس (1)", ".mpg"},
                 {"(", "סופי", ") חתונה"},     {"", "הנחה 50%", ".mpg"},        {"", "أين أنت؟", ".mpg"},
                 {"", "شكراً", ".mpg"},         {"", "خانه\u200Cها", ".mpg"},    {"", "סרט", " 1080p.mp4"},
                 {"\u202E", "סרט", "gpm.mp4"}, {"/", "סרטים", "/2004/a.mpg"},   {"Lost '/", "סרטים", "/חתונה"},
                 {"", "חתונה 12/5/2004", ""}};
    for (const auto& [before, reversed, rest] : names) {
        const std::string name = before + reversed + rest;
        std::vector<int> ends(name.size());
        SIZE size;
        GetTextExtentExPoint(canvas.dc, name.data(), static_cast<int>(name.size()), 0, nullptr, ends.data(), &size);
        // What is set together ends together.
        EXPECT_EQ(std::ranges::count(ends, ends[before.size()]), std::ssize(reversed)) << name;
    }
}

TEST(Text, PictureOfSizesAndScripts) {
    for (const int scale : {1, 2}) {
        Canvas canvas(420, 330, scale);
        SetBkMode(canvas.dc, TRANSPARENT);
        SetTextColor(canvas.dc, GetSysColor(COLOR_WINDOWTEXT));
        int y = 8;
        const struct {
            const char* face;
            int height, weight;
            const char* text;
        } lines[] = {
            {"Helv", -11, FW_NORMAL, "Quorvane Normalize  Automatically detect and correct  45% Converted"},
            {"Helv", -11, FW_BOLD, "Output File Settings, Resample to 44,100 Hz with anti-alias"},
            {"Small Fonts", -9, FW_NORMAL, "Small: The folder 'C:\\home\\kim\\Videos\\Out\\' does not exist."},
            {"Courier New", -12, FW_NORMAL, "Fixed: 00:02:14  21.40MB  310.02MB"},
            {"Courier New", -11, FW_NORMAL, "Fixed: 00:02:14  21.40MB  310.02MB"},
            {"Arial", -16, FW_BOLD, "Audio Processing"},
            {"Arial", -16, FW_NORMAL, "Audio Processing ÄÖÜ éèê ßçñ"},
            {"Helv", -11, FW_NORMAL, "Привет  Ελληνικά  Łódź  日本語の名前  العربية والملف  שלום עולם  →"},
            {"Tahoma", -24, FW_NORMAL, "Tarvex 5.0"},
        };
        for (const auto& line : lines) {
            const HFONT font = FontNamed(line.face, line.height, line.weight);
            const HGDIOBJ old = SelectObject(canvas.dc, font);
            TextOut(canvas.dc, 8, y, line.text, static_cast<int>(std::strlen(line.text)));
            y -= line.height - 12;
            SelectObject(canvas.dc, old);
            DeleteObject(font);
        }
        canvas.Save("text at scale " + std::to_string(scale));
    }
}

}  // namespace
