#include "app/shell/splash.h"

#include "app/preferences.h"
#include "app/shell/frame/drop_target.h"
#include "kernel/image/picture_png.h"
#include "kernel/kernel.h"
#include "kernel/runtime/lang_windows.h"
#include "kernel/ui/monitors.h"
#include "kernel/ui/ui_cursors.h"
#include "kernel/ui/ui_resources.h"
#include "kernel/ui/window_tools.h"
#include "platform/screen/draw_dib.h"

namespace {

constexpr char SplashClass[] = "GENERIC.Splash";
constexpr UINT SplashPicture = 388;
constexpr UINT_PTR SplashTimer = 100;
constexpr DWORD Style = WS_POPUP | WS_VISIBLE | WS_BORDER | WS_SYSMENU;
constexpr DWORD ExStyle = WS_EX_TOOLWINDOW | WS_EX_TOPMOST | WS_EX_WINDOWEDGE | WS_EX_ACCEPTFILES;

BITMAPINFOHEADER* picture = nullptr;

RECT ReferenceFor(const WINDOWPLACEMENT* frame) {
    RECT reference;
    GetClientRect(GetDesktopWindow(), &reference);
    if (!frame) return reference;
    if (frame->showCmd != SW_SHOWMAXIMIZED) return frame->rcNormalPosition;
    MONITORINFO monitor{sizeof monitor};
    if (QvMonitor_GetMonitorInfo(QvMonitor_MonitorFromRect(&frame->rcNormalPosition, MONITOR_DEFAULTTONEAREST),
                                 &monitor))
        return monitor.rcMonitor;
    return reference;
}

/// In the middle, a third of the way down.
void Place(HWND window, const WINDOWPLACEMENT* frame) {
    const RECT reference = ReferenceFor(frame);
    const int width = picture->biWidth, height = picture->biHeight;
    RECT place{0, 0, width, height};
    AdjustWindowRectEx(&place, Style, FALSE, ExStyle);
    const int left = (reference.left + reference.right - width) / 2;
    const int top = reference.top + (reference.bottom - reference.top) / 3 - (place.bottom - place.top) / 3;
    OffsetRect(&place, left - place.left, top - place.top);
    QvForceRectOntoDesktop(&place, (640 - width) / 2, (480 - height) / 2);
    SetWindowPos(window, nullptr, place.left, place.top, place.right - place.left, place.bottom - place.top,
                 SWP_NOZORDER);
}

void DrawTexts(HDC dc, int height) {
    const HFONT font = static_cast<HFONT>(SelectObject(dc, QvGetUIFont(QVFONT_UI)));
    const COLORREF colour = SetTextColor(dc, RGB(255, 255, 255));
    const int mode = SetBkMode(dc, TRANSPARENT);
    const int line = QvGetUIFontSize(QVFONT_UI)->cy;
    const int foot = height - line - 2 - 15;
    const auto write = [&](const char* text, int y) { TextOut(dc, 25, y, text, lstrlen(text)); };
    write(PROGRAM_NAME, foot - 6 * line);
    write(PROGRAM_VERSIONTEXT, foot - 5 * line);
    write(PROGRAM_COPYRIGHT, foot);
    SetBkMode(dc, mode);
    SetTextColor(dc, colour);
    SelectObject(dc, font);
}

void Draw(HDC dc) {
    const HDRAWDIB context = DrawDibOpen();
    DrawDibDraw(context, dc, 0, 0, picture->biWidth, picture->biHeight, picture, nullptr, 0, 0, picture->biWidth,
                picture->biHeight, DDF_HALFTONE);
    DrawDibClose(context);
    DrawTexts(dc, picture->biHeight);
}

LRESULT SplashWndProc(HWND window, UINT message, WPARAM wParam, LPARAM lParam) {
    switch (message) {
        case WM_CREATE:
            if (FAILED(QvLoadResourcePngDibEx(program.language, MAKEINTRESOURCE(SplashPicture), &picture))) return -1;
            Place(window, static_cast<const WINDOWPLACEMENT*>(reinterpret_cast<CREATESTRUCT*>(lParam)->lpCreateParams));
            SetTimer(window, SplashTimer, preferences.splashTime, nullptr);
            return 0;
        case WM_ERASEBKGND:
            Draw(reinterpret_cast<HDC>(wParam));
            return 1;
        case WM_TIMER:
        case WM_LBUTTONDOWN:
        case WM_RBUTTONDOWN:
            DestroyWindow(window);
            return 0;
        case WM_DROPFILES:  // meant for the program behind the picture
            if (program.frameState) Frame_OnDropFiles(program.frameState, window, reinterpret_cast<HANDLE>(wParam));
            return 0;
        case WM_DESTROY:
            KillTimer(window, SplashTimer);
            QvDibFree(picture, 0);
            picture = nullptr;
            QvKernel_SetSplash(program.splash = nullptr);
            return 0;
        default:
            return DefWindowProc(window, message, wParam, lParam);
    }
}

}  // namespace

void Splash_Show(const WINDOWPLACEMENT* frame) {
    if (!(program.flags & APP_SHOWSPLASH) || preferences.splashTime == 0) return;
    WNDCLASS description{};
    if (!GetClassInfo(program.instance, SplashClass, &description)) {
        description = {.lpfnWndProc = SplashWndProc,
                       .hInstance = program.instance,
                       .hCursor = QvGetUICursor(IDC_ARROW),
                       .hbrBackground = reinterpret_cast<HBRUSH>(COLOR_BTNFACE + 1),
                       .lpszClassName = SplashClass};
        QvRegisterClass(&description);
    }
    program.splash = CreateWindowEx(ExStyle, SplashClass, nullptr, Style, 0, 0, 0, 0, nullptr, nullptr,
                                    program.instance, const_cast<WINDOWPLACEMENT*>(frame));
    QvKernel_SetSplash(program.splash);  // which closes it when looking for effects takes long
    if (program.splash) UpdateWindow(program.splash);
}

void Splash_Close() {
    if (program.splash) DestroyWindow(program.splash);
}
