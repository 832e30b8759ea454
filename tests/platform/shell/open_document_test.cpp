#include "platform/shell/open_document.h"

#include <gtest/gtest.h>

#include <thread>

#include "tests/support/opener.h"

namespace {

class OpenDocument : public testing::Test {
protected:
    static bool Open(const std::string& document) {
        return ShellSucceeded(ShellExecute(nullptr, nullptr, document.c_str(), nullptr, nullptr, 0));
    }

    TestFolder folder;
    DesktopOpener opener;
};

}  // namespace

TEST_F(OpenDocument, HandsOverExactlyTheNameOrAddress) {
    const std::string name = "my $(touch bad) 'song'; \"x\".wav";
    folder.Write(name, "");
    EXPECT_TRUE(Open(folder.Native(name)));
    EXPECT_EQ(opener.Asked(), folder.Native(name) + '|');
    EXPECT_TRUE(Open("https://example.org/info.asp?Place=News&Build=117"));
    EXPECT_EQ(opener.Asked(), "https://example.org/info.asp?Place=News&Build=117|");
}

TEST_F(OpenDocument, FailsForWhatNobodyOpens) {
    EXPECT_FALSE(Open(folder.Path("missing.wav")));
    EXPECT_EQ(opener.Asked(), "");
    opener.AnswerWith(3);
    folder.Write("odd.xyz", "");
    EXPECT_FALSE(Open(folder.Path("odd.xyz")));
}

TEST_F(OpenDocument, SlowDesktopsAreHeardByWhoeverHasTheTime) {
    folder.Write("film.mpg", "");
    opener.AnswerWith(3, "sleep 2");
    EXPECT_TRUE(Open(folder.Path("film.mpg"))) << "the window doesn't stand still for long";
    bool isOpened = true;
    std::thread([&] { isOpened = Open(folder.Path("film.mpg")); }).join();
    EXPECT_FALSE(isOpened);
}

TEST_F(OpenDocument, MailsKeepWhatUsersWroteAsItIs) {
    folder.Write("a song.wav", "");
    EXPECT_TRUE(ComposeMail("--attach", "It's \"50 %\" & more?", folder.Path("a song.wav")));
    EXPECT_EQ(opener.Asked(), "--attach|" + folder.Native("a song.wav") +
                                  "|mailto:--attach?subject=It%27s%20%2250%20%25%22%20%26%20more%3F|");
    EXPECT_FALSE(ComposeMail("", "x", folder.Path("missing.wav")));
    opener.AnswerWith(3);
    EXPECT_FALSE(ComposeMail("a@example.org", "", ""));
}
