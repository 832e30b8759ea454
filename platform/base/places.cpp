#include <pwd.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>

#include "platform/base/file.h"
#include "platform/base/native.h"
#include "platform/base/registry.h"

// Where the program keeps what it stores.

namespace {

using std::filesystem::path;

/// Only absolute paths count, as everywhere on the desktop.
path PathFromEnvironment(const char* name) {
    const char* value = getenv(name);
    return value && value[0] == '/' ? path(value) : path();
}

path Home() {
    if (const path home = PathFromEnvironment("HOME"); !home.empty()) return home;
    const passwd* user = getpwuid(getuid());
    return user && user->pw_dir ? path(user->pw_dir) : path("/");
}

path BaseFolder(const char* variable, const char* insideHome) {
    const path chosen = PathFromEnvironment(variable);
    return chosen.empty() ? Home() / insideHome : chosen;
}

/// For the user alone, as are those above it that are missing: other programs keep more in them. A failure shows when a
/// file in it can't be opened.
void MakeOwnFolder(const path& folder) {
    if (mkdir(folder.c_str(), 0700) == 0 || errno != ENOENT) return;
    MakeOwnFolder(folder.parent_path());
    mkdir(folder.c_str(), 0700);
}

path StorageFolder(const char* name, const char* variable, const char* insideHome) {
    const path moved = PathFromEnvironment("TARVEX_HOME");
    const path folder = moved.empty() ? BaseFolder(variable, insideHome) / "tarvex" : moved / name;
    MakeOwnFolder(folder);
    return folder;
}

void CopyFiles(const path& from, const path& to) {
    std::error_code failure;
    create_directory(to, failure);
    for (const auto& entry : std::filesystem::directory_iterator(from, failure)) {
        const path copy = to / entry.path().filename();
        if (entry.is_directory(failure)) {
            CopyFiles(entry.path(), copy);
        } else if (copy_file(entry.path(), copy, failure)) {
            using std::filesystem::perms;
            permissions(copy, perms::owner_read | perms::owner_write, failure);
        }
    }
}

/// What was copied from a disc or a protected backup has no right to be written, not even by its owner.
void MakeWritable(const path& place) {
    using std::filesystem::perms;
    std::error_code failure;
    const std::filesystem::file_status status = symlink_status(place, failure);
    if (is_symlink(status)) return;
    if ((status.permissions() & perms::owner_write) == perms::none)
        permissions(place, perms::owner_write, std::filesystem::perm_options::add, failure);
    if (!is_directory(status)) return;
    for (const auto& entry : std::filesystem::directory_iterator(place, failure)) MakeWritable(entry);
}

/// A copy that lasts as long as temporary files do, and is there for all programs of the user. The folder itself where
/// there can be none.
std::string PassingCopy(const path& folder) {
    std::error_code failure;
    const path temporary = std::filesystem::temp_directory_path(failure);
    if (failure) return folder;
    const path root = temporary / ("tarvex-" + std::to_string(getuid()));
    mkdir(root.c_str(), 0700);
    // Somebody else may have made it, to read or change what comes there.
    struct stat found {};
    const bool isOwn = lstat(root.c_str(), &found) == 0 && S_ISDIR(found.st_mode) && found.st_uid == getuid() &&
                       (found.st_mode & 077) == 0;
    if (!isOwn) return folder;
    const path copy = root / std::to_string(std::hash<std::string>()(folder.native()));
    if (exists(copy, failure)) return copy;
    const path unfinished = copy.native() + '.' + std::to_string(getpid());
    CopyFiles(folder, unfinished);
    rename(unfinished, copy, failure);
    if (failure) remove_all(unfinished, failure);  // another program was quicker
    return copy;
}

std::string WritableFolder(const path& folder) {
    MakeWritable(folder);
    return access(folder.c_str(), W_OK | X_OK) == 0 ? folder.native() : PassingCopy(folder);
}

path OwnConfigFolder() { return StorageFolder("config", "XDG_CONFIG_HOME", ".config"); }

std::string& ConfigPlace() {
    static std::string folder = WritableFolder(OwnConfigFolder());
    return folder;
}

/// What the desktop's list of the user's folders names, such as XDG_DOCUMENTS_DIR="$HOME/Documents".
path UserFolder(std::string_view key) {
    std::ifstream list(BaseFolder("XDG_CONFIG_HOME", ".config") / "user-dirs.dirs");
    for (std::string line; std::getline(list, line);) {
        const std::string_view text = line;
        if (!text.starts_with(key) || !text.substr(key.size()).starts_with("=\"")) continue;
        std::string_view value = text.substr(key.size() + 2);
        value = value.substr(0, value.find('"'));
        constexpr std::string_view InHome = "$HOME/";
        return value.starts_with(InHome) ? Home() / value.substr(InHome.size()) : path(value);
    }
    return {};
}

/// The home folder when the user has none of that kind.
std::string OwnFolder(const char* key, const char* usualName, const char* movedName) {
    if (!PathFromEnvironment("TARVEX_HOME").empty()) return FromNativePath(StorageFolder(movedName, "", "").native());
    std::error_code failure;
    for (const path& folder : {UserFolder(key), Home() / usualName})
        if (is_directory(folder, failure)) return FromNativePath(folder.native());
    return HomeFolder();
}

void AddFoldersIn(const path& parent, std::vector<std::string>& folders) {
    std::error_code failure;
    for (const auto& folder : std::filesystem::directory_iterator(parent, failure))
        folders.push_back(FromNativePath(folder.path().native()));
}

}  // namespace

