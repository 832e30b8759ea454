#include "platform/shell/open_document.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>

#include "tests/support/test_folder.h"

namespace {

/// The desktop's opener is a script that notes what it gets.
class OpenDocument : public testing::Test {
protected:
    void SetUp() override {
        InstallOpener(0);
        setenv("PATH", (folder.Native("bin") + ":" + path_).c_str(), 1);
    }
    void TearDown() override { setenv("PATH", path_.c_str(), 1); }

    void InstallOpener(int exitCode) {
        std::filesystem::create_directories(folder.Native("bin"));
        folder.Write("bin/xdg-open", "#!/bin/sh\nprintf '%s|' \"$@\" > '" + folder.Native("asked") + "'\nexit " +
                                         std::to_string(exitCode) + "\n");
        std::filesystem::permissions(folder.Native("bin/xdg-open"), std::filesystem::perms::owner_all);
    }
    static bool Open(const std::string& document) {
        return ShellSucceeded(ShellExecute(nullptr, nullptr, document.c_str(), nullptr, nullptr, 0));
    }

    TestFolder folder;

private:
    const std::string path_ = getenv("PATH");
};

}  // namespace

TEST_F(OpenDocument, HandsOverExactlyTheNameOrAddress) {
    const std::string name = "my $(touch bad) 'song'; \"x\".wav";
    folder.Write(name, "");
    EXPECT_TRUE(Open(folder.Native(name)));
    EXPECT_EQ(folder.Read("asked"), folder.Native(name) + '|');
    EXPECT_TRUE(Open("https://example.org/info.asp?Place=News&Build=117"));
    EXPECT_EQ(folder.Read("asked"), "https://example.org/info.asp?Place=News&Build=117|");
}

TEST_F(OpenDocument, FailsForWhatNobodyOpens) {
    EXPECT_FALSE(Open(folder.Path("missing.wav")));
    EXPECT_FALSE(folder.Has("asked"));
    InstallOpener(3);
    folder.Write("odd.xyz", "");
    EXPECT_FALSE(Open(folder.Path("odd.xyz")));
}
