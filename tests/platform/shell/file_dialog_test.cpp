#include "platform/shell/file_dialog.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <filesystem>
#include <functional>
#include <string_view>

#include "platform/base/locale.h"
#include "platform/base/slow_work.h"
#include "platform/controls/combo_box.h"
#include "platform/controls/list_view.h"
#include "platform/shell/folder_dialog.h"
#include "platform/window/headless.h"
#include "tests/support/test_folder.h"

namespace {

constexpr int FileList = 1120, UpButton = 1040, PlaceList = 1137;

class FileDialogTest : public testing::Test {
protected:
    void SetUp() override {
        user::StartHeadless();
        std::filesystem::create_directories(disk.Native("Winter/Old"));
        for (const char* name : {"a.wav", "b.wav", "notes.txt", "Winter/sea.wav"}) disk.Write(name, name);
    }
    void TearDown() override { user::StartHeadless(); }

    OPENFILENAME Request(DWORD flags) {
        return {.lStructSize = sizeof(OPENFILENAME),
                .lpstrFilter = "Sound\0*.wav;*.aif\0All Files\0*.*\0",
                .nFilterIndex = 9,
                .lpstrFile = file,
                .nMaxFile = sizeof file,
                .lpstrInitialDir = folder.c_str(),
                .Flags = flags | OFN_EXPLORER,
                .lpstrDefExt = "wav"};
    }
    static HWND Dialog() { return GetForegroundWindow(); }

    const TestFolder disk;
    const std::string folder = disk.Path();
    char file[1024]{};
};

bool isWinterAsked = false;  ///< by the window's own thread

}  // namespace

// In place of the system's.
extern "C" int statx(int folder, const char* path, int flags, unsigned mask, struct statx* facts) noexcept {
    isWinterAsked |= std::string_view(path).ends_with("/Winter") && gettid() == getpid();
    return static_cast<int>(syscall(SYS_statx, folder, path, flags, mask, facts));
}

TEST_F(FileDialogTest, OpensOneFileOrSeveral) {
    OPENFILENAME request = Request(OFN_ALLOWMULTISELECT | OFN_FILEMUSTEXIST | OFN_ENABLESIZING);
    user::Then([] { user::SavePicture(Dialog(), "open_dialog"); });
    user::Type("b.wav");
    user::Key(VK_RETURN);
    ASSERT_TRUE(GetOpenFileName(&request));
    EXPECT_EQ(file, folder + "\\b.wav");
    EXPECT_STREQ(file + request.nFileOffset, "b.wav");
    EXPECT_EQ(request.nFilterIndex, 1u) << "one beyond the list takes the first";

    const auto selectAll = [] { user::Key('A', {VK_CONTROL}); };
    const auto selectInList = [] {
        user::Then([] { SetFocus(GetDlgItem(Dialog(), FileList)); });
        user::Type("a");
        user::Key(VK_DOWN, {VK_SHIFT});
    };
    const auto selectAllInList = [&] {
        user::Then([] { SetFocus(GetDlgItem(Dialog(), FileList)); });
        selectAll();
    };
    for (const std::function<void()>& select : {std::function<void()>(selectAll), {selectInList}, {selectAllInList}}) {
        file[0] = 0;
        select();
        user::Then([] {
            char names[64];
            GetDlgItemText(Dialog(), FILEDIALOG_NAMEFIELD, names, sizeof names);
            EXPECT_STREQ(names, "\"a.wav\" \"b.wav\"");
            EXPECT_EQ(ListView_GetSelectedCount(GetDlgItem(Dialog(), FileList)), 2u) << "not the folder beside them";
        });
        user::Key(VK_RETURN);
        ASSERT_TRUE(GetOpenFileName(&request));
        EXPECT_EQ(file, folder);
        EXPECT_EQ(std::string(file + request.nFileOffset, 13), std::string("a.wav\0b.wav\0\0", 13));
    }
}

TEST_F(FileDialogTest, FilesThatAreTakenOutOfTheSelectionAreNotOpened) {
    OPENFILENAME request = Request(OFN_ALLOWMULTISELECT | OFN_FILEMUSTEXIST);
    user::Then([] { SetFocus(GetDlgItem(Dialog(), FileList)); });
    user::Key('A', {VK_CONTROL});
    user::Type("b");
    user::Key(VK_RETURN);
    ASSERT_TRUE(GetOpenFileName(&request));
    EXPECT_EQ(file, folder + "\\b.wav");
}

