#include "platform/window/dialog.h"

#include <algorithm>
#include <charconv>
#include <utility>

#include "platform/base/resource.h"
#include "platform/base/text.h"
#include "platform/controls/button.h"
#include "platform/window/dialog_record.h"
#include "platform/window/frame.h"
#include "platform/window/input.h"
#include "platform/window/menu.h"
#include "platform/window/place.h"

namespace {

// ---- Making

int MulDivRounded(int value, int numerator, int denominator) {
    const int product = value * numerator;
    return (product + (product < 0 ? -denominator : denominator) / 2) / denominator;
}

RECT ToPixels(const RECT& place, SIZE units) {
    return {MulDivRounded(place.left, units.cx, 4), MulDivRounded(place.top, units.cy, 8),
            MulDivRounded(place.right, units.cx, 4), MulDivRounded(place.bottom, units.cy, 8)};
}

SIZE UnitsOf(HFONT font) {
    constexpr char Letters[] = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz";
    constexpr int Count = sizeof Letters - 1;
    const HDC dc = GetDC(nullptr);
    const HGDIOBJ old = SelectObject(dc, font);
    SIZE size{};
    TEXTMETRIC metrics{};
    GetTextExtentPoint32(dc, Letters, Count, &size);
    GetTextMetrics(dc, &metrics);
    SelectObject(dc, old);
    ReleaseDC(nullptr, dc);
    return {(size.cx / (Count / 2) + 1) / 2, metrics.tmHeight};
}

std::shared_ptr<DialogRecord> NewRecord(const DialogDescription& description) {
    constexpr int DotsPerInch = 96, PointsPerInch = 72;
    auto record = std::make_shared<DialogRecord>();
    if (description.pointSize > 0) {
        const int height = -MulDivRounded(description.pointSize, DotsPerInch, PointsPerInch);
        record->font = CreateFont(height, 0, 0, 0, description.weight, description.isItalic, FALSE, FALSE,
                                  DEFAULT_CHARSET, OUT_DEFAULT_PRECIS, CLIP_DEFAULT_PRECIS, DEFAULT_QUALITY,
                                  DEFAULT_PITCH, description.face.c_str());
        record->ownsFont = true;
    } else {
        record->font = static_cast<HFONT>(GetStockObject(DEFAULT_GUI_FONT));
    }
    record->units = UnitsOf(record->font);
    return record;
}

/// Where the dialog's frame comes to lie, for a client area of the given size.
RECT FrameFor(const DialogDescription& description, RECT place, DWORD exStyle, HWND parent, bool hasMenu) {
    const DWORD style = description.style;
    RECT frame{0, 0, place.right, place.bottom};
    AdjustWindowRectEx(&frame, style, hasMenu, exStyle);
    const SIZE size{frame.right - frame.left, frame.bottom - frame.top};
    POINT corner{place.left, place.top};
    const bool isChild = (style & (WS_CHILD | WS_POPUP)) == WS_CHILD;
    if (isChild) return {corner.x, corner.y, corner.x + size.cx, corner.y + size.cy};

    if (!(style & DS_ABSALIGN) && parent) ClientToScreen(parent, &corner);
    MONITORINFO monitor{.cbSize = sizeof monitor};
    GetMonitorInfo(parent ? MonitorFromWindow(parent, MONITOR_DEFAULTTONEAREST)
                          : MonitorFromPoint(corner, MONITOR_DEFAULTTONEAREST),
                   &monitor);
    const RECT& area = monitor.rcWork;
    if (style & DS_CENTER) corner = {(area.left + area.right - size.cx) / 2, (area.top + area.bottom - size.cy) / 2};
    corner.x = std::max(std::min(corner.x, area.right - size.cx), area.left);
    corner.y = std::max(std::min(corner.y, area.bottom - size.cy), area.top);
    return {corner.x, corner.y, corner.x + size.cx, corner.y + size.cy};
}

/// Fields of dialogs have the same edge, whichever their template asks for.
DWORD EdgeOfField(const DialogItem& item) {
    return item.style & WS_BORDER && EqualNoCase(item.className, "Edit") ? WS_EX_CLIENTEDGE : 0;
}

bool MakeControls(const DialogDescription& description, Window& dialog, HINSTANCE module) {
    const DialogRecord& record = *dialog.dialog;
    for (const DialogItem& item : description.items) {
        const RECT place = description.isInPixels ? item.place : ToPixels(item.place, record.units);
        const LPCSTR text = item.picture ? MAKEINTRESOURCE(item.picture) : item.text.c_str();
        const DWORD edge = EdgeOfField(item);
        const HWND control =
            CreateWindowEx(item.exStyle | edge | WS_EX_NOPARENTNOTIFY, item.className.c_str(), text,
                           (edge ? item.style & ~WS_BORDER : item.style) | WS_CHILD, place.left, place.top, place.right,
                           place.bottom, dialog.handle, ChildId(item.id), module, nullptr);
        if (!control || dialog.isDestroyed) return false;
        SendMessage(control, WM_SETFONT, reinterpret_cast<WPARAM>(record.font), FALSE);
        const bool isPushButton = (SendMessage(control, WM_GETDLGCODE, 0, 0) & DLGC_DEFPUSHBUTTON) != 0;
        if (isPushButton && !record.defaultId) dialog.dialog->defaultId = item.id;
    }
    return true;
}

HMENU MenuFor(const DialogDescription& description, HINSTANCE module) {
    if (description.menu.empty()) return nullptr;
    if (description.menu[0] != '#') return LoadMenu(module, description.menu.c_str());
    return LoadMenu(module, MAKEINTRESOURCE(static_cast<UINT>(std::atoi(description.menu.c_str() + 1))));
}

// ---- The procedure

bool AnswersWithItsResult(UINT message) {
    return (message >= WM_CTLCOLORMSGBOX && message <= WM_CTLCOLORSTATIC) || message == WM_INITDIALOG ||
           message == WM_COMPAREITEM;
}

/// No dialog is higher than the screen. One that names its least size gets smaller; what then has no room is scrolled.
void FitToScreen(Window& dialog, WINDOWPOS& position) {
    const bool staysAsHigh = dialog.leastHeight && position.cy == SizeOf(dialog.frame).cy;
    if (position.flags & SWP_NOSIZE || staysAsHigh || !IsTopLevel(dialog)) return;
    MONITORINFO monitor{.cbSize = sizeof monitor};
    GetMonitorInfo(MonitorFromWindow(dialog.owner ? dialog.owner->handle : dialog.handle, MONITOR_DEFAULTTONEAREST),
                   &monitor);
    SIZE room = SizeOf(monitor.rcWork);
    room.cy -= GetSystemMetrics(SM_CYCAPTION);  // the title bars of some desktops are twice as high as ours
    const POINT named = AskForLimits(dialog).ptMinTrackSize;
    const bool getsSmaller = named.y > GetSystemMetrics(SM_CYMINTRACK);
    const int leastWidth = getsSmaller ? named.x : position.cx, leastHeight = getsSmaller ? named.y : position.cy;
    RECT around{};
    AdjustWindowRectEx(&around, dialog.style, dialog.menu != nullptr, dialog.exStyle);
    dialog.leastHeight = leastHeight > room.cy ? leastHeight - (around.bottom - around.top) : 0;
    if (position.cy > room.cy) {
        position.cy = room.cy;
        position.cx += GetSystemMetrics(SM_CXVSCROLL);  // for the bar, of the dialog or of a page in it
    }
    position.cx = std::max(leastWidth, std::min<int>(position.cx, room.cx));
}

/// A dialog that isn't shown yet leaves the choice to its WM_INITDIALOG.
void RestoreFocus(Window& dialog) {
    if (!IsShown(dialog)) return;
    DialogRecord& record = *dialog.dialog;
    const HWND last = std::exchange(record.focus, nullptr);
    if (IsWindow(last) && IsChild(dialog.handle, last))
        SetFocus(last);  // with the selection that it had
    else if (const HWND first = GetNextDlgTabItem(dialog.handle, nullptr, FALSE))
        MoveFocusInDialog(first);
    else
        SetFocus(dialog.handle);
}

void NoteFocus(Window& dialog) {
    const HWND focus = GetFocus();
    if (focus && IsChild(dialog.handle, focus)) dialog.dialog->focus = focus;
}

/// The close button and Esc count as Cancel, unless that is greyed.
void CancelDialog(Window& dialog) {
    const HWND cancel = GetDlgItem(dialog.handle, IDCANCEL);
    if (!cancel || IsWindowEnabled(cancel)) PostMessage(dialog.handle, WM_COMMAND, IDCANCEL, 0);
}

void GoToNextControl(Window& dialog, WPARAM wParam, LPARAM lParam) {
    const HWND target = LOWORD(static_cast<DWORD_PTR>(lParam))
                            ? reinterpret_cast<HWND>(wParam)
                            : GetNextDlgTabItem(dialog.handle, GetFocus(), wParam != 0);
    if (target) MoveFocusInDialog(target);
    FollowFocusInDialog(dialog);
}

LRESULT HandleByDefault(Window& dialog, UINT message, WPARAM wParam, LPARAM lParam) {
    DialogRecord& record = *dialog.dialog;
    switch (message) {
        case WM_ERASEBKGND: {
            const LRESULT brush = Send(dialog, WM_CTLCOLORDLG, wParam, reinterpret_cast<LPARAM>(dialog.handle));
            RECT client;
            GetClientRect(dialog.handle, &client);
            FillRect(reinterpret_cast<HDC>(wParam), &client,
                     brush ? reinterpret_cast<HBRUSH>(brush) : GetSysColorBrush(COLOR_BTNFACE));
            return TRUE;
        }
        case WM_WINDOWPOSCHANGING:
            DefWindowProc(dialog.handle, message, wParam, lParam);
            FitToScreen(dialog, *reinterpret_cast<WINDOWPOS*>(lParam));
            return 0;
        case WM_ACTIVATE:
            if (LOWORD(wParam) == WA_INACTIVE)
                NoteFocus(dialog);
            else
                RestoreFocus(dialog);
            return 0;
        case WM_SETFOCUS:
            RestoreFocus(dialog);
            return 0;
        case WM_CLOSE:
            CancelDialog(dialog);
            return 0;
        case WM_GETFONT:
            return reinterpret_cast<LRESULT>(record.font);
        case WM_NEXTDLGCTL:
            GoToNextControl(dialog, wParam, lParam);
            return 0;
        case DM_GETDEFID:
            return record.defaultId ? MAKELONG(record.defaultId, DC_HASDEFID) : 0;
        case DM_SETDEFID:
            record.defaultId = static_cast<int>(wParam);
            record.lastFocus = nullptr;  // what looks like the default button by now is the program's choice
            ShowDefaultButton(dialog);
            return TRUE;
        default:
            return DefWindowProc(dialog.handle, message, wParam, lParam);
    }
}

/// The window that waits for a modal dialog. The desktop doesn't.
HWND OwnerFor(HWND parent) { return parent && parent != GetDesktopWindow() ? GetAncestor(parent, GA_ROOT) : nullptr; }

/// Before the dialog goes, or the desktop would call up another program.
void ReturnOwner(DialogRecord& record) {
    if (const HWND owner = std::exchange(record.disabledOwner, nullptr)) EnableWindow(owner, TRUE);
}

INT_PTR WithTemplate(const void* bytes, auto use) {
    DialogDescription description;
    if (ReadDialogTemplate(bytes, &description)) return use(description);
    SetLastError(ERROR_RESOURCE_NAME_NOT_FOUND);
    return -1;
}

}  // namespace

