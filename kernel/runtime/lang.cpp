#include "kernel/runtime/lang.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <mutex>
#include <new>
#include <string_view>

#include "kernel/runtime/file_version.h"
#include "kernel/runtime/kernel_state.h"
#include "kernel/runtime/lang_record.h"
#include "kernel/runtime/numtext.h"
#include "kernel/runtime/path.h"
#include "kernel/runtime/printf.h"
#include "kernel/runtime/registry.h"
#include "kernel/runtime/strings.h"
#include "platform/base/locale.h"
#include "platform/base/module.h"
#include "platform/base/text.h"

namespace {

constexpr DWORD RingBytes = 8192;
constexpr DWORD SmallestRing = 2048;
constexpr std::size_t RingReserve = 1024;

char emptyText[4];  // what a handle without a ring hands out: long enough for a UTF-16 terminator

QVINTERNATIONALS internationals;

// ---- Ring

/// NULL for what exceeds the whole ring.
char* TakeSlot(HQVLANG lang, std::size_t bytes) {
    std::lock_guard guard(lang->lock);
    if (bytes > lang->ring.size()) return nullptr;
    if (lang->ringPosition > lang->ring.size() - RingReserve || lang->ringPosition + bytes > lang->ring.size())
        lang->ringPosition = 0;
    char* slot = lang->ring.data() + lang->ringPosition;
    lang->ringPosition += (bytes + 4) & ~std::size_t{3};
    return slot;
}

LPSTR HandOut(HQVLANG lang, std::string_view text) {
    if (!lang) return emptyText;
    const std::size_t length = CutAtCharacter(text, lang->ring.size() - 1);
    char* slot = TakeSlot(lang, length + 1);
    std::memcpy(slot, text.data(), length);
    slot[length] = 0;
    return slot;
}

// ---- Language module

/// "tool.exe" has its texts in "tool.LNG" beside it. Only the file name counts: folders may hold dots.
std::string LanguageModulePath(HINSTANCE module) {
    std::string path = ModulePath(module);
    if (path.empty()) return path;
    const std::size_t dot = path.rfind('.');
    if (dot != std::string::npos && dot >= FolderPart(path).size()) path.resize(dot);
    return path + ".LNG";
}

// ---- Locale

template <std::size_t Size>
void ReadLocaleText(LCTYPE type, char (&out)[Size], LONG& length) {
    length = std::max(GetLocaleInfo(LOCALE_USER_DEFAULT, type, out, Size) - 1, 0);
}

LONG ReadLocaleNumber(LCTYPE type) {
    char text[16] = "";
    GetLocaleInfo(LOCALE_USER_DEFAULT, type, text, sizeof text);
    return std::atoi(text);
}

template <std::size_t Size>
void SetText(char (&out)[Size], LONG& length, const char* text) {
    lstrcpyn(out, text, Size);
    length = lstrlen(out);
}

void RegisterLabel(const char* token, UINT format, const char* first, const char* second, const char* third) {
    char label[128];
    FormatText(label, sizeof label, KernelText(format), first, second, third);
    QvPrintF_AddToken(token, label);
}

void RebuildInternationals() {
    QVINTERNATIONALS user{};
    user.size = sizeof user;
    user.systemLocale = GetSystemDefaultLCID();
    user.userLanguage = ReadLocaleNumber(LOCALE_ILANGUAGE);
    user.countryCode = ReadLocaleNumber(LOCALE_ICOUNTRY);
    user.grouping = ReadLocaleNumber(LOCALE_SGROUPING);
    user.digits = ReadLocaleNumber(LOCALE_IDIGITS);
    user.leadingZero = ReadLocaleNumber(LOCALE_ILZERO);
    user.measurement = ReadLocaleNumber(LOCALE_IMEASURE);
    ReadLocaleText(LOCALE_SLANGUAGE, user.language, user.languageLength);
    ReadLocaleText(LOCALE_SENGLANGUAGE, user.englishLanguage, user.englishLanguageLength);
    ReadLocaleText(LOCALE_SCOUNTRY, user.country, user.countryLength);
    ReadLocaleText(LOCALE_SENGCOUNTRY, user.englishCountry, user.englishCountryLength);
    ReadLocaleText(LOCALE_SNEGATIVESIGN, user.negativeSign, user.negativeSignLength);
    ReadLocaleText(LOCALE_STHOUSAND, user.thousands, user.thousandsLength);
    ReadLocaleText(LOCALE_SDECIMAL, user.decimal, user.decimalLength);
    ReadLocaleText(LOCALE_STIME, user.timeSeparator, user.timeSeparatorLength);
    ReadLocaleText(LOCALE_SLIST, user.listSeparator, user.listSeparatorLength);
    SetText(user.minus, user.minusLength, "-");
    SetText(user.smpteWhole, user.smpteWholeLength, ":");
    SetText(user.smpteNonDrop, user.smpteNonDropLength, ".");
    SetText(user.smpteDrop, user.smpteDropLength, ",");
    SetText(user.measureBeat, user.measureBeatLength, ".");
    SetText(user.beatTick, user.beatTickLength, ".");
    internationals = user;

    QvPrintF_AddToken("SMPTE.Whole", user.smpteWhole);
    QvPrintF_AddToken("SMPTE.NonDrop", user.smpteNonDrop);
    QvPrintF_AddToken("SMPTE.Drop", user.smpteDrop);
    RegisterLabel("SMPTE.Label.NonDrop", 4292, user.smpteWhole, user.smpteWhole, user.smpteNonDrop);
    RegisterLabel("SMPTE.Label.Drop", 4292, user.smpteWhole, user.smpteWhole, user.smpteDrop);
    RegisterLabel("SMPTE.Label.NonDrop.Full", 4293, user.smpteWhole, user.smpteWhole, user.smpteNonDrop);
    RegisterLabel("SMPTE.Label.Drop.Full", 4293, user.smpteWhole, user.smpteWhole, user.smpteDrop);
    QvPrintF_AddToken("m.b", user.measureBeat);
    QvPrintF_AddToken("b.t", user.beatTick);
    RegisterLabel("MusicTime.Label", 4294, user.measureBeat, user.beatTick, "");
    RegisterLabel("MusicTime.Label.Full", 4295, user.measureBeat, user.beatTick, "");
}

std::string LanguageKey(LPCSTR product, DWORD version) { return VersionKey(ProductsKey, product, version) + "\\Lang"; }

}  // namespace

