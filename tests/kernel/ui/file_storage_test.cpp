#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/stat.h>

#include <filesystem>

#include "kernel/ui/explorer/folder.h"
#include "kernel/ui/explorer/fs_storage.h"
#include "kernel/ui/explorer/network.h"
#include "kernel/ui/explorer/window.h"
#include "platform/base/text.h"
#include "platform/controls/combo_box_ex.h"
#include "platform/controls/list_view.h"
#include "platform/window/dialog.h"
#include "platform/window/headless.h"
#include "tests/support/test_folder.h"

namespace {

using testing::Contains;
using testing::ElementsAre;

constexpr int AddressPane = 2, ListPane = 4, CaptionPane = 5;

/// The window over real files.
class FileStorageTest : public testing::Test {
protected:
    void SetUp() override {
        user::StartHeadless();
        for (const std::string& name : odd) disk.Write(name, name);
        std::filesystem::create_directories(disk.Native("Winter/Old"));
        disk.Write("Winter/sea.wav", "12345");
        host =
            CreateWindow("Static", "", WS_POPUP | WS_VISIBLE, 100, 100, 800, 400, nullptr, nullptr, nullptr, nullptr);
        storage = ComPtr(GetCExpStorageFS(nullptr, 0, nullptr));
        Open("Desktop\\Computer\\" + disk.Path());
    }
    void TearDown() override {
        DestroyWindow(host);
        SetNetwork(nullptr);
        user::StartHeadless();
    }

    void Open(const std::string& path) {
        _initexpwindow state{.flags = EXPSTATE_TREE | EXPSTATE_DETAILS, .storage = storage.Get(), .treeWidth = 220};
        state.views[0].widths[0] = 160;
        lstrcpyn(state.path, path.c_str(), sizeof state.path);
        window = CreateWindow(QVEXPLORER_CLASS, "", WS_CHILD | WS_VISIBLE | QVEXPS_DRAGSITEMS | QVEXPS_REGIONS, 0, 0,
                              800, 400, host, ChildId(212), nullptr, &state);
        do user::ServeMessages();
        while (!IsWindowEnabled(window));
    }
    HWND List() const { return GetDlgItem(window, ListPane); }
    std::vector<std::string> Column(int column) const {
        std::vector<std::string> texts;
        char text[260];
        for (int row = 0; row < ListView_GetItemCount(List()); ++row) {
            ListView_GetItemText(List(), row, column, text, sizeof text);
            texts.emplace_back(text);
        }
        return texts;
    }
    void Select(int row) const {
        SetFocus(List());
        ListView_SetItemState(List(), -1, 0, LVIS_SELECTED);
        ListView_SetItemState(List(), row, LVIS_SELECTED | LVIS_FOCUSED, LVIS_SELECTED | LVIS_FOCUSED);
    }

