#include <dlfcn.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/statvfs.h>

#include <filesystem>

#include "kernel/runtime/kernel_state.h"
#include "kernel/runtime/registry.h"
#include "kernel/runtime/results.h"
#include "kernel/runtime/strings.h"
#include "kernel/ui/about_box.h"
#include "kernel/ui/file_dialogs.h"
#include "kernel/ui/help_files.h"
#include "kernel/ui/msgbox.h"
#include "kernel/ui/web_links.h"
#include "kernel/ui/window_tools.h"
#include "platform/base/module.h"
#include "platform/base/system.h"
#include "platform/base/text.h"
#include "platform/controls/property_sheet.h"
#include "platform/shell/file_dialog.h"
#include "platform/window/headless.h"
#include "tests/support/opener.h"

namespace {

using testing::HasSubstr;

constexpr int FolderField = 101;

bool isCloudFolder = false;  ///< whose service tells no limit

struct Dialogs : testing::Test {
    void SetUp() override { user::StartHeadless(); }
    void TearDown() override { user::StartHeadless(); }

    static std::string TextOf(HWND parent, int id) {
        std::string text(8192, '\0');
        text.resize(GetDlgItemText(parent, id, text.data(), static_cast<int>(text.size())));
        return text;
    }
    static HWND Front() { return GetForegroundWindow(); }

    TestFolder disk;
};

}  // namespace

// In place of the system's.
extern "C" int statvfs(const char* path, struct statvfs* volume) noexcept {
    static const auto system = reinterpret_cast<int (*)(const char*, struct statvfs*)>(dlsym(RTLD_NEXT, "statvfs"));
    const int result = system(path, volume);
    if (isCloudFolder) volume->f_blocks = volume->f_bavail = (1ULL << 50) / volume->f_frsize;
    return result;
}

TEST_F(Dialogs, AFolderIsChosenFromWhereItWas) {
    std::filesystem::create_directories(disk.Native("Winter/Old"));
    const auto type = [](const char* text) {
        SetDlgItemText(Front(), FolderField, text);
        SetFocus(GetDlgItem(Front(), FolderField));
    };
    char path[MAX_PATH];
    const auto choose = [&] {
        lstrcpyn(path, disk.Path("Winter").c_str(), sizeof path);
        return QvSelectDirectoryDlgEx(nullptr, "Save the results in:", path, sizeof path, TRUE, TRUE);
    };
    user::Then([&] {
        EXPECT_EQ(TextOf(Front(), FolderField), disk.Native("Winter"));
        user::SavePicture(Front(), "folder_dialog");
        type("no/such folder");
    });
    user::Key(VK_RETURN);
    user::Then([] { user::SavePicture(Front(), "folder_refused"); });
    user::Key(VK_RETURN);  // the box
    user::Then([&] { type("Old"); });
    user::Key(VK_RETURN);
    EXPECT_EQ(choose(), S_OK);
    EXPECT_EQ(path, disk.Path("Winter") + "\\Old\\");

    user::Key(VK_ESCAPE);
    EXPECT_EQ(choose(), QV_E_CANCELLED);
    EXPECT_EQ(path, disk.Path("Winter"));
    EXPECT_EQ(QvSelectDirectoryDlg(nullptr, "", path, 100), E_INVALIDARG);

    const std::string deep = std::string(120, 'a') + '/' + std::string(120, 'b');
    std::filesystem::create_directories(disk.Native("Winter/" + deep));
    user::Then([&] { type(deep.c_str()); });
    user::Key(VK_RETURN);
    user::Then([] { user::SavePicture(Front(), "folder_too_long"); });
    user::Key(VK_RETURN);  // the box
    user::Key(VK_ESCAPE);
    EXPECT_EQ(choose(), QV_E_CANCELLED);
}

TEST_F(Dialogs, AFileIsChosenFromWhereItWas) {
    disk.Write("a.wav", "");
    char path[MAX_PATH];
    lstrcpyn(path, disk.Path("b.wav").c_str(), sizeof path);
    int filter = 2;
    user::Then([] {
        EXPECT_EQ(TextOf(Front(), FILEDIALOG_NAMEFIELD), "b.wav");
        EXPECT_FALSE(IsWindowVisible(GetDlgItem(Front(), 1136))) << "the types aren't wanted";
        EXPECT_TRUE(IsWindowVisible(GetDlgItem(Front(), 1120)));
        SetDlgItemText(Front(), FILEDIALOG_NAMEFIELD, "a.wav");
    });
    user::Key(VK_RETURN);
    EXPECT_EQ(QvSelectFileDlg(nullptr, "Sound", path, sizeof path, "Sound\0*.wav\0All\0*.*\0", &filter, nullptr, 0,
                              nullptr, 0, FALSE),
              S_OK);
    EXPECT_EQ(path, disk.Path("a.wav"));
    EXPECT_EQ(filter, 2);
}

