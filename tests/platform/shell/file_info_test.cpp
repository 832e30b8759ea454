#include "platform/shell/file_info.h"

#include <gtest/gtest.h>

#include <set>
#include <string>

namespace {

SHFILEINFO Ask(const char* path, DWORD attributes = FILE_ATTRIBUTE_NORMAL, UINT further = 0) {
    SHFILEINFO information{};
    EXPECT_TRUE(SHGetFileInfo(path, attributes, &information, sizeof information,
                              SHGFI_TYPENAME | SHGFI_SYSICONINDEX | SHGFI_SMALLICON | further));
    return information;
}

}  // namespace

TEST(FileInfo, TypesGoByTheExtensionInAnyCase) {
    EXPECT_STREQ(Ask("C:\\none\\song.wav").szTypeName, Ask("C:\\Song.WAV").szTypeName);
    EXPECT_NE(std::string(Ask("song.wav").szTypeName), "");
    EXPECT_STREQ(Ask("song.of.no.known_type").szTypeName, "");
    EXPECT_STREQ(Ask("C:\\folder.wav\\name").szTypeName, "");
    EXPECT_STREQ(Ask("C:\\music.wav", FILE_ATTRIBUTE_DIRECTORY).szTypeName, "Folder");
}

TEST(FileInfo, SoundsFilmsAndFoldersDifferInTheSharedList) {
    const int sound = Ask("a.wav").iIcon, film = Ask("a.mpg").iIcon, other = Ask("a.qqq").iIcon;
    const int folder = Ask("a", FILE_ATTRIBUTE_DIRECTORY).iIcon;
    const int open = Ask("a", FILE_ATTRIBUTE_DIRECTORY, SHGFI_OPENICON).iIcon;
    EXPECT_EQ(std::set<int>({sound, film, other, folder, open}).size(), 5u);
    EXPECT_EQ(Ask("b.mp3").iIcon, sound);
    EXPECT_GE(ImageList_GetImageCount(SystemImageList()), 5);
}
