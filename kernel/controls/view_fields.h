#pragma once

#include "kernel/controls/spread/spread.h"
#include "kernel/runtime/list.h"

// Tables that describe the fields of a record, so that grids can show it and take what the user types. Records and
// tables stay the caller's and have to outlive the grid.

constexpr WORD QVVF_TEXT = 1;
constexpr WORD QVVF_SIGNED = 2;
constexpr WORD QVVF_UNSIGNED = 3;
constexpr WORD QVVF_HEX = 4;
constexpr WORD QVVF_BOOLEAN = 5;
constexpr WORD QVVF_FLOAT = 6;
constexpr WORD QVVF_DOUBLE = 7;
constexpr WORD QVVF_BIT = 8;
constexpr WORD QVVF_SIGNED64 = 9;
constexpr WORD QVVF_UNSIGNED64 = 10;
constexpr WORD QVVF_NOTBOOLEAN = 12;
constexpr WORD QVVF_NOTBIT = 13;
constexpr WORD QVVF_CUSTOM = 255;
constexpr WORD QVVF_READONLY = 0x8000;  ///< beside one of the types

/// Of QVVF_CUSTOM. WM_GETTEXT writes the field's text, WM_SETTEXT reads it.
using QVVIEWFIELDTEXT = LONG (*)(void* userData, LPSTR text, LONG length, void* field, LONG reserved, UINT message);

struct _qvviewfield {
    LPCSTR label;
    DWORD offset;
    DWORD size;  ///< of a bit its number
    WORD type;
    QVVIEWFIELDTEXT customText;
    void* userData;
};

/// What the dialog's user hears of its grid. Nonzero ends the handling.
using QVVIEWFIELDNOTIFY = LONG (*)(const NMHDR* notice, void* record, const _qvviewfield* fields, LONG count,
                                   void* userData);

extern "C" {
/// The text's length. What doesn't fit is cut.
LONG QvViewGetFieldText(LPSTR text, LONG size, const void* record, const _qvviewfield* field);
/// TRUE when that has changed the field.
LONG QvViewSetFieldText(void* record, const _qvviewfield* field, LPCSTR text);

// One row for each field: its name, its value and, if there is one, that of the default record.
BOOL QvViewField_SetupSpread(HWND grid, void* record, const void* defaults, const _qvviewfield* fields, LONG count);
HWND QvViewField_CreateSpread(HWND parent, const RECT* place, int id, void* record, const void* defaults,
                              const _qvviewfield* fields, LONG count);
// One row for each record of a list. The `value` of a column is the field that it shows.
BOOL QvListView_SetupSpread(HWND grid, tQVLIST* records, const _qvviewfield* fields, _spreadcol* columns, LPCSTR titles,
                            LONG columnCount);
HWND QvListView_Create(HWND parent, const RECT* place, int id, tQVLIST* records, const _qvviewfield* fields,
                       _spreadcol* columns, LPCSTR titles, LONG columnCount);
// One check box for each field. A click tells QVSPN_BUTTONCLICK, and the owner sets the new text.
BOOL QvCheckList_SetupSpread(HWND grid, void* record, const _qvviewfield* fields, LONG count);
HWND QvCheckList_Create(HWND parent, const RECT* place, int id, void* record, const _qvviewfield* fields, LONG count);

INT_PTR QvViewField_DialogBoxEx(HWND parent, const _qvviewfield* fields, LONG count, void* record, const void* defaults,
                                LPCSTR caption, QVVIEWFIELDNOTIFY notify, void* userData);
/// The same, but it returns at once with the dialog.
HWND QvViewField_ShowDialog(HWND parent, const _qvviewfield* fields, LONG count, void* record, const void* defaults,
                            LPCSTR caption, QVVIEWFIELDNOTIFY notify, void* userData);
}