const QVINTERNATIONALS& Internationals() { return internationals; }

HRESULT QvLang_Open(HQVLANG* out, HINSTANCE module, LANGID language, DWORD ringBytes) {
    *out = nullptr;
    std::unique_ptr<tQVLANG> lang(new (std::nothrow) tQVLANG);
    if (!lang) return E_OUTOFMEMORY;
    try {
        lang->ring.resize(ringBytes == 0 ? RingBytes : std::max(ringBytes, SmallestRing));
    } catch (const std::bad_alloc&) {
        return E_OUTOFMEMORY;
    }
    lang->module = module;
    lang->language = language;
    if (const std::string path = LanguageModulePath(module); !path.empty())
        lang->languageModule = LoadLibrary(path.c_str());
    *out = lang.release();
    return S_OK;
}

HRESULT QvLang_Close(HQVLANG lang) {
    if (!lang) return S_OK;
    if (lang->languageModule && lang->languageModule != lang->module) FreeLibrary(lang->languageModule);
    delete lang;
    return S_OK;
}

BOOL QvLang_UpdateKernelLCID(HQVLANG lang, LANGID language, DWORD) {
    const HQVLANG kernel = KernelLanguage();
    if (!lang || !kernel) return FALSE;
    if (language) lang->language = kernel->language = language;
    lang->useLanguageModule = kernel->useLanguageModule = PRIMARYLANGID(lang->language) != LANG_ENGLISH;
    return TRUE;
}

BOOL QvLang_ChangeLangInst(HQVLANG lang, HINSTANCE module) {
    const HQVLANG kernel = KernelLanguage();
    if (!lang || !kernel) return FALSE;
    if (module) lang->languageModule = kernel->languageModule = module;
    return TRUE;
}

HINSTANCE QvLang_InstFromLang(HQVLANG lang) { return lang->ModuleInUse() ? lang->ModuleInUse() : lang->module; }

LANGID QvLang_GetLangID(HQVLANG lang) { return lang ? lang->language : 0; }

BOOL QvLang_GetLangAbbrev(HQVLANG lang, LPSTR out, LONG size) {
    if (!lang) return FALSE;
    GetLocaleInfo(lang->language, LOCALE_SABBREVLANGNAME, out, size);
    return TRUE;
}

HINSTANCE QvFindResInstance(HQVLANG lang, LPCSTR name, LPCSTR type) {
    const HINSTANCE inUse = lang->ModuleInUse();
    return inUse && FindResourceEx(inUse, type, name, lang->language) ? inUse : lang->module;
}

