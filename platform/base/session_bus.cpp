#include "platform/base/session_bus.h"

#include <gio/gio.h>

#include <cstdlib>

GDBusConnection* ConnectToSessionBus() {
    const char* const address = std::getenv("DBUS_SESSION_BUS_ADDRESS");
    if (!address) return nullptr;  // GIO would start a bus that nobody listens to
    constexpr auto OfClient = static_cast<GDBusConnectionFlags>(G_DBUS_CONNECTION_FLAGS_AUTHENTICATION_CLIENT |
                                                                G_DBUS_CONNECTION_FLAGS_MESSAGE_BUS_CONNECTION);
    return g_dbus_connection_new_for_address_sync(address, OfClient, nullptr, nullptr, nullptr);
}
