#include "kernel/runtime/strings.h"

#include <algorithm>
#include <mutex>

#include "kernel/runtime/lang_record.h"
#include "platform/base/text.h"

namespace {

LPCSTR UnknownText(UINT id) {
    thread_local char text[64];
    FormatBounded(text, sizeof text, "QvGetString2(uId=%d, ERROR)", id);
    return text;
}

/// Empty texts aren't kept: the next request asks again.
LPCSTR Translate(HQVLANG lang, StringTable& table, UINT id) {
    std::unique_ptr<std::string>& kept = table.translated[id - table.firstId];
    if (kept) return kept->c_str();
    std::string text;
    LoadStringResource(lang, id, &text);
    if (const char* compiledIn = table.texts[id - table.firstId]; text.empty() && compiledIn) text = compiledIn;
    if (text.empty()) return nullptr;
    kept = std::make_unique<std::string>(std::move(text));
    return kept->c_str();
}

}  // namespace

HRESULT QvLang_AddStringTable(HQVLANG lang, const char* const* texts, DWORD count, DWORD firstId) {
    if (!lang) return E_INVALIDARG;
    std::lock_guard guard(lang->lock);
    for (const StringTable& table : lang->tables)
        if (firstId < table.firstId + table.count && table.firstId < firstId + count) return E_INVALIDARG;
    StringTable& table = lang->tables.emplace_back(StringTable{texts, count, firstId, {}});
    if (lang->languageModule) table.translated.resize(count);
    return S_OK;
}

void QvLang_DestroyStringTables(HQVLANG lang) {
    if (!lang) return;
    std::lock_guard guard(lang->lock);
    lang->tables.clear();
}

LPCSTR QvGetString2(HQVLANG lang, UINT id) {
    if (!lang) return nullptr;
    std::lock_guard guard(lang->lock);
    if (lang->tables.empty()) return nullptr;
    for (StringTable& table : lang->tables) {
        if (id < table.firstId || id - table.firstId >= table.count) continue;
        return table.translated.empty() ? table.texts[id - table.firstId] : Translate(lang, table, id);
    }
    return UnknownText(id);
}

LONG QvLoadString2(HQVLANG lang, UINT id, LPSTR out, LONG size) {
    if (!out || size <= 0) return 0;
    *out = 0;
    LPCSTR text = QvGetString2(lang, id);
    if (!text) return 0;
    lstrcpyn(out, text, size);
    return size;
}
