#pragma once

#include "kernel/fxchain/audio_graph.h"

/// A chain of effects as a plain filter of blocks: frames are pushed in and finished ones pulled out, at the caller's
/// pace. Its owner closes it and takes the graph back before the last reference goes.
struct IQvGraphAdaptor : IUnknown {
    virtual HRESULT GetGraph(IQvAudioGraph** graph) = 0;  ///< made when there is none
    virtual HRESULT SetGraph(IQvAudioGraph* graph) = 0;
    /// With `out` the effects may change the format; it gets what comes out.
    virtual HRESULT Open(const WAVEFORMATEX* in, WAVEFORMATEX* out, LONGLONG bufferDuration,
                         IReferenceClock* clock) = 0;
    virtual HRESULT Close() = 0;
    virtual HRESULT Start(LONGLONG position) = 0;
    virtual HRESULT Stop() = 0;
    virtual HRESULT EndOfStream(BOOL sendIntoChain) = 0;
    /// The frames written. A position that is set resets the effects.
    virtual int Process(void* out, int outFrames, const void* in, int inFrames, LONGLONG position,
                        BOOL setPosition) = 0;
    virtual int Read(void* out, int frames) = 0;
    virtual int GetAvailable() = 0;
};
template <>
inline constexpr IID InterfaceId<IQvGraphAdaptor>{
    0xC3B37CFF, 0xE20F, 0x11D0, {0x82, 0x12, 0x08, 0x00, 0x2B, 0xE5, 0xD6, 0x09}};

extern "C" {
HRESULT QvAudio_CreateHalvenorGraph(void** adaptor);
}
