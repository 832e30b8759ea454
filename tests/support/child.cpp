#include "tests/support/child.h"

#include <gtest/gtest.h>

#include <csignal>
#include <cstring>
#include <filesystem>
#include <map>

#include "platform/base/sync.h"
#include "platform/base/thread.h"

namespace {

constexpr char RoleSwitch[] = "--child-role";

std::map<std::string, ChildBody>& Roles() {
    static std::map<std::string, ChildBody> roles;
    return roles;
}

}  // namespace

ChildRole::ChildRole(const char* name, ChildBody body) { Roles()[name] = body; }

std::string ChildCommandLine(const std::string& role, const std::string& arguments) {
    return '"' + std::filesystem::read_symlink("/proc/self/exe").string() + "\" " + RoleSwitch + ' ' + role + ' ' +
           arguments;
}

void RunAndKill(const std::string& role, const std::string& arguments, const std::function<void()>& await) {
    std::string commandLine = ChildCommandLine(role, arguments);
    STARTUPINFO startup{sizeof startup};
    PROCESS_INFORMATION process{};
    ASSERT_TRUE(
        CreateProcess(nullptr, commandLine.data(), nullptr, nullptr, FALSE, 0, nullptr, nullptr, &startup, &process));
    await();
    EXPECT_EQ(WaitForSingleObject(process.hProcess, 0), WAIT_TIMEOUT) << "it ended by itself";
    kill(static_cast<pid_t>(process.dwProcessId), SIGKILL);
    WaitForSingleObject(process.hProcess, INFINITE);
    CloseHandle(process.hProcess);
    CloseHandle(process.hThread);
}

bool PlayChildRole(int argc, char** argv, int* exitCode) {
    if (argc < 3 || std::strcmp(argv[1], RoleSwitch) != 0) return false;
    *exitCode = Roles().at(argv[2])({argv + 3, argv + argc});
    return true;
}
