#include <algorithm>
#include <cstdlib>

#include "platform/base/file.h"
#include "platform/base/native.h"
#include "platform/base/registry.h"
#include "platform/base/text.h"

// INI files: [section] lines, key=value lines, comments behind ';'.

namespace {

/// Larger ones are no INI files.
constexpr LONGLONG LargestFile = 16 << 20;

std::string ReadText(LPCSTR path) {
    const UniqueFile file(
        CreateFile(path, GENERIC_READ, FILE_SHARE_READ | FILE_SHARE_WRITE, nullptr, OPEN_EXISTING, 0, nullptr));
    const LONGLONG size = file ? GetFileSize64(file.get()) : 0;
    if (size <= 0 || size > LargestFile) return {};
    std::string text(static_cast<std::size_t>(size), '\0');
    DWORD read = 0;
    ReadFile(file.get(), text.data(), static_cast<DWORD>(size), &read, nullptr);
    text.resize(read);
    return TextOfFile(text);
}

std::string_view Trimmed(std::string_view text) {
    constexpr std::string_view Blanks = " \t\r";
    const std::size_t start = std::min(text.find_first_not_of(Blanks), text.size());
    return text.substr(start, text.find_last_not_of(Blanks) + 1 - start);
}

std::string_view WithoutQuotes(std::string_view text) {
    const bool isQuoted = text.size() >= 2 && (text[0] == '"' || text[0] == '\'') && text.back() == text[0];
    return isQuoted ? text.substr(1, text.size() - 2) : text;
}

/// Only the first section of a name counts.
bool FindValue(std::string_view text, std::string_view section, std::string_view key, std::string* value) {
    bool isInside = false;
    while (!text.empty()) {
        const std::size_t end = std::min(text.find('\n'), text.size());
        const std::string_view line = Trimmed(text.substr(0, end));
        text.remove_prefix(std::min(end + 1, text.size()));
        if (line.starts_with('[')) {
            if (isInside) return false;
            isInside = EqualNoCase(Trimmed(line.substr(1, line.find(']') - 1)), section);
            continue;
        }
        const std::size_t sign = line.find('=');
        if (!isInside || line.starts_with(';') || sign == std::string_view::npos) continue;
        if (!EqualNoCase(Trimmed(line.substr(0, sign)), key)) continue;
        *value = WithoutQuotes(Trimmed(line.substr(sign + 1)));
        return true;
    }
    return false;
}

std::string SystemProfile() { return ConfigFolder() + "/WIN.INI"; }

}  // namespace

DWORD GetPrivateProfileString(LPCSTR section, LPCSTR key, LPCSTR fallback, LPSTR out, DWORD size, LPCSTR path) {
    if (size == 0) return 0;
    std::string value = fallback ? fallback : "";
    FindValue(ReadText(path), section, key, &value);
    value.resize(CutAtCharacter(value, size - 1));
    return HandOutText(value, out, size);
}

UINT GetPrivateProfileInt(LPCSTR section, LPCSTR key, int fallback, LPCSTR path) {
    std::string value;
    if (!FindValue(ReadText(path), section, key, &value)) return static_cast<UINT>(fallback);
    return static_cast<UINT>(std::strtoll(value.c_str(), nullptr, 10));
}

DWORD GetProfileString(LPCSTR section, LPCSTR key, LPCSTR fallback, LPSTR out, DWORD size) {
    return GetPrivateProfileString(section, key, fallback, out, size, SystemProfile().c_str());
}

UINT GetProfileInt(LPCSTR section, LPCSTR key, int fallback) {
    return GetPrivateProfileInt(section, key, fallback, SystemProfile().c_str());
}