LONG QvEnumResourceLanguages(HQVLANG lang, LPCSTR name, LPSTR out, LONG size) {
    if (size > 0) *out = 0;
    if (!lang->ModuleInUse()) return 0;
    std::string names;
    const auto add = [](HMODULE, LPCSTR, LPCSTR, LANGID language, LONG_PTR data) -> BOOL {
        char tag[10] = "";
        GetLocaleInfo(language, LOCALE_SABBREVLANGNAME, tag, sizeof tag);
        auto& list = *reinterpret_cast<std::string*>(data);
        if (!list.empty()) list += ',';
        list += tag;
        return TRUE;
    };
    EnumResourceLanguages(lang->ModuleInUse(), RT_VERSION, name, add, reinterpret_cast<LONG_PTR>(&names));
    lstrcpyn(out, names.c_str(), size);
    return static_cast<LONG>(names.size());
}

HRESULT QvLang_GetVersionInfo(LPCSTR path, QVLANGVERSION* version) {
    *version = {};
    const FileVersion block(path);
    if (block.Data().empty()) return E_FAIL;
    std::memcpy(version->versionBlock, block.Data().data(),
                std::min(sizeof version->versionBlock, block.Data().size()));
    if (const char* text = block.Text("QvLangID")) {
        static constexpr std::string_view Kinds[] = {"SBCS", "DBCS", "UNICODE"};
        for (DWORD i = 0; i < std::size(Kinds); ++i)
            if (std::string_view(text).starts_with(Kinds[i])) version->characterSet = i + 1;
        if (const char* colon = std::strchr(text, ':'))
            version->languageId = static_cast<WORD>(QvHexToDWordToken(colon + 1, nullptr));
    }
    const char* name = block.Text("QvLangName");
    if (!name) return E_NOTIMPL;
    lstrcpyn(version->languageName, name, sizeof version->languageName);
    return S_OK;
}

void* QvLoadResourceCustom(HQVLANG lang, LPCSTR name, LPCSTR type, DWORD* size) {
    *size = 0;
    const HINSTANCE module = QvFindResInstance(lang, name, type);
    const HRSRC resource =
        module == lang->module ? FindResource(module, name, type) : FindResourceEx(module, type, name, lang->language);
    if (!resource) return nullptr;
    *size = SizeofResource(module, resource);
    return LockResource(LoadResource(module, resource));
}

HRSRC QvFindResource(HQVLANG lang, LPCSTR name, LPCSTR type) {
    if (const HINSTANCE inUse = lang->ModuleInUse()) {
        if (const HRSRC resource = FindResourceEx(inUse, type, name, lang->language)) return resource;
    }
    return FindResource(lang->module, name, type);
}

HGLOBAL QvLoadResource(HQVLANG lang, HRSRC resource) { return LoadResource(QvLang_InstFromLang(lang), resource); }
DWORD QvSizeofResource(HQVLANG lang, HRSRC resource) { return SizeofResource(QvLang_InstFromLang(lang), resource); }

bool LoadStringResource(HQVLANG lang, UINT id, std::string* text) {
    const HRSRC resource = QvFindResource(lang, MAKEINTRESOURCE(id / 16 + 1), RT_STRING);
    if (!resource) return false;
    const auto* unit = static_cast<const WORD*>(LockResource(QvLoadResource(lang, resource)));
    const WORD* end = unit + QvSizeofResource(lang, resource) / sizeof(WORD);
    for (UINT i = 0; i < id % 16 && unit < end; ++i) unit += *unit + 1;
    if (unit >= end || *unit > end - unit - 1) return false;
    *text = FromWide({reinterpret_cast<const WCHAR*>(unit + 1), *unit});
    if (text->starts_with(TextMarker)) text->erase(0, TextMarker.size());
    return true;
}

LONG QvLoadString(HQVLANG lang, UINT id, LPSTR out, LONG size) {
    if (size <= 0) return 0;
    *out = 0;
    std::string text;
    if (LoadStringResource(lang, id, &text)) lstrcpyn(out, text.c_str(), size);
    return lstrlen(out);
}

LPSTR QvGetString(HQVLANG lang, UINT id) {
    std::string text;
    if (lang) LoadStringResource(lang, id, &text);
    return HandOut(lang, text);
}

LPSTR QvGetStringBuffer(HQVLANG lang, LONG bytes) {
    if (!lang || bytes < 0) return nullptr;
    char* slot = TakeSlot(lang, static_cast<std::size_t>(bytes));
    if (slot && bytes == 0) *slot = 0;
    return slot;
}

LPWSTR QvGetWideFromPrintString(HQVLANG lang, LPCSTR text) {
    if (!lang) return reinterpret_cast<LPWSTR>(emptyText);
    const std::u16string wide = ToWide(text);
    const std::size_t length = std::min(wide.size(), lang->ring.size() / sizeof(WCHAR) - 1);
    auto* slot = reinterpret_cast<LPWSTR>(TakeSlot(lang, (length + 1) * sizeof(WCHAR)));
    std::copy_n(wide.data(), length, slot);
    slot[length] = 0;
    return slot;
}

