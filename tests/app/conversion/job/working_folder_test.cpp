#include "app/conversion/job/working_folder.h"

#include <dirent.h>
#include <dlfcn.h>
#include <fcntl.h>
#include <gmock/gmock.h>
#include <linux/capability.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <atomic>
#include <cctype>
#include <cerrno>
#include <csignal>
#include <cstdarg>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <functional>
#include <random>
#include <thread>
#include <utility>

#include "app/conversion/errors.h"
#include "app/conversion/job/job_note.h"
#include "app/conversion/list/media_cache.h"
#include "app/conversion/list/pool_items.h"
#include "kernel/runtime/results.h"
#include "platform/base/thread.h"
#include "tests/support/await.h"
#include "tests/support/child.h"
#include "tests/support/test_folder.h"

using ::testing::AnyOf;
using ::testing::ElementsAre;
using ::testing::IsEmpty;
using ::testing::UnorderedElementsAre;

namespace {

void WriteText(const std::string& path, const std::string& text) {
    std::ofstream(ToNativePath(path, PathUse::ExactName), std::ios::binary) << text;
}

/// Converts `source` to `destination` in as many words as it takes.
std::string Convert(const std::string& source, const std::string& destination, const std::string& text) {
    WorkingFolder folder;
    std::string output;
    EXPECT_EQ(folder.Create(destination, source), S_OK);
    WriteText(folder.WritePath(), text);
    EXPECT_EQ(folder.Deliver(&output), S_OK);
    return output;
}

/// What the disk is like, on this thread.
thread_local bool refusesNames = false, lowersNames = false, losesFilms = false, isFast = false, isFullForNotes = false;
thread_local bool losesFolders = false;  ///< what is made or removed in them
thread_local bool replacesNothing = false;
thread_local bool listsNothing = false;
thread_local bool isFullForCopies = false;  ///< those of films that were made elsewhere
thread_local bool movesNothing = false;     ///< from one folder to another
thread_local int rivals = 0;                ///< who take a film's name just before it
thread_local std::size_t longestName = 255;
thread_local std::string writtenOnce;     ///< a folder whose files can't be opened again to write to them
thread_local std::string writtenForward;  ///< one whose files are written from start to end only
thread_local std::string lastFilmOnDisk;
thread_local std::function<void()> whileFilmIsFlushed;
thread_local std::uint64_t firstNumber = 0;  ///< of its files. exFAT gives them others whenever it comes back

std::string NameOnDisk(std::string path) {
    for (std::size_t i = path.rfind('/') + 1; lowersNames && i < path.size(); ++i)
        path[i] = static_cast<char>(std::tolower(path[i]));
    return path;
}

std::vector<std::string> Names(const TestFolder& folder) {
    std::vector<std::string> names;
    for (const auto& entry : std::filesystem::directory_iterator(folder.Native()))
        names.push_back(entry.path().filename());
    return names;
}

}  // namespace

// In place of the system's.

extern "C" int open(const char* path, int flags, ...) {
    if (refusesNames && (flags & O_CREAT) && std::strchr(path, ':')) return errno = EINVAL, -1;
    if (std::strlen(path) - std::string(path).rfind('/') - 1 > longestName) return errno = ENAMETOOLONG, -1;
    if (!writtenOnce.empty() && !(flags & O_CREAT) && (flags & O_ACCMODE) != O_RDONLY &&
        std::filesystem::weakly_canonical(path).string().starts_with(writtenOnce))
        return errno = EOPNOTSUPP, -1;
    va_list more;
    va_start(more, flags);
    const mode_t mode = flags & (O_CREAT | O_TMPFILE) ? va_arg(more, mode_t) : 0;
    va_end(more);
    const std::string name = flags & O_CREAT ? NameOnDisk(path) : path;
    return static_cast<int>(syscall(SYS_openat, AT_FDCWD, name.c_str(), flags, mode));
}

extern "C" DIR* opendir(const char* path) {
    static const auto system = reinterpret_cast<DIR* (*)(const char*)>(dlsym(RTLD_NEXT, "opendir"));
    return listsNothing ? (errno = EIO, nullptr) : system(path);
}

extern "C" int unlink(const char* path) {
    return static_cast<int>(syscall(SYS_unlinkat, AT_FDCWD, NameOnDisk(path).c_str(), 0));
}

extern "C" int statx(int folder, const char* path, int flags, unsigned mask, struct statx* facts) noexcept {
    const auto result = static_cast<int>(syscall(SYS_statx, folder, path, flags, mask, facts));
    if (result == 0) facts->stx_ino += firstNumber;
    return result;
}

extern "C" int renameat2(int, const char* from, int, const char* to, unsigned flags) noexcept {
    if (isFullForCopies && !std::filesystem::exists(to)) return errno = ENOSPC, -1;
    if (movesNothing) return errno = EINVAL, -1;
    if (rivals > 0 && rivals--) std::ofstream(to) << "another's";
    return static_cast<int>(syscall(SYS_renameat2, AT_FDCWD, from, AT_FDCWD, to, flags));
}

