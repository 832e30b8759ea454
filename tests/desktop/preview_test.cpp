#include <gmock/gmock.h>

#include <filesystem>

#include "tests/desktop/film.h"
#include "tests/support/clips.h"
#include "tests/support/opener.h"

namespace {

/// The film that the desktop's player was given.
std::string AwaitPlayed(const DesktopOpener& player) {
    const std::string asked = player.TakeAsked();
    return asked.substr(0, asked.find('|'));
}

}  // namespace

TEST(Desktop, APreviewIsTheWantedPartAndLeavesNothing) {
    const TestFolder folder;
    const DesktopOpener player;
    const std::string films[] = {folder.Native("a.mpg"), folder.Native("b.mpg")}, part = folder.Native("part.mpg");
    for (const std::string& film : films)
        MakeClip(film,
                 "-f lavfi -i testsrc2=size=352x288:rate=25:duration=12 -f lavfi -i "
                 "\"aevalsrc='if(lt(mod(t,1),0.1),0.8,0.02)*sin(2*PI*997*t)':s=44100:d=12\" -c:v mpeg2video -b:v 5M "
                 "-c:a mp2 -f vob");
    MakeClip(part, "-i '" + films[0] +
                       "' -vf trim=start_frame=75:end_frame=200,setpts=PTS-STARTPTS -an -c:v mpeg2video -q:v 1 -f vob");

    const Desktop desktop;
    Running program("./tarvex '" + films[0] + "' '" + films[1] + "'");
    ASSERT_TRUE(Desktop::AwaitFilms(2));
    Desktop::Keys("alt+2 Home alt+c v");
    ASSERT_TRUE(Desktop::AwaitWindow("Preview Settings"));
    Desktop::Keys("3 Tab 5 Return");
    const std::string first = AwaitPlayed(player);
    const Film film = Probe(first);
    EXPECT_EQ(film.frames, 125);
    EXPECT_GT(PictureLikeness(first, part), 25);
    const std::vector<double> beeps = Beeps(first);
    ASSERT_EQ(beeps.size(), 5u);
    for (int second = 0; second < 5; ++second) EXPECT_NEAR(beeps[static_cast<std::size_t>(second)], second, 0.04);

    EXPECT_TRUE(Desktop::AwaitRest());
    player.AnswerWith(3);  // no player; and what begins behind the end shows the end
    Desktop::Keys("alt+2 Down alt+c v");
    ASSERT_TRUE(Desktop::AwaitWindow("Preview Settings"));
    Desktop::Keys("3 6 0 Tab 2 Return");
    const std::string second = AwaitPlayed(player);
    EXPECT_EQ(Probe(second).frames, 50);
    EXPECT_TRUE(Desktop::AwaitWindow(BoxTitle)) << "says so";
    Desktop::SavePicture("program_without_player");
    Desktop::Keys("Return");
    EXPECT_TRUE(Await([] { return Desktop::CountWindows(BoxTitle) == 0; }));
    player.AnswerWith(3, "sleep 2");
    Desktop::Keys("Menu u");
    EXPECT_TRUE(Desktop::AwaitWindow(BoxTitle)) << "also of the film itself, however late the desktop finds out";
    Desktop::Keys("Return");
    EXPECT_TRUE(Desktop::AwaitRest());
    Desktop::Keys("alt+F4");
    EXPECT_TRUE(program.AwaitEnd());
    EXPECT_EQ(program.ExitCode(), 0);
    EXPECT_FALSE(std::filesystem::exists(first) || std::filesystem::exists(second));
}
