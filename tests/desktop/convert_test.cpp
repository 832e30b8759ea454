#include <gmock/gmock.h>

#include <filesystem>

#include "tests/desktop/film.h"
#include "tests/support/clips.h"
#include "tests/support/test_folder.h"

namespace {

/// Each second begins with a white corner and a beep.
std::string FlashAndBeep(const std::string& size, const std::string& rate, int seconds) {
    return "-f lavfi -i testsrc2=size=" + size + ":rate=" + rate + ":duration=" + std::to_string(seconds) +
           " -f lavfi -i \"aevalsrc='if(lt(mod(t,1),0.1),0.8,0.02)*sin(2*PI*997*t)':s=48000:d=" +
           std::to_string(seconds) +
           "\" -vf "
           "\"drawbox=w=iw/4:h=ih/4:c=black:t=fill,drawbox=w=iw/4:h=ih/"
           "4:c=white:t=fill:enable='lt(mod(t+0.001,1),0.2)'\"";
}

/// Nobody has chosen another folder.
std::string Destination(const std::string& name) { return std::string(getenv("TARVEX_HOME")) + "/documents/" + name; }

std::string ConvertedName(const std::string& path) {
    return Destination(std::filesystem::path(path).stem().string() + ".mpg");
}

std::string ContentsOf(const std::string& path) {
    std::ifstream file(path, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
}

}  // namespace

TEST(Desktop, ThreeFilmsAreConvertedByKeyboard) {
    const TestFolder folder;
    std::filesystem::create_directory(folder.Native("B. \xC3\xBC"));
    const std::string films[] = {folder.Native("pal.mpg"), folder.Native("B. \xC3\xBC/ntsc film.mpg"),
                                 folder.Native("small.mpeg")};
    MakeClip(films[0], FlashAndBeep("352x288", "25", 4) + " -c:v mpeg1video -b:v 3M -c:a mp2 -b:a 192k -f mpeg");
    MakeClip(films[1],
             FlashAndBeep("720x480", "30000/1001", 3) + " -c:v mpeg2video -b:v 6M -bf 2 -c:a mp2 -b:a 224k -f vob");
    MakeClip(films[2], FlashAndBeep("320x240", "24", 3) + " -c:v mpeg1video -b:v 2M -c:a mp2 -ar 44100 -f mpeg");

    const Desktop desktop;
    Running program("./tarvex '" + films[0] + "' '" + films[1] + "' '" + films[2] + "'");
    ASSERT_TRUE(Desktop::AwaitFilms(3));
    Desktop::SavePicture("program_with_films");
    Desktop::Keys("ctrl+space");
    const auto isDone = [&] {
        return std::all_of(std::begin(films), std::end(films),
                           [](const std::string& film) { return std::filesystem::exists(ConvertedName(film)); });
    };
    EXPECT_TRUE(Await(isDone));
    EXPECT_TRUE(Desktop::AwaitRest());
    Desktop::SavePicture("program_after_conversion");
    Desktop::Keys("alt+F4");
    EXPECT_TRUE(program.AwaitEnd());
    EXPECT_EQ(program.ExitCode(), 0);

    for (const std::string& source : films) {
        SCOPED_TRACE(source);
        const std::string path = ConvertedName(source);
        const Film film = Probe(path), original = Probe(source);
        EXPECT_EQ(film.container, "mpeg");
        EXPECT_EQ(film.videoCodec, "mpeg2video");
        EXPECT_EQ(film.audioCodec, "mp2");
        EXPECT_EQ(film.width, original.width);
        EXPECT_EQ(film.height, original.height);
        EXPECT_NEAR(film.rate, original.rate, 0.01);
        EXPECT_NEAR(film.frames, original.frames, 1);
        EXPECT_GT(PictureLikeness(path, source), 25);

        const std::vector<double> flashes = Flashes(path, film.rate), beeps = Beeps(path);
        ASSERT_EQ(flashes.size(), Flashes(source, film.rate).size());
        ASSERT_EQ(beeps.size(), flashes.size());
        for (std::size_t i = 0; i < flashes.size(); ++i) EXPECT_NEAR(beeps[i], flashes[i], 1 / film.rate) << i;
    }
}

TEST(Desktop, AMistypedPathHoldsUpNothingAndTheMouseIsFollowed) {
    const TestFolder folder;
    const std::string film = folder.Native("a.mpg");
    MakeClip(film, FlashAndBeep("160x128", "25", 1) + " -c:v mpeg1video -c:a mp2 -f mpeg");
    const Desktop desktop;
    Running program("./tarvex /LOGO '" + film + "' /videos/typo.mpg");
    ASSERT_TRUE(Desktop::AwaitWindow(BoxTitle));
    Desktop::SavePicture("program_with_a_mistyped_path");
    Desktop::Keys("Return");
    ASSERT_TRUE(Await([] { return Desktop::CountWindows(BoxTitle) == 0; }));

    ASSERT_TRUE(Desktop::AwaitWindow(ProgramTitle));
    const auto isViewMenuMarked = [] { return Desktop::Pixels(42, 4, 4, 2) != Desktop::Pixels(600, 4, 4, 2); };
    Desktop::MoveMouse(60, 10);
    EXPECT_TRUE(Await(isViewMenuMarked));
    Desktop::Click(300, 400);
    EXPECT_TRUE(Await([&] { return !isViewMenuMarked(); }));

    Desktop::Keys("ctrl+space");
    EXPECT_TRUE(Await([&] { return std::filesystem::exists(ConvertedName(film)); }));
    EXPECT_TRUE(Desktop::AwaitRest());
    Desktop::Keys("alt+F4");
    EXPECT_TRUE(program.AwaitEnd());
    EXPECT_EQ(program.ExitCode(), 2) << "a file couldn't be opened";
}

TEST(Desktop, NeitherACutSourceNorALostDisplayCostsAnOldFilm) {
    const TestFolder folder;
    const std::string film = folder.Native("long.mpg"), next = folder.Native("b.mpg"), errors = folder.Native("errors");
    MakeClip(film, FlashAndBeep("720x576", "25", 40) + " -c:v mpeg2video -b:v 4M -c:a mp2 -f vob");
    MakeClip(next, FlashAndBeep("160x128", "25", 1) + " -c:v mpeg1video -c:a mp2 -f mpeg");
    const auto isConverting = [&] {
        std::error_code none;
        return std::filesystem::file_size(Destination(".1.TMP/long (2).mpg"), none) + 1 > 1;
    };

    auto desktop = std::make_unique<Desktop>();
    const std::string old = ConvertedName(film);
    std::ofstream(old) << "old";
    Running program("./tarvex '" + film + "' '" + next + "' 2>'" + errors + "'");
    ASSERT_TRUE(Desktop::AwaitFilms(2));
    Desktop::Keys("ctrl+space");
    ASSERT_TRUE(Await(isConverting));
    std::filesystem::resize_file(film, std::filesystem::file_size(film) / 2);
    EXPECT_TRUE(Await([&] { return std::filesystem::exists(ConvertedName(next)); }));
    EXPECT_EQ(ContentsOf(old), "old");

    EXPECT_TRUE(Desktop::AwaitRest());
    Desktop::Keys("alt+2 alt+c a ctrl+space");  // Reset All
    ASSERT_TRUE(Await(isConverting));
    desktop.reset();
    EXPECT_TRUE(program.AwaitEnd());
    EXPECT_EQ(folder.Read("errors"), "The display is gone.\n");
    EXPECT_EQ(ContentsOf(old), "old");
}

TEST(Desktop, PlugInsFindTheProgramsFunctions) {
    const std::string functions = Output("nm --dynamic --defined-only ./tarvex");
    for (const char* const name : {"Project_FileOpenDlg", "QvAddMRUNames"})
        EXPECT_THAT(functions, testing::HasSubstr(std::string(" T ") + name + '\n'));
}

TEST(Desktop, WithoutADisplayNothingWaitsForAnAnswer) {
    const TestFolder folder;
    Running program("./tarvex /NOWINDOW /videos/typo.mpg 2>'" + folder.Native("errors") + "'");
    EXPECT_TRUE(program.AwaitEnd());
    EXPECT_EQ(program.ExitCode(), 2);
    EXPECT_THAT(folder.Read("errors"), testing::HasSubstr("\n\nFile /videos/typo.mpg could not"));
}

TEST(Desktop, SettingsThatCantBeStoredAreNotBlamedOnTheFilms) {
    const std::string said = Output("TARVEX_HOME=/proc/none TMPDIR=/proc/none ./tarvex /NOWINDOW a.mpg 2>&1");
    EXPECT_THAT(said, testing::HasSubstr("An error occurred starting Tarvex."));
    EXPECT_THAT(said, testing::HasSubstr("/proc/none"));
}
