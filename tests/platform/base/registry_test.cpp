#include "platform/base/registry.h"

#include <fcntl.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <linux/magic.h>
#include <signal.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <sys/vfs.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstring>
#include <filesystem>
#include <string>
#include <vector>

#include "platform/base/clock.h"
#include "platform/base/fault.h"
#include "platform/base/native.h"
#include "platform/base/sync.h"
#include "platform/base/thread.h"
#include "tests/support/child.h"
#include "tests/support/small_disk.h"
#include "tests/support/test_folder.h"

namespace {

bool isHomeOnNetwork = false;
int readsUntilFailure = 0;  ///< 0 for none

}  // namespace

extern "C" int statfs(const char* path, struct statfs* volume) noexcept {
    const long result = syscall(SYS_statfs, path, volume);
    if (isHomeOnNetwork) volume->f_type = NFS_SUPER_MAGIC;
    return static_cast<int>(result);
}

extern "C" ssize_t pread64(int file, void* buffer, std::size_t bytes, off64_t position) {
    if (readsUntilFailure > 0 && --readsUntilFailure == 0) {
        errno = EIO;
        return -1;
    }
    return syscall(SYS_pread64, file, buffer, bytes, position);
}

namespace {

/// A key of its own for one test.
class Registry : public testing::Test {
protected:
    Registry()
        : path_(std::string("Software\\Test\\") + testing::UnitTest::GetInstance()->current_test_info()->name()) {
        EXPECT_EQ(RegCreateKey(HKEY_CURRENT_USER, path_.c_str(), &key_), 0);
    }

    LONG Set(const char* name, const std::string& data, DWORD type = REG_BINARY) {
        return RegSetValueEx(key_, name, 0, type, reinterpret_cast<const BYTE*>(data.data()),
                             static_cast<DWORD>(data.size()));
    }
    std::vector<std::string> Names() {
        std::vector<std::string> names;
        char name[MAX_PATH];
        for (DWORD index = 0, size = sizeof name;
             RegEnumValue(key_, index, name, &size, nullptr, nullptr, nullptr, nullptr) == 0;
             ++index, size = sizeof name) {
            names.push_back(name);
        }
        return names;
    }

