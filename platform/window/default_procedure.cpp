#include <algorithm>
#include <utility>

#include "platform/base/text.h"
#include "platform/window/frame.h"
#include "platform/window/input.h"
#include "platform/window/menu_loop.h"
#include "platform/window/painting.h"
#include "platform/window/place.h"
#include "platform/window/scrolled_client.h"
#include "platform/window/top_level.h"

// What happens to messages that a window doesn't take itself.

namespace {

WPARAM WordOf(const Window& window) { return reinterpret_cast<WPARAM>(window.handle); }

LRESULT SendToParent(Window& window, UINT message, WPARAM wParam, LPARAM lParam) {
    return IsTopLevel(window) ? 0 : Send(*window.parent, message, wParam, lParam);
}

// ---- Text and looks

void SetText(Window& window, LPCSTR text) {
    window.text = text && !IS_INTRESOURCE(text) ? text : "";
    if (!IsTopLevel(window)) return;
    FollowLookOnDesktop(window);
    if (!IsDecorated(window)) RedrawCaption(window);
}

LRESULT GetText(const Window& window, WPARAM size, LPARAM out) {
    if (!size) return 0;
    lstrcpyn(reinterpret_cast<LPSTR>(out), window.text.c_str(), static_cast<int>(size));
    return lstrlen(reinterpret_cast<LPCSTR>(out));
}

LRESULT SetIcon(Window& window, WPARAM which, LPARAM icon) {
    const HICON previous = std::exchange(window.icons[which ? 1 : 0], reinterpret_cast<HICON>(icon));
    if (IsTopLevel(window)) FollowLookOnDesktop(window);
    return reinterpret_cast<LRESULT>(previous);
}

/// Controls paint with what their parent leaves in the device context.
LRESULT PrepareControlColours(HDC dc, int back, int text) {
    SetTextColor(dc, GetSysColor(text));
    SetBkColor(dc, GetSysColor(back));
    return reinterpret_cast<LRESULT>(GetSysColorBrush(back));
}

LRESULT EraseBackground(const Window& window, HDC dc) {
    const HBRUSH brush = window.type->description.hbrBackground;
    if (!brush) return 0;
    const RECT client{0, 0, window.client.right - window.client.left, window.client.bottom - window.client.top};
    FillRect(dc, &client, brush);
    return 1;
}

void SetRedraw(Window& window, bool on) {
    window.isRedrawOff = !on;
    RefreshContexts();
}

// ---- Place

void KeepToLimits(Window& window, WINDOWPOS& position) {
    const bool hasLimits = window.style & WS_THICKFRAME || !(window.style & (WS_POPUP | WS_CHILD));
    if (position.flags & SWP_NOSIZE || !hasLimits) return;
    const MINMAXINFO limits = AskForLimits(window);
    position.cx = std::max<int>(std::min<int>(position.cx, limits.ptMaxTrackSize.x), limits.ptMinTrackSize.x);
    position.cy = std::max<int>(std::min<int>(position.cy, limits.ptMaxTrackSize.y), limits.ptMinTrackSize.y);
}

void TellNewPlace(Window& window, const WINDOWPOS& position) {
    if (!(position.flags & SWP_NOCLIENTMOVE)) SendMove(window);
    if (!(position.flags & SWP_NOCLIENTSIZE)) SendSize(window);
    if (!(position.flags & SWP_NOSIZE) && window.leastHeight) NoteNewRoom();
}

void CalculateClient(Window& window, RECT& frame) {
    const RECT room = LayOutFrame(window, {frame.right - frame.left, frame.bottom - frame.top}).client;
    frame = ClientForRoom(window, Moved(room, frame.left, frame.top));
}

// ---- Mouse

int CursorForBorder(const Window& window, int hit) {
    if (window.style & WS_MAXIMIZE) return IDC_ARROW;
    switch (hit) {
        case HTLEFT:
        case HTRIGHT:
            return IDC_SIZEWE;
        case HTTOP:
        case HTBOTTOM:
            return IDC_SIZENS;
        case HTTOPLEFT:
        case HTBOTTOMRIGHT:
            return IDC_SIZENWSE;
        case HTTOPRIGHT:
        case HTBOTTOMLEFT:
            return IDC_SIZENESW;
        default:
            return IDC_ARROW;
    }
}

LRESULT ChooseCursor(Window& window, WPARAM wParam, LPARAM lParam) {
    const int hit = GET_X_LPARAM(lParam);
    if (SendToParent(window, WM_SETCURSOR, wParam, lParam)) return TRUE;
    if (hit == HTERROR) {
        // A press on a window behind a dialog brings the dialog forward.
        const UINT message = HIWORD(static_cast<UINT_PTR>(lParam));
        Window* dialog = message == WM_LBUTTONDOWN ? DialogInFrontOf(TopLevelOf(window)) : nullptr;
        if (dialog) SetForegroundWindow(dialog->handle);
    }
    if (hit != HTCLIENT) {
        SetCursor(LoadCursor(nullptr, MAKEINTRESOURCE(static_cast<DWORD>(CursorForBorder(window, hit)))));
        return FALSE;
    }
    const Window* target = FindWindowRecord(reinterpret_cast<HWND>(wParam));
    const HCURSOR cursor = target == &window ? window.type->description.hCursor : nullptr;
    if (cursor) SetCursor(cursor);
    return FALSE;
}

LRESULT AnswerPress(Window& window, WPARAM wParam, LPARAM lParam) {
    const LRESULT answer = SendToParent(window, WM_MOUSEACTIVATE, wParam, lParam);
    return answer ? answer : MA_ACTIVATE;
}

void AskForMenu(Window& window, POINT screen) { Send(window, WM_CONTEXTMENU, WordOf(window), MAKELPARAM(screen)); }

void AskForMenuByMouse(Window& window, LPARAM client) {
    POINT point = PointFromLParam(client);
    ClientToScreen(window.handle, &point);
    AskForMenu(window, point);
}

// ---- Keyboard

/// Alt and F10 open the menu bar when they are released over the same window, without another key in between. With
/// Shift held, Alt changes the keyboard's layout on many desktops.
HWND opensMenuBar = nullptr;

void SendCommandToTop(Window& window, WPARAM command, LPARAM lParam) {
    Send(TopLevelOf(window), WM_SYSCOMMAND, command, lParam);
}

void HandleKeyDown(Window& window, WPARAM key) {
    if (key == VK_F1) PostMessage(window.handle, WM_KEYF1, 0, 0);
}

void HandleSystemKeyDown(Window& window, WPARAM key, LPARAM keyData) {
    const bool isWithShift = GetKeyState(VK_SHIFT) < 0;
    opensMenuBar = (key == VK_MENU || key == VK_F10) && !isWithShift ? window.handle : nullptr;
    if (key == VK_F4 && keyData & KeyWithAlt) SendCommandToTop(window, SC_CLOSE, 0);
    if (key == VK_F10 && isWithShift) AskForMenu(window, {-1, -1});
}

void HandleKeyUp(Window& window, WPARAM key) {
    if (key == VK_APPS) AskForMenu(window, {-1, -1});
    if ((key == VK_MENU || key == VK_F10) && std::exchange(opensMenuBar, nullptr) == window.handle)
        SendCommandToTop(window, SC_KEYMENU, 0);
}

void HandleSystemCharacter(Window& window, WPARAM character) {
    opensMenuBar = nullptr;
    if (character >= ' ') SendCommandToTop(window, SC_KEYMENU, static_cast<LPARAM>(character));
}

// ---- Commands of the frame

void OpenMenuByKey(Window& window, char32_t character) {
    if (character == ' ') {
        const POINT corner = ClientOrigin(window);
        if (window.style & WS_SYSMENU) TrackSystemMenu(window, corner);
    } else if (window.menu) {
        TrackMenuBarByKey(window, character);
    }
}

void RunSystemCommand(Window& window, WPARAM command, LPARAM lParam) {
    constexpr WPARAM DetailBits = 0xF;  // of SC_MOVE and SC_SIZE: what was pressed
    switch (command & ~DetailBits) {
        case SC_CLOSE:
            Send(window, WM_CLOSE);
            break;
        case SC_SIZE:
            if (window.style & WS_MAXIMIZE) break;  // the desktop wouldn't give it another size
            [[fallthrough]];
        case SC_MOVE:
            RunMoveLoop(window, HitOfCommand(command), PointFromLParam(lParam));
            break;
        case SC_MINIMIZE:
            ShowWindow(window.handle, SW_MINIMIZE);
            break;
        case SC_MAXIMIZE:
            ShowWindow(window.handle, SW_MAXIMIZE);
            break;
        case SC_RESTORE:
            ShowWindow(window.handle, SW_RESTORE);
            break;
        case SC_KEYMENU:
            OpenMenuByKey(window, static_cast<char32_t>(lParam));
            break;
        case SC_MOUSEMENU:
            TrackSystemMenu(window, PointFromLParam(lParam));
            break;
        case SC_SCREENSAVE:
            AllowScreenSaver();
            break;
        default:
            break;
    }
}

LRESULT Handle(Window& window, UINT message, WPARAM wParam, LPARAM lParam) {
    const HDC dc = reinterpret_cast<HDC>(wParam);
    switch (message) {
        case WM_NCCREATE:
            SetText(window, reinterpret_cast<CREATESTRUCT*>(lParam)->lpszName);
            return TRUE;
        case WM_SETTEXT:
            SetText(window, reinterpret_cast<LPCSTR>(lParam));
            return TRUE;
        case WM_GETTEXT:
            return GetText(window, wParam, lParam);
        case WM_GETTEXTLENGTH:
            return static_cast<LRESULT>(window.text.size());
        case WM_SETICON:
            return SetIcon(window, wParam, lParam);
        case WM_GETICON:
            return reinterpret_cast<LRESULT>(window.icons[wParam ? 1 : 0]);
        case WM_SETREDRAW:
            SetRedraw(window, wParam != 0);
            return 0;
        case WM_CLOSE:
            DestroyWindow(window.handle);
            return 0;
        case WM_QUERYENDSESSION:
            return TRUE;

        case WM_CTLCOLOREDIT:
        case WM_CTLCOLORLISTBOX:
            return PrepareControlColours(dc, COLOR_WINDOW, COLOR_WINDOWTEXT);
        case WM_CTLCOLORMSGBOX:
        case WM_CTLCOLORBTN:
        case WM_CTLCOLORDLG:
        case WM_CTLCOLORSTATIC:
            return PrepareControlColours(dc, COLOR_BTNFACE, COLOR_BTNTEXT);
        case WM_CTLCOLORSCROLLBAR:
            return PrepareControlColours(dc, COLOR_SCROLLBAR, COLOR_BTNTEXT);

        case WM_ERASEBKGND:
            return EraseBackground(window, dc);
        case WM_PAINT: {
            PAINTSTRUCT paint;
            BeginPaint(window.handle, &paint);
            EndPaint(window.handle, &paint);
            return 0;
        }
        case WM_NCPAINT:
            PaintFrame(window, reinterpret_cast<HRGN>(wParam));
            return 0;
        case WM_NCACTIVATE:
            if (!IsDecorated(window)) RedrawCaption(window);
            return TRUE;

        case WM_WINDOWPOSCHANGING:
            KeepToLimits(window, *reinterpret_cast<WINDOWPOS*>(lParam));
            return 0;
        case WM_WINDOWPOSCHANGED:
            TellNewPlace(window, *reinterpret_cast<const WINDOWPOS*>(lParam));
            return 0;
        case WM_NCCALCSIZE:
            CalculateClient(window, *reinterpret_cast<RECT*>(lParam));
            return 0;

        case WM_ACTIVATE:
            if (LOWORD(wParam) != WA_INACTIVE && !HIWORD(wParam)) SetFocus(window.handle);
            return 0;
        case WM_CANCELMODE:
            CancelMenu(window);
            if (CaptureWindow() == &window) ReleaseCapture();
            return 0;

        case WM_NCHITTEST:
            return HitTestFrame(window, PointFromLParam(lParam));
        case WM_SETCURSOR:
            return ChooseCursor(window, wParam, lParam);
        case WM_MOUSEACTIVATE:
            return AnswerPress(window, wParam, lParam);
        case WM_NCMOUSEMOVE:
            HoverOverFrame(window, static_cast<int>(wParam), PointFromLParam(lParam));
            return 0;
        case WM_NCLBUTTONDOWN:
            PressInFrame(window, static_cast<int>(wParam), PointFromLParam(lParam));
            return 0;
        case WM_NCLBUTTONDBLCLK:
            DoublePressInFrame(window, static_cast<int>(wParam), PointFromLParam(lParam));
            return 0;
        case WM_RBUTTONUP:
            AskForMenuByMouse(window, lParam);
            return 0;
        case WM_NCRBUTTONUP:
            AskForMenu(window, PointFromLParam(lParam));
            return 0;
        case WM_VSCROLL:
            if (!lParam) ScrollClientByBar(window, LOWORD(wParam));  // else by a control
            return 0;
        case WM_MOUSEWHEEL:
            if (ScrollClientByWheel(window, GET_Y_LPARAM(static_cast<LPARAM>(wParam)))) return WheelIsTaken;
            [[fallthrough]];
        case WM_CONTEXTMENU:
            return SendToParent(window, message, wParam, lParam);
        case WM_HELP:
        case WM_ENTERIDLE:  // what goes on in a window shows also while a menu is open over its dialog
            return SendMessage(GetParent(window.handle), message, wParam, lParam);

        case WM_KEYDOWN:
            HandleKeyDown(window, wParam);
            return 0;
        case WM_SYSKEYDOWN:
            HandleSystemKeyDown(window, wParam, lParam);
            return 0;
        case WM_KEYUP:
        case WM_SYSKEYUP:
            HandleKeyUp(window, wParam);
            return 0;
        case WM_SYSCHAR:
            HandleSystemCharacter(window, wParam);
            return 0;
        case WM_SYSCOMMAND:
            RunSystemCommand(window, wParam, lParam);
            return 0;
        default:
            return 0;
    }
}

}  // namespace

void ForgetMenuKey() { opensMenuBar = nullptr; }

LRESULT DefWindowProc(HWND window, UINT message, WPARAM wParam, LPARAM lParam) {
    return WithWindow(window, [&](Window& record) { return Handle(record, message, wParam, lParam); });
}
