#pragma once

#include <cstdarg>
#include <string>

#include "platform/base/types.h"

// The formatter behind every text that users see: '%' conversions, '$' conversions in the user's locale, and
// named tokens "$(name)". Texts from outside are always arguments of "%s", never the format.

/// Room that the exported forms without a size assume.
constexpr LONG QVPRINTF_ROOM = 2048;

extern "C" {
LONG QvVPrintF(LPSTR out, LPCSTR format, va_list arguments);
LONG QvPrintF(LPSTR out, LPCSTR format, ...);
LONG QvComposeStr(LPSTR out, LONG size, LPCSTR format, ...);
BOOL QvPrintF_AddToken(LPCSTR name, LPCSTR value);
BOOL QvPrintF_DeleteToken(LPCSTR name);
}

/// The bounded forms that our own code uses. They cut at whole characters and answer the length written.
LONG FormatText(LPSTR out, LONG size, LPCSTR format, ...);
LONG FormatTextV(LPSTR out, LONG size, LPCSTR format, va_list arguments);
/// As much as fits into QVPRINTF_ROOM.
std::string Formatted(LPCSTR format, ...);
/// Replaces "$(name)" only: for texts that may hold tokens but are no formats.
LONG ResolveTokens(LPSTR out, LONG size, LPCSTR text);

void CreateTokenList();
void DestroyTokenList();
