#pragma once

struct _GDBusConnection;

/// While it lives, the desktop doesn't suspend the computer because nobody touches it. The screen may go dark.
class StayAwake {
public:
    /// The texts are for the desktop's list of who keeps it from that.
    StayAwake(const char* program, const char* reason);
    ~StayAwake();
    StayAwake(const StayAwake&) = delete;
    StayAwake& operator=(const StayAwake&) = delete;

private:
    _GDBusConnection* connection_;  ///< the desktop forgets the request when it ends
};
