#include <algorithm>
#include <utility>

#include "platform/base/text.h"
#include "platform/controls/button.h"
#include "platform/controls/edit.h"
#include "platform/window/dialog_record.h"
#include "platform/window/input.h"

// Getting around in dialogs, and in any window with controls, by keyboard.

namespace {

LRESULT CodeOf(HWND control) { return SendMessage(control, WM_GETDLGCODE, 0, 0); }

bool IsPushButton(LRESULT code) { return (code & (DLGC_DEFPUSHBUTTON | DLGC_UNDEFPUSHBUTTON)) != 0; }

/// All controls that the keyboard can reach, in their order; those of panels inside stand in the panel's place.
void GatherControls(const Window& parent, std::vector<Window*>& controls) {
    for (Window* child : parent.children) {
        if (!child->IsVisible() || !child->IsEnabled()) continue;
        if (child->exStyle & WS_EX_CONTROLPARENT)
            GatherControls(*child, controls);
        else
            controls.push_back(child);
    }
}

std::vector<Window*> ControlsOf(const Window& parent) {
    std::vector<Window*> controls;
    GatherControls(parent, controls);
    return controls;
}

/// The control itself, or the one that it lies in.
std::size_t PositionOfControl(const std::vector<Window*>& controls, const Window* window) {
    for (; window; window = window->parent)
        if (const auto found = std::ranges::find(controls, window); found != controls.end())
            return static_cast<std::size_t>(found - controls.begin());
    return controls.size();
}

/// The next one from a position on that passes, all the way around.
template <typename Test>
Window* FindFrom(const std::vector<Window*>& controls, std::size_t start, bool backwards, Test test) {
    const std::size_t count = controls.size();
    if (!count) return nullptr;
    const bool startsOutside = start >= count;
    for (std::size_t step = startsOutside ? 0 : 1; step <= count; ++step) {
        const std::size_t from = startsOutside ? (backwards ? count - 1 : 0) : start;
        const std::size_t index = backwards ? (from + 2 * count - step) % count : (from + step) % count;
        if (test(*controls[index])) return controls[index];
    }
    return nullptr;
}

bool IsOwnButton(const Window& dialog, HWND control) {
    return control && IsChild(dialog.handle, control) && IsPushButton(CodeOf(control));
}

HWND DefaultLookingButton(const Window& dialog) {
    for (const Window* control : ControlsOf(dialog))
        if (CodeOf(control->handle) & DLGC_DEFPUSHBUTTON) return control->handle;
    return nullptr;
}

void ClickButton(HWND button) { SendMessage(button, BM_CLICK, 0, 0); }

/// Radio buttons are chosen by going to them.
void MoveByArrow(Window& dialog, HWND from, bool backwards) {
    const HWND next = GetNextDlgGroupItem(dialog.handle, from, backwards);
    if (!next || next == from) return;
    MoveFocusInDialog(next);
    if (CodeOf(next) & DLGC_RADIOBUTTON) ClickButton(next);
}

void PressDefault(Window& dialog, HWND focus) {
    // Windows that are no dialogs have another meaning for the number of this message.
    const LRESULT answer = dialog.dialog ? Send(dialog, DM_GETDEFID) : 0;
    const bool hasDefault = HIWORD(static_cast<DWORD>(answer)) == DC_HASDEFID;
    HWND button = focus && IsPushButton(CodeOf(focus)) ? focus : nullptr;
    if (!button && hasDefault) button = GetDlgItem(dialog.handle, LOWORD(static_cast<DWORD>(answer)));
    if (button && !IsWindowEnabled(button)) return;
    const int id = button ? GetDlgCtrlID(button) : IDOK;
    // A button on a panel belongs to the panel, as when it is clicked.
    const Window* const pressed = FindWindowRecord(button);
    Send(pressed ? *pressed->parent : dialog, WM_COMMAND, MAKEWPARAM(id, BN_CLICKED), reinterpret_cast<LPARAM>(button));
}

/// Ctrl with Tab or a page key turns the pages of a dialog that has some.
bool TurnPage(Window& dialog, int key, bool isShift) {
    if (!dialog.dialog || !dialog.dialog->turnPage || (key != VK_TAB && key != VK_PRIOR && key != VK_NEXT))
        return false;
    const std::shared_ptr<DialogRecord> record = dialog.dialog;
    record->turnPage(key == VK_TAB ? isShift : key == VK_PRIOR);
    return true;
}

bool HandleKey(Window& dialog, const MSG& message, LRESULT code) {
    const bool isShift = GetKeyState(VK_SHIFT) < 0, isControl = GetKeyState(VK_CONTROL) < 0;
    if (isControl && TurnPage(dialog, static_cast<int>(message.wParam), isShift)) return true;
    switch (message.wParam) {
        case VK_TAB:
            if (code & DLGC_WANTTAB || isControl) return false;
            Send(dialog, WM_NEXTDLGCTL, isShift, LPARAM{0});
            if (!dialog.dialog && !dialog.isDestroyed)
                if (const HWND next = GetNextDlgTabItem(dialog.handle, message.hwnd, isShift)) MoveFocusInDialog(next);
            return true;
        case VK_LEFT:
        case VK_UP:
        case VK_RIGHT:
        case VK_DOWN:
            if (code & DLGC_WANTARROWS) return false;
            MoveByArrow(dialog, message.hwnd, message.wParam == VK_LEFT || message.wParam == VK_UP);
            return true;
        case VK_RETURN:
            PressDefault(dialog, message.hwnd == dialog.handle ? nullptr : message.hwnd);
            return true;
        case VK_ESCAPE:
            if (const HWND cancel = GetDlgItem(dialog.handle, IDCANCEL); !cancel || IsWindowEnabled(cancel))
                Send(dialog, WM_COMMAND, IDCANCEL);
            return true;
        case 'C':
            if (!isControl || code & DLGC_WANTCHARS || !dialog.dialog) return false;
            Send(dialog, WM_COPY);  // of a message box
            return true;
        default:
            return false;
    }
}

char32_t MnemonicOf(const Window& control) {
    const std::string& text = control.text;
    for (std::size_t i = 0; i + 1 < text.size(); ++i) {
        if (text[i] != '&') continue;
        if (text[i + 1] != '&') return LowerCaseCharacter(DecodeCharacter(text.c_str() + i + 1));
        ++i;
    }
    return 0;
}

bool HandleMnemonic(Window& dialog, HWND focus, char32_t character) {
    if (!character) return false;
    const char32_t wanted = LowerCaseCharacter(character);
    const std::vector<Window*> controls = ControlsOf(dialog);
    const Window* const current = FindWindowRecord(focus);
    Window* const found = FindFrom(controls, PositionOfControl(controls, current), false, [&](const Window& control) {
        if (MnemonicOf(control) != wanted) return false;
        const LRESULT code = CodeOf(control.handle);
        const bool hasPrefix = !(code & DLGC_STATIC) || !(control.style & SS_NOPREFIX);
        return hasPrefix && code & (DLGC_STATIC | DLGC_BUTTON | DLGC_DEFPUSHBUTTON | DLGC_UNDEFPUSHBUTTON);
    });
    if (!found) return false;
    if (CodeOf(found->handle) & DLGC_STATIC) {
        if (const HWND next = GetNextDlgTabItem(dialog.handle, found->handle, FALSE)) MoveFocusInDialog(next);
        return true;
    }
    MoveFocusInDialog(found->handle);
    ClickButton(found->handle);
    return true;
}

/// Letters alone answer boxes. Where a text can be typed, who types beside its field means that text and no button.
bool HasControlForText(const Window& dialog) {
    return std::ranges::any_of(ControlsOf(dialog),
                               [](const Window* control) { return (CodeOf(control->handle) & DLGC_WANTCHARS) != 0; });
}

/// Once the control with the keyboard has turned grey, keys come to the dialog itself as if Alt were held.
bool IsKeyWithoutFocus(const MSG& message) {
    return message.message == WM_SYSKEYDOWN && !GetFocus() && !(message.lParam & KeyWithAlt);
}

bool HandleMessage(Window& dialog, const MSG& message) {
    const bool isKey = message.message == WM_KEYDOWN || IsKeyWithoutFocus(message);
    const bool isCharacter = message.message == WM_CHAR, isWithAlt = message.message == WM_SYSCHAR;
    if (!isKey && !isCharacter && !isWithAlt) return false;
    if (isWithAlt) return HandleMnemonic(dialog, message.hwnd, static_cast<char32_t>(message.wParam));
    // Asked once for each message: some controls act on the question.
    const LRESULT code = SendMessage(message.hwnd, WM_GETDLGCODE, message.wParam, &message);
    if (code & DLGC_WANTMESSAGE) return false;
    if (isKey) return HandleKey(dialog, message, code);
    if (code & DLGC_WANTCHARS || message.wParam <= VK_SPACE || HasControlForText(dialog)) return false;
    return HandleMnemonic(dialog, message.hwnd, static_cast<char32_t>(message.wParam)) ||
           HandleMnemonic(dialog, message.hwnd, PlainCharacterOfKey(message));
}

}  // namespace

