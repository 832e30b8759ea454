#include "platform/controls/edit.h"

#include <algorithm>
#include <limits>

#include "platform/base/text.h"
#include "platform/controls/control_classes.h"
#include "platform/controls/edit_window.h"
#include "platform/shell/clipboard.h"

// The edit's messages, and what they do to its text.

namespace {

std::string TextOnClipboard(HWND window) {
    if (!OpenClipboard(window)) return {};
    const HANDLE block = GetClipboardData(CF_TEXT);
    std::string text = block ? static_cast<const char*>(block) : "";
    CloseClipboard();
    return text;
}

/// Comments and titles that were wrapped elsewhere keep all their words in a field of one line.
std::string InOneLine(std::string_view text) {
    std::string joined;
    for (std::size_t start = 0; start < text.size();) {
        const std::size_t end = std::min(text.find_first_of("\r\n", start), text.size());
        if (end > start && !joined.empty()) joined += ' ';
        joined += text.substr(start, end - start);
        start = end + 1;
    }
    return joined;
}

}  // namespace

bool IsHeldUp(HWND control) { return !IsWindowEnabled(GetAncestor(control, GA_ROOT)); }

WNDCLASS EditClass() {
    return {.style = CS_GLOBALCLASS | CS_DBLCLKS,
            .lpfnWndProc = ControlProcedure<Edit>,
            .cbWndExtra = sizeof(void*),
            .hCursor = LoadCursor(nullptr, MAKEINTRESOURCE(IDC_IBEAM)),
            .lpszClassName = "Edit"};
}

LRESULT Edit::Handle(UINT message, WPARAM wParam, LPARAM lParam) {
    switch (message) {
        case WM_CREATE: {
            const LPCSTR name = reinterpret_cast<const CREATESTRUCT*>(lParam)->lpszName;
            hasBar_ = (Style() & WS_VSCROLL) != 0;
            text_.Reset(IS_INTRESOURCE(name) ? "" : name);
            BreakLines(0);
            return 0;
        }
        case WM_SIZE:
            BreakLines(0);
            ScrollTo(firstLine_, offset_);
            Redraw();
            return 0;
        case WM_SETFONT:
            HandleByDefault(message, wParam, lParam);
            BreakLines(0);
            if (HasFocus()) ShowOwnCaret();
            return 0;
        case WM_ENABLE:
        case WM_STYLECHANGED:
            RedrawAll();
            return 0;
        case WM_NCPAINT:
            DefWindowProc(window_, message, wParam, lParam);
            PaintFrame(reinterpret_cast<HRGN>(wParam));
            return 0;
        case WM_PAINT:
            Paint();
            return 0;

        case WM_SETTEXT:
            SetText(reinterpret_cast<LPCSTR>(lParam));
            return TRUE;
        case WM_GETTEXT:
            if (!wParam) return 0;
            lstrcpyn(reinterpret_cast<LPSTR>(lParam), text_.Text().c_str(), static_cast<int>(wParam));
            return lstrlen(reinterpret_cast<LPCSTR>(lParam));
        case WM_GETTEXTLENGTH:
            return static_cast<LRESULT>(text_.Text().size());
        case EM_GETSEL:
            return Selection(reinterpret_cast<DWORD*>(wParam), reinterpret_cast<DWORD*>(lParam));
        case EM_SETSEL:
            SelectByMessage(static_cast<int>(wParam), static_cast<int>(lParam));
            return 0;
        case EM_REPLACESEL: {
            const std::size_t from = text_.SelectionStart();
            text_.Insert(reinterpret_cast<LPCSTR>(lParam));
            if (!wParam) text_.ForgetChanges();
            Changed(from);
            return 0;
        }
        case EM_LIMITTEXT:
            limit_ = wParam ? wParam : std::numeric_limits<std::size_t>::max();
            return 0;
        case EM_CANUNDO:
            return text_.CanUndo();
        case EM_UNDO:
        case WM_UNDO:
            return TakeBack(&EditText::Undo);
        case WM_COPY:
            Copy();
            return 0;
        case WM_CUT:
            Cut();
            return 0;
        case WM_PASTE:
            Paste();
            return 0;
        case WM_CLEAR:
            if (text_.HasSelection()) Erase(text_.Caret());
            return 0;

        case WM_SETFOCUS:
            ShowOwnCaret();
            RedrawAll();
            TellParent(EN_SETFOCUS);
            return 0;
        case WM_KILLFOCUS:
            DestroyCaret();
            RedrawAll();
            TellParent(EN_KILLFOCUS);
            return 0;
        case WM_GETDLGCODE:
            return DialogCode(reinterpret_cast<const MSG*>(lParam));
        case WM_KEYDOWN:
            if (PressKey(static_cast<int>(wParam))) return 0;
            break;
        case WM_CHAR:
            PressCharacter(static_cast<char32_t>(wParam));
            return 0;
        case WM_SYSCHAR:
            if (wParam != VK_BACK) break;
            TakeBack(&EditText::Undo);
            return 0;

        case WM_LBUTTONDOWN:
            Press(PointFromLParam(lParam), wParam & MK_SHIFT);
            return 0;
        case WM_LBUTTONDBLCLK:
            PressTwice(PointFromLParam(lParam));
            return 0;
        case WM_MOUSEMOVE:
            if (isDragging_) Drag(PointFromLParam(lParam));
            return 0;
        case WM_LBUTTONUP:
            if (isDragging_) ReleaseCapture();
            return 0;
        case WM_CAPTURECHANGED:
            EndDrag();
            return 0;
        case WM_RBUTTONDOWN:
            SetFocus(window_);
            return 0;
        case WM_CONTEXTMENU:
            ShowMenu(PointFromLParam(lParam));
            return 0;
        case WM_MOUSEWHEEL:
            if (!Turn(GET_Y_LPARAM(static_cast<LPARAM>(wParam)))) break;
            return 0;
        case WM_VSCROLL:
            ScrollTo(PositionAfterScroll(window_, SB_VERT, LOWORD(wParam)), offset_);
            return 0;
        default:
            break;
    }
    return HandleByDefault(message, wParam, lParam);
}

