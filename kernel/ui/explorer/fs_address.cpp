#include "kernel/ui/explorer/fs_address.h"

#include <vector>

#include "kernel/ui/explorer/typed_path.h"
#include "platform/base/file.h"
#include "platform/base/text.h"

namespace {

using Components = std::vector<std::string>;

std::string JoinFrom(const Components& components, std::size_t first) {
    std::string path;
    for (std::size_t i = first; i < components.size(); ++i) path = JoinTreePath(path, components[i]);
    return path;
}

bool Is(const Components& components, std::size_t index, const std::string& name) {
    return index < components.size() && !name.empty() && EqualNoCase(components[index], name);
}

std::string NetworkForm(const std::string& path) { return "\\\\" + JoinFrom(SplitTreePath(path), 2); }

/// What a favourite or a disk stands for. Its component is "*target*".
std::string TargetOf(const std::string& component) {
    std::string target = component;
    std::erase(target, '*');
    return IsDrivePath(target) || IsNetworkPath(target) ? target : NetworkForm(target);
}

std::string FileAddress(const Components& parts, const FsNames& names) {
    if (Is(parts, 1, names.network)) return "\\\\" + JoinFrom(parts, Is(parts, 2, names.entireNetwork) ? 5 : 2);
    if (parts.size() > 2 && parts[2].starts_with('*')) return JoinTreePath(TargetOf(parts[2]), JoinFrom(parts, 3));
    if (Is(parts, 1, FAVORITES_KEY)) return "";
    if (Is(parts, 1, names.computer)) return JoinFrom(parts, 2);
    if (Is(parts, 1, names.documents)) return JoinTreePath(names.documentsFolder, JoinFrom(parts, 2));
    if (Is(parts, 1, names.extraName)) return JoinTreePath(names.extraFolder, JoinFrom(parts, 2));
    return JoinTreePath(names.desktopFolder, JoinFrom(parts, 1));
}

}  // namespace

bool IsDrivePath(std::string_view path) { return path.size() >= 2 && path[1] == ':'; }
bool IsNetworkPath(std::string_view path) { return path.starts_with("\\\\"); }

std::string FixCase(const std::string& name) {
    std::string fixed;
    for (const char* at = name.c_str(); *at;) {
        int length = 1;
        const char32_t character = DecodeCharacter(at, &length);
        if (character != UpperCaseCharacter(character)) return name;
        char encoded[4];
        const char32_t wanted = at == name.c_str() ? character : LowerCaseCharacter(character);
        fixed.append(encoded, EncodeCharacter(wanted, encoded));
        at += length;
    }
    return fixed;
}

std::string FsAddress(FsNode node, std::string_view treePath, const FsNames& names) {
    const Components parts = SplitTreePath(treePath);
    switch (node) {
        case FsNode::Root:
            return "";
        case FsNode::Desktop:
        case FsNode::Network:
        case FsNode::EntireNetwork:
            return std::string(treePath);
        case FsNode::Computer:
            return JoinFrom(parts, 1);
        case FsNode::Documents:
            return names.documentsFolder;
        case FsNode::Favorites:
            return names.favorites;
        case FsNode::Favorite:
            // A new name for a favourite is no target.
            return parts.size() > 2 && !parts[2].starts_with('*') ? JoinFrom(parts, 2) : FileAddress(parts, names);
        case FsNode::Drive:
        case FsNode::File:
        case FsNode::Share:
            return FileAddress(parts, names);
        case FsNode::Provider:
        case FsNode::Domain:
            return JoinFrom(parts, 3);
        case FsNode::Server:
            return Is(parts, 2, names.entireNetwork)
                       ? JoinFrom(parts, 3)
                       : JoinTreePath(JoinTreePath(names.provider, names.domain), JoinFrom(parts, 2));
        case FsNode::ExtraFolder:
            return names.extraFolder;
    }
    return "";
}

std::string FsAddressText(FsNode node, std::string_view treePath, const FsNames& names) {
    const std::string address = FsAddress(node, treePath, names);
    const bool isPlace = IsDrivePath(address) || IsNetworkPath(address);
    if (node == FsNode::Network || node == FsNode::Domain) return JoinFrom(SplitTreePath(address), 1);
    if (node == FsNode::EntireNetwork) return JoinFrom(SplitTreePath(address), 2);
    if (node == FsNode::Server || (node == FsNode::File && !isPlace)) return NetworkForm(address);
    return IsDrivePath(address) ? ReadablePath(address) : address;
}
