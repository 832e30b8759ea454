#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>
#include <string>

#include "platform/base/module.h"
#include "tests/support/child.h"

namespace {

int argumentCount;
char** arguments;

int RunTests(HINSTANCE, LPSTR) {
    testing::InitGoogleTest(&argumentCount, arguments);
    return RUN_ALL_TESTS();
}

}  // namespace

// Every test program stores what it writes in a folder of its own, which is gone afterwards.
int main(int argc, char** argv) {
    int exitCode = 0;
    if (PlayChildRole(argc, argv, &exitCode)) return exitCode;
    std::string home = (std::filesystem::temp_directory_path() / "tarvex-test-XXXXXX").string();
    if (!mkdtemp(home.data())) return 1;
    setenv("TARVEX_HOME", home.c_str(), 1);
    argumentCount = argc;
    arguments = argv;
    const int result = RunProgram(argc, argv, RunTests);
    std::error_code ignored;
    std::filesystem::remove_all(home, ignored);
    return result;
}
