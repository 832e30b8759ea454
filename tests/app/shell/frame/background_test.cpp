#include "app/shell/frame/background_view.h"

#include <gmock/gmock.h>

#include "app/conversion/list/add_files.h"
#include "app/shell/command_line.h"
#include "kernel/runtime/results.h"
#include "kernel/ui/msgbox.h"
#include "platform/base/clock.h"
#include "platform/base/file.h"
#include "platform/window/dialog.h"
#include "tests/app/shell/language.h"
#include "tests/platform/window/window_test.h"
#include "tests/support/await.h"

namespace {

/// A window that hands the worker's messages on, as the frame does.
struct Background : WindowTest {
    void SetUp() override {
        WindowTest::SetUp();
        answer = [](HWND, UINT message, WPARAM, LPARAM lParam) -> std::optional<LRESULT> {
            auto* const operation = reinterpret_cast<BgOp*>(lParam);
            if (message == FRM_BGOPDONE) BgOp_OnDone(operation);
            if (message == FRM_BGOPSTEP) BgOp_OnStep(operation);
            if (message == FRM_BGOPCOUNTED) BgOp_OnCounted(operation);
            if (message == FRM_BGOPWARNING || message == WM_TIMER) BgOp_TellWarnings();
            return std::nullopt;
        };
        program = {};
        OpenLanguage();
        program.frame = CreateTop(100, 100);
        ASSERT_TRUE(BgOp_Init());
    }
    void TearDown() override {
        EXPECT_TRUE(BgOp_Shutdown());
        CloseLanguage();
        program = {};
        WindowTest::TearDown();
    }
};

struct Operation final : BgOp {
    explicit Operation(std::function<void(int phase)> work) : work(std::move(work)) { flags = BGOP_COUNTED; }
    HRESULT Run(int phase) override {
        work(phase);
        return result;
    }
    std::function<void(int phase)> work;
};

}  // namespace

TEST_F(Background, ProgressIsReadWhileOperationsEnd) {
    // The worker still waits for the answer when the main thread has freed its operation: whoever looks then must not
    // find it.
    int seen = 0;
    answer = [&](HWND, UINT message, WPARAM, LPARAM lParam) -> std::optional<LRESULT> {
        if (message != FRM_BGOPCOUNTED && message != FRM_BGOPSTEP) return std::nullopt;
        auto* const operation = reinterpret_cast<BgOp*>(lParam);
        message == FRM_BGOPSTEP ? BgOp_OnStep(operation) : BgOp_OnCounted(operation);
        BgOp_RefreshProgress();
        BgOp_CancelAll();
        ++seen;
        return std::nullopt;
    };
    BgOp_Enqueue(new Operation([](int) {}));
    BgOp_WaitAll();
    auto* const failing = new Operation([](int) {});
    failing->work = [failing](int phase) { failing->result = phase == 0 ? BGOP_AGAIN : QV_E_CANCELLED; };
    BgOp_Enqueue(failing);
    BgOp_WaitAll();
    EXPECT_EQ(seen, 2);
}

TEST_F(Background, AFailureThatIsDealtWithLeavesNothingToWaitFor) {
    auto* const failing = new Operation(nullptr);
    failing->flags = 0;
    failing->work = [failing](int phase) { failing->result = phase == 0 ? QV_E_OPEN : S_OK; };
    BgOp_Enqueue(failing);
    Sleep(50);  // the worker is idle before we hear of it
    EXPECT_TRUE(Await([] {
        MSG message;
        while (PeekMessage(&message, nullptr, 0, 0, PM_REMOVE)) DispatchMessage(&message);
        return !BgOp_IsBusy();
    }));
}

TEST_F(Background, MistypedPathsAreReportedByNameOrNumber) {
    std::string said;
    QvMsgBoxSetAppData(nullptr, program.frame, "");
    QvMsgBoxSetHook(
        [](void* data, HWND, LPCSTR text, LPCSTR, UINT) -> LONG {
            *static_cast<std::string*>(data) += text;
            return IDOK;
        },
        &said);
    const struct {
        const char* line;
        std::string path;
    } cases[] = {
        {"/nologo /videos/typo.mpg", "/videos/typo.mpg"},
        {"-open \"/videos/a:b \"\"c\"\"\\d*.mpg\"", "/videos/a:b \"c\"\\d*.mpg"},
        {"/open:/videos/100%.mpg", "/videos/100%.mpg"},
        {"~/typo.mpg", ReadablePath(HomeFolder()) + "/typo.mpg"},
        {"C:\\videos\\typo.mpg", "/videos/typo.mpg"},
    };
    for (const auto& [line, path] : cases) {
        said.clear();
        EXPECT_EQ(App_RunCommandString(line, false), S_OK) << line;
        Await([&] { return user::ServeMessages(), !said.empty(); });
        EXPECT_THAT(said, testing::HasSubstr("File " + path + " could not be opened")) << line;
    }
    said.clear();
    App_RunCommandString("/videos/typo.mpg /videos/typo.mov /videos/typo.wma", false);
    Await([&] { return user::ServeMessages(), !said.empty(); });
    EXPECT_THAT(said, testing::HasSubstr("Warning: 3 files could not be opened."));
    QvMsgBoxSetHook(nullptr, nullptr);
}

