#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>

#include "tests/desktop/desktop.h"
#include "tests/support/clips.h"
#include "tests/support/opener.h"

TEST(Desktop, HelpOpensAndTheProgramSaysWhatItIs) {
    constexpr char F1[] = "67";  // by its name xdotool presses Alt with it where newer keyboards' maps have both
    const Desktop desktop;
    const DesktopOpener opener;
    const Running program("./tarvex");
    ASSERT_TRUE(Desktop::AwaitWindow(ProgramTitle));
    const auto asksFor = [&](const std::string& page) {
        std::string asked = opener.TakeAsked();
        ASSERT_THAT(asked, testing::EndsWith("/help/tarvex/" + page + '|'));
        asked.pop_back();
        EXPECT_TRUE(std::filesystem::exists(asked)) << asked;
    };
    Desktop::Keys(F1);
    asksFor("index.html");
    Desktop::Keys("alt+h k");
    asksFor("13210.html");
    opener.AnswerWith(3, "sleep 2");
    Desktop::Keys(F1);
    ASSERT_TRUE(Desktop::AwaitWindow(BoxTitle)) << "without a browser the program says so, however late";
    Desktop::Keys("Return");
    ASSERT_TRUE(Desktop::AwaitWindow(ProgramTitle));
    const auto coloursOfWindow = [] { return Output("xwininfo -id $(xdotool getactivewindow) | grep Colormap"); };
    const std::string colours = coloursOfWindow();
    Desktop::Keys("alt+h a");
    ASSERT_TRUE(Desktop::AwaitWindow("^About Quorvane Tarvex$"));
    Desktop::SavePicture("program_about");
    EXPECT_EQ(coloursOfWindow(), colours) << "the server would keep its own ones when the window is gone";
    Desktop::Keys("Escape");
    EXPECT_TRUE(Await([] { return Desktop::CountWindows("^About Quorvane Tarvex$") == 0; }));
}

TEST(Help, LeadsFromItsFirstPageToAllOthers) {
    const std::filesystem::path first = "help/tarvex/index.html";
    std::ifstream file(first);
    const std::string text(std::istreambuf_iterator<char>(file), {});
    for (const std::filesystem::path& page : std::filesystem::recursive_directory_iterator("help")) {
        if (page.extension() != ".html" || page == first) continue;
        const std::string link = page.lexically_relative(first.parent_path());
        EXPECT_THAT(text, testing::HasSubstr("href=\"" + link + '"'));
    }
}

/// GNOME leaves what runs already behind the others, unless it can say who has asked for it.
TEST(Desktop, AnOpenFolderMayComeToTheFront) {
    const Desktop desktop;
    const TestFolder folder;
    const std::string film = folder.Native("a.mpg"), manager = folder.Native("manager");
    MakeClip(film, "-f lavfi -i testsrc2=size=352x288:rate=25:duration=1 -c:v mpeg1video -f mpeg");
    folder.Write("manager", "#!/bin/sh\necho \"$DESKTOP_STARTUP_ID\" > '" + manager + ".new'\nmv '" + manager +
                                ".new' '" + manager + ".asked'\n");
    std::filesystem::permissions(manager, std::filesystem::perms::owner_all);
    std::filesystem::create_directories(folder.Native("applications"));
    folder.Write("applications/files.desktop",
                 "[Desktop Entry]\nType=Application\nName=Files\nStartupNotify=true\n"
                 "Exec=\"" +
                     manager + "\" %U\n");
    folder.Write("mimeapps.list", "[Default Applications]\ninode/directory=files.desktop\n");

    Running program("env XDG_CURRENT_DESKTOP=ubuntu:GNOME XDG_DATA_HOME='" + folder.Native("") + "' XDG_CONFIG_HOME='" +
                    folder.Native("") + "' ./tarvex '" + film + "'");
    ASSERT_TRUE(Desktop::AwaitFilms(1));
    Desktop::Keys("alt+2 Home Menu f");
    ASSERT_TRUE(Await([&] { return std::filesystem::exists(manager + ".asked"); }));
    EXPECT_THAT(folder.Read("manager.asked"), testing::MatchesRegex("tarvex-[0-9]+_TIME[1-9][0-9]*\n"));
}
