#include "app/shell/files/preview.h"

#include <gtest/gtest.h>

#include <filesystem>

#include "app/preferences.h"
#include "platform/base/file.h"
#include "platform/window/dialog.h"
#include "platform/window/headless.h"
#include "tests/app/shell/open_program.h"
#include "tests/support/test_folder.h"

TEST(Preview, AsksForSecondsThatMakeSense) {
    OpenProgram();
    const ConversionItem item;
    const auto stored = [](LONG id) { return static_cast<int>(QvGetMetric(program.settings, id)); };
    user::Then([] { user::SavePicture(GetForegroundWindow(), "preview_settings"); });
    user::Key(VK_UP);
    user::Key(VK_TAB);
    user::Type("1000");
    user::Key(VK_RETURN);
    user::Key(VK_RETURN);  // there is nothing to convert
    Preview_Start(item);
    EXPECT_EQ(stored(501), 1);
    EXPECT_EQ(stored(502), 1000);
    user::Key(VK_RETURN);
    user::Key(VK_RETURN);
    Preview_Start(item);
    EXPECT_EQ(stored(502), 360) << "the next one begins within the spinner's range";
    user::Key(VK_TAB);
    user::Type("0");
    user::Key(VK_RETURN);
    user::Key(VK_RETURN);
    Preview_Start(item);
    EXPECT_EQ(stored(502), 1);
    user::Type("1800");
    user::Then([] {
        user::Click(GetDlgItem(user::FrontWindow(), IDOK), 8, 8);
        user::Key(VK_RETURN);
    });
    Preview_Start(item);
    EXPECT_EQ(stored(501), 1800) << "as with Return";
    CloseProgram();
}

TEST(Preview, ProgramsThatRunTogetherKeepTheirFilms) {
    OpenProgram();
    const TestFolder folder;
    Prefs_SetText(preferences.temporaryFolder, folder.Path(""));
    folder.Write("TARVPRVW.TMP.mpg", "of a program that runs");
    folder.Write("TARVPRV2.TMP.mpg", "of one that has crashed");
    const std::string claim = FromNativePath(DataFolder() + "/preview1");
    UniqueFile other(CreateFile(claim.c_str(), GENERIC_WRITE, 0, nullptr, OPEN_ALWAYS, 0, nullptr));
    Preview_Open();
    EXPECT_EQ(program.previewPath, folder.Path("TARVPRV2.TMP"));
    Preview_Close();
    EXPECT_TRUE(std::filesystem::exists(folder.Native("TARVPRVW.TMP.mpg")));
    EXPECT_FALSE(std::filesystem::exists(folder.Native("TARVPRV2.TMP.mpg")));
    other.reset();
    Preview_Open();
    EXPECT_FALSE(std::filesystem::exists(folder.Native("TARVPRVW.TMP.mpg")));
    Preview_Close();
    CloseProgram();
}
