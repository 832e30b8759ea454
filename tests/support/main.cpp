#include <gtest/gtest.h>

#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <iostream>
#include <sstream>
#include <string>

#include "platform/base/fault.h"
#include "platform/base/module.h"
#include "tests/support/child.h"

// Given by the sanitizers' libraries.
extern "C" [[gnu::weak]] void __sanitizer_symbolize_pc(void* address, const char* format, char* out, std::size_t size);

namespace {

int argumentCount;
char** arguments;

void PrintLine(std::uint64_t address) {
    char line[1024] = "";
    if (__sanitizer_symbolize_pc)
        __sanitizer_symbolize_pc(reinterpret_cast<void*>(address), "%F %L", line, sizeof(line));
    std::fprintf(stderr, "    %s\n", line);
}

/// Names the lines that led to a fault, as far as the record's piece of the stack reaches.
FaultAnswer PrintCallers(const FaultRecord& record, void*) {
    std::fprintf(stderr, "A fault in the test itself, code 0x%X %s\n", record.code, record.text);
    if (record.code == EXCEPTION_CPP) return FaultAnswer::PassOn;
    PrintLine(reinterpret_cast<std::uint64_t>(record.address));
    std::uint64_t frame[2] = {reinterpret_cast<std::uint64_t>(record.frameAddress), 0};
    const auto bottom = reinterpret_cast<std::uint64_t>(record.stackAddress);
    while (frame[0] >= bottom && frame[0] + sizeof(frame) <= bottom + record.stackBytes) {
        std::memcpy(frame, record.stack + (frame[0] - bottom), sizeof(frame));
        PrintLine(frame[1] - 1);
    }
    return FaultAnswer::PassOn;
}

/// What went wrong stands once more at the end, where people look first: else it is somewhere among hundreds of lines.
class Reasons final : public testing::EmptyTestEventListener {
    void OnTestPartResult(const testing::TestPartResult& result) override {
        if (result.failed()) text_ << result;
    }
    void OnTestProgramEnd(const testing::UnitTest&) override { std::cout << text_.str() << std::flush; }

    std::ostringstream text_;
};

int RunTests(HINSTANCE, LPSTR) {
    testing::InitGoogleTest(&argumentCount, arguments);
    testing::UnitTest::GetInstance()->listeners().Append(new Reasons);
    return guarded(
        "Tests", [] { return RUN_ALL_TESTS(); }, 1, PrintCallers);
}

}  // namespace

// Every test program stores what it writes in a folder of its own, which is gone afterwards.
int main(int argc, char** argv) {
    int exitCode = 0;
    if (PlayChildRole(argc, argv, &exitCode)) return exitCode;
    std::string home = (std::filesystem::temp_directory_path() / "tarvex-test-XXXXXX").string();
    if (!mkdtemp(home.data())) return 1;
    setenv("TARVEX_HOME", home.c_str(), 1);
    setenv("XDG_DATA_HOME", (home + "/share").c_str(), 1);  // the trash lies there
    // Tests press "Yes" by its letter, and read numbers and dates, also where people speak another language.
    for (const char* formats : {"LC_TIME", "LC_NUMERIC", "LC_MONETARY"}) unsetenv(formats);
    setenv("LC_ALL", "C.UTF-8", 1);
    // Message boxes would wait for whoever runs the tests at a desktop.
    for (const char* display : {"DISPLAY", "WAYLAND_DISPLAY"}) unsetenv(display);
    argumentCount = argc;
    arguments = argv;
    const int result = RunProgram(argc, argv, RunTests);
    std::error_code ignored;
    std::filesystem::remove_all(home, ignored);
    return result;
}
