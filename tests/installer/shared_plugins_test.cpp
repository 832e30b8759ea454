#include <filesystem>

#include "platform/base/file.h"
#include "platform/window/headless.h"
#include "tests/installer/package.h"
#include "tests/support/full_disk.h"
#include "tests/support/test_folder.h"

namespace {

constexpr char Key[] = "Software\\Quorvane\\Shared Information\\Plug-Ins\\MPEG, \"all\"";
constexpr char Settings[] = "Software\\Quorvane\\Tarvex\\5.0";
constexpr char Clsid[] = "{C70B096E-3E7E-4F62-8E1A-00AA006BA2BA}";
constexpr char Format[] = "Software\\Quorvane\\File Formats 2\\{C70B096E-3E7E-4F62-8E1A-00AA006BA2BA}";
constexpr DWORD RegistersItself = 0x10000000, WasThere = 0x4000000;

/// Two products install the same real plug-in into one folder.
class SharedPlugIns : public testing::Test {
protected:
    void SetUp() override {
        RegDeleteTree(HKEY_LOCAL_MACHINE, "Software\\Quorvane");
        Store(HKEY_CURRENT_USER, Settings, "Volume", "11");
        std::filesystem::create_directory(folder.Native("shared, \xC3\xBC"));
        PutFiles();
    }
    static void RegDeleteTree(HKEY root, const std::string& path) {
        HKEY key = nullptr;
        if (RegOpenKey(root, path.c_str(), &key) != ERROR_SUCCESS) return;
        char name[1000];
        while (RegEnumKey(key, 0, name, sizeof name) == ERROR_SUCCESS) RegDeleteTree(root, path + '\\' + name);
        RegCloseKey(key);
        RegDeleteKey(root, path.c_str());
    }
    void PutFiles() const {
        std::filesystem::copy_file("pexolin.so", folder.Native("shared, \xC3\xBC/pexolin.so"),
                                   std::filesystem::copy_options::overwrite_existing);
        folder.Write("shared, \xC3\xBC/notes.txt", "notes");
        folder.Write("common.dat", "common");
    }
    std::string PlugIn() const { return folder.Path("shared, \xC3\xBC\\pexolin.so"); }
    void Register() const {
        const std::string command = "./regsvr32 /s '" + folder.Native("shared, \xC3\xBC/pexolin.so") + "'";
        EXPECT_EQ(std::system(command.c_str()), 0);
    }

    /// What the installer of a product does with its one plug-in.
    void Run(const TestProduct& product, INSTALLSTATE installed, INSTALLSTATE requested,
             LPCSTR list = "QvListPluginFeatures") const {
        Package package(product);
        package.AddFeature("mpeg");
        package.SetFeature("mpeg", installed, requested);
        package.Set(list, "mpeg");
        package.Set("MPEGDIR", folder.Path("shared, \xC3\xBC") + '\\');
        package.Set("COMMONDIR", folder.Path());
        for (const auto& [what, value] : {std::pair{"title", "MPEG, \"all\""},
                                          {"desc", "Reads films"},
                                          {"key", "it's_a_dll"},
                                          {"common", "common_dat"},
                                          {"CLSID", Clsid},
                                          {"FileIO", "YES"}})
            package.SetItem("mpeg", what, value);
        package.AddRow("File", {"f1", "it's_a_dll", "PEXOLIN|pexolin.so"});
        package.AddRow("File", {"f2", "notes", "notes.txt"});
        package.AddRow("File", {"f3", "common_dat", "common.dat"});
        package.AddRow("SelfReg", {"f1"});
        package.AddRow("Component", {"it's_a_dll", "{1}", "MPEGDIR"});
        package.AddRow("Component", {"notes", "{2}", "MPEGDIR"});
        package.AddRow("Component", {"common_dat", "{3}", "COMMONDIR"});
        package.AddRow("FeatureComponents", {"mpeg", "keys without a file"});
        package.AddRow("FeatureComponents", {"mpeg", "it's_a_dll"});
        package.AddRow("FeatureComponents", {"mpeg", "notes"});
        EXPECT_EQ(package.Call(requested == INSTALLSTATE_ABSENT ? "RemovePluginKeys" : "PopulatePluginKeys"), 0u);
    }
    void Install(const TestProduct& product) const { Run(product, INSTALLSTATE_ABSENT, INSTALLSTATE_LOCAL); }
    void Repair(const TestProduct& product) const { Run(product, INSTALLSTATE_LOCAL, INSTALLSTATE_LOCAL); }
    void Remove(const TestProduct& product, LPCSTR list = "QvListPluginFeatures") const {
        Run(product, INSTALLSTATE_LOCAL, INSTALLSTATE_ABSENT, list);
    }

    DWORD Word() const { return StoredNumber(HKEY_LOCAL_MACHINE, std::string(Key) + "\\Files", PlugIn()); }
    bool HasFiles() const {
        const bool has = folder.Has("shared, \xC3\xBC/pexolin.so");
        EXPECT_EQ(folder.Has("shared, \xC3\xBC/notes.txt"), has);
        EXPECT_EQ(folder.Has("common.dat"), has);
        return has;
    }

    TestFolder folder;
};

}  // namespace

