#include <gmock/gmock.h>

#include <cstdlib>
#include <random>
#include <thread>

#include "app/command_ids.h"
#include "app/conversion/list/open_list.h"
#include "app/conversion/script/script_document.h"
#include "app/preferences.h"
#include "app/shell/command_line.h"
#include "app/shell/frame/frame.h"
#include "app/shell/plugin_setup.h"
#include "app/shell/script/recent_scripts.h"
#include "app/shell/skin/fonts.h"
#include "kernel/fileio/file_io_manager.h"
#include "kernel/runtime/registry.h"
#include "kernel/runtime/results.h"
#include "platform/base/clock.h"
#include "platform/base/file.h"
#include "platform/base/module.h"
#include "platform/base/resource.h"
#include "platform/base/text.h"
#include "tests/support/await.h"
#include "tests/support/child.h"
#include "tests/support/full_disk.h"
#include "tests/support/small_disk.h"
#include "tests/support/test_folder.h"

using ::testing::ElementsAre;

namespace {

class Start : public testing::Test {
protected:
    void SetUp() override {
        program = {};
        ASSERT_EQ(QvMetric_Open(&program.settings, PROGRAM_SHORTNAME, PROGRAM_VERSION, nullptr), S_OK);
    }
    void TearDown() override {
        QvMetric_CloseAndDeleteKey(program.settings);
        program = {};
    }
};

/// A version of the preferences that differs in numbers and in texts.
void SavePreferences(char version) {
    Preferences record;
    record.leftDockWidth = version;
    record.interleave = version;
    std::fill_n(record.appendedText, MAX_PATH - 1, version);
    std::fill_n(record.languageTag, MAX_PATH - 1, version);
    Prefs_Save(&record);
}

void ExpectWholePreferences() {
    Preferences record;
    Prefs_Load(&record);
    const auto version = static_cast<char>(record.leftDockWidth);
    EXPECT_EQ(record.interleave, version);
    EXPECT_EQ(std::string(record.appendedText), std::string(MAX_PATH - 1, version));
    EXPECT_EQ(std::string(record.languageTag), std::string(MAX_PATH - 1, version));
}

const ChildRole saver("preferences-saver", [](const std::vector<std::string>&) {
    QvMetric_Open(&program.settings, PROGRAM_SHORTNAME, PROGRAM_VERSION, nullptr);
    for (char version = 'a';; version = version == 'z' ? 'a' : static_cast<char>(version + 1)) SavePreferences(version);
    return 0;
});

const ChildRole openWindow("open-window", [](const std::vector<std::string>&) {
    QvMetric_Open(&program.settings, PROGRAM_SHORTNAME, PROGRAM_VERSION, nullptr);
    Preferences record;
    Prefs_Load(&record);
    Sleep(INFINITE);
    return 0;
});

const ChildRole firstStart("first-start", [](const std::vector<std::string>& arguments) {
    if (!MountSmallDisk(ConfigFolder(), arguments[0])) return 2;
    return RegisterDeliveredPlugIns() ? 0 : 1;
});

}  // namespace

TEST_F(Start, CommandLinesFallIntoWords) {
    EXPECT_THAT(CommandLine_Split("tarvex  \"C:\\my films\\a.mpg\"\tb.mpg \"\" c\"d e\"f"),
                ElementsAre("tarvex", "C:\\my films\\a.mpg", "b.mpg", "", "cd ef"));
    EXPECT_THAT(CommandLine_Split("\"say \"\"go\"\"\" \"open"), ElementsAre("say \"go\"", "open"));
    EXPECT_THAT(CommandLine_Split("  "), ElementsAre());
}

TEST_F(Start, SwitchesCountOnlyWhenTheWholeLineIsRight) {
    EXPECT_EQ(App_RunCommandString("-nologo \"\" -NOWINDOW", false), S_FALSE) << "an empty word is nothing";
    EXPECT_EQ(program.flags, APP_NOWINDOW | APP_SPLASHCHOSEN);
    program.flags = 0;
    for (const char* line : {"-nologo -nonsense", "-nologo:x", "-nologo -open", "-nologo @", "-nologo /typo"}) {
        EXPECT_EQ(App_RunCommandString(line, false), E_INVALIDARG) << line;
        EXPECT_EQ(program.flags, 0u) << line;
    }
}

TEST_F(Start, ARelativeScriptIsFoundWhereverAPlugInLoads) {
    const TestFolder folder;
    folder.Write("a:b.tvs", std::string("RIFF\4\0\0\0TRVX", 12));
    char before[MAX_PATH]{};
    GetCurrentDirectory(sizeof before, before);
    SetCurrentDirectory(folder.Path().c_str());
    EXPECT_EQ(App_RunCommandString("a:b.tvs", false), S_OK);
    SetCurrentDirectory(before);
    EXPECT_EQ(ReadablePath(OpenList_TakeScript()), folder.Native("a:b.tvs"));
}