extern "C" int rename(const char* from, const char* to) {
    if (movesNothing && std::filesystem::path(from).parent_path() != std::filesystem::path(to).parent_path())
        return errno = ENOSYS, -1;
    if (isFullForCopies) return errno = ENOSPC, -1;
    if (replacesNothing && std::filesystem::exists(to)) return errno = EPERM, -1;
    return static_cast<int>(syscall(SYS_renameat2, AT_FDCWD, from, AT_FDCWD, to, 0));
}

extern "C" ssize_t write(int file, const void* bytes, size_t size) {
    if (isFullForNotes && std::filesystem::read_symlink("/proc/self/fd/" + std::to_string(file)).extension() == ".job")
        return errno = ENOSPC, -1;
    struct stat facts {};
    if (!writtenForward.empty() && fstat(file, &facts) == 0 && lseek(file, 0, SEEK_CUR) < facts.st_size &&
        std::filesystem::read_symlink("/proc/self/fd/" + std::to_string(file)).string().starts_with(writtenForward))
        return errno = ESPIPE, -1;
    return syscall(SYS_write, file, bytes, size);
}

extern "C" int fsync(int file) {
    if (isFast) return 0;
    const std::filesystem::path path = std::filesystem::read_symlink("/proc/self/fd/" + std::to_string(file));
    if (losesFolders && std::filesystem::is_directory(path)) return errno = EIO, -1;
    if (path.extension() == ".mpg") {
        if (losesFilms) return errno = EIO, -1;
        lastFilmOnDisk = path;
        if (const auto happens = std::exchange(whileFilmIsFlushed, nullptr)) happens();
    }
    return static_cast<int>(syscall(SYS_fsync, file));
}

TEST(WorkingFolder, DeliversOverItsOwnOlderFilmOnly) {
    const TestFolder folder;
    folder.Write("a.avi", "source");
    EXPECT_EQ(Convert(folder.Path("a.avi"), folder.Path("a.mpg"), "first"), folder.Path("a.mpg"));
    EXPECT_EQ(Convert(folder.Path("a.avi"), folder.Path("a.mpg"), "second"), folder.Path("a.mpg"));
    EXPECT_EQ(folder.Read("a.mpg"), "second");

    // Another source of that name, from another folder.
    folder.Write("b.avi", "other source");
    EXPECT_EQ(Convert(folder.Path("b.avi"), folder.Path("a.mpg"), "third"), folder.Path("a (2).mpg"));
    EXPECT_EQ(Convert(folder.Path("b.avi"), folder.Path("a.mpg"), "fourth"), folder.Path("a (2).mpg"));
    // A file that appears while the job runs.
    WorkingFolder job;
    std::string output;
    ASSERT_EQ(job.Create(folder.Path("c.mpg"), folder.Path("a.avi")), S_OK);
    WriteText(job.WritePath(), "film");
    folder.Write("c.mpg", "the user's");
    ASSERT_EQ(job.Deliver(&output), S_OK);
    EXPECT_EQ(output, folder.Path("c (2).mpg"));
    EXPECT_EQ(folder.Read("c.mpg"), "the user's");
    EXPECT_THAT(Names(folder), UnorderedElementsAre("a.avi", "b.avi", "a.mpg", "a (2).mpg", "c.mpg", "c (2).mpg"));
}

TEST(WorkingFolder, ADeletedFilmLeavesNothingToTheFileThatGetsItsNumber) {
    const TestFolder folder;
    const auto numberOf = [&](const std::string& name) {
        struct stat facts {};
        return stat(folder.Native(name).c_str(), &facts) == 0 ? facts.st_ino : 0;
    };
    ASSERT_EQ(Convert(folder.Path("b.avi"), folder.Path("b.mpg"), "film"), folder.Path("b.mpg"));
    const ino_t number = numberOf("b.mpg");
    std::filesystem::remove(folder.Native("b.mpg"));
    std::string name;
    for (int i = 0; i < 1000 && (name.empty() || numberOf(name) != number); ++i)
        folder.Write(name = std::to_string(i), "older");
    if (numberOf(name) != number) GTEST_SKIP() << "this disk gives no number again";
    std::filesystem::rename(folder.Native(name), folder.Native("b.mpg"));
    EXPECT_EQ(Convert(folder.Path("b.avi"), folder.Path("b.mpg"), "film"), folder.Path("b (2).mpg"));
}

TEST(WorkingFolder, TheFilmOfAnotherMemoryCardStays) {
    const TestFolder folder;
    folder.Write("a.avi", "first card");
    EXPECT_EQ(Convert(folder.Path("a.avi"), folder.Path("a.mpg"), "first"), folder.Path("a.mpg"));
    folder.Write("a.avi", "the second card");
    EXPECT_EQ(Convert(folder.Path("a.avi"), folder.Path("a.mpg"), "second"), folder.Path("a (2).mpg"));
    EXPECT_EQ(Convert(folder.Path("a.avi"), folder.Path("a.mpg"), "third"), folder.Path("a (2).mpg"));
    EXPECT_EQ(folder.Read("a.mpg"), "first");
}