std::vector<Window*> GroupOf(const Window& control) {
    const std::vector<Window*>& siblings = control.parent->children;
    auto first = std::ranges::find(siblings, &control);
    while (first != siblings.begin() && !((*first)->style & WS_GROUP)) --first;
    const auto last =
        std::find_if(first + 1, siblings.end(), [](const Window* sibling) { return (sibling->style & WS_GROUP) != 0; });
    return {first, last};
}

void MoveFocusInDialog(HWND control) {
    if (CodeOf(control) & DLGC_HASSETSEL) SendMessage(control, EM_SETSEL, 0, INT32_MAX);
    SetFocus(control);
}

void ShowDefaultButton(Window& dialog) {
    DialogRecord& record = *dialog.dialog;
    const HWND focus = GetFocus(), before = std::exchange(record.lastFocus, focus);
    if (!IsOwnButton(dialog, before)) record.ownChoice = DefaultLookingButton(dialog);
    const HWND usual = record.defaultId ? GetDlgItem(dialog.handle, record.defaultId) : record.ownChoice;
    const HWND wanted = IsOwnButton(dialog, focus) ? focus : usual;
    for (const Window* control : ControlsOf(dialog)) {
        const LRESULT code = CodeOf(control->handle);
        if (control->handle != wanted && code & DLGC_DEFPUSHBUTTON)
            SendMessage(control->handle, BM_SETSTYLE, BS_PUSHBUTTON, TRUE);
        if (control->handle == wanted && code & DLGC_UNDEFPUSHBUTTON)
            SendMessage(control->handle, BM_SETSTYLE, BS_DEFPUSHBUTTON, TRUE);
    }
}

