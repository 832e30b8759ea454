#include "tests/support/child.h"

#include <cstring>
#include <filesystem>
#include <map>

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

bool PlayChildRole(int argc, char** argv, int* exitCode) {
    if (argc < 3 || std::strcmp(argv[1], RoleSwitch) != 0) return false;
    *exitCode = Roles().at(argv[2])({argv + 3, argv + argc});
    return true;
}
