#include "kernel/controls/control_classes.h"

#include <gtest/gtest.h>

#include "kernel/controls/done_bar.h"
#include "kernel/controls/plexiglas.h"
#include "kernel/kernel.h"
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
