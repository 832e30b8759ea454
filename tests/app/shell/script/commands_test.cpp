#include <gmock/gmock.h>

#include "app/command_ids.h"
#include "app/conversion/list/open_list.h"
#include "app/conversion/script/script_file.h"
#include "app/preferences.h"
#include "app/shell/command_line.h"
#include "app/shell/frame/drop_target.h"
#include "app/shell/frame/frame.h"
#include "app/shell/main_loop.h"
#include "app/shell/plugin_setup.h"
#include "app/shell/script/commands.h"
#include "app/shell/script/recent_scripts.h"
#include "app/shell/splash.h"
#include "kernel/fileio/file_io_manager.h"
#include "kernel/ui/msgbox.h"
#include "platform/window/dialog.h"
#include "platform/window/headless.h"
#include "platform/window/menu.h"
#include "tests/app/shell/open_program.h"
#include "tests/support/test_folder.h"

using ::testing::AllOf;
using ::testing::ElementsAre;
using ::testing::EndsWith;
using ::testing::HasSubstr;
using ::testing::StartsWith;

namespace {

constexpr UINT SaveCommand = 1063;

struct ScriptCommands : testing::Test {
    void SetUp() override {
        OpenProgram();
        RegisterDeliveredPlugIns();
        ASSERT_EQ(TarvexKrn_InitFileManager(&program.fileIO, PROGRAM_NAME, FALSE, 0, 0), S_OK);
        Script_MakeCurrent(Script_CreateUsual());
        ASSERT_NE(Frame_Create(program.instance), nullptr);
        MoveWindow(program.frame, 0, 0, 800, 600, FALSE);
        ShowWindow(program.frame, SW_SHOW);
        for (const char* name : {"a.tvs", "b.tvs"}) {
            const auto script = ComPtr<ScriptDocument>::Adopt(Script_CreateUsual());
            script->output.appendedText = name;
            ASSERT_EQ(Script_WriteFile(script.Get(), folder.Path(name)), S_OK);
        }
        said.clear();
        QvMsgBoxSetHook(
            [](void*, HWND, LPCSTR text, LPCSTR, UINT) {
                said.push_back(text);
                return answer;
            },
            nullptr);
    }
    void TearDown() override {
        QvMsgBoxSetHook(nullptr, nullptr);
        if (program.frame) DestroyWindow(program.frame);
        App_MessageLoop();
        Frame_Destroy(program.instance);
        Script_Release(program.script);
        program.fileIO->Uninitialize();
        program.fileIO->Release();
        CloseProgram();
    }

    static void Run(UINT command) {
        SendMessage(program.frame, WM_COMMAND, command, 0);
        Serve();
    }
    static std::vector<std::string> FileMenu() {
        const HMENU menu = GetSubMenu(GetMenu(program.frame), 0);
        std::vector<std::string> items;
        for (int i = GetMenuItemCount(menu) - 3; i < GetMenuItemCount(menu); ++i) {
            char text[300]{};
            GetMenuString(menu, static_cast<UINT>(i), text, sizeof text, MF_BYPOSITION);
            items.push_back(text);
        }
        return items;
    }

    const TestFolder folder;
    static inline std::vector<std::string> said;
    static inline LONG answer = IDCANCEL;
};

}  // namespace

