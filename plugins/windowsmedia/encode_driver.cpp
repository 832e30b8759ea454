#include "plugins/windowsmedia/encode_driver.h"

#include <algorithm>
#include <cstring>
#include <new>

#include "kernel/fileio/file_io_manager.h"
#include "kernel/image/pixeltype.h"
#include "kernel/runtime/results.h"
#include "kernel/ui/msgbox.h"
#include "platform/base/memory.h"
#include "platform/base/text.h"
#include "platform/base/time_units.h"
#include "platform/com/com.h"
#include "plugins/framework/summary_rows.h"
#include "plugins/windowsmedia/class_ids.h"
#include "plugins/windowsmedia/params.h"

namespace {

constexpr DWORD OnlyListed = 1;  ///< the filter of the private manager
constexpr LONG LongestRange = 2000;

/// Templates are chosen and edited as if a film like this were to be written.
struct UsualFilm {
    UsualFilm() { QvVideo_InitBitmapInfo(&picture, QVPIXEL_RGB24, 320, 240, nullptr, 0, nullptr); }

    WAVEFORMATEX sound{WAVE_FORMAT_PCM, 2, 44100, 176400, 4, 16, 0};
    BITMAPINFOHEADER picture{};
};

/// A file-IO manager that knows the one writer alone.
class DriverSession {
public:
    explicit DriverSession(bool hasVideo) : hasVideo_(hasVideo) {
        const CLSID format = hasVideo ? CLSID_WMVFileFormat : CLSID_WMAFileFormat;
        const CLSID writer = hasVideo ? CLSID_WMVRendererClass : CLSID_WMARendererClass;
        result_ = QvFileIOManager_CreateInstance(nullptr, InterfaceId<IQvFileIOManager>, manager_.OutVoid(), 0, &format,
                                                 1, OnlyListed);
        if (SUCCEEDED(result_)) result_ = manager_->GetRendererClassByID(renderer_.Out(), writer);
    }
    ~DriverSession() {
        renderer_.Reset();
        if (manager_) manager_->Uninitialize();
    }
    DriverSession(const DriverSession&) = delete;
    DriverSession& operator=(const DriverSession&) = delete;

    HRESULT Result() const { return result_; }
    IQvFileIOManager* Manager() const { return manager_.Get(); }
    IQvRenderFileClass* Renderer() const { return renderer_.Get(); }

    HRESULT Prepare(const QVWMF_DRIVER_SETTINGS& settings) {
        if (FAILED(result_)) return result_;
        const HRESULT hr = SetUsualInputs();
        return FAILED(hr) ? hr : ChooseTemplate(settings);
    }

private:
    HRESULT SetUsualInputs() {
        const UsualFilm film;
        const QVAUDIO_FORMAT_EXTRA soundExtra{};
        const QVVIDEO_FORMAT_EXTRA pictureExtra{sizeof pictureExtra, -1, 0, 0, 15.0, 1.0, {}};
        return manager_->SetRendererSourceFormat(renderer_->GetIndex(), &film.sound, 1, &soundExtra, &film.picture,
                                                 hasVideo_, &pictureExtra, 0);
    }

    /// By its name, or from the settings that came along.
    HRESULT ChooseTemplate(const QVWMF_DRIVER_SETTINGS& settings) {
        if (!*settings.templateName) return manager_->SelectTemplate(renderer_->GetIndex(), 0);
        HRESULT hr = manager_->ApplyTemplate(renderer_.Get(), FromWide(settings.templateName).c_str(), nullptr);
        if (SUCCEEDED(hr) || !settings.block) return hr;
        ComPtr<IStream> stream;
        hr = CreateStreamOnHGlobal(nullptr, TRUE, stream.Out());
        if (SUCCEEDED(hr)) hr = stream->Write(settings.block, settings.blockSize, nullptr);
        if (SUCCEEDED(hr)) hr = stream->Seek(0, STREAM_SEEK_SET, nullptr);
        if (SUCCEEDED(hr)) hr = renderer_->SelectTemplate(0);
        if (SUCCEEDED(hr)) hr = renderer_->LoadSettings(stream.Get());
        ComPtr<IStream> saved;
        if (SUCCEEDED(hr)) hr = CreateStreamOnHGlobal(nullptr, TRUE, saved.Out());
        if (SUCCEEDED(hr)) hr = renderer_->SaveSettings(saved.Get(), TRUE);
        if (SUCCEEDED(hr)) hr = saved->Seek(0, STREAM_SEEK_SET, nullptr);
        return SUCCEEDED(hr) ? manager_->SaveTemplate(renderer_.Get(), saved.Get(), 0) : hr;
    }