LPSTR QvGetPrintFromWideString(HQVLANG lang, LPCWSTR text) { return HandOut(lang, FromWide(text)); }
LPSTR QvGetMultiByteFromPrintString(HQVLANG lang, LPSTR text) { return lang ? text : emptyText; }
LPSTR QvGetPrintFromMultiByteString(HQVLANG lang, LPSTR text) { return lang ? text : emptyText; }

HRESULT QvLang_GetInternationals(QVINTERNATIONALS* record, LONG size) {
    if (!record) {
        RebuildInternationals();
        return S_OK;
    }
    if (size < static_cast<LONG>(sizeof record->size)) return S_OK;
    const DWORD copied = std::min<DWORD>(size, sizeof internationals);
    std::memset(record, 0, size);
    std::memcpy(record, &internationals, copied);
    record->size = copied;
    return S_OK;
}

LONG QvGetInat(LONG item, LPSTR out) {
    if (out) *out = 0;
    const QVINTERNATIONALS& user = internationals;
    const auto text = [out](const char* value, LONG length) {
        if (out) std::memcpy(out, value, static_cast<std::size_t>(length) + 1);
        return length;
    };
    switch (item) {
        case QVINAT_SYSTEMLOCALE:
            return static_cast<LONG>(user.systemLocale);
        case QVINAT_USERLANGUAGE:
            return user.userLanguage;
        case QVINAT_COUNTRYCODE:
            return user.countryCode;
        case QVINAT_LANGUAGE:
            return text(user.language, user.languageLength);
        case QVINAT_ENGLISHLANGUAGE:
            return text(user.englishLanguage, user.englishLanguageLength);
        case QVINAT_DECIMAL:
            return text(user.decimal, user.decimalLength);
        case QVINAT_LIST:
            return text(user.listSeparator, user.listSeparatorLength);
        case QVINAT_TIME:
            return text(user.timeSeparator, user.timeSeparatorLength);
        case QVINAT_SMPTEWHOLE:
            return text(user.smpteWhole, user.smpteWholeLength);
        case QVINAT_SMPTENONDROP:
            return text(user.smpteNonDrop, user.smpteNonDropLength);
        case QVINAT_SMPTEDROP:
            return text(user.smpteDrop, user.smpteDropLength);
        case QVINAT_MEASUREBEAT:
            return text(user.measureBeat, user.measureBeatLength);
        case QVINAT_BEATTICK:
            return text(user.beatTick, user.beatTickLength);
        default:
            return 0;
    }
}

LONG QvSetLangID(LPCSTR tag) {
    SetText(internationals.languageTag, internationals.languageTagLength, tag && *tag ? tag : "ENU");
    return internationals.languageTagLength;
}

BOOL QvLang_LoadUserLCIDMetric(LPCSTR product, DWORD version, LANGID* language) {
    const UniqueKey key = OpenKey(HKEY_LOCAL_MACHINE, LanguageKey(product, version));
    DWORD type = 0, value = 0, size = sizeof value;
    if (RegQueryValueEx(key.get(), "ULangID", nullptr, &type, reinterpret_cast<BYTE*>(&value), &size) !=
            ERROR_SUCCESS ||
        type != REG_DWORD)
        return FALSE;
    *language = MAKELANGID(PRIMARYLANGID(static_cast<LANGID>(value)), SUBLANG_DEFAULT);
    return TRUE;
}

BOOL QvLang_SaveUserLCIDMetric(LPCSTR product, DWORD version, LANGID language) {
    const UniqueKey key = CreateKey(HKEY_LOCAL_MACHINE, LanguageKey(product, version));
    return StoreNumber(key.get(), "ULangID", language) == ERROR_SUCCESS;
}

LCID QvLang_GetSystemLocale() {
    const UniqueKey key = OpenKey(HKEY_LOCAL_MACHINE, "System\\CurrentControlSet\\Control\\Nls\\Locale");
    for (const char* name : {"", "(Default)"}) {
        char text[32] = "";
        DWORD type = 0, size = sizeof text - 1;
        if (RegQueryValueEx(key.get(), name, nullptr, &type, reinterpret_cast<BYTE*>(text), &size) != ERROR_SUCCESS)
            continue;
        const LCID locale = QvHexToDWordToken(text, nullptr);
        return IsValidLocale(locale, LCID_INSTALLED) ? locale : 0;
    }
    return 0;
}
