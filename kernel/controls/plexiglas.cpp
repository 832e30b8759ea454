#include "kernel/controls/plexiglas.h"

#include "kernel/ui/ui_cursors.h"
#include "platform/window/dialog.h"

static LRESULT PlexiglasWndProc(HWND window, UINT message, WPARAM wParam, LPARAM lParam) {
    if (message == WM_KEYDOWN && wParam == VK_ESCAPE) SendMessage(GetParent(window), WM_COMMAND, IDCANCEL, 0);
    return DefWindowProc(window, message, wParam, lParam);
}

BOOL PlexiglasInitialize(HINSTANCE module, LPCSTR className) {
    const WNDCLASS description{.style = CS_GLOBALCLASS,
                               .lpfnWndProc = PlexiglasWndProc,
                               .hInstance = module,
                               .hCursor = QvGetUICursor(IDC_APPSTARTING),
                               .hbrBackground = static_cast<HBRUSH>(GetStockObject(NULL_BRUSH)),
                               .lpszClassName = className};
    return RegisterClass(&description) != 0;
}

BOOL PlexiglasTerminate(HINSTANCE module, LPCSTR className) { return UnregisterClass(className, module); }
