#include <fcntl.h>
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>

#include "platform/base/clock.h"
#include "platform/base/command_line.h"
#include "platform/base/file.h"
#include "platform/base/native.h"
#include "platform/base/sync.h"
#include "platform/base/thread.h"
#include "tests/support/await.h"
#include "tests/support/child.h"
#include "tests/support/small_disk.h"
#include "tests/support/threads.h"

namespace {

struct Child {
    explicit Child(std::string commandLine, LPCSTR program = nullptr) {
        PROCESS_INFORMATION information{};
        EXPECT_TRUE(CreateProcess(program, commandLine.data(), nullptr, nullptr, FALSE, 0, nullptr, nullptr, nullptr,
                                  &information));
        process.reset(information.hProcess);
        mainThread.reset(information.hThread);
        id = static_cast<pid_t>(information.dwProcessId);
    }
    DWORD ExitCode() const {
        EXPECT_EQ(WaitForSingleObject(process.get(), LongTime), WAIT_OBJECT_0);
        DWORD code = 0;
        EXPECT_TRUE(GetExitCodeProcess(process.get(), &code));
        return code;
    }
    UniqueHandle process, mainThread;
    pid_t id = 0;
};

UniqueHandle NamedEvent(LPCSTR name, BOOL manualReset = TRUE, BOOL isSet = FALSE) {
    return UniqueHandle(CreateEvent(nullptr, manualReset, isSet, name));
}

const ChildRole argumentsRole("arguments", [](const auto& arguments) {
    const std::vector<std::string> expected = {"two words", "a\"b", "", "/usr/bin", "C:\\no such\\file", "$HOME;x"};
    return arguments == expected ? 7 : 1;
});

const ChildRole setEventRole("set-event", [](const auto& arguments) {
    const UniqueHandle event = NamedEvent(arguments[0].c_str());
    if (!event || GetLastError() != ERROR_ALREADY_EXISTS) return 1;
    SetEvent(event.get());
    ResetEvent(event.get());
    return WaitForSingleObject(event.get(), 0) == WAIT_TIMEOUT ? 0 : 2;
});

const ChildRole holdEventRole("hold-event", [](const auto& arguments) {
    const UniqueHandle event = NamedEvent(arguments[0].c_str(), TRUE, TRUE);
    SetEvent(UniqueHandle(OpenEvent(0, FALSE, "holds")).get());
    Sleep(INFINITE);
    return 0;
});

TEST(CreateProcess, SplitsArgumentsByQuotesAlone) {
    const Child child(ChildCommandLine("arguments", R"("two words" "a""b" "" C:\usr\bin "C:\no such\file" $HOME;x)"));
    EXPECT_EQ(child.ExitCode(), 7u);
    EXPECT_EQ(WaitForSingleObject(child.mainThread.get(), 0), WAIT_OBJECT_0);
}

TEST(CreateProcess, MissingProgramFailsAtOnce) {
    for (std::string commandLine : {"no-such-program-anywhere /x", "\"C:\\no such\\program\" x"}) {
        PROCESS_INFORMATION information{};
        EXPECT_FALSE(CreateProcess(nullptr, commandLine.data(), nullptr, nullptr, FALSE, 0, nullptr, nullptr, nullptr,
                                   &information));
        EXPECT_EQ(GetLastError(), ERROR_FILE_NOT_FOUND);
    }
}

TEST(CreateProcess, ChildGetsNoneOfOurFiles) {
    const int file = dup(STDERR_FILENO);
    EXPECT_EQ(Child("sh -c \"test ! -e /proc/self/fd/" + std::to_string(file) + "\"").ExitCode(), 0u);
    close(file);
}

TEST(CreateProcess, ChildEndsWithItsPipeThoughWeDoNot) {
    const auto before = signal(SIGPIPE, SIG_IGN);
    EXPECT_EQ(Child("sh -c \"kill -PIPE $$\"").ExitCode(), 128u + SIGPIPE);
    signal(SIGPIPE, before);
}

TEST(CreateProcess, ChildWithoutHandlesIsStillReaped) {
    pid_t id;
    { id = Child("sleep 0.1").id; }
    EXPECT_TRUE(Await([&] { return kill(id, 0) != 0; }));
}

TEST(Process, IsActiveUntilItEnds) {
    const Child child("sleep 60");
    DWORD code = 0;
    EXPECT_TRUE(GetExitCodeProcess(child.process.get(), &code));
    EXPECT_EQ(code, STILL_ACTIVE);
    EXPECT_EQ(WaitForSingleObject(child.process.get(), 0), WAIT_TIMEOUT);
    EXPECT_TRUE(TerminateProcess(child.process.get(), 0));
    EXPECT_EQ(child.ExitCode(), 128u + SIGKILL);
    EXPECT_FALSE(TerminateProcess(child.process.get(), 0)) << "its id may be another process's";
}

TEST(SharedEvent, SignalOfAnotherProcessReachesWhoWaits) {
    const UniqueHandle event = NamedEvent("Scan \\ 1");
    EXPECT_EQ(GetLastError(), ERROR_SUCCESS);
    const TestThread waiter([&] { EXPECT_EQ(WaitForSingleObject(event.get(), LongTime), WAIT_OBJECT_0); });
    waiter.AwaitSleep();  // the other process clears it again at once
    EXPECT_EQ(Child(ChildCommandLine("set-event", "\"Scan \\ 1\"")).ExitCode(), 0u);
}

TEST(SharedEvent, OpensAsItStandsAndDiesWithItsLastHandle) {
    UniqueHandle first = NamedEvent("again", TRUE, TRUE);
    UniqueHandle second = NamedEvent("again", FALSE, FALSE);
    EXPECT_EQ(GetLastError(), ERROR_ALREADY_EXISTS);
    first.reset();
    EXPECT_EQ(WaitForSingleObject(second.get(), 0), WAIT_OBJECT_0);
    EXPECT_EQ(WaitForSingleObject(second.get(), 0), WAIT_OBJECT_0) << "manual, as it was made";
    second.reset();
    EXPECT_EQ(OpenEvent(0, FALSE, "again"), nullptr);
    EXPECT_EQ(GetLastError(), ERROR_FILE_NOT_FOUND);
    EXPECT_EQ(WaitForSingleObject(NamedEvent("again").get(), 0), WAIT_TIMEOUT);
}

TEST(SharedEvent, DiesWithAKilledProcess) {
    const UniqueHandle holds = NamedEvent("holds");
    const Child child(ChildCommandLine("hold-event", "killed"));
    ASSERT_EQ(WaitForSingleObject(holds.get(), LongTime), WAIT_OBJECT_0);
    EXPECT_EQ(WaitForSingleObject(UniqueHandle(OpenEvent(0, FALSE, "killed")).get(), 0), WAIT_OBJECT_0);
    kill(child.id, SIGKILL);
    child.ExitCode();
    EXPECT_EQ(WaitForSingleObject(NamedEvent("killed").get(), 0), WAIT_TIMEOUT) << "a new one, which nobody has set";
}

TEST(SharedEvent, ThatHasNoRoomOnTheDiskFailsWithoutAFault) {
    NamedEvent("first");  // makes the folder
    enum { Right, Wrong, MayNotMount };
    const pid_t child = fork();
    if (child == 0) {
        const std::string place = ConfigFolder() + "/events";
        if (!MountSmallDisk(place, "4k")) _exit(MayNotMount);
        const Descriptor other(open((place + "/.other").c_str(), O_WRONLY | O_CREAT, 0600));
        WriteWhole(other.Get(), "x", 1);
        _exit(!NamedEvent("late") && GetLastError() == ERROR_DISK_FULL ? Right : Wrong);
    }
    int status = 0;
    waitpid(child, &status, 0);
    if (WEXITSTATUS(status) == MayNotMount) GTEST_SKIP() << "no disks of their own for programs here";
    EXPECT_EQ(status, Right);
}

TEST(SharedEvent, AutoResetReleasesOneWaiterOfAllHandles) {
    const UniqueHandle first = NamedEvent("one", FALSE), second = NamedEvent("one", FALSE);
    for (const auto signal : {SetEvent, PulseEvent}) {
        std::atomic<int> served = 0;
        const auto wait = [&](HANDLE handle) { served += WaitForSingleObject(handle, LongTime) == WAIT_OBJECT_0; };
        TestThread a([&] { wait(first.get()); }), b([&] { wait(second.get()); });
        a.AwaitSleep();
        b.AwaitSleep();
        signal(first.get());
        Await([&] { return served > 0; });
        Sleep(20);
        EXPECT_EQ(served, 1);
        EXPECT_EQ(WaitForSingleObject(second.get(), 0), WAIT_TIMEOUT);
        SetEvent(second.get());
    }
}

TEST(Runner, CallsTheEntryInAProcessOfItsOwn) {
    char plugin[MAX_PATH];
    GetFullPathName("test_plugin.so", sizeof plugin, plugin, nullptr);
    const std::string entry = '"' + std::string(plugin) + "\",_PluginRun@16 ", command = "RunDLL32.exe " + entry;
    const UniqueHandle event = NamedEvent("-1 Scan");
    EXPECT_EQ(Child(command + "-1 Scan").ExitCode(), 0u);
    EXPECT_EQ(WaitForSingleObject(event.get(), 0), WAIT_OBJECT_0);
    EXPECT_EQ(Child(command + "crash").ExitCode(), 99u);
    EXPECT_EQ(Child("RunDLL32.exe \"C:\\no module\",_PluginRun@16").ExitCode(), 1u);
    EXPECT_EQ(Child(R"("the ""best"" runner" )" + entry + "crash", "RunDLL32.exe").ExitCode(), 99u);
}

TEST(CommandLine, ShowsPathsAsTheProgramKnowsThem) {
    const std::pair<const char*, const char*> cases[] = {
        {"/usr/bin", "C:\\usr\\bin"},
        {"@/usr/bin", "@C:\\usr\\bin"},
        {"/OPEN:/usr/bin", "/OPEN:C:\\usr\\bin"},
        {"-open:/usr/bin", "-open:C:\\usr\\bin"},
        {"/NOWINDOW", "/NOWINDOW"},
        {"/no/such/file", "/no/such/file"},
        {"clip.wav", "clip.wav"},
        {"Gr\xFC\xDF"
         "e.wav",
         "Grüße.wav"},
        {"C:\\usr", "C:\\usr"},
    };
    for (const auto& [argument, shown] : cases) EXPECT_EQ(TranslateArgument(argument), shown);
}

TEST(CommandLine, SplitsIntoWhatItWasMadeFrom) {
    std::vector<std::string> arguments = {"tarvex", "two words", "say \"hi\"", "", "tab\there", "C:\\a\\"};
    std::vector<char*> argv;
    for (std::string& argument : arguments) argv.push_back(argument.data());
    SetCommandLineArguments(static_cast<int>(argv.size()), argv.data());
    EXPECT_STREQ(GetCommandLine(), "tarvex \"two words\" \"say \"\"hi\"\"\" \"\" \"tab\there\" C:\\a\\");
    EXPECT_EQ(SplitCommandLine(GetCommandLine()), arguments);
}

}  // namespace