TEST_F(FileDialogTest, AFileThatIsClickedAgainTakesThePlaceOfWhatWasTyped) {
    OPENFILENAME request = Request(OFN_FILEMUSTEXIST);
    const auto clickFile = [] {
        RECT place;
        ListView_GetItemRect(GetDlgItem(Dialog(), FileList), 1, &place, LVIR_LABEL);
        user::Click(GetDlgItem(Dialog(), FileList), place.left + 5, place.top + 5);
    };
    user::Then([&] {
        clickFile();
        user::Then([] { SetFocus(GetDlgItem(Dialog(), FILEDIALOG_NAMEFIELD)); });
        user::Type("missing");
        clickFile();
        user::Then([] {
            char name[64];
            GetDlgItemText(Dialog(), FILEDIALOG_NAMEFIELD, name, sizeof name);
            EXPECT_STREQ(name, "a.wav");
        });
        user::Key(VK_ESCAPE);
    });
    GetOpenFileName(&request);
}

TEST_F(FileDialogTest, OfSeveralFoldersTheOneThatOpensLooksChosen) {
    std::filesystem::create_directories(disk.Native("Spring"));
    OPENFILENAME request = Request(OFN_ALLOWMULTISELECT | OFN_FILEMUSTEXIST);
    user::Then([] { SetFocus(GetDlgItem(Dialog(), FileList)); });
    user::Type("s");
    user::Key(VK_DOWN, {VK_SHIFT});
    user::Then([] { EXPECT_EQ(ListView_GetSelectedCount(GetDlgItem(Dialog(), FileList)), 1u); });
    user::Key(VK_RETURN);
    user::Then([&] {
        char path[260];
        SendMessage(Dialog(), CDM_GETFOLDERPATH, sizeof path, path);
        EXPECT_EQ(path, folder + "\\Winter");
    });
    user::Key(VK_ESCAPE);
    GetOpenFileName(&request);
}

TEST_F(FileDialogTest, AFolderWhoseDiskDoesNotAnswerHoldsUpNoDialog) {
    OPENFILENAME request = Request(OFN_FILEMUSTEXIST);
    isWinterAsked = false;
    user::Then([] { EXPECT_EQ(ListView_GetItemCount(GetDlgItem(Dialog(), FileList)), 3); });
    user::Key(VK_ESCAPE);
    GetOpenFileName(&request);
    EXPECT_FALSE(isWinterAsked);
}

TEST_F(FileDialogTest, ASecondDoubleClickWhileAFolderIsReadOpensNothingInIt) {
    OPENFILENAME request = Request(OFN_FILEMUSTEXIST);
    user::Then([&] {
        for (int time = 0; time < 2; ++time) user::DoubleClick(GetDlgItem(Dialog(), FileList), 30, 5);
        user::Then([&] {
            char path[260];
            SendMessage(Dialog(), CDM_GETFOLDERPATH, sizeof path, path);
            EXPECT_EQ(path, folder + "\\Winter");
        });
        user::Key(VK_ESCAPE);
    });
    GetOpenFileName(&request);
}

TEST_F(FileDialogTest, LeadsToNetworkFoldersOfTheFileManager) {
    const std::string share = "gvfs/smb-share:server=nas,share=films";
    std::filesystem::create_directories(disk.Native(share));
    const char* const session = getenv("XDG_RUNTIME_DIR");
    const std::string before = session ? session : "";
    setenv("XDG_RUNTIME_DIR", disk.Native().c_str(), 1);
    OPENFILENAME request = Request(OFN_FILEMUSTEXIST);
    user::Then([&] {
        EXPECT_GE(SendMessage(GetDlgItem(Dialog(), PlaceList), CB_FINDSTRINGEXACT, static_cast<WPARAM>(-1),
                              disk.Native(share).c_str()),
                  0);
    });
    user::Key(VK_ESCAPE);
    GetOpenFileName(&request);
    session ? setenv("XDG_RUNTIME_DIR", before.c_str(), 1) : unsetenv("XDG_RUNTIME_DIR");
}

