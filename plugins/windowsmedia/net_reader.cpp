#include "plugins/windowsmedia/net_reader.h"

#include <algorithm>
#include <cstring>
#include <new>

#include "kernel/runtime/results.h"
#include "platform/base/system.h"
#include "platform/base/text.h"
#include "plugins/framework/server.h"
#include "plugins/windowsmedia/class_ids.h"
#include "plugins/windowsmedia/summary.h"

namespace {

constexpr UINT ExtensionsText = 446;
constexpr UINT ProtocolsText = 61296;
constexpr UINT BufferingPeriod = 1000;
constexpr UINT BufferingResolution = 100;

}  // namespace

// ---- The class

HRESULT CWMNetReadClass::SetCallback(IQvNetReadCallback* callback) {
    callback_ = ComPtr(callback);
    return S_OK;
}

HRESULT CWMNetReadClass::CreateInstance(IQvNetReadFile** instance, LPCWSTR url, HANDLE cancelEvent) {
    *instance = nullptr;
    auto made = ComPtr<IQvNetReadFile>::Adopt(new (std::nothrow) CWMNetReadFile);
    if (!made) return E_OUTOFMEMORY;
    if (const HRESULT hr = made->SetURL(url); FAILED(hr)) return hr;
    if (callback_) made->SetCallback(callback_.Get());
    callback_.Reset();
    const HRESULT hr = made->Open(0, cancelEvent);
    if (SUCCEEDED(hr)) *instance = made.Detach();
    return hr;
}

HRESULT CWMNetReadClass::GetClassID(CLSID* clsid) {
    *clsid = CLSID_WMNetReaderClass;
    return S_OK;
}

HRESULT CWMNetReadClass::GetStrings(LPWSTR title, LONG titleSize, LPWSTR extensions, LONG extensionsSize,
                                    LPWSTR protocols, LONG protocolsSize, LPWSTR typeName, LONG typeNameSize) {
    PutText(WidePlugInText(415), title, titleSize);
    PutText(WidePlugInText(ExtensionsText), extensions, extensionsSize);
    PutText(WidePlugInText(ProtocolsText), protocols, protocolsSize);
    PutText(WidePlugInText(440), typeName, typeNameSize);
    return S_OK;
}

// ---- The streams

/// Belongs to its address, where references to it are counted.
class NetStream {
public:
    virtual ~NetStream() = default;
    virtual IUnknown* Object() = 0;
    /// For an address that is opened again. False when the stream is of another kind.
    virtual bool Renew(const WM_OUTPUT_PROPS& output) = 0;
    virtual HRESULT Deliver(LONGLONG time, const BYTE* data, DWORD bytes) = 0;
};

namespace {

template <typename Interface, typename Sink, DWORD Kind>
class NetStreamBase : public NetStream, public ComObject<Interface> {
public:
    NetStreamBase(IQvNetReadFile& file, LONG number, const WM_OUTPUT_PROPS& output)
        : output_(output), file_(file), number_(number) {}

    IUnknown* Object() override { return static_cast<Interface*>(this); }
    bool Renew(const WM_OUTPUT_PROPS& output) override {
        output_ = output;
        return output.isSound == (Kind == QVSTREAM_AUDIO);
    }
    ULONG AddRef() override { return file_.AddRef(); }
    ULONG Release() override { return file_.Release(); }
    HRESULT GetStreamId(DWORD* kind, LONG* number) override {
        if (kind) *kind = Kind;
        if (number) *number = number_;
        return S_OK;
    }
    HRESULT GetDuration(LONGLONG* duration) override { return file_.GetDuration(duration); }
    HRESULT Close() override { return SetSink(nullptr); }
    HRESULT SetSink(Sink* sink) override {
        std::lock_guard guard(lock_);
        sink_ = sink;
        return S_OK;
    }

protected:
    void* FindInterface(REFIID iid) override {
        if (iid == InterfaceId<IQvNetReadFile>) return static_cast<Interface*>(this);
        return ComObject<Interface>::FindInterface(iid);
    }
    /// Nobody takes the sink away in the middle of a call.
    template <typename Call>
    HRESULT WithSink(const Call& call) {
        std::lock_guard guard(lock_);
        return sink_ ? call(*sink_) : S_OK;
    }

    WM_OUTPUT_PROPS output_;

private:
    IQvNetReadFile& file_;
    const LONG number_;
    Lock lock_;
    Sink* sink_ = nullptr;
};

class NetAudioStream final : public NetStreamBase<IQvNetAudioStream, IQvNetAudioSink, QVSTREAM_AUDIO> {
public:
    using NetStreamBase::NetStreamBase;

