#include "platform/controls/button.h"
#include "platform/controls/combo_box.h"
#include "platform/controls/edit.h"
#include "platform/controls/list_box.h"
#include "platform/controls/static_control.h"
#include "tests/platform/controls/controls_test.h"

namespace {

class Looks : public ControlsTest {
protected:
    HWND Push(const char* text, int x, int y, DWORD style = 0) {
        return Make("Button", text, style, {x, y, x + 75, y + 23});
    }
    HWND Field(const char* text, int y, DWORD style = 0) {
        return Make("Edit", text, style, {12, y, 262, y + 21}, WS_EX_CLIENTEDGE);
    }
    HWND Choice(const char* text, int x, int y, DWORD style) {
        return Make("Button", text, style, {x, y, x + 80, y + 17});
    }
    HWND List(DWORD style, int y) {
        const HWND box = Make("ComboBox", "", style, {12, y, 262, y + 200});
        for (const char* item : {"Default", "VideoCD PAL", "VideoCD NTSC"}) SendMessage(box, CB_ADDSTRING, 0, item);
        SendMessage(box, CB_SETCURSEL, 1, 0);
        return box;
    }
};

}  // namespace

/// All controls in their states, to be laid beside the family's picture. Each must have drawn something.
TEST_F(Looks, OfAllControls) {
    SetWindowPos(panel, nullptr, 0, 0, 560, 420, SWP_NOMOVE);
    const HWND hovered = Push("&Browse...", 92, 12), pressed = Push("Browse...", 172, 12);
    Push("&Browse...", 12, 12);
    Push("OK", 12, 42, BS_DEFPUSHBUTTON);
    const HWND focused = Push("Cancel", 92, 42);
    Push("Apply", 172, 42, WS_DISABLED);
    SendMessage(pressed, BM_SETSTATE, TRUE, 0);

    Field("Winter at sea", 76);
    const HWND edit = Field("Winter", 104);
    Field("C:\\home\\kim\\Videos\\Out\\", 132, ES_READONLY);
    Field("Not now", 160, WS_DISABLED);

    List(CBS_DROPDOWNLIST, 192);
    List(CBS_DROPDOWN, 220);
    EnableWindow(List(CBS_DROPDOWNLIST, 248), FALSE);

    Choice("Loop", 12, 280, BS_AUTOCHECKBOX);
    SendMessage(Choice("Preserve", 92, 280, BS_AUTOCHECKBOX), BM_SETCHECK, BST_CHECKED, 0);
    Choice("Force", 172, 280, BS_AUTOCHECKBOX | WS_DISABLED);
    Choice("Same", 12, 302, BS_AUTORADIOBUTTON | WS_GROUP);
    const HWND chosen = Choice("Save in", 92, 302, BS_AUTORADIOBUTTON);
    SendMessage(chosen, BM_SETCHECK, BST_CHECKED, 0);

    Make("Button", "File &names", BS_GROUPBOX, {280, 8, 548, 110});
    Make("Static", "A label that is too long for its one line ends so", SS_LEFTNOWORDWRAP, {292, 28, 470, 43});
    Make("Static", "Texts without end wrap to as many lines as they need, and are read like this.", 0,
         {292, 48, 470, 100});
    Make("Static", reinterpret_cast<const char*>(UINT_PTR{IDI_QUESTION}), SS_ICON, {500, 30, 532, 62});
    const HWND list = Make("ListBox", "", WS_BORDER | WS_VSCROLL, {280, 120, 548, 200});
    for (const char* item : {"Normalize", "Resample", "Reverb", "Volume", "Delay", "Chorus"})
        SendMessage(list, LB_ADDSTRING, 0, item);
    SendMessage(list, LB_SETCURSEL, 1, 0);
    Make("Edit",
         "Read-only texts show\ttabs\r\nand several lines. This one is so long that it needs more room than there "
         "is, and so a bar stands beside it.\r\n\r\nThe end",
         ES_MULTILINE | ES_READONLY | WS_VSCROLL, {280, 210, 548, 280}, WS_EX_CLIENTEDGE);
    Make("Edit", "44100", ES_NUMBER | ES_RIGHT | WS_BORDER, {280, 290, 340, 309});
    Make("ScrollBar", "", SBS_HORZ, {280, 320, 548, 336});
    Make("ScrollBar", "", SBS_SIZEGRIP, {544, 404, 560, 420});

    user::MoveTo(hovered, 5, 5);
    for (const HWND owner : {focused, edit, chosen}) {
        SetFocus(owner);
        SendMessage(owner, EM_SETSEL, 2, 4);
        user::ServeMessages();
        user::SavePicture(panel, "controls_" + std::to_string(GetDlgCtrlID(owner)));
    }
    EXPECT_NE(user::PixelAt(edit, 8, 8), user::PixelAt(panel, 2, 2));
}