    bool hasVideo_;
    HRESULT result_;
    ComPtr<IQvFileIOManager> manager_;
    ComPtr<IQvRenderFileClass> renderer_;
};

/// What the host's plain sources have in common as streams.
template <typename Interface>
class DriverStream : public ComObject<Interface> {
public:
    HRESULT GetClass(IQvReadFileClass**) override { return E_NOTIMPL; }
    IQvReadFile* GetReadFile() override { return nullptr; }
    HRESULT GetFlags(DWORD*) override { return E_NOTIMPL; }
    HRESULT GetStreamId(DWORD*, LONG*, LONG*) override { return E_NOTIMPL; }
    HRESULT GetStart(LONGLONG*) override { return E_NOTIMPL; }
    HRESULT SetOwnerThread(DWORD) override { return E_NOTIMPL; }
    HRESULT Close() override { return E_NOTIMPL; }

protected:
    void* FindInterface(REFIID iid) override {
        if (iid == InterfaceId<IQvFileStream>) return static_cast<Interface*>(this);
        return ComObject<Interface>::FindInterface(iid);
    }
};

class WmDriverAudioSource final : public DriverStream<IQvAudioStream> {
public:
    explicit WmDriverAudioSource(IQvDriverAudioSource& source) : source_(source) {}

    HRESULT GetDuration(LONGLONG* duration) override {
        WAVEFORMATEX format;
        LONGLONG frames = 0;
        const HRESULT hr = GetFormat(&format, sizeof format, nullptr, nullptr, 0, nullptr);
        if (FAILED(hr) || FAILED(GetSampleCount(&frames))) return E_FAIL;
        *duration = frames * UnitsPerSecond / std::max<DWORD>(format.nSamplesPerSec, 1);
        return S_OK;
    }
    HRESULT GetSampleCount(LONGLONG* frames) override {
        DWORD count = 0;
        const HRESULT hr = source_.GetSampleCount(&count);
        *frames = count;
        return hr;
    }
    HRESULT GetFormat(WAVEFORMATEX* format, DWORD formatSize, DWORD* formatNeeded, QVAUDIO_FORMAT_EXTRA* extra,
                      DWORD extraSize, DWORD* extraNeeded) override {
        DWORD size = sizeof format_;
        if (format_.wBitsPerSample == 0)
            if (const HRESULT hr = source_.GetFormat(&format_, &size); FAILED(hr)) return hr;
        if (format && formatSize >= sizeof format_) *format = format_;
        if (formatNeeded) *formatNeeded = sizeof format_;
        if (extra && extraSize >= sizeof *extra) *extra = {sizeof *extra, 0, {}};
        if (extraNeeded) *extraNeeded = sizeof *extra;
        return S_OK;
    }
    HRESULT SetOutputFormat(const WAVEFORMATEX*, const QVAUDIO_FORMAT_EXTRA*) override { return E_NOTIMPL; }
    HRESULT GetFormatPointers(const WAVEFORMATEX**, const QVAUDIO_FORMAT_EXTRA**) override { return E_NOTIMPL; }
    HRESULT ReadSamples(LONGLONG position, void* buffer, DWORD frames, DWORD* framesRead) override {
        *framesRead = 0;
        const HRESULT hr = source_.Read(static_cast<DWORD>(position), buffer, frames, framesRead);
        return SUCCEEDED(hr) && *framesRead == 0 ? S_FALSE : hr;
    }
    HRESULT ReservedAudio1(DWORD_PTR, DWORD_PTR, DWORD_PTR) override { return E_NOTIMPL; }
    HRESULT ReservedAudio2(DWORD_PTR) override { return E_NOTIMPL; }

private:
    IQvDriverAudioSource& source_;
    WAVEFORMATEX format_{};
};

class WmDriverVideoSource final : public DriverStream<IQvVideoStream> {
public:
    explicit WmDriverVideoSource(IQvDriverVideoSource& source) : source_(source) {}

