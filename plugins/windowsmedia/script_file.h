#pragma once

#include "plugins/windowsmedia/encoding_records.h"

// Text files that list markers, commands and the texts of an encoding.

constexpr HRESULT QV_E_SCRIPTLINE = MakeHresult(0x8004E024);  ///< a line that nobody can read

extern "C" {
/// Adds what the file lists. What stood before a wrong line stays.
HRESULT QvWMF_ProcessScriptFile(LPCSTR path, QVASF3_PARAMS* params);
/// With markers the file begins anew; everything else goes to its end.
HRESULT QvWMF_WriteScriptFile(LPCSTR path, const QVASF3_PARAMS* params);
}
