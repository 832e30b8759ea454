#include "kernel/fileio/settings_store.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <algorithm>
#include <fstream>
#include <iterator>
#include <random>
#include <thread>

#include "kernel/fxchain/fx_packages.h"
#include "kernel/runtime/path.h"
#include "kernel/runtime/registry.h"
#include "platform/base/clock.h"
#include "tests/support/await.h"
#include "tests/support/child.h"
#include "tests/support/full_disk.h"
#include "tests/support/test_folder.h"

// Whatever ends the program while it saves, what was saved is whole: as before, or as it was to be.

namespace {

constexpr GUID PackageId{1, 2, 3, {4}};
constexpr SettingsPlace Templates{"Software\\Test\\Templates", "Test Templates", ".qvt", 1024, true};

/// Every second version is too large for the registry.
SavedSettings DataOf(BYTE version) { return SavedSettings(version % 2 ? 3000 : 100, version); }

void SaveTemplate(BYTE version) {
    const UniqueKey key = CreateKey(HKEY_CURRENT_USER, Templates.key);
    WriteSettings(Templates, key.get(), "mine", "", "mine", DataOf(version));
}

void ExpectWholeTemplate() {
    SavedSettings data;
    ASSERT_EQ(ReadSettings(OpenKey(HKEY_CURRENT_USER, Templates.key).get(), "mine", &data), S_OK);
    EXPECT_TRUE(data == DataOf(data.front()));
}

/// Under a name of its own, and then under the next one.
void SavePackage(BYTE version) {
    tQVFXPACKAGEINFO package{PackageId, "", version, version};
    const SavedSettings data = DataOf(version);
    std::fill_n(package.name, 9, static_cast<char>(version));
    FXPackage_SavePackageData(data.data(), static_cast<DWORD>(data.size()), &package, ".qvg");
    std::fill_n(package.name, 9, static_cast<char>(version + 1));
    FXPackage_RenamePackage(&package);
}

void ExpectWholePackage() {
    tQVFXPACKAGEINFO package{};
    SavedSettings data;
    ASSERT_EQ(FXPackage_GetPackageInfo(PackageId, &package), S_OK);
    HKEY key = nullptr;
    FXPackage_OpenPackageRegKey(PackageId, &key, FALSE);
    ASSERT_EQ(ReadSettings(UniqueKey(key).get(), "Stream", &data), S_OK);
    const auto version = static_cast<BYTE>(package.type);
    EXPECT_TRUE(data == DataOf(version));
    EXPECT_EQ(package.flags, version);
    EXPECT_TRUE(package.name[8] == version || package.name[8] == version + 1);
}

const struct Kind {
    void (*save)(BYTE version);
    void (*expectWhole)();
} Kinds[] = {{SaveTemplate, ExpectWholeTemplate}, {SavePackage, ExpectWholePackage}};

const ChildRole saver("settings-saver", [](const std::vector<std::string>& arguments) {
    std::ofstream(arguments[1]) << "begun";
    for (BYTE version = 'a';; version = version == 'y' ? 'a' : version + 1)
        Kinds[std::stoi(arguments[0])].save(version);
    return 0;
});

/// The registry's latest changes, and what of them a power failure would leave.
std::string Changes() {
    std::ifstream file(ConfigFolder() + "/registry.db-wal", std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
}
std::string changesOnDisk;
int deletedFiles = 0, deletedTooEarly = 0;

}  // namespace

// In place of the system's.

extern "C" int fdatasync(int file) {
    const int result = static_cast<int>(syscall(SYS_fdatasync, file));
    changesOnDisk = Changes();
    return result;
}

extern "C" int unlink(const char* path) noexcept {
    const std::string_view name = path;
    if (name.ends_with(".qvt") || name.ends_with(".qvg")) {
        ++deletedFiles;
        deletedTooEarly += changesOnDisk != Changes();
    }
    return static_cast<int>(syscall(SYS_unlinkat, AT_FDCWD, path, 0));
}

TEST(SavedSettings, NameNoFileThatIsGoneAfterAPowerFailure) {
    deletedFiles = deletedTooEarly = 0;
    for (const Kind& kind : Kinds)
        for (BYTE version = 'a'; version < 'e'; ++version) kind.save(version);
    EXPECT_GE(deletedFiles, 4);
    EXPECT_EQ(deletedTooEarly, 0);
}

TEST(SavedSettings, AreThereAfterAPowerFailure) {
    SaveTemplate('b');
    EXPECT_TRUE(changesOnDisk == Changes());
}

TEST(SavedSettings, AreWholeAfterAKill) {
    std::random_device random;
    for (std::size_t kind = 0; kind < std::size(Kinds); ++kind) {
        for (int round = 0; round < 5; ++round) {
            const TestFolder folder;
            Kinds[kind].save('A');
            RunAndKill("settings-saver", std::to_string(kind) + " \"" + folder.Native("begun") + '"', [&] {
                Await([&] { return folder.Has("begun"); });
                std::this_thread::sleep_for(std::chrono::microseconds(random() % 20'000));
            });
            Kinds[kind].expectWhole();
        }
    }
}

TEST(SavedSettings, AreWholeWhenTheDiskIsFull) {
    constexpr rlim_t Step = 4096;
    for (const Kind& kind : Kinds) {
        kind.save('a');
        for (BYTE version = 'b'; version < 'y'; ++version) {
            RegFlushKey(HKEY_CURRENT_USER);  // the next changes go to the beginning of their file
            {
                const FullDisk disk((version - 'b') * Step);
                kind.save(version);
            }
            kind.expectWhole();
        }
    }
}

TEST(SavedSettings, MoveWithTheHome) {
    SaveTemplate('a');
    SavePackage('a');
    HKEY package = nullptr;
    FXPackage_OpenPackageRegKey(PackageId, &package, FALSE);
    const UniqueKey keys[] = {CreateKey(HKEY_CURRENT_USER, Templates.key), UniqueKey(package)};
    const char* const values[] = {"mine", "Stream"};
    std::string files[2];
    for (const int i : {0, 1}) {
        files[i] = LoadText(keys[i].get(), values[i]);
        const std::string before = "C:\\home\\before" + files[i].substr(FromNativePath(DataFolder()).size());
        RegSetValueEx(keys[i].get(), values[i], 0, REG_SZ, reinterpret_cast<const BYTE*>(before.c_str()),
                      static_cast<DWORD>(before.size() + 1));
        Kinds[i].expectWhole();
    }
    DeleteSettings(Templates, keys[0].get(), values[0]);
    FXPackage_DeletePackage(PackageId);
    for (const std::string& file : files) EXPECT_FALSE(QvDoesFileExist(file.c_str())) << file;
}