TEST_F(ScriptCommands, NoChangeIsLostWithoutAQuestion) {
    enum class Way { New, Open, Recent, Drop, LogOut, End };
    enum class Outcome { Saved, Dropped, Kept };
    struct Case {
        const char* name;
        LONG answer;
        const char* path;  ///< of the changed script; NULL for a new one, whose dialog the user cancels
        Outcome outcome;
    };
    const Case cases[] = {{"yes", IDYES, "a.tvs", Outcome::Saved},
                          {"yes, then no name", IDYES, nullptr, Outcome::Kept},
                          {"yes, but it can't be saved", IDYES, "none\\a.tvs", Outcome::Kept},
                          {"cancel", IDCANCEL, "a.tvs", Outcome::Kept},
                          {"no", IDNO, "a.tvs", Outcome::Dropped}};
    const std::string other = folder.Path("b.tvs");
    for (const Way way : {Way::New, Way::Open, Way::Recent, Way::Drop, Way::LogOut, Way::End}) {
        for (const Case& item : cases) {
            SCOPED_TRACE(std::string(item.name) + ", way " + std::to_string(static_cast<int>(way)));
            if (way == Way::End && item.outcome == Outcome::Saved) continue;
            answer = IDNO;
            Run(COMMAND_NEWSCRIPT);
            ScriptDocument* const script = program.script;
            script->isModified = true;
            script->output.appendedText = "changed " + std::to_string(static_cast<int>(way));
            if (item.path) script->path = folder.Path(item.path);
            script->isUntitled = !item.path;
            const std::string before = folder.Read("a.tvs");
            ScriptMru_Remove(program.frameState->recentScripts, other);
            ScriptMru_Add(program.frameState->recentScripts, other);
            said.clear();
            answer = item.answer;

            if (way == Way::Open) {
                user::Type(other);
                user::Key(VK_RETURN);
            }
            if (!item.path) user::Key(VK_ESCAPE);
            if (way == Way::New) Run(COMMAND_NEWSCRIPT);
            if (way == Way::Open) Run(1047);
            if (way == Way::Recent) Run(COMMAND_FIRSTRECENT);
            if (way == Way::Drop) OpenList_OpenPath(other), Serve();
            const bool agrees = way == Way::LogOut && SendMessage(program.frame, WM_QUERYENDSESSION, 0, 0);
            if (way == Way::End) user::CloseWindow(program.frame), Serve();

            ASSERT_FALSE(said.empty());
            EXPECT_THAT(said.front(), HasSubstr("Save changes to '"));
            EXPECT_EQ(folder.Read("a.tvs") != before, item.outcome == Outcome::Saved);
            if (way == Way::LogOut) {
                EXPECT_EQ(agrees, item.outcome != Outcome::Kept);
                continue;
            }
            if (way == Way::End) {
                EXPECT_EQ(program.frame == nullptr, item.outcome == Outcome::Dropped);
                continue;
            }
            EXPECT_EQ(program.script == script && script->isModified, item.outcome == Outcome::Kept);
            if (item.outcome != Outcome::Kept) {
                EXPECT_EQ(program.script->path, way == Way::New ? "" : other);
            }
        }
    }
}

TEST_F(ScriptCommands, OpeningOneLeavesTheFilesHidden) {
    Run(COMMAND_FIRSTPANE + PANE_SCRIPT);
    user::DropFiles(program.frame, 400, 300, {folder.Native("a.tvs")});
    Serve();
    EXPECT_EQ(program.script->path, folder.Path("a.tvs"));
    App_RunCommandString(folder.Native("b.tvs"), false);
    Serve();
    EXPECT_EQ(program.script->path, folder.Path("b.tvs"));
    program.flags |= APP_SHOWSPLASH;
    Splash_Show(nullptr);
    user::DropFiles(program.splash, 50, 50, {folder.Native("a.tvs")});
    Serve();
    EXPECT_EQ(program.script->path, folder.Path("a.tvs")) << "behind the start picture";
    EXPECT_FALSE(IsWindowVisible(Frame_FindPaneById(program.frameState, PANE_FILES)->window));
}

TEST_F(ScriptCommands, OneIsTakenBesideABoxWhileTheOtherProgramStillHoldsThePointer) {
    Frame_RegisterDropTarget(program.frameState);
    EnableWindow(program.frame, FALSE);
    user::HoldPointerElsewhere(program.frame, 400, 300);
    user::DropFiles(program.frame, 400, 300, {folder.Native("a.tvs")});
    Serve();
    EnableWindow(program.frame, TRUE);
    Frame_RevokeDropTarget(program.frameState);
    EXPECT_EQ(OpenList_TakeScript(), folder.Path("a.tvs"));
}

TEST_F(ScriptCommands, SavingGivesNewScriptsTheirDefaultsAndTheMenuAnItem) {
    program.script->output.appendedText = " new";
    program.script->isModified = true;
    user::Type(folder.Path("Tom & Jerry"));
    user::Key(VK_RETURN);
    Run(SaveCommand);
    EXPECT_THAT(said, ElementsAre());
    EXPECT_TRUE(folder.Has("Tom & Jerry.tvs"));
    char title[200];
    GetWindowText(program.frame, title, sizeof title);
    EXPECT_STREQ(title, "Quorvane Tarvex - Tom & Jerry.tvs  ");
    EXPECT_STREQ(preferences.appendedText, " new");
    EXPECT_EQ(preferences.lastScript, folder.Path("Tom & Jerry.tvs")) << "also after a log-out";
    preferences.showsFullRecentPaths = FALSE;
    Script_AskAndOpen(folder.Path("b.tvs"));
    EXPECT_THAT(FileMenu(), ElementsAre("", "&1 b.tvs", "&2 Tom && Jerry.tvs"));

    ScriptMru_Save(program.frameState->recentScripts);
    ScriptMru_Remove(program.frameState->recentScripts, folder.Path("b.tvs"));
    EXPECT_THAT(FileMenu(), ElementsAre("E&xit\bAlt+F4", "", "&1 Tom && Jerry.tvs"));
    ScriptMru_Load(program.frameState->recentScripts);
    EXPECT_THAT(FileMenu(), ElementsAre("", "&1 b.tvs", "&2 Tom && Jerry.tvs"));
}