TEST(WorkingFolder, FilmsOnAStickThatWasAwayMeanwhileAreRenewed) {
    const TestFolder folder;
    const auto convertBoth = [&] {
        for (const std::string name : {"a", "b"})
            EXPECT_EQ(Convert(folder.Path(name + ".avi"), folder.Path(name + ".mpg"), name),
                      folder.Path(name + ".mpg"));
    };
    convertBoth();
    for (firstNumber = 1; firstNumber < 10; ++firstNumber) convertBoth();
    firstNumber = 0;
}

TEST(WorkingFolder, AFilmThatSomebodyHasChangedStays) {
    const TestFolder folder;
    folder.Write("a.avi", "source");
    ASSERT_EQ(Convert(folder.Path("a.avi"), folder.Path("a.mpg"), "film"), folder.Path("a.mpg"));
    std::ofstream(folder.Native("a.mpg"), std::ios::app) << " with a title";
    EXPECT_EQ(Convert(folder.Path("a.avi"), folder.Path("a.mpg"), "film"), folder.Path("a (2).mpg"));
    EXPECT_EQ(folder.Read("a.mpg"), "film with a title");
}

TEST(WorkingFolder, TheTextsOfAFilmThatIsGoneKeepNoNameAndGoToNoOther) {
    const TestFolder folder;
    std::string output;
    for (const char* const name : {"a.mpg.qvl", "b.mpg.qvl", "c.mpg", "c.mpg.qvl", "c (2).mpg.qvl"})
        folder.Write(name, "old");
    for (const char* const name : {"a.mpg", "c.mpg"}) {
        WorkingFolder job;
        ASSERT_EQ(job.Create(folder.Path(name), folder.Path("a.avi")), S_OK);
        WriteText(job.WritePath(), "film");
        WriteText(job.WritePath() + ".qvl", "new");
        ASSERT_EQ(job.Deliver(&output), S_OK);
    }
    EXPECT_EQ(Convert(folder.Path("b.avi"), folder.Path("b.mpg"), "a film without texts"), folder.Path("b.mpg"));
    EXPECT_THAT(Names(folder), UnorderedElementsAre("a.mpg", "a.mpg.qvl", "b.mpg", "c.mpg", "c.mpg.qvl", "c (2).mpg",
                                                    "c (2).mpg.qvl"));
    EXPECT_EQ(folder.Read("a.mpg.qvl"), "new");
    EXPECT_EQ(folder.Read("c.mpg.qvl"), "old");
    EXPECT_EQ(folder.Read("c (2).mpg.qvl"), "new");
}

TEST(WorkingFolder, TheSourceStays) {
    const TestFolder folder;
    folder.Write("a.mpg", "source");
    EXPECT_EQ(Convert(folder.Path("a.mpg"), folder.Path("a.mpg"), "film"), folder.Path("a (2).mpg"));
    EXPECT_EQ(folder.Read("a.mpg"), "source");
}

TEST(WorkingFolder, AVolumeThatRefusesTheNameGetsASimilarOne) {
    const TestFolder folder;
    folder.Write("c:d", "no folder");
    refusesNames = true;
    EXPECT_EQ(Convert(folder.Path("a.avi"), FromNativePath(folder.Native("a:b.mpg")), "film"), folder.Path("a：b.mpg"));
    EXPECT_EQ(Convert(folder.Path("a.avi"), FromNativePath(folder.Native("c:d/a.mpg")), "film"),
              folder.Path("c：d\\a.mpg"));
    refusesNames = false;
    EXPECT_THAT(Names(folder), UnorderedElementsAre("a：b.mpg", "c:d", "c：d"));
}

TEST(WorkingFolder, AVolumeThatTakesNoFilmSaysWhy) {
    const TestFolder folder;
    WorkingFolder job;
    longestName = 50;  // encrypted ones have room for 143
    EXPECT_EQ(job.Create(folder.Path(std::string(50, 'n') + ".mpg"), folder.Path("a.avi")), CONVERT_E_PATHTOOLONG);
    longestName = 255;
    EXPECT_EQ(job.Create("C:\\sys\\a.mpg", folder.Path("a.avi")), QV_E_WRITE) << "nobody can write there";
    EXPECT_THAT(Names(folder), IsEmpty());
}

TEST(WorkingFolder, AVolumeThatChangesTheNameKeepsNoFilmBack) {
    const TestFolder folder;
    std::string output;
    WorkingFolder job;
    lowersNames = true;
    ASSERT_EQ(job.Create(folder.Path("Film.mpg"), folder.Path("a.avi")), S_OK);
    UniqueFile(CreateFile(job.WritePath().c_str(), GENERIC_WRITE, 0, nullptr, CREATE_NEW, 0, nullptr));
    lowersNames = false;
    EXPECT_EQ(job.Deliver(&output), S_OK);
    EXPECT_EQ(output, folder.Path("Film.mpg"));
    EXPECT_THAT(Names(folder), ElementsAre("Film.mpg"));
}

