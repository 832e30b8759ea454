#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstdlib>
#include <random>

#include "kernel/runtime/path.h"
#include "kernel/ui/explorer/window.h"
#include "platform/controls/combo_box_ex.h"
#include "platform/controls/list_view.h"
#include "platform/controls/toolbar.h"
#include "platform/controls/tree_view.h"
#include "platform/window/dialog.h"
#include "platform/window/headless.h"
#include "tests/support/memory_storage.h"

namespace {

using testing::ElementsAre;

constexpr int AddressPane = 2, TreePane = 3, ListPane = 4, RegionPane = 6;

/// A list for records, as hosts give it.
struct UniqueRecords {
    UniqueRecords() : list(ExpList_Create()) {}
    ~UniqueRecords() { QvList_Destroy(list); }
    UniqueRecords(const UniqueRecords&) = delete;
    UniqueRecords& operator=(const UniqueRecords&) = delete;
    tQVLIST* const list;
};

/// A window over a small storage, and its host, which notes what it is told.
class ExplorerTest : public testing::Test {
protected:
    void SetUp() override {
        current = this;
        user::StartHeadless();
        *storage.Out() = new MemoryStorage;
        storage->Add("Desktop\\Computer\\C:\\Music\\Winter\\");
        storage->Add("Desktop\\Computer\\C:\\Music\\sea.wav", "3.5 MB\tWave");
        storage->Add("Desktop\\Computer\\C:\\Music\\alps.wav", "12.0 MB\tWave");
        storage->Add("Desktop\\Computer\\C:\\Music\\notes.txt", "1 KB\tText");
        storage->Add("Desktop\\Computer\\C:\\Films\\");
        storage->Add("Desktop\\Network\\");
        const WNDCLASS description{.lpfnWndProc = HostProcedure, .lpszClassName = "ExplorerHost"};
        RegisterClass(&description);
        host = CreateWindow("ExplorerHost", "", WS_POPUP | WS_VISIBLE | WS_CLIPCHILDREN, 100, 100, 640, 400, nullptr,
                            nullptr, nullptr, nullptr);
    }
    void TearDown() override {
        DestroyWindow(host);
        UnregisterClass("ExplorerHost", nullptr);
        EXPECT_EQ(storage->DataOut(), 0u) << "data that the storage never got back";
        EXPECT_FALSE(storage->hasFreedTwice);
        user::StartHeadless();
        current = nullptr;
    }

    HWND Open(const char* path = MusicPath, DWORD flags = EXPSTATE_TREE | EXPSTATE_DETAILS,
              DWORD style = QVEXPS_DRAGSITEMS) {
        _initexpwindow state{.flags = flags, .storage = storage.Get(), .treeWidth = 200};
        lstrcpyn(state.path, path, sizeof state.path);
        window = CreateWindow(QVEXPLORER_CLASS, "", WS_CHILD | WS_VISIBLE | style, 0, 0, 640, 400, host, ChildId(212),
                              nullptr, &state);
        Settle();
        return window;
    }
    /// Also waits for the first browse.
    void Settle() const {
        do user::ServeMessages();
        while (window && !IsWindowEnabled(window));
    }

    HWND Tree() const { return GetDlgItem(window, TreePane); }
    HWND List() const { return GetDlgItem(window, ListPane); }
    std::vector<std::string> Rows() const {
        std::vector<std::string> rows;
        char text[260];
        for (int row = 0; row < ListView_GetItemCount(List()); ++row) {
            ListView_GetItemText(List(), row, 0, text, sizeof text);
            rows.emplace_back(text);
        }
        return rows;
    }
    std::string Path() const {
        _initexpwindow state{};
        SendMessage(window, QVEXPM_GETSTATE, 0, &state);
        return state.path;
    }
    void ClickRow(int row) const {
        RECT label{};
        ListView_GetItemRect(List(), row, &label, LVIR_LABEL);
        user::Click(List(), label.left + 3, (label.top + label.bottom) / 2);
        Settle();
    }
    std::vector<UINT> TakeNotices(std::vector<UINT> wanted) {
        std::vector<UINT> found;
        for (const UINT code : notices)
            if (std::ranges::find(wanted, code) != wanted.end()) found.push_back(code);
        notices.clear();
        return found;
    }