TEST_F(ScriptCommands, TheMenuShowsTheEndOfAPathThatIsWiderThanTheScreen) {
    const auto item = [](const std::string& path) { return ScriptMru_FormatItem(1, FromNativePath(path)); };
    for (const std::string letter : {"a", "映", "ש"}) {
        std::string folder, deepFolder;
        while (folder.size() < 30 * letter.size()) folder += letter;
        while (deepFolder.size() < 220 * letter.size()) deepFolder += letter;
        EXPECT_EQ(item("/" + folder + "/b & c.tvs"), "&1 /" + folder + "/b && c.tvs");
        EXPECT_EQ(item("/" + deepFolder + "/" + folder + "/b & c.tvs"), "&1 .../" + folder + "/b && c.tvs");
        EXPECT_THAT(item("/" + deepFolder + "1/b.tvs"), AllOf(StartsWith("&1 ..." + letter), EndsWith("1/b.tvs")))
            << "not even its folder fits";
    }
}

TEST_F(ScriptCommands, SavingMeetsTheScriptThatWasSpelledOtherwise) {
    std::filesystem::rename(folder.Native("a.tvs"), folder.Native("a: one?.tvs"));
    const std::string earlier = folder.Path("a： one？.tvs");
    ScriptMru_Add(program.frameState->recentScripts, earlier);
    ScriptMru_Save(program.frameState->recentScripts);
    ScriptMru_Load(program.frameState->recentScripts);
    ASSERT_EQ(Script_LoadFromPath(earlier), S_OK);
    EXPECT_THAT(FileMenu(), ElementsAre("E&xit\bAlt+F4", "", "&1 " + folder.Native("a: one?.tvs")));
    const std::string before = folder.Read("a: one?.tvs");
    program.script->output.appendedText = "changed";
    Script_Save(program.script);
    EXPECT_TRUE(folder.Read("a: one?.tvs") != before);
    EXPECT_FALSE(folder.Has("a： one？.tvs"));

    ASSERT_EQ(Script_LoadFromPath(folder.Path("B.tvs")), S_OK);
    Script_Save(program.script);
    EXPECT_FALSE(folder.Has("B.tvs"));
}

TEST_F(ScriptCommands, WhatAnotherWindowHasSavedIsReplacedOnlyWhenTheUserSaysSo) {
    const std::string path = folder.Path("a.tvs"), native = folder.Native("a.tvs");
    ASSERT_EQ(Script_LoadFromPath(path), S_OK);
    for (const char* change : {"first", "second"}) {
        program.script->output.appendedText = change;
        EXPECT_EQ(Script_Save(program.script), S_OK);
    }
    EXPECT_THAT(said, ElementsAre()) << "all changes are its own";

    std::filesystem::copy_file(folder.Native("b.tvs"), native, std::filesystem::copy_options::overwrite_existing);
    program.script->isModified = true;
    for (const LONG given : {IDNO, IDYES}) {
        answer = given;
        EXPECT_EQ(Script_Save(program.script), given == IDYES ? S_OK : S_FALSE);
        EXPECT_EQ(folder.Read("a.tvs") != folder.Read("b.tvs"), given == IDYES);
        EXPECT_EQ(program.script->isModified, given == IDNO);
    }
    EXPECT_THAT(said, ElementsAre(HasSubstr("changed elsewhere"), HasSubstr("changed elsewhere")));
}

TEST_F(ScriptCommands, AScriptIsSoughtWhereScriptsWereLast) {
    const TestFolder temporary;
    temporary.Write("mail.tvs", folder.Read("a.tvs"));
    setenv("TMPDIR", temporary.Native().c_str(), 1);
    Script_AskAndOpen(folder.Path("a.tvs"));
    Script_AskAndOpen(temporary.Path("mail.tvs"));
    unsetenv("TMPDIR");
    user::Type("b.tvs");
    user::Key(VK_RETURN);
    for (int i = 0; i < 2; ++i) user::Key(VK_ESCAPE);  // for a dialog that finds none there
    Run(1047);
    EXPECT_EQ(program.script->path, folder.Path("b.tvs"));
}

TEST_F(ScriptCommands, AScriptThatCannotBeOpenedIsToldOnceAndLeavesTheMenu) {
    ScriptDocument* const script = program.script;
    folder.Write("100%s $(AppName).tvs", "RIFF");
    for (const char* name : {"100%s $(AppName).tvs", "none.tvs"}) {
        said.clear();
        ScriptMru_Add(program.frameState->recentScripts, folder.Path(name));
        Run(COMMAND_FIRSTRECENT);
        ASSERT_EQ(said.size(), 1u) << name;
        EXPECT_THAT(said[0], HasSubstr("The file '" + folder.Native(name) + "' could not be opened."));
        EXPECT_EQ(program.script, script);
    }
    EXPECT_EQ(FileMenu().back(), "E&xit\bAlt+F4");
}
