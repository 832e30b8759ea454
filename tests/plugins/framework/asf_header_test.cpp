#include "plugins/framework/asf_header.h"

#include <gtest/gtest.h>

#include "kernel/runtime/results.h"
#include "platform/base/text.h"
#include "tests/support/test_folder.h"

TEST(AsfHeader, GoesByItsIdAndAPlausibleSize) {
    const std::string id("\x30\x26\xB2\x75\x8E\x66\xCF\x11\xA6\xD9\x00\xAA\x00\x62\xCE\x6C", 16);
    const struct {
        std::string size;
        HRESULT header, file;
    } cases[] = {
        {std::string("\x10\0\0\0\0\0\0\0", 8), S_OK, S_OK},
        {std::string("\0\0\x40\0\0\0\0\0", 8), QV_E_FORMAT, S_OK},
        {std::string("\x01\0\x40\0\0\0\0\0", 8), QV_E_FORMAT, QV_E_FORMAT},
        {std::string("\0\0\0\0\0\0\0\0", 8), QV_E_FORMAT, QV_E_FORMAT},
        {std::string("\x10\0\0\0\x01\0\0\0", 8), QV_E_FORMAT, QV_E_FORMAT},
    };
    const TestFolder folder;
    for (const auto& row : cases) {
        const std::string bytes = id + row.size + std::string(8, 'x');
        folder.Write("a.wma", bytes);
        EXPECT_EQ(CheckAsfHeader(bytes.data(), static_cast<DWORD>(bytes.size())), row.header);
        EXPECT_EQ(CheckAsfFile(ToWide(folder.Path("a.wma")).c_str()), row.file);
        EXPECT_EQ(CheckAsfHeader(bytes.data(), 31), QV_E_FORMAT);
    }
    folder.Write("a.wma", id + "short");
    EXPECT_EQ(CheckAsfFile(ToWide(folder.Path("a.wma")).c_str()), QV_E_FORMAT);
    EXPECT_EQ(CheckAsfFile(ToWide(folder.Path("none.wma")).c_str()), QV_E_OPEN);
}
