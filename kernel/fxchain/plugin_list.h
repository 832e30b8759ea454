#pragma once

#include "platform/base/types.h"

// The effects that are installed. The list is kept in the registry, and made anew when something was installed.

struct tQVPLUGIN_LIST_NODE {
    tQVPLUGIN_LIST_NODE* next;
    DWORD type;
    LONG index;
    DWORD flags;
    GUID clsid;
    char name[64];
};

constexpr DWORD QVPLUGIN_TYPE_FILTER = 4;

// Flags of a node.
constexpr DWORD QVPLUGIN_FOUND = 0x3;
constexpr DWORD QVPLUGIN_TRACK = 0x4;
constexpr DWORD QVPLUGIN_SYNTHESIZER = 0x10;
constexpr DWORD QVPLUGIN_UNTESTED = 0x00200000;
constexpr DWORD QVPLUGIN_NOTRACKTEST = 0x00400000;
constexpr DWORD QVPLUGIN_REMOVED = 0x00800000;
constexpr DWORD QVPLUGIN_IGNORED = 0x01000000;
constexpr DWORD QVPLUGIN_CLASSES = 0xFF000000;

// What QvPlugIn_CreateList is asked for. Bits 24 to 31 name classes that are left out.
constexpr DWORD QVPLUGINLIST_ALWAYS = 0x1;
constexpr DWORD QVPLUGINLIST_SCAN = 0x2;
constexpr DWORD QVPLUGINLIST_NOCACHE = 0x4;
constexpr DWORD QVPLUGINLIST_INPROCESS = 0x8;
constexpr DWORD QVPLUGINLIST_NOTRACKTEST = 0x10;
constexpr DWORD QVPLUGINLIST_NOSYNTHESIZERTEST = 0x20;
constexpr DWORD QVPLUGINLIST_OWNEFFECTS = 0x1000;
constexpr DWORD QVPLUGINLIST_INSTALLEDONLY = 0x4000;
constexpr DWORD QVPLUGINLIST_REGISTERAGAIN = 0x8000;
/// What the program lists: its own effects always, no synthesizers.
constexpr DWORD QVPLUGINLIST_PROGRAM = 0x40001001;

extern "C" {
/// Sorted by name; NULL when there are none. `progress`: 0 no window, -1 the usual one, else the id of a dialog.
tQVPLUGIN_LIST_NODE* QvPlugIn_CreateList(LONG* count, DWORD flags, LONG progress);
void* QvPlugIn_FreeList(tQVPLUGIN_LIST_NODE* list);  ///< NULL
tQVPLUGIN_LIST_NODE* QvPlugIn_FindNode(tQVPLUGIN_LIST_NODE* list, GUID clsid);
HRESULT QvPlugIn_Rename(GUID clsid, LPCSTR name);
HRESULT QvPlugIn_Ignore(GUID clsid, BOOL set, DWORD mask);
HRESULT QvPlugIn_SetFlags(GUID clsid, DWORD flags, BOOL flush);
/// For a program that ends while another of its threads makes a list: what looks for effects ends, too.
void QvPlugIn_EndSearch();
}
