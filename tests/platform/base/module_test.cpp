#include "platform/base/module.h"

#include <gmock/gmock.h>

#include <filesystem>
#include <fstream>
#include <functional>

#include "platform/base/fault.h"
#include "platform/base/file.h"
#include "platform/base/resource.h"
#include "platform/base/resource_container.h"
#include "platform/base/sync.h"
#include "platform/base/thread.h"

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

namespace {

struct Event {
    DWORD reason;
    bool processEnds;
    bool operator==(const Event&) const = default;
};

std::vector<Event> events;
std::function<BOOL(DWORD reason)> answer;

class ModuleTest : public testing::Test {
protected:
    ModuleTest() {
        events.clear();
        answer = nullptr;
    }
};

std::string PathOf(HMODULE module) {
    char path[MAX_PATH];
    return GetModuleFileName(module, path, sizeof(path)) ? path : "";
}

std::string StringOf(HMODULE module, UINT id, int size = 64) {
    char text[64];
    const int length = LoadString(module, id, text, size);
    return {text, static_cast<std::size_t>(length)};
}

std::string ResourceText(HRSRC resource) {
    const char* data = static_cast<const char*>(LockResource(LoadResource(nullptr, resource)));
    return {data, SizeofResource(nullptr, resource)};
}

std::string VersionText(const char* path, const char* name) {
    std::vector<BYTE> block(GetFileVersionInfoSize(path, nullptr));
    if (block.empty() || !GetFileVersionInfo(path, 0, static_cast<DWORD>(block.size()), block.data()))
        return "no block";
    void* value;
    UINT length;
    if (!VerQueryValue(block.data(), "\\VarFileInfo\\Translation", &value, &length)) return "no translation";
    const auto* translation = static_cast<const WORD*>(value);
    char query[100];
    std::snprintf(query, sizeof(query), "\\StringFileInfo\\%04hX%04hX\\%s", translation[0], translation[1], name);
    if (!VerQueryValue(block.data(), query, &value, &length)) return "no value";
    return {static_cast<const char*>(value), length - 1};
}

}  // namespace

extern "C" BOOL OnModuleEvent(HINSTANCE, DWORD reason, void* reserved) {
    events.push_back({reason, reserved != nullptr});
    return !answer || answer(reason);
}

TEST_F(ModuleTest, LivesFromTheFirstLoadToTheLastFree) {
    const HMODULE module = LoadLibrary("test_plugin.so");
    ASSERT_TRUE(module);
    EXPECT_EQ(LoadLibrary(PathOf(module).c_str()), module);
    EXPECT_TRUE(FreeLibrary(module));
    EXPECT_THAT(events, ElementsAre(Event{DLL_PROCESS_ATTACH, false}));

    const auto call = reinterpret_cast<int (*)()>(GetProcAddress(module, "PluginAnswer"));
    ASSERT_TRUE(call);
    EXPECT_EQ(call(), 42);
    EXPECT_EQ(ModuleFromAddress(reinterpret_cast<void*>(call)), module);
    EXPECT_FALSE(GetProcAddress(module, "GetLastError")) << "that is another module's";

    EXPECT_TRUE(FreeLibrary(module));
    EXPECT_THAT(events, ElementsAre(Event{DLL_PROCESS_ATTACH, false}, Event{DLL_PROCESS_DETACH, false}));
    EXPECT_FALSE(FreeLibrary(module));
}

TEST_F(ModuleTest, HearsOfThreads) {
    const HMODULE module = LoadLibrary("test_plugin.so");
    const UniqueHandle thread(CreateThread(
        nullptr, 0, [](void*) -> DWORD { return 0; }, nullptr, 0, nullptr));
    WaitForSingleObject(thread.get(), INFINITE);
    EXPECT_THAT(events, ElementsAre(Event{DLL_PROCESS_ATTACH, false}, Event{DLL_THREAD_ATTACH, false},
                                    Event{DLL_THREAD_DETACH, false}));
    FreeLibrary(module);
}

