#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cctype>
#include <charconv>
#include <climits>
#include <cstdlib>
#include <optional>
#include <vector>

#include "platform/base/file.h"
#include "platform/base/folder_list.h"
#include "platform/base/held_names.h"
#include "platform/base/mounted_address.h"
#include "platform/base/native.h"
#include "platform/base/slow_work.h"
#include "platform/base/text.h"

namespace {

/// Where a path leads: from a folder on the disk through names as the program sees them.
struct Route {
    std::string folder;  ///< native; empty for the root
    std::vector<std::string_view> names;
};

bool IsMissing(const std::string& native) {
    struct stat facts;
    return lstat(native.c_str(), &facts) != 0 && (errno == ENOENT || errno == ENOTDIR || errno == ENAMETOOLONG);
}

/// Nothing, with the last error set, when it has been deleted.
std::optional<std::string> CurrentFolder() {
    char folder[PATH_MAX];
    if (!getcwd(folder, sizeof folder) || folder[0] != '/') {
        SetLastError(ERROR_PATH_NOT_FOUND);
        return std::nullopt;
    }
    return folder == std::string_view("/") ? std::string() : folder;
}

void DropLastName(std::string& folder) { folder.resize(std::min(folder.rfind('/'), folder.size())); }

/// "." and ".." are worked out by their text.
void Follow(Route& route, std::string_view names) {
    while (!names.empty()) {
        const std::size_t end = std::min(names.find_first_of("\\/"), names.size());
        const std::string_view name = names.substr(0, end);
        names.remove_prefix(std::min(end + 1, names.size()));
        if (name.empty() || name == ".") continue;
        if (name != "..") {
            route.names.push_back(name);
        } else if (!route.names.empty()) {
            route.names.pop_back();
        } else {
            DropLastName(route.folder);
        }
    }
}

/// As much of a native path as is there stands for itself, whatever its names hold.
Route RouteOfNativePath(std::string_view path) {
    std::string known(path);
    while (!known.empty() && IsMissing(known)) DropLastName(known);
    Route route;
    const std::string_view rest = path.substr(known.size());
    while (known.ends_with('/')) known.pop_back();
    route.folder = std::move(known);
    Follow(route, rest);
    return route;
}

bool HasDrive(std::string_view path) { return path.size() >= 2 && path[1] == ':'; }

/// Other drives and other computers aren't there.
bool LeadsElsewhere(std::string_view path) {
    return path.starts_with("\\\\") || (HasDrive(path) && path[0] != 'C' && path[0] != 'c');
}

/// Nothing, with the last error set, where no path can lead.
std::optional<Route> RouteOf(std::string_view path) {
    if (path.find('\0') != std::string_view::npos) {
        SetLastError(ERROR_INVALID_NAME);
        return std::nullopt;
    }
    if (path.starts_with('/')) return RouteOfNativePath(path);
    if (path.empty() || LeadsElsewhere(path)) {
        SetLastError(ERROR_PATH_NOT_FOUND);
        return std::nullopt;
    }
    Route route;
    if (!HasDrive(path) && !path.starts_with('\\')) {
        std::optional<std::string> current = CurrentFolder();
        if (!current) return std::nullopt;
        route.folder = *std::move(current);
    }
    Follow(route, path.substr(HasDrive(path) ? 2 : 0));
    return route;
}

std::string OrRoot(std::string folder) { return folder.empty() ? "/" : folder; }

constexpr std::string_view FileScheme = "file:";

/// KDE writes 'mtp:/Phone/Films' where there is no server.
bool IsAddress(std::string_view text) {
    const std::size_t slash = text.find('/');
    return slash != std::string_view::npos && text.substr(0, slash).ends_with(':');
}

/// The name of a folder can look like the beginning of an address, or like a drive: "Live:/a.wav".
bool BeginsWithFolder(std::string_view text, const std::string& current) {
    const std::string_view name = text.substr(0, text.find('/'));
    if (!name.ends_with(':') || text.substr(name.size()).starts_with("//")) return false;
    return AskSlowDisk(LongestDiskAnswer, [path = current + FromNativePath(name)] { return IsFolder(path); }) == true;
}

bool IsThisComputer(std::string_view name) {
    char own[HOST_NAME_MAX + 1]{};
    gethostname(own, sizeof own - 1);
    return name.empty() || EqualNoCase(name, "localhost") || EqualNoCase(name, own);
}

/// The native path behind the address of a file, as browsers and file managers hand them out; empty for anything else.
std::string FileOfAddress(std::string_view address) {
    if (!address.starts_with(FileScheme)) return {};
    address.remove_prefix(FileScheme.size());
    const std::size_t path = address.starts_with("//") ? std::min(address.find('/', 2), address.size()) : 0;
    if (path > 0 && !IsThisComputer(address.substr(2, path - 2))) return {};
    return address.substr(path).starts_with('/') ? WithoutEscapes(address.substr(path)) : "";
}

/// What isn't mounted is a path of another computer, where nothing can be made. Nobody would look for films in a folder
/// "smb:".
std::string PathOfAddress(const std::string& address) {
    if (!address.starts_with(FileScheme)) {  // desktops take those of other computers for files of this one
        std::optional<std::string> mounted = MountedPath(address);
        if (!mounted) mounted = MountedByKde(address);
        if (mounted) return FromNativePath(*mounted);
    }
    const std::size_t server = std::min(address.find_first_not_of('/', address.find('/')), address.size());
    std::string path = "//" + WithoutEscapes(address.substr(server));
    std::ranges::replace(path, '/', '\\');
    return path;
}

}  // namespace

