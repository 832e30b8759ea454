#include "platform/media/windowsmedia/reader.h"

#include <algorithm>
#include <atomic>
#include <cstring>
#include <mutex>
#include <new>

#include "platform/base/clock.h"
#include "platform/base/text.h"
#include "platform/base/thread.h"
#include "platform/base/time_units.h"
#include "platform/media/windowsmedia/decode_ahead.h"
#include "platform/media/windowsmedia/net_film.h"

namespace {

/// Each stream of a file is read by itself.
class FileSupply final : public SampleSupply {
public:
    void Add(DWORD output, AsfDecoder& decoder, LONGLONG time) {
        running_.push_back({output, std::make_unique<DecodeAhead>(decoder, time)});
    }
    const AsfSample* Peek(DWORD* output) override {
        const AsfSample* first = nullptr;
        for (Running& each : running_) {
            const AsfSample* const sample = each.samples->Peek();
            if (!sample || (first && first->time <= sample->time)) continue;
            first = sample;
            next_ = &each;
            *output = each.output;
        }
        return first;
    }
    AsfSample Take() override { return next_->samples->Take(); }

private:
    struct Running {
        DWORD output;
        std::unique_ptr<DecodeAhead> samples;
    };
    std::vector<Running> running_;
    Running* next_ = nullptr;
};

DWORD RateOf(const AsfStream& stream) {
    if (stream.bitrate || !stream.isSound) return stream.bitrate;
    WAVEFORMATEX format;
    std::memcpy(&format, stream.format.data(), sizeof format);
    return format.nAvgBytesPerSec * 8;
}

/// Tells how long the first sample of a connection takes, also when none comes.
class BufferingReport {
public:
    /// NULL for films that are there.
    BufferingReport(IWMReaderCallback* callback, void* context) : callback_(callback), context_(context) {
        if (callback_) callback_->OnStatus(WMT_BUFFERING_START, S_OK, nullptr, context_);
    }
    ~BufferingReport() {
        if (callback_) callback_->OnStatus(WMT_BUFFERING_STOP, S_OK, nullptr, context_);
    }
    BufferingReport(const BufferingReport&) = delete;
    BufferingReport& operator=(const BufferingReport&) = delete;

private:
    IWMReaderCallback* const callback_;
    void* const context_;
};

class Reader final : public ComObject<IWMReader, IWMReaderAdvanced, HeaderInfo, IWMProfile> {
public:
    Reader() : wake_(CreateEvent(nullptr, FALSE, FALSE, nullptr)) {}

    HRESULT Open(LPCWSTR path, IWMReaderCallback* callback, void* context) override;
    HRESULT Close() override;
    DWORD GetOutputCount() override { return film_ ? static_cast<DWORD>(film_->tracks.size()) : 0; }
    HRESULT GetOutputProps(DWORD output, WM_OUTPUT_PROPS* properties) override;
    HRESULT Start(LONGLONG time, LONGLONG duration, float rate, void* context) override;
    HRESULT Stop() override;
    HRESULT Pause() override { return SetPaused(true); }
    HRESULT Resume() override { return SetPaused(false); }

    HRESULT SetUserProvidedClock(BOOL isUserProvided) override;
    HRESULT DeliverTime(LONGLONG time) override;
    HRESULT SetStreamsSelected(DWORD output, BOOL isSelected) override;
    HRESULT GetBufferProgress(DWORD* percent) override;

    HRESULT SetName(LPCWSTR) override { return E_NOTIMPL; }
    DWORD GetStreamCount() override { return GetOutputCount(); }
    HRESULT GetStream(DWORD index, WM_STREAM_CONFIG* stream) override;
    HRESULT AddStream(const WM_STREAM_CONFIG&) override { return E_NOTIMPL; }
    HRESULT AddMutualExclusion(const std::vector<WORD>&) override { return E_NOTIMPL; }
    /// Of those that exclude each other only one is an output.
    std::vector<WORD> GetMutualExclusion() override { return {}; }

private:
    struct Request {
        int number = 0;
        LONGLONG time = 0;
        float rate = 1;
        void* context = nullptr;
    };
    struct Output {
        bool isSelected = true;
        std::unique_ptr<AsfDecoder> decoder;  ///< opened when it is first needed
    };

