#include "platform/base/file.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdarg>
#include <filesystem>
#include <functional>

#include "platform/base/clock.h"
#include "platform/base/replacement_file.h"
#include "platform/base/sync.h"
#include "tests/support/test_folder.h"

namespace {

HANDLE Open(const std::string& path, DWORD access, DWORD share, DWORD disposition) {
    SetLastError(0);
    return CreateFile(path.c_str(), access, share, nullptr, disposition, 0, nullptr);
}

std::string ReadAll(HANDLE file) {
    std::string text(static_cast<std::size_t>(GetFileSize64(file)), '\0');
    DWORD read = 0;
    SeekFile(file, 0, FILE_BEGIN);
    EXPECT_TRUE(ReadFile(file, text.data(), static_cast<DWORD>(text.size()), &read, nullptr));
    text.resize(read);
    return text;
}

void WriteText(HANDLE file, std::string_view text) {
    DWORD written = 0;
    EXPECT_TRUE(WriteFile(file, text.data(), static_cast<DWORD>(text.size()), &written, nullptr));
    EXPECT_EQ(written, text.size());
}

std::function<void(int)> onFlush;
bool isCloudFolder = false;

}  // namespace

// In place of the system's.
extern "C" int open(const char* path, int flags, ...) {
    if (isCloudFolder && (flags & O_TMPFILE) == O_TMPFILE) return errno = EOPNOTSUPP, -1;
    va_list more;
    va_start(more, flags);
    const mode_t mode = flags & (O_CREAT | O_TMPFILE) ? va_arg(more, mode_t) : 0;
    va_end(more);
    return static_cast<int>(syscall(SYS_openat, AT_FDCWD, path, flags, mode));
}

extern "C" int unlink(const char* path) {
    std::error_code error;
    for (const auto& entry : std::filesystem::directory_iterator("/proc/self/fd"))
        if (isCloudFolder && std::filesystem::equivalent(entry, path, error)) return 0;  // it comes back when closed
    return static_cast<int>(syscall(SYS_unlinkat, AT_FDCWD, path, 0));
}

extern "C" int fsync(int file) {
    if (onFlush) onFlush(file);
    return static_cast<int>(syscall(SYS_fsync, file));
}