std::string ToNativePath(std::string_view path, PathUse use) {
    const std::optional<Route> route = RouteOf(path);
    if (!route) return {};
    if (!std::ranges::all_of(route->names, CanBeHeld)) {
        SetLastError(ERROR_INVALID_NAME);
        return {};
    }
    std::string asWritten = route->folder;
    for (const std::string_view name : route->names) asWritten.append("/").append(NameOnDisk(name));
    if (route->names.empty() || !IsMissing(asWritten)) return OrRoot(asWritten);

    std::string found = route->folder;
    bool isThere = true;
    for (const std::string_view& name : route->names) {
        std::string next = found + '/' + NameOnDisk(name);
        const bool mustBeExact = use == PathUse::ExactName && &name == &route->names.back();
        if (isThere && !mustBeExact && IsMissing(next)) {
            const std::optional<std::string> other = FindName(OrRoot(found), name);
            if (other) next = found + '/' + *other;
            isThere = other.has_value();
        }
        found = std::move(next);
    }
    return found;
}

std::string FromNativePath(std::string_view native) {
    std::string path = native.starts_with('/') ? "C:" : "";
    while (!native.empty()) {
        const std::string_view name = native.substr(0, native.find('/'));
        path += HeldName(name);
        native.remove_prefix(name.size());
        if (native.empty()) break;
        if (!path.ends_with('\\')) path += '\\';
        native.remove_prefix(1);
    }
    return path;
}

std::string PathForAnyVolume(std::string_view path) {
    std::string made;
    while (!path.empty()) {
        std::string name(path.substr(0, path.find('\\')));
        path.remove_prefix(name.size());
        if (!HasDrive(name) && !IsFolder(made + name)) {
            name = EarlierHeldName(NameOnDisk(name));
            if (name.ends_with('.') || name.ends_with(' ')) name.back() = '_';
        }
        made += name;
        if (path.empty()) break;
        made += '\\';
        path.remove_prefix(1);
    }
    return made;
}