TEST_F(ModuleTest, ARefusalOrAFaultAtTheStartFailsTheLoad) {
    answer = [](DWORD reason) { return reason != DLL_PROCESS_ATTACH; };
    EXPECT_FALSE(LoadLibrary("test_plugin.so"));
    EXPECT_EQ(GetLastError(), ERROR_DLL_INIT_FAILED);
    EXPECT_THAT(events, ElementsAre(Event{DLL_PROCESS_ATTACH, false}, Event{DLL_PROCESS_DETACH, false}));

    answer = [](DWORD) -> BOOL { throw std::runtime_error("broken plug-in"); };
    EXPECT_FALSE(LoadLibrary("test_plugin.so"));

    answer = nullptr;
    const HMODULE module = LoadLibrary("test_plugin.so");
    EXPECT_TRUE(module);
    FreeLibrary(module);
}

TEST_F(ModuleTest, AFaultInAConstructorEndsTheProcess) {
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    const auto load = [] {
        setenv("PLUGIN_BREAKS", "yes", 1);
        guarded("Loader", [] { return LoadLibrary("test_plugin.so") != nullptr; });
    };
    EXPECT_EXIT(load(), testing::ExitedWithCode(CrashExitCode), "test_plugin.so");
}

TEST_F(ModuleTest, HearsOfTheEndOfTheProcess) {
    // In a process of its own: a forked one would still have the threads of other tests in its books.
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    const auto end = [] {
        LoadLibrary("test_plugin.so");
        answer = [](DWORD reason) -> BOOL { return std::fprintf(stderr, "told %u", reason) > 0; };
        std::atexit([] { std::fputs(", and other threads lose what they use", stderr); });
        ExitProcess(3);
    };
    EXPECT_EXIT(end(), testing::ExitedWithCode(3), "^told 0$");
}

TEST_F(ModuleTest, FailsForWhatIsNoModule) {
    const std::string path = (std::filesystem::temp_directory_path() / "tarvex-no-module").string();
    std::ofstream(path) << "text";
    EXPECT_FALSE(LoadLibrary(path.c_str()));
    std::filesystem::remove(path);
    EXPECT_FALSE(LoadLibrary(path.c_str()));
    EXPECT_EQ(GetLastError(), ERROR_MOD_NOT_FOUND);
}

TEST_F(ModuleTest, TheFileOfAModuleInUseCantBeOpenedExclusively) {
    const auto isFree = [](const std::string& path) {
        return bool(UniqueFile(CreateFile(path.c_str(), GENERIC_READ, 0, nullptr, OPEN_EXISTING, 0, nullptr)));
    };
    const HMODULE module = LoadLibrary("test_plugin.so");
    const std::string path = PathOf(module);
    EXPECT_FALSE(isFree(path));
    FreeLibrary(module);
    EXPECT_TRUE(isFree(path));
}

TEST_F(ModuleTest, GivesPathsOnlyWhole) {
    const std::string program = PathOf(nullptr);
    EXPECT_THAT(program, HasSubstr("\\platform_base_tests"));
    char small[8] = "before";
    EXPECT_EQ(GetModuleFileName(nullptr, small, sizeof(small)), 0u);
    EXPECT_STREQ(small, "");
    EXPECT_EQ(GetLastError(), ERROR_INSUFFICIENT_BUFFER);
}

TEST_F(ModuleTest, KnowsSystemNamesWithoutAFile) {
    const HMODULE kernel = GetModuleHandle("KERNEL32");
    EXPECT_TRUE(kernel);
    EXPECT_EQ(LoadLibrary("kernel32.dll"), kernel);
    EXPECT_TRUE(FreeLibrary(kernel));
    EXPECT_TRUE(GetProcAddress(kernel, "GetDiskFreeSpaceExA"));
    EXPECT_FALSE(GetProcAddress(kernel, "CreateToolhelp32Snapshot"));
    EXPECT_FALSE(GetModuleHandle("NOSUCH32"));
}

TEST_F(ModuleTest, FindsResourcesByTypeNameAndLanguage) {
    const HMODULE module = LoadLibrary("test_plugin.so");
    const HRSRC raw = FindResource(module, MAKEINTRESOURCE(500), RT_RCDATA);
    EXPECT_THAT(ResourceText(raw), HasSubstr("PluginAnswer"));
    EXPECT_TRUE(FindResource(module, "GREY", "palette"));
    EXPECT_FALSE(FindResource(module, MAKEINTRESOURCE(501), RT_RCDATA));
    EXPECT_TRUE(FindResourceEx(module, RT_STRING, MAKEINTRESOURCE(2), 0x407));
    EXPECT_FALSE(FindResourceEx(module, RT_STRING, MAKEINTRESOURCE(1), 0x407));

    std::vector<LANGID> languages;
    const auto collect = [](HMODULE, LPCSTR, LPCSTR, LANGID language, LONG_PTR data) -> BOOL {
        reinterpret_cast<std::vector<LANGID>*>(data)->push_back(language);
        return TRUE;
    };
    EnumResourceLanguages(module, RT_STRING, MAKEINTRESOURCE(2), collect, reinterpret_cast<LONG_PTR>(&languages));
    EXPECT_THAT(languages, ElementsAre(0x409, 0x407));

    // Palettes are patched in place, and the next load sees that.
    auto* data = static_cast<char*>(LoadResource(module, raw));
    *data = '!';
    EXPECT_EQ(LoadResource(module, FindResource(module, MAKEINTRESOURCE(500), RT_RCDATA)), data);
    FreeLibrary(module);
}

