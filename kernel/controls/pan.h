#pragma once

#include "kernel/controls/slider.h"

// Places a sound between up to eight speakers: the nearer it comes to one, the louder that plays. Bands along the edges
// leave only the speakers of their side, corners only their own.

struct tQVPAN;

inline constexpr char QVPAN_CLASS[] = "QvKrn_Pan_Class";

constexpr DWORD QVPANS_OUTERCENTER = 0x0001;  ///< the speakers in the middle of a side belong to its outer band
constexpr DWORD QVPANS_KEYSPEAKERS = 0x0002;
constexpr DWORD QVPANS_NOCLICKFOCUS = 0x0004;
constexpr DWORD QVPANS_NOTOOLTIP = 0x0008;
constexpr DWORD QVPANS_BORDER = 0x0010;

// Speakers, clockwise from the front left, are the bits 0 to 7.
constexpr int QVPAN_SPEAKERS = 8;

struct QVPANSTATE {
    double x, y;  ///< from -1 at the left and the front to 1
    LONG zone;
    DWORD mute;
    DWORD speakers;
    DWORD toggles;
};
struct QVPANPOSITION {
    double x, y;
    LONG zone;
    DWORD playing;
};
struct QVPANIMAGES {
    const BITMAPINFO* picture;
    const void* bits;
    HIMAGELIST images;  ///< the puck, its focus, then each speaker silent and playing
    LONG centreExtent;
    LONG cornerExtent;
    LONG puckWidth;
    LONG puckHeight;
    BOOL railsOverPicture;
    BOOL frameOverPicture;
};

constexpr UINT QVPANM_GETLEVELS = 1536;  ///< high word of wParam: a speaker from 1, or 0 for all into an array
constexpr UINT QVPANM_GETSTATE = 1537;
constexpr UINT QVPANM_SETSTATE = 1538;
constexpr UINT QVPANM_GETMUTE = 1539;
constexpr UINT QVPANM_SETMUTE = 1540;
constexpr UINT QVPANM_GETSPEAKERS = 1541;
constexpr UINT QVPANM_SETSPEAKERS = 1542;
constexpr UINT QVPANM_GETTEXT = 1543;
constexpr UINT QVPANM_GETTOGGLES = 1544;
constexpr UINT QVPANM_SETTOGGLES = 1545;
constexpr UINT QVPANM_GETPOSITION = 1546;
constexpr UINT QVPANM_SETPOSITION = 1547;
constexpr UINT QVPANM_SETIMAGES = 1548;

// Codes of steps, beside those of all sliders.
constexpr int QVPANSB_LEFT = 10;
constexpr int QVPANSB_FRONT = 11;
constexpr int QVPANSB_RIGHT = 12;
constexpr int QVPANSB_REAR = 13;
constexpr int QVPANSB_FARFRONT = 14;
constexpr int QVPANSB_FARREAR = 15;
constexpr int QVPANSB_FARLEFT = 16;
constexpr int QVPANSB_FARRIGHT = 17;

constexpr int QVPANN_SCROLL = -104;  ///< by WM_NOTIFY
struct QVPANNOTIFY {
    NMHDR hdr;
    void* userData;
    int count;
    DWORD mask;
    int code;
    LONG* levels;
};

using QVPANSCROLL = LONG (*)(tQVPAN* pan, int id, void* userData, int code, LONG* levels, DWORD mask);

extern "C" {
BOOL PanInitialize(HINSTANCE module, LPCSTR className);
BOOL PanTerminate(HINSTANCE module, LPCSTR className);

// Inside of somebody else's window, as the Trackbar does it.
int PanInst_GetSize();
void PanInst_GetMinSize(tQVPAN* pan, SIZE* size);
BOOL PanInst_Init(tQVPAN* pan, DWORD style, const RECT* area, HWND host, int id, QVPANSCROLL scroll, void* userData);
void PanInst_Deinit(tQVPAN* pan);
int PanInst_SetId(tQVPAN* pan, int id);
tQVPAN* PanInst_SetOwnerHwnd(tQVPAN* pan, HWND host);
int PanInst_Draw(tQVPAN* pan, HDC dc);
int PanInst_Move(tQVPAN* pan, const RECT* area);
LRESULT PanInst_Message(tQVPAN* pan, UINT message, WPARAM wParam, LPARAM lParam);
}
