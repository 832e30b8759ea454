#include "platform/screen/control_faces.h"

#include <cstring>

#include "tests/platform/screen/canvas.h"

namespace {

TEST(Edges, ColoursAndAdjustedRectangle) {
    const std::vector<std::pair<char, std::uint32_t>> names = {{'h', 0xFFFFFF}, {'s', 0xC3C9D1}, {'d', 0x8B939E},
                                                               {'l', 0xF7F8FA}, {'f', 0xEEF0F3}, {' ', 0x112233}};
    const struct {
        UINT edge, flags;
        Rows picture;
        RECT inside;
    } cases[] = {
        {BDR_RAISEDINNER, BF_RECT, {"hhhhs", "h   s", "h   s", "sssss"}, {1, 1, 4, 3}},
        {BDR_SUNKENOUTER, BF_RECT, {"ssssh", "s   h", "s   h", "hhhhh"}, {1, 1, 4, 3}},
        {BDR_SUNKENINNER, BF_RECT, {"ddddl", "d   l", "d   l", "lllll"}, {1, 1, 4, 3}},
        {EDGE_RAISED, BF_RECT | BF_MIDDLE, {"lllld", "lhhsd", "lsssd", "ddddd"}, {2, 2, 3, 2}},
        {EDGE_ETCHED, BF_TOP, {"sssss", "hhhhh", "     ", "     "}, {0, 2, 5, 4}},
        {0, BF_RECT | BF_MIDDLE, {"fffff", "fffff", "fffff", "fffff"}, {0, 0, 5, 4}},
    };
    for (const auto& test : cases) {
        Canvas canvas(5, 4);
        canvas.Clear(RGB(0x11, 0x22, 0x33));
        RECT r{0, 0, 5, 4};
        DrawEdge(canvas.dc, &r, test.edge, test.flags);
        EXPECT_EQ(canvas.Rows(names), test.picture) << test.edge;
        EXPECT_EQ(r.right, 5);
        DrawEdge(canvas.dc, &r, test.edge, test.flags | BF_ADJUST);
        EXPECT_TRUE(EqualRect(&r, &test.inside)) << test.edge;
    }
}

TEST(ControlFaces, StayInsideTheClipAndLeaveCleanPixels) {
    Canvas canvas(40, 30);
    const HRGN clip = CreateRectRgn(10, 10, 20, 20);
    SelectClipRgn(canvas.dc, clip);
    SetViewportOrgEx(canvas.dc, 3, 3, nullptr);
    PaintButton(canvas.dc, {0, 0, 30, 23}, {.isHot = true});
    for (int y = 0; y < 30; ++y)
        for (int x = 0; x < 40; ++x) {
            const bool isInside = x >= 10 && x < 20 && y >= 10 && y < 20;
            ASSERT_EQ(canvas.At(x, y) == 0xFFFFFF, !isInside) << x << "," << y;
            ASSERT_EQ(canvas.At(x, y) >> 24, 0u);
        }
    DeleteObject(clip);
}

void Label(HDC dc, int x, int y, const char* text, COLORREF colour = GetSysColor(COLOR_BTNTEXT)) {
    SetTextColor(dc, colour);
    SetBkMode(dc, TRANSPARENT);
    TextOut(dc, x, y, text, static_cast<int>(std::strlen(text)));
}

TEST(ControlFaces, Pictures) {
    for (const int scale : {1, 2}) {
        Canvas canvas(420, 260, scale);
        canvas.Clear(GetSysColor(COLOR_BTNFACE));
        const HDC dc = canvas.dc;

        const struct {
            const char* text;
            ControlState state;
        } buttons[] = {{"Browse...", {}},
                       {"Browse...", {.isHot = true}},
                       {"Browse...", {.isPressed = true}},
                       {"OK", {.isDefault = true}},
                       {"OK", {.isDefault = true, .hasFocus = true}},
                       {"Cancel", {.hasFocus = true}},
                       {"Apply", {.isDisabled = true}}};
        int x = 10, y = 10;
        for (const auto& button : buttons) {
            RECT r{x, y, x + 75, y + 23};
            PaintButton(dc, r, button.state);
            SetBkMode(dc, TRANSPARENT);
            SetTextColor(dc, GetSysColor(button.state.isDisabled ? COLOR_GRAYTEXT : COLOR_BTNTEXT));
            DrawText(dc, button.text, -1, &r, DT_CENTER | DT_VCENTER | DT_SINGLELINE);
            x += 81;
            if (x > 340) x = 10, y += 29;
        }

        y = 76;
        x = 10;
        for (const ControlState& state : {ControlState{},
                                          {.isHot = true},
                                          {.isChecked = true},
                                          {.isDisabled = true},
                                          {.isDisabled = true, .isChecked = true},
                                          {.hasFocus = true}}) {
            PaintCheckBox(dc, {x, y, x + 13, y + 13}, state);
            PaintRadioButton(dc, {x, y + 20, x + 13, y + 33}, state);
            Label(dc, x + 19, y, "Loop", GetSysColor(state.isDisabled ? COLOR_GRAYTEXT : COLOR_BTNTEXT));
            Label(dc, x + 19, y + 20, "Same", GetSysColor(state.isDisabled ? COLOR_GRAYTEXT : COLOR_BTNTEXT));
            x += 62;
        }

        y = 120;
        PaintField(dc, {10, y, 200, y + 21}, GetSysColor(COLOR_WINDOW), {});
        Label(dc, 17, y + 4, "Winter at sea");
        PaintField(dc, {210, y, 400, y + 21}, GetSysColor(COLOR_WINDOW), {.hasFocus = true});
        Label(dc, 217, y + 4, "Winter");
        PaintField(dc, {10, y + 27, 200, y + 48}, GetSysColor(COLOR_3DLIGHT), {.isDisabled = true});
        Label(dc, 17, y + 31, "C:\\home\\kim\\Videos\\Out\\");

        RECT r{210, y + 27, 226, y + 43};
        for (const UINT arrow : {DFCS_SCROLLUP, DFCS_SCROLLDOWN, DFCS_SCROLLLEFT, DFCS_SCROLLRIGHT}) {
            for (const UINT state : {0u, DFCS_PUSHED, DFCS_INACTIVE}) {
                DrawFrameControl(dc, &r, DFC_SCROLL, arrow | state);
                OffsetRect(&r, 16, 0);
            }
        }
        r = {210, y + 45, 222, y + 57};
        DrawFrameControl(dc, &r, DFC_CAPTION, DFCS_CAPTIONCLOSE);
        OffsetRect(&r, 16, 0);
        DrawFrameControl(dc, &r, DFC_CAPTION, DFCS_CAPTIONCLOSE | DFCS_PUSHED);

        const RECT menu{20, 190, 160, 240};
        {
            Painter painter(dc);
            painter.Shadow(menu);
            painter.Fill(menu, look::Radius, GetSysColor(COLOR_MENU));
            painter.Edge(menu, look::Radius, GetSysColor(COLOR_BTNSHADOW));
            painter.Fill({25, 195, 155, 217}, 3, GetSysColor(COLOR_HIGHLIGHT));
            painter.CheckMark({28, 218, 42, 238}, GetSysColor(COLOR_MENUTEXT));
        }
        Label(dc, 50, 200, "Add Media...", GetSysColor(COLOR_HIGHLIGHTTEXT));
        Label(dc, 50, 221, "Status Bar");
        PaintScrollThumb(dc, {200, 190, 216, 240}, true, {});
        PaintScrollThumb(dc, {220, 190, 236, 240}, true, {.isHot = true});
        PaintScrollThumb(dc, {240, 190, 300, 206}, false, {});
        canvas.Save("control faces at scale " + std::to_string(scale));
    }
}

}  // namespace
