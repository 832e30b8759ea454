#include "platform/installer/installer.h"

#include <gtest/gtest.h>

#include "platform/base/registry.h"

namespace {

std::string Field(MSIHANDLE record, UINT field) {
    char text[100];
    DWORD size = sizeof text;
    EXPECT_EQ(MsiRecordGetStringA(record, field, text, &size), ERROR_SUCCESS);
    return {text, size};
}

}  // namespace

TEST(Installer, PropertiesThatDontFitAreNotCut) {
    const InstallerSession session;
    char value[5] = "old";
    DWORD size = sizeof value;
    EXPECT_EQ(MsiGetPropertyA(session.Handle(), "unknown", value, &size), ERROR_SUCCESS);
    EXPECT_STREQ(value, "");
    EXPECT_EQ(MsiSetPropertyA(session.Handle(), "a", "12345"), ERROR_SUCCESS);
    size = sizeof value;
    EXPECT_EQ(MsiGetPropertyA(session.Handle(), "a", value, &size), ERROR_MORE_DATA);
    EXPECT_EQ(size, 5u);
    EXPECT_EQ(MsiGetPropertyA(session.Handle() + 1000, "a", value, &size), ERROR_INVALID_HANDLE);
}

TEST(Installer, QueriesTakeAnyTextInTheirMarkers) {
    InstallerSession session;
    const std::string odd = "a' OR '1'='1";
    EXPECT_TRUE(session.AddRow("Component", {odd, "{1}", "DIR"}));
    EXPECT_TRUE(session.AddRow("Component", {"b", "{2}", "DIR"}));
    EXPECT_FALSE(session.AddRow("Component", {"too few"}));

    const MSIHANDLE database = MsiGetActiveDatabase(session.Handle()), marker = MsiCreateRecord(1);
    MSIHANDLE view = 0, record = 0;
    EXPECT_EQ(MsiDatabaseOpenViewA(database, "SELECT Nothing FROM Component", &view), ERROR_BAD_QUERY_SYNTAX);
    ASSERT_EQ(
        MsiDatabaseOpenViewA(database, "SELECT ComponentId, Directory_ FROM Component WHERE Component = ?", &view),
        ERROR_SUCCESS);
    MsiRecordSetStringA(marker, 1, odd.c_str());
    EXPECT_EQ(MsiViewExecute(view, marker), ERROR_SUCCESS);
    ASSERT_EQ(MsiViewFetch(view, &record), ERROR_SUCCESS);
    EXPECT_EQ(Field(record, 1), "{1}");
    EXPECT_EQ(Field(record, 2), "DIR");
    MsiCloseHandle(record);
    EXPECT_EQ(MsiViewFetch(view, &record), ERROR_NO_MORE_ITEMS);
    for (const MSIHANDLE handle : {view, marker, database}) EXPECT_EQ(MsiCloseHandle(handle), ERROR_SUCCESS);
}

TEST(Installer, AComponentIsFoundWhoeverInstalledIt) {
    char path[MAX_PATH];
    DWORD size = sizeof path;
    EXPECT_EQ(MsiLocateComponentA("{C}", path, &size), INSTALLSTATE_UNKNOWN);
    HKEY key = nullptr;
    RegCreateKey(HKEY_LOCAL_MACHINE, (std::string(ComponentsKey) + "\\{C}").c_str(), &key);
    constexpr char File[] = "C:\\shared\\a.so";
    RegSetValueEx(key, "{some product}", 0, REG_SZ, reinterpret_cast<const BYTE*>(File), sizeof File);
    RegCloseKey(key);
    size = sizeof path;
    EXPECT_EQ(MsiLocateComponentA("{C}", path, &size), INSTALLSTATE_LOCAL);
    EXPECT_STREQ(path, File);
}
