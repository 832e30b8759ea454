#pragma once

#include "platform/screen/gdi.h"
#include "platform/window/messages.h"

// Windows: classes, life, order and place, messages and loops, painting, input.

using WNDPROC = LRESULT (*)(HWND window, UINT message, WPARAM wParam, LPARAM lParam);

// ---- Classes

constexpr UINT CS_VREDRAW = 0x0001;
constexpr UINT CS_HREDRAW = 0x0002;
constexpr UINT CS_DBLCLKS = 0x0008;
constexpr UINT CS_NOCLOSE = 0x0200;
constexpr UINT CS_SAVEBITS = 0x0800;
constexpr UINT CS_GLOBALCLASS = 0x4000;

struct WNDCLASS {
    UINT style;
    WNDPROC lpfnWndProc;
    int cbClsExtra;
    int cbWndExtra;
    HINSTANCE hInstance;
    HICON hIcon;
    HCURSOR hCursor;
    HBRUSH hbrBackground;  ///< or a system colour index + 1
    LPCSTR lpszMenuName;
    LPCSTR lpszClassName;
};
ATOM RegisterClass(const WNDCLASS* description);
BOOL UnregisterClass(LPCSTR name, HINSTANCE module);  ///< only for the module that registered it
BOOL GetClassInfo(HINSTANCE module, LPCSTR name, WNDCLASS* description);
int GetClassName(HWND window, LPSTR out, int size);
constexpr int GCL_HBRBACKGROUND = -10;
constexpr int GCL_HCURSOR = -12;
constexpr int GCL_HICON = -14;
constexpr int GCL_STYLE = -26;
constexpr int GCL_WNDPROC = -24;
LONG_PTR SetClassLong(HWND window, int index, LONG_PTR value);

// ---- Creation and destruction

constexpr DWORD WS_OVERLAPPED = 0x00000000;
constexpr DWORD WS_POPUP = 0x80000000;
constexpr DWORD WS_CHILD = 0x40000000;
constexpr DWORD WS_MINIMIZE = 0x20000000;
constexpr DWORD WS_VISIBLE = 0x10000000;
constexpr DWORD WS_DISABLED = 0x08000000;
constexpr DWORD WS_CLIPSIBLINGS = 0x04000000;
constexpr DWORD WS_CLIPCHILDREN = 0x02000000;
constexpr DWORD WS_MAXIMIZE = 0x01000000;
constexpr DWORD WS_CAPTION = 0x00C00000;
constexpr DWORD WS_BORDER = 0x00800000;
constexpr DWORD WS_DLGFRAME = 0x00400000;
constexpr DWORD WS_VSCROLL = 0x00200000;
constexpr DWORD WS_HSCROLL = 0x00100000;
constexpr DWORD WS_SYSMENU = 0x00080000;
constexpr DWORD WS_THICKFRAME = 0x00040000;
constexpr DWORD WS_GROUP = 0x00020000;
constexpr DWORD WS_TABSTOP = 0x00010000;
constexpr DWORD WS_MINIMIZEBOX = 0x00020000;
constexpr DWORD WS_MAXIMIZEBOX = 0x00010000;
constexpr DWORD WS_OVERLAPPEDWINDOW =
    WS_OVERLAPPED | WS_CAPTION | WS_SYSMENU | WS_THICKFRAME | WS_MINIMIZEBOX | WS_MAXIMIZEBOX;
constexpr DWORD WS_POPUPWINDOW = WS_POPUP | WS_BORDER | WS_SYSMENU;
constexpr DWORD WS_EX_DLGMODALFRAME = 0x00000001;
constexpr DWORD WS_EX_NOPARENTNOTIFY = 0x00000004;
constexpr DWORD WS_EX_TOPMOST = 0x00000008;
constexpr DWORD WS_EX_ACCEPTFILES = 0x00000010;
constexpr DWORD WS_EX_TRANSPARENT = 0x00000020;
constexpr DWORD WS_EX_TOOLWINDOW = 0x00000080;
constexpr DWORD WS_EX_WINDOWEDGE = 0x00000100;
constexpr DWORD WS_EX_CLIENTEDGE = 0x00000200;
constexpr DWORD WS_EX_CONTEXTHELP = 0x00000400;
constexpr DWORD WS_EX_CONTROLPARENT = 0x00010000;
constexpr DWORD WS_EX_STATICEDGE = 0x00020000;
constexpr DWORD WS_EX_APPWINDOW = 0x00040000;

