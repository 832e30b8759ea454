#include <gtest/gtest.h>

#include "kernel/controls/fader.h"
#include "kernel/controls/spinner.h"
#include "kernel/controls/static_control.h"
#include "kernel/controls/tab_control.h"
#include "kernel/controls/trackbar.h"
#include "kernel/ui/ui_resources.h"
#include "platform/window/dialog.h"
#include "platform/window/headless.h"

// The controls in their states, as pictures to be laid beside those of the family. Each must have drawn something.

namespace {

class Looks : public testing::Test {
protected:
    void SetUp() override {
        user::StartHeadless();
        const WNDCLASS description{.lpfnWndProc = DefDlgProc,
                                   .cbWndExtra = 32,
                                   .hbrBackground = reinterpret_cast<HBRUSH>(COLOR_BTNFACE + 1),
                                   .lpszClassName = "LooksPanel"};
        RegisterClass(&description);
        panel = CreateWindow("LooksPanel", "", WS_POPUP | WS_VISIBLE, 100, 100, 560, 420, nullptr, nullptr, nullptr,
                             nullptr);
    }
    void TearDown() override {
        DestroyWindow(panel);
        UnregisterClass("LooksPanel", nullptr);
    }
    HWND Make(const char* name, const char* text, DWORD style, RECT place, void* parameter = nullptr) {
        const HWND control =
            CreateWindow(name, text, WS_CHILD | WS_VISIBLE | style, place.left, place.top, place.right - place.left,
                         place.bottom - place.top, panel, ChildId(++lastId_), nullptr, parameter);
        SendMessage(control, WM_SETFONT, reinterpret_cast<WPARAM>(QvGetUIFont(QVFONT_UI)), FALSE);
        return control;
    }
    void ExpectPictures() {
        user::ServeMessages();
        for (HWND child = GetWindow(panel, GW_CHILD); child; child = GetWindow(child, GW_HWNDNEXT)) {
            RECT client{};
            GetClientRect(child, &client);
            bool hasPicture = false;
            for (int x = 0; x < client.right; ++x)
                for (int y = 0; y < client.bottom; ++y)
                    hasPicture = hasPicture || user::PixelAt(child, x, y) != user::PixelAt(child, 0, 0);
            EXPECT_TRUE(hasPicture) << GetDlgCtrlID(child);
        }
    }

    HWND panel = nullptr;

private:
    int lastId_ = 0;
};

/// A disc on white.
HBITMAP SmallPicture() {
    const HDC screen = GetDC(nullptr), dc = CreateCompatibleDC(screen);
    const HBITMAP bitmap = CreateCompatibleBitmap(screen, 32, 32);
    const HGDIOBJ old = SelectObject(dc, bitmap);
    PatBlt(dc, 0, 0, 32, 32, WHITENESS);
    SelectObject(dc, GetSysColorBrush(COLOR_HIGHLIGHT));
    Ellipse(dc, 2, 2, 30, 30);
    SelectObject(dc, old);
    DeleteDC(dc);
    ReleaseDC(nullptr, screen);
    return bitmap;
}

}  // namespace

