#pragma once

#include <functional>
#include <string>
#include <vector>

// Parts of tests that run in a process of their own, in the data folder of the test that starts them.

using ChildBody = int (*)(const std::vector<std::string>& arguments);

/// Makes a body known under a name: const ChildRole writer("writer", [](const auto& arguments) { ... return 0; });
struct ChildRole {
    ChildRole(const char* name, ChildBody body);
};

/// The command line that starts the role.
std::string ChildCommandLine(const std::string& role, const std::string& arguments = "");

/// Starts the role and kills it when `await` returns.
void RunAndKill(const std::string& role, const std::string& arguments, const std::function<void()>& await);

/// For main: whether this process plays a role, and then its exit code.
bool PlayChildRole(int argc, char** argv, int* exitCode);
