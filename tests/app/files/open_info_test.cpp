#include "app/files/open_info.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <filesystem>

#include "app/conversion/script/script_document.h"
#include "app/conversion/script/script_file.h"
#include "app/files/open_dialog.h"
#include "app/files/recent_names.h"
#include "app/preferences.h"
#include "app/shell/plugin_setup.h"
#include "kernel/fileio/file_io_manager.h"
#include "platform/base/file.h"
#include "platform/base/text.h"
#include "platform/base/time_units.h"
#include "platform/shell/file_dialog.h"
#include "platform/window/headless.h"
#include "tests/app/shell/open_program.h"
#include "tests/support/clips.h"
#include "tests/support/test_folder.h"

using ::testing::ElementsAre;

constexpr int RecentFolders = 40185;

TEST(OpenInfo, NamesStandAloneOrInQuotes) {
    EXPECT_THAT(MultiSel_GetNames("a b.mpg"), ElementsAre("a b.mpg"));
    EXPECT_THAT(MultiSel_GetNames("\"a.mpg\" \"b c.mpg\" \"d\""), ElementsAre("a.mpg", "b c.mpg", "d"));
}

TEST(OpenInfo, AScriptIsNoticedAmongSeveralFiles) {
    const TestFolder folder;
    OpenProgram();
    folder.Write("a.tvs", std::string("RIFF\x04\0\0\0TRVX", 12));
    folder.Write("b.qvk", "peaks");
    const HWND panel = CreateWindow("Static", "", 0, 0, 0, 200, 50, nullptr, nullptr, program.instance, nullptr);
    for (const int id : {OPENINFO_FILETYPE, OPENINFO_SCRIPT})
        CreateWindow("Static", "", WS_CHILD, 0, 0, 200, 20, panel, ChildId(id), program.instance, nullptr);
    for (const auto& [names, hasScript] : {std::pair("\"b.qvk\" \"a.tvs\"", TRUE), std::pair("b.qvk", FALSE)}) {
        char text[100];
        OpenInfo_Show(panel, folder.Path(), names);
        EXPECT_EQ(IsWindowEnabled(GetDlgItem(panel, OPENINFO_SCRIPT)), hasScript) << names;
        GetDlgItemText(panel, OPENINFO_FILETYPE, text, sizeof text);
        EXPECT_STREQ(text, "Quorvane peak file") << "the first one is described";
    }
    DestroyWindow(panel);
    CloseProgram();
}

TEST(OpenInfo, LengthsAreTimesToTheNearestSecond) {
    EXPECT_EQ(LengthText(120 * UnitsPerSecond), "00:02:00");
    EXPECT_EQ(LengthText(120 * UnitsPerSecond - 400'000), "00:02:00") << "a film whose last picture has no length";
    EXPECT_EQ(LengthText(30 * 3600 * UnitsPerSecond), "30:00:00");
}

TEST(RecentNames, FoldersThatAnEarlierVersionHasSpelledOtherwiseStandThereOnce) {
    const TestFolder folder;
    std::filesystem::create_directory(folder.Native("a: one?"));
    const std::string path = TypedPath(folder.Native("a: one?"));
    QvAddMRUNames(RECENT_FOLDERS, folder.Path("a： one？").c_str());
    QvAddMRUNames(RECENT_FOLDERS, path.c_str());
    EXPECT_THAT(RecentNames_Get(RECENT_FOLDERS), testing::ElementsAre(path));
}

TEST(OpenInfo, TheDialogSaysWhatTheChosenFileIs) {
    const TestFolder folder;
    OpenProgram();
    RegisterDeliveredPlugIns();
    ASSERT_EQ(TarvexKrn_InitFileManager(&program.fileIO, PROGRAM_NAME, FALSE, 0, 0), S_OK);
    MakeClip(folder.Native("film.mpg"),
             "-f lavfi -i testsrc2=size=352x288:rate=25:duration=2 -f lavfi -i sine=d=2 "
             "-ar 44100 -ac 2 -c:v mpeg2video -c:a mp2 -f vob");
    MakeClip(folder.Native("sound.wma"), "-f lavfi -i sine=d=1 -c:a wmav2");
    folder.Write("notes.txt", "text");
    const auto script = ComPtr<ScriptDocument>::Adopt(Script_CreateUsual());
    ASSERT_EQ(Script_WriteFile(script.Get(), folder.Path("old script")), S_OK);
    lstrcpyn(preferences.lastMediaFolder, folder.Path().c_str(), sizeof preferences.lastMediaFolder);
    preferences.lastMediaFilter = 1;
    QvAddMRUNames(RECENT_FOLDERS, folder.Path("gone").c_str());

    const auto shown = [](int control) {
        std::string found;
        for (HWND child = GetWindow(GetForegroundWindow(), GW_CHILD); child; child = GetWindow(child, GW_HWNDNEXT)) {
            char text[200]{};
            if (GetDlgItem(child, control) && GetDlgItemText(child, control, text, sizeof text)) found = text;
        }
        return found;
    };
    const auto choose = [&](const char* name, std::function<void()> look) {
        user::Then([] { SetFocus(GetDlgItem(GetForegroundWindow(), 1120)); });
        user::Type(name);
        user::Then([&, look] { EXPECT_EQ(shown(OPENINFO_FILETYPE), ""); });
        user::Wait(3000);
        user::Then(std::move(look));
    };
    choose("f", [&] {
        user::SavePicture(GetForegroundWindow(), "open_media_film");
        EXPECT_EQ(shown(OPENINFO_FILETYPE), "MPEG");
        EXPECT_EQ(shown(OPENINFO_STREAMS), "2");
        EXPECT_EQ(shown(OPENINFO_AUDIO), "44,100 Hz, Stereo");
        EXPECT_EQ(shown(OPENINFO_VIDEO), "352x288, 24 bit, 25.000 fps");
        EXPECT_EQ(shown(OPENINFO_VIDEOLENGTH), "00:00:02");
    });
    choose("s", [&] { EXPECT_NE(shown(OPENINFO_FILETYPE), "") << "its reader has no name for it"; });
    choose("n", [&] { EXPECT_EQ(shown(OPENINFO_FILETYPE), "Unknown"); });
    choose("o", [&] {
        user::SavePicture(GetForegroundWindow(), "open_media_script");
        EXPECT_EQ(shown(OPENINFO_FILETYPE), "Quorvane Tarvex project");
        EXPECT_EQ(shown(OPENINFO_AUDIO), "");
    });
    user::Then([] {
        for (HWND child = GetWindow(GetForegroundWindow(), GW_CHILD); child; child = GetWindow(child, GW_HWNDNEXT))
            if (const HWND recent = GetDlgItem(child, RecentFolders)) SetFocus(recent);
    });
    user::Key(VK_DOWN);
    user::Then([] {
        char text[200]{};
        GetWindowText(GetForegroundWindow(), text, sizeof text);
        EXPECT_STRNE(text, "Add Media") << "a box says that it is gone";
    });
    user::Key(VK_RETURN);
    user::Then([&] { EXPECT_EQ(shown(RecentFolders), "") << "not one that the list doesn't show"; });
    user::Key(VK_ESCAPE);
    char path[MAX_PATH];
    QVFILE_DLG_PARAMS parameters{.title = "Add Media"};
    EXPECT_EQ(Project_FileOpenDlg(nullptr, path, &parameters, nullptr), 1);

    program.fileIO->Uninitialize();
    program.fileIO->Release();
    CloseProgram();
}
