#include "platform/shell/open_document.h"

#include <gtest/gtest.h>

#include <functional>
#include <thread>

#include "tests/support/opener.h"

namespace {

class OpenDocument : public testing::Test {
protected:
    static bool Open(const std::string& document) {
        return ShellSucceeded(ShellExecute(nullptr, nullptr, document.c_str(), nullptr, nullptr, 0));
    }
    /// A desktop that takes its time to say no isn't heard: then it is asked again.
    static bool IsRefused(const std::function<bool()>& open) {
        return Await([&] { return !open(); });
    }

    TestFolder folder;
    DesktopOpener opener;
};

}  // namespace

TEST_F(OpenDocument, HandsOverExactlyTheNameOrAddress) {
    const std::string name = "my $(touch bad) 'song'; \"x\".wav";
    folder.Write(name, "");
    EXPECT_TRUE(Open(folder.Native(name)));
    EXPECT_EQ(opener.TakeAsked(), folder.Native(name) + '|');
    EXPECT_TRUE(Open("https://example.org/info.asp?Place=News&Build=117"));
    EXPECT_EQ(opener.TakeAsked(), "https://example.org/info.asp?Place=News&Build=117|");
}

/// Others would be added to a window that Wayland leaves behind the program's.
TEST_F(OpenDocument, KdeShowsFoldersAndPagesInNewWindows) {
    const std::string path = getenv("PATH"), films = folder.Native("films of \"$(touch bad)\"");
    std::filesystem::create_directories(films);
    folder.Write(
        "xdg-mime",
        "#!/bin/sh\ncase $3 in text/html) echo firefox-esr.desktop;; *) echo org.kde.dolphin.desktop;; esac\n");
    for (const char* const name : {"dolphin", "firefox-esr"}) folder.Write(name, "#!/bin/sh\nexec xdg-open \"$@\"\n");
    for (const char* const name : {"xdg-mime", "dolphin", "firefox-esr"})
        std::filesystem::permissions(folder.Native(name), std::filesystem::perms::owner_all);
    setenv("PATH", (folder.Native("") + ':' + path).c_str(), 1);
    setenv("XDG_CURRENT_DESKTOP", "KDE", 1);
    setenv("WAYLAND_DISPLAY", "wayland-0", 1);
    EXPECT_TRUE(Open(films));
    EXPECT_EQ(opener.TakeAsked(), "--new-window|" + films + '|');
    EXPECT_TRUE(Open("https://example.org/"));
    EXPECT_EQ(opener.TakeAsked(), "--new-window|https://example.org/|");
    folder.Write("xdg-mime", "#!/bin/sh\necho another.desktop\n");
    EXPECT_TRUE(Open(films));
    EXPECT_EQ(opener.TakeAsked(), films + '|');
    unsetenv("WAYLAND_DISPLAY");
    unsetenv("XDG_CURRENT_DESKTOP");
    setenv("PATH", path.c_str(), 1);
}

TEST_F(OpenDocument, FailsForWhatNobodyOpens) {
    EXPECT_FALSE(Open(folder.Path("missing.wav")));
    EXPECT_EQ(opener.Asked(), "");
    opener.AnswerWith(3);
    folder.Write("odd.xyz", "");
    EXPECT_TRUE(IsRefused([&] { return Open(folder.Path("odd.xyz")); }));
}

TEST_F(OpenDocument, SlowDesktopsAreHeardByWhoeverHasTheTime) {
    folder.Write("film.mpg", "");
    folder.Write("waits", "");
    opener.AnswerWith(3, "while [ -e '" + folder.Native("waits") + "' ]; do sleep 0.1; done; sleep 2");
    EXPECT_TRUE(Open(folder.Path("film.mpg"))) << "the window doesn't stand still for long";
    std::filesystem::remove(folder.Native("waits"));
    std::thread([&] { EXPECT_TRUE(IsRefused([&] { return Open(folder.Path("film.mpg")); })); }).join();
}

TEST_F(OpenDocument, MailsKeepWhatUsersWroteAsItIs) {
    folder.Write("a song.wav", "");
    EXPECT_TRUE(ComposeMail("--attach", "It's \"50 %\" & more?", folder.Path("a song.wav")));
    EXPECT_EQ(opener.TakeAsked(), "--attach|" + folder.Native("a song.wav") +
                                      "|mailto:--attach?subject=It%27s%20%2250%20%25%22%20%26%20more%3F|");
    EXPECT_FALSE(ComposeMail("", "x", folder.Path("missing.wav")));
    opener.AnswerWith(3);
    EXPECT_TRUE(IsRefused([] { return ComposeMail("a@example.org", "", ""); }));
}
