#include "platform/filters/stream_pin.h"

#include <algorithm>

#include "platform/base/fault.h"
#include "platform/base/thread.h"
#include "platform/base/time_units.h"
#include "platform/media/mpeg/picture_reader.h"
#include "platform/media/mpeg/sound_reader.h"

namespace {

/// value * numerator / denominator, rounded down, for values beyond 64 bits in between.
LONGLONG Scaled(LONGLONG value, LONGLONG numerator, LONGLONG denominator) {
    return static_cast<LONGLONG>(static_cast<__int128>(value) * numerator / denominator);
}

class PicturePin final : public StreamPin {
public:
    PicturePin(IBaseFilter& filter, std::shared_ptr<MpegFilm> film, std::size_t stream)
        : StreamPin(filter, std::move(film), stream),
          pictureBytes_((Format().width * std::size_t{3} + 3) / 4 * 4 * Format().height),
          pool_(std::make_shared<SamplePool>(pictureBytes_)) {}
    ~PicturePin() override { Stop(); }

private:
    std::vector<MediaType> Types() override {
        MPEG2VIDEOINFO information{};
        VIDEOINFOHEADER& header = information.hdr;
        header.dwBitRate = Format().bitRate;
        header.AvgTimePerFrame = TimeOf(1);
        header.bmiHeader.biSize = sizeof(BITMAPINFOHEADER);
        header.bmiHeader.biWidth = Format().width;
        header.bmiHeader.biHeight = Format().height;
        header.bmiHeader.biPlanes = 1;
        header.bmiHeader.biBitCount = 24;
        header.bmiHeader.biSizeImage = static_cast<DWORD>(pictureBytes_);
        information.dwProfile = Format().profile;
        information.dwLevel = Format().level;
        std::vector<MediaType> types;
        if (Format().isMpeg2)
            types.emplace_back(MEDIATYPE_Video, MEDIASUBTYPE_RGB24, FORMAT_MPEG2Video, information);
        else
            types.emplace_back(MEDIATYPE_Video, MEDIASUBTYPE_RGB24, FORMAT_VideoInfo, header);
        types.back().Get().bFixedSizeSamples = TRUE;
        types.back().Get().lSampleSize = static_cast<ULONG>(pictureBytes_);
        return types;
    }

    HRESULT Decode(LONGLONG& position, SamplePtr& sample) override {
        if (!reader_)
            if (const HRESULT hr = PictureReader::Open(Film(), Stream(), reader_); FAILED(hr)) return hr;
        sample = pool_->Take();
        ComPtr<IMediaPicture> picture;
        const HRESULT hr = reader_->Read(position, picture.Out());
        if (hr != S_OK) return hr;
        sample->SetPicture(std::move(picture));
        sample->Set(static_cast<LONG>(pictureBytes_), TimeOf(position), TimeOf(position + 1));
        ++position;
        return S_OK;
    }

    const std::size_t pictureBytes_;
    std::shared_ptr<SamplePool> pool_;
    std::unique_ptr<PictureReader> reader_;
};

class SoundPin final : public StreamPin {
public:
    SoundPin(IBaseFilter& filter, std::shared_ptr<MpegFilm> film, std::size_t stream)
        : StreamPin(filter, std::move(film), stream),
          alignment_(Format().channels * 2),
          pool_(std::make_shared<SamplePool>(static_cast<std::size_t>(SamplesAtOnce) * alignment_)) {}
    ~SoundPin() override { Stop(); }

private:
    static constexpr int SamplesAtOnce = 1 << 16;

    std::vector<MediaType> Types() override {
        const auto rate = static_cast<DWORD>(Format().rate.numerator);
        const auto alignment = static_cast<WORD>(alignment_);
        const CODEDWAVEFORMAT format{
            {WAVE_FORMAT_PCM, static_cast<WORD>(Format().channels), rate, rate * alignment, alignment, 16, 0},
            Format().bitRate};
        std::vector<MediaType> types;
        types.emplace_back(MEDIATYPE_Audio, MEDIASUBTYPE_PCM, FORMAT_WaveFormatEx, format);
        types.back().Get().bFixedSizeSamples = TRUE;
        types.back().Get().lSampleSize = alignment;
        return types;
    }

    HRESULT Decode(LONGLONG& position, SamplePtr& sample) override {
        if (!reader_)
            if (const HRESULT hr = SoundReader::Open(Film(), Stream(), reader_); FAILED(hr)) return hr;
        sample = pool_->Take();
        int read = 0;
        const HRESULT hr =
            reader_->Read(position, reinterpret_cast<std::int16_t*>(sample->Data()), SamplesAtOnce, &read);
        if (hr != S_OK) return hr;
        sample->Set(read * alignment_, TimeOf(position), TimeOf(position + read));
        position += read;
        return S_OK;
    }

    const int alignment_;
    std::shared_ptr<SamplePool> pool_;
    std::unique_ptr<SoundReader> reader_;
};

}  // namespace

std::unique_ptr<StreamPin> MakeStreamPin(IBaseFilter& filter, std::shared_ptr<MpegFilm> film, std::size_t stream) {
    if (film->Streams()[stream].isPictures) return std::make_unique<PicturePin>(filter, std::move(film), stream);
    return std::make_unique<SoundPin>(filter, std::move(film), stream);
}

StreamPin::StreamPin(IBaseFilter& filter, std::shared_ptr<MpegFilm> film, std::size_t stream)
    : Pin(filter, PINDIR_OUTPUT, film->Streams()[stream].isPictures ? u"Video" : u"Audio"),
      film_(std::move(film)),
      stream_(stream) {}