TEST_F(FileDialogTest, FilesComeAndGoWhileItIsOpen) {
    OPENFILENAME request = Request(OFN_FILEMUSTEXIST);
    const auto list = [] { return GetDlgItem(Dialog(), FileList); };
    user::Then([&] { SetFocus(list()); });
    user::Type("b");
    user::Then([&] {
        SetDlgItemText(Dialog(), FILEDIALOG_NAMEFIELD, "typed");
        disk.Write("aa.wav", "");
        std::filesystem::remove(disk.Native("a.wav"));
        disk.Write("c.wav", "");
    });
    for (int look = 0; look < 2; ++look) {
        user::Wait(1000);
        user::Then([] { EXPECT_FALSE(IsSlowWorkRunning(LongestDiskAnswer)); });
    }
    user::Wait(1000);
    user::Then([&] {
        std::vector<std::string> names;
        for (int item = 0; item < ListView_GetItemCount(list()); ++item) {
            char name[64];
            ListView_GetItemText(list(), item, 0, name, sizeof name);
            names.emplace_back(name);
        }
        EXPECT_THAT(names, testing::ElementsAre("Winter", "aa.wav", "b.wav", "c.wav"));
        EXPECT_EQ(ListView_GetNextItem(list(), -1, LVNI_SELECTED), 2);
        char name[64];
        GetDlgItemText(Dialog(), FILEDIALOG_NAMEFIELD, name, sizeof name);
        EXPECT_STREQ(name, "typed");
    });
    user::Key(VK_ESCAPE);
    GetOpenFileName(&request);
}

TEST_F(FileDialogTest, SpeaksTheLanguageOfTheProgram) {
    SetUserLocale(0x407);
    OPENFILENAME request = Request(OFN_FILEMUSTEXIST);
    const auto title = [&] {
        std::string text(64, '\0');
        user::Then([&] { text.resize(static_cast<std::size_t>(GetWindowText(Dialog(), text.data(), 64))); });
        user::Key(VK_ESCAPE);
        GetOpenFileName(&request);
        return text;
    };
    EXPECT_EQ(title(),
              "\xC3\x96"
              "ffnen");
    SetInterfaceLanguage(MAKELANGID(LANG_ENGLISH, SUBLANG_DEFAULT));
    EXPECT_EQ(title(), "Open");
    SetInterfaceLanguage(0);
    SetUserLocale(0);
}

TEST_F(FileDialogTest, TheWheelTurnsTheListBelowThePointerWhileANameIsTyped) {
    for (int i = 0; i < 200; ++i) disk.Write(std::to_string(i) + ".wav", "");
    OPENFILENAME request = Request(OFN_FILEMUSTEXIST);
    const auto scrolledIn = [&](const std::string& opened) {
        int position = -1;
        request.lpstrInitialDir = opened.c_str();
        user::Then([&] {
            user::MoveTo(GetDlgItem(Dialog(), FileList), 20, 20);
            user::Wheel(-2);
            user::Then([&] { position = GetScrollPos(GetDlgItem(Dialog(), FileList), SB_HORZ); });
            user::Key(VK_ESCAPE);
        });
        GetOpenFileName(&request);
        return position;
    };
    EXPECT_EQ(scrolledIn(folder), 2);
    EXPECT_EQ(scrolledIn(folder + "\\Winter"), 0) << "all of it shows";
}

TEST_F(FileDialogTest, AReturnPostedToTheNameGoesToAFolder) {
    OPENFILENAME request = Request(OFN_FILEMUSTEXIST);
    user::Then([&] {
        const HWND name = GetDlgItem(Dialog(), FILEDIALOG_NAMEFIELD);
        SetWindowText(name, (folder + "\\Winter").c_str());
        SetFocus(name);
        PostMessage(name, WM_KEYDOWN, VK_RETURN, 0);
    });
    user::Then([&] {
        char path[260];
        SendMessage(Dialog(), CDM_GETFOLDERPATH, sizeof path, path);
        EXPECT_EQ(path, folder + "\\Winter");
    });
    user::Type("missing.wav");
    user::Key(VK_RETURN);  // there is no such file
    user::Key(VK_RETURN);  // so the box says
    user::Key(VK_ESCAPE);
    EXPECT_FALSE(GetOpenFileName(&request));
    EXPECT_EQ(CommDlgExtendedError(), 0u);
}

