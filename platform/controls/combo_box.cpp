#include "platform/controls/combo_box.h"

#include <algorithm>
#include <utility>

#include "platform/base/text.h"
#include "platform/controls/combo_box_ex.h"
#include "platform/controls/combo_box_window.h"
#include "platform/controls/control_classes.h"
#include "platform/controls/edit.h"
#include "platform/screen/control_faces.h"
#include "platform/window/core.h"
#include "platform/window/dialog.h"

// A field with a list that opens. In a drop-down box the field is an edit, else it shows the selected item.

namespace {

constexpr int EditId = 1001;
constexpr int ArrowWidth = 20;
constexpr int TextLeft = 7;
constexpr DWORD KindMask = 0x0003;

}  // namespace

// ---- Making and place

void ComboBox::Create(const CREATESTRUCT& creation) {
    openHeight_ = creation.cy;
    if ((Style() & KindMask) != CBS_DROPDOWNLIST) {
        edit_ = CreateWindowEx(WS_EX_NOPARENTNOTIFY, "Edit", creation.lpszName,
                               WS_CHILD | WS_VISIBLE | (Style() & CBS_AUTOHSCROLL ? ES_AUTOHSCROLL : 0), 0, 0, 0, 0,
                               window_, ChildId(EditId), creation.hInstance, nullptr);
        editProcedure_ =
            reinterpret_cast<WNDPROC>(SetWindowLong(edit_, GWL_WNDPROC, reinterpret_cast<LONG_PTR>(EditProcedure)));
        if (!IsEnabled()) EnableWindow(edit_, FALSE);
    }
    SetWindowPos(window_, nullptr, 0, 0, creation.cx, ClosedHeight(), SWP_NOMOVE | SWP_NOZORDER | SWP_NOACTIVATE);
}

/// The height that it is given is that of the open list; its own follows the font.
void ComboBox::KeepHeight(WINDOWPOS& position) {
    if (position.flags & SWP_NOSIZE) return;
    const int closed = ClosedHeight();
    if (position.cy > closed) openHeight_ = position.cy;
    position.cy = closed;
}

void ComboBox::PlaceEdit() const {
    const RECT client = Client();
    if (edit_)
        SetWindowPos(edit_, nullptr, EditLeft(), Edge, std::max<int>(client.right - EditLeft() - ArrowWidth, 0),
                     client.bottom - 2 * Edge, SWP_NOZORDER | SWP_NOACTIVATE);
}

// ---- Items

int ComboBox::Add(LPCSTR text) {
    const int item = items_.Add(text, Style() & CBS_SORT);
    if (selected_ >= item) ++selected_;
    return item;
}

int ComboBox::Insert(int place, LPCSTR text) {
    Close(-1);
    const int item = items_.Insert(place, text);
    if (selected_ >= item) ++selected_;
    return item;
}

LRESULT ComboBox::Remove(int item) {
    Close(-1);
    if (!items_.Remove(item)) return CB_ERR;
    if (selected_ == item)
        Select(-1);
    else if (selected_ > item)
        --selected_;
    return items_.Count();
}

void ComboBox::Clear() {
    Close(-1);
    items_.Clear();
    Select(-1);
}

void ComboBox::Select(int item) {
    selected_ = items_.Has(item) ? item : -1;
    SetFieldText(selected_ < 0 ? "" : items_.TextOf(selected_));
}

void ComboBox::Choose(int item) {
    if (!items_.Has(item) || item == selected_) return;
    Take(item);
    TellParent(CBN_SELCHANGE);
}

void ComboBox::Take(int item) {
    Select(item);
    if (edit_) SendMessage(edit_, EM_SETSEL, 0, -1);
}

void ComboBox::SetFieldText(const std::string& text) {
    if (edit_) {
        isFilling_ = true;
        SetWindowText(edit_, text.c_str());
        isFilling_ = false;
    }
    Redraw();
}

LRESULT ComboBox::CopyFieldText(WPARAM size, LPSTR out) const {
    if (!size) return 0;
    lstrcpyn(out, selected_ < 0 ? "" : items_.TextOf(selected_).c_str(), static_cast<int>(size));
    return lstrlen(out);
}

// ---- The list

/// What the list shows as selected when it opens.
int ComboBox::ItemInField() const {
    if (!edit_ || selected_ >= 0) return selected_;
    const std::string text = ::TextOf(edit_);
    if (text.empty()) return -1;
    const int same = items_.Find(text.c_str(), -1);
    return same >= 0 ? same
                     : FindItemByStart(text, 0, items_.Count(), [this](int item) { return items_.TextOf(item); });
}

