#include <gtest/gtest.h>
#include <sched.h>
#include <signal.h>
#include <sys/mount.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <vector>

#include "platform/base/clock.h"
#include "platform/base/file.h"
#include "platform/base/followed_folder.h"
#include "platform/base/sync.h"
#include "tests/support/test_folder.h"

namespace {

std::vector<std::string> Names(const std::string& pattern) {
    std::vector<std::string> names;
    WIN32_FIND_DATA data;
    const HANDLE find = FindFirstFile(pattern.c_str(), &data);
    if (find == INVALID_HANDLE_VALUE) return names;
    do names.push_back(data.cFileName);
    while (FindNextFile(find, &data));
    EXPECT_EQ(GetLastError(), ERROR_NO_MORE_FILES);
    EXPECT_FALSE(CloseHandle(find));
    EXPECT_TRUE(FindClose(find));
    return names;
}

using List = std::vector<std::string>;

TEST(Find, ListsInASteadyOrderByPatternsWithoutCase) {
    const TestFolder folder;
    for (const char* name : {"b.WAV", "A.wav", "c", "a：b.wav", "Ü.wav", "x.wav2"}) folder.Write(name, "");
    const struct {
        const char* pattern;
        List names;
    } cases[] = {
        {"*.*", {".", "..", "A.wav", "a：b.wav", "b.WAV", "c", "x.wav2", "Ü.wav"}},
        {"*.wav", {"A.wav", "a：b.wav", "b.WAV", "Ü.wav"}},
        {"?.Wav", {"A.wav", "b.WAV", "Ü.wav"}},
        {"a*b.*v", {"a：b.wav"}},
        {"a.WAV", {"A.wav"}},
        {"*.mp3", {}},
    };
    for (const auto& item : cases) EXPECT_EQ(Names(folder.Path(item.pattern)), item.names) << item.pattern;

    WIN32_FIND_DATA data;
    EXPECT_EQ(FindFirstFile(folder.Path("*.mp3").c_str(), &data), INVALID_HANDLE_VALUE);
    EXPECT_EQ(GetLastError(), ERROR_FILE_NOT_FOUND);
    EXPECT_EQ(FindFirstFile(folder.Path("missing\\*.*").c_str(), &data), INVALID_HANDLE_VALUE);
    EXPECT_EQ(GetLastError(), ERROR_PATH_NOT_FOUND);
}

TEST(Find, TheLongestNamesHaveRoomInTheirShownForm) {
    const TestFolder folder;
    const std::string name(NAME_MAX, ':'), held = FromNativePath(name);
    folder.Write(name, "");
    EXPECT_EQ(Names(folder.Path("*.*")), (List{".", "..", held}));
    EXPECT_EQ(Names(folder.Path(held)), List{held});
}

TEST(Find, DeletingDuringAWalkReachesEveryFile) {
    const TestFolder folder;
    for (int i = 0; i < 500; ++i) folder.Write(std::to_string(i), "");
    WIN32_FIND_DATA data;
    const HANDLE find = FindFirstFile(folder.Path("*.*").c_str(), &data);
    while (FindNextFile(find, &data))
        if (data.cFileName[0] != '.') {
            EXPECT_TRUE(DeleteFile(folder.Path(data.cFileName).c_str()));
        }
    FindClose(find);
    EXPECT_TRUE(RemoveDirectory(folder.Path().c_str()));
}

TEST(Folder, AttributesTellLinksAndProtectedFiles) {
    const TestFolder folder;
    folder.Write("file", "");
    folder.Write(".hidden", "");
    mkdir(folder.Native("folder").c_str(), 0777);
    symlink("folder", folder.Native("link").c_str());
    const struct {
        const char* name;
        DWORD attributes;
    } cases[] = {
        {"file", FILE_ATTRIBUTE_NORMAL},        {".hidden", FILE_ATTRIBUTE_HIDDEN},
        {"folder\\", FILE_ATTRIBUTE_DIRECTORY}, {"link", FILE_ATTRIBUTE_DIRECTORY | FILE_ATTRIBUTE_REPARSE_POINT},
        {"missing", INVALID_FILE_ATTRIBUTES},
    };
    for (const auto& item : cases)
        EXPECT_EQ(GetFileAttributes(folder.Path(item.name).c_str()), item.attributes) << item.name;

    const std::string file = folder.Path("file");
    EXPECT_TRUE(SetFileAttributes(file.c_str(), FILE_ATTRIBUTE_READONLY));
    EXPECT_EQ(GetFileAttributes(file.c_str()), FILE_ATTRIBUTE_READONLY);
    EXPECT_FALSE(DeleteFile(file.c_str()));
    EXPECT_TRUE(SetFileAttributes(file.c_str(), FILE_ATTRIBUTE_NORMAL));
    EXPECT_TRUE(DeleteFile(file.c_str()));
}

TEST(Folder, KnowsWhetherAnyLiesInIt) {
    const TestFolder folder;
    folder.Write("song", "");
    symlink("song", folder.Native("link").c_str());
    EXPECT_FALSE(HasSubFolder(folder.Path()));
    EXPECT_FALSE(HasSubFolder(folder.Path("missing")));
    mkdir(folder.Native("sub").c_str(), 0777);
    symlink("..", folder.Native("sub/up").c_str());
    EXPECT_TRUE(HasSubFolder(folder.Path()));
    EXPECT_TRUE(HasSubFolder(folder.Path("sub"))) << "a link to one";
}

TEST(Folder, RemovingALinkLeavesWhatItLeadsTo) {
    const TestFolder folder;
    mkdir(folder.Native("real").c_str(), 0777);
    folder.Write("real/song", "only copy");
    symlink("real", folder.Native("link").c_str());
    EXPECT_FALSE(DeleteFile(folder.Path("link").c_str()));
    EXPECT_TRUE(RemoveDirectory(folder.Path("link\\").c_str()));
    EXPECT_FALSE(folder.Has("link"));
    EXPECT_EQ(folder.Read("real/song"), "only copy");
    EXPECT_FALSE(RemoveDirectory(folder.Path("real").c_str()));
    EXPECT_EQ(GetLastError(), ERROR_DIR_NOT_EMPTY);
    EXPECT_FALSE(CreateDirectory(folder.Path("real").c_str(), nullptr));
    EXPECT_EQ(GetLastError(), ERROR_ALREADY_EXISTS);
}

TEST(Folder, OnlyTheExactNameIsDeletedOrReplaced) {
    const TestFolder folder;
    folder.Write("CLIP.WMA", "old recording");
    folder.Write("clip.tmp", "new");
    EXPECT_FALSE(DeleteFile(folder.Path("clip.wma").c_str()));
    EXPECT_EQ(GetLastError(), ERROR_FILE_NOT_FOUND);
    EXPECT_TRUE(MoveFile(folder.Path("clip.tmp").c_str(), folder.Path("clip.wma").c_str()));
    EXPECT_EQ(folder.Read("CLIP.WMA"), "old recording");
    EXPECT_EQ(folder.Read("clip.wma"), "new");
}

TEST(Folder, MovingRefusesAnExistingTargetAndReplacingDoesnt) {
    const TestFolder folder;
    folder.Write("old", "old");
    folder.Write("new", "new");
    const std::string old = folder.Path("old"), replacement = folder.Path("new");
    EXPECT_FALSE(MoveFile(replacement.c_str(), old.c_str()));
    EXPECT_EQ(GetLastError(), ERROR_ALREADY_EXISTS);
    EXPECT_FALSE(MoveFile(replacement.c_str(), folder.Path("missing\\new").c_str()));
    EXPECT_EQ(GetLastError(), ERROR_PATH_NOT_FOUND);
    {
        const UniqueFile writer(CreateFile(old.c_str(), GENERIC_WRITE, 0, nullptr, OPEN_EXISTING, 0, nullptr));
        EXPECT_FALSE(ReplaceFileWith(old.c_str(), replacement.c_str())) << "somebody writes it";
        EXPECT_EQ(GetLastError(), ERROR_SHARING_VIOLATION);
    }
    chmod(folder.Native("old").c_str(), 0600);
    EXPECT_TRUE(ReplaceFileWith(old.c_str(), replacement.c_str()));
    EXPECT_EQ(std::filesystem::status(folder.Native("old")).permissions(), std::filesystem::perms{0600});
    EXPECT_EQ(folder.Read("old"), "new");
    EXPECT_FALSE(folder.Has("new"));
}

TEST(Folder, NothingIsCopiedToAnotherDiskWhereItsNameIsTaken) {
    const TestFolder folder;
    folder.Write("new", "new");
    std::string disk = "/dev/shm/tarvex-test-XXXXXX";
    if (!mkdtemp(disk.data())) GTEST_SKIP() << "there is one disk only";
    std::ofstream(disk + "/old") << "old";
    const std::filesystem::file_time_type before{};
    std::filesystem::last_write_time(disk, before);
    EXPECT_FALSE(MoveFile(folder.Path("new").c_str(), FromNativePath(disk + "/old").c_str()));
    EXPECT_EQ(GetLastError(), ERROR_ALREADY_EXISTS);
    EXPECT_EQ(std::filesystem::last_write_time(disk), before) << "a copy was made there";
    std::filesystem::remove_all(disk);
}

TEST(Folder, HalfACopyOnAnotherDiskIsFoundAgain) {
    const TestFolder folder;
    folder.Write("film", std::string(10000, 'f'));
    std::string disk = "/dev/shm/tarvex-test-XXXXXX";
    if (!mkdtemp(disk.data())) GTEST_SKIP() << "there is one disk only";
    const std::string from = folder.Path("film"), to = FromNativePath(disk + "/film");
    const auto countFiles = [&] { return std::distance(std::filesystem::directory_iterator(disk), {}); };
    const auto leaveHalf = [&] {
        const pid_t child = fork();
        if (child == 0) {  // the system ends it when it writes more
            signal(SIGXFSZ, SIG_DFL);
            const rlimit half{5000, 5000}, none{};
            setrlimit(RLIMIT_CORE, &none);
            setrlimit(RLIMIT_FSIZE, &half);
            MoveFile(from.c_str(), to.c_str());
            _exit(0);
        }
        waitpid(child, nullptr, 0);
        EXPECT_EQ(countFiles(), 1);
    };
    leaveHalf();
    DiscardHalfMoved(from.c_str(), to.c_str());
    EXPECT_EQ(countFiles(), 0);
    leaveHalf();
    EXPECT_TRUE(MoveFile(from.c_str(), to.c_str()));
    EXPECT_EQ(countFiles(), 1);
    EXPECT_EQ(std::filesystem::file_size(disk + "/film"), 10000);
    std::filesystem::remove_all(disk);
}

TEST(Folder, CopyingAFileOntoItselfLeavesItWhole) {
    const TestFolder folder;
    folder.Write("Song", "only copy");
    symlink("Song", folder.Native("link").c_str());
    for (const char* target : {"Song", ".\\Song", "link"})
        EXPECT_FALSE(CopyFile(folder.Path("song").c_str(), folder.Path(target).c_str(), FALSE)) << target;
    EXPECT_EQ(folder.Read("Song"), "only copy");

    folder.Write("other", "longer than the first one");
    EXPECT_FALSE(CopyFile(folder.Path("Song").c_str(), folder.Path("other").c_str(), TRUE));
    EXPECT_EQ(GetLastError(), ERROR_FILE_EXISTS);
    EXPECT_TRUE(CopyFile(folder.Path("Song").c_str(), folder.Path("other").c_str(), FALSE));
    EXPECT_EQ(folder.Read("other"), "only copy");
    EXPECT_EQ(Names(folder.Path("*.*")), (List{".", "..", "link", "other", "Song"})) << "nothing else is left";
}

TEST(Folder, ForTemporaryFilesEndsWithABackslash) {
    char folder[MAX_PATH];
    const DWORD length = GetTempPath(sizeof folder, folder);
    EXPECT_EQ(folder[length - 1], '\\');
}

TEST(Folder, ThatADiskWasMountedOnIsNotThatDisk) {
    const TestFolder folder;
    enum { Right, Wrong, MayNotMount };
    const pid_t child = fork();
    if (child == 0) {  // the disk is there for this process alone
        const std::string place = folder.Native();
        if (unshare(CLONE_NEWUSER | CLONE_NEWNS) != 0 || mount("none", place.c_str(), "tmpfs", 0, nullptr) != 0)
            _exit(MayNotMount);
        const FollowedFolder disk(folder.Path() + '\\');
        const bool isFound = disk.Path() == folder.Path() + '\\';
        umount2(place.c_str(), MNT_DETACH);
        const bool isGone = disk.Path().empty();
        mount("none", place.c_str(), "tmpfs", 0, nullptr);
        const bool isBack = disk.Path() == folder.Path() + '\\';
        _exit(isFound && isGone && isBack ? Right : Wrong);
    }
    int status = 0;
    waitpid(child, &status, 0);
    if (WEXITSTATUS(status) == MayNotMount) GTEST_SKIP() << "no disks of their own for programs here";
    EXPECT_EQ(status, Right);
}

TEST(Volume, SpaceIsThatOfAFolder) {
    ULONGLONG freeForCaller, size;
    ASSERT_TRUE(GetDiskFreeSpaceEx("C:\\", &freeForCaller, &size, nullptr));
    EXPECT_FALSE(GetDiskFreeSpaceEx("C:\\no such folder", &freeForCaller, &size, nullptr));
    EXPECT_EQ(GetLastError(), ERROR_PATH_NOT_FOUND);
}

}  // namespace
