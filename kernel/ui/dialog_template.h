#pragma once

#include "kernel/runtime/lang.h"
#include "platform/window/dialog.h"

// Dialogs that are laid out at run time: readable records in, binary templates out, and back. Texts below
// 0x10000 are string ids.

constexpr WORD QVDLGCLASS_BUTTON = 0x80;
constexpr WORD QVDLGCLASS_EDIT = 0x81;
constexpr WORD QVDLGCLASS_STATIC = 0x82;
constexpr WORD QVDLGCLASS_LISTBOX = 0x83;
constexpr WORD QVDLGCLASS_SCROLLBAR = 0x84;
constexpr WORD QVDLGCLASS_COMBOBOX = 0x85;

struct QVDLGTEMPLATEHEADER {
    DWORD style;
    DWORD exStyle;
    WORD itemCount;
    SHORT x, y, width, height;
    WORD menu;
    WORD windowClass;
    LPCSTR title;
    WORD pointSize;
    LPCSTR face;  ///< NULL: "MS Sans Serif" at 8 points
};

struct QVDLGTEMPLATEITEM {
    DWORD style;
    DWORD exStyle;
    SHORT x, y, width, height;
    WORD id;
    LPCSTR windowClass;  ///< or one of the numbers above
    LPCSTR text;
};

struct QVDLGTEMPLATEHEADEREX {
    DWORD helpId;
    DWORD exStyle;
    DWORD style;
    WORD itemCount;
    SHORT x, y, width, height;
    LPCSTR menu;
    LPCSTR windowClass;
    LPCSTR title;
    WORD pointSize;
    WORD weight;
    BYTE italic;
    BYTE charSet;
    LPCSTR face;
};

struct QVDLGTEMPLATEITEMEX {
    DWORD helpId;
    DWORD exStyle;
    DWORD style;
    SHORT x, y, width, height;
    WORD id;
    LPCSTR windowClass;
    LPCSTR text;
    WORD dataBytes;
    const void* data;
};

extern "C" {
/// Both are freed with GlobalFree.
DLGTEMPLATE* QvCreateDialogTemplate(HQVLANG lang, const QVDLGTEMPLATEHEADER* header, const QVDLGTEMPLATEITEM* items);
DLGTEMPLATE* QvCreateDialogTemplateEx(HQVLANG lang, const QVDLGTEMPLATEHEADEREX* header,
                                      const QVDLGTEMPLATEITEMEX* items, WORD* length);
int QvDialogTemplateFromRCID(HQVLANG lang, LPCSTR id, void** out);
/// The records of a template in one block: the header, the items behind it, then what they point to.
int QvMapDialogTemplate(const void* dialog, int size, void** out);
}
