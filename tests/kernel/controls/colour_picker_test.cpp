#include "kernel/controls/colour_picker.h"

#include <gtest/gtest.h>

#include <string>

#include "kernel/controls/colour_picker_record.h"
#include "platform/controls/edit.h"
#include "platform/controls/tooltip.h"
#include "platform/window/dialog.h"
#include "platform/window/headless.h"

namespace {

int changes = 0;

class ColourPickerTest : public testing::Test {
protected:
    void SetUp() override {
        user::StartHeadless();
        const WNDCLASS description{.lpfnWndProc = Procedure, .lpszClassName = "PickerParent"};
        RegisterClass(&description);
        parent = CreateWindow("PickerParent", "", WS_POPUP | WS_VISIBLE, 100, 100, 360, 260, nullptr, nullptr, nullptr,
                              nullptr);
        picker = CreateWindow(QVCOLORPICK_CLASS, "",
                              WS_CHILD | WS_VISIBLE | QVCPS_EDITS | QVCPS_ALPHA | QVCPS_BROADCASTCHECK, 0, 0, 360, 260,
                              parent, ChildId(1), nullptr, nullptr);
        changes = 0;
    }
    void TearDown() override {
        DestroyWindow(parent);
        UnregisterClass("PickerParent", nullptr);
    }
    std::string Colour() const {
        user::ServeMessages();
        QVDIBPIXEL colour{};
        SendMessage(picker, QVCPM_GETCOLOR, 0, &colour);
        char text[32];
        std::snprintf(text, sizeof text, "%.0f %.0f %.0f", colour.red * 255, colour.green * 255, colour.blue * 255);
        return text;
    }
    std::string Number(int id) const {
        char text[16];
        GetDlgItemText(picker, id, text, sizeof text);
        return text;
    }

    HWND parent = nullptr, picker = nullptr;

private:
    static LRESULT Procedure(HWND window, UINT message, WPARAM wParam, LPARAM lParam) {
        if (message == WM_COMMAND && HIWORD(wParam) == QVCPN_CHANGED) ++changes;
        return DefWindowProc(window, message, wParam, lParam);
    }
};

}  // namespace

TEST(PickerLayouts, FollowTheSize) {
    const PickerLayout layout = LayOutPicker({300, 200}, 0, {{{7, 13}, {8, 14}, {14, 24}}});
    const RECT space{2, 137, 25, 160}, screen{2, 162, 25, 185};
    EXPECT_TRUE(EqualRect(&layout.spaceButton, &space));
    EXPECT_TRUE(EqualRect(&layout.screenButton, &screen));
    EXPECT_EQ(layout.swatch.bottom, 116);
    EXPECT_EQ(layout.bars[1].top, 45);
    EXPECT_EQ(layout.field.top, 127);
}

TEST_F(ColourPickerTest, TakesNumbersKeysAndPresses) {
    EXPECT_EQ(Colour(), "255 204 26");
    EXPECT_EQ(Number(1001), "204");
    SetFocus(GetDlgItem(picker, 1001));
    SendDlgItemMessage(picker, 1001, EM_SETSEL, 0, -1);
    user::Type("300");
    EXPECT_EQ(Colour(), "255 255 26");
    EXPECT_EQ(changes, 3) << "with each digit";
    user::SavePicture(picker, "colour_picker");

    const QVHSL grey{0.5, 0, 0.5, 1};
    SendMessage(picker, QVCPM_SETHSL, 0, &grey);
    QVHSL hsl{};
    SendMessage(picker, QVCPM_GETHSL, 0, &hsl);
    EXPECT_EQ(hsl.hue, 0.5) << "greys keep the hue that was chosen";

    const QVDIBPIXEL red{.red = 1, .alpha = 1};
    SendMessage(picker, QVCPM_SETCOLOR, 0, &red);
    user::MoveTo(picker, 350, 20);
    user::Press();
    user::MoveTo(picker, 0, 20);
    EXPECT_EQ(Colour(), "0 0 0");
    user::Key(VK_ESCAPE);
    user::Release();
    EXPECT_EQ(Colour(), "255 0 0");
    EnableWindow(picker, FALSE);
    user::ServeMessages();
    user::SavePicture(picker, "colour_picker_disabled");
}

TEST_F(ColourPickerTest, KeepsRedAtTheEndWhereItWasChosen) {
    constexpr int FieldLeft = 66, FieldRight = 355, Row = 190;
    const auto isMarked = [&](int from, int to) {
        for (int x = from; x < to; ++x)
            if (user::PixelAt(picker, x, Row) < 0xA00000) return true;  // around the mark all is red
        return false;
    };
    user::MoveTo(picker, 200, Row);
    user::Press();
    for (const bool isLeft : {true, false}) {
        user::MoveTo(picker, isLeft ? 0 : 359, Row);
        user::ServeMessages();
        EXPECT_EQ(isMarked(FieldLeft, FieldLeft + 8), isLeft);
        EXPECT_EQ(isMarked(FieldRight - 8, FieldRight), !isLeft);
    }
    user::Release();
    SendMessage(picker, QVCPM_SETCOLORSPACE, 0, 1);
    user::Drag(picker, {200, 20}, {0, 20});
    user::ServeMessages();
    EXPECT_EQ(Number(1000), "0");
}

TEST_F(ColourPickerTest, NamesWhatLiesUnderThePointer) {
    const HWND tip = FindWindow(TOOLTIPS_CLASS, nullptr);
    constexpr struct {
        int x, y;
        bool isPart;
    } places[] = {{200, 20, true}, {200, 65, true}, {60, 180, false}, {200, 65, true}};
    for (const auto& [x, y, isPart] : places) {
        user::MoveTo(picker, x, y);
        user::PassTime(600);
        RECT shown{};
        GetWindowRect(tip, &shown);
        EXPECT_EQ(IsWindowVisible(tip) && shown.top > 100 + y, isPart) << y;
    }
}

TEST_F(ColourPickerTest, PicksFromTheScreen) {
    const HWND red =
        CreateWindow("Static", "", WS_POPUP | WS_VISIBLE, 600, 100, 50, 50, nullptr, nullptr, nullptr, nullptr);
    const HDC dc = GetDC(red);
    const RECT all{0, 0, 50, 50};
    const HBRUSH brush = CreateSolidBrush(RGB(200, 10, 20));
    user::ServeMessages();
    FillRect(dc, &all, brush);
    DeleteObject(brush);
    ReleaseDC(red, dc);
    for (const bool isCancelled : {true, false}) {
        user::Click(picker, 12, 195);
        if (isCancelled)
            user::Key(VK_SPACE);
        else
            user::Drag(red, {10, 10}, {20, 20});
        EXPECT_EQ(Colour(), isCancelled ? "255 204 26" : "200 10 20");
    }
    DestroyWindow(red);
}
