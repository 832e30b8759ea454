/*
 * Lays a small edit over a label and hands its text to a callback when it closes. Open creates the
 * edit and puts Procedure before the edit's own, which finds the LabelEdit through a window
 * property. Handle then turns Return, Esc and the loss of the focus into Close. The property is a
 * bare pointer, so the LabelEdit must stay where it is while the edit exists.
 */
#include "platform/controls/label_edit.h"

#include <algorithm>
#include <utility>

#include "platform/controls/control.h"
#include "platform/controls/edit.h"

namespace {

constexpr char RecordProperty[] = "LabelEdit";
constexpr int LongestLabel = MAX_PATH - 1;
constexpr int RoomBesideText = 14;  ///< for the edges, the caret and the next character
constexpr int LeastWidth = 40;
constexpr int TextShift = 3;  ///< an edit keeps more room before its text than a label

int WidthOfText(HWND window) {
    const auto font = reinterpret_cast<HFONT>(SendMessage(window, WM_GETFONT, 0, 0));
    return TextWidth(FontContext(window, font), TextOf(window));
}

}  // namespace

bool LabelEdit::Open(HWND owner, const RECT& label, HFONT font, const std::string& text, Done done) {
    // An edit that is still open hands over its text to its own callback first.
    Close(true);
    edit_ = CreateWindow("EDIT", text.c_str(), WS_CHILD | WS_BORDER | ES_AUTOHSCROLL, label.left, label.top,
                         label.right - label.left, label.bottom - label.top, owner, nullptr, nullptr, nullptr);
    if (!edit_) return false;
    owner_ = owner;
    done_ = std::move(done);
    // Must be set before the procedure is replaced, since Procedure uses the property from its
    // first message on.
    SetProp(edit_, RecordProperty, this);
    editProcedure_ =
        reinterpret_cast<WNDPROC>(SetWindowLong(edit_, GWL_WNDPROC, reinterpret_cast<LONG_PTR>(&LabelEdit::Procedure)));
    SendMessage(edit_, WM_SETFONT, reinterpret_cast<WPARAM>(font), FALSE);
    SendMessage(edit_, EM_LIMITTEXT, LongestLabel, 0);
    Place(label);
    return true;
}

void LabelEdit::Show() {
    SendMessage(edit_, EM_SETSEL, 0, LongestLabel);
    ShowWindow(edit_, SW_SHOW);
    SetFocus(edit_);
}

void LabelEdit::Place(const RECT& label) {
    label_ = label;
    FitToText();
}

void LabelEdit::FitToText() {
    if (!edit_) return;
    RECT client{};
    GetClientRect(owner_, &client);
    // Never below LeastWidth, or the bounds of the clamp would cross. A text of 60 gets 74, one of
    // 20 gets 40, and with a room of 50 the text of 60 gets 50.
    const int room = std::max<int>(client.right - label_.left, LeastWidth);
    const int width = std::clamp(WidthOfText(edit_) + RoomBesideText, LeastWidth, room);
    SetWindowPos(edit_, nullptr, label_.left - TextShift, label_.top, width, label_.bottom - label_.top,
                 SWP_NOZORDER | SWP_NOACTIVATE);
}

void LabelEdit::Close(bool takeText) {
    // Cleared before anything else: moving the focus and destroying the window send messages back
    // to Handle, which must not close a second time.
    const HWND edit = std::exchange(edit_, nullptr);
    if (!edit) return;
    const std::string text = TextOf(edit);
    // Held here, so that the callback may open another edit, which stores a new done_, while it
    // runs.
    const Done done = std::move(done_);
    if (GetFocus() == edit) SetFocus(owner_);
    DestroyWindow(edit);
    done(takeText ? text.c_str() : nullptr);
}

LRESULT LabelEdit::Procedure(HWND window, UINT message, WPARAM wParam, LPARAM lParam) {
    return static_cast<LabelEdit*>(GetProp(window, RecordProperty))->Handle(window, message, wParam, lParam);
}

LRESULT LabelEdit::Handle(HWND window, UINT message, WPARAM wParam, LPARAM lParam) {
    // Copies, because closing runs the callback, which may open another edit and replace the
    // members.
    const WNDPROC editProcedure = editProcedure_;
    const HWND owner = owner_;
    if (message == WM_KEYDOWN && (wParam == VK_RETURN || wParam == VK_ESCAPE)) {
        Close(wParam == VK_RETURN);
        return 0;
    }
    const LRESULT answer = CallWindowProc(editProcedure, window, message, wParam, lParam);
    // Keeps a dialog from taking Return and Esc for its buttons.
    if (message == WM_GETDLGCODE) return answer | DLGC_WANTALLKEYS;
    if (message != WM_KILLFOCUS || window != edit_ || IsHeldUp(window)) return answer;
    Close(true);
    // The owner had the keyboard by its edit, and loses it now.
    if (GetFocus() != owner) SendMessage(owner, WM_KILLFOCUS, wParam, 0);
    return answer;
}
