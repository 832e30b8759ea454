#include <gio/gio.h>
#include <gtest/gtest.h>

#include <mutex>

#include "tests/desktop/desktop.h"
#include "tests/desktop/session_bus.h"
#include "tests/support/clips.h"

namespace {

/// Only listens to who keeps the computer awake.
class Listener {
public:
    ~Listener() { g_clear_object(&asker_); }

    bool IsAsked() {
        std::lock_guard guard(lock_);
        return asker_ != nullptr;
    }
    /// Whoever leaves the bus takes the wish along.
    bool IsAskerGone() {
        std::lock_guard guard(lock_);
        return asker_ && g_dbus_connection_is_closed(asker_);
    }
    void Note(GDBusConnection* connection) {
        std::lock_guard guard(lock_);
        g_set_object(&asker_, connection);
    }

private:
    std::mutex lock_;
    GDBusConnection* asker_ = nullptr;
};

}  // namespace

TEST(Desktop, TheComputerStaysAwakeUntilAllFilmsAreConverted) {
    const Desktop desktop;
    const std::string film = std::string(getenv("TARVEX_HOME")) + "/a.mpg";
    MakeClip(film, "-f lavfi -i testsrc2=size=352x288:rate=25:duration=10 -c:v mpeg1video -f mpeg");
    Listener listener;
    const SessionBus bus([&](GDBusConnection* asker, const std::string& call, GVariant*) {
        if (call == "Inhibit") listener.Note(asker);
        return nullptr;
    });
    Running program("./tarvex '" + film + "'");
    ASSERT_TRUE(Desktop::AwaitFilms(1));
    EXPECT_FALSE(listener.IsAsked());
    Desktop::Keys("ctrl+space");
    EXPECT_TRUE(Await([&] { return listener.IsAsked(); }));
    EXPECT_TRUE(Desktop::AwaitRest());
    EXPECT_TRUE(Await([&] { return listener.IsAskerGone(); }));
    Desktop::Keys("alt+F4");
    EXPECT_TRUE(program.AwaitEnd());
    EXPECT_EQ(program.ExitCode(), 0);
}