const DLGTEMPLATE* FindTemplate(HINSTANCE module, LPCSTR name) {
    const HRSRC resource = FindResource(module, name, RT_DIALOG);
    return resource ? static_cast<const DLGTEMPLATE*>(LockResource(LoadResource(module, resource))) : nullptr;
}

SIZE SizeOf(const DialogDescription& description) {
    const RECT place =
        description.isInPixels ? description.place : ToPixels(description.place, NewRecord(description)->units);
    return {place.right, place.bottom};
}

Window* MakeDialog(const DialogDescription& description, HINSTANCE module, HWND parent, DLGPROC procedure,
                   LPARAM parameter) {
    const std::shared_ptr<DialogRecord> record = NewRecord(description);
    const RECT place = description.isInPixels ? description.place : ToPixels(description.place, record->units);
    const DWORD exStyle = description.exStyle | (description.style & DS_MODALFRAME ? WS_EX_DLGMODALFRAME : 0) |
                          (description.style & DS_CONTROL ? WS_EX_CONTROLPARENT : 0);
    const bool isChild = (description.style & (WS_CHILD | WS_POPUP)) == WS_CHILD;
    const HMENU menu = isChild ? nullptr : MenuFor(description, module);
    const RECT frame = FrameFor(description, place, exStyle, parent, menu != nullptr);
    const HWND window = CreateWindowEx(exStyle, description.className.c_str(), description.title.c_str(),
                                       description.style & ~WS_VISIBLE, frame.left, frame.top, frame.right - frame.left,
                                       frame.bottom - frame.top, parent, menu, module, nullptr);
    Window* const dialog = FindWindowRecord(window);
    if (!dialog) return nullptr;
    dialog->dialog = record;
    if (isChild) dialog->leastHeight = static_cast<int>(place.bottom);  // whatever room it gets
    SetWindowLong(window, DWL_DLGPROC, reinterpret_cast<LONG_PTR>(procedure));
    if (!MakeControls(description, *dialog, module)) {
        const DWORD error = GetLastError();
        DestroyWindow(window);
        SetLastError(error);
        return nullptr;
    }
    const HWND first = GetNextDlgTabItem(window, nullptr, FALSE);
    if (Send(*dialog, WM_INITDIALOG, reinterpret_cast<WPARAM>(first), parameter) && first && !dialog->isDestroyed) {
        const bool takesFocus =
            isChild ? !(description.style & DS_CONTROL) && IsShown(*dialog->parent) : ActiveWindow() == dialog;
        if (takesFocus) MoveFocusInDialog(first);
    }
    if (dialog->isDestroyed) return dialog;
    const SIZE size = SizeOf(dialog->frame);
    SetWindowPos(window, nullptr, 0, 0, size.cx, size.cy, SWP_NOMOVE | SWP_NOZORDER | SWP_NOACTIVATE);  // or less
    FollowFocusInDialog(*dialog);
    return dialog;
}

