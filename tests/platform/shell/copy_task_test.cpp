#include "platform/shell/copy_task.h"

#include <fcntl.h>
#include <gmock/gmock.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <cerrno>
#include <filesystem>
#include <fstream>
#include <functional>

#include "tests/support/test_folder.h"

namespace {

/// Moves to another disk; what `onSync` does happens when the copy is made.
class MoveToAnotherDisk : public testing::Test {
protected:
    void SetUp() override {
        struct stat own, other;
        if (!mkdtemp(target.data()) || stat(target.c_str(), &other) != 0 || stat(disk.Native().c_str(), &own) != 0 ||
            own.st_dev == other.st_dev)
            GTEST_SKIP() << "there is one disk only";
        std::filesystem::create_directory(disk.Native("card"));
        disk.Write("card/a.mov", "film");
        disk.Write("card/b.mov", "film");
    }
    void TearDown() override {
        onSync = nullptr;
        std::filesystem::remove_all(target);
    }
    bool Move() { return CopyTask().Move(disk.Native("card"), target); }

    const TestFolder disk;
    std::string target = "/dev/shm/tarvex-test-XXXXXX";

public:
    static inline std::function<int()> onSync;
};

}  // namespace

// In place of the system's.
extern "C" int syncfs(int file) noexcept {
    return MoveToAnotherDisk::onSync ? MoveToAnotherDisk::onSync() : static_cast<int>(syscall(SYS_syncfs, file));
}

static thread_local bool isFullAtTheEnd = false;
extern "C" int close(int file) {
    const bool isWritten = isFullAtTheEnd && (fcntl(file, F_GETFL) & O_ACCMODE) == O_WRONLY;
    const int result = static_cast<int>(syscall(SYS_close, file));
    return isWritten ? errno = ENOSPC, -1 : result;
}

TEST_F(MoveToAnotherDisk, KeepsWhatThatCouldNotTake) {
    onSync = [] { return -1; };
    EXPECT_FALSE(Move());
    EXPECT_EQ(disk.Read("card/a.mov"), "film");
    EXPECT_EQ(disk.Read("card/b.mov"), "film");
}

TEST_F(MoveToAnotherDisk, KeepsWhatCameMeanwhile) {
    onSync = [this] {
        disk.Write("card/late.mov", "film");
        disk.Write("card/b.mov", "film that goes on");
        return 0;
    };
    EXPECT_FALSE(Move());
    EXPECT_FALSE(disk.Has("card/a.mov"));
    EXPECT_EQ(disk.Read("card/b.mov"), "film that goes on");
    EXPECT_EQ(disk.Read("card/late.mov"), "film");
    onSync = nullptr;
    EXPECT_TRUE(Move());
    EXPECT_FALSE(disk.Has("card"));
}

TEST_F(MoveToAnotherDisk, KeepsRightsAndTimes) {
    const std::string film = disk.Native("card/a.mov"), card = disk.Native("card");
    std::filesystem::permissions(film, std::filesystem::perms(0666));
    const auto written = std::filesystem::last_write_time(card) - std::chrono::hours(48);
    std::filesystem::last_write_time(card, written);
    EXPECT_TRUE(Move());
    EXPECT_EQ(std::filesystem::status(target + "/card/a.mov").permissions(), std::filesystem::perms(0666));
    EXPECT_EQ(std::filesystem::last_write_time(target + "/card"), written);
}

TEST(CopyTask, AFileThatItsDiskDoesNotTellAboutIsNotCopied) {
    const TestFolder disk;
    const std::string file = disk.Native(std::string(300, 'a'));  // as little use as one on a disk that was pulled
    EXPECT_FALSE(CopyTask().Copy(file, disk.Native()));
    EXPECT_FALSE(CopyTask().Move(file, disk.Native()));
}

TEST(CopyTask, AFullNetworkDiskGetsNoHalfCopy) {
    const TestFolder disk;
    disk.Write("a.mov", "film");
    std::filesystem::create_directory(disk.Native("share"));
    isFullAtTheEnd = true;
    EXPECT_FALSE(CopyTask().Copy(disk.Native("a.mov"), disk.Native("share")));
    isFullAtTheEnd = false;
    EXPECT_FALSE(disk.Has("share/a.mov"));
}