TEST(WorkingFolder, AFilmForANetworkPlaceThatTakesOnlyWholeFilesIsMadeElsewhere) {
    for (std::string* const place : {&writtenOnce, &writtenForward}) {
        const TestFolder folder;
        std::string output;
        WorkingFolder job;
        *place = std::filesystem::canonical(folder.Native());
        ASSERT_EQ(job.Create(folder.Path("a.mpg"), folder.Path("a.avi")), S_OK);
        WriteText(job.WritePath(), "half");
        UniqueFile again(
            CreateFile(job.WritePath().c_str(), GENERIC_READ | GENERIC_WRITE, 0, nullptr, OPEN_EXISTING, 0, nullptr));
        EXPECT_TRUE(WriteFile(again.get(), "film", 4, nullptr, nullptr));
        again.reset();
        EXPECT_EQ(job.Deliver(&output), S_OK);
        EXPECT_EQ(output, folder.Path("a.mpg"));
        EXPECT_EQ(folder.Read("a.mpg"), "film");
        EXPECT_EQ(Convert(folder.Path("a.avi"), folder.Path("a.mpg"), "newer"), folder.Path("a.mpg"));
        place->clear();
        EXPECT_EQ(folder.Read("a.mpg"), "newer");
        EXPECT_THAT(Names(folder), ElementsAre("a.mpg"));
        EXPECT_TRUE(std::filesystem::is_empty(DataFolder() + "/conversions"));
    }
}

/// The copy at the network place is named after the path that a film has here.
TEST(WorkingFolder, ComputersThatWereSetUpAlikeCopyNoFilmOverTheOthers) {
    const TestFolder folder;
    writtenOnce = folder.Native();
    std::string paths[2];
    for (std::string& path : paths) {
        WorkingFolder job;
        EXPECT_EQ(job.Create(folder.Path("a.mpg"), folder.Path("a.avi")), S_OK);
        path = std::filesystem::canonical(ToNativePath(job.Path()));
    }
    writtenOnce.clear();
    EXPECT_NE(paths[0], paths[1]);
}

TEST(WorkingFolder, AnOldFilmThatAnotherComputerPlaysStaysBesideTheNewOne) {
    const TestFolder folder;
    EXPECT_EQ(Convert(folder.Path("a.avi"), folder.Path("a.mpg"), "old"), folder.Path("a.mpg"));
    replacesNothing = true;
    EXPECT_EQ(Convert(folder.Path("a.avi"), folder.Path("a.mpg"), "new"), folder.Path("a (2).mpg"));
    replacesNothing = false;
    EXPECT_EQ(folder.Read("a.mpg"), "old");
    EXPECT_EQ(folder.Read("a (2).mpg"), "new");
    EXPECT_THAT(Names(folder), UnorderedElementsAre("a.mpg", "a (2).mpg"));
}

TEST(WorkingFolder, AFilmGetsANumberThoughOthersAreAfterTheSame) {
    const TestFolder folder;
    folder.Write("a.avi", "source");
    rivals = 3;
    EXPECT_EQ(Convert(folder.Path("a.avi"), folder.Path("a.mpg"), "film"), folder.Path("a (4).mpg"));
    EXPECT_EQ(folder.Read("a (4).mpg"), "film");
    EXPECT_EQ(Names(folder).size(), 5u);
}

TEST(WorkingFolder, AFilmReachesAPhoneThatMovesNothingToAnotherFolder) {
    const TestFolder folder;
    movesNothing = true;
    EXPECT_EQ(Convert(folder.Path("a.avi"), folder.Path("a.mpg"), "film"), folder.Path("a.mpg"));
    movesNothing = false;
    EXPECT_EQ(folder.Read("a.mpg"), "film");
    EXPECT_THAT(Names(folder), ElementsAre("a.mpg"));
}

TEST(WorkingFolder, ANetworkPlaceThatIsFullForTheFinishedFilmSaysSo) {
    const TestFolder folder;
    writtenOnce = std::filesystem::canonical(folder.Native());
    for (const bool hasOldFilm : {false, true}) {
        if (hasOldFilm) Convert(folder.Path("a.avi"), folder.Path("a.mpg"), "old");
        std::string output;
        WorkingFolder job;
        ASSERT_EQ(job.Create(folder.Path("a.mpg"), folder.Path("a.avi")), S_OK);
        WriteText(job.WritePath(), "new");
        isFullForCopies = true;
        EXPECT_EQ(job.Deliver(&output), QV_E_DISKFULL) << hasOldFilm;
        isFullForCopies = false;
    }
    writtenOnce.clear();
    EXPECT_EQ(folder.Read("a.mpg"), "old");
    EXPECT_THAT(Names(folder), ElementsAre("a.mpg"));
}

