#pragma once

#include <string>
#include <string_view>

// How the storage of files names its items, and where they lie: plain rules over tree paths.

enum class FsNode : int {
    Root,
    Desktop,
    Computer,
    Documents,
    Network,
    Favorites,
    Favorite,
    Drive,
    File,  ///< or a folder
    EntireNetwork,
    Provider,
    Domain,
    Server,
    Share,
    ExtraFolder,
};

inline constexpr char FAVORITES_KEY[] = "*My Favorites*";

/// Names as they stand in tree paths, and the folders behind them.
struct FsNames {
    std::string desktop, documents, favorites, entireNetwork, systemFolder;
    std::string computer, network;
    std::string extraName, extraFolder;
    std::string desktopFolder, documentsFolder;
    std::string provider, domain;  ///< of the local network
};

std::string FsAddress(FsNode node, std::string_view treePath, const FsNames& names);
/// What the address box shows: network places as the network writes them.
std::string FsAddressText(FsNode node, std::string_view treePath, const FsNames& names);

bool IsDrivePath(std::string_view path);
bool IsNetworkPath(std::string_view path);
/// A name without any small letter gets them behind its first one.
std::string FixCase(const std::string& name);