void* StreamPin::FindInterface(REFIID iid) {
    if (iid == InterfaceId<IMediaSeeking>) return static_cast<IMediaSeeking*>(this);
    if (iid == InterfaceId<IStreamWork>) return static_cast<IStreamWork*>(this);
    return Pin::FindInterface(iid);
}

// The thread

void StreamPin::Start() {
    if (thread_ || !Peer()) return;
    failure_ = S_OK;
    isWorking_ = false;
    isRunning_ = true;
    thread_.reset(CreateThread(
        nullptr, 0,
        [](void* self) -> DWORD {
            auto& pin = *static_cast<StreamPin*>(self);
            const auto receiver = ComPtr(pin.Peer()).As<IMemInputPin>();
            // Without a word of a decoder's fault the other side would wait for ever.
            const HRESULT hr =
                receiver ? guarded("Film Reader", [&] { return pin.Run(*receiver.Get()); }) : E_NOINTERFACE;
            pin.failure_ = FAILED(hr) ? hr : S_OK;
            pin.isRunning_ = pin.isWorking_ = false;
            return 0;
        },
        this, 0, nullptr));
    if (!thread_) failure_ = E_OUTOFMEMORY;
}

void StreamPin::Stop() {
    if (!thread_) return;
    // Whoever takes the samples lets the thread go.
    Peer()->BeginFlush();
    WaitForSingleObject(thread_.get(), INFINITE);
    Peer()->EndFlush();
    thread_.reset();
}

/// A refused sample ends the stream without being a failure: the graph stops, or seeks.
HRESULT StreamPin::Run(IMemInputPin& receiver) {
    const auto demand = ComPtr(&receiver).As<ISampleDemand>();
    if (demand && demand->AwaitDemand() != S_OK) return S_OK;
    for (;;) {
        isWorking_ = true;
        SamplePtr sample;
        LONGLONG position = position_;
        const HRESULT hr = Decode(position, sample);
        if (hr == S_FALSE) Peer()->EndOfStream();
        if (hr != S_OK) return hr;
        isWorking_ = false;
        if (receiver.Receive(sample.Get()) != S_OK) return S_OK;
        position_ = position;
    }
}

HRESULT StreamPin::GetWorkState() {
    if (failure_ != S_OK) return failure_;
    if (isWorking_) return S_OK;
    // On a busy machine the thread may have to wait for its turn.
    const auto demand = ComPtr(Peer()).As<ISampleDemand>();
    return isRunning_ && demand && demand->HasDemand() ? S_OK : S_FALSE;
}

// Positions

REFERENCE_TIME StreamPin::TimeOf(LONGLONG position) const {
    const Fraction& rate = Format().rate;
    return (Scaled(position * 2, UnitsPerSecond * rate.denominator, rate.numerator) + 1) / 2;
}

/// What is there at a time. Times are rounded, so they reach half a unit further.
LONGLONG StreamPin::PositionAt(REFERENCE_TIME time) const {
    const Fraction& rate = Format().rate;
    return Scaled(time * 2 + 1, rate.numerator, UnitsPerSecond * 2 * rate.denominator);
}

HRESULT StreamPin::IsFormatSupported(const GUID* format) {
    if (!format) return E_POINTER;
    return *format == TIME_FORMAT_MEDIA_TIME || *format == OwnTimeFormat() ? S_OK : S_FALSE;
}

HRESULT StreamPin::GetTimeFormat(GUID* format) {
    if (!format) return E_POINTER;
    *format = timeFormat_;
    return S_OK;
}

HRESULT StreamPin::SetTimeFormat(const GUID* format) {
    if (IsFormatSupported(format) != S_OK) return E_INVALIDARG;
    if (thread_) return VFW_E_WRONG_STATE;
    timeFormat_ = *format;
    return S_OK;
}

HRESULT StreamPin::GetDuration(LONGLONG* duration) {
    if (!duration) return E_POINTER;
    const LONGLONG length = film_->Length(stream_);
    *duration = timeFormat_ == TIME_FORMAT_MEDIA_TIME ? TimeOf(length) : length;
    return S_OK;
}

HRESULT StreamPin::ConvertTimeFormat(LONGLONG* target, const GUID* targetFormat, LONGLONG source,
                                     const GUID* sourceFormat) {
    if (!target) return E_POINTER;
    const GUID& to = targetFormat ? *targetFormat : timeFormat_;
    const GUID& from = sourceFormat ? *sourceFormat : timeFormat_;
    if (IsFormatSupported(&to) != S_OK || IsFormatSupported(&from) != S_OK) return E_INVALIDARG;
    if (to == from)
        *target = source;
    else
        *target = to == TIME_FORMAT_MEDIA_TIME ? TimeOf(source) : PositionAt(source);
    return S_OK;
}

HRESULT StreamPin::SetPositions(LONGLONG* current, DWORD currentFlags, LONGLONG*, DWORD) {
    if ((currentFlags & 3) == AM_SEEKING_NoPositioning) return S_OK;
    if ((currentFlags & 3) != AM_SEEKING_AbsolutePositioning) return E_NOTIMPL;
    if (!current) return E_POINTER;
    const bool isRunning = thread_ != nullptr;
    Stop();
    const bool isTime = timeFormat_ == TIME_FORMAT_MEDIA_TIME;
    position_ = std::max<LONGLONG>(isTime ? PositionAt(*current) : *current, 0);
    if (isRunning) Start();
    return S_OK;
}