    static constexpr char MusicPath[] = "Desktop\\Computer\\C:\\Music";
    ComPtr<MemoryStorage> storage;
    HWND host = nullptr, window = nullptr;
    std::vector<UINT> notices;
    std::function<LRESULT(const _EXPNOTIFY&)> answer;

private:
    static LRESULT HostProcedure(HWND window, UINT message, WPARAM wParam, LPARAM lParam) {
        if (message != WM_NOTIFY || !current) return DefWindowProc(window, message, wParam, lParam);
        const auto& notice = *reinterpret_cast<const _EXPNOTIFY*>(lParam);
        current->notices.push_back(notice.code);
        return current->answer ? current->answer(notice) : 0;
    }
    static inline ExplorerTest* current = nullptr;
};

TEST_F(ExplorerTest, OpensAFolderWithItsColumns) {
    ASSERT_TRUE(Open());
    EXPECT_EQ(Path(), MusicPath);
    EXPECT_THAT(Rows(), ElementsAre("alps.wav", "notes.txt", "sea.wav", "Winter"));
    char size[32];
    ListView_GetItemText(List(), 0, 1, size, sizeof size);
    EXPECT_STREQ(size, "12.0 MB");
    user::SavePicture(host, "explorer_details");
    EXPECT_THAT(TakeNotices({QVEXPN_FOLDERCHANGED}), testing::Contains(QVEXPN_FOLDERCHANGED));

    ListView_SetColumnWidth(List(), 0, 222);
    SendMessage(window, WM_COMMAND, EXPCMD_LISTVIEW, 0);
    Settle();
    user::SavePicture(host, "explorer_list");
    _initexpwindow state{};
    SendMessage(window, QVEXPM_GETSTATE, 0, &state);
    EXPECT_EQ(state.views[0].widths[0], 222) << "a list has no columns, but the details will";
    SendMessage(GetDlgItem(window, AddressPane), CB_SHOWDROPDOWN, TRUE, 0);
    Settle();
    user::SavePicture(host, "explorer_address");
}

TEST_F(ExplorerTest, TellsItsHostWhatIsSelected) {
    Open(MusicPath, EXPSTATE_TREE | EXPSTATE_LIST);
    std::pair<LONG_PTR, LONG_PTR> last;
    std::vector<std::string> selected;
    answer = [&](const _EXPNOTIFY& notice) {
        if (notice.code != QVEXPN_SELCHANGE) return 0;
        last = {notice.data, notice.value};
        selected.clear();
        const UniqueRecords records;
        SendMessage(window, QVEXPM_GETSELECTION, TRUE, records.list);
        for (LONG i = 0; i < records.list->count; ++i)
            selected.emplace_back(QvList_Item<_EXPSELITEM>(records.list, i)->path);
        return 0;
    };
    ClickRow(1);
    EXPECT_EQ(last, std::pair(LONG_PTR{1}, LONG_PTR{0}));
    EXPECT_THAT(selected, ElementsAre(std::string(MusicPath) + "\\sea.wav"));
    user::Key('A', {VK_CONTROL});
    Settle();
    EXPECT_EQ(last, std::pair(LONG_PTR{3}, LONG_PTR{1}));
    EXPECT_EQ(selected.size(), 4u);
    EXPECT_EQ(selected[0], std::string(MusicPath) + "\\sea.wav") << "the focused one comes first";
}

TEST_F(ExplorerTest, PreviewsAfterAWhile) {
    Open(MusicPath, EXPSTATE_TREE | EXPSTATE_LIST);
    ClickRow(1);
    user::PassTime(2000);
    EXPECT_THAT(TakeNotices({QVEXPN_PREVIEW}), ElementsAre()) << "it isn't switched on";
    SendMessage(window, QVEXPM_PREVIEW, 0, TRUE);
    user::PassTime(900);
    EXPECT_THAT(TakeNotices({QVEXPN_PREVIEW}), ElementsAre());
    user::PassTime(200);
    EXPECT_THAT(TakeNotices({QVEXPN_PREVIEW}), ElementsAre(QVEXPN_PREVIEW));
}

TEST_F(ExplorerTest, RenamesMakesAndDeletes) {
    Open(MusicPath, EXPSTATE_TREE | EXPSTATE_LIST);
    ClickRow(0);
    user::Key(VK_F2);
    user::Type("Ice");
    user::Key(VK_RETURN);
    Settle();
    EXPECT_TRUE(storage->At(std::string(MusicPath) + "\\Ice"));
    EXPECT_THAT(Rows(), ElementsAre("Ice", "sea.wav", "alps.wav", "notes.txt"));

    user::Key(VK_F2);
    user::Type("..\\x");
    user::Key(VK_RETURN);
    Settle();
    EXPECT_EQ(Rows()[0], "Ice") << "a name is no path";

    SendMessage(window, WM_COMMAND, EXPCMD_NEWFOLDER, 0);
    user::Type("Songs");
    user::Key(VK_RETURN);
    Settle();
    EXPECT_TRUE(storage->At(std::string(MusicPath) + "\\Songs"));
    EXPECT_EQ(Rows().back(), "Songs");

    std::vector<LONG_PTR> asked;
    answer = [&](const _EXPNOTIFY& notice) -> LRESULT {
        if (notice.code == QVEXPN_CONFIRMDELETE) asked.push_back(notice.value);
        return notice.code == QVEXPN_CONFIRMDELETE && asked.size() == 1 ? EXPDELETE_CANCEL : 0;
    };
    storage->At(std::string(MusicPath) + "\\notes.txt")->flags = EXPF_NODELETE;
    SendMessage(window, QVEXPM_REFRESH, 0, 0);
    SetFocus(List());
    user::Key('A', {VK_CONTROL});
    user::Key(VK_DELETE);
    Settle();
    EXPECT_EQ(Rows().size(), 5u);
    user::Key('A', {VK_CONTROL});
    user::Key(VK_DELETE);
    Settle();
    EXPECT_THAT(Rows(), ElementsAre("notes.txt"));
    EXPECT_THAT(asked, ElementsAre(2, 2));

    SetFocus(Tree());
    user::Key(VK_DELETE);
    Settle();
    EXPECT_EQ(Path(), "Desktop\\Computer\\C:\\Films") << "the next folder takes its place";
    EXPECT_THAT(asked, ElementsAre(2, 2, 1));
}

TEST_F(ExplorerTest, MovesWhatIsDraggedIntoAFolder) {
    Open(MusicPath, EXPSTATE_TREE | EXPSTATE_LIST);
    answer = [](const _EXPNOTIFY& notice) -> LRESULT { return notice.code == QVEXPN_BEGINDRAG ? 15 : 0; };
    RECT from{}, to{};
    ListView_GetItemRect(List(), 1, &from, LVIR_LABEL);
    HTREEITEM films = nullptr;
    for (HTREEITEM item = TreeView_GetSelection(Tree()); item; item = TreeView_GetNextSibling(Tree(), item))
        films = item;
    TreeView_GetItemRect(Tree(), films, &to, TRUE);
    POINT target{to.left + 5, to.top + 5};
    MapWindowPoints(Tree(), List(), &target, 1);
    user::MoveTo(List(), from.left + 5, from.top + 5);
    user::Press();
    user::MoveTo(List(), from.left + 20, from.top + 20);
    user::MoveTo(List(), target.x, target.y);
    user::Then([&] {
        EXPECT_EQ(TreeView_GetDropHilight(Tree()), films);
        user::SavePicture(host, "explorer_drag");
    });
    user::Release();
    Settle();
    EXPECT_TRUE(storage->At("Desktop\\Computer\\C:\\Films\\sea.wav"));
    EXPECT_THAT(Rows(), ElementsAre("Winter", "alps.wav", "notes.txt"));
    EXPECT_THAT(TakeNotices({QVEXPN_BEGINDRAG, QVEXPN_DROPOUT}), ElementsAre(QVEXPN_BEGINDRAG, QVEXPN_DROPOUT));
}

TEST_F(ExplorerTest, ALineShowsWhereADraggedRowGoes) {
    storage->At(std::string(MusicPath) + "\\sea.wav")->flags = EXPF_REORDER;
    Open();
    const auto line = [&] {
        std::vector<int> found;
        for (int y = 0; y < 200; ++y)
            if (user::PixelAt(List(), 400, y) == 0) found.push_back(y);  // right of all texts
        return found;
    };
    RECT from{}, to{};
    ListView_GetItemRect(List(), 2, &from, LVIR_LABEL);
    ListView_GetItemRect(List(), 1, &to, LVIR_LABEL);
    user::MoveTo(List(), from.left + 5, from.top + 5);
    user::Press();
    user::MoveTo(List(), from.left + 25, from.top + 5);
    user::Then([&] { EXPECT_THAT(line(), ElementsAre(from.top, from.top + 1)); });
    user::MoveTo(List(), to.left + 25, to.top + 5);
    user::Then([&] { EXPECT_THAT(line(), ElementsAre(to.top, to.top + 1)); });
    user::Release();
    Settle();
    EXPECT_THAT(line(), ElementsAre());
}

TEST_F(ExplorerTest, TheMiddleButtonScrollsFromWhereItWasPressed) {
    for (int i = 0; i < 100; ++i) storage->Add(std::string(MusicPath) + "\\" + std::to_string(i));
    Open();
    ListView_EnsureVisible(List(), 60, FALSE);
    const int before = ListView_GetTopIndex(List());
    user::MoveTo(List(), 60, 100);
    user::Press(VK_MBUTTON);
    user::Release(VK_MBUTTON);
    user::PassTime(1000);
    EXPECT_EQ(ListView_GetTopIndex(List()), before);
    user::MoveTo(List(), 60, 150);
    user::PassTime(1000);
    EXPECT_GT(ListView_GetTopIndex(List()), before);
    user::Click(List(), 60, 150);
    Settle();
}

TEST_F(ExplorerTest, FoldersAreDraggedInTheTree) {
    Open(MusicPath, EXPSTATE_TREE | EXPSTATE_LIST);
    const HTREEITEM music = TreeView_GetSelection(Tree()), winter = TreeView_GetChild(Tree(), music);
    const auto middle = [&](HTREEITEM item) {
        RECT place{};
        TreeView_GetItemRect(Tree(), item, &place, TRUE);
        POINT point{place.left + 5, (place.top + place.bottom) / 2};
        ClientToScreen(Tree(), &point);
        return point;
    };
    const POINT from = middle(winter), to = middle(TreeView_GetNextSibling(Tree(), music));
    POINT told{};
    answer = [&](const _EXPNOTIFY& notice) -> LRESULT {
        if (notice.code == QVEXPN_BEGINDRAG) told = {notice.x, notice.y};
        return 0;
    };
    user::MoveTo(from);
    user::Press();
    user::MoveTo({from.x + 20, from.y});
    user::MoveTo(to);
    user::Release();
    Settle();
    EXPECT_EQ(std::pair(told.x, told.y), std::pair(from.x, from.y)) << "on the screen";
    EXPECT_TRUE(storage->At("Desktop\\Computer\\C:\\Films\\Winter"));
    EXPECT_THAT(TakeNotices({QVEXPN_DRAGOUT}), ElementsAre()) << "it never left the window";
}

/// The row under the pointer is marked, also beside its name. Another folder must not be the one that is deleted.
TEST_F(ExplorerTest, TheMenuOfTheTreeIsAboutTheMarkedFolder) {
    Open(MusicPath, EXPSTATE_TREE | EXPSTATE_LIST);
    std::string path;
    answer = [&](const _EXPNOTIFY& notice) -> LRESULT {
        if (notice.code != QVEXPN_TREECONTEXTMENU) return 0;
        const UniqueRecords records;
        SendMessage(window, QVEXPM_GETCURRENTITEM, 0, records.list);
        path = QvList_Item<_EXPSELITEM>(records.list, 0)->path;
        return 0;
    };
    RECT row{};
    TreeView_GetItemRect(Tree(), TreeView_GetNextSibling(Tree(), TreeView_GetSelection(Tree())), &row, FALSE);
    user::MoveTo(Tree(), row.right - 5, row.top + 5);
    user::Press(VK_RBUTTON);
    user::Release(VK_RBUTTON);
    Settle();
    EXPECT_EQ(path, "Desktop\\Computer\\C:\\Films");
}

TEST_F(ExplorerTest, LooksAgainWhereItsHostHasChangedAFile) {
    Open("Desktop\\Computer\\C:\\Films", EXPSTATE_TREE | EXPSTATE_LIST);
    const auto edit = reinterpret_cast<HWND>(SendMessage(GetDlgItem(window, AddressPane), CBEM_GETEDITCONTROL, 0, 0));
    const auto go = [&](const char* typed) {
        SetFocus(edit);
        SetWindowText(edit, typed);
        user::Key(VK_RETURN);
        Settle();
    };
    go("C:\\Music");
    storage->Add("Desktop\\Computer\\C:\\Films\\sea.avi");
    SendMessage(window, QVEXPM_REFRESH, 0, "C:\\Films\\sea.avi");
    Settle();
    EXPECT_EQ(Path(), MusicPath) << "the user stays where he is";
    go("C:\\Films");
    EXPECT_THAT(Rows(), ElementsAre("sea.avi"));
}

TEST_F(ExplorerTest, GoesWhereItsAddressSays) {
    Open();
    const std::pair<const char*, const char*> cases[] = {{"Winter\\", "Desktop\\Computer\\C:\\Music\\Winter"},
                                                         {"..", "Desktop\\Computer\\C:\\Music"},
                                                         {"..\\Films", "Desktop\\Computer\\C:\\Films"},
                                                         {"C:\\Music", "Desktop\\Computer\\C:\\Music"},
                                                         {"\\", "Desktop\\Computer\\C:"},
                                                         {"C:\\Music\\nothing", "Desktop\\Computer\\C:\\Music"}};
    const auto edit = reinterpret_cast<HWND>(SendMessage(GetDlgItem(window, AddressPane), CBEM_GETEDITCONTROL, 0, 0));
    for (const auto& [typed, expected] : cases) {
        SetFocus(edit);
        SetWindowText(edit, typed);
        user::Key(VK_RETURN);
        Settle();
        EXPECT_EQ(Path(), expected) << typed;
    }
}

TEST_F(ExplorerTest, TabGoesThroughItsPanes) {
    Open();
    SetFocus(window);
    EXPECT_EQ(GetFocus(), Tree());
    std::vector<int> panes;
    for (int i = 0; i < 3; ++i) {
        SetFocus(GetNextDlgTabItem(host, GetFocus(), FALSE));
        HWND pane = GetFocus();
        while (GetParent(pane) != window) pane = GetParent(pane);
        panes.push_back(GetDlgCtrlID(pane));
    }
    EXPECT_THAT(panes, ElementsAre(ListPane, AddressPane, TreePane));
    TakeNotices({});
    SetFocus(nullptr);
    Settle();
    EXPECT_THAT(TakeNotices({QVEXPN_SETFOCUS, QVEXPN_KILLFOCUS}), ElementsAre(QVEXPN_KILLFOCUS));
}

TEST_F(ExplorerTest, ShowsTheRegionsThatItsHostKnows) {
    const UniqueRecords regions;
    for (const auto& [name, start, length] : {std::tuple("Verse", 30, 5), {"Intro", 0, 30}, {"Chorus", 35, 20}}) {
        std::string bytes(sizeof(EXPREGION) + 16, '\0');
        auto& region = *reinterpret_cast<EXPREGION*>(bytes.data());
        region.start = start * 10'000'000LL;
        region.length = length * 10'000'000LL;
        lstrcpyn(region.name, name, 16);
        QvList_AllocAndInsertItem(regions.list, bytes.data(), static_cast<LONG>(bytes.size()), regions.list->count,
                                  nullptr);
    }
    std::vector<_EXPSELITEM> opened;
    answer = [&](const _EXPNOTIFY& notice) -> LRESULT {
        if (notice.code == QVEXPN_GETREGIONS) reinterpret_cast<EXPREGIONREQUEST*>(notice.data)->regions = regions.list;
        if (notice.code == QVEXPN_OPEN)
            opened.push_back(*QvList_Item<_EXPSELITEM>(reinterpret_cast<const tQVLIST*>(notice.data), 0));
        return 0;
    };
    _initexpwindow state{.flags = EXPSTATE_TREE | EXPSTATE_LIST | EXPSTATE_REGIONS | EXPSTATE_CAPTION,
                         .storage = storage.Get(),
                         .treeWidth = 200,
                         .regionTop = 230};
    lstrcpyn(state.path, MusicPath, sizeof state.path);
    const std::vector<BYTE> stored = ExplorerState_Pack(state);
    ASSERT_TRUE(ExplorerState_Read(stored.data(), stored.size(), &state));
    window = CreateWindow(QVEXPLORER_CLASS, "", WS_CHILD | WS_VISIBLE | QVEXPS_REGIONS, 0, 0, 640, 400, host,
                          ChildId(212), nullptr, &state);
    Settle();
    ClickRow(1);
    const HWND list = GetDlgItem(window, RegionPane);
    ASSERT_EQ(ListView_GetItemCount(list), 3);
    user::SavePicture(host, "explorer_regions");
    EXPECT_THAT(TakeNotices({QVEXPN_GETREGIONS, QVEXPN_REGIONSSHOWN}),
                ElementsAre(QVEXPN_GETREGIONS, QVEXPN_REGIONSSHOWN));
    user::Click(list, 5, 8);  // the header of the names
    Settle();
    char name[32];
    ListView_GetItemText(list, 0, 0, name, sizeof name);
    EXPECT_STREQ(name, "Chorus");
    RECT row{};
    ListView_GetItemRect(list, 1, &row, LVIR_LABEL);
    user::DoubleClick(list, row.left + 5, row.top + 5);
    Settle();
    ASSERT_EQ(opened.size(), 1u);
    EXPECT_EQ(opened[0].path, std::string(MusicPath) + "\\sea.wav");
    EXPECT_EQ(opened[0].length, 300'000'000);
}

TEST_F(ExplorerTest, PatternsLeaveOutFilesOnly) {
    storage->Add("Desktop\\Computer\\C:\\Mix*1\\a.txt");
    _initexpwindow state{.flags = EXPSTATE_TREE | EXPSTATE_LARGEICONS,
                         .storage = storage.Get(),
                         .treeWidth = 200,
                         .filter =
                             [](tQVLIST* patterns, tQVLIST*, int isOn, const char* key) {
                                 for (LONG i = 0; isOn && i < patterns->count; ++i)
                                     if (QvIsMatchWildCard(QvList_Item<char>(patterns, i), key)) return 1;
                                 return isOn && patterns->count ? 0 : 1;
                             },
                         .patterns = ExpList_Create()};
    lstrcpyn(state.path, MusicPath, sizeof state.path);
    window = CreateWindow(QVEXPLORER_CLASS, "", WS_CHILD | WS_VISIBLE | QVEXPS_LARGEICONS, 0, 0, 640, 400, host,
                          ChildId(212), nullptr, &state);
    Settle();
    EXPECT_EQ(Rows().size(), 4u);
    user::SavePicture(host, "explorer_icons");
    const auto edit = reinterpret_cast<HWND>(SendMessage(GetDlgItem(window, AddressPane), CBEM_GETEDITCONTROL, 0, 0));
    const std::pair<const char*, std::vector<std::string>> cases[] = {
        {"C:\\Mix*1", {"a.txt"}},
        {"C:\\Music\\*.wav", {"Winter", "sea.wav", "alps.wav"}},
        {"C:\\Music\\*.TXT;a*.*", {"Winter", "alps.wav", "notes.txt"}},
        {"C:\\Music", {"Winter", "sea.wav", "alps.wav", "notes.txt"}},
        {"*.txt", {"Winter", "notes.txt"}},
        {"C:\\Films\\*.avi", {}}};
    for (const auto& [typed, expected] : cases) {
        SetFocus(edit);
        SetWindowText(edit, typed);
        user::Key(VK_RETURN);
        Settle();
        EXPECT_EQ(Rows(), expected) << typed;
    }
    char shown[64]{};
    GetWindowText(edit, shown, sizeof shown);
    EXPECT_STREQ(shown, "Films/*.avi");
    EXPECT_NE(SendMessage(GetParent(edit), CB_GETCURSEL, 0, 0), CB_ERR) << "without an entry it has no icon";
    user::SavePicture(host, "explorer_patterns");
}

TEST_F(ExplorerTest, AnyStoredStateGivesAUsableWindow) {
    std::mt19937 random(7);
    for (int i = 0; i < 20; ++i) {
        std::vector<BYTE> bytes(EXPLORER_STOREDBYTES);
        for (BYTE& byte : bytes) byte = static_cast<BYTE>(random());
        _initexpwindow state{.storage = storage.Get()};
        EXPECT_FALSE(ExplorerState_Read(bytes.data(), bytes.size() - 1, &state));
        ASSERT_TRUE(ExplorerState_Read(bytes.data(), bytes.size(), &state));
        window = CreateWindow(QVEXPLORER_CLASS, "", WS_CHILD | WS_VISIBLE | QVEXPS_REGIONS, 0, 0, 640, 400, host,
                              ChildId(212), nullptr, &state);
        ASSERT_TRUE(window);
        Settle();
        EXPECT_GT(ListView_GetItemCount(List()), 0);
        SendMessage(window, QVEXPM_GETSTATE, 0, &state);
        const std::vector<BYTE> stored = ExplorerState_Pack(state);
        _initexpwindow again{.storage = storage.Get()};
        ASSERT_TRUE(ExplorerState_Read(stored.data(), stored.size(), &again));
        EXPECT_EQ(ExplorerState_Pack(again), stored);
        DestroyWindow(window);
    }
    window = nullptr;
}

TEST_F(ExplorerTest, EndsWhileItsStorageIsAtWork) {
    storage->delay = std::chrono::milliseconds(1);
    for (int i = 0; i < 200; ++i) {
        _initexpwindow state{.flags = EXPSTATE_TREE, .storage = storage.Get()};
        lstrcpyn(state.path, MusicPath, sizeof state.path);
        const HWND opened = CreateWindow(QVEXPLORER_CLASS, "", WS_CHILD | WS_VISIBLE, 0, 0, 640, 400, host,
                                         ChildId(212), nullptr, &state);
        for (int step = 0; step < i % 5; ++step) user::ServeMessages();
        DestroyWindow(opened);
        ASSERT_EQ(storage->DataOut(), 0u);
    }
}

TEST_F(ExplorerTest, ItsHostMayGoOnFromANotice) {
    for (const UINT code : {QVEXPN_STOPPREVIEW, QVEXPN_SELCHANGE}) {
        Open();
        bool hasGoneOn = false;
        answer = [&](const _EXPNOTIFY& notice) -> LRESULT {
            if (notice.code == code && !std::exchange(hasGoneOn, true)) SendMessage(window, WM_COMMAND, EXPCMD_UP, 0);
            return 0;
        };
        SendMessage(window, WM_COMMAND, EXPCMD_UP, 0);
        EXPECT_EQ(Path(), "Desktop\\Computer");
        EXPECT_THAT(Rows(), ElementsAre("C:"));
        answer = nullptr;
        DestroyWindow(window);
    }

    Open();
    std::string previewed;
    answer = [&](const _EXPNOTIFY& notice) -> LRESULT {
        if (notice.code == QVEXPN_SELCHANGE && ListView_GetItemState(List(), 0, LVIS_SELECTED)) {
            ListView_SetItemState(List(), 0, 0, LVIS_SELECTED);
            ListView_SetItemState(List(), 2, LVIS_SELECTED, LVIS_SELECTED);
        }
        if (notice.code == QVEXPN_PREVIEW) previewed = reinterpret_cast<const char*>(notice.data);
        return 0;
    };
    ClickRow(0);
    SendMessage(window, QVEXPM_PREVIEW, 0, 0);
    EXPECT_EQ(previewed, std::string(MusicPath) + "\\sea.wav");

    const HTREEITEM winter = TreeView_GetChild(Tree(), TreeView_GetSelection(Tree()));
    storage->fails = [](DWORD code) { return code == EXPMSG_LIST; };
    answer = [&](const _EXPNOTIFY& notice) -> LRESULT {
        if (notice.code == QVEXPN_SELCHANGE) TreeView_SelectItem(Tree(), winter);
        return 0;
    };
    SendMessage(window, WM_COMMAND, EXPCMD_UP, 0);
    EXPECT_THAT(Rows(), ElementsAre()) << "that folder can't be opened";
    storage->fails = nullptr;
    answer = nullptr;
    DestroyWindow(window);

    answer = [&](const _EXPNOTIFY& notice) -> LRESULT {
        if (notice.code == QVEXPN_FOLDERCHANGED) DestroyWindow(std::exchange(window, nullptr));
        return 0;
    };
    Open();
    EXPECT_FALSE(window);
}

/// Whatever users, hosts and storages do, in any order.
TEST_F(ExplorerTest, NothingIsLeftDangling) {
    const char* const acts = std::getenv("EXPLORER_ACTS");
    std::mt19937 random(11);
    const auto pick = [&](int count) { return static_cast<int>(random() % static_cast<unsigned>(count)); };
    Open(MusicPath, EXPSTATE_TREE | EXPSTATE_DETAILS, QVEXPS_DRAGSITEMS | QVEXPS_REGIONS);
    storage->fails = [&](DWORD code) { return code != EXPMSG_FREEDATA && pick(20) == 0; };
    answer = [&](const _EXPNOTIFY& notice) -> LRESULT {
        const UniqueRecords records;
        SendMessage(window, QVEXPM_GETSELECTION, TRUE, records.list);
        return notice.code == QVEXPN_BEGINDRAG ? 15 : 0;
    };
    constexpr int Keys[] = {VK_UP,   VK_DOWN,   VK_LEFT,  VK_RIGHT, VK_F2,   VK_F5,  VK_TAB,      VK_RETURN, VK_ESCAPE,
                            VK_BACK, VK_DELETE, VK_SPACE, 'A',      VK_HOME, VK_END, VK_MULTIPLY, VK_NEXT,   VK_APPS};
    constexpr UINT Commands[] = {EXPCMD_UP,      EXPCMD_REFRESH, EXPCMD_NEWFOLDER, EXPCMD_DELETE,   EXPCMD_VIEWS,
                                 EXPCMD_DETAILS, EXPCMD_FILTER,  EXPCMD_RENAME,    EXPCMD_LISTVIEW, EXPCMD_CAPTION};
    const std::string places[] = {"Desktop\\Computer\\C:\\Music\\", "Desktop\\Computer\\C:\\Films\\",
                                  "Desktop\\Network\\", "Desktop\\Computer\\C:\\Music\\Winter\\"};
    for (int i = 0; i < (acts ? std::atoi(acts) : 3000); ++i) {
        const POINT point{pick(640), pick(400)};
        const std::string place = places[pick(4)];
        switch (pick(9)) {
            case 0:
            case 1: {
                const int key = Keys[pick(std::size(Keys))];
                user::Key(key);
                if (key == VK_APPS) user::Key(VK_ESCAPE);  // edits have a menu of their own
                break;
            }
            case 2:
                user::Click(host, point.x, point.y);
                break;
            case 3:
                user::Drag(host, point, {pick(640), pick(400)});
                break;
            case 4:
                SendMessage(window, WM_COMMAND, Commands[pick(std::size(Commands))], 0);
                break;
            case 5:
                storage->Add(place + std::to_string(pick(30)) + (pick(2) ? "\\" : ""));
                break;
            case 6:
                SendMessage(window, pick(2) ? QVEXPM_REFRESHPATH : QVEXPM_REFRESH, 0,
                            place.substr(0, place.size() - 1).c_str());
                break;
            case 7: {
                _initexpwindow state{};
                SendMessage(window, QVEXPM_GETSTATE, 0, &state);
                if (pick(3) == 0) SendMessage(window, QVEXPM_SETSTATE, 0, &state);
                break;
            }
            default:
                user::Type("x");
        }
        Settle();
    }
    storage->fails = nullptr;
    answer = nullptr;
    user::Key(VK_ESCAPE);
    user::Release();
    Settle();
    SendMessage(window, WM_COMMAND, EXPCMD_REFRESH, 0);
    Settle();
    const MemoryStorage::Node* const shown = storage->At(Path());
    ASSERT_TRUE(shown);
    EXPECT_EQ(Rows().size(), shown->nodes.size());
}

}  // namespace
