#include <gio/gio.h>
#include <gtest/gtest.h>

#include <mutex>
#include <thread>

#include "tests/desktop/desktop.h"
#include "tests/support/clips.h"

namespace {

/// The bus of a desktop that only listens to who keeps the computer awake.
class SessionBus {
public:
    SessionBus() {
        char* const id = g_dbus_generate_guid();
        server_ = g_dbus_server_new_sync("unix:tmpdir=/tmp", G_DBUS_SERVER_FLAGS_NONE, id, nullptr, nullptr, nullptr);
        g_free(id);
        g_signal_connect(server_, "new-connection", G_CALLBACK(Join), this);
        g_dbus_server_start(server_);
        setenv("DBUS_SESSION_BUS_ADDRESS", g_dbus_server_get_client_address(server_), 1);
    }
    ~SessionBus() {
        unsetenv("DBUS_SESSION_BUS_ADDRESS");
        g_main_loop_quit(loop_);
        thread_.join();
        g_main_loop_unref(loop_);
        g_dbus_server_stop(server_);
        g_object_unref(server_);
        g_clear_object(&asker_);
    }
    SessionBus(const SessionBus&) = delete;
    SessionBus& operator=(const SessionBus&) = delete;

    bool IsAsked() {
        std::lock_guard guard(lock_);
        return asker_ != nullptr;
    }
    /// Whoever leaves the bus takes the wish along.
    bool IsAskerGone() {
        std::lock_guard guard(lock_);
        return asker_ && g_dbus_connection_is_closed(asker_);
    }

private:
    static gboolean Join(GDBusServer*, GDBusConnection* connection, gpointer bus) {
        g_dbus_connection_add_filter(connection, Answer, bus, nullptr);
        g_object_ref(connection);
        return TRUE;
    }
    static GDBusMessage* Answer(GDBusConnection* connection, GDBusMessage* message, gboolean isIncoming, gpointer bus) {
        if (!isIncoming || g_dbus_message_get_message_type(message) != G_DBUS_MESSAGE_TYPE_METHOD_CALL) return message;
        const std::string call = g_dbus_message_get_member(message);
        if (call == "Inhibit") static_cast<SessionBus*>(bus)->Note(connection);
        GDBusMessage* const answer =
            call == "Hello" ? g_dbus_message_new_method_reply(message)
                            : g_dbus_message_new_method_error_literal(message, "org.freedesktop.DBus.Error.Failed", "");
        if (call == "Hello") g_dbus_message_set_body(answer, g_variant_new("(s)", ":1.1"));
        g_dbus_connection_send_message(connection, answer, G_DBUS_SEND_MESSAGE_FLAGS_NONE, nullptr, nullptr);
        g_object_unref(answer);
        g_object_unref(message);
        return nullptr;
    }
    void Note(GDBusConnection* connection) {
        std::lock_guard guard(lock_);
        g_set_object(&asker_, connection);
    }

    GDBusServer* server_ = nullptr;
    std::mutex lock_;
    GDBusConnection* asker_ = nullptr;
    GMainLoop* const loop_ = g_main_loop_new(nullptr, false);
    std::thread thread_{g_main_loop_run, loop_};
};

}  // namespace

TEST(Desktop, TheComputerStaysAwakeUntilAllFilmsAreConverted) {
    const Desktop desktop;
    const std::string film = std::string(getenv("TARVEX_HOME")) + "/a.mpg";
    MakeClip(film, "-f lavfi -i testsrc2=size=352x288:rate=25:duration=10 -c:v mpeg1video -f mpeg");
    SessionBus bus;
    Running program("./tarvex '" + film + "'");
    ASSERT_TRUE(Desktop::AwaitFilms(1));
    EXPECT_FALSE(bus.IsAsked());
    Desktop::Keys("ctrl+space");
    EXPECT_TRUE(Await([&] { return bus.IsAsked(); }));
    EXPECT_TRUE(Desktop::AwaitRest());
    EXPECT_TRUE(Await([&] { return bus.IsAskerGone(); }));
    Desktop::Keys("alt+F4");
    EXPECT_TRUE(program.AwaitEnd());
    EXPECT_EQ(program.ExitCode(), 0);
}