void ComboBox::Open() {
    if (list_) return;
    CancelModes();
    markedFirst_ = ItemInField();
    list_ = DropList::Open({.comboBox = window_,
                            .items = items_,
                            .font = font_,
                            .selected = markedFirst_,
                            .height = openHeight_ - ClosedHeight(),
                            .end = [window = window_](int picked) {
                                if (const auto box = RecordOf<ComboBox>(window)) box->Close(picked);
                            }});
    Redraw();
    TellOfList(CBN_DROPDOWN);
}

void ComboBox::Close(int picked) {
    const HWND list = std::exchange(list_, nullptr);
    if (!list) return;
    if (GetCapture() == list) ReleaseCapture();
    DestroyWindow(list);
    Redraw();
    const bool hasChanged = items_.Has(picked) && picked != selected_;
    if (hasChanged) Take(picked);
    TellOfList(picked < 0 ? CBN_SELENDCANCEL : CBN_SELENDOK);
    if (hasChanged) TellParent(CBN_SELCHANGE);
    TellOfList(CBN_CLOSEUP);
}

/// Who only looked at the list has chosen nothing.
void ComboBox::CloseAsLeft() {
    const int marked = List()->Selected();
    Close(marked == markedFirst_ ? -1 : marked);
}

void ComboBox::Toggle() {
    if (list_)
        CloseAsLeft();
    else
        Open();
}

// ---- Keyboard and mouse

LRESULT ComboBox::EditProcedure(HWND edit, UINT message, WPARAM wParam, LPARAM lParam) {
    const auto box = RecordOf<ComboBox>(GetParent(edit));
    return box ? box->HandleInEdit(edit, message, wParam, lParam) : DefWindowProc(edit, message, wParam, lParam);
}

LRESULT ComboBox::HandleInEdit(HWND edit, UINT message, WPARAM wParam, LPARAM lParam) {
    switch (message) {
        case WM_KEYDOWN:
        case WM_SYSKEYDOWN:
            if (PressKey(message, static_cast<int>(wParam)) && message == WM_KEYDOWN) return 0;
            break;
        case WM_MOUSEWHEEL:
            if (Turn(wParam, lParam)) return 0;
            break;
        case WM_KILLFOCUS:
            LoseFocus(reinterpret_cast<HWND>(wParam));
            break;
        case WM_GETDLGCODE:
            if (WantsKey(reinterpret_cast<const MSG*>(lParam))) return DLGC_WANTMESSAGE;
            break;
        default:
            break;
    }
    return CallWindowProc(editProcedure_, edit, message, wParam, lParam);
}

bool ComboBox::WantsKey(const MSG* message) const {
    if (!message || message->message != WM_KEYDOWN) return false;
    return (message->wParam == VK_RETURN && (list_ || TakesReturn())) || (message->wParam == VK_ESCAPE && list_);
}

bool ComboBox::PressKey(UINT message, int key) {
    const bool isWithAlt = message == WM_SYSKEYDOWN;
    if (isWithAlt ? key == VK_DOWN || key == VK_UP : key == VK_F4) {
        Toggle();
        return true;
    }
    if (isWithAlt) return false;
    const auto list = List();
    if (list && (key == VK_RETURN || key == VK_ESCAPE)) {
        Close(key == VK_RETURN ? list->Selected() : -1);
        return true;
    }
    if (key == VK_RETURN && TakesReturn()) {
        EndEdit(CBENF_RETURN);
        return true;
    }
    if (edit_ && (key == VK_HOME || key == VK_END)) return false;
    if (list) {
        const bool isMove = list->PressKey(key);
        if (isMove) search_.End();
        return isMove;
    }
    const int last = items_.Count() - 1, from = ItemInField();
    switch (key) {
        case VK_UP:
        case VK_PRIOR:
            Choose(std::max(from - 1, 0));
            break;
        case VK_DOWN:
        case VK_NEXT:
            Choose(std::min(from + 1, last));
            break;
        case VK_HOME:
            Choose(0);
            break;
        case VK_END:
            Choose(last);
            break;
        default:
            return false;
    }
    search_.End();
    return true;
}

void ComboBox::TypeCharacter(char32_t character) {
    const auto list = List();
    const int found = search_.Type(character, list ? list->Selected() : selected_, items_.Count(),
                                   [this](int item) { return items_.TextOf(item); });
    if (found < 0) return;
    if (list)
        list->Mark(found);
    else
        Choose(found);
}