constexpr int CW_USEDEFAULT = static_cast<int>(0x80000000);

struct CREATESTRUCT {
    void* lpCreateParams;
    HINSTANCE hInstance;
    HMENU hMenu;  ///< the id of a child
    HWND hwndParent;
    int cy, cx, y, x;
    LONG style;
    LPCSTR lpszName;
    LPCSTR lpszClass;
    DWORD dwExStyle;
};
HWND CreateWindowEx(DWORD exStyle, LPCSTR className, LPCSTR text, DWORD style, int x, int y, int width, int height,
                    HWND parent, HMENU menuOrId, HINSTANCE module, void* parameter);
inline HWND CreateWindow(LPCSTR className, LPCSTR text, DWORD style, int x, int y, int width, int height, HWND parent,
                         HMENU menuOrId, HINSTANCE module, void* parameter) {
    return CreateWindowEx(0, className, text, style, x, y, width, height, parent, menuOrId, module, parameter);
}
/// A child's id in the place where CreateWindowEx takes it.
inline HMENU ChildId(int id) { return reinterpret_cast<HMENU>(static_cast<INT_PTR>(id)); }
BOOL DestroyWindow(HWND window);
BOOL IsWindow(HWND window);

// Window words are pointer-sized slots, keyed by their byte offset. One that the class doesn't have reads as 0.
constexpr int GWL_WNDPROC = -4;
constexpr int GWL_HINSTANCE = -6;
constexpr int GWL_HWNDPARENT = -8;
constexpr int GWL_ID = -12;
constexpr int GWL_STYLE = -16;
constexpr int GWL_EXSTYLE = -20;
constexpr int GWL_USERDATA = -21;
constexpr int DWL_MSGRESULT = 0;
constexpr int DWL_DLGPROC = 8;
constexpr int DWL_USER = 16;
/// WM_STYLECHANGED carries it for styles written with SetWindowLong.
struct STYLESTRUCT {
    DWORD styleOld;
    DWORD styleNew;
};
LONG_PTR GetWindowLong(HWND window, int index);
LONG_PTR SetWindowLong(HWND window, int index, LONG_PTR value);
HANDLE GetProp(HWND window, LPCSTR name);
BOOL SetProp(HWND window, LPCSTR name, HANDLE value);
HANDLE RemoveProp(HWND window, LPCSTR name);

int GetWindowText(HWND window, LPSTR out, int size);
int GetWindowTextLength(HWND window);
BOOL SetWindowText(HWND window, LPCSTR text);

// ---- Order and place

inline const HWND HWND_TOP = nullptr;
inline const HWND HWND_BOTTOM = reinterpret_cast<HWND>(INT_PTR{1});
inline const HWND HWND_TOPMOST = reinterpret_cast<HWND>(INT_PTR{-1});
inline const HWND HWND_NOTOPMOST = reinterpret_cast<HWND>(INT_PTR{-2});
constexpr UINT SWP_NOSIZE = 0x0001;
constexpr UINT SWP_NOMOVE = 0x0002;
constexpr UINT SWP_NOZORDER = 0x0004;
constexpr UINT SWP_NOREDRAW = 0x0008;
constexpr UINT SWP_NOACTIVATE = 0x0010;
constexpr UINT SWP_FRAMECHANGED = 0x0020;
constexpr UINT SWP_SHOWWINDOW = 0x0040;
constexpr UINT SWP_HIDEWINDOW = 0x0080;
constexpr UINT SWP_NOCOPYBITS = 0x0100;
constexpr UINT SWP_NOOWNERZORDER = 0x0200;
constexpr UINT SWP_NOSENDCHANGING = 0x0400;
struct WINDOWPOS {
    HWND hwnd;
    HWND hwndInsertAfter;
    int x, y, cx, cy;
    UINT flags;
};
struct MINMAXINFO {
    POINT ptReserved;
    POINT ptMaxSize;
    POINT ptMaxPosition;
    POINT ptMinTrackSize;
    POINT ptMaxTrackSize;
};
struct NCCALCSIZE_PARAMS {
    RECT rgrc[3];
    WINDOWPOS* lppos;
};
BOOL SetWindowPos(HWND window, HWND after, int x, int y, int width, int height, UINT flags);
BOOL MoveWindow(HWND window, int x, int y, int width, int height, BOOL repaint);
BOOL BringWindowToTop(HWND window);
using HDWP = struct DeferredPositions*;
HDWP BeginDeferWindowPos(int count);
HDWP DeferWindowPos(HDWP positions, HWND window, HWND after, int x, int y, int width, int height, UINT flags);
BOOL EndDeferWindowPos(HDWP positions);