TEST_F(ModuleTest, LoadsStrings) {
    const HMODULE module = LoadLibrary("test_plugin.so");
    EXPECT_EQ(StringOf(module, 15), "fifteen");
    EXPECT_EQ(StringOf(module, 16), "sixteen");
    EXPECT_EQ(StringOf(module, 17), "") << "an entry without text";
    EXPECT_EQ(StringOf(module, 31), "Größe");
    EXPECT_EQ(StringOf(module, 31, 4), "Gr") << "cut between characters";
    EXPECT_EQ(StringOf(module, 4000), "");
    FreeLibrary(module);
}

TEST_F(ModuleTest, ALanguageModuleIsAnOrdinaryModule) {
    const HMODULE base = LoadLibrary("test_plugin.so");
    const HMODULE language = LoadLibrary("test_plugin.LNG");
    ASSERT_TRUE(language);
    EXPECT_THAT(PathOf(language), testing::EndsWith("\\test_plugin.LNG"));
    EXPECT_TRUE(FindResource(language, MAKEINTRESOURCE(501), RT_RCDATA));
    EXPECT_FALSE(GetProcAddress(language, "PluginAnswer"));

    // A handle knows its own data, whatever module it is used with.
    const HRSRC resource = FindResource(base, MAKEINTRESOURCE(500), RT_RCDATA);
    EXPECT_EQ(LoadResource(language, resource), LoadResource(base, resource));
    EXPECT_EQ(SizeofResource(language, resource), SizeofResource(base, resource));
    EXPECT_TRUE(FreeLibrary(language));
    FreeLibrary(base);
}

TEST_F(ModuleTest, VersionsAreReadWithoutLoading) {
    const std::string folder = PathOf(nullptr).substr(0, PathOf(nullptr).rfind('\\') + 1);
    const std::string plugin = folder + "test_plugin.so", language = folder + "test_plugin.LNG";
    EXPECT_EQ(VersionText(plugin.c_str(), "companyname"), "Quorvane");
    EXPECT_EQ(VersionText(plugin.c_str(), "OLESelfRegister"), "");
    EXPECT_EQ(VersionText(plugin.c_str(), "QvLangID"), "no value");
    EXPECT_EQ(VersionText(language.c_str(), "QvLangID"), "SBCS:0407");
    EXPECT_EQ(VersionText(PathOf(nullptr).c_str(), "CompanyName"), "no block") << "a file without version";
    EXPECT_THAT(events, IsEmpty());
}

TEST_F(ModuleTest, DamagedResourcesNeverPointOutsideTheirFile) {
    const std::string path =
        (std::filesystem::read_symlink("/proc/self/exe").parent_path() / "test_plugin.LNG").string();
    std::ifstream file(path, std::ios::binary);
    const std::vector<BYTE> sound(std::istreambuf_iterator<char>(file), {});
    ASSERT_FALSE(sound.empty());
    for (std::size_t position = 0; position < sound.size(); ++position) {
        for (const BYTE value : {0x00, 0x01, 0x7F, 0xFF}) {
            std::vector<BYTE> damaged = sound;
            damaged[position] = value;
            for (const ResourceHandle& entry : ReadResources(damaged)) {
                ASSERT_GE(entry.data, damaged.data()) << position;
                ASSERT_LE(entry.data + entry.size, damaged.data() + damaged.size()) << position;
            }
        }
    }
    for (std::size_t size = 0; size < sound.size(); ++size) {
        std::vector<BYTE> shortened(sound.begin(), sound.begin() + static_cast<std::ptrdiff_t>(size));
        EXPECT_THAT(ReadResources(shortened), IsEmpty());
    }
}
