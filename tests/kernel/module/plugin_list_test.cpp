#include "kernel/fxchain/plugin_list.h"

#include <gmock/gmock.h>

#include <future>

#include "kernel/runtime/registry.h"
#include "platform/base/file.h"
#include "platform/base/module.h"
#include "platform/base/registry.h"
#include "tests/support/await.h"

using ::testing::ElementsAre;

namespace {

constexpr char Cache[] = "Software\\Quorvane\\Tarvex\\5.0\\DXCache";
constexpr char BreakerId[] = "{22222222-0000-0000-0000-000000000001}";
constexpr char IdlerId[] = "{22222222-0000-0000-0000-000000000003}";
constexpr GUID Breaker{0x22222222, 0, 0, {0, 0, 0, 0, 0, 0, 0, 1}};

std::vector<std::string> Names() {
    std::vector<std::string> names;
    LONG count = 0;
    tQVPLUGIN_LIST_NODE* list = QvPlugIn_CreateList(&count, QVPLUGINLIST_PROGRAM, 0);
    for (const auto* node = list; node; node = node->next) {
        EXPECT_EQ(node->index, static_cast<LONG>(names.size()));
        names.emplace_back(node->name);
    }
    EXPECT_EQ(count, static_cast<LONG>(names.size()));
    QvPlugIn_FreeList(list);
    return names;
}

void SetText(const std::string& key, const std::string& text) {
    RegSetValue(HKEY_CLASSES_ROOT, key.c_str(), REG_SZ, text.c_str(), static_cast<DWORD>(text.size() + 1));
}

/// Of the test module.
void RegisterEffect(const std::string& id, const char* name) {
    char folder[MAX_PATH];
    GetModuleFileName(nullptr, folder, sizeof folder);
    const std::string program = folder, clsid = "CLSID\\" + id;
    SetText("Filter\\" + id, name);
    SetText(clsid, name);
    SetText(clsid + "\\InprocServer32", program.substr(0, program.rfind('\\') + 1) + "test_breaker.so");
    for (const DWORD direction : {0u, 1u}) {
        const std::string pin = clsid + "\\Pins\\" + (direction ? "Out" : "In");
        HKEY key = nullptr;
        ASSERT_EQ(RegCreateKey(HKEY_CLASSES_ROOT, pin.c_str(), &key), 0);
        RegSetValueEx(key, "Direction", 0, REG_DWORD, reinterpret_cast<const BYTE*>(&direction), sizeof direction);
        RegCloseKey(key);
        SetText(pin + "\\Types\\{73647561-0000-0010-8000-00AA00389B71}\\{00000000-0000-0000-0000-000000000000}", "");
    }
}

/// Lies in the cache until a scan makes it anew.
bool HasMark() {
    HKEY key = nullptr;
    RegOpenKey(HKEY_LOCAL_MACHINE, Cache, &key);
    const bool hasMark = RegQueryValueEx(key, "Mark", nullptr, nullptr, nullptr, nullptr) == 0;
    RegSetValueEx(key, "Mark", 0, REG_SZ, reinterpret_cast<const BYTE*>(""), 1);
    RegCloseKey(key);
    return hasMark;
}

TEST(PlugInList, HasTheProgramsEffectsAndWhatIsRegistered) {
    const auto own = ElementsAre("Quorvane Auto Trim-Crop", "Quorvane Bit Depth", "Quorvane Channel Converter",
                                 "Quorvane DC Offset", "Quorvane Normalize", "Quorvane Resample");
    EXPECT_THAT(Names(), own);
    EXPECT_FALSE(HasMark());
    EXPECT_THAT(Names(), own);
    EXPECT_TRUE(HasMark()) << "nothing was installed: no scan";

    SetText("Filter\\A key that is no class, and too long for one", "");
    RegisterEffect(BreakerId, "Quorvane Breaker");
    EXPECT_THAT(Names(), testing::Contains("Quorvane Breaker")) << "though making it ends the process";
    EXPECT_FALSE(HasMark());
    constexpr GUID normalize{0x236EEBDC, 0xC7A6, 0x4C79, {0x9C, 0xBA, 0x00, 0xAA, 0x00, 0x6B, 0xA2, 0xBA}};
    EXPECT_EQ(QvPlugIn_Rename(Breaker, "Breaker"), S_OK);
    EXPECT_EQ(QvPlugIn_Rename(normalize, "Louder"), S_OK);
    const auto renamed = ElementsAre("Breaker", "Louder", "Quorvane Auto Trim-Crop", "Quorvane Bit Depth",
                                     "Quorvane Channel Converter", "Quorvane DC Offset", "Quorvane Resample");
    EXPECT_THAT(Names(), renamed);
    SetText("Filter\\{22222222-0000-0000-0000-000000000002}", "No effect");
    EXPECT_THAT(Names(), renamed) << "after another scan, too";
    EXPECT_EQ(QvPlugIn_Ignore(Breaker, TRUE, QVPLUGIN_IGNORED), S_OK);
    EXPECT_EQ(Names().size(), 6u);
}

TEST(PlugInList, ASearchEndsWithTheProgram) {
    RegisterEffect(IdlerId, "Quorvane Idler");
    auto names = std::async(Names);
    const auto isMaking = [] {
        DWORD flags = 0, size = sizeof flags;
        const UniqueKey key = OpenKey(HKEY_LOCAL_MACHINE, std::string(Cache) + '\\' + IdlerId);
        RegQueryValueEx(key.get(), "Flags", nullptr, nullptr, reinterpret_cast<BYTE*>(&flags), &size);
        return (flags & QVPLUGIN_NOTRACKTEST) != 0;
    };
    ASSERT_TRUE(Await(isMaking));
    QvPlugIn_EndSearch();
    EXPECT_THAT(names.get(), testing::Contains("Quorvane Idler"));
    EXPECT_THAT(Names(), testing::Contains("Quorvane Idler")) << "the next search passes over what was never done";
}

}  // namespace
