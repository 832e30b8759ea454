#include <csignal>
#include <filesystem>
#include <thread>

#include "platform/base/file.h"
#include "platform/base/thread.h"
#include "platform/window/headless.h"
#include "tests/installer/package.h"
#include "tests/support/child.h"
#include "tests/support/full_disk.h"
#include "tests/support/opener.h"

namespace {

constexpr char Maker[] = "Software\\Quorvane";

void DeleteTree(HKEY root, const std::string& path) {
    HKEY key = nullptr;
    if (RegOpenKey(root, path.c_str(), &key) != ERROR_SUCCESS) return;
    char name[1000];
    while (RegEnumKey(key, 0, name, sizeof name) == ERROR_SUCCESS) DeleteTree(root, path + '\\' + name);
    RegCloseKey(key);
    RegDeleteKey(root, path.c_str());
}

class InstallerActions : public testing::Test {
protected:
    void SetUp() override {
        user::StartHeadless(false);  // boxes take their default answer
        for (LPCSTR path : {Maker, "Software\\Copy of QUORVANE"}) DeleteTree(HKEY_LOCAL_MACHINE, path);
        DeleteTree(HKEY_CURRENT_USER, Maker);
        Store(HKEY_LOCAL_MACHINE, "Software\\Quorvane\\Tarvex\\5.0", "Folders", std::string("a\0b\0\0", 5),
              REG_MULTI_SZ);
        Store(HKEY_LOCAL_MACHINE, "Software\\Quorvane\\FileIO\\Templates", "Mine", "template");
        Store(HKEY_CURRENT_USER, "Software\\Quorvane\\Tarvex\\5.0", "Volume", "11");
    }
    static std::string Everything() {
        return Contents(HKEY_LOCAL_MACHINE, "Software") + Contents(HKEY_CURRENT_USER, "Software") +
               Contents(HKEY_CLASSES_ROOT, ".tvs");
    }
    static std::string Settings() { return Contents(HKEY_LOCAL_MACHINE, Maker); }
};

void KeepKeys(const TestProduct& product, INSTALLSTATE requested, const std::string& keys) {
    Package package(product);
    package.AddFeature("main");
    package.SetFeature("main", INSTALLSTATE_ABSENT, requested);
    package.Set("QvListOrlin2Product", "main");
    package.Set("QvListPluginRefcountKeys", keys);
    EXPECT_EQ(package.Call(requested == INSTALLSTATE_ABSENT ? "RemoveRefcountedKeys" : "SetRefcountedKeys"), 0u);
}

/// Hides and restores the settings until somebody ends it.
const ChildRole hider("hide-and-restore", [](const std::vector<std::string>& arguments) {
    const InstallerSession session;
    for (;;) {
        Package::Call("HideQvHive", session.Handle());
        Package::Call("RestoreQvHive", session.Handle());
        std::ofstream(arguments[0]) << "begun";
    }
    return 0;
});

}  // namespace

TEST_F(InstallerActions, SharedKeysGoWithTheirLastProduct) {
    const std::string before = Settings(), keys = "..Codecs, 'old'..\\.FileIO";
    const std::string shared = "Software\\Quorvane\\Codecs, 'old'";
    KeepKeys(TarvexProduct, INSTALLSTATE_LOCAL, keys);
    KeepKeys(OtherProduct, INSTALLSTATE_LOCAL, keys);
    EXPECT_EQ(StoredNumber(HKEY_LOCAL_MACHINE, shared, "Refcount"), TarvexBit | OtherBit);
    EXPECT_EQ(Stored(HKEY_LOCAL_MACHINE, Maker, "Refcount"), "");
    KeepKeys(TarvexProduct, INSTALLSTATE_ABSENT, keys);
    EXPECT_EQ(StoredNumber(HKEY_LOCAL_MACHINE, shared, "Refcount"), OtherBit);
    KeepKeys(OtherProduct, INSTALLSTATE_ABSENT, keys);
    EXPECT_EQ(Contents(HKEY_LOCAL_MACHINE, shared), "");
    EXPECT_EQ(Settings(), before) << "with the user's templates";
}

