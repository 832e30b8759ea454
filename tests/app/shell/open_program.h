#pragma once

#include "app/preferences.h"
#include "app/shell/main_loop.h"
#include "platform/base/slow_work.h"
#include "platform/base/thread.h"
#include "platform/window/headless.h"
#include "tests/app/shell/language.h"

// The program as it is before its first window, with settings that nobody else sees.

inline void OpenProgram() {
    user::StartHeadless();
    program = {};
    preferences = {};
    program.instance = GetModuleHandle(nullptr);
    program.mainThread = GetCurrentThreadId();
    ASSERT_EQ(QvMetric_Open(&program.settings, PROGRAM_SHORTNAME, PROGRAM_VERSION, nullptr), S_OK);
    OpenLanguage();
}

/// Disks that are still being asked, such as for their free space, need the texts.
inline void CloseProgram() {
    EXPECT_FALSE(IsSlowWorkRunning(LongestDiskAnswer));
    CloseLanguage();
    QvMetric_CloseAndDeleteKey(program.settings);
    program = {};
    preferences = {};
    user::StartHeadless();
}

/// The program's own loop, until all acts are through.
inline void Serve() {
    user::Then([] { PostQuitMessage(0); });
    App_MessageLoop();
}
