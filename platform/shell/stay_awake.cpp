#include "platform/shell/stay_awake.h"

#include <gio/gio.h>

#include "platform/base/session_bus.h"

StayAwake::StayAwake(const char* program, const char* reason) : connection_(ConnectToSessionBus()) {
    if (!connection_) return;

    const auto ask = [&](const char* service, const char* object, const char* interface, GVariant* request) {
        g_dbus_connection_call(connection_, service, object, interface, "Inhibit", request, nullptr,
                               G_DBUS_CALL_FLAGS_NO_AUTO_START, -1, nullptr, nullptr, nullptr);
    };
    constexpr guint32 NoWindow = 0, Suspending = 4;
    ask("org.gnome.SessionManager", "/org/gnome/SessionManager", "org.gnome.SessionManager",
        g_variant_new("(susu)", program, NoWindow, reason, Suspending));
    ask("org.freedesktop.PowerManagement", "/org/freedesktop/PowerManagement/Inhibit",
        "org.freedesktop.PowerManagement.Inhibit", g_variant_new("(ss)", program, reason));
}

StayAwake::~StayAwake() {
    if (!connection_) return;
    g_dbus_connection_close_sync(connection_, nullptr, nullptr);
    g_object_unref(connection_);
}
