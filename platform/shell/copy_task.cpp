#include "platform/shell/copy_task.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <filesystem>
#include <mutex>
#include <utility>
#include <vector>

namespace fs = std::filesystem;

namespace {

constexpr std::size_t PieceBytes = 1 << 20;

struct Descriptor {
    int number;
    ~Descriptor() {
        if (number >= 0) close(number);
    }
    bool Close() { return close(std::exchange(number, -1)) == 0; }
};

bool IsThere(const std::string& path) {
    struct stat facts;
    return lstat(path.c_str(), &facts) == 0;
}

/// Whether a folder would go into itself.
bool IsWithin(const std::string& folder, const std::string& other) {
    std::error_code error;
    if (!fs::is_directory(fs::symlink_status(other, error))) return false;
    const std::string inner = fs::canonical(folder, error).string(), outer = fs::canonical(other, error).string();
    return !error && (inner + '/').starts_with(outer + '/');
}

/// What has grown or come since it was copied stays.
bool RemoveCopied(const std::string& from, const std::string& to) {
    std::error_code error;
    const fs::file_status status = fs::symlink_status(from, error);
    if (fs::is_regular_file(status) && fs::file_size(from, error) != fs::file_size(to, error)) return false;
    if (fs::is_directory(status))
        for (fs::directory_iterator entry(from, error), end; !error && entry != end; entry.increment(error)) {
            const std::string name = '/' + entry->path().filename().string();
            if (IsThere(to + name)) RemoveCopied(from + name, to + name);
        }
    return fs::remove(from, error);
}

bool WriteAll(int file, const char* bytes, std::size_t count) {
    while (count) {
        const ssize_t written = write(file, bytes, count);
        if (written <= 0) return false;
        bytes += written;
        count -= static_cast<std::size_t>(written);
    }
    return true;
}

}  // namespace

std::string FreeName(const std::string& folder, const std::string& name) {
    const std::size_t dot = name.rfind('.');
    const std::size_t stem = dot == std::string::npos || dot == 0 ? name.size() : dot;
    std::string path = folder + '/' + name;
    for (int number = 2; IsThere(path); ++number)
        path = folder + '/' + name.substr(0, stem) + " (" + std::to_string(number) + ')' + name.substr(stem);
    return path;
}

std::string CopyTask::Current() {
    const std::lock_guard guard(lock_);
    return current_;
}

void CopyTask::SetCurrent(const std::string& name) {
    const std::lock_guard guard(lock_);
    current_ = name;
}

/// A copy that breaks off leaves nothing behind.
bool CopyTask::CopyBytes(const std::string& from, const std::string& to) {
    const Descriptor source{open(from.c_str(), O_RDONLY | O_CLOEXEC)};
    struct stat facts;
    if (source.number < 0 || fstat(source.number, &facts) != 0) return false;
    Descriptor target{open(to.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, facts.st_mode & 0777)};
    if (target.number < 0) return false;
    std::vector<char> piece(PieceBytes);
    ssize_t bytes = 0;
    bool isWhole = true;
    while (isWhole && (bytes = read(source.number, piece.data(), piece.size())) > 0)
        isWhole = !isCancelled_ && WriteAll(target.number, piece.data(), static_cast<std::size_t>(bytes));
    if (isWhole && bytes == 0) {
        const timespec times[] = {facts.st_atim, facts.st_mtim};
        fchmod(target.number, facts.st_mode & 0777);  // the rights at its creation lack those of the mask
        futimens(target.number, times);
        if (target.Close()) return true;  // network disks tell only now that they couldn't take all of it
    }
    unlink(to.c_str());
    return false;
}

bool CopyTask::CopyEntry(const std::string& from, const std::string& to) {
    if (isCancelled_) return false;
    SetCurrent(fs::path(from).filename().string());
    std::error_code error;
    const fs::file_status status = fs::symlink_status(from, error);
    if (fs::is_symlink(status)) {
        fs::copy_symlink(from, to, error);
        return !error;
    }
    if (fs::is_regular_file(status)) return CopyBytes(from, to);
    if (!fs::is_directory(status) || !fs::create_directory(to, error) || error) return false;
    bool isWhole = true;
    for (fs::directory_iterator entry(from, error), end; !error && entry != end; entry.increment(error))
        isWhole &= CopyEntry(entry->path().string(), to + '/' + entry->path().filename().string());
    const bool isRead = !error;
    fs::permissions(to, status.permissions(), error);
    if (const fs::file_time_type written = fs::last_write_time(from, error); !error)
        fs::last_write_time(to, written, error);
    return isWhole && isRead;
}

bool CopyTask::Copy(const std::string& from, const std::string& folder) {
    if (IsWithin(folder, from)) return false;
    return CopyEntry(from, FreeName(folder, fs::path(from).filename().string()));
}

bool CopyTask::Move(const std::string& from, const std::string& folder) {
    if (IsWithin(folder, from)) return false;
    const std::string to = FreeName(folder, fs::path(from).filename().string());
    if (renameat2(AT_FDCWD, from.c_str(), AT_FDCWD, to.c_str(), RENAME_NOREPLACE) == 0) return true;
    // Some file systems can't look and rename in one step.
    if (errno == EINVAL && !IsThere(to) && rename(from.c_str(), to.c_str()) == 0) return true;
    if (errno != EXDEV) return false;
    const Descriptor volume{open(folder.c_str(), O_RDONLY | O_CLOEXEC)};
    // Some disks tell only when they are asked that they couldn't take all of it.
    return CopyEntry(from, to) && syncfs(volume.number) == 0 && RemoveCopied(from, to);
}
