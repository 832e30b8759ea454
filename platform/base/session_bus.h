#pragma once

struct _GDBusConnection;

/// A connection of its own to the desktop's services, which forget what it asked for when it is closed. Null where
/// there are none.
_GDBusConnection* ConnectToSessionBus();
