/*
 * Checks the order in which a message loop hands out work, how timers run, and how other threads
 * reach windows that belong to the test's thread. `Loop` takes messages by hand to compare their
 * order. `OtherThreads` starts workers whose sent messages need the window's thread to answer, so
 * each test must serve, destroy or fail in a way that lets the sender go before it joins. Several
 * tests therefore prove their point by ending at all; a broken wait shows as a hang.
 */
#include <sys/resource.h>

#include <atomic>
#include <chrono>
#include <thread>

#include "platform/base/fault.h"
#include "platform/base/sync.h"
#include "platform/base/thread.h"
#include "tests/platform/window/window_test.h"
#include "tests/support/await.h"

// The order of messages, loops, timers, and calls from other threads.

using testing::ElementsAre;

namespace {

struct Loop : WindowTest {
    void SetUp() override {
        WindowTest::SetUp();
        top = CreateTop();
        user::ServeMessages();
        Forget();
    }
    // Removes messages without dispatching them and lists their numbers. A paint stays due until
    // its area is validated, so without that step the loop would not end. It stops after WM_QUIT,
    // and a second call shows what was still waiting behind it.
    static std::vector<UINT> TakeAll() {
        std::vector<UINT> messages;
        MSG message;
        while (PeekMessage(&message, nullptr, 0, 0, PM_REMOVE)) {
            messages.push_back(message.message);
            if (message.message == WM_PAINT) ValidateRect(message.hwnd, nullptr);
            if (message.message == WM_QUIT) break;
        }
        return messages;
    }
    HWND top = nullptr;
};

TEST_F(Loop, PostedThenInputThenPaintThenTimers) {
    SetTimer(top, 1, 50, nullptr);
    user::PassTime(0);
    InvalidateRect(top, nullptr, FALSE);
    user::KeyDown('A');
    PostMessage(top, WM_USER, 0, 0);
    PostQuitMessage(7);
    PostMessage(top, WM_USER + 1, 0, 0);
    // WM_QUIT was asked for before the second post but still comes after it, and ahead of input
    // and paint. The timer is in neither list, since no part of its 50 ms was let pass.
    EXPECT_THAT(TakeAll(), ElementsAre(WM_USER, WM_USER + 1, WM_QUIT));
    EXPECT_THAT(TakeAll(), ElementsAre(WM_KEYDOWN, WM_PAINT));
}

TEST_F(Loop, AnInnerLoopLeavesWhatItOnlyLooksAt) {
    MSG message;
    PostQuitMessage(3);
    EXPECT_TRUE(PeekMessage(&message, nullptr, 0, 0, PM_NOREMOVE));
    EXPECT_FALSE(GetMessage(&message, nullptr, 0, 0));
    EXPECT_EQ(message.wParam, 3u);

    user::MoveTo(top, 5, 5);
    user::ServeMessages();
    user::Press();
    // Looking leaves the press in place and must not yet ask the window about activation, as the
    // zero count below shows.
    EXPECT_TRUE(PeekMessage(&message, nullptr, 0, 0, PM_NOREMOVE));
    EXPECT_EQ(message.message, WM_LBUTTONDOWN);
    EXPECT_EQ(CountOf(top, WM_MOUSEACTIVATE), 0);
    user::ServeMessages();
    EXPECT_EQ(CountOf(top, WM_LBUTTONDOWN), 1) << "it still reaches its target";
}

TEST_F(Loop, TimersRestartAndNeverQueueUp) {
    SetTimer(top, 42, 250, nullptr);
    user::PassTime(240);
    // Setting the same timer again starts its 250 ms afresh, so after 240 more it is still not
    // due. The next 510 bring it to 750 since the restart: due at 250, 500 and 750, three times.
    SetTimer(top, 42, 250, nullptr);
    user::PassTime(240);
    EXPECT_EQ(CountOf(top, WM_TIMER), 0);
    user::PassTime(510);
    EXPECT_EQ(CountOf(top, WM_TIMER), 3);
    KillTimer(top, 42);
    user::PassTime(1000);
    EXPECT_EQ(CountOf(top, WM_TIMER), 3);
}

struct OtherThreads : Loop {
    /// Runs `work` on another thread while this one serves messages.
    static void ServeWhile(const std::function<void()>& work) {
        std::atomic<bool> done = false;
        std::thread thread([&] {
            work();
            done = true;
            // Posted after `done` is set, because the loop may be asleep in GetMessage and must
            // find `done` true when this wakes it.
            PostMessage(nullptr, WM_NULL, 0, 0);
        });
        // `work` must not post WM_QUIT: the loop would end early, and the join would wait for a
        // worker whose sends nobody answers.
        MSG message;
        while (!done && GetMessage(&message, nullptr, 0, 0)) DispatchMessage(&message);
        thread.join();
    }
};

TEST_F(OtherThreads, SendAndAreAnsweredByTheWindowsThread) {
    std::thread::id handler;
    answer = [&](HWND, UINT message, WPARAM wParam, LPARAM) -> std::optional<LRESULT> {
        if (message != WM_USER) return std::nullopt;
        handler = std::this_thread::get_id();
        return static_cast<LRESULT>(wParam) + 1;
    };
    LRESULT got = 0;
    ServeWhile([&] {
        got = SendMessage(top, WM_USER, 41, 0);
        SetWindowText(top, "carried");
        EnableWindow(top, FALSE);
        SetWindowPos(top, nullptr, 7, 8, 0, 0, SWP_NOSIZE);
    });
    EXPECT_EQ(got, 42);
    EXPECT_EQ(handler, std::this_thread::get_id());
    EXPECT_FALSE(IsWindowEnabled(top));
    RECT place;
    GetWindowRect(top, &place);
    EXPECT_EQ(place.left, 7);
}

TEST_F(OtherThreads, NotifyABusyWindowWithoutWaitingAndInOrder) {
    // Hides the fixture's `heard` and holds just the numbers that WM_USER carries.
    std::vector<WPARAM> heard;
    answer = [&](HWND, UINT message, WPARAM wParam, LPARAM) -> std::optional<LRESULT> {
        if (message == WM_USER) heard.push_back(wParam);
        return std::nullopt;
    };
    std::thread notifier([&] {
        for (const WPARAM each : {1, 2}) SendNotifyMessage(top, WM_USER, each, 0);
    });
    notifier.join();  // a plain wait, which serves nothing
    EXPECT_TRUE(heard.empty());
    // The sent 3 must come after the waiting 1 and 2, so its answer proves that both were handled.
    ServeWhile([&] { SendMessage(top, WM_USER, 3, 0); });
    EXPECT_EQ(heard, (std::vector<WPARAM>{1, 2, 3}));
}

TEST_F(OtherThreads, AreNotLeftWaitingForAWindowThatEnds) {
    std::atomic<LRESULT> got = -1;
    std::thread sender([&] { got = SendMessage(top, WM_USER, 0, 0); });
    // Gives the sender time to be waiting when the window goes. The answer is 0 either way, and -1
    // would mean that it was not set.
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
    DestroyWindow(top);
    sender.join();  // a plain wait, which serves nothing
    EXPECT_EQ(got, 0);
    EXPECT_EQ(CountOf(top, WM_USER), 0);
}

/// Modules register while they are loaded, and the window's thread may wait for the loader.
TEST_F(OtherThreads, RegisterClassesWhileTheWindowsThreadIsBusy) {
    std::atomic<bool> isDone = false;
    std::thread worker([&] {
        const WNDCLASS description{.lpfnWndProc = DefWindowProc, .lpszClassName = "Made elsewhere"};
        WNDCLASS found{};
        isDone = RegisterClass(&description) && GetClassInfo(nullptr, "Made elsewhere", &found) &&
                 UnregisterClass("Made elsewhere", nullptr);
    });
    // Asked before anything is served, so a registration that needed this thread's help would not
    // be done in time.
    EXPECT_TRUE(Await([&] { return isDone.load(); }));
    user::ServeMessages();
    worker.join();
}

TEST_F(OtherThreads, AreNotLeftWaitingForACallThatFails) {
    answer = [](HWND, UINT message, WPARAM, LPARAM) -> std::optional<LRESULT> {
        if (message == WM_USER) __builtin_trap();
        return std::nullopt;
    };
    std::atomic<LRESULT> got = -1;
    std::thread sender([&] { got = SendMessage(top, WM_USER, 0, 0); });
    MSG message;
    const auto take = [](const FaultRecord&, void*) { return FaultAnswer::Take; };
    // GetMessage handles the sent message inside itself, so the trap goes off within `guarded`,
    // which takes the fault and returns its fallback of -1. The sender must still be released,
    // with 0.
    EXPECT_EQ(guarded(
                  "Loop", [&] { return GetMessage(&message, nullptr, 0, 0); }, -1, take),
              -1);
    sender.join();
    EXPECT_EQ(got, 0);
}

TEST_F(OtherThreads, AreServedByATeardownThatWaitsForThem) {
    const UniqueHandle ended(CreateEvent(nullptr, TRUE, FALSE, nullptr));
    std::thread worker([&] {
        for (int i = 0; i < 100; ++i) SendMessage(top, WM_USER, 0, 0);
        SetEvent(ended.get());
    });
    PostMessage(top, WM_USER + 1, 0, 0);
    EXPECT_EQ(WaitServingMessages(ended.get(), INFINITE), WAIT_OBJECT_0);
    worker.join();
    EXPECT_EQ(CountOf(top, WM_USER), 100);
    EXPECT_EQ(CountOf(top, WM_USER + 1), 0) << "posted messages are left for the loop";
    // A manual-reset event stays set after a wait, so without this the next wait would succeed at
    // once and not time out.
    ResetEvent(ended.get());
    EXPECT_EQ(WaitServingMessages(ended.get(), 5), WAIT_TIMEOUT);
}

TEST_F(OtherThreads, AreAwaitedEvenWhenTooManyFilesAreOpen) {
    const UniqueHandle ended(CreateEvent(nullptr, TRUE, FALSE, nullptr));
    std::thread worker([&] {
        SendMessage(top, WM_USER, 0, 0);
        std::this_thread::sleep_for(std::chrono::milliseconds(20));
        SetEvent(ended.get());
    });
    rlimit usual;
    getrlimit(RLIMIT_NOFILE, &usual);
    // A soft limit of 0 makes each attempt to open another file fail, while open ones go on
    // working. The hard limit is kept so that the old value can be put back.
    const rlimit none{0, usual.rlim_max};
    setrlimit(RLIMIT_NOFILE, &none);
    EXPECT_EQ(WaitServingMessages(ended.get(), INFINITE), WAIT_OBJECT_0);
    setrlimit(RLIMIT_NOFILE, &usual);
    worker.join();
}

TEST_F(OtherThreads, MayAllCallWhileWindowsComeAndGo) {
    std::atomic<HWND> target = top;
    std::atomic<int> running = 4;
    std::vector<std::thread> threads;
    for (int i = 0; i < 4; ++i)
        threads.emplace_back([&] {
            for (int round = 0; round < 200; ++round) {
                const HWND window = target;
                PostMessage(window, WM_USER, 0, 0);
                SendMessage(window, WM_USER + 1, 0, 0);
                InvalidateRect(window, nullptr, TRUE);
                if (IsWindow(window)) SetWindowText(window, "text");
            }
            // The last of the four workers ends the loop, so no send is left unanswered when the
            // threads are joined.
            if (--running == 0) PostQuitMessage(0);
        });
    MSG message;
    while (GetMessage(&message, nullptr, 0, 0)) {
        DispatchMessage(&message);
        if (message.message != WM_USER || message.hwnd != target) continue;
        const HWND old = target;
        // The new window is published before the old one goes, but a worker may have read the old
        // handle already; its calls must cope with a window that has ended.
        target = CreateTop();
        DestroyWindow(old);
    }
    for (std::thread& thread : threads) thread.join();
}

TEST_F(OtherThreads, WaitForHandlesAloneSinceTheyHaveNoWindows) {
    PostMessage(top, WM_USER, 0, 0);
    const UniqueHandle ready(CreateEvent(nullptr, TRUE, TRUE, nullptr));
    const HANDLE handle = ready.get();
    std::thread([&] {
        // The message posted to `top` waits for the window's thread, so it must not end this wait,
        // even with a mask that takes everything.
        EXPECT_EQ(MsgWaitForMultipleObjects(0, nullptr, FALSE, 5, QS_ALLINPUT), WAIT_TIMEOUT);
        EXPECT_EQ(MsgWaitForMultipleObjects(1, &handle, FALSE, INFINITE, QS_ALLINPUT), WAIT_OBJECT_0);
    }).join();
}

TEST_F(OtherThreads, EndAWaitForMessagesOnlyWhenItAsksForSentOnes) {
    for (const DWORD mask : {QS_ALLINPUT, QS_ALLEVENTS}) {
        std::atomic<bool> isAnswered = false;
        std::thread sender([&] { isAnswered = SendMessage(top, WM_USER, 0, 0) == 0; });
        // QS_ALLINPUT includes sent messages and QS_ALLEVENTS does not. With no handles,
        // WAIT_OBJECT_0 means that a message came; the second mask has to sit out its 100 ms
        // although a sender is waiting.
        const DWORD expected = mask == QS_ALLINPUT ? WAIT_OBJECT_0 : WAIT_TIMEOUT;
        EXPECT_EQ(MsgWaitForMultipleObjects(0, nullptr, FALSE, mask == QS_ALLINPUT ? INFINITE : 100, mask), expected);
        while (!isAnswered) user::ServeMessages();  // it may come late
        sender.join();
    }
    EXPECT_EQ(CountOf(top, WM_USER), 2);
}

}  // namespace
