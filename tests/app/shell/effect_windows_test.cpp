#include <gmock/gmock.h>

#include "app/conversion/installed_effects.h"
#include "app/conversion/script_document.h"
#include "app/shell/frame.h"
#include "app/shell/fx_chain_rewrite.h"
#include "app/shell/fx_editor.h"
#include "app/shell/main_loop.h"
#include "app/shell/plugin_setup.h"
#include "platform/base/thread.h"
#include "platform/window/dialog.h"
#include "platform/window/headless.h"
#include "tests/app/shell/language.h"

namespace {

/// The chain editor and the plug-in chooser over the program's frame, with the effects that come with it.
struct EffectWindows : testing::Test {
    void SetUp() override {
        user::StartHeadless();
        program = {};
        program.instance = GetModuleHandle(nullptr);
        program.mainThread = GetCurrentThreadId();
        ASSERT_EQ(QvMetric_Open(&program.settings, PROGRAM_SHORTNAME, PROGRAM_VERSION, nullptr), S_OK);
        ASSERT_EQ(QvMetric_Open(&program.plugInSettings, "Tarvex\\PlugInManager", 0x1000000, nullptr), S_OK);
        OpenLanguage();
        RegisterDeliveredPlugIns();
        PlugInList_Free();
        program.script = Script_Create();
        ASSERT_NE(Frame_Create(program.instance), nullptr);
        MoveWindow(program.frame, 0, 0, 1000, 760, FALSE);
        ShowWindow(program.frame, SW_SHOW);
        user::ServeMessages();
    }
    void TearDown() override {
        DestroyWindow(program.frame);
        App_MessageLoop();
        Frame_Destroy(program.instance);
        Script_Release(program.script);
        PlugInList_Free();
        CloseLanguage();
        QvMetric_CloseAndDeleteKey(program.settings);
        QvMetric_CloseAndDeleteKey(program.plugInSettings);
        program = {};
        user::StartHeadless();
    }

    static FxChain& Chain() { return program.script->effects; }
    static void AddEffect(const std::string& name) {
        for (const tQVPLUGIN_LIST_NODE* node = PlugInList_Load(); node; node = node->next)
            if (name == node->name) FxChain_AddPlugin(program.script, &Chain(), node->clsid, FXCHAIN_MAXIMUM);
    }
    static HWND Dialog() { return GetLastActivePopup(program.frame); }
};

TEST_F(EffectWindows, Pictures) {
    for (const tQVPLUGIN_LIST_NODE* node = PlugInList_Load(); node; node = node->next) puts(node->name);
    AddEffect("Quorvane Normalize");
    ASSERT_EQ(Chain().entries.size(), 1u);
    user::Then([] { user::SavePicture(Dialog(), "fx_editor"); });
    user::Key(VK_ESCAPE);
    FxView_EditChainEntry(Chain(), 0, "");
    user::Then([] { user::SavePicture(Dialog(), "chooser"); });
    user::Key(VK_ESCAPE);
    FxChain_EditAll(program.frame, Chain());
}

}  // namespace
