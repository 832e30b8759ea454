#include <gtest/gtest.h>

#include "kernel/controls/done_bar.h"
#include "kernel/controls/plexiglas.h"
#include "platform/window/dialog.h"
#include "platform/window/headless.h"

namespace {

int cancels = 0;
int clicks = 0;

LRESULT ParentProc(HWND window, UINT message, WPARAM wParam, LPARAM lParam) {
    if (message == WM_COMMAND && wParam == IDCANCEL) ++cancels;
    if (message == WM_LBUTTONDOWN) ++clicks;
    return DefWindowProc(window, message, wParam, lParam);
}

class Progress : public testing::Test {
protected:
    void SetUp() override {
        user::StartHeadless();
        DoneBarInitialize(nullptr, QVDONEBAR_CLASS);
        PlexiglasInitialize(nullptr, QVPLEXIGLAS_CLASS);
        const WNDCLASS description{.lpfnWndProc = ParentProc, .lpszClassName = "ProgressParent"};
        RegisterClass(&description);
        parent = CreateWindowEx(0, "ProgressParent", "", WS_POPUP | WS_VISIBLE, 100, 100, 200, 40, nullptr, nullptr,
                                nullptr, nullptr);
    }
    void TearDown() override {
        DestroyWindow(parent);
        UnregisterClass("ProgressParent", nullptr);
        DoneBarTerminate(nullptr, QVDONEBAR_CLASS);
        PlexiglasTerminate(nullptr, QVPLEXIGLAS_CLASS);
    }
    HWND Child(const char* type, const char* text, DWORD style = 0) const {
        return CreateWindowEx(0, type, text, WS_CHILD | WS_VISIBLE | style, 0, 0, 200, 40, parent, nullptr, nullptr,
                              nullptr);
    }

    HWND parent = nullptr;
};

std::uint32_t SystemPixel(int index) {
    const COLORREF colour = GetSysColor(index);
    return static_cast<std::uint32_t>(GetRValue(colour) << 16 | GetGValue(colour) << 8 | GetBValue(colour));
}

}  // namespace

TEST_F(Progress, TheDoneBarFillsItsPartAndCorrectsWhatIsBeyond) {
    const HWND bar = Child(QVDONEBAR_CLASS, "");
    SendMessage(bar, QVDBM_SETRANGE, FALSE, 400);
    EXPECT_EQ(SendMessage(bar, QVDBM_SETPOSITION, TRUE, 100), 100);
    EXPECT_EQ(user::PixelAt(bar, 49, 2), 0x9FC0F2u);
    EXPECT_EQ(user::PixelAt(bar, 50, 2), SystemPixel(COLOR_WINDOW));

    SendMessage(bar, QVDBM_SETPOSITION, FALSE, 0x7FFFFFFF);
    EXPECT_EQ(user::PixelAt(bar, 199, 2), SystemPixel(COLOR_WINDOW));
    SetWindowText(bar, "");
    UpdateWindow(bar);
    EXPECT_EQ(user::PixelAt(bar, 199, 2), 0x9FC0F2u);
    EXPECT_EQ(SendMessage(bar, QVDBM_GETPOSITION, 0, 0), 400);
    EXPECT_EQ(SendMessage(bar, QVDBM_SETPOSITION, FALSE, -5), 0);
}

TEST_F(Progress, ThePlexiglasKeepsTheMouseAndPassesOnEsc) {
    cancels = clicks = 0;
    SetFocus(Child(QVPLEXIGLAS_CLASS, "", 0));
    user::Click(parent, 20, 20);
    user::Key(VK_ESCAPE);
    user::ServeMessages();
    EXPECT_EQ(cancels, 1);
    EXPECT_EQ(clicks, 0);
}
