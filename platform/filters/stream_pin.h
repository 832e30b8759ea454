#pragma once

#include <atomic>

#include "platform/filters/filter.h"
#include "platform/filters/sample_pool.h"
#include "platform/media/mpeg/mpeg_film.h"

/// Decodes one stream of a film on a thread of its own, as fast as the other side takes it.
class StreamPin : public Pin, public IMediaSeeking, public IStreamWork {
public:
    StreamPin(IBaseFilter& filter, std::shared_ptr<MpegFilm> film, std::size_t stream);
    virtual ~StreamPin() = default;

    void Start();
    void Stop();  ///< returns when the thread has ended

    HRESULT QueryInterface(REFIID iid, void** object) override { return Pin::QueryInterface(iid, object); }
    ULONG AddRef() override { return Pin::AddRef(); }
    ULONG Release() override { return Pin::Release(); }

    HRESULT IsFormatSupported(const GUID* format) override;
    HRESULT GetTimeFormat(GUID* format) override;
    HRESULT SetTimeFormat(const GUID* format) override;
    HRESULT GetDuration(LONGLONG* duration) override;
    HRESULT ConvertTimeFormat(LONGLONG* target, const GUID* targetFormat, LONGLONG source,
                              const GUID* sourceFormat) override;
    HRESULT SetPositions(LONGLONG* current, DWORD currentFlags, LONGLONG* stop, DWORD stopFlags) override;

    HRESULT GetWorkState() override;

protected:
    using SamplePtr = ComPtr<SamplePool::Sample>;

    /// The next sample from a position on, which moves behind it. S_FALSE at the end of the stream.
    virtual HRESULT Decode(LONGLONG& position, SamplePtr& sample) = 0;

    const MpegFilm::Stream& Format() const { return film_->Streams()[stream_]; }
    const std::shared_ptr<MpegFilm>& Film() const { return film_; }
    std::size_t Stream() const { return stream_; }
    REFERENCE_TIME TimeOf(LONGLONG position) const;

private:
    void* FindInterface(REFIID iid) override;
    void EndConnection() override { Stop(); }
    HRESULT Run(IMemInputPin& receiver);
    /// Frames or samples.
    const GUID& OwnTimeFormat() const { return Format().isPictures ? TIME_FORMAT_FRAME : TIME_FORMAT_SAMPLE; }
    LONGLONG PositionAt(REFERENCE_TIME time) const;

    std::shared_ptr<MpegFilm> film_;
    const std::size_t stream_;
    GUID timeFormat_ = TIME_FORMAT_MEDIA_TIME;
    std::atomic<LONGLONG> position_ = 0;   ///< of the next sample
    std::atomic<bool> isRunning_ = false;  ///< the thread is there
    std::atomic<bool> isWorking_ = false;
    std::atomic<HRESULT> failure_ = S_OK;
    UniqueHandle thread_;
};

std::unique_ptr<StreamPin> MakeStreamPin(IBaseFilter& filter, std::shared_ptr<MpegFilm> film, std::size_t stream);
