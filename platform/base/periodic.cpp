#include <algorithm>
#include <chrono>
#include <map>
#include <memory>
#include <mutex>

#include "platform/base/sync.h"
#include "platform/base/system.h"
#include "platform/base/thread.h"

namespace {

using Clock = std::chrono::steady_clock;

/// One call of timeSetEvent. Its thread and whoever ends it each hold it while they need it.
struct Ticker {
    UINT id = 0;
    std::chrono::milliseconds delay{};
    TIMECALLBACK callback = nullptr;
    DWORD_PTR user = 0;
    bool isPeriodic = false;
    UniqueHandle stop{CreateEvent(nullptr, TRUE, FALSE, nullptr)};
    DWORD threadId = 0;
    UniqueHandle thread;
};

struct Tickers {
    Lock lock;
    UINT lastId = 0;
    std::map<UINT, std::shared_ptr<Ticker>> live;
};

Tickers& TheTickers() {
    static auto* tickers = new Tickers;  // ticks may go on while the process ends
    return *tickers;
}

DWORD MillisecondsUntil(Clock::time_point moment) {
    const auto left = std::chrono::ceil<std::chrono::milliseconds>(moment - Clock::now()).count();
    return static_cast<DWORD>(std::max<std::int64_t>(left, 0));
}

DWORD Tick(void* parameter) {
    const std::unique_ptr<std::shared_ptr<Ticker>> holder(static_cast<std::shared_ptr<Ticker>*>(parameter));
    const Ticker& ticker = **holder;
    // The next moment follows from the last one, so that the time that a tick takes doesn't add up.
    Clock::time_point next = Clock::now() + ticker.delay;
    while (WaitForSingleObject(ticker.stop.get(), MillisecondsUntil(next)) == WAIT_TIMEOUT) {
        ticker.callback(ticker.id, 0, ticker.user, 0, 0);
        if (!ticker.isPeriodic) break;
        next += ticker.delay;
    }
    Tickers& all = TheTickers();
    const std::lock_guard guard(all.lock);
    all.live.erase(ticker.id);
    return 0;
}

}  // namespace

UINT timeSetEvent(UINT delay, UINT, TIMECALLBACK callback, DWORD_PTR user, UINT flags) {
    auto ticker = std::make_shared<Ticker>();
    ticker->delay = std::chrono::milliseconds(std::max(delay, 1u));
    ticker->callback = callback;
    ticker->user = user;
    ticker->isPeriodic = (flags & TIME_PERIODIC) != 0;

    Tickers& all = TheTickers();
    const std::lock_guard guard(all.lock);
    ticker->id = ++all.lastId;
    auto holder = std::make_unique<std::shared_ptr<Ticker>>(ticker);
    ticker->thread.reset(CreateThread(nullptr, 0, Tick, holder.get(), 0, &ticker->threadId));
    if (!ticker->thread) return 0;
    holder.release();
    all.live.emplace(ticker->id, ticker);
    return ticker->id;
}

UINT timeKillEvent(UINT id) {
    std::shared_ptr<Ticker> ticker;
    {
        Tickers& all = TheTickers();
        const std::lock_guard guard(all.lock);
        const auto found = all.live.find(id);
        if (found == all.live.end()) return ERROR_INVALID_PARAMETER;
        ticker = found->second;
    }
    SetEvent(ticker->stop.get());
    if (ticker->threadId != GetCurrentThreadId()) WaitForSingleObject(ticker->thread.get(), INFINITE);
    return 0;
}