INT_PTR RunDialog(const DialogDescription& description, HINSTANCE module, HWND parent, DLGPROC procedure,
                  LPARAM parameter) {
    const RecordsStay stay;
    CancelModes();
    const DWORD lastError = GetLastError();
    const HWND owner = OwnerFor(parent);
    const bool wasDisabled = owner && EnableWindow(owner, FALSE);
    Window* const dialog = MakeDialog(description, module, owner, procedure, parameter);
    if (!dialog) {
        const DWORD error = GetLastError();
        if (owner && !wasDisabled) EnableWindow(owner, TRUE);
        SetLastError(error);
        return -1;
    }
    const std::shared_ptr<DialogRecord> record = dialog->dialog;
    if (!wasDisabled) record->disabledOwner = owner;
    if (!record->hasEnded && !dialog->isDestroyed) ShowWindow(dialog->handle, SW_SHOWNORMAL);
    MSG message;
    while (!record->hasEnded && !dialog->isDestroyed &&
           GetModalMessage(&message, owner, MSGF_DIALOGBOX, dialog->handle)) {
        if (IsDialogMessage(dialog->handle, &message)) continue;
        TranslateMessage(&message);
        DispatchMessage(&message);
        if (!dialog->isDestroyed) FollowFocusInDialog(*dialog);
    }
    ReturnOwner(*record);
    if (!dialog->isDestroyed) DestroyWindow(dialog->handle);
    SetLastError(lastError);  // -1 is a fair answer; only a dialog that couldn't be made leaves an error
    return record->result;
}

