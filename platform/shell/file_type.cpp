#include "platform/shell/file_type.h"

#include <algorithm>
#include <cstdlib>
#include <fstream>
#include <iterator>
#include <map>
#include <mutex>
#include <vector>

#include "platform/base/sync.h"
#include "platform/base/text.h"

namespace {

/// The user's own folder comes first.
std::vector<std::string> MimeFolders() {
    const auto variable = [](const char* name, std::string otherwise) {
        const char* const value = std::getenv(name);
        return value && *value ? std::string(value) : std::move(otherwise);
    };
    std::vector<std::string> folders{variable("XDG_DATA_HOME", variable("HOME", "") + "/.local/share") + "/mime/"};
    std::string rest = variable("XDG_DATA_DIRS", "/usr/local/share:/usr/share");
    for (std::size_t end = 0; end != std::string::npos; rest.erase(0, end + 1)) {
        end = rest.find(':');
        if (end != 0) folders.push_back(rest.substr(0, end) + "/mime/");
        if (end == std::string::npos) break;
    }
    return folders;
}

/// Media types by extension in lower case, from lines like "50:audio/x-wav:*.wav", the weightiest first.
std::map<std::string, std::string, std::less<>> ReadExtensions() {
    std::map<std::string, std::string, std::less<>> types;
    for (const std::string& folder : MimeFolders()) {
        std::ifstream file(folder + "globs2");
        for (std::string line; std::getline(file, line);) {
            const std::size_t type = line.find(':') + 1;
            const std::size_t pattern = line.find(':', type) + 1;
            if (!type || !pattern || line.compare(pattern, 2, "*.") != 0) continue;
            const std::string extension = line.substr(pattern + 2, line.find(':', pattern) - pattern - 2);
            if (extension.find_first_of("*?[.") == std::string::npos)
                types.emplace(FoldCase(extension), line.substr(type, pattern - type - 1));
        }
    }
    types["mod"] = "video/mpeg";  // of cameras, and no longer the music of old computers
    return types;
}

std::string WithoutEntities(std::string text) {
    constexpr std::pair<std::string_view, char> Entities[] = {
        {"&lt;", '<'}, {"&gt;", '>'}, {"&quot;", '"'}, {"&apos;", '\''}, {"&amp;", '&'}};
    for (const auto& [entity, character] : Entities)
        for (std::size_t at = 0; (at = text.find(entity, at)) != std::string::npos; ++at)
            text.replace(at, entity.size(), 1, character);
    return text;
}

/// The description without a language is the English one.
std::string ReadName(const std::string& mediaType) {
    constexpr std::string_view Open = "<comment>", Close = "</comment>";
    for (const std::string& folder : MimeFolders()) {
        std::ifstream file(folder + mediaType + ".xml");
        const std::string text{std::istreambuf_iterator<char>(file), {}};
        const std::size_t start = text.find(Open);
        const std::size_t end = text.find(Close, start);
        if (start != std::string::npos && end != std::string::npos)
            return WithoutEntities(text.substr(start + Open.size(), end - start - Open.size()));
    }
    return {};
}

}  // namespace

FileType LookUpFileType(std::string_view extension) {
    static Lock lock;
    static std::map<std::string, FileType> known;
    const std::string key = FoldCase(extension);
    const std::lock_guard guard(lock);
    if (const auto found = known.find(key); found != known.end()) return found->second;
    static const auto types = ReadExtensions();
    FileType type;
    if (const auto found = types.find(key); found != types.end()) type = {found->second, ReadName(found->second)};
    return known[key] = type;
}
