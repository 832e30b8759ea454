#include "platform/shell/browse_dialog.h"

#include "platform/base/file.h"
#include "platform/controls/list_view.h"

namespace {

constexpr UINT SelectionChanged = WM_APP;

}  // namespace

INT_PTR BrowseDialog::Run(const DialogDescription& dialog, HWND owner) {
    return RunDialog(dialog, nullptr, owner, Procedure, reinterpret_cast<LPARAM>(this));
}

void BrowseDialog::GoToFirst(const std::string& folder) {
    view_.GoTo(DiskAnswers(folder) && IsFolder(folder) ? folder : FullPath("."));
}

void BrowseDialog::HearList(const NMHDR& header) {
    const auto& change = reinterpret_cast<const NMLISTVIEW&>(header);
    const bool isNew = header.code == LVN_ITEMCHANGED && (change.uNewState ^ change.uOldState) & LVIS_SELECTED;
    // Whoever clicks what is selected means it again, and no longer what was typed since.
    const bool isMeantAgain = header.code == NM_SETFOCUS && GetKeyState(VK_LBUTTON) < 0;
    if ((isNew || isMeantAgain) && !std::exchange(isSelectionDue_, true)) PostMessage(window_, SelectionChanged, 0, 0);
    if ((header.code == NM_DBLCLK || header.code == NM_RETURN) && !view_.Enter()) OpenSelection();
    if (header.code == LVN_KEYDOWN) {
        const WORD key = reinterpret_cast<const NMLVKEYDOWN&>(header).wVKey;
        if (key == VK_BACK) view_.GoUp();
        OnListKey(key);
    }
}

/// What the field with the keyboard has no use for is meant for the list below the pointer.
bool BrowseDialog::TurnList(WPARAM wParam, LPARAM lParam) {
    const HWND list = Item(FolderView::List);
    // A list that shows everything gives the wheel back.
    if (WindowFromPoint(PointFromLParam(lParam)) != list || std::exchange(isTurning_, true)) return false;
    SendMessage(list, WM_MOUSEWHEEL, wParam, lParam);
    isTurning_ = false;
    return true;
}

INT_PTR BrowseDialog::Handle(UINT message, WPARAM wParam, LPARAM lParam) {
    switch (message) {
        case WM_INITDIALOG:
            Begin();
            return FALSE;
        case WM_SIZE:
            LayOut();
            return TRUE;
        case WM_GETMINMAXINFO: {
            const SIZE smallest = SmallestSize();
            reinterpret_cast<MINMAXINFO*>(lParam)->ptMinTrackSize = {smallest.cx, smallest.cy};
            return TRUE;
        }
        case SelectionChanged:
            view_.KeepOneFolder();
            isSelectionDue_ = false;
            ShowSelection();
            return TRUE;
        case WM_COMMAND:
            if (LOWORD(wParam) == IDCANCEL) EndDialog(window_, 0);
            if (LOWORD(wParam) == IDOK) Accept();
            OnCommand(LOWORD(wParam), HIWORD(wParam));
            view_.OnCommand(LOWORD(wParam), HIWORD(wParam));
            return TRUE;
        case WM_NOTIFY: {
            const auto& header = *reinterpret_cast<const NMHDR*>(lParam);
            if (header.idFrom == static_cast<UINT_PTR>(FolderView::List)) HearList(header);
            return TRUE;
        }
        case WM_TIMER:
            view_.Look();
            return TRUE;
        case WM_MOUSEWHEEL:
            return TurnList(wParam, lParam);
        case WM_HELP:
            return TRUE;  // the owner's help is about other controls
        default:
            return FALSE;
    }
}

INT_PTR BrowseDialog::Procedure(HWND window, UINT message, WPARAM wParam, LPARAM lParam) {
    if (message == WM_INITDIALOG) {
        SetWindowLong(window, DWL_USER, lParam);
        reinterpret_cast<BrowseDialog*>(lParam)->window_ = window;
    }
    auto* const dialog = reinterpret_cast<BrowseDialog*>(GetWindowLong(window, DWL_USER));
    return dialog ? dialog->Handle(message, wParam, lParam) : FALSE;
}