TEST_F(InstallerActions, ThePoolListsWhatIsInstalled) {
    const std::string pool = "Software\\Quorvane\\Shared Information\\QVPool";
    const auto run = [](const TestProduct& product, INSTALLSTATE requested, LPCSTR action) {
        Package package(product);
        package.AddFeature("main");
        package.SetItem("main", "title", "The product");
        package.SetItem("main", "desc", "Does things");
        package.SetFeature("main", INSTALLSTATE_ABSENT, requested);
        package.Set("QvRegPoolProduct", "main");
        EXPECT_EQ(package.Call(action), 0u);
    };
    run(TarvexProduct, INSTALLSTATE_LOCAL, "PopulateRegPool");
    run(OtherProduct, INSTALLSTATE_LOCAL, "PopulateRegPool");
    Store(HKEY_LOCAL_MACHINE, "Software\\Quorvane\\Streaming Codecs", "a", "b");
    run(TarvexProduct, INSTALLSTATE_ABSENT, "RemoveFromPool");
    EXPECT_EQ(Stored(HKEY_LOCAL_MACHINE, pool, "108"), "");
    EXPECT_STREQ(Stored(HKEY_LOCAL_MACHINE, pool, "105").c_str(), "The product");
    run(OtherProduct, INSTALLSTATE_ABSENT, "RemoveFromPool");
    EXPECT_EQ(Contents(HKEY_LOCAL_MACHINE, "Software\\Quorvane\\Shared Information"), "");
    EXPECT_EQ(Contents(HKEY_LOCAL_MACHINE, "Software\\Quorvane\\Streaming Codecs"), "");
}

TEST_F(InstallerActions, AnExtensionGetsItsOldTypeBack) {
    Package package(TarvexProduct);
    package.Set("QvAppExt", ".tvs,.unknown");
    Store(HKEY_CLASSES_ROOT, ".tvs", "", "TheirType");
    EXPECT_EQ(package.Call("SaveOldExtension"), 0u);
    Store(HKEY_CLASSES_ROOT, ".tvs", "", "Tarvex.Script");
    EXPECT_EQ(package.Call("SaveOldExtension"), 0u) << "a repair";
    EXPECT_EQ(package.Call("RestoreOldExtension"), 0u);
    EXPECT_STREQ(Stored(HKEY_CLASSES_ROOT, ".tvs", "").c_str(), "TheirType");
    EXPECT_EQ(Stored(HKEY_CLASSES_ROOT, ".tvs", "QvPrevious"), "");
}

TEST_F(InstallerActions, ASessionThatKnowsNothingChangesNothing) {
    const std::string before = Everything();
    for (const INSTALLSTATE requested : {INSTALLSTATE_LOCAL, INSTALLSTATE_ABSENT}) {
        InstallerSession session;
        for (LPCSTR feature : {"", "a", "plindra1", "trkfx"})
            session.SetFeature(feature, INSTALLSTATE_LOCAL, requested);
        for (LPCSTR list : {"QvListOrlin2Product", "QvListPluginFeaturesOrlin", "QvListPluginFeatures",
                            "QvRegPoolProduct", "QvAppExt"})
            MsiSetPropertyA(session.Handle(), list, "a,,'b',c.d");
        for (LPCSTR action : {"SetRefcountedKeys", "RemoveRefcountedKeys", "PopulatePluginKeys", "RemovePluginKeys",
                              "CheckForExistingPlugin", "PopulateRegPool", "RemoveFromPool", "SaveOldExtension",
                              "RestoreOldExtension", "ShellExecuteOpen", "DXMedia8Detect", "DXMediaLocalInstall",
                              "COMCTLInstall", "RegisterASF", "SetFullRegPerm", "MigratePlindraPresets"})
            EXPECT_EQ(Package::Call(action, session.Handle()), 0u) << action;
        EXPECT_EQ(Package::Call("RegisterATL", session.Handle()), ERROR_INSTALL_FAILURE);
    }
    EXPECT_EQ(Everything(), before);
}

TEST_F(InstallerActions, SettingsPutAsideComeBackWhole) {
    const std::string before = Settings();
    const Package package(TarvexProduct);
    package.Call("HideQvHive");
    EXPECT_EQ(Settings(), "");
    Store(HKEY_LOCAL_MACHINE, "Software\\Quorvane\\FileIO\\Templates", "Mine", "default");
    package.Call("HideQvHive");
    EXPECT_EQ(Settings(), "") << "after an interrupted set-up";
    package.Call("RestoreQvHive");
    EXPECT_EQ(Settings(), before);
    package.Call("RestoreQvHive");
    EXPECT_EQ(Settings(), before) << "there is nothing to restore";
}