    HRESULT GetDuration(LONGLONG* duration) override {
        double rate = 0;
        LONGLONG frames = 0;
        if (FAILED(GetFrameRate(&rate)) || FAILED(GetFrameCount(&frames)) || rate <= 0) return E_FAIL;
        *duration = TimeOfCount(frames, rate);
        return S_OK;
    }
    HRESULT QueryCodec() override { return E_NOTIMPL; }
    HRESULT GetFrameRate(double* rate) override { return source_.GetFrameRate(rate); }
    HRESULT GetFrameCount(LONGLONG* frames) override {
        const HRESULT hr = source_.GetFrameCount(&count_);
        *frames = count_;
        return hr;
    }
    HRESULT GetFormat(BITMAPINFO* format, DWORD formatSize, DWORD* formatNeeded, QVVIDEO_FORMAT_EXTRA* extra,
                      DWORD extraSize, DWORD* extraNeeded) override {
        if (size_ == 0) {
            DWORD size = sizeof format_;
            double rate = 0;
            HRESULT hr = source_.GetFormat(reinterpret_cast<BITMAPINFO*>(format_), &size);
            if (SUCCEEDED(hr)) hr = source_.GetFrameRate(&rate);
            if (FAILED(hr)) return hr;
            size_ = std::min<DWORD>(std::max<DWORD>(size, sizeof(BITMAPINFOHEADER)), sizeof format_);
            extra_ = {sizeof extra_, -1, 0, -1, rate, 1.0, {}};
        }
        if (format && formatSize >= size_) std::memcpy(format, format_, size_);
        if (formatNeeded) *formatNeeded = size_;
        if (extra && extraSize >= sizeof extra_) *extra = extra_;
        if (extraNeeded) *extraNeeded = sizeof extra_;
        return S_OK;
    }
    HRESULT ReadFrame(LONGLONG frame, void** bits, LONG* pitch, const BITMAPINFO** format,
                      const QVVIDEO_FORMAT_EXTRA** extra, LONGLONG* delivered, DWORD,
                      const QVVIDEO_COMPRESSED_FORMAT*) override {
        if (frame >= count_) return S_FALSE;
        if (pitch) *pitch = 0;
        if (format) *format = reinterpret_cast<const BITMAPINFO*>(format_);
        if (extra) *extra = &extra_;
        if (delivered) *delivered = frame;
        return source_.GetFrame(static_cast<DWORD>(frame), bits);
    }
    HRESULT UnlockFrame(DWORD) override { return S_OK; }
    HRESULT ReservedVideo(DWORD_PTR, DWORD_PTR, DWORD_PTR) override { return E_NOTIMPL; }
    HRESULT GetCompressedFormat(const QVVIDEO_COMPRESSED_FORMAT**, DWORD*) override { return E_NOTIMPL; }
    HRESULT GetCompressedFrameInfo(LONGLONG, void**) override { return E_NOTIMPL; }
    HRESULT ReadCompressed(DWORD_PTR, DWORD_PTR) override { return E_NOTIMPL; }
    HRESULT GetAspect(double* aspect) override {
        *aspect = 1.0;
        return S_OK;
    }

private:
    IQvDriverVideoSource& source_;
    alignas(8) BYTE format_[1064]{};
    DWORD size_ = 0;
    DWORD count_ = 0;
    QVVIDEO_FORMAT_EXTRA extra_{};
};

/// The host's texts by their numbers.
class CSummaryAdapter final : public SummaryRows {
public:
    explicit CSummaryAdapter(IQvDriverMetadata& source) {
        constexpr std::pair<DWORD, LONG> Texts[] = {{FourCC("IART"), 1},  {FourCC("ICMT"), 3},  {FourCC("ICOP"), 4},
                                                    {FourCC("IENG"), 9},  {FourCC("IGNR"), 10}, {FourCC("INAM"), 14},
                                                    {FourCC("ISBJ"), 17}, {FourCC("ISRC"), 20}};
        for (const auto& [id, index] : Texts) {
            WCHAR text[1024]{};
            if (SUCCEEDED(source.GetText(index, text, static_cast<LONG>(std::size(text)))) && *text)
                texts.push_back({id, text});
        }
        LONG count = 0;
        if (FAILED(source.GetMarkerCount(&count))) count = 0;
        for (LONG i = 0; i < count; ++i)
            if (QVWMF_DRIVER_MARKER marker{}; SUCCEEDED(source.GetMarker(i, &marker)))
                markers.push_back({marker.time * UnitsPerMs, 0, false, marker.name});
        if (FAILED(source.GetCommandCount(&count))) count = 0;
        for (LONG i = 0; i < count; ++i)
            if (QVWMF_DRIVER_COMMAND command{}; SUCCEEDED(source.GetCommand(i, &command)))
                commands.push_back({command.time * UnitsPerMs, command.type, command.parameter});
    }
};

class WmDriverSink final : public ComObject<IQvRenderSink> {
public:
    explicit WmDriverSink(IQvDriverProgress* progress) : progress_(progress) {}

