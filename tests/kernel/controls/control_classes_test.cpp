#include "kernel/controls/control_classes.h"

#include <gtest/gtest.h>

#include "kernel/controls/colour_picker.h"
#include "kernel/controls/done_bar.h"
#include "kernel/controls/envelope.h"
#include "kernel/controls/fader.h"
#include "kernel/controls/pan.h"
#include "kernel/controls/plexiglas.h"
#include "kernel/controls/spinner.h"
#include "kernel/controls/spread/spread.h"
#include "kernel/controls/tab_control.h"
#include "kernel/controls/trackbar.h"
#include "kernel/kernel.h"
#include "platform/controls/tooltip.h"
#include "platform/window/headless.h"

TEST(ControlClasses, WindowsGoOnWhenTheirClassesHaveGone) {
    user::StartHeadless();
    const HINSTANCE module = KernelModule();
    const auto create = [](LPCSTR name) {
        return CreateWindow(name, "", WS_POPUP, 0, 0, 100, 20, nullptr, nullptr, nullptr, nullptr);
    };
    EXPECT_TRUE(QvControls_Initialize(module)) << "what is there already stays";
    const HWND bar = create(QVDONEBAR_CLASS);
    ASSERT_NE(bar, nullptr) << "other modules find the classes, too";
    QvControls_Terminate(module);
    EXPECT_EQ(create(QVDONEBAR_CLASS), nullptr);
    EXPECT_EQ(create(QVPLEXIGLAS_CLASS), nullptr);
    EXPECT_EQ(SendMessage(bar, QVDBM_SETPOSITION, TRUE, 30), 30);
    EXPECT_EQ(SendMessage(bar, QVDBM_GETPOSITION, 0, 0), 30);
    DestroyWindow(bar);
    QvControls_Initialize(module);
}

TEST(ControlClasses, HelpIsAskedForByKeyInEach) {
    user::StartHeadless();
    static int asked;
    const WNDCLASS description{.lpfnWndProc = [](HWND window, UINT message, WPARAM wParam, LPARAM lParam) -> LRESULT {
                                   if (message == WM_HELP) ++asked;
                                   return message == WM_HELP ? TRUE : DefWindowProc(window, message, wParam, lParam);
                               },
                               .lpszClassName = "Helper"};
    RegisterClass(&description);
    const HWND top =
        CreateWindow("Helper", "", WS_POPUP | WS_VISIBLE, 0, 0, 300, 200, nullptr, nullptr, nullptr, nullptr);
    for (const char* const name : {QVCOLORPICK_CLASS, QVENVELOPE_CLASS, QVFADER_CLASS, QVPAN_CLASS, QVSPINNER_CLASS,
                                   QVSPREAD_CLASS, QVTABCONTROL_CLASS, QVTRACKBAR_CLASS}) {
        asked = 0;
        const HWND control =
            CreateWindow(name, "", WS_CHILD | WS_VISIBLE, 0, 0, 200, 100, top, nullptr, nullptr, nullptr);
        SetFocus(control);
        user::Key(VK_F1);
        user::ServeMessages();
        EXPECT_EQ(asked, 1) << name;
        DestroyWindow(control);
        EXPECT_FALSE(FindWindow(TOOLTIPS_CLASS, nullptr)) << name;
    }
    DestroyWindow(top);
    UnregisterClass("Helper", nullptr);
}