void PlaceOverOwner(HWND dialog) {
    const HWND owner = GetWindow(dialog, GW_OWNER);
    MONITORINFO monitor{.cbSize = sizeof monitor};
    GetMonitorInfo(MonitorFromWindow(owner ? owner : dialog, MONITOR_DEFAULTTONEAREST), &monitor);
    const RECT& area = monitor.rcWork;
    RECT over = area, own;
    if (owner && IsWindowVisible(owner) && !IsIconic(owner)) GetWindowRect(owner, &over);
    GetWindowRect(dialog, &own);
    const LONG width = own.right - own.left, height = own.bottom - own.top;
    const LONG x = (over.left + over.right - width) / 2, y = over.top + (over.bottom - over.top - height) / 3;
    SetWindowPos(dialog, nullptr, std::max(std::min(x, area.right - width), area.left),
                 std::max(std::min(y, area.bottom - height), area.top), 0, 0, SWP_NOSIZE | SWP_NOZORDER);
}

WNDCLASS DialogClass() {
    return {.style = CS_GLOBALCLASS | CS_DBLCLKS,
            .lpfnWndProc = DefDlgProc,
            .cbWndExtra = DWL_USER + static_cast<int>(sizeof(void*)),
            .hCursor = LoadCursor(nullptr, MAKEINTRESOURCE(IDC_ARROW)),
            .lpszClassName = "#32770"};
}

