#include <gmock/gmock.h>
#include <gtest/gtest.h>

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

constexpr int AddressPane = 2, TreePane = 3, ListPane = 4;

/// A window over a small storage, and its host, which notes what it is told.
class ExplorerTest : public testing::Test {
protected:
    void SetUp() override {
        current = this;
        user::StartHeadless();
        *storage.Out() = new MemoryStorage;
        storage->Add("Desktop\\My Computer\\C:\\Music\\Winter\\");
        storage->Add("Desktop\\My Computer\\C:\\Music\\sea.wav", "3.5 MB\tWave");
        storage->Add("Desktop\\My Computer\\C:\\Music\\alps.wav", "12.0 MB\tWave");
        storage->Add("Desktop\\My Computer\\C:\\Music\\notes.txt", "1 KB\tText");
        storage->Add("Desktop\\My Computer\\C:\\Films\\");
        storage->Add("Desktop\\Network Neighborhood\\");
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
        SendMessage(window, QVEXPM_GETSTATE, 0, reinterpret_cast<LPARAM>(&state));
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

    static constexpr char MusicPath[] = "Desktop\\My Computer\\C:\\Music";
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

    SendMessage(window, WM_COMMAND, EXPCMD_LISTVIEW, 0);
    Settle();
    user::SavePicture(host, "explorer_list");
    SendMessage(GetDlgItem(window, AddressPane), CB_SHOWDROPDOWN, TRUE, 0);
    Settle();
    user::SavePicture(host, "explorer_address");
}

}  // namespace