std::string ReadablePath(std::string_view path) {
    if (LeadsElsewhere(path) || path.starts_with('/')) return std::string(path);
    if (HasDrive(path) && HoldsEarlierStandIn(path)) {
        std::string native = ToNativePath(path);
        if (!native.empty() && !IsMissing(native)) return native;
    }
    if (HasDrive(path)) {
        path.remove_prefix(2);
        if (path.empty()) return "/";
    }
    std::string readable;
    while (!path.empty()) {
        const std::string_view name = path.substr(0, path.find_first_of("\\/"));
        readable += NameOnDisk(name);
        path.remove_prefix(name.size());
        if (path.empty()) break;
        readable += '/';
        path.remove_prefix(1);
    }
    return readable;
}

std::string WithoutEscapes(std::string_view address) {
    std::string text;
    for (std::size_t i = 0; i < address.size(); ++i) {
        unsigned char byte = 0;
        const char* const digits = address.data() + i + 1;
        if (address[i] == '%' && i + 2 < address.size() &&
            std::from_chars(digits, digits + 2, byte, 16).ptr == digits + 2)
            i += 2;
        else
            byte = static_cast<unsigned char>(address[i]);
        text += static_cast<char>(byte);
    }
    return text;
}

std::string TypedPath(std::string_view text, const std::string& current) {
    if (const std::string file = FileOfAddress(text); !file.empty()) return FromNativePath(file);
    if (BeginsWithFolder(text, current)) return FromNativePath(text);
    // A name may begin like a drive and hold backslashes, but hardly like this.
    const bool hasDrive = HasDrive(text) && isalpha(static_cast<unsigned char>(text[0])) &&
                          (text.size() == 2 || text[2] == '\\' || text[2] == '/');
    if (hasDrive || text.starts_with("\\\\")) return std::string(text);
    if (IsAddress(text)) return PathOfAddress(std::string(text));
    if (text == "~" || text.starts_with("~/")) return FromNativePath(ReadablePath(HomeFolder()).append(text.substr(1)));
    return FromNativePath(text);
}

std::string FullPath(std::string_view path) {
    if (LeadsElsewhere(path)) return std::string(path);
    const std::optional<Route> route = RouteOf(path);
    if (!route) return {};
    std::string full = FromNativePath(OrRoot(route->folder));
    for (const std::string_view name : route->names) {
        if (!full.ends_with('\\')) full += '\\';
        full += name;
    }
    if ((path.ends_with('\\') || path.ends_with('/')) && !full.ends_with('\\')) full += '\\';
    return full;
}

DWORD GetFullPathName(LPCSTR path, DWORD size, LPSTR out, LPSTR* filePart) {
    const std::string full = FullPath(path);
    if (full.empty()) return 0;
    const DWORD length = HandOutText(full, out, size);
    if (filePart && length < size) {
        const std::size_t name = full.rfind('\\') + 1;
        *filePart = name < full.size() ? out + name : nullptr;
    }
    return length;
}

DWORD GetCurrentDirectory(DWORD size, LPSTR out) {
    const std::string folder = FullPath(".");
    return folder.empty() ? 0 : HandOutText(folder, out, size);
}

BOOL SetCurrentDirectory(LPCSTR path) {
    const std::string native = ToNativePath(path);
    if (native.empty()) return FALSE;
    return chdir(native.c_str()) == 0 ? TRUE : FailFromErrno();
}

UINT GetSystemDirectory(LPSTR out, UINT size) {
    return HandOutText(FromNativePath(ProgramPath().substr(0, ProgramPath().rfind('/'))), out, size);
}

bool IsPathTooLong(std::string_view path) { return ToWide(path).size() >= MAX_PATH; }

std::string TempFolder() {
    const char* chosen = getenv("TMPDIR");
    const bool isFolder = chosen && chosen[0] == '/' && access(chosen, W_OK | X_OK) == 0;
    std::string folder = isFolder ? FromNativePath(chosen) : "";
    if (folder.empty() || IsPathTooLong(folder + '\\')) folder = "C:\\tmp";
    if (!folder.ends_with('\\')) folder += '\\';
    return folder;
}

DWORD GetTempPath(DWORD size, LPSTR out) { return HandOutText(TempFolder(), out, size); }