LRESULT DefDlgProc(HWND window, UINT message, WPARAM wParam, LPARAM lParam) {
    return WithWindow(window, [&](Window& dialog) -> LRESULT {
        if (!dialog.dialog) return DefWindowProc(window, message, wParam, lParam);
        const std::shared_ptr<DialogRecord> record = dialog.dialog;
        if (const auto procedure = reinterpret_cast<DLGPROC>(GetWindowLong(window, DWL_DLGPROC))) {
            SetWindowLong(window, DWL_MSGRESULT, 0);
            const INT_PTR answer = procedure(window, message, wParam, lParam);
            const LRESULT result = AnswersWithItsResult(message) ? answer : GetWindowLong(window, DWL_MSGRESULT);
            // Whoever runs a modeless dialog reads there how it has ended.
            if (record->hasEnded) SetWindowLong(window, DWL_MSGRESULT, record->result);
            if (answer) return result;
        }
        return dialog.isDestroyed ? 0 : HandleByDefault(dialog, message, wParam, lParam);
    });
}

BOOL EndDialog(HWND window, INT_PTR result) {
    return WithWindow(window, [&](Window& dialog) -> BOOL {
        if (!dialog.dialog) return FALSE;
        const std::shared_ptr<DialogRecord> record = dialog.dialog;
        record->hasEnded = true;
        record->result = result;
        SetWindowLong(window, DWL_MSGRESULT, result);
        ReturnOwner(*record);
        ShowWindow(window, SW_HIDE);
        PostMessage(window, WM_NULL, 0, 0);
        return TRUE;
    });
}

// ---- The ways to a dialog

HWND CreateDialogParam(HINSTANCE module, LPCSTR name, HWND parent, DLGPROC procedure, LPARAM parameter) {
    return CreateDialogIndirectParam(module, FindTemplate(module, name), parent, procedure, parameter);
}

HWND CreateDialogIndirectParam(HINSTANCE module, const DLGTEMPLATE* dialog, HWND parent, DLGPROC procedure,
                               LPARAM parameter) {
    return OnWindowThread([&] {
        HWND window = nullptr;
        WithTemplate(dialog, [&](const DialogDescription& description) -> INT_PTR {
            const Window* const made = MakeDialog(description, module, parent, procedure, parameter);
            if (!made || made->isDestroyed) return -1;
            window = made->handle;
            if (description.style & WS_VISIBLE) ShowWindow(window, SW_SHOWNORMAL);
            return 0;
        });
        return window;
    });
}

