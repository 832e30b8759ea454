#pragma once

#include <chrono>
#include <thread>

/// In milliseconds. Only a test that fails waits to the end: however busy the machine is, what is awaited comes
/// earlier.
constexpr unsigned LongTime = 300'000;

/// Asks again and again until the answer is yes.
template <typename Question>
bool Await(Question question, std::chrono::milliseconds longest = std::chrono::milliseconds(LongTime)) {
    const auto end = std::chrono::steady_clock::now() + longest;
    while (!question()) {
        if (std::chrono::steady_clock::now() > end) return false;
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    }
    return true;
}