    HRESULT GetFormat(WAVEFORMATEX* format, DWORD size, DWORD* needed) override {
        if (needed) *needed = sizeof *format;
        if (format && size < sizeof *format) return E_OUTOFMEMORY;
        if (format) *format = output_.sound;
        return S_OK;
    }
    HRESULT Deliver(LONGLONG time, const BYTE* data, DWORD bytes) override {
        return WithSink(
            [&](IQvNetAudioSink& sink) { return sink.OnSound(time, data, bytes / output_.sound.nBlockAlign); });
    }
};

class NetVideoStream final : public NetStreamBase<IQvNetVideoStream, IQvNetVideoSink, QVSTREAM_VIDEO> {
public:
    using NetStreamBase::NetStreamBase;

    HRESULT GetFormat(BITMAPINFO* format, DWORD size, DWORD* needed) override {
        if (needed) *needed = sizeof output_.picture;
        if (format && size < sizeof output_.picture) return E_OUTOFMEMORY;
        if (format) std::memcpy(format, &output_.picture, sizeof output_.picture);
        return S_OK;
    }
    HRESULT Deliver(LONGLONG time, const BYTE* data, DWORD bytes) override {
        return WithSink(
            [&](IQvNetVideoSink& sink) { return sink.OnPicture(time, &output_.picture, data, bytes, 0, 0); });
    }
};

}  // namespace

// ---- The address

/// What the runtime holds while the address is open: a reference to the file itself would keep that for ever.
class CWMNetReadFile::Delivery final : public ComObject<IWMReaderCallback> {
public:
    explicit Delivery(CWMNetReadFile& file) : file_(file) {}

    HRESULT OnStatus(WMT_STATUS status, HRESULT, const void*, void*) override { return file_.OnStatus(status); }
    HRESULT OnSample(DWORD output, LONGLONG time, LONGLONG, INSSBuffer* sample, void*) override {
        return file_.OnSample(output, time, *sample);
    }

private:
    CWMNetReadFile& file_;
};

CWMNetReadFile::CWMNetReadFile() : reported_(CreateEvent(nullptr, TRUE, FALSE, nullptr)) {}
CWMNetReadFile::~CWMNetReadFile() { Close(); }

HRESULT CWMNetReadFile::SetURL(LPCWSTR url) {
    if (!url || !*url) return E_INVALIDARG;
    url_ = url;
    const std::string text = FoldCase(FromWide(url_));
    const std::size_t dot = text.find_last_of('.');
    const std::string extension = dot == std::string::npos ? std::string() : text.substr(dot);
    hasKnownExtension_ = !extension.empty() && PlugInText(ExtensionsText).find(extension) != std::string::npos;
    return S_OK;
}

HRESULT CWMNetReadFile::Open(DWORD, HANDLE cancelEvent) {
    if (isOpened_) return S_OK;
    lacksCodec_ = false;
    ResetEvent(reported_.get());
    HRESULT hr = WMCreateReader(1, reader_.Out());
    const auto delivery = ComPtr<Delivery>::Adopt(new Delivery(*this));
    if (SUCCEEDED(hr)) hr = reader_->Open(url_.c_str(), delivery.Get(), nullptr);
    if (FAILED(hr)) {
        reader_.Reset();
        return hr;
    }
    const HANDLE handles[] = {reported_.get(), cancelEvent};
    const DWORD ended = WaitForMultipleObjects(cancelEvent ? 2 : 1, handles, FALSE, INFINITE);
    if (ended != WAIT_OBJECT_0 || !isOpened_) {
        CloseReader();
        return QV_E_OPEN;
    }
    hr = Gather();
    if (FAILED(hr)) {
        CloseReader();
        Tell(NetStatus::NoInformation);
    }
    return hr;
}

void CWMNetReadFile::CloseReader() {
    if (!reader_) return;
    reader_->Stop();
    reader_->Close();
    // Until then the runtime may begin to buffer.
    WatchBuffering(false);
    reader_.Reset();
    isOpened_ = isStarted_ = isPaused_ = false;
}

HRESULT CWMNetReadFile::Close() {
    CloseReader();
    return S_OK;
}

