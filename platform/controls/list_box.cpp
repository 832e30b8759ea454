/*
 * Runs the window class "ListBox", a list in which one item can be selected. Handle receives the
 * messages, changes ownItems_ and the selection, and leaves rows, scrolling and painting to
 * ListPane. selected_ is an index or -1, so adding and removing have to shift it along with the
 * items. LB_SETCURSEL selects without a word to the parent; keys report through Choose, and the
 * mouse reports when the button is released.
 */
#include "platform/controls/list_box.h"

#include "platform/controls/control_classes.h"
#include "platform/controls/list_pane.h"
#include "platform/controls/typed_search.h"

namespace {

class ListBox : public ListPane {
public:
    // The base is constructed before ownItems_, so its constructor may refer to the list but not
    // use it yet.
    explicit ListBox(HWND window)
        : ListPane(window, {.rowPadding = 5, .margin = 0, .textLeft = 6, .isFloating = false}, ownItems_) {}
    LRESULT Handle(UINT message, WPARAM wParam, LPARAM lParam);

private:
    int Add(LPCSTR text);
    LRESULT Remove(int place);
    void Clear();
    /// By the user: the parent hears of it.
    void Choose(int item);
    void TellChoice() const {
        if (Style() & LBS_NOTIFY) TellParent(LBN_SELCHANGE);
    }

    ListItems ownItems_;
    TypedSearch search_;
    int selectedBefore_ = -1;  ///< when the mouse was pressed
};

int ListBox::Add(LPCSTR text) {
    const int place = ownItems_.Add(text, Style() & LBS_SORT);
    // An item that comes in at or before the selected one pushes it down: with 2 selected, a new
    // item at 1 or 2 makes it 3. Without a selection, -1 stays.
    if (selected_ >= place) ++selected_;
    UpdateBar();
    return place;
}

// The selection stays with its item: with 4 selected, removing 1 makes it 3. Removing the selected
// item leaves none. A place outside the list changes nothing and gives LB_ERR.
LRESULT ListBox::Remove(int place) {
    if (!ownItems_.Remove(place)) return LB_ERR;
    if (selected_ == place)
        selected_ = -1;
    else if (selected_ > place)
        --selected_;
    UpdateBar();
    return ownItems_.Count();
}

void ListBox::Clear() {
    ownItems_.Clear();
    selected_ = -1;
    UpdateBar();
}

// Takes -1 for "no item found", as a search without a match gives it. The parent hears of it only
// if Select returns true.
void ListBox::Choose(int item) {
    if (item >= 0 && Select(item)) TellChoice();
}

LRESULT ListBox::Handle(UINT message, WPARAM wParam, LPARAM lParam) {
    // Read for every message, but meaningful just for those that carry a place or a point.
    const int place = static_cast<int>(wParam);
    const POINT point = PointFromLParam(lParam);
    switch (message) {
        case LB_ADDSTRING:
            return Add(reinterpret_cast<LPCSTR>(lParam));
        case LB_DELETESTRING:
            return Remove(place);
        case LB_RESETCONTENT:
            Clear();
            return 0;
        case LB_GETCOUNT:
            return ownItems_.Count();
        case LB_SETCURSEL:
            // Any place that isn't in the list, such as -1, takes the selection away. The answer
            // is then -1, the same as LB_ERR.
            Select(ownItems_.Has(place) ? place : -1);
            return selected_;
        case LB_GETCURSEL:
            return selected_;
        case LB_GETTEXT:
            return ownItems_.CopyText(place, reinterpret_cast<LPSTR>(lParam));
        case LB_GETTEXTLEN:
            return ownItems_.CopyText(place, nullptr);
        case LB_GETITEMDATA:
            return ownItems_.ValueOf(place);
        case LB_SETITEMDATA:
            return ownItems_.SetValue(place, lParam) ? 0 : LB_ERR;

        case WM_SIZE:
        case WM_SETFONT:
            HandleByDefault(message, wParam, lParam);
            UpdateBar();
            return 0;
        case WM_PAINT:
            Paint();
            return 0;
        case WM_VSCROLL:
            ScrollTo(PositionAfterScroll(window_, SB_VERT, LOWORD(wParam)));
            return 0;
        case WM_MOUSEWHEEL:
            // With nothing to scroll, the wheel goes on to the default handling.
            if (ownItems_.Count() <= RowsInView()) break;
            // The turn is in the signed upper half of wParam, so -120 stays negative.
            Turn(GET_Y_LPARAM(static_cast<LPARAM>(wParam)));
            return 0;

        case WM_SETFOCUS:
        case WM_KILLFOCUS:
            Redraw();
            return 0;
        case WM_GETDLGCODE:
            // In a dialog, arrows would otherwise move the focus, and letters would be taken for
            // shortcuts.
            return DLGC_WANTARROWS | DLGC_WANTCHARS;
        case WM_KEYDOWN:
            if (const int target = TargetOfKey(static_cast<int>(wParam)); target >= 0) {
                // After an arrow, the next letter starts a new search instead of adding to the old
                // one.
                search_.End();
                Choose(target);
            }
            break;
        case WM_CHAR:
            Choose(search_.Type(static_cast<char32_t>(wParam), selected_, ownItems_.Count(),
                                [this](int item) { return ownItems_.TextOf(item); }));
            return 0;
        case WM_LBUTTONDOWN:
            SetFocus(window_);
            // Handlers that run during SetFocus may send the focus elsewhere. Then the press has
            // no effect.
            if (!HasFocus()) return 0;
            SetCapture(window_);
            // Remembered for the release, as the selection follows the pointer without telling the
            // parent.
            selectedBefore_ = selected_;
            if (ItemAt(point) >= 0) Select(ItemAt(point));
            return 0;
        case WM_MOUSEMOVE:
            if (GetCapture() == window_ && ItemAt(point) >= 0) Select(ItemAt(point));
            return 0;
        case WM_LBUTTONUP:
            // If the capture was lost in between, the press is over and nothing is reported.
            if (GetCapture() != window_) return 0;
            ReleaseCapture();
            // A drag from 2 over 3 and 4 to 5 is reported once, and one that returns to 2 not at
            // all. The capture is released first, so the parent is free to open a window in
            // answer.
            if (selected_ != selectedBefore_) TellChoice();
            return 0;
        default:
            break;
    }
    return HandleByDefault(message, wParam, lParam);
}

}  // namespace

// CS_GLOBALCLASS makes the class available to all modules of the process, and the extra bytes give
// each window room for one pointer.
WNDCLASS ListBoxClass() {
    return {.style = CS_GLOBALCLASS,
            .lpfnWndProc = ControlProcedure<ListBox>,
            .cbWndExtra = sizeof(void*),
            .hCursor = LoadCursor(nullptr, MAKEINTRESOURCE(IDC_ARROW)),
            .lpszClassName = "ListBox"};
}