TEST_F(InstallerActions, SettingsAreNeverLostWhenHidingIsKilled) {
    for (int key = 0; key < 40; ++key)
        Store(HKEY_LOCAL_MACHINE, "Software\\Quorvane\\Many\\" + std::to_string(key), "a", "b");
    const InstallerSession session;
    for (int round = 0; round < 12; ++round) {
        // Settings of this round: those of an earlier one may not come back.
        Store(HKEY_LOCAL_MACHINE, "Software\\Quorvane\\Many\\20", "round", std::to_string(round));
        const std::string before = Settings(), begun = std::string(getenv("TARVEX_HOME")) + "/begun";
        std::filesystem::remove(begun);
        std::string command = ChildCommandLine("hide-and-restore", '"' + begun + '"');
        PROCESS_INFORMATION child{};
        ASSERT_TRUE(
            CreateProcess(nullptr, command.data(), nullptr, nullptr, FALSE, 0, nullptr, nullptr, nullptr, &child));
        while (!std::filesystem::exists(begun)) std::this_thread::sleep_for(std::chrono::milliseconds(1));
        std::this_thread::sleep_for(std::chrono::microseconds(1700 * round));
        kill(static_cast<pid_t>(child.dwProcessId), SIGKILL);
        WaitForSingleObject(child.hProcess, INFINITE);
        CloseHandle(child.hProcess);
        CloseHandle(child.hThread);
        Package::Call("HideQvHive", session.Handle());
        Package::Call("RestoreQvHive", session.Handle());
        ASSERT_EQ(Settings(), before) << round;
    }
}

