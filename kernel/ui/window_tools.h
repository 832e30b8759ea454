#pragma once

#include "kernel/runtime/lang.h"
#include "kernel/runtime/metric.h"
#include "platform/window/dialog.h"

// What every window of the program uses: classes, places on the desktop, and groups of dialog controls.

constexpr UINT QVCENTER_ONETHIRD = 1;  ///< a third of the way down
constexpr UINT QVCENTER_CURSOR = 2;
constexpr UINT QVCENTER_POINT = 3;
constexpr UINT QVCENTER_CLIENT = 0x1000;
constexpr UINT QVCENTER_PARENT = 0x8000;

constexpr int QVPLACEMENT_SAVE = 0;
constexpr int QVPLACEMENT_LOAD = 1;
constexpr int QVPLACEMENT_LOADORDEFAULT = 2;

extern "C" {
ATOM QvRegisterClass(const WNDCLASS* description);
BOOL QvUnregisterClass(LPCSTR name, HINSTANCE module);
HWND QvActivatePrevAppInstance(LPCSTR className);
HGLOBAL QvCopyHandle(HGLOBAL block);
BOOL QvGetRealClientRect(HWND window, RECT* rectangle);
BOOL QvGetWindowRectInParent(HWND window, RECT* rectangle);

BOOL QvDlgDeltaControlMove(HWND dialog, int id, int dx, int dy);
BOOL QvDlgDeltaControlSize(HWND dialog, int id, int dx, int dy);
void QvDlgEnableControls(HWND dialog, const int* ids, int count, BOOL enable);
void QvDlgShowControls(HWND dialog, const int* ids, int count, BOOL show);
int QvDlgWhichRadioButton(HWND dialog, int first, int last, int fallback);
BOOL QvDlgUndropComboBox(HWND dialog);
BOOL QvIsMouseInControl(HWND dialog, int id, POINT point, BOOL client);
BOOL QvOleInit(BOOL init);
HWND QvCreateToolbarEmpty(HQVLANG lang, HWND parent, DWORD style, int id);
void QvGetToolbarSize(HWND toolbar, SIZE* size);

void QvForceRectOntoDesktop(RECT* rectangle, int dx, int dy);
void QvForcePopupRectOntoDesktop(RECT* popup, const RECT* anchor, int dx, int dy);
BOOL QvIsWindowCaptionVisible(const RECT* window);
void QvFixWindowPlacement(WINDOWPLACEMENT* placement);
int QvLoadWindowPlacement(HQVMETRIC store, int id, int mode, WINDOWPLACEMENT* placement);
HRESULT QvWindowPlacement(HWND window, HQVMETRIC store, int id, int mode);
BOOL QvWndCenter(HWND window, HWND reference, const POINT* point, UINT flags);
}

inline void PlaceWindow(HWND window, const RECT& place) {
    MoveWindow(window, place.left, place.top, place.right - place.left, place.bottom - place.top, TRUE);
}