TEST(WorkingFolder, AFilmThatMayNotBeOnTheDiskIsNoFilm) {
    const TestFolder folder;
    std::string output;
    WorkingFolder job;
    ASSERT_EQ(job.Create(folder.Path("a.mpg"), folder.Path("a.avi")), S_OK);
    WriteText(job.WritePath(), "film");
    losesFilms = true;
    EXPECT_EQ(job.Deliver(&output), QV_E_WRITE);
    losesFilms = false;
    EXPECT_THAT(Names(folder), ElementsAre());
}

TEST(WorkingFolder, AFilmWhoseDiskGoesAsItComesOutIsNotComplete) {
    const TestFolder folder;
    std::string output;
    WorkingFolder job;
    ASSERT_EQ(job.Create(folder.Path("a.mpg"), folder.Path("a.avi")), S_OK);
    WriteText(job.WritePath(), "film");
    whileFilmIsFlushed = [] { listsNothing = true; };
    EXPECT_EQ(job.Deliver(&output), QV_E_WRITE);
    listsNothing = false;
    RecoverWorkingFolders();
    EXPECT_THAT(Names(folder), ElementsAre("a.mpg"));
}

TEST(WorkingFolder, APowerFailureTakesNoFilmBackToItsWorkingFolder) {
    const TestFolder folder;
    Convert(folder.Path("a.avi"), folder.Path("a.mpg"), "film");
    EXPECT_EQ(lastFilmOnDisk, folder.Native("a.mpg"));
}

/// Converts a.avi to a.mpg on a disk that doesn't say that it has the film. Gives the film's place in its working
/// folder, which is there again.
std::filesystem::path ConvertWithoutAnswer(const TestFolder& folder) {
    std::string output;
    WorkingFolder job;
    EXPECT_EQ(job.Create(folder.Path("a.mpg"), folder.Path("a.avi")), S_OK);
    const std::filesystem::path written = ToNativePath(job.WritePath());
    const std::filesystem::path hidden = std::filesystem::canonical(written.parent_path());
    WriteText(job.WritePath(), "film");
    whileFilmIsFlushed = [] { losesFilms = true; };  // from the next time on, when it has been moved
    EXPECT_EQ(job.Deliver(&output), S_OK);
    losesFilms = false;
    std::filesystem::create_directory(hidden);
    return hidden / "a.mpg";
}

TEST(WorkingFolder, AFilmThatGoesBackBecauseItsDiskWasPulledComesOutAtTheNextStart) {
    const TestFolder folder;
    const std::filesystem::path hidden = ConvertWithoutAnswer(folder);
    std::filesystem::rename(folder.Native("a.mpg"), hidden);
    RecoverWorkingFolders();
    EXPECT_THAT(Names(folder), ElementsAre("a.mpg"));
}

/// FAT isn't here: two names for one file stand for what it leaves. The second film would lose its contents with the
/// first.
TEST(WorkingFolder, AFilmThatAPowerFailureLeftAtBothPlacesGetsNoSecondName) {
    const TestFolder folder;
    const std::filesystem::path hidden = ConvertWithoutAnswer(folder);
    std::filesystem::create_hard_link(folder.Native("a.mpg"), hidden);
    RecoverWorkingFolders();
    EXPECT_THAT(Names(folder), UnorderedElementsAre("a.mpg", hidden.parent_path().filename()));
    EXPECT_TRUE(std::filesystem::is_empty(DataFolder() + "/conversions"));
}

TEST(WorkingFolder, HalfAFilmThatSeemedRemovedFromAPulledDiskGoesAtTheNextStart) {
    const TestFolder folder;
    WorkingFolder job;
    ASSERT_EQ(job.Create(folder.Path("a.mpg"), folder.Path("a.avi")), S_OK);
    const std::filesystem::path hidden = std::filesystem::canonical(ToNativePath(job.Path()));
    losesFolders = true;
    job.Discard();
    losesFolders = false;
    std::filesystem::create_directory(hidden);
    std::ofstream(hidden / "a.mpg") << "half a";
    RecoverWorkingFolders();
    EXPECT_THAT(Names(folder), ElementsAre());
}

TEST(WorkingFolder, AStickThatIsPulledRightAfterItsFilmKeepsNoEmptyFolder) {
    const TestFolder folder;
    std::string output;
    WorkingFolder job;
    ASSERT_EQ(job.Create(folder.Path("a.mpg"), folder.Path("a.avi")), S_OK);
    const std::filesystem::path hidden = std::filesystem::canonical(ToNativePath(job.Path()));
    WriteText(job.WritePath(), "film");
    losesFolders = true;
    EXPECT_EQ(job.Deliver(&output), S_OK);
    losesFolders = false;
    std::filesystem::create_directory(hidden);
    RecoverWorkingFolders();
    EXPECT_THAT(Names(folder), ElementsAre("a.mpg"));
}

