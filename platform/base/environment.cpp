#include <unistd.h>

#include <algorithm>
#include <optional>

#include "platform/base/file.h"
#include "platform/base/native.h"
#include "platform/base/text.h"

namespace {

/// A value that is a native path arrives as the program writes paths.
std::string ShownValue(std::string_view value) {
    return IsPresentNativePath(value) ? FromNativePath(value) : TextFromOutside(value);
}

/// By its exact name, then without case.
std::optional<std::string> FindVariable(std::string_view name) {
    std::optional<std::string_view> similar;
    for (char** entry = environ; entry && *entry; ++entry) {
        const std::string_view text = *entry;
        const std::size_t end = text.find('=');
        if (end == std::string_view::npos) continue;
        if (text.substr(0, end) == name) return ShownValue(text.substr(end + 1));
        if (!similar && EqualNoCase(text.substr(0, end), name)) similar = text.substr(end + 1);
    }
    return similar ? std::optional(ShownValue(*similar)) : std::nullopt;
}

}  // namespace

DWORD ExpandEnvironmentStrings(LPCSTR text, LPSTR out, DWORD size) {
    std::string expanded;
    std::string_view rest = text;
    while (!rest.empty()) {
        const std::size_t end = rest.front() == '%' ? rest.find('%', 1) : std::string_view::npos;
        const std::optional<std::string> value =
            end == std::string_view::npos ? std::nullopt : FindVariable(rest.substr(1, end - 1));
        if (value) {
            expanded += *value;
            rest.remove_prefix(end + 1);
            continue;
        }
        const std::size_t next = std::min(rest.find('%', 1), rest.size());
        expanded += rest.substr(0, next);
        rest.remove_prefix(next);
    }
    HandOutText(expanded, out, size);
    return static_cast<DWORD>(expanded.size() + 1);
}