TEST_F(Background, WorkGoesOnBehindTheBoxAboutAMissingFile) {
    static std::atomic<bool> goesOn;
    bool wasSeen = false;
    QvMsgBoxSetAppData(nullptr, program.frame, "");
    QvMsgBoxSetHook(
        [](void* seen, HWND, LPCSTR, LPCSTR, UINT) -> LONG {
            *static_cast<bool*>(seen) = Await([] { return user::ServeMessages(), goesOn.load(); });
            return IDOK;
        },
        &wasSeen);
    AddFilesInBackground({"C:\\none.mpg"});
    BgOp_Enqueue(new Operation([](int) { goesOn = true; }));
    EXPECT_TRUE(Await([&] { return user::ServeMessages(), wasSeen; }));
    QvMsgBoxSetHook(nullptr, nullptr);
}

TEST_F(Background, ABoxAboutFilesWaitsUntilNobodyTypes) {
    bool isSaid = false;
    QvMsgBoxSetAppData(nullptr, program.frame, "");
    QvMsgBoxSetHook(
        [](void* said, HWND, LPCSTR, LPCSTR, UINT) -> LONG { return *static_cast<bool*>(said) = true, IDOK; }, &isSaid);
    user::Type("a title");
    user::ServeMessages();
    AddFilesInBackground({"C:\\none.mpg"});
    BgOp_WaitAll();
    user::PassTime(1000);
    EXPECT_FALSE(isSaid);
    user::PassTime(3000);
    EXPECT_TRUE(isSaid);
    QvMsgBoxSetHook(nullptr, nullptr);
}

TEST_F(Background, CancellingEndsWhatWaitsAndNothingThatComesLater) {
    bool hasRun = false;
    const auto note = [&](int phase) { hasRun |= phase == 0; };
    BgOp_Enqueue(new Operation([](int phase) {
        if (phase == 1) BgOp_CancelAll();
    }));
    AddFilesInBackground({"C:\\none.mpg"});
    BgOp_Enqueue(new Operation(note));
    BgOp_WaitAll();
    EXPECT_FALSE(hasRun);
    EXPECT_EQ(BgOp_ExitCode(), 1);

    BgOp_CancelAll();
    BgOp_Enqueue(new Operation(note));
    BgOp_WaitAll();
    EXPECT_TRUE(hasRun);
    EXPECT_EQ(BgOp_ExitCode(), 0);
}

TEST_F(Background, ALogOutDuringABoxEndsTheWorkWithoutWaitingForIt) {
    bool goesOn = false;
    BgOp_Enqueue(new Operation([](int phase) {
        if (phase == 0) return;
        EnableWindow(program.frame, FALSE);  // as boxes do
        BgOp_FinishForLogOut();
        EnableWindow(program.frame, TRUE);
    }));
    BgOp_Enqueue(new Operation([&](int phase) { goesOn |= phase == 0; }));
    BgOp_WaitAll();
    EXPECT_FALSE(goesOn);
}

TEST_F(Background, TheQuestionGoesWithTheWorkThatItIsAbout) {
    for (const auto end : {BgOp_ConfirmQuit, BgOp_FinishForLogOut}) {
        std::atomic<bool> isRunning = false, mayEnd = false;
        if (end == BgOp_FinishForLogOut) {  // who has left can't read of a missing file
            user::Type("a title");
            user::ServeMessages();
            AddFilesInBackground({"C:\\none.mpg"});
        }
        auto* const work = new Operation([&](int phase) {
            if (phase == 1) return;
            for (isRunning = true; !mayEnd;) Sleep(1);
        });
        work->flags = 0;
        BgOp_Enqueue(work);
        ASSERT_TRUE(Await([&] { return user::ServeMessages(), isRunning.load(); }));
        user::Wait(5000);
        user::Then([&] {
            EXPECT_FALSE(IsWindowEnabled(program.frame)) << "while it is asked";
            mayEnd = true;
            EXPECT_TRUE(Await([] { return !BgOp_IsBusy(); }));
        });
        user::Wait(1000);
        EXPECT_EQ(end(), end == BgOp_FinishForLogOut) << "a window that tells what has failed stays";
        EXPECT_TRUE(IsWindowEnabled(program.frame));
    }
    user::Then([] { EXPECT_NE(FindWindow("#32770", nullptr), nullptr) << "the session may go on: now it is told"; });
    user::Key(VK_RETURN);
    user::ServeMessages();
}

TEST_F(Background, TheProgramCanBeClosedWhileAFileHangs) {
    std::atomic<bool> isRunning = false, hangs = true;
    BgOp_Enqueue(new Operation([&](int phase) {
        for (isRunning = true; phase == 0 && hangs; Sleep(1)) {
            AdvanceClock(100);
            PostMessage(program.frame, WM_NULL, 0, 0);
        }
    }));
    while (!isRunning) Sleep(1);
    QvMsgBoxSetAppData(nullptr, program.frame, "");
    QvMsgBoxSetHook([](void*, HWND, LPCSTR, LPCSTR, UINT) -> LONG { return IDYES; }, nullptr);
    EXPECT_TRUE(BgOp_ConfirmQuit());
    EXPECT_TRUE(BgOp_IsBusy());
    QvMsgBoxSetHook(nullptr, nullptr);
    hangs = false;
}

TEST_F(Background, TheEndDoesNotWaitForWhatIsCancelled) {
    std::atomic<bool> isRunning = false;
    auto* const failing = new Operation(nullptr);
    failing->work = [&, failing](int phase) {
        if (phase == 1) return;
        isRunning = true;
        while (!failing->IsCancelled()) Sleep(1);
        Sleep(50);  // by now the end is queued
        failing->result = QV_E_CANCELLED;
    };
    BgOp_Enqueue(failing);
    while (!isRunning) Sleep(1);
    EXPECT_TRUE(BgOp_Shutdown());
    EXPECT_FALSE(BgOp_IsBusy());
}