    const std::vector<std::string> odd{"a\tb.txt",
                                       "a\nb.txt",
                                       "a\\b.txt",
                                       "a:b.txt",
                                       "a*b.txt",
                                       "a\xFF"
                                       "b.txt",
                                       "case.txt",
                                       "Case.txt"};
    const TestFolder disk;
    HWND host = nullptr, window = nullptr;
    ComPtr<IExpStorage> storage;
};

TEST_F(FileStorageTest, EveryFileIsRenamedAsItself) {
    ASSERT_EQ(Column(0).size(), odd.size() + 1);
    user::SavePicture(host, "explorer_files");
    for (std::size_t i = 0; i < odd.size(); ++i) {
        const std::vector<std::string> before = Column(0);
        const int row = static_cast<int>(
            std::ranges::find_if(before, [](const std::string& name) { return name.ends_with(".txt"); }) -
            before.begin());
        Select(row);
        user::Key(VK_F2);
        user::Type("done " + std::to_string(i) + ".ok");
        user::Key(VK_RETURN);
        user::ServeMessages();
        ASSERT_TRUE(disk.Has("done " + std::to_string(i) + ".ok")) << before[static_cast<std::size_t>(row)];
    }
    std::vector<std::string> contents;
    for (std::size_t i = 0; i < odd.size(); ++i) contents.push_back(disk.Read("done " + std::to_string(i) + ".ok"));
    EXPECT_THAT(contents, testing::UnorderedElementsAreArray(odd));
}

TEST_F(FileStorageTest, CopiesMovesAndDeletes) {
    const std::string folder = disk.Path("Winter");
    const auto send = [&](DWORD code, const std::string& file) {
        const FsData target{.node = FsNode::File};
        tQVLIST* const records = ExpList_Create();
        _EXPSELITEM record{};
        lstrcpyn(record.path, file.c_str(), sizeof record.path);
        QvList_AllocAndInsertItem(records, &record, sizeof record, 0, nullptr);
        std::string to = folder;
        _EXPMSG message{
            .code = code, .items = records, .value = reinterpret_cast<LONG_PTR>(&target), .text2 = to.data()};
        const int result = storage->HandleMessage(&message);
        QvList_Destroy(records);
        return result;
    };
    disk.Write("sea.wav", "other");
    EXPECT_EQ(send(EXPMSG_COPY, disk.Path("sea.wav")), 0);
    EXPECT_EQ(disk.Read("Winter/sea.wav"), "12345") << "nothing is replaced";
    EXPECT_EQ(disk.Read("Winter/sea (2).wav"), "other");
    EXPECT_EQ(send(EXPMSG_MOVE, disk.Path("sea.wav")), 0);
    EXPECT_FALSE(disk.Has("sea.wav"));
    EXPECT_TRUE(disk.Has("Winter/sea (3).wav"));
    EXPECT_EQ(send(EXPMSG_MOVE, folder + "\\sea.wav"), 0);
    EXPECT_TRUE(disk.Has("Winter/sea.wav")) << "it is there already";
    user::Key(VK_RETURN);  // the message
    EXPECT_NE(send(EXPMSG_COPY, disk.Path("Winter")), 0) << "a folder into itself";

    std::filesystem::create_directory(disk.Native("winter"));
    disk.Write("winter/rain.wav", "");
    EXPECT_EQ(send(EXPMSG_MOVE, disk.Path("winter") + "\\rain.wav"), 0);
    EXPECT_TRUE(disk.Has("Winter/rain.wav")) << "a folder of nearly the same name is another one";

    std::filesystem::create_symlink("nowhere", disk.Native("link"));
    EXPECT_EQ(send(EXPMSG_COPY, disk.Path("link")), 0);
    EXPECT_EQ(std::filesystem::read_symlink(disk.Native("Winter/link")), "nowhere");
}

TEST_F(FileStorageTest, DragsCopyToAnotherDisk) {
    struct stat own, other;
    constexpr char OtherDisk[] = "/dev/shm";
    if (stat(OtherDisk, &other) != 0 || stat(disk.Native().c_str(), &own) != 0 || own.st_dev == other.st_dev)
        GTEST_SKIP() << "there is one disk only";
    tQVLIST *const records = ExpList_Create(), *const items = ExpList_Create();
    _EXPSELITEM record{};
    lstrcpyn(record.path, disk.Path("case.txt").c_str(), sizeof record.path);
    QvList_AllocAndInsertItem(records, &record, sizeof record, 0, nullptr);
    FsData data{.node = FsNode::File};
    ExpList_Insert(items, -1, {.flags = EXPF_CONTAINER, .data = &data}, "folder");
    for (const auto& [folder, copies] :
         {std::pair(disk.Path("Winter"), 0u), {FromNativePath(OtherDisk), EXPDRAG_COPY}}) {
        EXPDRAG drag{.address = folder.c_str()};
        _EXPMSG message{.code = EXPMSG_JUDGEDRAG,
                        .items = records,
                        .index = reinterpret_cast<LONG_PTR>(QvList_Item<_EXPITEM>(items, 0)),
                        .value = reinterpret_cast<LONG_PTR>(&drag)};
        storage->HandleMessage(&message);
        EXPECT_EQ(drag.flags, EXPDRAG_ALLOWED | copies) << folder;
    }
    QvList_Destroy(records);
    QvList_Destroy(items);
}

/// Else deleting a file could delete the folder that it lies in.
TEST_F(FileStorageTest, AddressesAreNeverCut) {
    tQVLIST* const items = ExpList_Create();
    FsData data{.node = FsNode::File};
    ExpList_Insert(items, -1, {.data = &data}, "x");
    std::string path = "Desktop\\Computer\\C:\\" + std::string(EXPLORER_PATHROOM - 4, 'a');
    for (const bool fits : {true, false}) {
        char address[EXPLORER_PATHROOM]{};
        _EXPMSG message{.code = EXPMSG_GETADDRESS, .items = items, .text1 = path.data(), .text2 = address};
        EXPECT_EQ(storage->HandleMessage(&message) == 0, fits);
        EXPECT_EQ(address[0] != 0, fits);
        path += "\\x";
    }
    QvList_Destroy(items);
}

TEST_F(FileStorageTest, FoldersMayDifferInCaseOnly) {
    for (const std::string name : {"winter", "WINTER"}) {
        std::filesystem::create_directory(disk.Native(name));
        disk.Write(name + "/" + name + ".wav", "");
        DestroyWindow(window);
        Open("Desktop\\Computer\\" + disk.Path(name));
        EXPECT_THAT(Column(0), ElementsAre(name + ".wav"));
    }
}

TEST_F(FileStorageTest, WhatIsDeletedLiesInTheTrash) {
    struct stat own, home;
    if (stat(disk.Native().c_str(), &own) != 0 || stat(getenv("HOME"), &home) != 0 || own.st_dev != home.st_dev)
        GTEST_SKIP() << "temporary files have a volume without a trash";
    SetFocus(List());
    ListView_SetItemState(List(), -1, LVIS_SELECTED, LVIS_SELECTED);
    user::Key(VK_DELETE);
    user::Then([] { user::SavePicture(GetForegroundWindow(), "trash_question"); });
    user::Key('Y', {VK_MENU});
    user::ServeMessages();
    EXPECT_THAT(Column(0), ElementsAre());
    EXPECT_TRUE(std::filesystem::is_empty(disk.Native()));
    const std::string trash = std::string(getenv("XDG_DATA_HOME")) + "/Trash/files/";
    for (const std::string& name : odd) EXPECT_TRUE(std::filesystem::exists(trash + name)) << name;
    EXPECT_TRUE(std::filesystem::exists(trash + "Winter/sea.wav"));
}

TEST_F(FileStorageTest, TheComputerHasItsDisksAndTheHomeFolder) {
    const std::string home = getenv("HOME");
    setenv("HOME", disk.Native("Winter").c_str(), 1);
    DestroyWindow(window);
    Open("Desktop\\Computer");
    user::SavePicture(host, "explorer_computer");
    ASSERT_GE(Column(0).size(), 2u);
    EXPECT_EQ(Column(0)[0], "/");
    EXPECT_EQ(Column(0)[1], "Winter");
    Select(1);
    user::Key(VK_RETURN);
    user::ServeMessages();
    EXPECT_THAT(Column(0), ElementsAre("Old", "sea.wav"));
    setenv("HOME", home.c_str(), 1);
}

/// A path through the tree has only names: what it means is what would be deleted.
TEST_F(FileStorageTest, NoFolderOnTheDesktopStandsWhereAPlaceOfThatNameDoes) {
    const std::string desktop = ToNativePath(DesktopFolder());
    for (const char* name : {"/Computer", "/notes"}) std::filesystem::create_directories(desktop + name);
    DestroyWindow(window);
    Open("Desktop");
    EXPECT_EQ(std::ranges::count(Column(0), "Computer"), 1);
    EXPECT_THAT(Column(0), Contains("notes"));
    std::filesystem::remove_all(desktop);
}

/// In the box for addresses, in the title, and as a name.
TEST_F(FileStorageTest, PathsAreTypedAndShownAsTheyLieOnTheDisk) {
    const std::string home = getenv("HOME"), name = "a:b \"c\"\\d*";
    setenv("HOME", disk.Native().c_str(), 1);
    std::filesystem::create_directory(disk.Native(name));
    disk.Write(name + "/sea.wav", "");
    const HWND box = GetDlgItem(window, AddressPane);
    const auto edit = reinterpret_cast<HWND>(SendMessage(box, CBEM_GETEDITCONTROL, 0, 0));
    const auto go = [&](const std::string& typed) {
        SetFocus(edit);
        SetWindowText(edit, typed.c_str());
        user::Key(VK_RETURN);
        user::ServeMessages();
    };
    for (const std::string& typed : {disk.Native(name), "~/" + name, name, FromNativePath(disk.Native(name))}) {
        go(disk.Native());
        go(typed);
        EXPECT_THAT(Column(0), ElementsAre("sea.wav")) << typed;
    }
    char title[600]{};
    GetWindowText(window, title, sizeof title);
    EXPECT_TRUE(std::string(title).ends_with(disk.Native(name))) << title;
    user::SavePicture(host, "explorer_typed");

    Select(0);
    GetWindowText(GetDlgItem(window, CaptionPane), title, sizeof title);
    EXPECT_EQ(title, disk.Native(name + "/sea.wav"));
    for (const std::string typed : {"~", "b:", "what\\now"}) {
        Select(0);
        user::Key(VK_F2);
        user::Type(typed);
        user::Key(VK_RETURN);
        user::ServeMessages();
        EXPECT_THAT(Column(0), ElementsAre(typed + ".wav"));
        EXPECT_TRUE(disk.Has(name + '/' + typed + ".wav"));
    }
    go("..\\Winter\\");
    EXPECT_THAT(Column(0), ElementsAre("Old", "sea.wav"));
    setenv("HOME", home.c_str(), 1);
}

TEST_F(FileStorageTest, AddressesFollowTheTree) {
    const FsNames names{.desktop = "Desktop",
                        .documents = "My Documents",
                        .favorites = "My Favorites",
                        .entireNetwork = "Entire Network",
                        .computer = "My Computer",
                        .network = "Network",
                        .extraName = "",
                        .extraFolder = "",
                        .desktopFolder = "C:\\d",
                        .documentsFolder = "C:\\home\\kim",
                        .provider = "P",
                        .domain = "D"};
    const struct {
        FsNode node;
        const char* path;
        const char* address;
    } cases[] = {{FsNode::File, "Desktop\\My Computer\\C:\\Music", "C:\\Music"},
                 {FsNode::File, "Desktop\\My Documents\\a", "C:\\home\\kim\\a"},
                 {FsNode::File, "Desktop\\My Documents old\\a", "C:\\d\\My Documents old\\a"},
                 {FsNode::File, "Desktop\\notes", "C:\\d\\notes"},
                 {FsNode::File, "Desktop\\My Computer\\*C:\\home\\kim*\\a", "C:\\home\\kim\\a"},
                 {FsNode::File, "Desktop\\*My Favorites*\\*C:\\Music*\\Winter", "C:\\Music\\Winter"},
                 {FsNode::Favorite, "Desktop\\*My Favorites*\\*C:\\Music*", "C:\\Music"},
                 {FsNode::Favorite, "Desktop\\*My Favorites*\\Songs", "Songs"},
                 {FsNode::File, "Desktop\\Network\\Entire Network\\P\\D\\Alpha\\Data\\x", "\\\\Alpha\\Data\\x"},
                 {FsNode::Server, "Desktop\\Network\\Alpha", "P\\D\\Alpha"},
                 {FsNode::Share, "Desktop\\Network\\Alpha\\Data", "\\\\Alpha\\Data"},
                 {FsNode::Share, "Desktop\\*My Favorites*\\*P\\D\\Alpha*\\Data", "\\\\Alpha\\Data"}};
    for (const auto& c : cases) EXPECT_EQ(FsAddress(c.node, c.path, names), c.address) << c.path;
}

TEST_F(FileStorageTest, FavouritesAndServersAreFound) {
    Favourites favourites;
    favourites.Add("C:\\Music");
    favourites.Add("D:\\MUSIC");
    ASSERT_EQ(favourites.Entries().size(), 2u);
    EXPECT_EQ(favourites.Entries()[1].name, "Music (1)");
    EXPECT_EQ(favourites.Entries()[0].Target(), "C:\\Music");

    struct SmallNetwork : NetworkWalk {
        std::vector<NetworkPlace> Below(const std::vector<std::string>& path) override {
            constexpr const char* Names[] = {"P", "D", "\\\\ALPHA", "\\\\ALPHA\\DATA"};
            return path.size() < 4 ? std::vector<NetworkPlace>{{Names[path.size()], "Backup"}}
                                   : std::vector<NetworkPlace>();
        }
    } network;
    SetNetwork(&network);
    EXPECT_EQ(FindDomainOf("alpha"), "P\\D");
    EXPECT_EQ(FindDomainOf("beta"), "");
    const std::vector<NetworkPlace> shares = ListNetwork("p\\d\\Alpha");
    ASSERT_EQ(shares.size(), 1u);
    EXPECT_EQ(FixCase(NetworkName(shares[0].name)), "Data");

    Favourites servers;
    servers.Add("P\\D\\ALPHA");
    const UniqueList records(ExpList_Create());
    servers.CopyTo(records.get());
    _EXPMSG message{.code = EXPMSG_SETFAVORITES, .items = records.get()};
    storage->HandleMessage(&message);
    Open("Desktop\\*My Favorites*\\*P\\D\\ALPHA*");
    EXPECT_THAT(Column(0), ElementsAre("Data"));
}

}  // namespace