void ComboBox::Press() {
    SetFocus(window_);
    if (HasFocusInside()) Open();
}

/// Only under the pointer and with the keyboard: who scrolls something else, or past it, doesn't mean to choose.
bool ComboBox::Turn(WPARAM wParam, LPARAM lParam) {
    const int delta = GET_Y_LPARAM(static_cast<LPARAM>(wParam));
    if (const auto list = List()) {
        list->TurnWheel(delta);
        return true;
    }
    RECT place{};
    GetWindowRect(window_, &place);
    if (!HasFocusInside() || !PtInRect(&place, PointFromLParam(lParam))) return false;
    const int notches = wheel_.Take(delta);
    if (notches) Choose(std::clamp(ItemInField() - notches, 0, std::max(items_.Count() - 1, 0)));
    return true;
}

void ComboBox::HearEdit(UINT code) {
    if (code == EN_SETFOCUS) {
        Redraw();
        BeginEdit();
    }
    // The box hands the focus back to its edit.
    if (code == EN_KILLFOCUS && !HasFocus()) {
        EndEdit(CBENF_KILLFOCUS);
        TellParent(CBN_KILLFOCUS);
    }
    if (code != EN_CHANGE || isFilling_) return;
    if (std::exchange(selected_, -1) >= 0) Redraw();  // its picture goes
    // A marked item that only begins like the text would take its place when the list closes.
    markedFirst_ = -1;
    if (const auto list = List()) list->Mark(-1);
    TellParent(CBN_EDITCHANGE);
}

/// Who goes on to another control has chosen; who turns to another program has not.
void ComboBox::LoseFocus(HWND next) {
    if (list_ && next && !IsHeldUp(window_))
        CloseAsLeft();
    else
        Close(-1);
    Redraw();
}

void ComboBox::Paint() const {
    PAINTSTRUCT paint;
    const HDC dc = BeginPaint(window_, &paint);
    const RECT client = Client();
    FillBehind(dc, client);
    AskFieldColours(WM_CTLCOLOREDIT, dc);
    const ControlState state{.isDisabled = !IsEnabled(), .hasFocus = HasFocusInside()};
    PaintField(dc, client, GetBkColor(dc), state);
    const RECT arrow{client.right - ArrowWidth, client.top, client.right, client.bottom};
    Painter(dc).Chevron(arrow, Side::Down, state.isDisabled ? look::GreyGlyph : look::Glyph);
    PaintPicture(dc);
    if (!edit_ && selected_ >= 0) {
        RECT text{TextLeft, client.top, arrow.left, client.bottom};
        const HGDIOBJ font = SelectObject(dc, font_);
        SetBkMode(dc, TRANSPARENT);
        DrawText(dc, items_.TextOf(selected_).c_str(), -1, &text,
                 DT_SINGLELINE | DT_VCENTER | DT_NOPREFIX | DT_END_ELLIPSIS);
        SelectObject(dc, font);
    }
    EndPaint(window_, &paint);
}

