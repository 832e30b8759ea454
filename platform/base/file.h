#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "platform/base/sync.h"
#include "platform/base/types.h"

// Paths are C:\... texts whose drive is the root of the file system. Every call here also takes native paths.

constexpr DWORD GENERIC_READ = 0x80000000;
constexpr DWORD GENERIC_WRITE = 0x40000000;
constexpr DWORD FILE_SHARE_READ = 1;
constexpr DWORD FILE_SHARE_WRITE = 2;
constexpr DWORD FILE_SHARE_DELETE = 4;
constexpr DWORD CREATE_NEW = 1;
constexpr DWORD CREATE_ALWAYS = 2;
constexpr DWORD OPEN_EXISTING = 3;
constexpr DWORD OPEN_ALWAYS = 4;
constexpr DWORD TRUNCATE_EXISTING = 5;
constexpr DWORD FILE_FLAG_SEQUENTIAL_SCAN = 0x08000000;
constexpr DWORD FILE_FLAG_RANDOM_ACCESS = 0x10000000;

constexpr DWORD FILE_ATTRIBUTE_READONLY = 0x0001;
constexpr DWORD FILE_ATTRIBUTE_HIDDEN = 0x0002;
constexpr DWORD FILE_ATTRIBUTE_SYSTEM = 0x0004;
constexpr DWORD FILE_ATTRIBUTE_DIRECTORY = 0x0010;
constexpr DWORD FILE_ATTRIBUTE_ARCHIVE = 0x0020;
constexpr DWORD FILE_ATTRIBUTE_NORMAL = 0x0080;
constexpr DWORD FILE_ATTRIBUTE_TEMPORARY = 0x0100;
constexpr DWORD FILE_ATTRIBUTE_REPARSE_POINT = 0x0400;  ///< a link to a folder
constexpr DWORD INVALID_FILE_ATTRIBUTES = 0xFFFFFFFF;

constexpr DWORD FILE_BEGIN = 0;
constexpr DWORD FILE_CURRENT = 1;
constexpr DWORD FILE_END = 2;
constexpr DWORD INVALID_SET_FILE_POINTER = 0xFFFFFFFF;

struct SECURITY_ATTRIBUTES;

/// Opens regular files only. Share modes hold between all handles of all our processes.
HANDLE CreateFile(LPCSTR path, DWORD access, DWORD share, SECURITY_ATTRIBUTES* security, DWORD disposition, DWORD flags,
                  HANDLE templateFile);
/// A read at the end succeeds with 0 bytes.
BOOL ReadFile(HANDLE file, void* buffer, DWORD bytes, DWORD* read, void* overlapped);
/// A write that doesn't fit whole fails.
BOOL WriteFile(HANDLE file, const void* buffer, DWORD bytes, DWORD* written, void* overlapped);
/// The new position, or -1.
LONGLONG SeekFile(HANDLE file, LONGLONG distance, DWORD method);
LONGLONG GetFileSize64(HANDLE file);  ///< -1 on failure
BOOL SetEndOfFile(HANDLE file);
BOOL FlushFileBuffers(HANDLE file);
BOOL GetFileTime(HANDLE file, FILETIME* creation, FILETIME* access, FILETIME* write);
BOOL SetFileTime(HANDLE file, const FILETIME* creation, const FILETIME* access, const FILETIME* write);

/// What tells one file from another, whatever their paths say.
struct FileIdentity {
    std::uint64_t device = 0;
    std::uint64_t inode = 0;
    bool operator==(const FileIdentity&) const = default;
};
bool GetFileIdentity(LPCSTR path, FileIdentity* identity);
bool GetFileIdentity(HANDLE file, FileIdentity* identity);

constexpr DWORD PAGE_READONLY = 0x02;
constexpr DWORD PAGE_WRITECOPY = 0x08;
constexpr DWORD FILE_MAP_COPY = 1;
constexpr DWORD FILE_MAP_READ = 4;
HANDLE CreateFileMapping(HANDLE file, SECURITY_ATTRIBUTES* security, DWORD protect, DWORD sizeHigh, DWORD sizeLow,
                         LPCSTR name);
/// The offset is a multiple of the reported granularity.
void* MapViewOfFile(HANDLE mapping, DWORD access, DWORD offsetHigh, DWORD offsetLow, std::size_t bytes);
BOOL UnmapViewOfFile(const void* address);

struct WIN32_FIND_DATA {
    DWORD dwFileAttributes;
    FILETIME ftCreationTime;
    FILETIME ftLastAccessTime;
    FILETIME ftLastWriteTime;
    DWORD nFileSizeHigh;
    DWORD nFileSizeLow;
    char cFileName[MAX_PATH_UTF8];
};
/// Takes the whole list at once: "." and ".." first, then sorted without case.
HANDLE FindFirstFile(LPCSTR pattern, WIN32_FIND_DATA* data);
BOOL FindNextFile(HANDLE find, WIN32_FIND_DATA* data);
BOOL FindClose(HANDLE find);
/// The names in a folder without "." and "..", sorted without case. Nothing, with the last error set, when it can't be
/// read.
std::optional<std::vector<std::string>> NamesInFolder(const std::string& folder);

