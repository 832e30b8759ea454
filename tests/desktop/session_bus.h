#pragma once

#include <gio/gio.h>

#include <cstdlib>
#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <thread>
#include <utility>

/// The bus of a desktop on which `answer` gives each call its results, or null: nobody does that here.
class SessionBus {
public:
    using Answer = std::function<GVariant*(GDBusConnection* asker, const std::string& call, GVariant* arguments)>;

    explicit SessionBus(Answer answer) {
        answers_->answer = std::move(answer);
        char* const id = g_dbus_generate_guid();
        server_ = g_dbus_server_new_sync("unix:tmpdir=/tmp", G_DBUS_SERVER_FLAGS_NONE, id, nullptr, nullptr, nullptr);
        g_free(id);
        g_signal_connect(server_, "new-connection", G_CALLBACK(Join), this);
        g_dbus_server_start(server_);
        setenv("DBUS_SESSION_BUS_ADDRESS", g_dbus_server_get_client_address(server_), 1);
    }
    ~SessionBus() {
        unsetenv("DBUS_SESSION_BUS_ADDRESS");
        {
            const std::lock_guard guard(answers_->lock);
            answers_->answer = nullptr;
        }
        g_main_loop_quit(loop_);
        thread_.join();
        g_main_loop_unref(loop_);
        g_dbus_server_stop(server_);
        g_object_unref(server_);
    }
    SessionBus(const SessionBus&) = delete;
    SessionBus& operator=(const SessionBus&) = delete;

private:
    /// Calls that were sent before may still come after the end of the bus, on a thread of GLib's.
    struct Answers {
        std::mutex lock;
        Answer answer;
    };
    using SharedAnswers = std::shared_ptr<Answers>;

    static gboolean Join(GDBusServer*, GDBusConnection* connection, gpointer bus) {
        g_dbus_connection_add_filter(connection, Take, new SharedAnswers(static_cast<SessionBus*>(bus)->answers_),
                                     [](gpointer answers) { delete static_cast<SharedAnswers*>(answers); });
        g_object_ref(connection);
        return TRUE;
    }
    static GDBusMessage* Take(GDBusConnection* connection, GDBusMessage* message, gboolean isIncoming, gpointer data) {
        if (!isIncoming || g_dbus_message_get_message_type(message) != G_DBUS_MESSAGE_TYPE_METHOD_CALL) return message;
        const std::string call = g_dbus_message_get_member(message);
        const SharedAnswers answers = *static_cast<SharedAnswers*>(data);
        const std::lock_guard guard(answers->lock);
        GVariant* results = nullptr;
        if (call == "Hello")
            results = g_variant_new("(s)", ":1.1");
        else if (answers->answer)
            results = answers->answer(connection, call, g_dbus_message_get_body(message));
        GDBusMessage* const answer =
            results ? g_dbus_message_new_method_reply(message)
                    : g_dbus_message_new_method_error_literal(message, "org.freedesktop.DBus.Error.Failed", "");
        if (results) g_dbus_message_set_body(answer, results);
        g_dbus_connection_send_message(connection, answer, G_DBUS_SEND_MESSAGE_FLAGS_NONE, nullptr, nullptr);
        g_object_unref(answer);
        g_object_unref(message);
        return nullptr;
    }

    const SharedAnswers answers_ = std::make_shared<Answers>();
    GDBusServer* server_ = nullptr;
    GMainLoop* const loop_ = g_main_loop_new(nullptr, false);
    std::thread thread_{g_main_loop_run, loop_};
};