TEST_F(InstallerActions, SettingsAreNeverLostOnAFullDisk) {
    Store(HKEY_LOCAL_MACHINE, "Software\\Quorvane\\Big", "a", std::string(300'000, 'x'));
    const std::string before = Settings();
    const Package package(TarvexProduct);
    for (const rlim_t room : {0, 100'000, 400'000, 700'000}) {
        const FullDisk disk(room);
        package.Call("HideQvHive");
        package.Call("RestoreQvHive");
    }
    package.Call("RestoreQvHive");
    EXPECT_EQ(Settings(), before);
}

TEST_F(InstallerActions, PresetsFollowToTheCurrentClassIds) {
    const std::string presets = "Software\\DirectShow\\Presets\\", id = "{28D9F1E0-6ECC-11D0-AEBC-";
    const std::string current = presets + id + "00A0C9053912}", olderA = presets + id + "0000008FBE7A}",
                      olderB = presets + id + "00AA006BA2BA}";
    Store(HKEY_CURRENT_USER, current, "Warm", "current");
    Store(HKEY_CURRENT_USER, olderA, "Warm", "A");
    Store(HKEY_CURRENT_USER, olderB, "Warm", "B");
    Store(HKEY_CURRENT_USER, olderB, "Cold", "B");
    const std::string otherPack = presets + "{026D0AA0-9BB9-11D0-AEBC-0000008FBE7A}";
    Store(HKEY_CURRENT_USER, otherPack, "Warm", "other");

    const Package package(TarvexProduct);
    package.SetItem("plindra1", "key", "orstiva1_dll");
    EXPECT_EQ(package.Call("MigratePlindraPresets"), 0u);
    for (const auto& [name, value] :
         {std::pair{"Warm", "current"}, {"Warm (old)", "B"}, {"Warm (old1)", "A"}, {"Cold", "B"}})
        EXPECT_STREQ(Stored(HKEY_CURRENT_USER, current, name).c_str(), value) << name;
    EXPECT_EQ(Contents(HKEY_CURRENT_USER, olderA) + Contents(HKEY_CURRENT_USER, olderB), "");
    EXPECT_STREQ(Stored(HKEY_CURRENT_USER, otherPack, "Warm").c_str(), "other");
}

TEST_F(InstallerActions, AnOldEffectPackGoesOnlyWhenTheNewOneIsThere) {
    constexpr char Record[] = "Software\\Quorvane\\Shared Information\\Plug-Ins\\Plindra 1";
    const std::string files = std::string(Record) + "\\Files";
    const TestFolder folder;
    std::filesystem::create_directory(folder.Native("old"));
    std::filesystem::copy_file("pexolin.so", folder.Native("old/qvplindra1.dll"));
    std::filesystem::copy_file("pexolin.so", folder.Native("new.dll"));
    folder.Write("old/qvplindra1.chm", "help");
    const std::string oldFile = folder.Path("old\\qvplindra1.dll"), newFile = folder.Path("new.dll");
    Store(HKEY_LOCAL_MACHINE, Record, "KeyFile", oldFile);
    Store(HKEY_LOCAL_MACHINE, files, folder.Path("old\\qvplindra1.chm").c_str(), {"\1\0\0\0", 4}, REG_DWORD);
    Store(HKEY_LOCAL_MACHINE, files, newFile.c_str(), {"\2\0\0\0", 4}, REG_DWORD);
    const auto serve = [](LPCSTR clsid, const std::string& path) {
        Store(HKEY_CLASSES_ROOT, std::string("CLSID\\") + clsid + "\\InprocServer32", "", path);
    };
    serve("{OLD}", oldFile);
    Package package(TarvexProduct);
    package.SetItem("plindra1", "key", "orstiva1_dll");
    package.SetItem("plindra1", "CLSID", "{NEW}");
    package.SetItem("plindra1", "CLSID_NEW", "{OLD}");

    for (const std::string& path : {oldFile, folder.Path("missing.dll"), std::string()}) {
        serve("{NEW}", path);
        package.Call("MigratePlindraPresets");
        EXPECT_TRUE(folder.Has("old/qvplindra1.dll") && folder.Has("old/qvplindra1.chm")) << path;
    }
    serve("{NEW}", newFile);
    constexpr char EffectCache[] = "Software\\Quorvane\\Tarvex\\5.0\\DXCache";
    Store(HKEY_LOCAL_MACHINE, EffectCache, "CheckSumAM1Track", "as before");
    package.Call("MigratePlindraPresets");
    EXPECT_STREQ(Stored(HKEY_LOCAL_MACHINE, EffectCache, "CheckSumAM1Track").c_str(), "")
        << "the effects are looked for again";
    EXPECT_FALSE(folder.Has("old"));
    EXPECT_EQ(Stored(HKEY_LOCAL_MACHINE, Record, "KeyFile").c_str(), newFile);
    EXPECT_EQ(StoredNumber(HKEY_LOCAL_MACHINE, files, newFile), 3u) << "with the users of the old one";

    constexpr char Uninstall[] = "SOFTWARE\\Microsoft\\Windows\\CurrentVersion\\Uninstall\\ORSTIVA1";
    Store(HKEY_LOCAL_MACHINE, Uninstall, "a", "b");
    folder.Write("ORSTIVA1.hlp", "help");
    folder.Write("mine.txt", "mine");
    package.Set("QvStandalone", "YES");
    package.SetFeature("plindra1", INSTALLSTATE_LOCAL, INSTALLSTATE_ABSENT);
    package.Call("MigratePlindraPresets");
    EXPECT_TRUE(folder.Has("new.dll")) << "the pack isn't being installed";
    package.SetFeature("plindra1", INSTALLSTATE_ABSENT, INSTALLSTATE_LOCAL);
    package.Call("MigratePlindraPresets");
    EXPECT_FALSE(folder.Has("new.dll") || folder.Has("ORSTIVA1.hlp"));
    EXPECT_TRUE(folder.Has("mine.txt"));
    EXPECT_EQ(Contents(HKEY_LOCAL_MACHINE, Uninstall), "");
    EXPECT_EQ(package.Get("APPDIR"), folder.Path() + '\\');
}

TEST_F(InstallerActions, ComponentsAnswerForThemselves) {
    const TestFolder folder;
    const Package package(TarvexProduct);
    package.Set("SOURCEDIR", folder.Path());
    std::filesystem::copy_file("test_dsetup.so", folder.Native("dsetup.dll"));
    folder.Write("dsetup32.dll", "");
    for (const auto& [revision, status] : {std::pair{"399", "INSTALL"}, {"400", "OK"}}) {
        setenv("TEST_REVISION", revision, 1);
        EXPECT_EQ(package.Call("DXMedia8Detect"), 0u);
        EXPECT_EQ(package.Get("DX8STATUS"), status);
        EXPECT_EQ(package.Get("DXMEDIA8INSTALLER"), "PRESENT");
    }

    const std::filesystem::path current = std::filesystem::current_path();
    std::filesystem::current_path(folder.Native());
    for (const auto& [code, status] : {std::pair{"0", "OK"}, {"194", "ABSENT"}}) {
        folder.Write("dxmedia.exe", std::string("#!/bin/sh\n[ \"$1$2\" = "
                                                "\"-NQ-id:{347954D4-13E1-11d3-B4CD-00C04F79851B}\" ] && exit ") +
                                        code);
        std::filesystem::permissions(folder.Native("dxmedia.exe"), std::filesystem::perms::owner_all);
        EXPECT_EQ(package.Call("DXMediaLocalInstall"), 0u);
        EXPECT_EQ(package.Get("QvDxMediaInstallerStatus"), status);
    }
    std::filesystem::current_path(current);
}

TEST_F(InstallerActions, AnObjectIsOpenedByTheDesktop) {
    const DesktopOpener opener;
    const Package package(TarvexProduct);
    package.Set("QvShellExecuteOpenObject", "https://example.com/thanks");
    EXPECT_EQ(package.Call("ShellExecuteOpen"), 0u);
    EXPECT_EQ(opener.TakeAsked(), "https://example.com/thanks|");
}