constexpr int SW_HIDE = 0;
constexpr int SW_SHOWNORMAL = 1;
constexpr int SW_SHOWMINIMIZED = 2;
constexpr int SW_SHOWMAXIMIZED = 3;
constexpr int SW_MAXIMIZE = 3;
constexpr int SW_SHOWNOACTIVATE = 4;
constexpr int SW_SHOW = 5;
constexpr int SW_MINIMIZE = 6;
constexpr int SW_SHOWMINNOACTIVE = 7;
constexpr int SW_SHOWNA = 8;
constexpr int SW_RESTORE = 9;
constexpr int SW_SHOWDEFAULT = 10;
BOOL ShowWindow(HWND window, int command);
BOOL IsWindowVisible(HWND window);
BOOL IsIconic(HWND window);
BOOL IsZoomed(HWND window);

constexpr UINT WPF_RESTORETOMAXIMIZED = 2;  ///< a minimised window was maximised before
struct WINDOWPLACEMENT {
    UINT length;
    UINT flags;
    UINT showCmd;
    POINT ptMinPosition;
    POINT ptMaxPosition;
    RECT rcNormalPosition;
};
static_assert(sizeof(WINDOWPLACEMENT) == 44);
BOOL GetWindowPlacement(HWND window, WINDOWPLACEMENT* placement);
BOOL SetWindowPlacement(HWND window, const WINDOWPLACEMENT* placement);

BOOL GetWindowRect(HWND window, RECT* rectangle);
BOOL GetClientRect(HWND window, RECT* rectangle);
/// Of the client area. Where there is less room, a scroll bar, the wheel and the keyboard focus move it.
BOOL SetLeastHeight(HWND window, int height);
BOOL AdjustWindowRectEx(RECT* rectangle, DWORD style, BOOL menu, DWORD exStyle);
int MapWindowPoints(HWND from, HWND to, POINT* points, UINT count);
BOOL ClientToScreen(HWND window, POINT* point);
BOOL ScreenToClient(HWND window, POINT* point);
HWND WindowFromPoint(POINT point);
constexpr UINT CWP_ALL = 0;
constexpr UINT CWP_SKIPINVISIBLE = 1;
constexpr UINT CWP_SKIPDISABLED = 2;
constexpr UINT CWP_SKIPTRANSPARENT = 4;
HWND ChildWindowFromPoint(HWND parent, POINT point);
HWND ChildWindowFromPointEx(HWND parent, POINT point, UINT flags);
int SetWindowRgn(HWND window, HRGN region, BOOL redraw);

constexpr UINT GW_HWNDFIRST = 0;
constexpr UINT GW_HWNDLAST = 1;
constexpr UINT GW_HWNDNEXT = 2;
constexpr UINT GW_HWNDPREV = 3;
constexpr UINT GW_OWNER = 4;
constexpr UINT GW_CHILD = 5;
HWND GetWindow(HWND window, UINT relation);
HWND GetParent(HWND window);
HWND SetParent(HWND child, HWND parent);
HWND GetDesktopWindow();
HWND GetTopWindow(HWND parent);
constexpr UINT GA_PARENT = 1;
constexpr UINT GA_ROOT = 2;
HWND GetAncestor(HWND window, UINT kind);
BOOL IsChild(HWND parent, HWND window);
HWND FindWindow(LPCSTR className, LPCSTR title);
HWND GetLastActivePopup(HWND owner);
using WNDENUMPROC = BOOL (*)(HWND window, LPARAM data);
BOOL EnumChildWindows(HWND parent, WNDENUMPROC callback, LPARAM data);
DWORD GetWindowThreadProcessId(HWND window, DWORD* processId);

BOOL EnableWindow(HWND window, BOOL enable);  ///< TRUE when it was disabled before
BOOL IsWindowEnabled(HWND window);
HWND GetActiveWindow();
BOOL SetForegroundWindow(HWND window);
HWND GetForegroundWindow();

// ---- Messages and loops