TEST_F(Start, ResponseFilesThatNameEachOtherEnd) {
    const TestFolder folder;
    folder.Write("a.txt", "@\"" + folder.Path("b.txt") + "\"");
    folder.Write("b.txt", "-nologo\r\n@\"" + folder.Path("a.txt") + "\"");
    EXPECT_EQ(App_RunCommandString("@\"" + folder.Path("a.txt") + "\"", false), E_INVALIDARG);
    EXPECT_EQ(App_RunCommandString("@\"" + folder.Path("none.txt") + "\" -nologo", false), QV_E_OPEN)
        << "whatever follows";
}

TEST_F(Start, ResponseFilesMayBeginWithAByteOrderMark) {
    const TestFolder folder;
    folder.Write("list.txt", "\xEF\xBB\xBF-nologo\r\n");
    EXPECT_EQ(App_RunCommandString("@\"" + folder.Path("list.txt") + "\"", false), S_FALSE);
    EXPECT_EQ(program.flags, APP_SPLASHCHOSEN);
}

TEST_F(Start, ANewScriptHasAnInstalledFormat) {
    RegisterDeliveredPlugIns();
    ASSERT_EQ(TarvexKrn_InitFileManager(&program.fileIO, PROGRAM_NAME, FALSE, 0, 0), S_OK);
    Frame_OnCommand(nullptr, COMMAND_NEWSCRIPT, nullptr, 0);
    ASSERT_NE(program.script, nullptr);
    ComPtr<IQvRenderFileClass> renderer;
    EXPECT_EQ(program.fileIO->GetRendererClassByID(renderer.Out(), program.script->output.format), S_OK);
    Script_Release(program.script);
    renderer.Reset();
    program.fileIO->Uninitialize();
    program.fileIO->Release();
}

TEST_F(Start, OwnTypefacesCanBeUsedWhileTheProgramRuns) {
    ASSERT_EQ(QvLang_Open(&program.language, GetModuleHandle(nullptr), 0x409, 0), S_OK);
    const TestFolder temporary;
    setenv("TMPDIR", temporary.Native().c_str(), 1);
    {
        const ProgramFonts fonts;
        EXPECT_TRUE(ProgramFonts::AreUsable());
        EXPECT_TRUE(std::filesystem::is_empty(temporary.Native())) << "a kill would leave it";
    }
    unsetenv("TMPDIR");
    QvLang_Close(program.language);
}

TEST_F(Start, PreferencesComeBackAndDamagedOnesAreMended) {
    Preferences record, loaded;
    Prefs_Load(&record);
    EXPECT_EQ(record.leftDockWidth, 300);
    EXPECT_EQ(record.temporaryFolder, DocumentsFolder()) << "players must see the first preview";
    record.leftDockWidth = 512;
    record.interleave = 0.5;
    lstrcpyn(record.appendedText, "\xC3\xA4%s", sizeof record.appendedText);
    Prefs_SetText(record.temporaryFolder, DocumentsFolder() + "\\moved away");
    Prefs_Save(&record);
    Prefs_Load(&loaded);
    EXPECT_EQ(loaded.temporaryFolder, DocumentsFolder());
    EXPECT_EQ(loaded.leftDockWidth, 512);
    EXPECT_EQ(loaded.interleave, 0.5);
    EXPECT_STREQ(loaded.appendedText, "\xC3\xA4%s");

    QvSetMetric(program.settings, 10006, static_cast<DWORD>(-70000));
    QvSetMetric(program.settings, 10032, 4000000000u);
    const BYTE short1[3]{};
    QvSetMetricBinary(program.settings, 10060, short1, sizeof short1);
    Prefs_Load(&loaded);
    EXPECT_EQ(loaded.leftDockWidth, 0);
    EXPECT_LE(loaded.skin, 9u);
    EXPECT_EQ(loaded.interleave, 0.25);
}

TEST_F(Start, WhatAnotherWindowHasStoredMeanwhileStays) {
    const auto storeScript = [](LONG place, const char* path) {
        constexpr DWORD Tag = 400;
        QvSetMetricString(program.settings, 1000 + 2 * place, path);
        QvSetMetricBinary(program.settings, 1001 + 2 * place, &Tag, sizeof Tag);
    };
    Preferences record, loaded;
    Prefs_Load(&record);
    storeScript(0, "C:\\old.tvs");
    RecentScripts recent;
    ScriptMru_Load(recent);

    QvSetMetric(program.settings, 10003, TRUE);  // no splash screen
    storeScript(0, "C:\\theirs.tvs");
    storeScript(1, "C:\\old.tvs");
    record.removesConverted = TRUE;
    Prefs_Save(&record);
    ScriptMru_Add(recent, "C:\\ours.tvs");
    ScriptMru_Save(recent);

    Prefs_Load(&loaded);
    EXPECT_TRUE(loaded.hidesSplash);
    EXPECT_TRUE(loaded.removesConverted);
    EXPECT_THAT(recent.paths, testing::ElementsAre("C:\\ours.tvs", "C:\\theirs.tvs", "C:\\old.tvs"));
}

