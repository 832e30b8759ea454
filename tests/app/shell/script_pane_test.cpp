#include <gmock/gmock.h>

#include "app/conversion/script_document.h"
#include "app/preferences.h"
#include "app/shell/command_table.h"
#include "app/shell/frame.h"
#include "app/shell/main_loop.h"
#include "app/shell/plugin_setup.h"
#include "app/shell/script_layout.h"
#include "app/shell/script_pane.h"
#include "kernel/fileio/file_io_manager.h"
#include "platform/base/thread.h"
#include "platform/window/dialog.h"
#include "platform/window/headless.h"
#include "tests/app/shell/language.h"
#include "tests/kernel/fxchain/test_effects.h"

namespace {

/// The program's window with the formats that it comes with.
class ScriptPanes : public testing::Test {
protected:
    void SetUp() override {
        user::StartHeadless();
        program = {};
        program.instance = GetModuleHandle(nullptr);
        program.mainThread = GetCurrentThreadId();
        preferences = {};
        ASSERT_EQ(QvMetric_Open(&program.settings, PROGRAM_SHORTNAME, PROGRAM_VERSION, nullptr), S_OK);
        OpenLanguage();
        RegisterTestEffects();
        RegisterDeliveredPlugIns();
        ASSERT_EQ(TarvexKrn_InitFileManager(&program.fileIO, PROGRAM_NAME, FALSE, 0, 0), S_OK);
        Script_MakeCurrent(Script_CreateUsual());
        ASSERT_NE(Frame_Create(program.instance), nullptr);
        MoveWindow(program.frame, 0, 0, 1024, 768, FALSE);
        ShowWindow(program.frame, SW_SHOW);
        Serve();
    }
    void TearDown() override {
        Frame_Close(program.frameState);
        App_MessageLoop();
        Frame_Destroy(program.instance);
        Script_Release(std::exchange(program.script, nullptr));
        program.fileIO->Uninitialize();
        program.fileIO->Release();
        CloseLanguage();
        QvMetric_CloseAndDeleteKey(program.settings);
        program = {};
        user::StartHeadless();
    }
    static void Serve() {
        user::Then([] { PostQuitMessage(0); });
        App_MessageLoop();
    }
};

TEST_F(ScriptPanes, Pictures) {
    user::SavePicture(program.frame, "script_1024");
    MoveWindow(program.frame, 0, 0, 640, 480, TRUE);
    Serve();
    user::SavePicture(program.frame, "script_640");
}

}  // namespace