HRESULT CWMNetReadFile::Gather() {
    WMAttribute value;
    const auto header = reader_.As<IWMHeaderInfo>();
    if (const HRESULT hr = header->GetAttributeByName(0, u"Duration", &value); FAILED(hr)) return hr;
    duration_ = static_cast<LONGLONG>(value.AsNumber());
    bitrate_ = AttributeNumber(u"Bitrate");
    std::vector<WM_OUTPUT_PROPS> outputs(reader_->GetOutputCount());
    for (DWORD i = 0; i < outputs.size(); ++i) reader_->GetOutputProps(i, &outputs[i]);
    if (std::ranges::equal(streams_, outputs, [](auto& stream, auto& output) { return stream->Renew(output); }))
        return streams_.empty() ? E_FAIL : S_OK;
    std::ranges::move(streams_, std::back_inserter(formerStreams_));
    streams_.clear();
    for (const WM_OUTPUT_PROPS& output : outputs) {
        const auto number = static_cast<LONG>(streams_.size());
        if (output.isSound)
            streams_.push_back(std::make_unique<NetAudioStream>(*this, number, output));
        else
            streams_.push_back(std::make_unique<NetVideoStream>(*this, number, output));
    }
    return S_OK;
}

DWORD CWMNetReadFile::AttributeNumber(LPCWSTR name) const {
    WMAttribute value;
    const bool isThere = reader_ && SUCCEEDED(reader_.As<IWMHeaderInfo>()->GetAttributeByName(0, name, &value));
    return isThere ? static_cast<DWORD>(value.AsNumber()) : 0;
}

HRESULT CWMNetReadFile::SetRate(double rate) {
    rate_ = rate;
    return S_OK;
}

BOOL CWMNetReadFile::IsSeekable() { return isOpened_ && AttributeNumber(u"Seekable"); }

HRESULT CWMNetReadFile::Start(LONGLONG start, DWORD_PTR, DWORD_PTR, LONGLONG* actualStart) {
    if (!reader_) return S_OK;
    if (const HRESULT hr = reader_->Start(start, 0, static_cast<float>(rate_), nullptr); FAILED(hr)) return hr;
    isPaused_ = false;
    if (actualStart) *actualStart = start;
    return S_OK;
}

HRESULT CWMNetReadFile::Stop() { return reader_ && isStarted_ ? reader_->Stop() : S_OK; }

HRESULT CWMNetReadFile::PauseResume(DWORD) {
    if (!reader_) return S_OK;
    isPaused_ = !isPaused_;
    return isPaused_ ? reader_->Pause() : reader_->Resume();
}

HRESULT CWMNetReadFile::SetCallback(IQvNetReadCallback* callback) {
    callback_ = ComPtr(callback);
    return S_OK;
}

HRESULT CWMNetReadFile::GetDuration(LONGLONG* duration) {
    *duration = duration_;
    return isOpened_ ? S_OK : E_FAIL;
}

HRESULT CWMNetReadFile::GetStreamCount(LONG* count) {
    *count = static_cast<LONG>(streams_.size());
    return streams_.empty() ? E_FAIL : S_OK;
}

HRESULT CWMNetReadFile::GetStreamType(DWORD* type) {
    *type = 0;
    DWORD kind = 0;
    for (LONG i = 0; SUCCEEDED(GetStreamKind(i, &kind)); ++i) *type |= kind;
    return isOpened_ ? S_OK : E_FAIL;
}

HRESULT CWMNetReadFile::GetStreamKind(LONG stream, DWORD* kind) {
    if (streams_.empty()) return E_FAIL;
    if (stream < 0 || static_cast<std::size_t>(stream) >= streams_.size()) return E_INVALIDARG;
    const ComPtr<IUnknown> object(streams_[static_cast<std::size_t>(stream)]->Object());
    *kind = object.As<IQvNetAudioStream>() ? QVSTREAM_AUDIO : QVSTREAM_VIDEO;
    return S_OK;
}

HRESULT CWMNetReadFile::GetStreamInfo(void* out, DWORD size, LONG stream, LONG kind) {
    if (stream < 0 || static_cast<std::size_t>(stream) >= streams_.size()) return E_INVALIDARG;
    if (kind != QVINFO_BYTERATE || size < sizeof(LONGLONG)) return S_FALSE;
    const LONGLONG rate = bitrate_ / 8;
    std::memcpy(out, &rate, sizeof rate);
    return S_OK;
}