TEST(WorkingFolder, AFullHomeDiskKeepsNoFilmFromAnotherOne) {
    const TestFolder folder;
    isFullForNotes = true;
    EXPECT_EQ(Convert(folder.Path("a.avi"), folder.Path("a.mpg"), "film"), folder.Path("a.mpg"));
    isFullForNotes = false;
    EXPECT_EQ(folder.Read("a.mpg"), "film");
    EXPECT_THAT(Names(folder), ElementsAre("a.mpg"));
    EXPECT_TRUE(std::filesystem::is_empty(DataFolder() + "/conversions"));
}

TEST(WorkingFolder, AFilmArrivesInItsFolderWhateverThatIsCalledByThen) {
    const TestFolder folder;
    for (const bool isDelivered : {true, false}) {
        std::filesystem::create_directories(folder.Native("films/new"));
        WorkingFolder job;
        std::string output;
        ASSERT_EQ(job.Create(folder.Path("films\\new\\a.mpg"), folder.Path("a.avi")), S_OK);
        std::filesystem::rename(folder.Native("films"), folder.Native("holidays"));
        std::filesystem::create_directories(folder.Native("films/new"));  // another one takes the name
        WriteText(job.WritePath(), "film");
        if (isDelivered) {
            ASSERT_EQ(job.Deliver(&output), S_OK);
            EXPECT_EQ(output, folder.Path("holidays\\new\\a.mpg"));
            EXPECT_EQ(folder.Read("holidays/new/a.mpg"), "film");
            std::filesystem::remove(folder.Native("holidays/new/a.mpg"));
        }
        job.Discard();
        EXPECT_TRUE(std::filesystem::is_empty(folder.Native("holidays/new")));
        EXPECT_TRUE(std::filesystem::is_empty(folder.Native("films/new")));
        std::filesystem::remove_all(folder.Native("holidays"));
    }
}

TEST(WorkingFolder, AFolderMayBeRenamedWhileItsFilmGoesToTheDisk) {
    const TestFolder folder;
    std::filesystem::create_directories(folder.Native("films"));
    WorkingFolder job;
    std::string output;
    ASSERT_EQ(job.Create(folder.Path("films\\a.mpg"), folder.Path("a.avi")), S_OK);
    WriteText(job.WritePath(), "film");
    WriteText(job.WritePath() + ".qvl", "side file");
    whileFilmIsFlushed = [&] { std::filesystem::rename(folder.Native("films"), folder.Native("holidays")); };
    EXPECT_EQ(job.Deliver(&output), S_OK);
    EXPECT_EQ(output, folder.Path("holidays\\a.mpg"));
    EXPECT_EQ(folder.Read("holidays/a.mpg"), "film");
    EXPECT_EQ(folder.Read("holidays/a.mpg.qvl"), "side file");
}

TEST(WorkingFolder, ALongNameInAShortFolderLeavesTheWriterRoom) {
    char native[] = "/tmp/XXXXXX";
    ASSERT_TRUE(mkdtemp(native));
    const std::string folder = FromNativePath(native) + "\\", ending = ".mpg", working = ".10.TMP\\";
    const std::string name = std::string(MAX_PATH - 1 - (folder + working + ending).size(), 'x') + ending;
    {
        WorkingFolder job;
        EXPECT_EQ(job.Create(folder + name, folder + "a.avi"), S_OK);
        EXPECT_LT(job.WritePath().size(), std::size_t{MAX_PATH});
    }
    EXPECT_TRUE(std::filesystem::remove(native));
}

TEST(WorkingFolder, AProtectedFileStays) {
    const TestFolder folder;
    folder.Write("a.mpg", "protected");
    ASSERT_TRUE(SetFileAttributes(folder.Path("a.mpg").c_str(), FILE_ATTRIBUTE_READONLY));
    EXPECT_EQ(Convert(folder.Path("a.avi"), folder.Path("a.mpg"), "film"), folder.Path("a (2).mpg"));
    EXPECT_THAT(Names(folder), UnorderedElementsAre("a.mpg", "a (2).mpg"));
}

TEST(WorkingFolder, AFileOfTheListStays) {
    const TestFolder folder;
    ASSERT_EQ(Convert(folder.Path("a.avi"), folder.Path("a.mpg"), "waits"), folder.Path("a.mpg"));
    auto record = std::make_unique<MediaFileRecord>();
    record->path = folder.Path("A.mpg");
    MediaFileRecord* added = nullptr;
    ASSERT_EQ(MediaCache_AddFile(std::move(record), &added), S_OK);
    EXPECT_EQ(Convert(folder.Path("a.avi"), folder.Path("a.mpg"), "film"), folder.Path("a (2).mpg"));
    MediaCache_RemoveRecord(*added);
    std::filesystem::create_hard_link(folder.Native("a.mpg"), folder.Native("other.mpg"));
    record = std::make_unique<MediaFileRecord>();
    record->path = folder.Path("other.mpg");
    record->details = std::make_shared<ItemDetails>(ItemDetails{.size = 5});
    ASSERT_EQ(MediaCache_AddFile(std::move(record), &added), S_OK);
    EXPECT_EQ(Convert(folder.Path("a.avi"), folder.Path("a.mpg"), "film"), folder.Path("a (2).mpg"));
    MediaCache_RemoveRecord(*added);
    EXPECT_EQ(Convert(folder.Path("a.avi"), folder.Path("a.mpg"), "film"), folder.Path("a.mpg"));
}