TEST_F(Dialogs, AFileDialogOpensItsHelp) {
    std::filesystem::create_directories(disk.Native("guide"));
    disk.Write("guide/7.html", "");
    DesktopOpener opener;
    std::string book = disk.Path("guide.hlp");
    char path[MAX_PATH]{};
    user::Then([] {
        user::SavePicture(Front(), "file_dialog_help");
        user::Click(GetDlgItem(Front(), IDHELP), 5, 5);
    });
    user::Then([] { user::Key(VK_ESCAPE); });
    EXPECT_EQ(QvSelectFileDlgEx(nullptr, "Sound", path, sizeof path, "Sound\0*.wav\0", nullptr, nullptr, 7, book.data(),
                                0, TRUE, OFN_SHOWHELP | OFN_ENABLEHOOK | OFN_EXPLORER),
              E_FAIL);
    EXPECT_EQ(opener.TakeAsked(), disk.Native("guide/7.html") + "|");
}

TEST_F(Dialogs, PathsGiveUpFoldersFirst) {
    const HDC dc = GetDC(nullptr);
    const auto shorten = [&](std::string path, int width) {
        EXPECT_TRUE(QvCalcPathEllipsis(dc, path.data(), width));
        return std::string(path.c_str());
    };
    const std::string path = "C:\\Programs\\Häuser\\Media\\x.wav";
    SIZE whole{};
    GetTextExtentPoint32(dc, path.c_str(), static_cast<int>(path.size()), &whole);
    EXPECT_EQ(shorten(path, whole.cx), path);
    EXPECT_THAT(shorten(path, whole.cx - 10), testing::MatchesRegex(".:.*\\.\\.\\..*\\\\Media\\\\x\\.wav"));
    EXPECT_EQ(shorten(path, 1), "...\\x.wav");
    EXPECT_EQ(shorten("nothing to cut", 1), "nothing to cut");
    ReleaseDC(nullptr, dc);
}

TEST_F(Dialogs, FreeSpaceIsThatOfThePath) {
    char text[64];
    QvFormatDiskFreeSpace((disk.Path() + '\\').c_str(), text);
    EXPECT_THAT(text, testing::MatchesRegex("[0-9.]+ [GM]B free"));
    isCloudFolder = true;
    QvFormatDiskFreeSpace((disk.Path() + '\\').c_str(), text);
    isCloudFolder = false;
    EXPECT_STREQ(text, "429,496.7 GB free") << "the most that is told";
    for (const char* nowhere : {"", "C:\\no such folder\\"}) {
        QvFormatDiskFreeSpace(nowhere, text);
        EXPECT_STREQ(text, "Free space unknown");
    }
}

TEST_F(Dialogs, AWindowThatWasLeftMinimisedComesBackAsLargeAsItWas) {
    for (const int command : {SW_SHOWMAXIMIZED, SW_SHOWNORMAL}) {
        const HWND window = CreateWindowEx(0, "Static", "", WS_OVERLAPPEDWINDOW, 10, 10, 300, 200, nullptr, nullptr,
                                           GetModuleHandle(nullptr), nullptr);
        ShowWindow(window, command);
        ShowWindow(window, SW_MINIMIZE);
        WINDOWPLACEMENT placement{sizeof placement};
        GetWindowPlacement(window, &placement);
        QvFixWindowPlacement(&placement);
        EXPECT_EQ(placement.showCmd, static_cast<UINT>(command));
        DestroyWindow(window);
    }
}

TEST_F(Dialogs, TheAboutBoxNamesProgramAndComputer) {
    const QVABOUTBOXINFO info{.pages = QVABOUT_GENERAL | QVABOUT_COMPUTER | QVABOUT_COPYRIGHTS,
                              .name = "Quorvane Tarvex",
                              .version = "Version 5.0 (Build 117)",
                              .copyright = "Copyright 2026 Quorvane",
                              .comments = "Converts whole lists of audio and video files.",
                              .webText = "www.example.org",
                              .webPage = reinterpret_cast<UINT_PTR>("http://www.example.org/"),
                              .computerText = "Plug-ins: 3",
                              .secondWebText = "Support",
                              .secondWebPage = reinterpret_cast<UINT_PTR>("http://www.example.org/help")};
    DesktopOpener opener;
    const auto page = [] { return PropSheet_GetCurrentPageHwnd(Front()); };
    user::Then([&] {
        EXPECT_EQ(TextOf(page(), 1006), info.version);
        user::SavePicture(Front(), "about_general");
        for (const auto& [link, address] :
             {std::pair{1014, "http://www.example.org/|"}, {1015, "http://www.example.org/help|"}}) {
            user::Click(GetDlgItem(page(), link), 5, 5);
            user::Then([&opener, address = address] { EXPECT_EQ(opener.TakeAsked(), address); });
        }
        user::Key(VK_TAB, {VK_CONTROL});
        user::Then([&] {
            const std::string text = TextOf(page(), 1013);
            EXPECT_THAT(text, HasSubstr("    Platform:                 " + SystemName()));
            EXPECT_THAT(text, HasSubstr("Physical memory"));
            EXPECT_THAT(text, HasSubstr("\r\nPlug-ins: 3"));
            user::SavePicture(Front(), "about_computer");
        });
        user::Key(VK_TAB, {VK_CONTROL});
        user::Then([] { user::SavePicture(Front(), "about_libraries"); });
        user::Key(VK_RETURN);
    });
    EXPECT_EQ(QvAboutBox(nullptr, &info, sizeof info), 0);

    user::Then([&] { EXPECT_FALSE(GetDlgItem(page(), 1006)) << "it opens with the page shown last"; });
    user::Key(VK_ESCAPE);
    QvAboutBox(nullptr, &info, sizeof info);
    const QVABOUTBOXINFO missing{.mode = 2, .pages = QVABOUT_GENERAL};
    EXPECT_EQ(QvAboutBox(nullptr, &missing, sizeof missing), 0) << "and doesn't wait for anybody";
}