struct MSG {
    HWND hwnd;
    UINT message;
    WPARAM wParam;
    LPARAM lParam;
    DWORD time;
    POINT pt;
};
constexpr UINT PM_NOREMOVE = 0;
constexpr UINT PM_REMOVE = 1;
constexpr UINT PM_NOYIELD = 2;
BOOL GetMessage(MSG* message, HWND window, UINT first, UINT last);
BOOL PeekMessage(MSG* message, HWND window, UINT first, UINT last, UINT flags);
BOOL TranslateMessage(const MSG* message);
LRESULT DispatchMessage(const MSG* message);
BOOL WaitMessage();
void PostQuitMessage(int exitCode);
LRESULT SendMessage(HWND window, UINT message, WPARAM wParam, LPARAM lParam);
/// With a record, a text or a handle.
template <typename T>
LRESULT SendMessage(HWND window, UINT message, WPARAM wParam, T* object) {
    return SendMessage(window, message, wParam, reinterpret_cast<LPARAM>(object));
}
/// From another thread it doesn't wait, and still keeps the order of what that thread sends.
BOOL SendNotifyMessage(HWND window, UINT message, WPARAM wParam, LPARAM lParam);
BOOL PostMessage(HWND window, UINT message, WPARAM wParam, LPARAM lParam);
inline const HWND HWND_BROADCAST = reinterpret_cast<HWND>(INT_PTR{0xFFFF});
LRESULT CallWindowProc(WNDPROC procedure, HWND window, UINT message, WPARAM wParam, LPARAM lParam);
LRESULT DefWindowProc(HWND window, UINT message, WPARAM wParam, LPARAM lParam);
DWORD GetMessagePos();
LONG GetMessageTime();

constexpr DWORD QS_ALLEVENTS = 0xBF;  ///< sent messages are served but don't end the wait
constexpr DWORD QS_ALLINPUT = 0xFF;
DWORD MsgWaitForMultipleObjects(DWORD count, const HANDLE* handles, BOOL all, DWORD milliseconds, DWORD mask);
/// WaitForSingleObject that also serves sent messages. For teardowns only: the thread they wait for may just
/// be sending to them.
DWORD WaitServingMessages(HANDLE handle, DWORD milliseconds);

using TIMERPROC = void (*)(HWND window, UINT message, UINT_PTR id, DWORD time);
UINT_PTR SetTimer(HWND window, UINT_PTR id, UINT milliseconds, TIMERPROC callback);
BOOL KillTimer(HWND window, UINT_PTR id);

// ---- Painting

struct PAINTSTRUCT {
    HDC hdc;
    BOOL fErase;
    RECT rcPaint;
    BOOL fRestore;
    BOOL fIncUpdate;
    BYTE rgbReserved[32];
};
HDC BeginPaint(HWND window, PAINTSTRUCT* paint);
BOOL EndPaint(HWND window, const PAINTSTRUCT* paint);
HDC GetDC(HWND window);  ///< NULL: the screen
HDC GetWindowDC(HWND window);
constexpr DWORD DCX_WINDOW = 0x0001;
constexpr DWORD DCX_CACHE = 0x0002;
constexpr DWORD DCX_CLIPCHILDREN = 0x0008;
constexpr DWORD DCX_CLIPSIBLINGS = 0x0010;
constexpr DWORD DCX_EXCLUDERGN = 0x0040;
constexpr DWORD DCX_INTERSECTRGN = 0x0080;
HDC GetDCEx(HWND window, HRGN region, DWORD flags);
int ReleaseDC(HWND window, HDC dc);

BOOL InvalidateRect(HWND window, const RECT* rectangle, BOOL erase);  ///< never paints
BOOL ValidateRect(HWND window, const RECT* rectangle);
BOOL GetUpdateRect(HWND window, RECT* rectangle, BOOL erase);
BOOL UpdateWindow(HWND window);  ///< paints at once, when there is something to paint
constexpr UINT RDW_INVALIDATE = 0x0001;
constexpr UINT RDW_ERASE = 0x0004;
constexpr UINT RDW_VALIDATE = 0x0008;
constexpr UINT RDW_NOERASE = 0x0020;
constexpr UINT RDW_NOCHILDREN = 0x0040;
constexpr UINT RDW_ALLCHILDREN = 0x0080;
constexpr UINT RDW_UPDATENOW = 0x0100;
constexpr UINT RDW_ERASENOW = 0x0200;
constexpr UINT RDW_FRAME = 0x0400;
BOOL RedrawWindow(HWND window, const RECT* rectangle, HRGN region, UINT flags);

