#include "platform/media/windowsmedia/decode_ahead.h"

#include <mutex>

#include "platform/base/thread.h"

namespace {

constexpr LONGLONG LongestAhead = 10'000'000;  ///< sound, in 100-ns units
constexpr std::size_t MostAhead = 4;           ///< pictures, which are large

}  // namespace

DecodeAhead::DecodeAhead(AsfDecoder& decoder, LONGLONG time)
    : decoder_(decoder),
      time_(time),
      room_(CreateEvent(nullptr, FALSE, FALSE, nullptr)),
      progress_(CreateEvent(nullptr, FALSE, FALSE, nullptr)),
      thread_(CreateThread(
          nullptr, 0,
          [](void* self) -> DWORD {
              static_cast<DecodeAhead*>(self)->Run();
              return 0;
          },
          this, 0, nullptr)) {
    if (!thread_) throw MediaFailure{AVERROR(EAGAIN)};
}

DecodeAhead::~DecodeAhead() {
    {
        std::lock_guard guard(lock_);
        isStopping_ = true;
    }
    SetEvent(room_.get());
    WaitForSingleObject(thread_.get(), INFINITE);
}

bool DecodeAhead::MayGoOn() const {
    if (samples_.size() < MostAhead) return true;
    const AsfSample& last = samples_.back();
    const bool isSound = !last.buffer.As<IMediaPicture>();
    return isSound && last.time + last.duration - samples_.front().time < LongestAhead;
}

void DecodeAhead::Run() {
    int result = AVERROR_EOF;
    try {
        decoder_.SeekTo(time_);
        while (std::optional<AsfSample> sample = decoder_.Next()) {
            std::unique_lock guard(lock_);
            samples_.push_back(std::move(*sample));
            SetEvent(progress_.get());
            while (!isStopping_ && !MayGoOn()) {
                guard.unlock();
                WaitForSingleObject(room_.get(), INFINITE);
                guard.lock();
            }
            if (isStopping_) return;
        }
    } catch (const MediaFailure& failure) {
        result = failure.code;
    }
    std::lock_guard guard(lock_);
    result_ = result;
    SetEvent(progress_.get());
}

const AsfSample* DecodeAhead::Peek() {
    for (;;) {
        {
            std::lock_guard guard(lock_);
            if (!samples_.empty()) return &samples_.front();
            if (result_ == AVERROR_EOF) return nullptr;
            if (result_ != 0) throw MediaFailure{result_};
        }
        const HANDLE handles[] = {progress_.get(), thread_.get()};
        if (WaitForMultipleObjects(2, handles, FALSE, INFINITE) == WAIT_OBJECT_0) continue;
        // A thread that ended without a word met a fault.
        std::lock_guard guard(lock_);
        if (result_ == 0 && samples_.empty()) result_ = AVERROR_BUG;
    }
}

AsfSample DecodeAhead::Take() {
    std::lock_guard guard(lock_);
    AsfSample sample = std::move(samples_.front());
    samples_.pop_front();
    SetEvent(room_.get());
    return sample;
}
