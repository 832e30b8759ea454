#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "kernel/runtime/lang.h"
#include "platform/base/sync.h"

// What stands behind a language handle.

struct StringTable {
    const char* const* texts;
    DWORD count;
    DWORD firstId;
    /// Texts of the language module, fetched at the first request. Empty when the module has none.
    std::vector<std::unique_ptr<std::string>> translated;
};

struct tQVLANG {
    HINSTANCE module = nullptr;
    HINSTANCE languageModule = nullptr;
    bool useLanguageModule = false;
    LANGID language = 0;

    Lock lock;  ///< of the ring and the tables
    std::vector<char> ring;
    std::size_t ringPosition = 0;
    std::vector<StringTable> tables;

    HINSTANCE ModuleInUse() const { return useLanguageModule && languageModule ? languageModule : nullptr; }
};

/// Begins texts that are marked for translators. Users see them without it.
inline constexpr std::string_view TextMarker = "^*";

/// A string resource of any length without its marker. False when there is no such string.
bool LoadStringResource(HQVLANG lang, UINT id, std::string* text);
