#include "platform/shell/notification.h"

#include <gio/gio.h>

#include "platform/base/session_bus.h"

void ShowNotification(const char* program, const char* text) {
    GDBusConnection* const connection = ConnectToSessionBus();
    if (!connection) return;
    constexpr int LongestAnswer = 2000;  // the program may end right after this
    GVariant* const notification =
        g_variant_new("(susssasa{sv}i)", program, 0u, "tarvex", program, text, nullptr, nullptr, -1);
    GVariant* const answer = g_dbus_connection_call_sync(
        connection, "org.freedesktop.Notifications", "/org/freedesktop/Notifications", "org.freedesktop.Notifications",
        "Notify", notification, nullptr, G_DBUS_CALL_FLAGS_NONE, LongestAnswer, nullptr, nullptr);
    if (answer) g_variant_unref(answer);
    g_dbus_connection_close_sync(connection, nullptr, nullptr);
    g_object_unref(connection);
}
