#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <mutex>
#include <thread>

#include "platform/base/command_line.h"
#include "platform/base/file.h"
#include "platform/base/module_events.h"
#include "platform/base/native.h"
#include "platform/base/thread.h"
#include "platform/base/wait.h"

namespace {

class Process : public Ending {
public:
    explicit Process(pid_t id) : id_(id) {}

    /// Waits for the child and takes it off the system's list, whether or not anybody still has a handle.
    void Reap() {
        siginfo_t ignored;
        while (waitid(P_PID, static_cast<id_t>(id_), &ignored, WEXITED | WNOWAIT) != 0 && errno == EINTR) {
        }
        int status = 0;
        {
            std::lock_guard guard(dispatcher);  // from here on the id may be another process's
            waitpid(id_, &status, 0);
            isReaped_ = true;
        }
        constexpr int ShellSignalBase = 128;
        End(static_cast<DWORD>(WIFEXITED(status) ? WEXITSTATUS(status) : ShellSignalBase + WTERMSIG(status)));
    }

    bool Kill() {
        std::lock_guard guard(dispatcher);
        return !isReaped_ && kill(id_, SIGKILL) == 0;
    }

private:
    const pid_t id_;
    bool isReaped_ = false;
};

/// As posix_spawnp takes it: with a slash for a file, without one for a name on the search path.
std::string FindProgram(const std::string& name) {
    if (name.find_first_of("/\\") != std::string::npos) return ToNativePath(name);
    const std::string beside = PathBesideProgram(name);
    return access(beside.c_str(), X_OK) == 0 ? beside : name;
}

/// Programs of the system know native paths only, and ours take them too.
std::string NativeArgument(const std::string& argument) {
    const bool isPath = argument.size() > 2 && argument[1] == ':' && (argument[2] == '\\' || argument[2] == '/');
    if (!isPath) return argument;
    const std::string native = ToNativePath(argument);
    return !native.empty() && access(native.c_str(), F_OK) == 0 ? native : argument;
}

/// What the child gets: the signals as they were at our start, and none of our files.
class SpawnSettings {
public:
    SpawnSettings() {
        posix_spawn_file_actions_init(&actions);
        posix_spawn_file_actions_addclosefrom_np(&actions, STDERR_FILENO + 1);
        sigset_t blocked, ignored;
        sigemptyset(&blocked);
        sigemptyset(&ignored);
        for (const int signal : {SIGPIPE, SIGXFSZ}) sigaddset(&ignored, signal);  // by us, and shells couldn't undo it
        posix_spawnattr_init(&attributes);
        posix_spawnattr_setsigmask(&attributes, &blocked);
        posix_spawnattr_setsigdefault(&attributes, &ignored);
        posix_spawnattr_setflags(&attributes, POSIX_SPAWN_SETSIGMASK | POSIX_SPAWN_SETSIGDEF);
    }
    ~SpawnSettings() {
        posix_spawn_file_actions_destroy(&actions);
        posix_spawnattr_destroy(&attributes);
    }
    SpawnSettings(const SpawnSettings&) = delete;
    SpawnSettings& operator=(const SpawnSettings&) = delete;

    posix_spawn_file_actions_t actions;
    posix_spawnattr_t attributes;
};

}  // namespace

BOOL CreateProcess(LPCSTR application, LPSTR commandLine, SECURITY_ATTRIBUTES*, SECURITY_ATTRIBUTES*, BOOL, DWORD,
                   void* environment, LPCSTR directory, STARTUPINFO*, PROCESS_INFORMATION* information) {
    std::vector<std::string> arguments = SplitCommandLine(commandLine ? commandLine : "");
    if (arguments.empty() && application) arguments.emplace_back(application);
    if (arguments.empty() || environment) return Fail(ERROR_INVALID_PARAMETER);
    const std::string program = FindProgram(application ? application : arguments[0]);
    if (program.empty()) return Fail(ERROR_FILE_NOT_FOUND);

    std::vector<char*> argv;
    for (std::string& argument : arguments) {
        argument = NativeArgument(argument);
        argv.push_back(argument.data());
    }
    argv.push_back(nullptr);

    SpawnSettings settings;
    if (directory) {
        const std::string native = ToNativePath(directory);
        if (native.empty()) return Fail(ERROR_INVALID_NAME);
        posix_spawn_file_actions_addchdir_np(&settings.actions, native.c_str());
    }
    pid_t id = 0;
    const int error = posix_spawnp(&id, program.c_str(), &settings.actions, &settings.attributes, argv.data(), environ);
    if (error != 0) return FailFromErrno(error);

    const auto process = std::make_shared<Process>(id);
    std::thread([process] { process->Reap(); }).detach();
    *information = {NewHandle(process), NewHandle(process), static_cast<DWORD>(id), static_cast<DWORD>(id)};
    return TRUE;
}

BOOL GetExitCodeProcess(HANDLE handle, DWORD* code) {
    const auto process = ObjectFromHandle<Process>(handle);
    if (!process) return Fail(ERROR_INVALID_HANDLE);
    *code = process->ExitCode();
    return TRUE;
}

BOOL TerminateProcess(HANDLE handle, UINT) {
    const auto process = ObjectFromHandle<Process>(handle);
    return process && process->Kill() ? TRUE : Fail(ERROR_INVALID_HANDLE);
}

/// Other threads may still run, so nothing is freed under them: the handlers of exit() don't run.
void ExitProcess(UINT code) {
    NotifyProcessEnd();
    std::fflush(nullptr);
    _exit(static_cast<int>(code));
}
