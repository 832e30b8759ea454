#include "platform/shell/file_info.h"

#include <set>
#include <string>

#include "tests/platform/screen/canvas.h"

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

    Canvas canvas(180, 48, 2);
    const RECT chosen{0, 24, 180, 48};
    FillRect(canvas.dc, &chosen, GetSysColorBrush(COLOR_HIGHLIGHT));
    int left = 4;
    for (const int icon :
         {sound, film, Ask("a.png").iIcon, Ask("a.txt").iIcon, Ask("a.so").iIcon, other, folder, open}) {
        for (const int top : {4, 28}) ImageList_Draw(SystemImageList(), icon, canvas.dc, left, top, ILD_TRANSPARENT);
        left += 22;
    }
    canvas.Save("file_icons");
}
