#include "platform/media/ffmpeg/encoder_thread.h"

#include <mutex>

#include "platform/base/thread.h"

namespace {
constexpr std::size_t MostFrames = 4;
}

EncoderThread::EncoderThread(std::unique_ptr<TrackCoder> coder)
    : coder_(std::move(coder)),
      work_(CreateEvent(nullptr, FALSE, FALSE, nullptr)),
      progress_(CreateEvent(nullptr, FALSE, FALSE, nullptr)),
      thread_(CreateThread(
          nullptr, 0,
          [](void* self) -> DWORD {
              static_cast<EncoderThread*>(self)->Run();
              return 0;
          },
          this, 0, nullptr)) {
    if (!thread_) throw MediaFailure{AVERROR(EAGAIN)};
}

EncoderThread::~EncoderThread() {
    {
        std::lock_guard guard(lock_);
        isStopping_ = true;
    }
    coder_->GiveUp();
    SetEvent(work_.get());
    WaitForSingleObject(thread_.get(), INFINITE);
}

void EncoderThread::Push(FramePtr frame) {
    for (;;) {
        {
            std::lock_guard guard(lock_);
            if (failure_ != 0) throw MediaFailure{failure_};
            if (frames_.size() < MostFrames) {
                frames_.push_back(std::move(frame));
                SetEvent(work_.get());
                return;
            }
        }
        AwaitProgress();
    }
}

PacketPtr EncoderThread::TakeReady() {
    std::lock_guard guard(lock_);
    if (packets_.empty()) {
        if (failure_ != 0 && failure_ != AVERROR_EOF) throw MediaFailure{failure_};
        return nullptr;
    }
    PacketPtr packet = std::move(packets_.front());
    packets_.pop_front();
    return packet;
}

PacketPtr EncoderThread::Await() {
    for (;;) {
        if (PacketPtr packet = TakeReady()) return packet;
        {
            std::lock_guard guard(lock_);
            if (packets_.empty() && failure_ == AVERROR_EOF) return nullptr;
        }
        AwaitProgress();
    }
}

void EncoderThread::AwaitProgress() {
    const HANDLE handles[] = {progress_.get(), thread_.get()};
    if (WaitForMultipleObjects(2, handles, FALSE, INFINITE) == WAIT_OBJECT_0) return;
    // A thread that ended without a word met a fault.
    std::lock_guard guard(lock_);
    if (failure_ == 0) failure_ = AVERROR_BUG;
}

void EncoderThread::Run() {
    int result = 0;
    try {
        bool hasMore = true;
        while (hasMore) {
            FramePtr frame = NextFrame();
            hasMore = frame != nullptr;
            coder_->Encode(std::move(frame), [this](PacketPtr packet) {
                std::lock_guard guard(lock_);
                packets_.push_back(std::move(packet));
                SetEvent(progress_.get());
            });
        }
        result = AVERROR_EOF;
    } catch (const MediaFailure& failure) {
        result = failure.code;
    }
    std::lock_guard guard(lock_);
    failure_ = result;
    SetEvent(progress_.get());
}

FramePtr EncoderThread::NextFrame() {
    for (;;) {
        {
            std::lock_guard guard(lock_);
            if (isStopping_) throw MediaFailure{AVERROR_EXIT};
            if (!frames_.empty()) {
                FramePtr frame = std::move(frames_.front());
                frames_.pop_front();
                SetEvent(progress_.get());
                return frame;
            }
        }
        WaitForSingleObject(work_.get(), INFINITE);
    }
}