TEST_F(SharedPlugIns, GoWithTheirLastProductInEitherOrder) {
    for (const bool tarvexFirst : {true, false}) {
        SCOPED_TRACE(tarvexFirst);
        std::filesystem::create_directories(folder.Native("shared, \xC3\xBC"));
        PutFiles();
        Install(TarvexProduct);
        Register();
        EXPECT_EQ(Word(), TarvexBit | RegistersItself);
        Install(OtherProduct);
        Repair(TarvexProduct);
        EXPECT_EQ(Word(), TarvexBit | OtherBit | RegistersItself);
        Remove(tarvexFirst ? TarvexProduct : OtherProduct);
        EXPECT_EQ(Word(), (tarvexFirst ? OtherBit : TarvexBit) | RegistersItself);
        EXPECT_TRUE(HasFiles());
        EXPECT_FALSE(Stored(HKEY_LOCAL_MACHINE, Format, "Path").empty());
        Remove(tarvexFirst ? OtherProduct : TarvexProduct);
        EXPECT_FALSE(HasFiles());
        EXPECT_FALSE(folder.Has("shared, \xC3\xBC"));
        EXPECT_EQ(Contents(HKEY_LOCAL_MACHINE, "Software\\Quorvane\\Shared Information"), "");
        EXPECT_EQ(Stored(HKEY_LOCAL_MACHINE, Format, "Path"), "");
        EXPECT_NE(Stored(HKEY_CURRENT_USER, Settings, "Volume"), "");
    }
}

TEST_F(SharedPlugIns, StayWhenTheyWereThereBefore) {
    Register();
    Install(TarvexProduct);
    EXPECT_EQ(Word(), TarvexBit | RegistersItself | WasThere);
    Remove(TarvexProduct);
    EXPECT_TRUE(HasFiles());
    EXPECT_FALSE(Stored(HKEY_LOCAL_MACHINE, Format, "Path").empty());
}

TEST_F(SharedPlugIns, StayWhileTheyAreInUse) {
    Install(TarvexProduct);
    Register();
    const std::string before = Contents(HKEY_LOCAL_MACHINE, "Software\\Quorvane");
    const HMODULE module = LoadLibrary(PlugIn().c_str());
    ASSERT_TRUE(module);
    Remove(TarvexProduct);
    EXPECT_TRUE(HasFiles());
    EXPECT_EQ(Contents(HKEY_LOCAL_MACHINE, "Software\\Quorvane"), before);
    FreeLibrary(module);
}

TEST_F(SharedPlugIns, StayWhenARepairFindsTheDiskFull) {
    Install(TarvexProduct);
    Store(HKEY_LOCAL_MACHINE, Key, "", "What an older version says");
    {
        const FullDisk disk(0);
        Repair(TarvexProduct);
    }
    EXPECT_TRUE(HasFiles());
}

TEST_F(SharedPlugIns, StayWhenTheyRefuseToBeUnregisteredAndGoLater) {
    Install(TarvexProduct);
    folder.Write("shared, \xC3\xBC/pexolin.so", "not a module");
    Remove(TarvexProduct);
    EXPECT_TRUE(folder.Has("shared, \xC3\xBC/pexolin.so"));
    EXPECT_EQ(Word(), TarvexBit | RegistersItself);
    std::filesystem::copy_file("pexolin.so", folder.Native("shared, \xC3\xBC/pexolin.so"),
                               std::filesystem::copy_options::overwrite_existing);
    Register();
    Remove(TarvexProduct);
    EXPECT_FALSE(HasFiles());
}

TEST_F(SharedPlugIns, TakeTheSettingsAlongOnlyFromTheProductsOwnList) {
    Store(HKEY_CURRENT_USER, "Software\\Quorvane\\Other", "a", "b");
    Install(TarvexProduct);
    Register();
    Remove(OtherProduct, "QvListPluginFeaturesOrlin");
    EXPECT_TRUE(HasFiles()) << "removed without having been installed";
    EXPECT_NE(Stored(HKEY_CURRENT_USER, Settings, "Volume"), "");
    Remove(TarvexProduct, "QvListPluginFeaturesOrlin");
    EXPECT_FALSE(HasFiles());
    EXPECT_EQ(Contents(HKEY_CURRENT_USER, "Software\\Quorvane\\Tarvex"), "");
    EXPECT_NE(Stored(HKEY_CURRENT_USER, "Software\\Quorvane\\Other", "a"), "");
}

TEST_F(SharedPlugIns, AreFoundWhereAnotherProductHasThem) {
    user::StartHeadless(false);  // boxes take their default answer
    Register();
    Package package(OtherProduct);
    package.AddFeature("mpeg");
    package.Set("QvListPluginFeaturesOrlin", std::string(300, 'x'));  // too long to be read
    package.Set("QvListPluginFeatures", "mpeg");
    package.SetItem("mpeg", "path", "MPEGDIR");
    package.SetItem("mpeg", "CLSID", Clsid);
    package.SetItem("mpeg", "FileIO", "YES");
    EXPECT_EQ(package.Call("CheckForExistingPlugin"), 0u);
    EXPECT_EQ(package.Get("MPEGDIR"), folder.Path("shared, \xC3\xBC") + '\\');
    EXPECT_EQ(package.Get("QvDisableBrowseTarget"), "1");
}