TEST(WorkingFolder, WhatIsGivenUpLeavesNothing) {
    const TestFolder folder;
    folder.Write("a.mpg", "old");
    {
        WorkingFolder job;
        ASSERT_EQ(job.Create(folder.Path("a.mpg"), folder.Path("a.avi")), S_OK);
        WriteText(job.WritePath(), "half a fi");
    }
    UniqueFile crashed;
    {
        WorkingFolder job;
        ASSERT_EQ(job.Create(folder.Path("a.mpg"), folder.Path("a.avi")), S_OK);
        crashed.reset(CreateFile(job.WritePath().c_str(), GENERIC_WRITE, 0, nullptr, CREATE_NEW, 0, nullptr));
        ASSERT_TRUE(crashed);
    }
    WorkingFolder empty;
    std::string output;
    ASSERT_EQ(empty.Create(folder.Path("a.mpg"), folder.Path("a.avi")), S_OK);
    EXPECT_TRUE(FAILED(empty.Deliver(&output))) << "a writer that wrote nothing";
    EXPECT_THAT(Names(folder), ElementsAre("a.mpg"));
    EXPECT_EQ(folder.Read("a.mpg"), "old");
}

/// Nobody changes anything in this folder, not even the superuser on this thread.
class FrozenFolder {
public:
    explicit FrozenFolder(std::string native) : native_(std::move(native)) {
        chmod(native_.c_str(), 0555);
        syscall(SYS_capget, &header_, rights_);
        __user_cap_data_struct fewer[2] = {rights_[0], rights_[1]};
        fewer[0].effective &= ~(1u << CAP_DAC_OVERRIDE);
        syscall(SYS_capset, &header_, fewer);
    }
    ~FrozenFolder() {
        syscall(SYS_capset, &header_, rights_);
        chmod(native_.c_str(), 0755);
    }

private:
    std::string native_;
    __user_cap_header_struct header_{_LINUX_CAPABILITY_VERSION_3, 0};
    __user_cap_data_struct rights_[2]{};
};

TEST(WorkingFolder, AFilmThatCantBeMovedComesOutAtTheNextStart) {
    const TestFolder folder;
    std::string output;
    WorkingFolder job;
    ASSERT_EQ(job.Create(folder.Path("a.mpg"), folder.Path("a.avi")), S_OK);
    WriteText(job.WritePath(), "film");
    folder.Write("a.mpg", "the user's");
    {
        const FrozenFolder frozen(folder.Native());
        EXPECT_EQ(job.Deliver(&output), QV_E_WRITE);
        RecoverWorkingFolders();
    }
    EXPECT_THAT(Names(folder), UnorderedElementsAre("a.mpg", ".1.TMP"));
    RecoverWorkingFolders();
    EXPECT_THAT(Names(folder), UnorderedElementsAre("a.mpg", "a (2).mpg"));
    EXPECT_EQ(folder.Read("a (2).mpg"), "film");
    EXPECT_TRUE(std::filesystem::is_empty(DataFolder() + "/conversions"));
}

TEST(WorkingFolder, ADamagedNoteEmptiesNoOtherFolder) {
    const TestFolder folder;
    folder.Write("letter.txt", "the user's");
    JobNote note;
    note.Create();
    note.Write('d', folder.Path() + '\\');
    note.Write('f', folder.Path() + '\\');
    note.Write('m', "0");
    note.Leave();
    RecoverWorkingFolders();
    EXPECT_EQ(folder.Read("letter.txt"), "the user's");
}

// Each film is one letter, many times.
constexpr std::size_t FilmSize = 200'000;

static const ChildRole converter("converter", [](const std::vector<std::string>& arguments) {
    const std::string source = arguments[0] + "\\a.avi", destination = arguments[0] + "\\a.mpg";
    for (char letter = 'b';; letter = letter == 'z' ? 'b' : static_cast<char>(letter + 1)) {
        WorkingFolder job;
        std::string output;
        if (FAILED(job.Create(destination, source))) return 1;
        std::ofstream file(ToNativePath(job.WritePath(), PathUse::ExactName), std::ios::binary);
        for (int part = 0; part < 10; ++part) file << std::string(FilmSize / 10, letter) << std::flush;
        file.close();
        WriteText(job.WritePath() + ".qvl", std::string(10, letter));
        if (FAILED(job.Deliver(&output))) return 2;
    }
    return 0;
});