    HRESULT BeginPass(LPCWSTR, LONGLONG total) override { return Begin(total); }
    HRESULT SetStatusText(LPCWSTR) override { return S_OK; }
    HRESULT Begin(LONGLONG total) override {
        total_ = std::max<LONGLONG>(total, 1);
        range_ = total < INT32_MAX ? static_cast<LONG>(total) : LongestRange;
        if (progress_) progress_->Begin(range_);
        return S_OK;
    }
    HRESULT Progress(LONGLONG position) override {
        const auto place = static_cast<LONG>(static_cast<double>(position) / static_cast<double>(total_) * range_);
        isCancelled_ |= progress_ && progress_->Progress(place);
        return isCancelled_ ? QV_E_CANCELLED : S_OK;
    }
    HRESULT IsCancelled() override { return isCancelled_ ? S_OK : S_FALSE; }
    HRESULT ReservedSink(DWORD_PTR) override { return S_OK; }

private:
    IQvDriverProgress* progress_;
    LONGLONG total_ = 1;
    LONG range_ = 0;
    bool isCancelled_ = false;
};

/// The class's settings as the record keeps them.
HRESULT KeepSettings(IQvRenderFileClass& renderer, bool asBlock, QVWMF_DRIVER_SETTINGS* settings) {
    QVRENDER_SETTINGS* chosen = nullptr;
    HRESULT hr = renderer.GetSettings(&chosen);
    if (FAILED(hr)) return hr;
    if (WMParamsOf(chosen)) {
        lstrcpynW(settings->templateName, chosen->name, static_cast<int>(std::size(settings->templateName)));
        CoTaskMemFree(std::exchange(settings->block, nullptr));
        settings->blockSize = 0;
    }
    renderer.FreeSettings(chosen);
    if (!asBlock) return S_OK;
    ComPtr<IStream> stream;
    HGLOBAL block = nullptr;
    hr = CreateStreamOnHGlobal(nullptr, TRUE, stream.Out());
    if (SUCCEEDED(hr)) hr = renderer.SaveSettings(stream.Get(), FALSE);
    if (SUCCEEDED(hr)) hr = GetHGlobalFromStream(stream.Get(), &block);
    if (FAILED(hr)) return hr;
    const std::size_t size = GlobalSize(block);
    settings->block = CoTaskMemAlloc(size);
    if (!settings->block) return E_OUTOFMEMORY;
    std::memcpy(settings->block, GlobalLock(block), size);
    GlobalUnlock(block);
    settings->blockSize = static_cast<DWORD>(size);
    return S_OK;
}

}  // namespace

CWMEncodeDriver::CWMEncodeDriver() { QvMsgBoxSetAppData(PlugInModule(), nullptr, "Windows Media Plug-In"); }