    ~Reader() override { Close(); }
    DWORD PictureRate(const AsfStream& pictures) const;
    HRESULT SetPaused(bool isPaused);
    void Run();
    void Serve(const Request& request);
    std::unique_ptr<SampleSupply> SupplyFrom(LONGLONG time);
    void DeliverAll(const Request& request);
    void Connect();
    HRESULT StartThread();
    void TakeFilm(std::shared_ptr<const AsfFilm> film);
    bool IsWanted(const Request& request);
    bool AwaitTime(const Request& request, LONGLONG time);
    LONGLONG PlayedTime(const Request& request) const;

    std::string address_;  ///< of films that come over the network
    std::unique_ptr<NetFilm> net_;
    std::atomic<bool> isGivenUp_ = false;
    std::shared_ptr<const AsfFilm> film_;
    ComPtr<IWMReaderCallback> callback_;
    ComPtr<IWMReaderCallbackAdvanced> clockCallback_;
    void* context_ = nullptr;
    std::vector<Output> outputs_;

    Lock lock_;  // of all that follows
    Request wanted_;
    int stopped_ = 0;  ///< the number of the last request that was ended
    bool isClosing_ = false;
    bool hasUserClock_ = false;
    LONGLONG clock_ = 0;  ///< what begins before it may come
    bool isPaused_ = false;
    LONGLONG playedTime_ = 0;  ///< when it went on last
    std::int64_t playedSince_ = 0;
    UniqueHandle wake_;
    UniqueHandle thread_;
};

HRESULT Reader::Open(LPCWSTR path, IWMReaderCallback* callback, void* context) {
    if (callback_) return E_UNEXPECTED;
    const std::string name = FromWide(path);
    address_ = NetFilm::IsAddress(name) ? name : std::string();
    std::shared_ptr<const AsfFilm> film;
    if (address_.empty())
        if (const HRESULT hr = OpenFilm(name, &film); FAILED(hr)) return hr;
    callback_ = ComPtr(callback);
    clockCallback_ = callback_.As<IWMReaderCallbackAdvanced>();
    context_ = context;
    isClosing_ = isGivenUp_ = false;
    // Connections take their time: that is reported from the other thread.
    if (!address_.empty()) return StartThread();
    TakeFilm(std::move(film));
    callback_->OnStatus(WMT_OPENED, S_OK, nullptr, context_);
    return S_OK;
}

void Reader::TakeFilm(std::shared_ptr<const AsfFilm> film) {
    film_ = std::move(film);
    header_ = film_->header;
    outputs_ = std::vector<Output>(film_->tracks.size());
}

void Reader::Connect() {
    callback_->OnStatus(WMT_CONNECTING, S_OK, nullptr, context_);
    try {
        net_ = std::make_unique<NetFilm>(address_, isGivenUp_);
        TakeFilm(net_->Facts());
        callback_->OnStatus(WMT_OPENED, S_OK, nullptr, context_);
    } catch (const MediaFailure&) {
        callback_->OnStatus(WMT_END_OF_FILE, NS_E_FILE_OPEN_FAILED, nullptr, context_);
    }
}

HRESULT Reader::Close() {
    if (!callback_) return S_OK;
    {
        std::lock_guard guard(lock_);
        isClosing_ = isGivenUp_ = true;
    }
    SetEvent(wake_.get());
    if (thread_) WaitForSingleObject(thread_.get(), INFINITE);
    thread_.reset();
    outputs_.clear();
    net_.reset();
    film_.reset();
    clockCallback_.Reset();
    const ComPtr<IWMReaderCallback> callback = std::move(callback_);
    callback->OnStatus(WMT_CLOSED, S_OK, nullptr, context_);
    return S_OK;
}

HRESULT Reader::GetOutputProps(DWORD output, WM_OUTPUT_PROPS* properties) {
    if (output >= GetOutputCount()) return E_INVALIDARG;
    *properties = film_->tracks[output].output;
    return S_OK;
}

HRESULT Reader::GetStream(DWORD index, WM_STREAM_CONFIG* stream) {
    if (index >= GetOutputCount()) return E_INVALIDARG;
    const AsfTrack& track = film_->tracks[index];
    *stream = {.number = track.stream.number, .bitrate = RateOf(track.stream), .isSound = track.output.isSound};
    if (stream->isSound) {
        std::memcpy(&stream->sound, track.stream.format.data(), sizeof stream->sound);
        return S_OK;
    }
    BITMAPINFOHEADER picture;
    std::memcpy(&picture, track.stream.format.data(), sizeof picture);
    stream->compression = picture.biCompression;
    stream->width = track.output.picture.biWidth;
    stream->height = track.output.picture.biHeight;
    stream->averageTime = track.output.averageTime;
    if (track.stream.bufferWindow) stream->bufferWindow = track.stream.bufferWindow;
    stream->bitrate = PictureRate(track.stream);
    stream->keyFrameSpacing = track.keyFrameSpacing;
    return S_OK;
}

/// What the other streams leave. Of films that were only packed anew, the header may know nothing but the sound, and
/// many encoders write down the rate that they aimed at: a film that keeps to it would lose most of the pictures.
DWORD Reader::PictureRate(const AsfStream& pictures) const {
    const AsfHeader& header = film_->header;
    DWORD others = 0;
    for (const AsfStream& stream : header.streams)
        if (stream.number != pictures.number) others += RateOf(stream);
    const DWORD left = header.properties.bitrate > others ? header.properties.bitrate - others : 0;
    const DWORD stated = pictures.bitrate ? pictures.bitrate : left;
    const double seconds = static_cast<double>(header.Duration()) / UnitsPerSecond;
    const double bits = (static_cast<double>(header.properties.fileSize) - static_cast<double>(header.size)) * 8;
    const double taken = seconds > 0 ? std::clamp(bits / seconds - others, 0.0, 1e9) : 0;
    // Packets add some percent, and some kilobits where they are hardly filled.
    return taken > stated * 1.1 + 10'000 ? static_cast<DWORD>(taken) : stated;
}

HRESULT Reader::Start(LONGLONG time, LONGLONG, float rate, void* context) {
    if (!film_) return E_UNEXPECTED;
    std::lock_guard guard(lock_);
    wanted_ = {wanted_.number + 1, std::max<LONGLONG>(time, 0), rate > 0 ? rate : 1, context};
    isPaused_ = false;
    SetEvent(wake_.get());
    return thread_ ? S_OK : StartThread();
}

HRESULT Reader::StartThread() {
    thread_.reset(CreateThread(
        nullptr, 0,
        [](void* self) -> DWORD {
            static_cast<Reader*>(self)->Run();
            return 0;
        },
        this, 0, nullptr));
    return thread_ ? S_OK : E_OUTOFMEMORY;
}

HRESULT Reader::Stop() {
    std::lock_guard guard(lock_);
    stopped_ = wanted_.number;
    SetEvent(wake_.get());
    return S_OK;
}

HRESULT Reader::SetPaused(bool isPaused) {
    std::lock_guard guard(lock_);
    if (isPaused_ == isPaused) return S_OK;
    playedTime_ = PlayedTime(wanted_);
    playedSince_ = MonotonicNanoseconds();
    isPaused_ = isPaused;
    SetEvent(wake_.get());
    return S_OK;
}

HRESULT Reader::SetUserProvidedClock(BOOL isUserProvided) {
    std::lock_guard guard(lock_);
    hasUserClock_ = isUserProvided && clockCallback_;
    return hasUserClock_ == (isUserProvided != FALSE) ? S_OK : E_INVALIDARG;
}

HRESULT Reader::DeliverTime(LONGLONG time) {
    std::lock_guard guard(lock_);
    clock_ = time;
    SetEvent(wake_.get());
    return S_OK;
}

HRESULT Reader::SetStreamsSelected(DWORD output, BOOL isSelected) {
    if (output >= outputs_.size()) return E_INVALIDARG;
    outputs_[output].isSelected = isSelected != FALSE;
    return S_OK;
}

/// Files are always there.
HRESULT Reader::GetBufferProgress(DWORD* percent) {
    *percent = 100;
    return S_OK;
}

// ---- The thread that delivers, from the first Start to Close

void Reader::Run() {
    if (!address_.empty()) Connect();
    int served = 0;
    for (;;) {
        Request request;
        {
            std::lock_guard guard(lock_);
            if (isClosing_) return;
            request = wanted_;
        }
        if (request.number != served) {
            served = request.number;
            Serve(request);
        } else {
            WaitForSingleObject(wake_.get(), INFINITE);
        }
    }
}

bool Reader::IsWanted(const Request& request) {
    std::lock_guard guard(lock_);
    return !isClosing_ && wanted_.number == request.number && stopped_ < request.number;
}

void Reader::Serve(const Request& request) {
    {
        std::lock_guard guard(lock_);
        clock_ = playedTime_ = request.time;
        playedSince_ = MonotonicNanoseconds();
    }
    callback_->OnStatus(WMT_STARTED, S_OK, nullptr, request.context);
    HRESULT result = S_OK;
    if (header_.isProtected) {
        callback_->OnStatus(WMT_NO_RIGHTS, S_OK, header_.licenceAddress.c_str(), request.context);
    } else {
        try {
            DeliverAll(request);
        } catch (const MediaFailure& failure) {
            result = ResultOf(failure);
            if (failure.code == AVERROR_DECODER_NOT_FOUND)
                callback_->OnStatus(WMT_MISSING_CODEC, result, nullptr, request.context);
        }
    }
    callback_->OnStatus(IsWanted(request) ? WMT_END_OF_FILE : WMT_STOPPED, result, nullptr, request.context);
}

std::unique_ptr<SampleSupply> Reader::SupplyFrom(LONGLONG time) {
    if (net_) return net_->Play(time);
    auto supply = std::make_unique<FileSupply>();
    for (DWORD i = 0; i < outputs_.size(); ++i) {
        if (!outputs_[i].isSelected) continue;
        if (!outputs_[i].decoder) outputs_[i].decoder = AsfDecoder::Open(film_, i);
        supply->Add(i, *outputs_[i].decoder, time);
    }
    return supply;
}

void Reader::DeliverAll(const Request& request) {
    std::unique_ptr<SampleSupply> supply;
    const AsfSample* next = nullptr;
    DWORD output = 0;
    {
        const BufferingReport report(net_ ? callback_.Get() : nullptr, context_);
        supply = SupplyFrom(request.time);
        next = supply->Peek(&output);
    }
    for (; next && AwaitTime(request, next->time); next = supply->Peek(&output)) {
        const AsfSample sample = supply->Take();
        if (outputs_[output].isSelected)
            callback_->OnSample(output, sample.time, sample.duration, sample.buffer.Get(), request.context);
    }
}

/// Where a film stands that plays by itself.
LONGLONG Reader::PlayedTime(const Request& request) const {
    if (isPaused_) return playedTime_;
    return playedTime_ + static_cast<LONGLONG>(static_cast<double>(MonotonicNanoseconds() - playedSince_) / 100 *
                                               static_cast<double>(request.rate));
}

/// False when nobody wants the rest.
bool Reader::AwaitTime(const Request& request, LONGLONG time) {
    LONGLONG announced = -1;
    while (IsWanted(request)) {
        DWORD wait = INFINITE;
        LONGLONG clock = 0;
        {
            std::lock_guard guard(lock_);
            clock = hasUserClock_ ? clock_ : PlayedTime(request) + 1;
            if (time < clock) return true;
            if (!hasUserClock_ && !isPaused_) wait = static_cast<DWORD>((time - clock) / UnitsPerMs + 1);
        }
        // The time is set from inside the call. When it stays as it was, somebody else will set it.
        if (wait == INFINITE && clockCallback_ && std::exchange(announced, clock) != clock)
            clockCallback_->OnTime(clock, request.context);
        else
            WaitForSingleObject(wake_.get(), wait);
    }
    return false;
}

}  // namespace

HRESULT WMCreateReader(DWORD, IWMReader** reader) {
    *reader = new (std::nothrow) Reader;
    return *reader ? S_OK : E_OUTOFMEMORY;
}
