#include "platform/media/ffmpeg/slice_crew.h"

extern "C" {
#include <libavutil/cpu.h>
}

#include <algorithm>
#include <system_error>

#include "platform/base/processor.h"

namespace {

constexpr int Stop = -1;
constexpr int Slices = 12;   ///< mostly more than processors, since some take longer than others
constexpr int Looks = 2000;  ///< some ten microseconds, less than falling asleep and waking take

/// Until the value is another one. Sleeps when that takes long.
int AwaitChange(const std::atomic<int>& value, int old) {
    for (int i = 0; i < Looks; ++i) {
        if (const int now = value.load(std::memory_order_acquire); now != old) return now;
        RestProcessor();
    }
    value.wait(old, std::memory_order_acquire);
    return value.load(std::memory_order_acquire);
}

}  // namespace

void SliceCrew::Prepare(AVCodecContext& encoder) {
    encoder.thread_count = 1;
    encoder.slices = av_cpu_count() > 1 ? Slices : 1;
}

SliceCrew::SliceCrew(AVCodecContext& encoder) {
    encoder.opaque = this;
    encoder.execute = [](AVCodecContext* codec, Work work, void* slices, int* results, int count, int sliceBytes) {
        static_cast<SliceCrew*>(codec->opaque)
            ->Run({codec, work, static_cast<std::byte*>(slices), results, sliceBytes}, count);
        return 0;
    };
    const int most = std::min(av_cpu_count(), encoder.slices);
    try {
        while (static_cast<int>(helpers_.size()) + 1 < most) helpers_.emplace_back([this] { Help(); });
    } catch (const std::system_error&) {
        // Where there is no room for another thread, fewer do.
    }
}

SliceCrew::~SliceCrew() {
    waiting_ = Stop;
    waiting_.notify_all();
    for (std::thread& helper : helpers_) helper.join();
}

void SliceCrew::Run(const Step& step, int count) {
    step_ = step;
    unfinished_.store(count, std::memory_order_relaxed);
    waiting_.store(count, std::memory_order_release);
    waiting_.notify_all();
    DoSlices();
    while (const int left = unfinished_.load(std::memory_order_acquire)) AwaitChange(unfinished_, left);
}

void SliceCrew::Help() {
    while (AwaitChange(waiting_, 0) != Stop) DoSlices();
}

void SliceCrew::DoSlices() {
    for (int left = waiting_.load(std::memory_order_acquire); left > 0;) {
        if (!waiting_.compare_exchange_weak(left, left - 1, std::memory_order_acq_rel)) continue;
        const int slice = left - 1;
        const int result = step_.work(step_.encoder, step_.slices + std::ptrdiff_t{slice} * step_.sliceBytes);
        if (step_.results) step_.results[slice] = result;
        if (unfinished_.fetch_sub(1, std::memory_order_acq_rel) == 1) unfinished_.notify_one();
        left = waiting_.load(std::memory_order_acquire);
    }
}