/// Sizes are bytes. What isn't there leaves an empty text.
HRESULT CWMNetReadFile::GetAttributeText(DWORD id, LPWSTR out, LONG* size) {
    const auto field = std::ranges::find(WMTextFields, id, &WMTextField::id);
    if (field == std::end(WMTextFields) || id == FourCC("IENG") || id == FourCC("ISBJ")) return S_FALSE;
    if (!reader_) return QV_E_OPEN;
    if (out && *size >= static_cast<LONG>(sizeof(WCHAR))) *out = 0;
    WMAttribute value;
    if (FAILED(reader_.As<IWMHeaderInfo>()->GetAttributeByName(0, field->attribute, &value)) || value.value.empty())
        return S_OK;
    if (value.type != WMT_ATTR_DATATYPE::String) return E_FAIL;
    const std::u16string text = value.AsText();
    if (out) PutText(text, out, *size / static_cast<LONG>(sizeof(WCHAR)));
    const auto bytes = static_cast<LONG>((text.size() + 1) * sizeof(WCHAR));
    *size = out ? std::min(*size, bytes) : bytes;
    return S_OK;
}

HRESULT CWMNetReadFile::GetStream(IUnknown** stream, LONG number) {
    *stream = nullptr;
    if (number < 0 || static_cast<std::size_t>(number) >= streams_.size()) return E_NOINTERFACE;
    *stream = ComPtr<IUnknown>(streams_[static_cast<std::size_t>(number)]->Object()).Detach();
    return S_OK;
}

// ---- On the runtime's threads

void CWMNetReadFile::Tell(NetStatus status, const void* data, DWORD size) {
    if (callback_) callback_->OnStatus(static_cast<DWORD>(status), data, size);
}

/// Says once a second how much has come.
void CWMNetReadFile::WatchBuffering(bool isWatched) {
    if (const UINT timer = std::exchange(bufferingTimer_, 0)) timeKillEvent(timer);
    if (!isWatched) return;
    bufferingTimer_ = timeSetEvent(
        BufferingPeriod, BufferingResolution,
        [](UINT, UINT, DWORD_PTR user, DWORD_PTR, DWORD_PTR) {
            auto& self = *reinterpret_cast<CWMNetReadFile*>(user);
            DWORD percent = 0;
            if (SUCCEEDED(self.reader_.As<IWMReaderAdvanced>()->GetBufferProgress(&percent)))
                self.Tell(NetStatus::Buffering, &percent, sizeof percent);
        },
        reinterpret_cast<DWORD_PTR>(this), TIME_PERIODIC);
}

HRESULT CWMNetReadFile::OnSample(DWORD output, LONGLONG time, INSSBuffer& sample) {
    if (output >= streams_.size()) return E_UNEXPECTED;
    BYTE* data = nullptr;
    DWORD length = 0;
    const HRESULT hr = sample.GetBufferAndLength(&data, &length);
    return FAILED(hr) ? hr : streams_[output]->Deliver(time, data, length);
}

HRESULT CWMNetReadFile::OnStatus(WMT_STATUS status) {
    const auto tellUnlessSilent = [&](NetStatus code) {
        if (!lacksCodec_) Tell(code);
    };
    switch (status) {
        case WMT_OPENED:
            isOpened_ = true;
            Tell(NetStatus::Opened);
            SetEvent(reported_.get());
            break;
        case WMT_BUFFERING_START:
            tellUnlessSilent(NetStatus::Buffering);
            WatchBuffering(true);
            break;
        case WMT_BUFFERING_STOP:
            WatchBuffering(false);
            tellUnlessSilent(NetStatus::BufferingEnd);
            break;
        case WMT_END_OF_FILE:
            if (hasKnownExtension_ && isStarted_.exchange(false))
                tellUnlessSilent(NetStatus::Ended);
            else
                Tell(NetStatus::LiveEnded);
            SetEvent(reported_.get());
            break;
        case WMT_LOCATING:
            Tell(NetStatus::Locating);
            break;
        case WMT_CONNECTING:
            Tell(NetStatus::Connecting);
            break;
        case WMT_NO_RIGHTS:
        case WMT_ACQUIRE_LICENSE:
        case WMT_INDIVIDUALIZE:
        case WMT_NEEDS_INDIVIDUALIZATION:
        case WMT_NO_RIGHTS_EX:
            Tell(NetStatus::NoRights);
            break;
        case WMT_MISSING_CODEC:
            Tell(NetStatus::MissingCodec);
            lacksCodec_ = true;
            if (reader_) reader_->Stop();
            break;
        case WMT_STARTED:
            tellUnlessSilent(NetStatus::Started);
            isStarted_ = true;
            break;
        case WMT_STOPPED:
            if (isStarted_.exchange(false)) tellUnlessSilent(NetStatus::Ended);
            break;
        case WMT_NEW_METADATA:
            Tell(NetStatus::NewMetadata);
            break;
        case WMT_SOURCE_SWITCH:
            Tell(NetStatus::SourceSwitch);
            Start(0, 0, 0, nullptr);
            break;
        default:
            break;
    }
    return S_OK;
}
