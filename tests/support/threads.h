#pragma once

#include <fstream>
#include <functional>
#include <string>
#include <thread>

#include "platform/base/sync.h"
#include "platform/base/thread.h"

/// A thread of a test, started at once and awaited at its end.
class TestThread {
public:
    explicit TestThread(std::function<void()> body) : body_(std::move(body)) {
        handle_.reset(CreateThread(
            nullptr, 0,
            [](void* self) -> DWORD {
                static_cast<TestThread*>(self)->body_();
                return 0;
            },
            this, 0, &id_));
    }
    ~TestThread() { WaitForSingleObject(handle_.get(), INFINITE); }
    TestThread(const TestThread&) = delete;
    TestThread& operator=(const TestThread&) = delete;

    HANDLE Handle() const { return handle_.get(); }

    /// Returns once the thread sleeps in the system for 20 looks in a row: it waits for somebody.
    void AwaitSleep() const {
        const std::string path = "/proc/self/task/" + std::to_string(id_) + "/stat";
        for (int asleep = 0; asleep < 20;) {
            std::string line;
            std::getline(std::ifstream(path), line);
            if (line.empty()) return;
            asleep = line.find(") S") != std::string::npos ? asleep + 1 : 0;
            std::this_thread::sleep_for(std::chrono::microseconds(200));
        }
    }

private:
    std::function<void()> body_;
    UniqueHandle handle_;
    DWORD id_ = 0;
};
