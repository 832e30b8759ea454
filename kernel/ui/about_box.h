#pragma once

#include "platform/screen/dib.h"
#include "platform/window/window.h"

// What a program or a plug-in says of itself.

// Its pages; 0 counts as the first three.
constexpr DWORD QVABOUT_GENERAL = 0x001;
constexpr DWORD QVABOUT_COMPUTER = 0x002;
constexpr DWORD QVABOUT_PERFORMANCE = 0x004;
constexpr DWORD QVABOUT_SURROUND = 0x008;
constexpr DWORD QVABOUT_DISCNAMES = 0x010;
constexpr DWORD QVABOUT_PLAYERS = 0x020;
constexpr DWORD QVABOUT_COPYRIGHTS = 0x040;
constexpr DWORD QVABOUT_SKIN = 0x080;
constexpr DWORD QVABOUT_PATENTS = 0x100;
constexpr DWORD QVABOUT_PLUGIN = 0x200;  ///< "General" with the picture of plug-ins, where none is given

struct QVABOUTBOXINFO {
    DWORD mode;  ///< 1, 2 or 3 begin with General, Computer or Performance; else the page shown last
    DWORD pages;
    LPCSTR name;
    LPCSTR version;
    LPCSTR copyright;
    LPCSTR reserved1[3];
    LPCSTR comments;
    LPCSTR webText;    ///< of the link
    UINT_PTR webPage;  ///< as Internet_BrowseWebPage takes it
    LPCSTR reserved2;
    LPCSTR skinTitle;
    LPCSTR skinAuthor;
    LPCSTR skinCopyright;
    LPCSTR skinAbout;
    LPCSTR computerText;  ///< stands below what the page says of the computer
    DWORD reserved3;
    BITMAPINFOHEADER* picture;  ///< packed
    LONG pictureWidth;
    LONG pictureHeight;
    LPCSTR secondWebText;
    UINT_PTR secondWebPage;
};

struct QVTIPOFDAYINFO {
    struct tQVLANG* language;
    LONG first;
    LONG last;
    LONG current;
    BOOL showsAtStart;
    WNDPROC displayProcedure;  ///< the last two are the dialog's own
    HBITMAP bulb;
};

extern "C" {
int QvAboutBox(HWND owner, const QVABOUTBOXINFO* info, unsigned long size);
/// The number of the tip for the next time. Without `force` it only comes when the user wants it.
unsigned QvTipOfDay(HWND owner, QVTIPOFDAYINFO* tip, int force);
/// A text out of the version of a module.
HRESULT QvVersion_GetString(LPCSTR file, LPCSTR key, LPSTR out, unsigned max);
}