INT_PTR DialogBoxParam(HINSTANCE module, LPCSTR name, HWND parent, DLGPROC procedure, LPARAM parameter) {
    return DialogBoxIndirectParam(module, FindTemplate(module, name), parent, procedure, parameter);
}

INT_PTR DialogBoxIndirectParam(HINSTANCE module, const DLGTEMPLATE* dialog, HWND parent, DLGPROC procedure,
                               LPARAM parameter) {
    return OnWindowThread([&] {
        return WithTemplate(dialog, [&](const DialogDescription& description) {
            return RunDialog(description, module, parent, procedure, parameter);
        });
    });
}

// ---- Controls by their ids

HWND GetDlgItem(HWND window, int id) {
    return WithWindow(window, [&](Window& dialog) -> HWND {
        const auto control =
            std::ranges::find_if(dialog.children, [&](const Window* child) { return child->id == id; });
        return control == dialog.children.end() ? nullptr : (*control)->handle;
    });
}

int GetDlgCtrlID(HWND window) { return static_cast<int>(GetWindowLong(window, GWL_ID)); }

LRESULT SendDlgItemMessage(HWND dialog, int id, UINT message, WPARAM wParam, LPARAM lParam) {
    const HWND control = GetDlgItem(dialog, id);
    return control ? SendMessage(control, message, wParam, lParam) : 0;
}

UINT GetDlgItemText(HWND dialog, int id, LPSTR out, int size) {
    if (size > 0) *out = 0;
    return static_cast<UINT>(GetWindowText(GetDlgItem(dialog, id), out, size));
}

BOOL SetDlgItemText(HWND dialog, int id, LPCSTR text) { return SetWindowText(GetDlgItem(dialog, id), text); }

UINT GetDlgItemInt(HWND dialog, int id, BOOL* translated, BOOL isSigned) {
    char text[64];
    GetDlgItemText(dialog, id, text, sizeof text);
    const std::string_view all(text);
    const std::size_t first = std::min(all.find_first_not_of(' '), all.size());
    std::int64_t value = 0;
    const auto [end, error] = std::from_chars(text + first, text + all.size(), value);
    const bool fits = isSigned ? value >= INT32_MIN && value <= INT32_MAX : value >= 0 && value <= UINT32_MAX;
    const bool isNumber =
        error == std::errc() && fits && all.find_first_not_of(' ', end - text) == std::string_view::npos;
    if (translated) *translated = isNumber;
    return isNumber ? static_cast<UINT>(value) : 0;
}

BOOL SetDlgItemInt(HWND dialog, int id, UINT value, BOOL isSigned) {
    const std::string text = isSigned ? std::to_string(static_cast<int>(value)) : std::to_string(value);
    return SetDlgItemText(dialog, id, text.c_str());
}

BOOL CheckDlgButton(HWND dialog, int id, UINT state) {
    SendDlgItemMessage(dialog, id, BM_SETCHECK, state, 0);
    return TRUE;
}

UINT IsDlgButtonChecked(HWND dialog, int id) {
    return static_cast<UINT>(SendDlgItemMessage(dialog, id, BM_GETCHECK, 0, 0));
}

BOOL CheckRadioButton(HWND dialog, int first, int last, int checked) {
    for (int id = first; id <= last; ++id) CheckDlgButton(dialog, id, id == checked ? BST_CHECKED : BST_UNCHECKED);
    return TRUE;
}

BOOL MapDialogRect(HWND window, RECT* rectangle) {
    return WithWindow(window, [&](Window& dialog) -> BOOL {
        if (!dialog.dialog) return FALSE;
        *rectangle = ToPixels(*rectangle, dialog.dialog->units);
        return TRUE;
    });
}
