#pragma once

#include <functional>
#include <memory>
#include <vector>

#include "kernel/audio/resample.h"
#include "kernel/fxchain/chain_buffers.h"

/// Brings the buffers of one stream into another format. What doesn't fit into a buffer goes on in the next.
class FormatConverter {
public:
    FormatConverter(const WAVEFORMATEX& from, const WAVEFORMATEX& to, ComPtr<ChainAllocator> allocator);

    const WAVEFORMATEX& From() const { return from_; }
    const WAVEFORMATEX& To() const { return to_; }
    /// Every buffer that comes of it goes to `take`. Times are not kept.
    HRESULT Convert(IMediaSample& sample, const std::function<HRESULT(IMediaSample&)>& take);

private:
    struct CloseResample {
        void operator()(tQVRESAMPLEINSTANCE* stream) const { QvAudio_ResampleClose(stream); }
    };

    HRESULT Resample(const BYTE*& data, LONG& frames, bool isDiscontinuous);
    HRESULT ConvertFrames(BYTE* out, const BYTE* in, LONG frames);

    const WAVEFORMATEX from_;
    const WAVEFORMATEX to_;
    const ComPtr<ChainAllocator> allocator_;
    std::unique_ptr<tQVRESAMPLEINSTANCE, CloseResample> stream_;  ///< where the rates differ
    std::vector<BYTE> resampled_;
    std::vector<BYTE> between_;  ///< with the channels of one side and the samples of the other
};
