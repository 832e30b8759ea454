#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>
#include <string>

#include "tests/support/child.h"

// Every test program stores what it writes in a folder of its own, which is gone afterwards.
int main(int argc, char** argv) {
    int exitCode = 0;
    if (PlayChildRole(argc, argv, &exitCode)) return exitCode;
    std::string home = (std::filesystem::temp_directory_path() / "tarvex-test-XXXXXX").string();
    if (!mkdtemp(home.data())) return 1;
    setenv("TARVEX_HOME", home.c_str(), 1);
    testing::InitGoogleTest(&argc, argv);
    const int result = RUN_ALL_TESTS();
    std::error_code ignored;
    std::filesystem::remove_all(home, ignored);
    return result;
}
