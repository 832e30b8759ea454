#pragma once

#include "platform/base/resource.h"
#include "platform/base/types.h"

// Texts and resources of a module in the user's language, and what the kernel knows of the user's locale.

using HQVLANG = struct tQVLANG*;

struct QVINTERNATIONALS {
    DWORD size;
    DWORD systemLocale;
    LONG userLanguage;
    char language[64];
    LONG languageLength;
    char englishLanguage[64];
    LONG englishLanguageLength;
    LONG countryCode;
    char country[64];
    LONG countryLength;
    char englishCountry[64];
    LONG englishCountryLength;
    char negativeSign[8];
    LONG negativeSignLength;
    char minus[8];
    LONG minusLength;
    char thousands[8];
    LONG thousandsLength;
    char decimal[8];
    LONG decimalLength;
    LONG grouping;
    LONG digits;
    LONG leadingZero;
    char timeSeparator[8];
    LONG timeSeparatorLength;
    char listSeparator[8];
    LONG listSeparatorLength;
    LONG measurement;
    char smpteWhole[8];
    LONG smpteWholeLength;
    char smpteNonDrop[8];
    LONG smpteNonDropLength;
    char smpteDrop[8];
    LONG smpteDropLength;
    char languageTag[4];
    LONG languageTagLength;
    char measureBeat[8];
    LONG measureBeatLength;
    char beatTick[8];
    LONG beatTickLength;
    DWORD reserved;
};
static_assert(sizeof(QVINTERNATIONALS) == 448);

// Items for QvGetInat.
constexpr LONG QVINAT_SYSTEMLOCALE = 0;
constexpr LONG QVINAT_USERLANGUAGE = 1;
constexpr LONG QVINAT_LANGUAGE = 2;
constexpr LONG QVINAT_ENGLISHLANGUAGE = 3;
constexpr LONG QVINAT_COUNTRYCODE = 4;
constexpr LONG QVINAT_DECIMAL = 24;
constexpr LONG QVINAT_LIST = 40;
constexpr LONG QVINAT_TIME = 60;
constexpr LONG QVINAT_SMPTEWHOLE = 100;
constexpr LONG QVINAT_SMPTENONDROP = 101;
constexpr LONG QVINAT_SMPTEDROP = 102;
constexpr LONG QVINAT_MEASUREBEAT = 120;
constexpr LONG QVINAT_BEATTICK = 121;

struct QVLANGVERSION {
    BYTE versionBlock[52];
    char languageName[64];
    DWORD characterSet;  ///< 1 SBCS, 2 DBCS, 3 UNICODE, 0 none of these
    WORD languageId;
};

extern "C" {
HRESULT QvLang_Open(HQVLANG* lang, HINSTANCE module, LANGID language, DWORD ringBytes);
HRESULT QvLang_Close(HQVLANG lang);
BOOL QvLang_UpdateKernelLCID(HQVLANG lang, LANGID language, DWORD reserved);
BOOL QvLang_ChangeLangInst(HQVLANG lang, HINSTANCE module);
HINSTANCE QvLang_InstFromLang(HQVLANG lang);
LANGID QvLang_GetLangID(HQVLANG lang);
BOOL QvLang_GetLangAbbrev(HQVLANG lang, LPSTR out, LONG size);
HINSTANCE QvFindResInstance(HQVLANG lang, LPCSTR name, LPCSTR type);
LONG QvEnumResourceLanguages(HQVLANG lang, LPCSTR name, LPSTR out, LONG size);
HRESULT QvLang_GetVersionInfo(LPCSTR path, QVLANGVERSION* version);

void* QvLoadResourceCustom(HQVLANG lang, LPCSTR name, LPCSTR type, DWORD* size);
HRSRC QvFindResource(HQVLANG lang, LPCSTR name, LPCSTR type);
HGLOBAL QvLoadResource(HQVLANG lang, HRSRC resource);
DWORD QvSizeofResource(HQVLANG lang, HRSRC resource);
LONG QvLoadString(HQVLANG lang, UINT id, LPSTR out, LONG size);

// Short-lived texts from the handle's ring buffer: copy what you keep.
LPSTR QvGetString(HQVLANG lang, UINT id);
LPSTR QvGetStringBuffer(HQVLANG lang, LONG bytes);
LPWSTR QvGetWideFromPrintString(HQVLANG lang, LPCSTR text);
LPSTR QvGetPrintFromWideString(HQVLANG lang, LPCWSTR text);
LPSTR QvGetMultiByteFromPrintString(HQVLANG lang, LPSTR text);
LPSTR QvGetPrintFromMultiByteString(HQVLANG lang, LPSTR text);

HRESULT QvLang_GetInternationals(QVINTERNATIONALS* record, LONG size);
LONG QvGetInat(LONG item, LPSTR out);
LONG QvSetLangID(LPCSTR tag);
BOOL QvLang_LoadUserLCIDMetric(LPCSTR product, DWORD version, LANGID* language);
BOOL QvLang_SaveUserLCIDMetric(LPCSTR product, DWORD version, LANGID language);
LCID QvLang_GetSystemLocale();
}

/// The record that formatting and parsing read. Filled at start-up.
const QVINTERNATIONALS& Internationals();