TEST(WorkingFolder, KilledAtAnyMomentAFilmIsWholeAndNothingElseIsLeft) {
    std::mt19937 random(7);
    for (int round = 0; round < 10; ++round) {
        const TestFolder folder;
        folder.Write("a.avi", "source");
        RunAndKill("converter", '"' + folder.Path() + '"', [&] {
            Await([&] { return folder.Has("a.mpg.qvl"); });
            Sleep(random() % 30);
        });
        RecoverWorkingFolders();
        // The next run knows no film of this one, and replaces none.
        for (const std::string& name : Names(folder)) {
            ASSERT_THAT(name, AnyOf("a.avi", "a.mpg", "a.mpg.qvl", "a (2).mpg", "a (2).mpg.qvl")) << "round " << round;
            if (!name.ends_with(".mpg")) continue;
            const std::string film = folder.Read(name);
            ASSERT_EQ(film.size(), FilmSize) << "round " << round;
            EXPECT_EQ(film.find_first_not_of(film[0]), std::string::npos);
            EXPECT_EQ(folder.Read(name + ".qvl"), std::string(10, film[0])) << name << " in round " << round;
        }
    }
}

TEST(WorkingFolder, WhatAKillLeftIsFoundInAFolderThatWasRenamed) {
    const TestFolder folder;
    std::filesystem::create_directories(folder.Native("films"));
    RunAndKill("converter", '"' + folder.Path("films") + '"',
               [&] { Await([&] { return folder.Has("films/.1.TMP/a.mpg"); }); });
    std::filesystem::rename(folder.Native("films"), folder.Native("holidays"));
    WorkingFolder next;
    std::string output;
    ASSERT_EQ(next.Create(folder.Path("films\\b.mpg"), folder.Path("b.avi")), S_OK);
    WriteText(next.WritePath(), "film");

    RecoverWorkingFolders();
    for (const auto& entry : std::filesystem::directory_iterator(folder.Native("holidays")))
        EXPECT_TRUE(entry.is_regular_file()) << entry.path();
    EXPECT_EQ(next.Deliver(&output), S_OK);
    EXPECT_EQ(folder.Read("films/b.mpg"), "film");
}

// Enough that the program is killed while it moves them.
constexpr std::size_t SideFiles = 40;

static const ChildRole overtaken("overtaken", [](const std::vector<std::string>& arguments) {
    for (int number = 1;; ++number) {
        const std::string destination = arguments[0] + '\\' + std::to_string(number) + ".mpg";
        WorkingFolder job;
        std::string output;
        if (FAILED(job.Create(destination, arguments[0] + "\\a.avi"))) return 1;
        WriteText(job.WritePath(), "film");
        for (std::size_t i = 0; i < SideFiles; ++i) WriteText(job.WritePath() + '.' + std::to_string(i), "film");
        WriteText(destination, "");  // the user's, complete at once
        if (FAILED(job.Deliver(&output))) return 2;
    }
    return 0;
});

TEST(WorkingFolder, KilledWhileItMovesAFilmWhoseNameWasTakenTheRestFollows) {
    for (int round = 0; round < 5; ++round) {
        const TestFolder folder;
        RunAndKill("overtaken", '"' + folder.Path() + '"', [&] {
            for (int look = 0; look < 1'000'000 && !folder.Has("1 (2).mpg"); ++look) continue;
        });
        RecoverWorkingFolders();
        std::size_t parts = 0;
        for (const std::string& name : Names(folder)) {
            const bool isPart = name.find(" (2).mpg") != std::string::npos;
            parts += isPart;
            EXPECT_EQ(folder.Read(name), isPart ? "film" : "") << name;
        }
        EXPECT_EQ(parts % (1 + SideFiles), 0u) << "round " << round;
    }
}

TEST(WorkingFolder, AJobBeginsWhileThoseOfAnEarlierRunAreLookedThrough) {
    const TestFolder folder;
    folder.Write("a.avi", "source");
    const std::string notes = std::string(getenv("TARVEX_HOME")) + "/data/conversions";
    std::filesystem::create_directories(notes);
    std::atomic<bool> isDone = false;
    std::thread recovery([&] {
        while (!isDone) {
            std::ofstream(notes + "/1.job") << "left by a kill";
            RecoverWorkingFolders();
        }
    });
    int begun = 0;
    isFast = true;
    while (begun < 3000 && SUCCEEDED(WorkingFolder().Create(folder.Path("a.mpg"), folder.Path("a.avi")))) ++begun;
    isFast = false;
    isDone = true;
    recovery.join();
    EXPECT_EQ(begun, 3000);
}

TEST(WorkingFolder, FilmsComeOutWhileOtherProgramsStart) {
    const TestFolder folder;
    std::atomic<bool> isDone = false;
    std::vector<std::thread> starts;
    while (starts.size() < 4)
        starts.emplace_back([&] {
            while (!isDone) RecoverWorkingFolders();
        });
    isFast = true;
    for (int film = 0; film < 500 && !HasFailure(); ++film)
        EXPECT_EQ(Convert(folder.Path("a.avi"), folder.Path("a.mpg"), "film"), folder.Path("a.mpg"));
    isFast = false;
    isDone = true;
    for (std::thread& start : starts) start.join();
}