DWORD GetFileAttributes(LPCSTR path);
bool IsFolder(const std::string& path);
bool HasSubFolder(const std::string& path);  ///< looks no further than the first one
BOOL SetFileAttributes(LPCSTR path, DWORD attributes);
BOOL DeleteFile(LPCSTR path);
/// Empties and deletes a file whoever holds it open, as a writer that has crashed may do for good.
BOOL DiscardFile(LPCSTR path);
/// Refuses an existing target. Two machines that move files of one path to one folder of a third would mix them up.
BOOL MoveFile(LPCSTR from, LPCSTR to);
/// What a lost connection left of a copy when the file was to be moved to another disk.
void DiscardHalfMoved(LPCSTR from, LPCSTR to);
/// One atomic step: the target is either the old file or the new one.
BOOL ReplaceFileWith(LPCSTR target, LPCSTR replacement);
BOOL CopyFile(LPCSTR from, LPCSTR to, BOOL failIfExists);
BOOL CreateDirectory(LPCSTR path, SECURITY_ATTRIBUTES* security);
BOOL RemoveDirectory(LPCSTR path);
DWORD GetCurrentDirectory(DWORD size, LPSTR out);
BOOL SetCurrentDirectory(LPCSTR path);
DWORD GetTempPath(DWORD size, LPSTR out);       ///< ends with a backslash
UINT GetSystemDirectory(LPSTR out, UINT size);  ///< the program's own folder, where its helpers lie
DWORD GetFullPathName(LPCSTR path, DWORD size, LPSTR out, LPSTR* filePart);
std::string TempFolder();                     ///< as GetTempPath has it
std::string FullPath(std::string_view path);  ///< empty, with the last error set, for one that leads nowhere
/// Plug-ins have room for MAX_PATH UTF-16 units.
bool IsPathTooLong(std::string_view path);

BOOL GetDiskFreeSpaceEx(LPCSTR path, ULONGLONG* freeForCaller, ULONGLONG* total, ULONGLONG* free);

/// %NAME% from the environment: by its exact name, then without case; an unknown name stays.
DWORD ExpandEnvironmentStrings(LPCSTR text, LPSTR out, DWORD size);

/// Which file a path is asked for: one that is there, or one that is made, replaced, renamed or deleted.
enum class PathUse { FindExisting, ExactName };
/// The native path of a C:\... or native path; empty (with the last error set) when there can't be one.
std::string ToNativePath(std::string_view path, PathUse use = PathUse::FindExisting);
/// The C:\... form of a native path. What such a path can't hold of a name has stand-ins in it, which nobody sees.
std::string FromNativePath(std::string_view native);
/// For volumes that refuse a name such as "a:b": the names of a C:\... path that aren't there yet with look-alikes.
std::string PathForAnyVolume(std::string_view path);

// People read and type native paths: whatever shows a path or takes one from them goes through these two. Names alone
// go the same way.

/// The path, or the name, as people know it.
std::string ReadablePath(std::string_view path);
/// What somebody typed, as a path of the program: native, even of nothing yet, from "~" on, an address, or still C:\...
/// `current` is the folder, with a backslash, that it begins in where it isn't whole; without one, that of the process.
std::string TypedPath(std::string_view text, const std::string& current = "");

/// Owns a file handle; false when the file couldn't be opened.
class UniqueFile {
public:
    UniqueFile() = default;
    explicit UniqueFile(HANDLE file) : file_(file ? file : INVALID_HANDLE_VALUE) {}
    UniqueFile(UniqueFile&& other) noexcept : file_(other.release()) {}
    UniqueFile& operator=(UniqueFile&& other) noexcept {
        reset(other.release());
        return *this;
    }
    ~UniqueFile() { reset(); }

    explicit operator bool() const { return file_ != INVALID_HANDLE_VALUE; }
    HANDLE get() const { return file_; }
    HANDLE release() { return std::exchange(file_, INVALID_HANDLE_VALUE); }
    void reset(HANDLE file = INVALID_HANDLE_VALUE) {
        if (file_ != INVALID_HANDLE_VALUE) CloseHandle(file_);
        file_ = file;
    }

private:
    HANDLE file_ = INVALID_HANDLE_VALUE;
};

// Where the program keeps what it stores. TARVEX_HOME moves all of it to another folder.
std::string ConfigFolder();     ///< native path, made on first use: registry, WIN.INI, logs
std::string DataFolder();       ///< native path, made on first use: templates, presets, notes
std::string HomeFolder();       ///< C:\... path
std::string DocumentsFolder();  ///< C:\... path of the user's documents
std::string DesktopFolder();    ///< C:\... path of what lies on the user's desktop
/// Such as one that an office shares: it is nobody's home, also where it lies beside them.
bool IsFolderOfSystem(const std::string& path);

/// Where the user's files are, as C:\... paths: their own folders, then what they have plugged in and the network
/// folders they have opened, then everything.
std::vector<std::string> UserPlaces();
/// Where the desktop has mounted what the user has plugged in, also as C:\... paths.
std::vector<std::string> PluggedInDisks();
/// Whether a folder is on another computer, a phone or a camera that the desktop hasn't mounted now. What is made in
/// its place, if anything, lies in memory and is gone after logging out.
bool IsUnmounted(const std::string& folder);
