#include <gtest/gtest.h>

#include <filesystem>

#include "tests/desktop/film.h"
#include "tests/support/clips.h"
#include "tests/support/test_folder.h"

namespace {

bool Install(const std::string& folder, const std::string& conditions = "") {
    const std::string command = "cmake --install '" BUILD_FOLDER "' --prefix '" + folder + "' >/dev/null";
    return std::system((conditions + command).c_str()) == 0;
}

}  // namespace

TEST(Installation, RunsFromAnyFolderAndIsRenewedWhileItConverts) {
    const TestFolder folder;
    const std::string prefix = folder.Native("Program files \xC3\xBC"), film = folder.Native("a.mpg");
    MakeClip(film,
             "-f lavfi -i testsrc2=size=720x576:rate=25:duration=20 -f lavfi -i sine=duration=20"
             " -c:v mpeg2video -b:v 4M -c:a mp2 -f vob");
    ASSERT_TRUE(Install(prefix));
    EXPECT_FALSE(Install(prefix, "ulimit -f 1000; trap '' XFSZ; ")) << "a full disk, which leaves the old version";
    EXPECT_EQ(std::system(("desktop-file-validate '" + prefix + "/share/applications/tarvex.desktop'").c_str()), 0);
    EXPECT_EQ(std::system(("appstreamcli validate --no-net '" + prefix + "'/share/metainfo/*.xml").c_str()), 0);

    const Desktop desktop;
    Running program("'" + prefix + "/bin/tarvex' '" + film + "'");
    ASSERT_TRUE(Desktop::AwaitFilms(1));
    Desktop::Keys("ctrl+space");
    const std::string documents = std::string(getenv("TARVEX_HOME")) + "/documents/";
    const std::string begun = documents + ".1.TMP/a.mpg", done = documents + "a.mpg";
    std::error_code none;
    ASSERT_TRUE(Await([&] { return std::filesystem::file_size(begun, none) + 1 > 1; }));
    program.Signal(SIGSTOP);  // or the film might be done before the update
    EXPECT_FALSE(std::filesystem::exists(done));
    EXPECT_TRUE(Install(prefix));
    const std::string modules = Output("cat /proc/" + std::to_string(program.Id()) + "/maps");
    for (const char* const plugIn : {"mirvane", "ondrel", "pexolin", "tarvexfx"})
        EXPECT_NE(modules.find(std::string(plugIn) + ".so (deleted)"), std::string::npos)
            << "the new " << plugIn << " would come into the old program";
    program.Signal(SIGCONT);

    EXPECT_TRUE(Await([&] { return std::filesystem::exists(done); }));
    EXPECT_TRUE(Desktop::AwaitRest());
    Desktop::Keys("alt+F4");
    EXPECT_TRUE(program.AwaitEnd());
    EXPECT_EQ(program.ExitCode(), 0);
    EXPECT_NEAR(Probe(done).frames, 500, 1);
}