void Edit::SetText(LPCSTR text) {
    std::string given = text ? text : "";
    const bool isNews = given != text_.Text();
    text_.Reset(std::move(given));
    BreakLines(0);
    ScrollTo(0, 0);
    Redraw();
    if (isNews) TellParent(EN_CHANGE);
}

LRESULT Edit::Selection(DWORD* start, DWORD* end) const {
    const auto first = static_cast<DWORD>(text_.SelectionStart()), last = static_cast<DWORD>(text_.SelectionEnd());
    if (start) *start = first;
    if (end) *end = last;
    return last <= 0xFFFF ? static_cast<LRESULT>(MAKELONG(first, last)) : -1;
}

/// A text that is selected as a whole still shows its start.
void Edit::SelectByMessage(int start, int end) {
    const std::size_t length = text_.Text().size();
    const std::size_t first = start < 0 ? length : static_cast<std::size_t>(start);
    const std::size_t last = end < 0 ? length : static_cast<std::size_t>(end);
    text_.Select(first, last);
    if (first > 0 || last < length)
        Reveal();
    else
        ScrollTo(0, 0);
    Redraw();
}

std::string Edit::InOwnDigits(std::string_view text) const {
    return Style() & ES_NUMBER ? WithPlainDigits(text) : std::string(text);
}

std::string Edit::Admitted(std::string_view text) const {
    if (Style() & ES_NUMBER) {
        const std::size_t first = std::min(text.find_first_not_of(' '), text.size());
        text = text.substr(first, text.find_last_not_of(' ') + 1 - first);
        if (text.find_first_not_of("0123456789") != std::string_view::npos) return {};
    }
    const std::size_t kept = text_.Text().size() - text_.SelectedBytes();
    return std::string(text.substr(0, CutAtCharacter(text, limit_ > kept ? limit_ - kept : 0)));
}

void Edit::TypeText(std::string_view text) {
    const std::string typed = InOwnDigits(text);
    if (IsReadOnly() || Admitted(typed) != typed) return;
    const std::size_t from = text_.SelectionStart();
    text_.Type(typed);
    Changed(from);
}

void Edit::Erase(std::size_t place) {
    if (IsReadOnly()) return;
    const std::size_t length = text_.Text().size();
    text_.Erase(place);
    if (text_.Text().size() != length) Changed(text_.Caret());
}

bool Edit::TakeBack(bool (EditText::*step)()) {
    if (IsReadOnly() || !(text_.*step)()) return false;
    Changed(0);
    return true;
}

void Edit::Copy() const {
    if (text_.HasSelection()) CopyTextToClipboard(window_, text_.Selected());
}

void Edit::Cut() {
    if (IsReadOnly() || !text_.HasSelection()) return;
    Copy();
    Erase(text_.Caret());
}

void Edit::Paste() {
    if (IsReadOnly()) return;
    const std::string copied = TextOnClipboard(window_);
    const std::string text = Admitted(InOwnDigits(IsMultiline() ? copied : InOneLine(copied)));
    if (text.empty()) return;
    const std::size_t from = text_.SelectionStart();
    text_.Insert(text);
    Changed(from);
}

void Edit::Changed(std::size_t from) {
    columnX_.reset();
    BreakLines(from);
    Reveal();
    Redraw();
    TellParent(EN_CHANGE);
}
