#include "platform/window/backend.h"

#include "platform/window/core.h"
#include "platform/window/input.h"
#include "platform/window/monitors.h"
#include "platform/window/queue.h"

namespace {

std::unique_ptr<DesktopBackend>& Chosen() {
    static std::unique_ptr<DesktopBackend> backend;
    return backend;
}

std::vector<std::string>& BoxLog() {
    static std::vector<std::string> log;
    return log;
}

/// What an earlier desktop has left: windows, messages, and who had the keyboard and the mouse.
void LeaveOldDesktop() {
    while (!Desktop().children.empty()) DestroyWindow(Desktop().children.front()->handle);
    DropInput();
    DropAllMessages();
    KillAllTimers();
    ForgetFocus();
    ForgetPointer();
    ForgetKeys();
    BoxLog().clear();
}

}  // namespace

void UseBackend(std::unique_ptr<DesktopBackend> backend) {
    BecomeWindowThread();
    const RecordsStay stay;
    if (Chosen()) LeaveOldDesktop();
    Chosen() = std::move(backend);
    RefreshMonitors();
}

DesktopBackend& Backend() {
    if (!Chosen()) {
        std::unique_ptr<DesktopBackend> desktop = CreateSdlBackend();
        UseBackend(desktop ? std::move(desktop) : CreateHeadlessBackend(false));
    }
    return *Chosen();
}

void LogBox(const std::string& text) { BoxLog().push_back(text); }

const std::vector<std::string>& LoggedBoxTexts() { return BoxLog(); }

BOOL HasDesktop() {
    return OnWindowThread([] { return static_cast<BOOL>(Backend().HasUser()); });
}
