#pragma once

#include "kernel/runtime/kernel_state.h"

// Compiled-in texts by id, replaced by those of the language module where it has them.

constexpr UINT QVKERNEL_FIRSTSTRING = 4000;
constexpr UINT QVKERNEL_STRINGCOUNT = 356;

extern "C" {
HRESULT QvLang_AddStringTable(HQVLANG lang, const char* const* texts, DWORD count, DWORD firstId);
void QvLang_DestroyStringTables(HQVLANG lang);
/// Valid until the tables are destroyed.
LPCSTR QvGetString2(HQVLANG lang, UINT id);
LONG QvLoadString2(HQVLANG lang, UINT id, LPSTR out, LONG size);
}

/// The kernel's own texts in the order of their ids, 4000 to 4355.
extern const LPCSTR* const KernelStrings;
/// One of them, in the user's language.
inline LPCSTR KernelText(UINT id) { return QvGetString2(KernelLanguage(), id); }