void FollowFocusInDialog(Window& dialog) {
    if (!dialog.dialog) return;
    const HWND focus = GetFocus(), before = dialog.dialog->lastFocus;
    if (focus == before && before) return;
    if (IsOwnButton(dialog, focus) || IsOwnButton(dialog, before))
        ShowDefaultButton(dialog);
    else
        dialog.dialog->lastFocus = focus;
}

BOOL IsDialogMessage(HWND window, MSG* message) {
    return WithWindow(window, [&](Window& dialog) -> BOOL {
        if (message->hwnd != window && !IsChild(window, message->hwnd)) return FALSE;
        const bool isDone = HandleMessage(dialog, *message);
        if (!dialog.isDestroyed) FollowFocusInDialog(dialog);
        return isDone;
    });
}

HWND GetNextDlgTabItem(HWND window, HWND control, BOOL previous) {
    return WithWindow(window, [&](Window& dialog) -> HWND {
        const std::vector<Window*> controls = ControlsOf(dialog);
        const Window* const next =
            FindFrom(controls, PositionOfControl(controls, FindWindowRecord(control)), previous != FALSE,
                     [](const Window& candidate) { return (candidate.style & WS_TABSTOP) != 0; });
        return next ? next->handle : nullptr;
    });
}

HWND GetNextDlgGroupItem(HWND window, HWND control, BOOL previous) {
    return WithWindow(window, [&](Window& dialog) -> HWND {
        const Window* const current = FindWindowRecord(control);
        if (!current || current == &dialog) return GetNextDlgTabItem(window, nullptr, previous);
        const std::vector<Window*> group = GroupOf(*current);
        const Window* const next =
            FindFrom(group, PositionOfControl(group, current), previous != FALSE, [](const Window& sibling) {
                return sibling.IsVisible() && sibling.IsEnabled() && !(CodeOf(sibling.handle) & DLGC_STATIC);
            });
        return next ? next->handle : nullptr;
    });
}
