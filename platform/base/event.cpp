#include "platform/base/event.h"

#include <mutex>

#include "platform/base/native.h"

namespace {

class LocalEvent : public Event {
public:
    LocalEvent(bool manualReset, bool isSet) : manualReset_(manualReset), isSet_(isSet) {}

    DWORD Take(WaitEntry&) override {
        if (!isSet_) return WAIT_TIMEOUT;
        isSet_ = manualReset_;
        return WAIT_OBJECT_0;
    }
    bool IsReady() const override { return isSet_; }

    void Set() override {
        isSet_ = true;
        ServeWaiters();
    }
    void Reset() override {
        isSet_ = false;
        UpdateWatches();
    }
    void Pulse() override {
        Set();
        Reset();
    }

private:
    const bool manualReset_;
    bool isSet_;
};

BOOL Change(HANDLE handle, void (Event::*change)()) {
    const auto event = ObjectFromHandle<Event>(handle);
    if (!event) return Fail(ERROR_INVALID_HANDLE);
    std::lock_guard guard(dispatcher);
    (event.get()->*change)();
    return TRUE;
}

}  // namespace

HANDLE CreateEvent(SECURITY_ATTRIBUTES*, BOOL manualReset, BOOL initialState, LPCSTR name) {
    if (!name || !*name) return NewHandle(std::make_shared<LocalEvent>(manualReset, initialState));
    auto event = OpenSharedEvent(name, OpenMode::CreateOrOpen, manualReset, initialState);
    return event ? NewHandle(std::move(event)) : nullptr;
}

HANDLE OpenEvent(DWORD, BOOL, LPCSTR name) {
    auto event = OpenSharedEvent(name, OpenMode::Existing, false, false);
    return event ? NewHandle(std::move(event)) : nullptr;
}

BOOL SetEvent(HANDLE event) { return Change(event, &Event::Set); }
BOOL ResetEvent(HANDLE event) { return Change(event, &Event::Reset); }
BOOL PulseEvent(HANDLE event) { return Change(event, &Event::Pulse); }