HRESULT CWMEncodeDriver::EditSettings(HWND parent, QVWMF_DRIVER_SETTINGS* settings) {
    const bool hasVideo = settings->hasVideo != 0;
    DriverSession session(hasVideo);
    if (const HRESULT hr = session.Prepare(*settings); FAILED(hr)) return hr;
    IQvFileIOManager& manager = *session.Manager();
    const LONG renderer = session.Renderer()->GetIndex();
    LONG index = 0, count = 0;
    manager.GetTemplateCount(renderer, &count);
    for (LONG i = 0; i < count; ++i) {
        WCHAR name[1024]{};
        manager.GetTemplateName(renderer, i, name, static_cast<LONG>(std::size(name)));
        if (std::u16string_view(name) == settings->templateName) index = i;
    }
    // For the pages: what they are to fit, and the highest sampling rate and bits.
    const UsualFilm film;
    const HRESULT hr =
        manager.EditTemplates(renderer, parent, &index, reinterpret_cast<DWORD_PTR>(&film.sound),
                              reinterpret_cast<DWORD_PTR>(&film.picture), 96000, 16, 1, 1, hasVideo, nullptr);
    if (hr != S_OK) return hr;
    LONG presets = 0;
    session.Renderer()->TemplateCount(&presets);
    return KeepSettings(*session.Renderer(), (settings->flags & 1) && index >= presets, settings);
}

HRESULT CWMEncodeDriver::Encode(LPCWSTR path, IQvDriverVideoSource* video, IQvDriverAudioSource* audio,
                                IQvDriverMetadata* metadata, IQvDriverProgress* progress,
                                QVWMF_DRIVER_SETTINGS* settings) {
    DriverSession session(settings->hasVideo != 0);
    if (const HRESULT hr = session.Prepare(*settings); FAILED(hr)) return hr;
    ComPtr<IQvRenderFile> file;
    HRESULT hr = session.Renderer()->CreateInstance(file.Out(), path, 0, nullptr);
    if (FAILED(hr)) return hr;
    LONG index = 0;
    if (audio) hr = file->AddSource(ComPtr<IQvFileStream>::Adopt(new WmDriverAudioSource(*audio)).Get(), index++);
    if (SUCCEEDED(hr) && video)
        hr = file->AddSource(ComPtr<IQvFileStream>::Adopt(new WmDriverVideoSource(*video)).Get(), index);
    if (SUCCEEDED(hr) && metadata)
        hr = file->SetSummary(ComPtr<IQvSummaryInfo>::Adopt(new CSummaryAdapter(*metadata)).Get());
    return SUCCEEDED(hr) ? file->Render(ComPtr<IQvRenderSink>::Adopt(new WmDriverSink(progress)).Get()) : hr;
}

HRESULT CWMEncodeDriver::CountTemplates(BOOL builtInOnly, BOOL hasVideo, LONG* count) {
    const DriverSession session(hasVideo != FALSE);
    if (FAILED(session.Result())) return session.Result();
    return builtInOnly ? session.Renderer()->TemplateCount(count)
                       : session.Manager()->GetTemplateCount(session.Renderer()->GetIndex(), count);
}

HRESULT CWMEncodeDriver::ListTemplates(BOOL builtInOnly, BOOL hasVideo, QVWMF_DRIVER_TEMPLATE* templates, LONG capacity,
                                       LONG* count) {
    const DriverSession session(hasVideo != FALSE);
    const LONG wanted = std::min(std::exchange(*count, 0), capacity);
    if (FAILED(session.Result())) return session.Result();
    IQvRenderFileClass& renderer = *session.Renderer();
    IQvFileIOManager& manager = *session.Manager();
    const LONG index = renderer.GetIndex();
    for (LONG i = 0; i < wanted; *count = ++i) {
        QVWMF_DRIVER_TEMPLATE& row = templates[i] = {};
        HRESULT hr =
            builtInOnly ? renderer.TemplateName(i, row.name, 260) : manager.GetTemplateName(index, i, row.name, 260);
        if (hr == S_OK)
            hr = builtInOnly ? renderer.TemplateDescription(i, row.description, 1024)
                             : manager.GetTemplateDescription(index, i, row.description, 1024);
        if (hr != S_OK) return hr;
    }
    return S_OK;
}
