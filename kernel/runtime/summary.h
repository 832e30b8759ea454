#pragma once

#include "kernel/runtime/riff.h"

// The texts of a RIFF "INFO" list and the pictures of "DISP" chunks.

struct QVSUMMARYITEM {
    DWORD id;
    LPSTR text;  ///< a global block of its own, or NULL
};

struct QVSUMMARY {
    LONG count;
    QVSUMMARYITEM* items;
};

struct QVDISPITEM {
    DWORD format;
    DWORD size;
    void* data;
};

struct QVDISPLIST {
    LONG count;
    QVDISPITEM* items;  ///< the caller's array, with the formats wanted
};

extern "C" {
HRESULT QvSummary_Load(HANDLE file, QVSUMMARY* summary, const LONGLONG* bodySize);
HRESULT QvSummary_Save(HANDLE file, const QVSUMMARY* summary, DWORD* written);
HRESULT QvSummary_GetStringFromFile(HANDLE file, DWORD id, LPSTR out, LONG size, LONGLONG* remaining);
HRESULT QvSummary_Free(QVSUMMARY* summary);
LONG QvSummary_GetItemIndex(const QVSUMMARY* summary, DWORD id);
LPCSTR QvSummary_GetItemText(const QVSUMMARY* summary, DWORD id);
HRESULT QvSummary_SetItem(QVSUMMARY* summary, DWORD id, LPCSTR text);
HRESULT QvSummary_Copy(QVSUMMARY* destination, const QVSUMMARY* source);
BOOL QvSummary_Compare(const QVSUMMARY* a, const QVSUMMARY* b);
HRESULT displist_Load(HANDLE file, QVDISPLIST* list, LONGLONG* remaining);
HRESULT displist_Save(HANDLE file, const QVDISPLIST* list, DWORD* written);
QVDISPITEM* displist_GetItem(const QVDISPLIST* list, DWORD format);
HRESULT displist_Free(QVDISPLIST* list);
HBITMAP displist_CreateBitmapFromFile(LPCSTR path);
}