TEST_F(Looks, OfSliders) {
    const HWND focused = Make(QVTRACKBAR_CLASS, "", 0, {12, 12, 212, 31});
    Make(QVTRACKBAR_CLASS, "", QVTBS_TICKS, {12, 42, 212, 72});
    Make(QVTRACKBAR_CLASS, "", QVTBS_ARROWS, {12, 82, 212, 101});
    Make(QVTRACKBAR_CLASS, "", QVTBS_ARROWS | WS_DISABLED, {12, 112, 212, 131});
    Make(QVTRACKBAR_CLASS, "", QVTBS_GROOVE, {12, 142, 212, 161});
    Make(QVTRACKBAR_CLASS, "", QVTBS_VERTICAL | QVTBS_TICKS, {230, 12, 260, 161});
    Make(QVTRACKBAR_CLASS, "", QVTBS_VERTICAL | QVTBS_ARROWS, {270, 12, 290, 161});
    Make(QVFADER_CLASS, "", 0, {12, 180, 212, 200});
    Make(QVFADER_CLASS, "", WS_DISABLED, {12, 210, 212, 230});
    const HWND pair = Make(QVFADER_CLASS, "", QVFDS_PAIR, {12, 240, 212, 270});
    Make(QVFADER_CLASS, "", QVFDS_VERTICAL, {230, 180, 250, 300});
    Make(QVFADER_CLASS, "", QVFDS_VERTICAL | QVFDS_PAIR, {270, 180, 300, 300});
    SendMessage(pair, QVFDM_SETTHUMB, MAKEWPARAM(TRUE, 2), 70);

    const HWND field = Make("Edit", "44,100", WS_BORDER, {320, 12, 380, 33});
    SendMessage(Make(QVSPINNER_CLASS, "", QVSPINS_VERTICAL, {0, 0, 1, 1}), QVSPINM_SETBUDDY,
                reinterpret_cast<WPARAM>(field), 9);
    Make(QVSPINNER_CLASS, "", QVSPINS_VERTICAL | QVSPINS_DRAGAREA, {400, 12, 414, 33});
    Make(QVSPINNER_CLASS, "", QVSPINS_DRAGAREA, {430, 12, 460, 26});
    Make(QVSPINNER_CLASS, "", QVSPINS_VERTICAL | WS_DISABLED, {470, 12, 483, 33});
    Make(QVSPINNER_CLASS, "", QVSPINS_VERTICAL | QVSPINS_GLYPHS, {500, 12, 516, 44});
    SetFocus(focused);
    ExpectPictures();
    user::SavePicture(panel, "sliders");
    SetFocus(pair);
    user::ServeMessages();
    user::SavePicture(panel, "sliders_pair");
}

TEST_F(Looks, OfTabs) {
    struct {
        DWORD size = sizeof *this, count = 5, flags = 0;
        tQVTABITEM items[5] = {
            {"General", 1, 0}, {"Audio", 2, 1}, {"Video", 3, 0}, {"Streaming", 4, 0}, {"Tests", 5, 1}};
    } tabs;
    int y = 12;
    const auto make = [&](DWORD style, int width, int current) {
        const HWND strip = Make(QVTABCONTROL_CLASS, "", style, {12, y, 12 + width, y + 22}, &tabs);
        SendMessage(strip, QVTCM_SETCURRENT, static_cast<WPARAM>(current), 0);
        y += 30;
        return strip;
    };
    for (const DWORD style : {DWORD{0}, QVTCS_UPWARD, QVTCS_ALTERNATESHAPE}) {
        SetFocus(make(style | QVTCS_FOCUSRECT, 400, 1));
        make(style, 200, 0);
        make(style, 200, 3);
    }
    make(WS_DISABLED, 400, 0);
    tabs.flags = QVTABS_CHECKBOXES;
    make(0, 500, 2);
    make(QVTCS_ALTERNATESHAPE, 500, 2);
    ExpectPictures();
    user::SavePicture(panel, "tabs");
}

TEST_F(Looks, OfTextsAndPictures) {
    constexpr char Long[] = "Texts without an end wrap to as many lines as they need, &and are read like this.";
    Make(QVSTATIC_CLASS, Long, 0, {12, 12, 212, 60});
    Make(QVSTATIC_CLASS, Long, WS_DISABLED, {12, 70, 212, 118});
    Make(QVSTATIC_CLASS, Long, QVSTS_LEFTNOWRAP | QVSTS_ELLIPSIS, {12, 130, 212, 150});
    Make(QVSTATIC_CLASS, "In the middle", QVSTS_CENTER, {12, 160, 212, 180});
    Make(QVSTATIC_CLASS, "At the right", QVSTS_RIGHT, {12, 190, 212, 210});
    Make(QVSTATIC_CLASS, "In a frame", QVSTS_FRAME, {12, 220, 212, 240});
    Make(QVSTATIC_CLASS, "Visit the web site", QVSTS_LINK | QVSTS_MOUSE, {12, 250, 212, 270});
    int x = 240;
    for (const DWORD style : {DWORD{0}, QVSTS_STRETCH, QVSTS_OWNCOLOURS, WS_DISABLED}) {
        const HWND picture = Make(QVSTATIC_CLASS, "", style, {x, 12, x + 60, 72});
        SendMessage(picture, QVSTM_SETBITMAP, 0, SmallPicture());
        x += 70;
    }
    ExpectPictures();
    user::SavePicture(panel, "statics");
}