LRESULT ComboBox::Handle(UINT message, WPARAM wParam, LPARAM lParam) {
    const int item = static_cast<int>(wParam);
    switch (message) {
        case WM_NCCREATE: {
            // The scroll bar is the list's, and the edge is drawn with the field.
            Window& record = *FindWindowRecord(window_);
            record.style &= ~(WS_VSCROLL | WS_HSCROLL | WS_BORDER);
            record.exStyle &= ~(WS_EX_CLIENTEDGE | WS_EX_STATICEDGE);
            break;
        }
        case WM_CREATE:
            Create(*reinterpret_cast<const CREATESTRUCT*>(lParam));
            return 0;
        case WM_DESTROY:
            Close(-1);
            return 0;
        case WM_WINDOWPOSCHANGING:
            KeepHeight(*reinterpret_cast<WINDOWPOS*>(lParam));
            break;
        case WM_SIZE:
            PlaceEdit();
            break;
        case WM_SETFONT: {
            HandleByDefault(message, wParam, lParam);
            if (edit_) SendMessage(edit_, message, wParam, lParam);
            RECT frame{};
            GetWindowRect(window_, &frame);
            SetWindowPos(window_, nullptr, 0, 0, frame.right - frame.left, ClosedHeight(),
                         SWP_NOMOVE | SWP_NOZORDER | SWP_NOACTIVATE);
            return 0;
        }
        case WM_ENABLE:
            Close(-1);
            if (edit_) EnableWindow(edit_, wParam != 0);
            break;
        case WM_PAINT:
            Paint();
            return 0;
        case WM_HELP: {
            // Whoever asks about the edit means the whole box.
            auto& help = *reinterpret_cast<HELPINFO*>(lParam);
            if (edit_ && help.hItemHandle == edit_) {
                help.iCtrlId = GetDlgCtrlID(window_);
                help.hItemHandle = window_;
            }
            break;
        }
        case WM_CTLCOLOREDIT:
        case WM_CTLCOLORSTATIC:
            return SendMessage(GetParent(window_), message, wParam, lParam);

        case WM_SETTEXT:
            if (!edit_) return CB_ERR;
            selected_ = -1;
            SetFieldText(lParam ? reinterpret_cast<LPCSTR>(lParam) : "");
            return TRUE;
        case WM_GETTEXT:
            return edit_ ? SendMessage(edit_, message, wParam, lParam)
                         : CopyFieldText(wParam, reinterpret_cast<LPSTR>(lParam));
        case WM_GETTEXTLENGTH:
            return edit_ ? SendMessage(edit_, message, 0, 0)
                         : std::max<LRESULT>(items_.CopyText(selected_, nullptr), 0);
        case WM_CUT:
        case WM_COPY:
        case WM_PASTE:
        case WM_CLEAR:
            return edit_ ? SendMessage(edit_, message, wParam, lParam) : 0;

        case WM_SETFOCUS:
            if (edit_) {
                SendMessage(edit_, EM_SETSEL, 0, -1);
                SetFocus(edit_);
            }
            Redraw();
            return 0;
        case WM_KILLFOCUS:
            if (edit_) return 0;
            LoseFocus(reinterpret_cast<HWND>(wParam));
            TellParent(CBN_KILLFOCUS);
            return 0;
        case WM_COMMAND:
            if (edit_ && reinterpret_cast<HWND>(lParam) == edit_) HearEdit(HIWORD(wParam));
            return 0;
        case WM_GETDLGCODE:
            return DLGC_WANTARROWS | DLGC_WANTCHARS |
                   (WantsKey(reinterpret_cast<const MSG*>(lParam)) ? DLGC_WANTMESSAGE : 0);
        case WM_KEYDOWN:
        case WM_SYSKEYDOWN:
            if (PressKey(message, item) && message == WM_KEYDOWN) return 0;
            break;
        case WM_CHAR:
            TypeCharacter(static_cast<char32_t>(wParam));
            return 0;
        case WM_LBUTTONDOWN:
            Press();
            return 0;
        case WM_MOUSEWHEEL:
            if (!Turn(wParam, lParam)) break;
            return 0;

        case CB_ADDSTRING:
            return Add(reinterpret_cast<LPCSTR>(lParam));
        case CB_INSERTSTRING:
            return Insert(item, reinterpret_cast<LPCSTR>(lParam));
        case CB_DELETESTRING:
            return Remove(item);
        case CB_RESETCONTENT:
            Clear();
            return 0;
        case CB_GETCOUNT:
            return items_.Count();
        case CB_FINDSTRINGEXACT:
            return items_.Find(reinterpret_cast<LPCSTR>(lParam), item);
        case CB_GETLBTEXT:
            return items_.CopyText(item, reinterpret_cast<LPSTR>(lParam));
        case CB_GETLBTEXTLEN:
            return items_.CopyText(item, nullptr);
        case CB_GETITEMDATA:
            return items_.ValueOf(item);
        case CB_SETITEMDATA:
            return items_.SetValue(item, lParam) ? 0 : CB_ERR;
        case CB_GETCURSEL:
            return selected_;
        case CB_SETCURSEL:
            Select(item);
            return selected_;
        case CB_LIMITTEXT:
            if (edit_) SendMessage(edit_, EM_LIMITTEXT, wParam, 0);
            return TRUE;
        case CB_SHOWDROPDOWN:
            if (wParam)
                Open();
            else
                Close(-1);
            return TRUE;
        case CB_GETDROPPEDSTATE:
            return list_ != nullptr;
        default:
            break;
    }
    return HandleByDefault(message, wParam, lParam);
}

WNDCLASS ComboBoxClass() {
    return {.style = CS_GLOBALCLASS,
            .lpfnWndProc = ControlProcedure<ComboBox>,
            .cbWndExtra = sizeof(void*),
            .hCursor = LoadCursor(nullptr, MAKEINTRESOURCE(IDC_ARROW)),
            .lpszClassName = "ComboBox"};
}
