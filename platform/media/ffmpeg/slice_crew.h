#pragma once

#include <atomic>
#include <thread>
#include <vector>

#include "platform/media/ffmpeg/ffmpeg.h"

/// Codes the slices of a picture side by side. A picture takes several short steps, and FFmpeg's own threads sleep
/// between them: waking them takes a good part of the time. These look out for the next step before they sleep.
class SliceCrew {
public:
    /// Settles the number of slices, before the encoder is opened.
    static void Prepare(AVCodecContext& encoder);

    /// Takes over the steps of the open encoder, which codes nothing once this has ended.
    explicit SliceCrew(AVCodecContext& encoder);
    ~SliceCrew();
    SliceCrew(const SliceCrew&) = delete;
    SliceCrew& operator=(const SliceCrew&) = delete;

private:
    using Work = int (*)(AVCodecContext* encoder, void* slice);
    /// What all slices of a picture go through before any goes on.
    struct Step {
        AVCodecContext* encoder;
        Work work;
        std::byte* slices;
        int* results;
        int sliceBytes;
    };

    void Run(const Step& step, int count);
    void Help();
    void DoSlices();

    Step step_{};
    std::atomic<int> waiting_ = 0;     ///< slices that nobody has taken; Stop when there are no more steps
    std::atomic<int> unfinished_ = 0;  ///< the step is of use until this is 0
    std::vector<std::thread> helpers_;
};
