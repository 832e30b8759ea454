#include "app/shell/preview.h"

#include <gtest/gtest.h>

#include "platform/window/dialog.h"
#include "platform/window/headless.h"
#include "tests/app/shell/open_program.h"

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
    CloseProgram();
}
