#pragma once

#include "kernel/controls/slider.h"

// A level on a track: one thumb, or a pair for left and right that moves alone or together.

struct tQVFADER;

inline constexpr char QVFADER_CLASS[] = "QvKrn_Fader_Class";

constexpr DWORD QVFDS_VERTICAL = 0x0001;
constexpr DWORD QVFDS_STEPS = 0x0002;  ///< steps by itself, and tells by QVFADERN_SCROLL
constexpr DWORD QVFDS_NOCLICKFOCUS = 0x0008;
constexpr DWORD QVFDS_SMALLTHUMB = 0x0010;
constexpr DWORD QVFDS_PAIR = 0x0040;  ///< brings QVFDS_STEPS along
constexpr DWORD QVFDS_TAPER = 0x0080;
constexpr DWORD QVFDS_GROOVE = 0x0100;
constexpr DWORD QVFDS_SCALE = 0xF000;  ///< any of these bits
constexpr DWORD QVFDS_NOTIFY = 0x4000;

// Beside those of all sliders, which act on the first thumb and store its position as it is given.
constexpr UINT QVFDM_SETUP = 1581;
constexpr UINT QVFDM_SELECT = 1582;  ///< lParam: a bit for each thumb
// High word of wParam: a thumb from 1, or 0 for all, which lie in an array. Low word: paint at once.
constexpr UINT QVFDM_SETTHUMB = 1583;
constexpr UINT QVFDM_GETTHUMB = 1584;
constexpr UINT QVFDM_GRABALL = 1585;  ///< a press on either thumb moves both
constexpr UINT QVFDM_GRABSALL = 1586;

struct QVFADERSETUP {
    LONG minimum;
    LONG maximum;
    LONG home;
    LONG lineStep;
    LONG pageStep;  ///< 0: a tenth of the range
    DWORD style;
    DWORD styleMask;  ///< the styles that change
    LONG reserved;
    const LONG* values;  ///< one for each thumb
};

constexpr int QVFADERN_SCROLL = -104;  ///< by WM_NOTIFY
struct QVFADERNOTIFY {
    NMHDR hdr;
    void* userData;
    int count;
    DWORD selection;
    int code;
    LONG* values;
};

using QVFADERSCROLL = LONG (*)(tQVFADER* fader, int id, void* userData, int code, LONG* values, DWORD selection);

extern "C" {
BOOL FaderInitialize(HINSTANCE module, LPCSTR className);
BOOL FaderTerminate(HINSTANCE module, LPCSTR className);
/// Carries out what a scroll message asks for. A page step of 0 is a tenth of the range. The first thumb's value then.
LONG Fader_DefScrollProc(UINT message, WPARAM wParam, HWND fader, LONG lineStep, LONG pageStep);

// Inside of somebody else's window, as the Trackbar does it.
int FaderInst_GetSize();
LONG FaderInst_GetMinSize(tQVFADER* fader, SIZE* size);
BOOL FaderInst_Init(tQVFADER* fader, DWORD style, const RECT* area, HWND host, int id, QVFADERSCROLL scroll,
                    void* userData);
void FaderInst_Deinit(tQVFADER* fader);
int FaderInst_SetId(tQVFADER* fader, int id);
tQVFADER* FaderInst_SetOwnerHwnd(tQVFADER* fader, HWND host);
void FaderInst_SetScrollProc(tQVFADER* fader, QVFADERSCROLL scroll, void* userData);
int FaderInst_Draw(tQVFADER* fader, HDC dc);
int FaderInst_DrawThumb(tQVFADER* fader, HDC dc);
HBITMAP FaderInst_SetThumbBitmap(tQVFADER* fader, HBITMAP image, HBITMAP mask);
int FaderInst_Move(tQVFADER* fader, const RECT* area);
LRESULT FaderInst_Message(tQVFADER* fader, UINT message, WPARAM wParam, LPARAM lParam);
LONG FaderInst_DefScrollProc(tQVFADER* fader, int code, LONG value, LONG lineStep, LONG pageStep);
}
