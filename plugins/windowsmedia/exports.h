#pragma once

#include "platform/window/window.h"
#include "plugins/windowsmedia/encoding_records.h"

// What finished files get from programs that load this library alone.

extern "C" {
/// Not offered.
HRESULT QvWMF_SaveFile(HWND parent, LPCSTR path, const QVASF3_PARAMS* params);
HRESULT QvWMF_GetFileInfo(LPCSTR path, void* information);
void QvWMF_MakeTextFromParams(QVASF3_PARAMS params, LPSTR out, LONG size);
BOOL QvWMF_MakeTextFromTemplate(const void* information, LPSTR out, LONG size);

/// Writes the record's texts, commands and markers into a film, and its index anew.
HRESULT QvWMF_ReindexFile(LPCSTR path, const QVASF3_PARAMS* params);
/// One more entry at the end of a play list. The base location gets the separator that it lacks.
HRESULT QvWMF_SaveASXFile(LPCSTR path, QVASF3_ASX_PARAMS* params);
}