std::string ConfigFolder() { return ConfigPlace(); }

bool LeaveConfigFolder() {
    if (!RegIsKept()) return false;
    ConfigPlace() = PassingCopy(OwnConfigFolder());
    return !RegIsKept();
}

bool RegIsKept() { return ConfigFolder() == OwnConfigFolder(); }

std::string DataFolder() {
    static const std::string folder = WritableFolder(StorageFolder("data", "XDG_DATA_HOME", ".local/share"));
    return folder;
}

std::vector<std::string> UserPlaces() {
    std::vector<std::string> places{HomeFolder()};
    for (const char* key : {"XDG_DESKTOP_DIR", "XDG_DOCUMENTS_DIR", "XDG_DOWNLOAD_DIR", "XDG_MUSIC_DIR",
                            "XDG_PICTURES_DIR", "XDG_VIDEOS_DIR"}) {
        std::error_code failure;
        if (const path folder = UserFolder(key); folder != Home() && is_directory(folder, failure))
            places.push_back(FromNativePath(folder.native()));
    }
    for (std::string& disk : PluggedInDisks()) places.push_back(std::move(disk));
    // The file manager mounts network folders out of sight.
    if (const path session = PathFromEnvironment("XDG_RUNTIME_DIR"); !session.empty())
        AddFoldersIn(session / "gvfs", places);
    places.push_back("C:\\");
    return places;
}

std::vector<std::string> PluggedInDisks() {
    static const std::string user = [] {
        const passwd* const own = getpwuid(getuid());
        return std::string(own ? own->pw_name : "");
    }();
    std::vector<std::string> disks;
    for (const char* mounts : {"/media", "/run/media"}) AddFoldersIn(path(mounts) / user, disks);
    return disks;
}

bool IsUnmounted(const std::string& folder) {
    const std::string native = ReadablePath(folder), session = PathFromEnvironment("XDG_RUNTIME_DIR") / "";
    if (native.starts_with("\\\\")) return true;
    if (!native.starts_with(session + "gvfs/") && !native.starts_with(session + "kio-fuse-")) return false;
    // Each is a folder in there, such as "smb-share:server=nas,share=films" or "smb".
    const std::size_t mount = native.find('/', native.find('/', session.size()) + 1);
    return !IsFolder(native.substr(0, mount));
}

std::string HomeFolder() { return FromNativePath(Home().native()); }

std::string DocumentsFolder() { return OwnFolder("XDG_DOCUMENTS_DIR", "Documents", "documents"); }

std::string DesktopFolder() { return OwnFolder("XDG_DESKTOP_DIR", "Desktop", "desktop"); }

bool IsFolderOfSystem(const std::string& path) {
    struct stat found {};
    return stat(ToNativePath(path).c_str(), &found) == 0 && S_ISDIR(found.st_mode) && found.st_uid == 0;
}
