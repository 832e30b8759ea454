#include "kernel/ui/explorer/typed_path.h"

#include <algorithm>

#include "platform/base/text.h"

namespace {

constexpr std::size_t ComponentsOfDrive = 3;  // the desktop, the computer and the drive

std::string WithoutLastBackslash(std::string_view text) {
    if (text.ends_with('\\')) text.remove_suffix(1);
    return std::string(text);
}

std::string Join(const std::vector<std::string>& components, std::size_t count) {
    std::string path;
    for (std::size_t i = 0; i < std::min(count, components.size()); ++i) path = JoinTreePath(path, components[i]);
    return path;
}

/// What follows the first backslash.
std::string_view BelowFirst(std::string_view text) {
    const std::size_t separator = text.find('\\');
    return separator == std::string_view::npos ? std::string_view() : text.substr(separator + 1);
}

}  // namespace

std::vector<std::string> SplitTreePath(std::string_view path) {
    std::vector<std::string> components;
    while (!path.empty()) {
        std::size_t end = path.front() == '*' ? path.find('*', 1) : path.find('\\');
        if (path.front() == '*' && end != std::string_view::npos) ++end;
        end = std::min(end, path.size());
        components.emplace_back(path.substr(0, end));
        path.remove_prefix(end);
        if (path.starts_with('\\')) path.remove_prefix(1);
    }
    return components;
}

std::string ParentTreePath(std::string_view path) {
    const std::vector<std::string> components = SplitTreePath(path);
    return components.empty() ? "" : Join(components, components.size() - 1);
}

std::string JoinTreePath(const std::string& above, std::string_view below) {
    if (above.empty() || below.empty()) return above + std::string(below);
    return above + '\\' + std::string(below);
}

TypedTarget ReadTypedPath(std::string_view text, std::string_view current, const TypedRoots& roots) {
    if (text.empty()) return {};
    if (text.starts_with("\\\\") && text.size() > 2) {
        const std::string share = WithoutLastBackslash(text.substr(2));
        return {JoinTreePath(JoinTreePath(roots.desktop, roots.network), share), share.substr(0, share.find('\\')),
                share};
    }
    if (text.starts_with('\\')) {
        const std::string drive = Join(SplitTreePath(current), ComponentsOfDrive);
        return {JoinTreePath(drive, WithoutLastBackslash(BelowFirst(text))), "", ""};
    }
    if (text == ".." || text.starts_with("..\\")) {
        const std::string parent = ParentTreePath(current);
        if (parent.empty()) return {};
        return {JoinTreePath(parent, WithoutLastBackslash(BelowFirst(text))), "", ""};
    }
    const std::string name = WithoutLastBackslash(text);
    if (name.size() < 2 || name[1] != ':') return {JoinTreePath(std::string(current), name), "", ""};
    std::string path = JoinTreePath(JoinTreePath(roots.desktop, roots.computer), name);
    if (EqualNoCase(path, std::string(current))) path.clear();
    return {std::move(path), "", ""};
}

TypedPatterns SplitPatterns(std::string_view text) {
    const std::size_t wildcard = text.find_first_of("*;?");
    if (wildcard == std::string_view::npos) return {std::string(text), {}};
    const std::size_t separator = text.find_last_of(text.find('/') == std::string_view::npos ? ":\\" : "/", wildcard);
    TypedPatterns result;
    if (separator != std::string_view::npos) {
        const bool isRoot = separator == 0 || text[separator] == ':';
        result.folder = text.substr(0, isRoot ? separator + 1 : separator);
        text.remove_prefix(separator + 1);
    }
    while (!text.empty()) {
        const std::size_t end = std::min(text.find(';'), text.size());
        if (end) result.patterns.push_back(FoldCase(text.substr(0, end)));
        text.remove_prefix(std::min(end + 1, text.size()));
    }
    return result;
}