namespace {

TEST(File, OpeningFollowsTheDispositionAndNamesTheFailure) {
    const TestFolder folder;
    mkdir(folder.Native("folder").c_str(), 0777);
    mkfifo(folder.Native("pipe").c_str(), 0666);
    const struct {
        const char* name;
        DWORD disposition;
        bool opens;
        DWORD error;
        const char* left;
    } cases[] = {
        {"old", CREATE_NEW, false, ERROR_FILE_EXISTS, "old text"},
        {"old", OPEN_EXISTING, true, 0, "old text"},
        {"old", OPEN_ALWAYS, true, ERROR_ALREADY_EXISTS, "old text"},
        {"old", CREATE_ALWAYS, true, ERROR_ALREADY_EXISTS, ""},
        {"old", TRUNCATE_EXISTING, true, 0, ""},
        {"new", CREATE_NEW, true, 0, ""},
        {"new", OPEN_ALWAYS, true, 0, ""},
        {"new", OPEN_EXISTING, false, ERROR_FILE_NOT_FOUND, nullptr},
        {"missing\\new", OPEN_ALWAYS, false, ERROR_PATH_NOT_FOUND, nullptr},
        {"new\\", CREATE_ALWAYS, false, ERROR_INVALID_NAME, nullptr},
        {"folder", OPEN_EXISTING, false, ERROR_ACCESS_DENIED, nullptr},
        {"pipe", OPEN_EXISTING, false, ERROR_ACCESS_DENIED, nullptr},
    };
    for (const auto& item : cases) {
        folder.Write("old", "old text");
        unlink(folder.Native("new").c_str());
        const UniqueFile file(Open(folder.Path(item.name), GENERIC_READ | GENERIC_WRITE, 0, item.disposition));
        EXPECT_EQ(GetLastError(), item.error) << item.name << item.disposition;
        EXPECT_EQ(bool(file), item.opens) << item.name << item.disposition;
        if (file) {
            EXPECT_EQ(ReadAll(file.get()), item.left) << item.name << item.disposition;
        }
        if (!item.opens) {
            EXPECT_FALSE(folder.Has("new")) << item.name << item.disposition;
        }
    }
}

TEST(File, SerialPortsAreNotFilesOfThatName) {
    const TestFolder folder;
    char before[MAX_PATH];
    GetCurrentDirectory(sizeof before, before);
    ASSERT_TRUE(SetCurrentDirectory(folder.Path().c_str()));
    EXPECT_EQ(Open("COM1", GENERIC_WRITE, 0, OPEN_ALWAYS), INVALID_HANDLE_VALUE);
    EXPECT_EQ(GetLastError(), ERROR_FILE_NOT_FOUND);
    EXPECT_FALSE(folder.Has("COM1"));
    SetCurrentDirectory(before);
}

TEST(File, ShareModesHoldBetweenProcesses) {
    const TestFolder folder;
    folder.Write("f", "text");
    constexpr DWORD ReadWrite = FILE_SHARE_READ | FILE_SHARE_WRITE;
    const struct {
        DWORD access, share, otherAccess, otherShare;
        bool clashes;
    } cases[] = {
        {GENERIC_READ, FILE_SHARE_READ, GENERIC_READ, FILE_SHARE_READ, false},
        {GENERIC_READ, FILE_SHARE_READ, GENERIC_WRITE, ReadWrite, true},
        {GENERIC_READ, 0, GENERIC_READ, FILE_SHARE_READ, true},
        {GENERIC_READ, ReadWrite, GENERIC_WRITE, FILE_SHARE_READ, false},
        {GENERIC_WRITE, FILE_SHARE_READ, GENERIC_READ, ReadWrite, false},
        {GENERIC_WRITE, ReadWrite, GENERIC_READ, FILE_SHARE_READ, true},
    };
    for (const auto& item : cases) {
        const UniqueFile first(Open(folder.Path("f"), item.access, item.share, OPEN_EXISTING));
        ASSERT_TRUE(first);
        const pid_t child = fork();
        if (child == 0) {
            const bool opened =
                Open(folder.Native("f"), item.otherAccess, item.otherShare,
                     item.otherAccess == GENERIC_WRITE ? CREATE_ALWAYS : OPEN_EXISTING) != INVALID_HANDLE_VALUE;
            _exit(opened ? 0 : static_cast<int>(GetLastError()));
        }
        int status = 0;
        waitpid(child, &status, 0);
        EXPECT_EQ(WEXITSTATUS(status), item.clashes ? ERROR_SHARING_VIOLATION : 0) << &item - cases;
        if (item.clashes) {
            EXPECT_EQ(folder.Read("f"), "text") << "emptied without its lock";
        }
        folder.Write("f", "text");
    }
}

TEST(File, AProgramThatIsBeingStartedHoldsNoClosedFile) {
    const TestFolder folder;
    UniqueFile file(Open(folder.Path("f"), GENERIC_WRITE, 0, CREATE_NEW));
    const pid_t child = fork();
    if (child == 0) {
        pause();
        _exit(0);
    }
    file.reset();
    file.reset(Open(folder.Path("f"), GENERIC_WRITE, 0, OPEN_EXISTING));
    EXPECT_TRUE(file) << GetLastError();
    kill(child, SIGKILL);
    waitpid(child, nullptr, 0);
}

TEST(File, PositionsBeyondFourGigabytes) {
    const TestFolder folder;
    const UniqueFile file(Open(folder.Path("large"), GENERIC_READ | GENERIC_WRITE, 0, CREATE_NEW));
    EXPECT_EQ(SeekFile(file.get(), 0x1FFFFFFFF, FILE_BEGIN), 0x1FFFFFFFF);
    WriteText(file.get(), "end");
    EXPECT_EQ(GetFileSize64(file.get()), 0x200000002);
    EXPECT_EQ(SeekFile(file.get(), -3, FILE_END), 0x1FFFFFFFF);
    EXPECT_EQ(SeekFile(file.get(), -1, FILE_BEGIN), -1);
    char text[8];
    DWORD read = 9;
    EXPECT_TRUE(ReadFile(file.get(), text, sizeof text, &read, nullptr));
    EXPECT_EQ(std::string_view(text, read), "end");
    EXPECT_TRUE(ReadFile(file.get(), text, sizeof text, &read, nullptr)) << "at the end";
    EXPECT_EQ(read, 0u);
}

TEST(File, AWriteThatDoesntFitWholeFails) {
    const TestFolder folder;
    const pid_t child = fork();
    if (child == 0) {
        const rlimit limit{50, 50};
        setrlimit(RLIMIT_FSIZE, &limit);
        const HANDLE file = Open(folder.Path("f"), GENERIC_WRITE, 0, CREATE_NEW);
        char data[100]{};
        DWORD written = 1;
        const bool fits = WriteFile(file, data, sizeof data, &written, nullptr);
        _exit(fits || written ? 0 : static_cast<int>(GetLastError()));
    }
    int status = 0;
    waitpid(child, &status, 0);
    EXPECT_EQ(WEXITSTATUS(status), ERROR_DISK_FULL);
}

/// What is left in a folder, hidden files too.
std::vector<std::string> NamesIn(const TestFolder& folder) {
    std::vector<std::string> names;
    for (const auto& entry : std::filesystem::directory_iterator(folder.Native()))
        names.push_back(entry.path().filename());
    std::ranges::sort(names);
    return names;
}

TEST(ReplacementFile, TakesTheOldOnesPlaceWithItsPermissionsWhenItIsWhole) {
    const TestFolder folder;
    folder.Write("old", "old");
    chmod(folder.Native("old").c_str(), 0640);
    symlink("old", folder.Native("link").c_str());
    {
        ReplacementFile file(folder.Path("link"));
        ASSERT_TRUE(file);
        WriteText(file.get(), "new");
        EXPECT_EQ(folder.Read("old"), "old");
        EXPECT_TRUE(file.Commit());
    }
    EXPECT_EQ(folder.Read("old"), "new") << "behind the link";
    struct stat entry;
    stat(folder.Native("old").c_str(), &entry);
    EXPECT_EQ(entry.st_mode & 0777, 0640u);
    EXPECT_EQ(NamesIn(folder), (std::vector<std::string>{"link", "old"}));
}

TEST(ReplacementFile, OutlivesAPowerFailureUnderItsName) {
    const TestFolder folder;
    std::vector<std::string> flushed;
    onFlush = [&](int file) {
        struct stat entry;
        if (fstat(file, &entry) == 0 && S_ISDIR(entry.st_mode)) flushed = NamesIn(folder);
    };
    ReplacementFile file(folder.Path("new"));
    EXPECT_TRUE(file.Commit());
    onFlush = nullptr;
    EXPECT_EQ(flushed, std::vector<std::string>{"new"});
}

/// FAT frees the old one's space at once, and else would have neither of them for half a minute.
TEST(ReplacementFile, TheOldOneIsKeptUntilTheNewOneIsOnTheDiskUnderItsName) {
    const TestFolder folder;
    folder.Write("a", "old");
    const std::string path = std::filesystem::canonical(folder.Native("a"));
    bool isOldThere = false;
    onFlush = [&](int file) {
        std::error_code error;
        const std::filesystem::path open = "/proc/self/fd";
        if (std::filesystem::read_symlink(open / std::to_string(file), error) != path) return;
        for (const auto& entry : std::filesystem::directory_iterator(open))
            isOldThere |= std::filesystem::read_symlink(entry, error) == path + " (deleted)";
    };
    ReplacementFile file(folder.Path("a"));
    EXPECT_TRUE(file.Commit());
    onFlush = nullptr;
    EXPECT_TRUE(isOldThere);
}

TEST(ReplacementFile, FailuresSayWhyAndLeaveNothing) {
    const TestFolder folder;
    folder.Write("held", "old");
    folder.Write("protected", "old");
    folder.Write("half", "old");
    chmod(folder.Native("protected").c_str(), 0444);
    mkdir(folder.Native("taken").c_str(), 0777);
    const std::vector<std::string> before = NamesIn(folder);
    const UniqueFile writer(Open(folder.Path("held"), GENERIC_WRITE, 0, OPEN_EXISTING));
    const struct {
        const char* name;
        DWORD error;
    } cases[] = {{"held", ERROR_SHARING_VIOLATION},
                 {"protected", ERROR_ACCESS_DENIED},
                 {"taken", ERROR_ACCESS_DENIED},
                 {"missing\\new", ERROR_PATH_NOT_FOUND}};
    for (const auto& item : cases) {
        EXPECT_FALSE(ReplacementFile(folder.Path(item.name))) << item.name;
        EXPECT_EQ(GetLastError(), item.error) << item.name;
    }
    for (const char* name : {"half", "new"}) {
        ReplacementFile file(folder.Path(name));
        WriteText(file.get(), "ha");
    }
    {
        ReplacementFile late(folder.Path("new"));
        mkdir(folder.Native("new").c_str(), 0777);
        EXPECT_FALSE(late.Commit()) << "a folder took the name";
        EXPECT_EQ(GetLastError(), ERROR_ACCESS_DENIED);
    }
    rmdir(folder.Native("new").c_str());
    EXPECT_EQ(NamesIn(folder), before);
    EXPECT_EQ(folder.Read("half"), "old");
}

TEST(ReplacementFile, MountedCloudFoldersKeepNothingOfATry) {
    const TestFolder folder;
    isCloudFolder = true;
    EXPECT_TRUE(ReplacementFile(folder.Path("try")));
    isCloudFolder = false;
    EXPECT_EQ(NamesIn(folder), std::vector<std::string>{});
}

TEST(ReplacementFile, AKilledProgramLeavesTheOldOneAndNothingElse) {
    const TestFolder folder;
    folder.Write("f", "old");
    const int nameless = open(folder.Native().c_str(), O_RDWR | O_TMPFILE, 0666);
    if (nameless < 0) GTEST_SKIP() << "all files of this file system have names";
    close(nameless);
    const pid_t child = fork();
    if (child == 0) {
        ReplacementFile file(folder.Path("f"));
        WriteText(file.get(), "ne");
        raise(SIGKILL);
    }
    waitpid(child, nullptr, 0);
    EXPECT_EQ(folder.Read("f"), "old");
    EXPECT_EQ(NamesIn(folder), std::vector<std::string>{"f"});
}

TEST(ReplacementFile, AFullDiskLeavesTheOldOneAndNothingElse) {
    const TestFolder folder;
    folder.Write("f", "old");
    const pid_t child = fork();
    if (child == 0) {
        const rlimit limit{50, 50};
        setrlimit(RLIMIT_FSIZE, &limit);
        bool isWhole = false;
        {
            ReplacementFile file(folder.Path("f"));
            const char data[100]{};
            isWhole = WriteFile(file.get(), data, sizeof data, nullptr, nullptr) && file.Commit();
        }
        _exit(isWhole ? 0 : static_cast<int>(GetLastError()));
    }
    int status = 0;
    waitpid(child, &status, 0);
    EXPECT_EQ(WEXITSTATUS(status), ERROR_DISK_FULL);
    EXPECT_EQ(folder.Read("f"), "old");
    EXPECT_EQ(NamesIn(folder), std::vector<std::string>{"f"});
}

TEST(File, TimesThatWereSetStayWhileTheFileIsWritten) {
    const TestFolder folder;
    const FILETIME creation = FileTimeOfValue(125'000'000'000'000'001),
                   access = FileTimeOfValue(126'000'000'000'000'003),
                   write = FileTimeOfValue(116'000'000'000'000'007);  // before 1970
    UniqueFile file(Open(folder.Path("f"), GENERIC_WRITE, 0, CREATE_NEW));
    EXPECT_TRUE(SetFileTime(file.get(), &creation, &access, &write));
    WriteText(file.get(), "later");
    EXPECT_TRUE(SetEndOfFile(file.get()));
    file.reset();

    file.reset(Open(folder.Path("f"), GENERIC_READ, FILE_SHARE_READ, OPEN_EXISTING));
    FILETIME got[3];
    EXPECT_TRUE(GetFileTime(file.get(), &got[0], &got[1], &got[2]));
    EXPECT_EQ(CompareFileTime(&got[0], &creation), 0);
    EXPECT_EQ(CompareFileTime(&got[1], &access), 0);
    EXPECT_EQ(CompareFileTime(&got[2], &write), 0);
}

TEST(File, ClosedHandlesAndOtherKindsAreRefused) {
    const TestFolder folder;
    folder.Write("f", "text");
    const HANDLE file = Open(folder.Path("f"), GENERIC_READ, 0, OPEN_EXISTING);
    EXPECT_FALSE(FindClose(file));
    EXPECT_TRUE(CloseHandle(file));
    char byte;
    EXPECT_FALSE(ReadFile(file, &byte, 1, nullptr, nullptr));
    EXPECT_EQ(GetLastError(), ERROR_INVALID_HANDLE);
}

TEST(Mapping, ShowsTheFileFromAnOffsetAndKeepsChangesToItself) {
    const TestFolder folder;
    folder.Write("f", std::string(65536, 'a') + "tail");
    const UniqueFile file(Open(folder.Path("f"), GENERIC_READ, FILE_SHARE_READ, OPEN_EXISTING));
    const UniqueHandle mapping(CreateFileMapping(file.get(), nullptr, PAGE_WRITECOPY, 0, 0, nullptr));
    auto* view = static_cast<char*>(MapViewOfFile(mapping.get(), FILE_MAP_COPY, 0, 65536, 0));
    ASSERT_NE(view, nullptr);
    EXPECT_EQ(std::string_view(view, 4), "tail");
    view[0] = 'T';
    EXPECT_EQ(folder.Read("f").substr(65536), "tail");
    EXPECT_EQ(MapViewOfFile(mapping.get(), FILE_MAP_READ, 0, 65536, 5), nullptr) << "beyond the end";
    EXPECT_TRUE(UnmapViewOfFile(view));
    EXPECT_FALSE(UnmapViewOfFile(view));

    const UniqueFile empty(Open(folder.Path("empty"), GENERIC_READ, 0, OPEN_ALWAYS));
    EXPECT_EQ(CreateFileMapping(empty.get(), nullptr, PAGE_READONLY, 0, 0, nullptr), nullptr);
}

}  // namespace
