#include <gtest/gtest.h>

#include "platform/base/registry.h"
#include "tests/support/test_folder.h"

namespace {

TEST(Profile, NamesIgnoreCaseAndQuotesGo) {
    const TestFolder folder;
    folder.Write("skins.ini",
                 "\xEF\xBB\xBF; comment = no\r\n"
                 "[Skins]\r\n"
                 "UseSection = 'Gr\xC3\xBCn'\r\n"
                 ";Size=1\r\n"
                 "Size=-12 pixels\r\n"
                 "[GR\xC3\x9CN]\n"
                 "Background=\"C:\\a b.bmp\"\n"
                 "Empty=\n"
                 "[skins]\n"
                 "Late=1\n"
                 "[unfinished\n"
                 "Last=\"");
    const struct {
        const char* section;
        const char* key;
        const char* value;
    } cases[] = {
        {"skins", "usesection", "Grün"}, {"skins", "comment", "none"}, {"grün", "BACKGROUND", "C:\\a b.bmp"},
        {"grün", "Empty", ""},           {"skins", "Late", "none"},    {"unfinished", "last", "\""},
    };
    const std::string path = folder.Path("skins.ini");
    char out[64];
    for (const auto& item : cases) {
        GetPrivateProfileString(item.section, item.key, "none", out, sizeof out, path.c_str());
        EXPECT_STREQ(out, item.value) << item.key;
    }
    EXPECT_EQ(GetPrivateProfileString("skins", "UseSection", "", out, 4, path.c_str()), 2u);
    EXPECT_STREQ(out, "Gr") << "cut between characters";
    EXPECT_EQ(static_cast<int>(GetPrivateProfileInt("skins", "size", 3, path.c_str())), -12);
    EXPECT_EQ(GetPrivateProfileInt("skins", "missing", 3, path.c_str()), 3u);
    EXPECT_EQ(GetPrivateProfileInt("skins", "size", 3, folder.Path("missing.ini").c_str()), 3u);
}

}  // namespace
