#pragma once

#include <string>

#include "platform/base/wait.h"

// Internal to the layer.

class Event : public Waitable {
public:
    // Called with the dispatcher's lock held.
    virtual void Set() = 0;
    virtual void Reset() = 0;
    /// Releases those who wait, and leaves the event clear.
    virtual void Pulse() = 0;
};

enum class OpenMode { Existing, CreateOrOpen };
/// The event of that name, which all processes of one user and data folder share. NULL with the last error set;
/// ERROR_ALREADY_EXISTS when CreateOrOpen found one.
std::shared_ptr<Event> OpenSharedEvent(const std::string& name, OpenMode mode, bool manualReset, bool isSet);