TEST_F(FileDialogTest, ASidePanelHearsWhatHappensAndMayKeepTheDialogOpen) {
    static std::vector<UINT> heard;
    static std::string names;
    heard.clear();
    OPENFILENAME request = Request(OFN_FILEMUSTEXIST | OFN_ENABLEHOOK | OFN_ENABLETEMPLATE);
    request.lpTemplateName = MAKEINTRESOURCE(1);
    request.lpfnHook = [](HWND panel, UINT message, WPARAM, LPARAM lParam) -> INT_PTR {
        if (message != WM_NOTIFY) return message == WM_INITDIALOG;
        heard.push_back(reinterpret_cast<const NMHDR*>(lParam)->code);
        if (heard.back() != CDN_FILEOK) return FALSE;
        char text[64]{};
        SendMessage(GetParent(panel), CDM_GETSPEC, sizeof text, text);
        names += text;
        SetWindowLong(panel, DWL_MSGRESULT, names == "a.wav");  // refused the first time
        return TRUE;
    };
    static constexpr SIZE SmallScreen{512, 410};
    user::StartHeadless(true, SmallScreen.cx, SmallScreen.cy);
    user::Then([] {
        RECT place;
        GetWindowRect(Dialog(), &place);
        EXPECT_LE(place.bottom - place.top, SmallScreen.cy) << "the files make room for the panel";
        EXPECT_LE(place.right - place.left, SmallScreen.cx) << "also for the bar";
        user::SavePicture(Dialog(), "open_dialog_panel");
    });
    user::Then([] { SetFocus(GetDlgItem(Dialog(), FileList)); });
    user::Type("a");
    user::Key(VK_RETURN);
    user::Key(VK_RETURN);
    ASSERT_TRUE(GetOpenFileName(&request));
    EXPECT_EQ(names, "a.wava.wav");
    EXPECT_THAT(heard, testing::ElementsAre(CDN_INITDONE, CDN_FOLDERCHANGE, CDN_SELCHANGE, CDN_FILEOK, CDN_FILEOK));
}

TEST_F(FileDialogTest, SavingAddsTheExtensionAndAsksBeforeReplacing) {
    OPENFILENAME request = Request(OFN_OVERWRITEPROMPT | OFN_HIDEREADONLY);
    user::Type("a");
    user::Key(VK_RETURN);
    user::Then([] { user::SavePicture(Dialog(), "replace_question"); });
    user::Key(VK_RETURN);  // No is the default
    user::Type("c");       // "ac": the caret is behind the first letter
    user::Key(VK_RETURN);
    ASSERT_TRUE(GetSaveFileName(&request));
    EXPECT_EQ(file, folder + "\\ac.wav");

    file[0] = 0;
    user::Type("Choir 24.12");
    user::Key(VK_RETURN);
    ASSERT_TRUE(GetSaveFileName(&request));
    EXPECT_EQ(file, folder + "\\Choir 24.12.wav") << "a dot within a name";
}

TEST_F(FileDialogTest, SavingGoesIntoTheFolderThatWasSelectedLast) {
    OPENFILENAME request = Request(OFN_OVERWRITEPROMPT);
    const auto select = [] {
        user::Then([] { SetFocus(GetDlgItem(Dialog(), FileList)); });
        user::Type("Winter");
    };
    const auto save = [] {
        user::Then([] { user::Click(GetDlgItem(Dialog(), IDOK), 10, 10); });
        user::Then([] {});
    };
    user::Type("new");
    select();
    save();
    save();
    ASSERT_TRUE(GetSaveFileName(&request));
    EXPECT_EQ(file, folder + "\\Winter\\new.wav");

    file[0] = 0;
    select();
    user::Then([] { SetFocus(GetDlgItem(Dialog(), FILEDIALOG_NAMEFIELD)); });
    user::Type("new");
    save();
    ASSERT_TRUE(GetSaveFileName(&request));
    EXPECT_EQ(file, folder + "\\new.wav") << "the name came last";
}

TEST_F(FileDialogTest, FoldersAreChosenWithinTheirRoot) {
    static std::string refused;
    FolderRequest request{.title = "Please select a folder:", .start = folder, .root = folder};
    request.refuse = [](HWND, LPCSTR path) { refused = path; };
    user::Key(VK_RETURN);
    EXPECT_EQ(ChooseFolder(request), folder) << "nothing is selected: the folder that is shown";

    user::Then([] { user::SavePicture(Dialog(), "folder_dialog"); });
    user::Key(VK_BACK);  // stays within the root
    user::Type("w");
    user::Key(VK_RETURN);  // into Winter
    user::Then([] { SetFocus(GetDlgItem(Dialog(), UpButton)); });
    user::Key(VK_SPACE);  // out of it: the button ends, and the list has the keyboard
    user::Type("w");
    user::Key(VK_RETURN);
    user::Type("o");
    user::Then([] { SetFocus(GetDlgItem(Dialog(), IDOK)); });
    user::Key(VK_RETURN);
    EXPECT_EQ(ChooseFolder(request), folder + "\\Winter\\Old");

    user::Then([] {
        const HWND path = GetWindow(GetDlgItem(Dialog(), IDOK), GW_HWNDPREV);
        SetWindowText(path, "no/where");
        SetFocus(path);
    });
    user::Key(VK_RETURN);
    user::Key(VK_ESCAPE);
    EXPECT_EQ(ChooseFolder(request), "");
    EXPECT_EQ(refused, folder + "\\no\\where");

    user::Then([] {
        const HWND path = GetWindow(GetDlgItem(Dialog(), IDOK), GW_HWNDPREV);
        SetWindowText(path, "Spring");
        SetFocus(path);
    });
    user::Key(VK_RETURN);
    user::Key('N');
    user::Then([&] { EXPECT_FALSE(disk.Has("Spring")); });
    user::Key(VK_RETURN);
    user::Key('Y');
    EXPECT_EQ(ChooseFolder(request), folder + "\\Spring");
    EXPECT_TRUE(disk.Has("Spring"));
}

