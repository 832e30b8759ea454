#pragma once

#include <atomic>

#include "platform/filters/renderer.h"
#include "platform/media/picture.h"

/// Takes decoded samples out of a graph, one at a time on the caller's thread.
struct IAxGrabber : IUnknown {
    /// 0 any, 1 audio, 2 video, and the format that the samples must have if it is one of the plain ones.
    virtual HRESULT SetWanted(DWORD type, const AM_MEDIA_TYPE* format) = 0;
    /// Fewer than asked for only at the end; S_FALSE with none behind it.
    virtual HRESULT ReadBytes(void* buffer, DWORD bytes, DWORD* read) = 0;
    /// The frame stays until the next call. S_FALSE behind the last one. Without a time of its own it changes neither.
    virtual HRESULT ReadFrame(void** bits, DWORD* size, REFERENCE_TIME* start, REFERENCE_TIME* stop) = 0;
    /// The same without making a bitmap of it.
    virtual HRESULT ReadPicture(IMediaPicture** picture) = 0;
};
template <>
inline constexpr IID InterfaceId<IAxGrabber>{
    0x077C5C40, 0x6A21, 0x11D0, {0x9D, 0xD3, 0x00, 0xAA, 0x00, 0x6B, 0xA2, 0xBA}};

class CAxGrabber final : public Renderer, public IAxGrabber {
public:
    CAxGrabber();

    HRESULT QueryInterface(REFIID iid, void** object) override { return Renderer::QueryInterface(iid, object); }
    ULONG AddRef() override { return Renderer::AddRef(); }
    ULONG Release() override { return Renderer::Release(); }

    HRESULT SetWanted(DWORD type, const AM_MEDIA_TYPE* format) override;
    HRESULT ReadBytes(void* buffer, DWORD bytes, DWORD* read) override;
    HRESULT ReadFrame(void** bits, DWORD* size, REFERENCE_TIME* start, REFERENCE_TIME* stop) override;
    HRESULT ReadPicture(IMediaPicture** picture) override;

private:
    struct Slot {
        ComPtr<IMediaSample> sample;
        BYTE* data = nullptr;
        DWORD bytesLeft = 0;
    };

    ~CAxGrabber() override;
    void* FindInterface(REFIID iid) override;
    HRESULT CheckMediaType(const AM_MEDIA_TYPE& type) override;
    HRESULT DoRender(IMediaSample& sample) override;
    void OnStartStreaming() override;
    void OnStopStreaming() override;
    void OnFlush() override;
    void OnEndOfStream() override;
    HRESULT AwaitSample();
    HRESULT ReadNext(bool asPicture);
    Slot TakePending();

    // The mutex guards everything below. Between the threads lies one sample.
    UniqueHandle mutex_;
    UniqueHandle dataReady_;  ///< a sample is pending, or none will come
    UniqueHandle stop_;       ///< releases whoever wants to hand over a sample
    DWORD wantedType_ = 0;
    MediaType wantedFormat_;
    Slot pending_;
    Slot current_;  ///< the frame that was read last
    std::atomic<bool> arePicturesTaken_ =
        false;  ///< bitmaps are made ahead, on the graph's thread, unless nobody wants them
    bool hasEnded_ = false;
    bool isStopped_ = true;
};