constexpr UINT SW_INVALIDATE = 0x0002;
constexpr UINT SW_ERASE = 0x0004;
int ScrollWindowEx(HWND window, int x, int y, const RECT* scroll, const RECT* clip, HRGN uncovered, RECT* uncoveredBox,
                   UINT flags);

constexpr int SB_HORZ = 0;
constexpr int SB_VERT = 1;
constexpr int SB_CTL = 2;
constexpr int SB_BOTH = 3;
constexpr UINT SIF_RANGE = 0x01;
constexpr UINT SIF_PAGE = 0x02;
constexpr UINT SIF_POS = 0x04;
constexpr UINT SIF_DISABLENOSCROLL = 0x08;
constexpr UINT SIF_TRACKPOS = 0x10;
constexpr UINT SIF_ALL = SIF_RANGE | SIF_PAGE | SIF_POS | SIF_TRACKPOS;
constexpr int SB_LINEUP = 0;
constexpr int SB_LINELEFT = 0;
constexpr int SB_LINEDOWN = 1;
constexpr int SB_LINERIGHT = 1;
constexpr int SB_PAGEUP = 2;
constexpr int SB_PAGELEFT = 2;
constexpr int SB_PAGEDOWN = 3;
constexpr int SB_PAGERIGHT = 3;
constexpr int SB_THUMBPOSITION = 4;
constexpr int SB_THUMBTRACK = 5;
constexpr int SB_TOP = 6;
constexpr int SB_LEFT = 6;
constexpr int SB_BOTTOM = 7;
constexpr int SB_RIGHT = 7;
constexpr int SB_ENDSCROLL = 8;
struct SCROLLINFO {
    UINT cbSize;
    UINT fMask;
    int nMin;
    int nMax;
    UINT nPage;
    int nPos;
    int nTrackPos;
};
int SetScrollInfo(HWND window, int bar, const SCROLLINFO* information, BOOL redraw);
BOOL GetScrollInfo(HWND window, int bar, SCROLLINFO* information);
int SetScrollPos(HWND window, int bar, int position, BOOL redraw);
int GetScrollPos(HWND window, int bar);
BOOL GetScrollRange(HWND window, int bar, int* minimum, int* maximum);
constexpr UINT ESB_ENABLE_BOTH = 0;
constexpr UINT ESB_DISABLE_BOTH = 3;
BOOL EnableScrollBar(HWND window, UINT bar, UINT arrows);

constexpr UINT DC_ACTIVE = 0x01;
constexpr UINT DC_SMALLCAP = 0x02;
constexpr UINT DC_ICON = 0x04;
constexpr UINT DC_TEXT = 0x08;
constexpr UINT DC_GRADIENT = 0x20;
BOOL DrawCaption(HWND window, HDC dc, const RECT* rectangle, UINT flags);

// ---- Mouse, keyboard, focus, caret

HWND SetCapture(HWND window);
HWND GetCapture();
BOOL ReleaseCapture();
HCURSOR SetCursor(HCURSOR cursor);
HCURSOR GetCursor();
BOOL GetCursorPos(POINT* point);
BOOL SetCursorPos(int x, int y);
BOOL ClipCursor(const RECT* rectangle);
UINT GetDoubleClickTime();

HWND SetFocus(HWND window);
HWND GetFocus();
SHORT GetKeyState(int key);       ///< as of the message being handled
SHORT GetAsyncKeyState(int key);  ///< as of now

/// One for each thread. Bitmap 1 is grey, 0 solid.
BOOL CreateCaret(HWND window, HBITMAP bitmap, int width, int height);
BOOL DestroyCaret();
BOOL ShowCaret(HWND window);
BOOL HideCaret(HWND window);
BOOL SetCaretPos(int x, int y);
BOOL GetCaretPos(POINT* point);

// ---- Metrics, parameters, monitors

