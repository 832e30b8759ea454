#include <gtest/gtest.h>

#include "kernel/controls/fader.h"
#include "kernel/controls/spinner.h"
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
        const HWND control = CreateWindow(name, text, WS_CHILD | WS_VISIBLE | style, place.left, place.top,
                                          place.right - place.left, place.bottom - place.top, panel, ChildId(++lastId_),
                                          nullptr, parameter);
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
