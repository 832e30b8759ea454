#include "platform/shell/shell_link.h"

#include <algorithm>

#include "platform/base/file.h"
#include "platform/base/text.h"

namespace {

constexpr char Mark[] = "Tarvex shortcut\n";
constexpr std::size_t MarkLength = sizeof Mark - 1;
constexpr DWORD Longest = 4096;

}  // namespace

std::optional<std::string> ReadShellLink(const std::string& path) {
    if (!EqualNoCase(path.substr(path.size() - std::min<std::size_t>(path.size(), 4)), SHORTCUT_EXTENSION))
        return std::nullopt;
    const UniqueFile file(CreateFile(path.c_str(), GENERIC_READ, FILE_SHARE_READ, nullptr, OPEN_EXISTING, 0, nullptr));
    std::string text(MarkLength + Longest, '\0');
    DWORD read = 0;
    if (!file || !ReadFile(file.get(), text.data(), static_cast<DWORD>(text.size()), &read, nullptr))
        return std::nullopt;
    text.resize(read);
    if (!text.starts_with(Mark)) return std::nullopt;
    text.erase(0, MarkLength);
    text.resize(std::min(text.find_first_of(std::string("\n\0", 2)), text.size()));
    if (text.empty() || !IsValidUtf8(text)) return std::nullopt;
    return text;
}

bool WriteShellLink(const std::string& path, const std::string& target) {
    if (target.empty() || target.size() > Longest - 1) return false;
    UniqueFile file(CreateFile(path.c_str(), GENERIC_WRITE, 0, nullptr, CREATE_NEW, 0, nullptr));
    const std::string text = Mark + target + '\n';
    DWORD written = 0;
    if (!file) return false;
    const bool isWhole = WriteFile(file.get(), text.data(), static_cast<DWORD>(text.size()), &written, nullptr);
    file.reset();
    if (!isWhole) DeleteFile(path.c_str());
    return isWhole;
}