/// What stands in a field, and what is typed there, is what lies on the disk.
TEST_F(FileDialogTest, FilesAreReadAndTypedAsTheyAreCalled) {
    const std::string home = getenv("HOME");
    setenv("HOME", disk.Native().c_str(), 1);
    const std::vector<std::string> odd{"\"why\" not.wav", "100%.wav", "a:b \"c\"\\d*.wav", "Gr\xFC\xDF.wav",
                                       "夏の海.wav"};
    for (const std::string& name : odd) disk.Write(name, "");
    OPENFILENAME request = Request(OFN_ALLOWMULTISELECT | OFN_FILEMUSTEXIST);
    const auto open = [&](const std::string& typed) {
        user::Then([&] { SetDlgItemText(Dialog(), FILEDIALOG_NAMEFIELD, typed.c_str()); });
        user::Key(VK_RETURN);
        file[0] = 0;
        return GetOpenFileName(&request) ? std::string(file) : "";
    };
    for (const std::string& name : odd) {
        const std::string path = FromNativePath(disk.Native(name));
        for (const std::string& typed : {name, disk.Native(name), "~/" + name, "Winter/../" + name, path})
            EXPECT_EQ(open(typed), path) << typed;
    }

    std::string names(1024, '\0');
    user::Then([&] {
        ListView_SetItemState(GetDlgItem(Dialog(), FileList), -1, LVIS_SELECTED, LVIS_SELECTED);
        user::Then([&] {
            GetDlgItemText(Dialog(), FILEDIALOG_NAMEFIELD, names.data(), static_cast<int>(names.size()));
            user::SavePicture(Dialog(), "open_dialog_odd_names");
            user::Key(VK_RETURN);
        });
    });
    ASSERT_TRUE(GetOpenFileName(&request));
    EXPECT_THAT(names, testing::HasSubstr(R"("a:b ""c""\d*.wav")"));
    std::vector<std::string> chosen;
    for (const char* name = file + request.nFileOffset; *name; name += strlen(name) + 1)
        chosen.push_back(ReadablePath(name));
    EXPECT_THAT(chosen, testing::IsSupersetOf(odd));
    std::filesystem::create_directory(disk.Native("Live:"));
    disk.Write("Live:/a.wav", "");
    EXPECT_EQ(open("Live:/a.wav"), FromNativePath(disk.Native("Live:/a.wav"))) << "no address";
    setenv("HOME", home.c_str(), 1);
}

TEST_F(FileDialogTest, MessagesNameFilesAsTheyAreCalled) {
    const std::string odd = "what: *.wav", deep = disk.Native(std::string(250, 'x'));
    disk.Write(odd, "");
    OPENFILENAME request = Request(OFN_OVERWRITEPROMPT);
    request.nMaxFile = MAX_PATH;
    const std::pair<std::string, std::string> cases[] = {
        {odd, "'" + odd + "' already exists"},
        {"no/a.wav", "The folder '" + disk.Native("no") + "' wasn't found"},
        {deep, "The path '" + deep + ".wav' is too long"}};
    for (const auto& [typed, message] : cases) {
        user::Then([&] { SetDlgItemText(Dialog(), FILEDIALOG_NAMEFIELD, typed.c_str()); });
        user::Key(VK_RETURN);
        user::Then([&] {
            char text[1024]{};
            GetWindowText(GetWindow(GetWindow(Dialog(), GW_CHILD), GW_HWNDNEXT), text, sizeof text);
            EXPECT_THAT(text, testing::HasSubstr(message));
            user::SavePicture(Dialog(), "file_dialog_message_" + std::to_string(message.size()));
        });
        user::Key(VK_RETURN);
        user::Key(VK_ESCAPE);
        EXPECT_FALSE(GetSaveFileName(&request)) << typed;
    }
}
