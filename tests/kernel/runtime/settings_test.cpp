#include <gtest/gtest.h>

#include <string>

#include "kernel/runtime/kernel_state.h"
#include "kernel/runtime/registry.h"
#include "kernel/runtime/results.h"

namespace {

class Settings : public testing::Test {
protected:
    void SetUp() override { ASSERT_EQ(QvMetric_Open(&store, "TestProduct", 0x5000075, "PlugInManager"), S_OK); }
    void TearDown() override {
        QvMetric_Close(store);
        QvMetric_DeleteAll("TestProduct", 0x5000075);
    }
    HQVMETRIC store = nullptr;
};

}  // namespace

TEST_F(Settings, NumbersAreClampedAndKeptApart) {
    EXPECT_EQ(QvGetMetricEx(store, 5, 0, 10, 3), 3);
    QvSetMetric(store, 5, 15);
    QvSetMetric(store, -5, 7);
    EXPECT_EQ(QvGetMetricEx(store, 5, 0, 10, 3), 10);
    EXPECT_EQ(QvGetMetricEx(store, 5, 0, 0, 3), 15);
    EXPECT_EQ(QvGetMetric(store, -5), 7u);
    EXPECT_EQ(QvDoesMetricExist(store, 5, REG_DWORD), S_OK);
    EXPECT_EQ(QvDoesMetricExist(store, 5, REG_BINARY), S_FALSE);
    EXPECT_TRUE(QvGetMetricBool(store, 6, TRUE));
    EXPECT_EQ(QvDeleteMetric(store, 5, REG_DWORD), S_OK);
    EXPECT_EQ(QvGetMetric(store, 5), 0u);
}

TEST_F(Settings, SeveralAreStoredInOneStep) {
    const DWORD number = 7;
    const QVMETRICVALUE values[] = {
        {1, REG_DWORD, &number, sizeof number}, {-1, REG_SZ, "name", 5}, {2, REG_SZ, "", -1}};
    EXPECT_TRUE(FAILED(QvSetMetrics(store, values, 3)));
    EXPECT_EQ(QvGetMetric(store, 1), 0u);
    EXPECT_EQ(QvSetMetrics(store, values, 2), S_OK);
    char name[8];
    EXPECT_EQ(QvGetMetric(store, 1), 7u);
    QvGetMetricStringEx(store, -1, name, sizeof name, "", FALSE);
    EXPECT_STREQ(name, "name");
}

TEST_F(Settings, TextsFitWholeOrNotAtAll) {
    char out[16];
    const auto read = [&](LPCSTR fallback, BOOL keepEmpty = FALSE) {
        const LONG length = QvGetMetricStringEx(store, 1, out, sizeof out, fallback, keepEmpty);
        EXPECT_EQ(length, static_cast<LONG>(std::string(out).size()));
        return std::string(out);
    };
    EXPECT_EQ(read("default"), "default");
    QvSetMetricString(store, 1, "stored");
    EXPECT_EQ(read("default"), "stored");
    QvSetMetricString(store, 1, std::string(300, 'x').c_str());
    EXPECT_EQ(read("default"), "default");
    QvSetMetricString(store, 1, "");
    EXPECT_EQ(read("default"), "default");
    EXPECT_EQ(read("default", TRUE), "");

    // Others store texts without a terminator: one that just fills the buffer has no room for its own.
    HKEY key = nullptr;
    RegOpenKey(HKEY_CURRENT_USER, "Software\\Quorvane\\TestProduct\\5.0\\Metrics\\PlugInManager", &key);
    RegSetValueEx(key, "S1", 0, REG_SZ, reinterpret_cast<const BYTE*>("0123456789ABCDEF"), 16);
    EXPECT_EQ(read("default"), "default");
    RegSetValueEx(key, "S1", 0, REG_SZ, reinterpret_cast<const BYTE*>("0123456789ABCDEF"), 15);
    EXPECT_EQ(read("default"), "0123456789ABCDE");
    RegCloseKey(key);
}

TEST_F(Settings, BinaryValuesTellTheirSize) {
    const char data[] = "12345";
    char out[8];
    LONG size = -1;
    EXPECT_EQ(QvGetMetricBinaryEx(store, 2, out, sizeof out, &size), S_FALSE);
    QvSetMetricBinary(store, 2, data, 5);
    EXPECT_EQ(QvGetMetricBinaryEx(store, 2, out, 3, &size), QV_E_BUFFERSIZE);
    EXPECT_EQ(size, 5);
    EXPECT_EQ(QvGetMetricBinary(store, 2, out, sizeof out), 5);
    EXPECT_EQ(std::string(out, 8), std::string("12345\0\0\0", 8));
}

TEST_F(Settings, SubStoresLieSideBySide) {
    HQVMETRIC sibling = nullptr;
    ASSERT_EQ(QvMetric_OpenSubKey(&sibling, store, "Other"), S_OK);
    QvSetMetric(sibling, 1, 42);
    QvMetric_Close(sibling);
    HKEY key = nullptr;
    EXPECT_EQ(RegOpenKey(HKEY_CURRENT_USER, "Software\\Quorvane\\TestProduct\\5.0\\Metrics\\Other", &key), 0);
    RegCloseKey(key);
    EXPECT_EQ(QvMetric_OpenSubKey(&sibling, nullptr, "Other"), E_FAIL);

    EXPECT_EQ(QvSetMetric(QVMETRIC_KERNEL, 999, 1), S_OK);
    EXPECT_EQ(QvSetMetricString(QVMETRIC_KERNEL, 999, "x"), E_FAIL);
    EXPECT_EQ(QvDeleteMetric(QVMETRIC_KERNEL, 999, REG_DWORD), S_OK);
}

TEST(RegistryKeys, WholeTreesAreDeleted) {
    HKEY key = nullptr;
    for (int i = 0; i < 300; ++i) {
        RegCreateKey(HKEY_CURRENT_USER, ("TestTree\\" + std::to_string(i) + "\\below").c_str(), &key);
        RegCloseKey(key);
    }
    DWORD longest = 0;
    EXPECT_EQ(QvRegGetSubKeyCount(HKEY_CURRENT_USER, "TestTree", &longest), 300);
    EXPECT_EQ(longest, 4u);
    EXPECT_EQ(QvRegDeleteKey(HKEY_CURRENT_USER, "TestTree"), 0);
    EXPECT_EQ(QvRegGetSubKeyCount(HKEY_CURRENT_USER, "TestTree", &longest), -1);
    EXPECT_EQ(longest, 1u);
}

TEST(GuidTexts, GoBothWaysWithoutBraces) {
    const GUID guid{0x39D2F261, 0x7655, 0x11D3, {0xA4, 0x83, 0x00, 0x10, 0x5A, 0x24, 0xAA, 0x37}};
    char text[40];
    QvGuidToString(&guid, text, sizeof text);
    EXPECT_STREQ(text, "39d2f261-7655-11d3-a483-00105a24aa37");
    GUID back{};
    EXPECT_EQ(QvGuidFromString(text, &back), S_OK);
    EXPECT_EQ(back, guid);
    EXPECT_EQ(QvGuidFromString("{39d2f261-7655-11d3-a483-00105a24aa37}", &back), E_FAIL);
}