TEST_F(Dialogs, TipsGoRound) {
    QVTIPOFDAYINFO tip{
        .language = KernelLanguage(), .first = 4225, .last = 4227, .current = 4227, .showsAtStart = TRUE};
    user::Then([] { user::SavePicture(Front(), "tip_of_day"); });
    user::Key('S', {VK_MENU});
    user::Key('N', {VK_MENU});
    user::Then([] { EXPECT_EQ(TextOf(Front(), 1004), KernelText(4225)); });
    user::Key('N', {VK_MENU});
    user::Key('N', {VK_MENU});
    user::Key(VK_ESCAPE);
    EXPECT_EQ(QvTipOfDay(nullptr, &tip, FALSE), 4228u);
    EXPECT_EQ(tip.current, 4225);
    EXPECT_FALSE(tip.showsAtStart);
    EXPECT_EQ(QvTipOfDay(nullptr, &tip, FALSE), 0u);
}

TEST_F(Dialogs, HelpIsLookedForInTheUsersLanguage) {
    char module[MAX_PATH], path[MAX_PATH];
    GetModuleFileName(nullptr, module, sizeof module);
    const std::string name = std::string(module).substr(std::string(module).rfind('\\') + 1);
    StoreSharedInformation(SHARED_HELPFOLDER, disk.Path());
    const auto find = [&] {
        EXPECT_TRUE(QvHelp_CreateHelpFilePathEX(QVHELP_HTMLHELP, nullptr, path, sizeof path));
        return std::string(path);
    };
    const LANGID before = QvLang_GetLangID(KernelLanguage());
    QvLang_UpdateKernelLCID(KernelLanguage(), 0x407, 0);
    EXPECT_EQ(find(), disk.Path(name + ".chm"));
    std::filesystem::create_directories(disk.Native(name + "DEA"));
    EXPECT_EQ(find(), disk.Path(name + "DEA.chm"));
    std::filesystem::create_directories(disk.Native(name + "DEU"));
    EXPECT_EQ(find(), disk.Path(name + "DEU.chm"));
    QvLang_UpdateKernelLCID(KernelLanguage(), before, 0);

    constexpr DWORD Table[] = {5, 50, 0, 0};
    EXPECT_EQ(QvHelp_ContextPopupHelp(QVHELP_WINHELP, nullptr, 0, 6, Table, path), 0);
    EXPECT_EQ(QvHelp_ContextHelp(QVHELP_WINHELP, nullptr, 0, HELP_QUIT, disk.Path("other.hlp").c_str()), 0);
}

TEST_F(Dialogs, OnlyWebPagesAreOpened) {
    DesktopOpener opener;
    StoreSharedInformation(SHARED_WEBSITE, "");
    disk.Write("script.sh", "");
    const std::string file = disk.Path("script.sh");
    const auto opens = [](UINT_PTR page) {
        return reinterpret_cast<INT_PTR>(Internet_BrowseWebPage(nullptr, page)) > 32;
    };
    EXPECT_FALSE(opens(reinterpret_cast<UINT_PTR>(file.c_str())));
    EXPECT_FALSE(opens(7));
    EXPECT_FALSE(opens(WEBPAGE_SUPPORT)) << "nobody has told where our site is";
    EXPECT_EQ(Internet_SendFeedback(nullptr, "x"), E_FAIL);
    EXPECT_EQ(opener.Asked(), "");
    StoreSharedInformation(SHARED_WEBSITE, "https://example.org");
    EXPECT_TRUE(opens(WEBPAGE_SUPPORT));
    EXPECT_EQ(opener.TakeAsked(), "https://example.org/info.asp?Place=Support|");
}
