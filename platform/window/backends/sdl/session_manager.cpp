#include "platform/window/backends/sdl/session_manager.h"

#include <X11/SM/SMlib.h>
#include <poll.h>
#include <unistd.h>

#include <chrono>
#include <csignal>
#include <cstdlib>
#include <future>
#include <string>
#include <utility>

#include "platform/base/sync.h"
#include "platform/base/thread.h"
#include "platform/window/end_of_session.h"

namespace {

/// Whoever takes longer to answer is asking the user.
constexpr std::chrono::milliseconds LongestSilentAnswer(200);
constexpr int MillisecondsBetweenLooks = 20;

/// From the desktop's question to our answer.
struct LogOut {
    std::shared_future<bool> answer;  ///< none while nobody logs out
    bool hasRequested = false;        ///< to ask the user
    bool isAllowed = false;
    bool isCancelled = false;  ///< by another program, perhaps while our question is to be seen
};

LogOut& Of(SmPointer data) { return *static_cast<LogOut*>(data); }

void OnSaveYourself(SmcConn manager, SmPointer data, int, Bool isLogOut, int interaction, Bool) {
    if (isLogOut && interaction == SmInteractStyleAny)
        Of(data) = {.answer = std::async(std::launch::async, WindowsAgreeToEnd)};
    else
        SmcSaveYourselfDone(manager, True);
}

void OnDie(SmcConn, SmPointer) { TellWindowsOfEnd(true); }

void OnSaved(SmcConn, SmPointer) {}

void OnCancelled(SmcConn, SmPointer data) { Of(data).isCancelled = true; }

void OnAllowed(SmcConn, SmPointer data) { Of(data).isAllowed = true; }

void GoOn(SmcConn manager, LogOut& logOut) {
    const bool isAnswered = logOut.answer.wait_for(LongestSilentAnswer) == std::future_status::ready;
    const bool agreed = isAnswered && logOut.answer.get();
    if (!agreed && !logOut.isCancelled && !std::exchange(logOut.hasRequested, true)) {
        SmcInteractRequest(manager, SmDialogNormal, OnAllowed, &logOut);
        RestoreMinimisedWindows();
    }
    const bool awaitsLeave = logOut.hasRequested && !logOut.isAllowed && !logOut.isCancelled;
    if (!isAnswered || awaitsLeave) return;
    if (logOut.isAllowed) SmcInteractDone(manager, !agreed && !logOut.isCancelled);
    SmcSaveYourselfDone(manager, True);
    logOut = {};
}

void SetProperty(SmcConn manager, const char* name, const char* type, std::string value) {
    SmPropValue text{static_cast<int>(value.size()), value.data()};
    SmProp property{const_cast<char*>(name), const_cast<char*>(type), 1, &text};
    SmProp* properties[] = {&property};
    SmcSetProperties(manager, 1, properties);
}

SmcConn Connect(LogOut& logOut) {
    // The library would end the program.
    std::signal(SIGPIPE, SIG_IGN);
    IceSetIOErrorHandler([](IceConn) {});
    IceSetErrorHandler([](IceConn, Bool, int, unsigned long, int, int, IcePointer) {});
    SmcSetErrorHandler([](SmcConn, Bool, int, unsigned long, int, int, SmPointer) {});

    SmcCallbacks calls{{OnSaveYourself, &logOut}, {OnDie, &logOut}, {OnSaved, &logOut}, {OnCancelled, &logOut}};
    constexpr unsigned long AllCalls =
        SmcSaveYourselfProcMask | SmcDieProcMask | SmcSaveCompleteProcMask | SmcShutdownCancelledProcMask;
    char* id = nullptr;
    char error[256];
    const SmcConn manager = SmcOpenConnection(nullptr, nullptr, SmProtoMajor, SmProtoMinor, AllCalls, &calls, nullptr,
                                              &id, sizeof error, error);
    std::free(id);
    if (!manager) return nullptr;
    SetProperty(manager, SmProgram, SmARRAY8, "tarvex");
    SetProperty(manager, SmUserID, SmARRAY8, std::to_string(getuid()));
    SetProperty(manager, SmRestartCommand, SmLISTofARRAY8, "tarvex");
    SetProperty(manager, SmCloneCommand, SmLISTofARRAY8, "tarvex");
    SetProperty(manager, SmRestartStyleHint, SmCARD8, {SmRestartNever});
    return manager;
}

DWORD Follow(void*) {
    LogOut logOut;
    const SmcConn manager = Connect(logOut);
    if (!manager) return 0;
    const IceConn connection = SmcGetIceConnection(manager);
    pollfd news{IceConnectionNumber(connection), POLLIN, 0};
    while (true) {
        if (poll(&news, 1, logOut.answer.valid() ? MillisecondsBetweenLooks : -1) > 0 &&
            IceProcessMessages(connection, nullptr, nullptr) != IceProcessMessagesSuccess)
            return 0;
        if (logOut.answer.valid()) GoOn(manager, logOut);
    }
}

}  // namespace

void FollowSessionManager() {
    if (std::getenv("SESSION_MANAGER")) CloseHandle(CreateThread(nullptr, 0, Follow, nullptr, 0, nullptr));
}