TEST_F(Start, ASecondWindowKnowsTheLastScriptAndTheStartAfterAKillDoesNot) {
    constexpr LONG RunningMarker = 10017;
    Preferences record, second, next;
    lstrcpyn(record.lastScript, "C:\\web.tvs", sizeof record.lastScript);
    Prefs_Save(&record);
    RunAndKill("open-window", "", [&] {
        Await([] { return QvGetMetric(program.settings, RunningMarker) != FALSE; });
        Prefs_Load(&second);
    });
    EXPECT_STREQ(second.lastScript, "C:\\web.tvs");
    Prefs_Load(&next);
    EXPECT_STREQ(next.lastScript, "") << "it may be what ended the window";
}

TEST_F(Start, PreferencesAreWholeAfterAKillAndOnAFullDisk) {
    std::random_device random;
    for (int round = 0; round < 5; ++round) {
        SavePreferences('A');
        RunAndKill("preferences-saver", "", [&] {
            Await([] { return QvGetMetric(program.settings, 10006) != 'A'; });
            std::this_thread::sleep_for(std::chrono::microseconds(random() % 20'000));
        });
        ExpectWholePreferences();
    }
    for (char version = 'a'; version <= 'z'; ++version) {
        RegFlushKey(HKEY_CURRENT_USER);  // the next changes go to the beginning of their file
        {
            const FullDisk disk((version - 'a') * 4096);
            SavePreferences(version);
        }
        ExpectWholePreferences();
    }
}

TEST_F(Start, RecentScriptsAreWholeOnAFullDisk) {
    const auto stored = [](LONG id) {
        char path[MAX_PATH];
        QvGetMetricStringEx(program.settings, id, path, sizeof path, "", TRUE);
        return std::string(path).substr(0, 50);
    };
    RecentScripts recent;
    for (char version = 'a'; version <= 'z'; ++version) {
        for (DWORD i = 0; i < preferences.recentScripts; ++i)
            ScriptMru_Add(recent, "C:\\" + std::string(100, version) + std::to_string(i));
        RegFlushKey(HKEY_CURRENT_USER);  // the next changes go to the beginning of their file
        {
            const FullDisk disk((version - 'a') * 4096);
            ScriptMru_Save(recent);
        }
        EXPECT_EQ(stored(1000), stored(1010)) << "the first and the last";
    }
    EXPECT_EQ(stored(1000)[3], 'z');
}

TEST_F(Start, RecentScriptsThatHadNoRoomDontComeBackWithMoreRoom) {
    RecentScripts recent;
    for (const char* const path : {"C:\\a.tvs", "C:\\b.tvs", "C:\\c.tvs"}) ScriptMru_Add(recent, path);
    ScriptMru_Save(recent);
    preferences.recentScripts = 2;
    ScriptMru_Load(recent);
    ScriptMru_Add(recent, "C:\\a.tvs");
    ScriptMru_Save(recent);
    preferences.recentScripts = 6;
    ScriptMru_Load(recent);
    ScriptMru_Save(recent);
    char third[MAX_PATH];
    QvGetMetricStringEx(program.settings, 1004, third, sizeof third, "", TRUE);
    EXPECT_STREQ(third, "") << "it would be there twice";
}

TEST_F(Start, PlugInsThatHaveNoRoomToBeRegisteredAreMissed) {
    for (const auto& [room, answer] : {std::pair("400k", 0), {"200k", 1}}) {
        const int status = std::system(ChildCommandLine("first-start", room).c_str());
        if (WEXITSTATUS(status) == 2) GTEST_SKIP() << "no disks of their own for programs here";
        EXPECT_EQ(WEXITSTATUS(status), answer) << room;
    }
}

TEST_F(Start, PlugInsThatWereRegisteredInPartAreRegisteredAgain) {
    RegisterDeliveredPlugIns();
    const std::pair<HKEY, std::string> lastOnes[] = {
        {HKEY_LOCAL_MACHINE, "Software\\Quorvane\\File Formats 2\\{D6C9703A-3257-11D4-8B2F-00AA006BA2BA}"},
        {HKEY_CLASSES_ROOT, "CLSID\\{236EEB2C-C7A6-4C79-9CBA-00AA006BA2BA}"}};
    for (const auto& [root, key] : lastOnes) EXPECT_EQ(QvRegDeleteKey(root, key.c_str()), 0);
    QvRegDeleteKey(HKEY_CLASSES_ROOT, "CLSID\\{236EEB2D-C7A6-4C79-9CBA-00AA006BA2BA}");
    RegisterDeliveredPlugIns();
    for (const auto& [root, key] : lastOnes) EXPECT_TRUE(OpenKey(root, key)) << key;
}