constexpr int SM_CXSCREEN = 0;
constexpr int SM_CYSCREEN = 1;
constexpr int SM_CXVSCROLL = 2;
constexpr int SM_CYHSCROLL = 3;
constexpr int SM_CYCAPTION = 4;
constexpr int SM_CXBORDER = 5;
constexpr int SM_CYBORDER = 6;
constexpr int SM_CXDLGFRAME = 7;
constexpr int SM_CYDLGFRAME = 8;
constexpr int SM_CXICON = 11;
constexpr int SM_CYICON = 12;
constexpr int SM_CXCURSOR = 13;
constexpr int SM_CYCURSOR = 14;
constexpr int SM_CYMENU = 15;
constexpr int SM_CXFULLSCREEN = 16;
constexpr int SM_CYFULLSCREEN = 17;
constexpr int SM_CYVSCROLL = 20;
constexpr int SM_CXHSCROLL = 21;
constexpr int SM_SWAPBUTTON = 23;
constexpr int SM_CXMIN = 28;
constexpr int SM_CYMIN = 29;
constexpr int SM_CXSIZE = 30;
constexpr int SM_CYSIZE = 31;
constexpr int SM_CXFRAME = 32;
constexpr int SM_CYFRAME = 33;
constexpr int SM_CXMINTRACK = 34;
constexpr int SM_CYMINTRACK = 35;
constexpr int SM_CXDOUBLECLK = 36;
constexpr int SM_CYDOUBLECLK = 37;
constexpr int SM_DBCSENABLED = 42;
constexpr int SM_CXEDGE = 45;
constexpr int SM_CYEDGE = 46;
constexpr int SM_CXSMICON = 49;
constexpr int SM_CYSMICON = 50;
constexpr int SM_CYSMCAPTION = 51;
constexpr int SM_CXSMSIZE = 52;
constexpr int SM_CYSMSIZE = 53;
constexpr int SM_NETWORK = 63;
constexpr int SM_CXDRAG = 68;
constexpr int SM_CYDRAG = 69;
constexpr int SM_MOUSEWHEELPRESENT = 75;
constexpr int SM_XVIRTUALSCREEN = 76;
constexpr int SM_YVIRTUALSCREEN = 77;
constexpr int SM_CXVIRTUALSCREEN = 78;
constexpr int SM_CYVIRTUALSCREEN = 79;
constexpr int SM_CMONITORS = 80;
constexpr int SM_SAMEDISPLAYFORMAT = 81;
int GetSystemMetrics(int index);
/// FALSE where there is no display: windows exist, but nobody sees them.
BOOL HasDesktop();

constexpr UINT SPI_GETICONTITLELOGFONT = 31;
constexpr UINT SPI_GETNONCLIENTMETRICS = 41;
constexpr UINT SPI_GETWORKAREA = 48;
constexpr UINT SPI_GETWHEELSCROLLLINES = 104;
constexpr UINT SPI_GETGRADIENTCAPTIONS = 0x1008;
constexpr UINT WHEEL_PAGESCROLL = 0xFFFFFFFF;
struct NONCLIENTMETRICS {
    UINT cbSize;
    int iBorderWidth, iScrollWidth, iScrollHeight;
    int iCaptionWidth, iCaptionHeight;
    LOGFONT lfCaptionFont;
    int iSmCaptionWidth, iSmCaptionHeight;
    LOGFONT lfSmCaptionFont;
    int iMenuWidth, iMenuHeight;
    LOGFONT lfMenuFont;
    LOGFONT lfStatusFont;
    LOGFONT lfMessageFont;
};
static_assert(sizeof(NONCLIENTMETRICS) == 340);
BOOL SystemParametersInfo(UINT action, UINT parameter, void* data, UINT flags);

constexpr DWORD MONITOR_DEFAULTTONULL = 0;
constexpr DWORD MONITOR_DEFAULTTOPRIMARY = 1;
constexpr DWORD MONITOR_DEFAULTTONEAREST = 2;
constexpr DWORD MONITORINFOF_PRIMARY = 1;
struct MONITORINFO {
    DWORD cbSize;
    RECT rcMonitor;
    RECT rcWork;
    DWORD dwFlags;
};
struct MONITORINFOEX : MONITORINFO {
    char szDevice[32];
};
static_assert(sizeof(MONITORINFO) == 40 && sizeof(MONITORINFOEX) == 72);
using MONITORENUMPROC = BOOL (*)(HMONITOR monitor, HDC dc, RECT* rectangle, LPARAM data);
BOOL EnumDisplayMonitors(HDC dc, const RECT* clip, MONITORENUMPROC callback, LPARAM data);
HMONITOR MonitorFromPoint(POINT point, DWORD flags);
HMONITOR MonitorFromRect(const RECT* rectangle, DWORD flags);
HMONITOR MonitorFromWindow(HWND window, DWORD flags);
BOOL GetMonitorInfo(HMONITOR monitor, MONITORINFO* information);