    std::string path_;
    HKEY key_ = nullptr;
};

using List = std::vector<std::string>;

TEST_F(Registry, DataComesBackByteForByte) {
    const struct {
        const char* name;
        DWORD type;
        std::string data;
    } cases[] = {
        {"", REG_SZ, std::string("default\0", 8)},
        {"unterminated", REG_SZ, "C:\\a.qvt"},
        {"name field", REG_SZ, "name" + std::string(256, '\0')},
        {"expanded", REG_EXPAND_SZ, "%HOME%\\"},
        {"binary", REG_BINARY, std::string("\0\xFF\0", 3)},
        {"number", REG_DWORD, "\1\2\3\4"},
        {"list", REG_MULTI_SZ, std::string("a\0b\0\0", 5)},
        {"empty", REG_BINARY, ""},
    };
    for (const auto& item : cases) ASSERT_EQ(Set(item.name, item.data, item.type), 0);
    for (const auto& item : cases) {
        BYTE data[300];
        DWORD type = 99, size = 0;
        EXPECT_EQ(RegQueryValueEx(key_, item.name, nullptr, &type, nullptr, &size), 0);
        EXPECT_EQ(type, item.type);
        EXPECT_EQ(size, item.data.size());
        if (size > 0) {
            std::memset(data, 0x55, sizeof data);
            DWORD small = size - 1;
            EXPECT_EQ(RegQueryValueEx(key_, item.name, nullptr, nullptr, data, &small), ERROR_MORE_DATA);
            EXPECT_EQ(small, size);
            EXPECT_EQ(data[0], 0x55) << "no data when the buffer is too small";
        }
        EXPECT_EQ(RegQueryValueEx(key_, item.name, nullptr, nullptr, data, &size), 0);
        EXPECT_EQ(std::string(reinterpret_cast<char*>(data), size), item.data) << item.name;
    }
    char text[9];
    LONG size = sizeof text;
    Set("", "no end", REG_SZ);
    EXPECT_EQ(RegQueryValue(HKEY_CURRENT_USER, path_.c_str(), text, &size), 0);
    EXPECT_STREQ(text, "no end");
    EXPECT_EQ(size, 7);
}

TEST_F(Registry, ValuesKeepTheOrderOfTheirCreationAndTheirSpelling) {
    for (const char* name : {"Zebra", "Ähre", "apple"}) Set(name, "1");
    Set("ähre", "2");
    EXPECT_EQ(Names(), (List{"Zebra", "Ähre", "apple"}));
    EXPECT_EQ(RegDeleteValue(key_, "ZEBRA"), 0);
    EXPECT_EQ(RegDeleteValue(key_, "zebra"), ERROR_FILE_NOT_FOUND);
    Set("Zebra", "3");
    EXPECT_EQ(Names(), (List{"Ähre", "apple", "Zebra"}));

    DWORD subKeys, longestSubKey, values, longestName, longestValue;
    HKEY sub;
    RegCreateKey(key_, "b\\Große Vorlage", &sub);
    RegCreateKey(key_, "A", &sub);
    Set("", "default");
    ASSERT_EQ(RegQueryInfoKey(key_, nullptr, nullptr, nullptr, &subKeys, &longestSubKey, nullptr, &values, &longestName,
                              &longestValue, nullptr, nullptr),
              0);
    EXPECT_EQ((std::vector{subKeys, longestSubKey, values, longestName, longestValue}),
              (std::vector<DWORD>{2, 1, 4, 5, 7}));
    char name[2];
    EXPECT_EQ(RegEnumKey(key_, 0, name, sizeof name), 0);
    EXPECT_STREQ(name, "A");
    EXPECT_EQ(RegEnumKey(key_, 1, name, 1), ERROR_MORE_DATA);
    EXPECT_EQ(RegEnumKey(key_, 2, name, sizeof name), ERROR_NO_MORE_ITEMS);
}

TEST_F(Registry, ValuesThatBelongTogetherAreAllStoredOrNone) {
    HKEY gone;
    RegCreateKey(key_, "gone", &gone);
    RegDeleteKey(key_, "gone");
    EXPECT_EQ(RegSetValues({{key_, "a", REG_SZ, "1"}, {gone, "b", REG_SZ, "2"}}), ERROR_KEY_DELETED);
    EXPECT_EQ(RegSetValues({{key_, "a", REG_SZ, "1"}, {nullptr, "b", REG_SZ, "2"}}), ERROR_INVALID_HANDLE);
    EXPECT_EQ(Names(), List{});
    EXPECT_EQ(RegSetValues({{key_, "a", REG_SZ, "1"}, {key_, "b", REG_SZ, "2"}}), 0);
    EXPECT_EQ(Names(), (List{"a", "b"}));
}

TEST_F(Registry, TakesLittleRoomOnANearlyFullDisk) {
    for (int i = 0; i < 500; ++i) Set("x", std::to_string(i));
    EXPECT_LT(std::filesystem::file_size(ConfigFolder() + "/registry.db-wal"), 500'000u);
}

TEST_F(Registry, AHandleMeansItsKeyAndNotThePath) {
    HKEY first, second, other;
    DWORD disposition;
    ASSERT_EQ(RegCreateKeyEx(key_, "Presets\\Deep\\", 0, nullptr, 0, KEY_READ, nullptr, &first, &disposition), 0);
    EXPECT_EQ(disposition, REG_CREATED_NEW_KEY);
    EXPECT_EQ(RegDeleteKey(key_, "presets"), ERROR_ACCESS_DENIED) << "has a sub-key";
    EXPECT_EQ(RegDeleteKey(key_, "presets\\deep"), 0);
    EXPECT_EQ(RegOpenKey(key_, "presets\\deep", &other), ERROR_FILE_NOT_FOUND);
    ASSERT_EQ(RegCreateKey(key_, "Presets\\Deep", &second), 0);
    const BYTE byte = 1;
    EXPECT_EQ(RegSetValueEx(first, "x", 0, REG_BINARY, &byte, 1), ERROR_KEY_DELETED);
    EXPECT_EQ(RegCreateKey(first, "sub", &other), ERROR_KEY_DELETED);
    EXPECT_EQ(RegSetValueEx(second, "x", 0, REG_BINARY, &byte, 1), 0);
    EXPECT_EQ(RegQueryValueEx(first, "x", nullptr, nullptr, nullptr, nullptr), ERROR_KEY_DELETED);
    EXPECT_EQ(RegFlushKey(second), 0);
    EXPECT_EQ(RegOpenKey(nullptr, "x", &other), ERROR_INVALID_HANDLE);
}

TEST_F(Registry, ClassesAreAPartOfTheMachinesSoftwareAndOpenTheBrowser) {
    HKEY key;
    EXPECT_EQ(RegOpenKey(HKEY_LOCAL_MACHINE, "software\\CLASSES\\htmlfile\\shell\\open", &key), 0);
    char text[520];
    LONG size = sizeof text;
    EXPECT_EQ(RegQueryValue(HKEY_CLASSES_ROOT, ".html", text, &size), 0);
    size = sizeof text;
    EXPECT_EQ(RegQueryValue(HKEY_CLASSES_ROOT, (std::string(text) + "\\shell\\open\\command").c_str(), text, &size), 0);
    EXPECT_THAT(text, testing::EndsWith(" \"%1\""));
    EXPECT_EQ(RegDeleteKey(HKEY_LOCAL_MACHINE, "Software\\Classes"), ERROR_ACCESS_DENIED);
}

TEST_F(Registry, TheChildOfAForkIsKeptOut) {
    Set("x", "1");
    const pid_t child = fork();
    if (child == 0)
        _exit(RegQueryValueEx(key_, "x", nullptr, nullptr, nullptr, nullptr) == ERROR_INVALID_HANDLE ? 0 : 1);
    int status = 1;
    waitpid(child, &status, 0);
    EXPECT_EQ(status, 0);
    EXPECT_EQ(Set("x", "2"), 0);
}

/// Uses up the stack, with a call of the registry at every depth.
int Deeper(HKEY key, int depth) {
    volatile char room[2000];
    room[depth % 2000] = 1;
    RegQueryValueEx(key, "x", nullptr, nullptr, nullptr, nullptr);
    return depth < 1'000'000 ? Deeper(key, depth + 1) + room[0] : 0;
}

TEST_F(Registry, AFaultInACallLeavesItUsable) {
    const FaultFilter take = [](const FaultRecord&, void*) { return FaultAnswer::Take; };
    auto* const nowhere = reinterpret_cast<BYTE*>(UINT_PTR{64});
    Set("x", "1");
    DWORD size = 1;
    EXPECT_EQ(guarded(
                  "bad data", [&] { return RegSetValueEx(key_, "x", 0, REG_BINARY, nowhere, 8); }, -1, take),
              -1);
    EXPECT_EQ(guarded(
                  "bad name", [&] { return RegOpenKey(key_, reinterpret_cast<char*>(nowhere), nullptr); }, -1, take),
              -1);
    EXPECT_EQ(guarded(
                  "bad room", [&] { return RegQueryValueEx(key_, "x", nullptr, nullptr, nowhere, &size); }, -1, take),
              -1);
    EXPECT_EQ(guarded(
                  "no stack", [&] { return Deeper(key_, 0); }, -1, take),
              -1);
    EXPECT_EQ(Set("x", "22"), 0);
    EXPECT_EQ(RegQueryValueEx(key_, "x", nullptr, nullptr, nullptr, &size), 0);
    EXPECT_EQ(size, 2u);
}

// Ten processes at once, with a data folder of their own.

constexpr int Writers = 10, Killed = 3, Settings = 1000;

std::string ExpectedData(int writer, int setting) {
    std::string data;
    for (int i = 0; i < setting % 61; ++i) data += static_cast<char>(writer * 31 + setting * 7 + i * i);
    return data;
}

std::string SettingName(int writer, int setting) {
    return "Setting " + std::to_string(writer) + "." + std::to_string(setting);
}

/// Grows by a byte for each setting that the writer was told is stored.
std::string ProgressName(int writer) { return "progress." + std::to_string(writer); }

const ChildRole writerRole("registry-writer", [](const std::vector<std::string>& arguments) {
    const std::string& home = arguments[0];
    const int writer = std::stoi(arguments[1]);
    setenv("TARVEX_HOME", home.c_str(), 1);
    const Descriptor progress(open((home + '/' + ProgressName(writer)).c_str(), O_WRONLY | O_CREAT, 0666));
    const Descriptor start(open((home + "/start").c_str(), O_RDONLY | O_CREAT, 0666));
    flock(start.Get(), LOCK_SH);
    HKEY key;
    if (RegCreateKey(HKEY_CURRENT_USER, "Software\\Shared", &key) != 0) return 2;
    for (int i = 0; i < Settings; ++i) {
        const std::string data = ExpectedData(writer, i);
        if (RegSetValueEx(key, SettingName(writer, i).c_str(), 0, REG_BINARY,
                          reinterpret_cast<const BYTE*>(data.data()), static_cast<DWORD>(data.size())) != 0) {
            return 3;
        }
        WriteWhole(progress.Get(), "x", 1);
    }
    return 0;
});

const ChildRole readerRole("registry-reader", [](const std::vector<std::string>& arguments) {
    const std::string& home = arguments[0];
    setenv("TARVEX_HOME", home.c_str(), 1);
    HKEY key;
    if (RegOpenKey(HKEY_CURRENT_USER, "Software\\Shared", &key) != 0) return 2;
    for (int writer = 0; writer < Writers; ++writer) {
        const auto stored = static_cast<int>(std::filesystem::file_size(home + '/' + ProgressName(writer)));
        for (int i = 0; i < stored; ++i) {
            BYTE data[64];
            DWORD size = sizeof data;
            if (RegQueryValueEx(key, SettingName(writer, i).c_str(), nullptr, nullptr, data, &size) != 0) return 3;
            if (std::string(reinterpret_cast<char*>(data), size) != ExpectedData(writer, i)) return 4;
        }
    }
    return 0;
});

class Child {
public:
    Child(const char* role, const std::string& arguments) {
        PROCESS_INFORMATION started{};
        EXPECT_TRUE(CreateProcess(nullptr, ChildCommandLine(role, arguments).data(), nullptr, nullptr, FALSE, 0,
                                  nullptr, nullptr, nullptr, &started));
        CloseHandle(started.hThread);
        process_.reset(started.hProcess);
        id_ = static_cast<pid_t>(started.dwProcessId);
    }
    DWORD ExitCode(DWORD milliseconds = INFINITE) const {
        DWORD code = STILL_ACTIVE;
        WaitForSingleObject(process_.get(), milliseconds);
        GetExitCodeProcess(process_.get(), &code);
        return code;
    }
    void Kill() const { kill(id_, SIGKILL); }

private:
    UniqueHandle process_;
    pid_t id_ = 0;
};

TEST(RegistryProcesses, WriteAtOnceAndLoseNothingWhenSomeAreKilled) {
    const TestFolder home;
    home.Write("start", "");
    const Descriptor start(open(home.Native("start").c_str(), O_RDONLY | O_CLOEXEC));
    flock(start.Get(), LOCK_EX);
    std::vector<Child> writers;
    for (int i = 0; i < Writers; ++i) writers.emplace_back("registry-writer", home.Native() + ' ' + std::to_string(i));
    for (int i = 0; i < Writers; ++i)
        while (!home.Has(ProgressName(i))) Sleep(1);
    flock(start.Get(), LOCK_UN);
    for (int i = 0; i < Killed; ++i) {
        while (home.Read(ProgressName(i)).size() < 50u * (i + 1) && writers[i].ExitCode(0) == STILL_ACTIVE) Sleep(1);
        writers[i].Kill();
        writers[i].ExitCode();
    }
    for (int i = Killed; i < Writers; ++i) {
        EXPECT_EQ(writers[i].ExitCode(), 0u) << i;
        EXPECT_EQ(home.Read(ProgressName(i)).size(), std::size_t{Settings}) << i;
    }
    EXPECT_EQ(Child("registry-reader", home.Native()).ExitCode(), 0u);
}

const ChildRole homelessRole("registry-homeless", [](const std::vector<std::string>& arguments) {
    setenv("TMPDIR", arguments[0].c_str(), 1);
    setenv("TARVEX_HOME", arguments[1].c_str(), 1);
    const bool isFull = arguments[1] != "/dev/null";
    if (isFull && !MountSmallDisk(ConfigFolder(), "4k")) return 4;
    HKEY key;
    if (RegCreateKey(HKEY_CURRENT_USER, "Software\\Kept", &key) != 0) return 2;
    if (RegQueryValueEx(key, "x", nullptr, nullptr, nullptr, nullptr) == 0) return 1;
    return RegSetValueEx(key, "x", 0, REG_BINARY, reinterpret_cast<const BYTE*>("x"), 1) == 0 ? 0 : 3;
});

TEST(RegistryProcesses, ShareSettingsAlsoWhereTheHomeCantBeWritten) {
    const TestFolder folder;
    for (const std::string& home : {std::string("/dev/null"), folder.Native("full")}) {
        const std::string arguments = folder.Native() + ' ' + home;
        const DWORD first = Child("registry-homeless", arguments).ExitCode();
        if (first == 4) GTEST_SKIP() << "no disks of their own for programs here";
        EXPECT_EQ(first, 0u) << home;
        EXPECT_EQ(Child("registry-homeless", arguments).ExitCode(), 1u) << "the value is there";
    }
    EXPECT_EQ(std::filesystem::status(folder.Native("full")).permissions(), std::filesystem::perms{0700});
}

/// Stores folders at the first start, and finds them again at the next.
const ChildRole residentRole("registry-resident", [](const std::vector<std::string>& arguments) {
    setenv("TARVEX_HOME", arguments[0].c_str(), 1);
    setenv("HOME", arguments[1].c_str(), 1);
    HKEY key;
    if (RegCreateKey(HKEY_CURRENT_USER, "Software\\Folders", &key) != 0) return 2;
    char name[] = "0";
    for (const std::string& folder : {HomeFolder(), HomeFolder() + "\\Films", std::string("C:\\home\\annabel")}) {
        ++*name;
        char stored[MAX_PATH];
        DWORD size = sizeof stored;
        if (RegQueryValueEx(key, name, nullptr, nullptr, reinterpret_cast<BYTE*>(stored), &size) != 0)
            RegSetValueEx(key, name, 0, REG_SZ, reinterpret_cast<const BYTE*>(folder.c_str()),
                          static_cast<DWORD>(folder.size() + 1));
        else if (std::string(stored, size) != std::string(folder.c_str(), folder.size() + 1))
            return 1;
    }
    return 0;
});

TEST(RegistryProcesses, FindWhatSettingsNameInAHomeThatHasAnotherName) {
    const TestFolder folder;
    for (const char* home : {"/home/anna", "/home/anna/restored", "/home/bert"})
        EXPECT_EQ(Child("registry-resident", folder.Native() + ' ' + home).ExitCode(), 0u) << home;
}

const ChildRole roamingRole("registry-roaming", [](const std::vector<std::string>& arguments) {
    isHomeOnNetwork = true;
    setenv("TARVEX_HOME", arguments[0].c_str(), 1);
    HKEY key;
    if (RegOpenKey(HKEY_CURRENT_USER, "Software\\Folders", &key) != 0) return 2;
    return access((arguments[0] + "/config/registry.db-shm").c_str(), F_OK) == 0 ? 1 : 0;
});

TEST(RegistryProcesses, ShareNoMemoryWhereTheyCanRunOnTwoMachines) {
    const TestFolder folder;
    EXPECT_EQ(Child("registry-resident", folder.Native() + " /home/anna").ExitCode(), 0u);
    EXPECT_EQ(Child("registry-roaming", folder.Native()).ExitCode(), 0u);
}

TEST(RegistryProcesses, WriteSettingsThatWereRestoredWithoutTheRightTo) {
    using std::filesystem::perms;
    const TestFolder folder;
    const std::string database = folder.Native("config/registry.db");
    for (int start = 0; start < 2; ++start) {
        EXPECT_EQ(Child("registry-resident", folder.Native() + " /home/anna").ExitCode(), 0u);
        EXPECT_NE(std::filesystem::status(database).permissions() & perms::owner_write, perms::none) << start;
        for (const auto& file : std::filesystem::directory_iterator(folder.Native("config")))
            permissions(file, perms::owner_read);
    }
}

TEST(RegistryProcesses, PutADamagedDatabaseAside) {
    const TestFolder home;
    mkdir(home.Native("config").c_str(), 0700);
    for (const char* text : {"no database at all, but long enough to look like something", "once more no database"}) {
        std::filesystem::remove(home.Native("config/registry.db-wal"));
        home.Write("config/registry.db", text);
        EXPECT_EQ(Child("registry-writer", home.Native() + " 0").ExitCode(), 0u);
    }
    EXPECT_THAT(home.Read("config/registry.damaged"), testing::StartsWith("no database"));
    EXPECT_THAT(home.Read("config/registry.damaged2"), testing::StartsWith("once more"));
}

const ChildRole interruptedRole("registry-interrupted", [](const std::vector<std::string>& arguments) {
    readsUntilFailure = std::stoi(arguments[1]);
    setenv("TARVEX_HOME", arguments[0].c_str(), 1);
    HKEY key;
    RegOpenKey(HKEY_CURRENT_USER, "Software\\Folders", &key);
    if (readsUntilFailure > 0) return 2;
    return RegOpenKey(HKEY_CURRENT_USER, "Software\\Folders", &key) == 0 && RegIsKept() ? 0 : 1;
});

TEST(RegistryProcesses, KeepTheirSettingsWhenTheDiskDoesNotAnswerOnce) {
    const TestFolder folder;
    EXPECT_EQ(Child("registry-resident", folder.Native() + " /home/anna").ExitCode(), 0u);
    for (int read = 5; read <= 8; ++read)
        EXPECT_EQ(Child("registry-interrupted", folder.Native() + ' ' + std::to_string(read)).ExitCode(), 0u) << read;
}

}  // namespace
