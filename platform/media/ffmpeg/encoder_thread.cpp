#include "platform/media/ffmpeg/encoder_thread.h"

#include <algorithm>
#include <mutex>

#include "platform/base/thread.h"

namespace {
constexpr std::size_t MostFrames = 4;
constexpr DWORD AskingMs = 100;  ///< people feel at once that it stops
}  // namespace

EncoderThread::EncoderThread(std::unique_ptr<TrackCoder> coder, GoesOn goesOn)
    : coder_(std::move(coder)),
      goesOn_(std::move(goesOn)),
      unit_(av_q2d(coder_->Unit())),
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
    GiveUp();
    WaitForSingleObject(thread_.get(), INFINITE);
}

void EncoderThread::GiveUp() {
    {
        std::lock_guard guard(lock_);
        isStopping_ = true;
    }
    coder_->GiveUp();
    SetEvent(work_.get());
}

void EncoderThread::Push(FramePtr frame) {
    Ask();
    for (;;) {
        {
            std::lock_guard guard(lock_);
            if (failure_ != 0) throw MediaFailure{failure_};
            if (frames_.size() < MostFrames) {
                if (frame) given_ = std::max(given_, static_cast<double>(frame->pts + 1) * unit_);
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

double EncoderThread::Reached() {
    std::lock_guard guard(lock_);
    // Encoders look at many pictures before they code the first one, and reading these takes its time, too.
    constexpr double reading = 0.25;
    coded_ = std::max(coded_, coder_->Reached());
    return given_ * reading + coded_ * (1 - reading);
}

void EncoderThread::Ask() const {
    if (!goesOn_()) throw MediaFailure{AVERROR_EXIT};
}

void EncoderThread::AwaitProgress() {
    const HANDLE handles[] = {progress_.get(), thread_.get()};
    const DWORD result = WaitForMultipleObjects(2, handles, FALSE, AskingMs);
    Ask();
    if (result != WAIT_OBJECT_0 + 1) return;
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
            EncodeBlock(*coder_, std::move(frame), [this](PacketPtr packet) { Take(std::move(packet)); });
        }
        result = AVERROR_EOF;
    } catch (const MediaFailure& failure) {
        result = failure.code;
    }
    std::lock_guard guard(lock_);
    failure_ = result;
    SetEvent(progress_.get());
}

void EncoderThread::Take(PacketPtr packet) {
    std::lock_guard guard(lock_);
    // At the end, coders hand out one after the other what they have held back.
    if (isStopping_) throw MediaFailure{AVERROR_EXIT};
    const std::int64_t end = packet->pts + std::max<std::int64_t>(packet->duration, 1);
    coded_ = std::max(coded_, static_cast<double>(end) * unit_);
    packets_.push_back(std::move(packet));
    // Whoever waits takes all that are there.
    if (packets_.size() == 1) SetEvent(progress_.get());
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
