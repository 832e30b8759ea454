#include "plugins/mpeg1/encode.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "kernel/image/pixeltype.h"
#include "kernel/runtime/path.h"
#include "kernel/runtime/results.h"
#include "platform/base/file.h"
#include "plugins/mpeg1/stream_records.h"

namespace {

constexpr LONGLONG WholePass = 100;
constexpr LONGLONG UnitsPerSecond = 10'000'000;

int WriteData(const void* data, DWORD bytes, HANDLE file) {
    DWORD written = 0;
    return WriteFile(file, data, bytes, &written, nullptr) && written == bytes ? 0 : -1;
}

/// The pictures, repeated or left out so that they keep their time at the output's rate.
class PictureSource {
public:
    HRESULT Open(ComPtr<IQvVideoStream> stream, FrameRate rate) {
        stream_ = std::move(stream);
        rate_ = rate;
        if (!stream_) return S_OK;
        DWORD size = 0;
        HRESULT hr = stream_->GetFormat(nullptr, 0, &size, nullptr, 0, nullptr);
        if (FAILED(hr)) return hr;
        format_.resize(std::max<std::size_t>(size, sizeof(BITMAPINFOHEADER)));
        hr = stream_->GetFormat(reinterpret_cast<BITMAPINFO*>(format_.data()), size, &size, nullptr, 0, nullptr);
        if (SUCCEEDED(hr)) hr = stream_->GetFrameRate(&sourceRate_);
        if (SUCCEEDED(hr)) hr = stream_->GetFrameCount(&sourceFrames_);
        return FAILED(hr) ? hr : sourceRate_ > 0 ? S_OK : E_INVALIDARG;
    }

    explicit operator bool() const { return static_cast<bool>(stream_); }
    const BITMAPINFOHEADER* Format() const {
        return stream_ ? reinterpret_cast<const BITMAPINFOHEADER*>(format_.data()) : nullptr;
    }
    LONGLONG FrameCount() const {
        return static_cast<LONGLONG>(std::llround(static_cast<double>(sourceFrames_) / sourceRate_ * rate_.Value()));
    }

    /// Calls `use` with the bottom-up picture that shows at an output frame. S_FALSE behind the last one.
    template <typename Use>
    HRESULT WithFrame(LONGLONG frame, Use use) {
        const double time = static_cast<double>(frame) * rate_.denominator / rate_.numerator;
        const auto sourceFrame = static_cast<LONGLONG>(time * sourceRate_ + 0.001);
        void* bits = nullptr;
        LONG pitch = 0;
        HRESULT hr = stream_->ReadFrame(sourceFrame, &bits, &pitch, nullptr, nullptr, nullptr, 0, nullptr);
        if (hr != S_OK) return hr;
        hr = use(pitch < 0 ? TurnOver(static_cast<const BYTE*>(bits), -pitch) : bits);
        stream_->UnlockFrame(1);
        return hr;
    }

private:
    const void* TurnOver(const BYTE* bits, LONG pitch) {
        const LONG rows = std::abs(Format()->biHeight), rowBytes = PaddedRowSize(Format());
        turned_.resize(static_cast<std::size_t>(rows) * static_cast<std::size_t>(rowBytes));
        for (LONG row = 0; row < rows; ++row)
            std::memcpy(turned_.data() + static_cast<LONGLONG>(rows - 1 - row) * rowBytes,
                        bits + static_cast<LONGLONG>(row) * pitch, static_cast<std::size_t>(std::min(rowBytes, pitch)));
        return turned_.data();
    }

    ComPtr<IQvVideoStream> stream_;
    FrameRate rate_{0, 1};
    double sourceRate_ = 0;
    LONGLONG sourceFrames_ = 0;
    std::vector<BYTE> format_;
    std::vector<BYTE> turned_;
};

/// The sound, cut exactly where the frames of the output end.
class SoundSource {
public:
    HRESULT Open(ComPtr<IQvAudioStream> stream, FrameRate rate) {
        stream_ = std::move(stream);
        rate_ = rate;
        if (!stream_) return S_OK;
        DWORD size = 0;
        HRESULT hr = stream_->GetFormat(&format_, sizeof format_, &size, nullptr, 0, nullptr);
        if (SUCCEEDED(hr)) hr = stream_->GetSampleCount(&samples_);
        return FAILED(hr) ? hr : format_.nBlockAlign && format_.nSamplesPerSec ? S_OK : E_INVALIDARG;
    }

    explicit operator bool() const { return static_cast<bool>(stream_); }
    const WAVEFORMATEX* Format() const { return stream_ ? &format_ : nullptr; }
    bool HasEnded() const { return hasEnded_; }
    LONGLONG FrameCount() const {
        return static_cast<LONGLONG>(
            std::llround(static_cast<double>(samples_) / format_.nSamplesPerSec * rate_.Value()));
    }

    /// Fills `buffer` up to the end of an output frame. What the source lacks while pictures go on is silence.
    HRESULT ReadFrame(LONGLONG frame, bool isFilled, std::vector<BYTE>* buffer) {
        const double end =
            static_cast<double>(frame + 1) * format_.nSamplesPerSec * rate_.denominator / rate_.numerator;
        const auto wanted = static_cast<DWORD>(std::max<LONGLONG>(std::llround(end) - position_, 0));
        buffer->assign(std::size_t{wanted} * format_.nBlockAlign, format_.wBitsPerSample == 8 ? 128 : 0);
        DWORD got = 0;
        while (got < wanted && !hasEnded_) {
            DWORD read = 0;
            const HRESULT hr = stream_->ReadSamples(
                position_ + got, buffer->data() + std::size_t{got} * format_.nBlockAlign, wanted - got, &read);
            if (FAILED(hr)) return hr;
            got += read;
            hasEnded_ = hr == S_FALSE || read == 0;
        }
        if (!isFilled) buffer->resize(std::size_t{got} * format_.nBlockAlign);
        position_ += isFilled ? wanted : got;
        return S_OK;
    }

private:
    ComPtr<IQvAudioStream> stream_;
    FrameRate rate_{0, 1};
    WAVEFORMATEX format_{};
    LONGLONG samples_ = 0;
    LONGLONG position_ = 0;
    bool hasEnded_ = false;
};

std::string WithExtension(const std::string& path, const char* extension) {
    return path.substr(0, ExtensionStart(path)) + extension;
}

/// The files that a render writes. One program stream, sound alone, or both in files of their own.
struct OutputFiles {
    UniqueFile video, audio, system;
    std::string first;  ///< to which the side file belongs

    HRESULT Open(const std::string& path, bool separate, GoMotionOutput& output) {
        const bool hasVideo = output.videoFormat != nullptr, hasAudio = output.audioFormat != nullptr;
        HRESULT hr = S_OK;
        const auto create = [&](const std::string& name, UniqueFile& file) {
            file.reset(CreateFile(name.c_str(), GENERIC_WRITE, 0, nullptr, CREATE_ALWAYS, 0, nullptr));
            if (!file) hr = QV_E_CREATE;
            if (first.empty()) first = name;
        };
        if (separate) {
            if (hasVideo) create(WithExtension(path, ".m2v"), video);
            if (hasAudio) create(WithExtension(path, ".mp2"), audio);
        } else {
            create(path, hasVideo || !hasAudio ? system : audio);
        }
        output.writeVideo = output.writeAudio = WriteData;
        output.writeSystem = system ? WriteData : nullptr;  // with it, nothing else is written
        output.videoFile = video.get();
        output.audioFile = audio.get();
        output.systemFile = system.get();
        return hr;
    }
};

class Encoder {
public:
    Encoder() : context_(GoMotionCreateContext()) {}
    ~Encoder() {
        if (context_ != -1) GoMotionDeleteContext(context_);
    }
    Encoder(const Encoder&) = delete;
    Encoder& operator=(const Encoder&) = delete;

    explicit operator bool() const { return context_ != -1; }
    int Context() const { return context_; }

private:
    int context_;
};

/// Video CD sizes must be Video CDs, and DVD players look for a sequence header before each group.
void AdjustForSize(const BITMAPINFOHEADER& format, GOMOTION_VIDEO_BLOCK& video) {
    const LONG width = format.biWidth, height = std::abs(format.biHeight), code = video.nFrameRateCode;
    const bool isNtsc = code == 4, isPal = code == 3;
    const bool isCdSize = width == 352 && ((isNtsc && height == 240) || (isPal && height == 288));
    if (video.nStreamType == 1 && isCdSize) video.nStreamType = 2;
    const bool hasDvdWidth = width == 720 || width == 704 || width == 352;
    const bool isDvdSize = hasDvdWidth && ((isNtsc && height == 480) || (isPal && height == 576));
    if (video.nStreamType == 0 && video.nVideoBitrate >= 2000000 && video.nVideoBitrate <= 9400000 &&
        (isDvdSize || isCdSize))
        video.nSequenceHeaderPeriod = 1;
}

/// Feeds frame after frame until pictures and sound are used up. A film without any of them is a failure.
HRESULT Feed(int context, PictureSource& pictures, SoundSource& sound, LONGLONG frames, IQvRenderSink* sink) {
    std::vector<BYTE> buffer;
    bool hasPictures = static_cast<bool>(pictures), isEmpty = true;
    HRESULT hr = sink->BeginPass(u"Writing MPEG File", WholePass);
    for (LONGLONG frame = 0; SUCCEEDED(hr) && (hasPictures || (sound && !sound.HasEnded())); ++frame) {
        int status = 0;
        if (hasPictures) {
            hr = pictures.WithFrame(frame, [&](const void* bits) {
                return CompressVideoFrame(context, bits, 0, &status) == 0 ? S_OK : E_FAIL;
            });
            if (FAILED(hr)) return hr;
            hasPictures = hr == S_OK;
            isEmpty &= !hasPictures;
            if (!hasPictures && (!sound || sound.HasEnded())) break;
        }
        if (sound && status >= 0) {
            if (hr = sound.ReadFrame(frame, hasPictures, &buffer); FAILED(hr)) return hr;
            const GoMotionAudioFrame data{buffer.data(), static_cast<DWORD>(buffer.size())};
            isEmpty &= buffer.empty();
            if (!buffer.empty() && CompressAudioFrame(context, &data, &status) != 0) return E_FAIL;
        }
        hr = sink->Progress(frames > 0 ? std::min(frame * WholePass / frames, WholePass) : 0);
    }
    if (FAILED(hr)) return hr;
    return isEmpty ? QV_E_READ : S_OK;
}

}  // namespace

HRESULT CMpegRenderFile::Render(IQvRenderSink* sink) {
    const QVMPEG_PARAMS* const params = MpegParamsOf(Settings().get());
    if (!params) return E_INVALIDARG;
    GOMOTION_STREAM_BLOCK streams = params->stream;
    GOMOTION_VIDEO_BLOCK video = params->video;
    const FrameRate rate = FrameRateOfCode(video.nFrameRateCode);
    if (!rate.numerator) return E_FAIL;

    PictureSource pictures;
    SoundSource sound;
    HRESULT hr = pictures.Open(FirstSource<IQvVideoStream>(), rate);
    if (SUCCEEDED(hr)) hr = sound.Open(FirstSource<IQvAudioStream>(), rate);
    if (FAILED(hr)) return hr;
    const LONGLONG frames = pictures ? pictures.FrameCount() : sound ? sound.FrameCount() : 0;

    std::fill(std::begin(streams.pointers), std::end(streams.pointers), 0);
    streams.bHasVideo = static_cast<bool>(pictures);
    streams.bHasAudio = static_cast<bool>(sound);
    streams.reserved1[0] = 0;
    video.nFrameCount = static_cast<LONG>(frames);
    if (pictures) AdjustForSize(*pictures.Format(), video);

    GoMotionOutput output{.videoFormat = pictures.Format(), .audioFormat = sound.Format()};
    OutputFiles files;
    if (hr = files.Open(Path(), params->bSeparateStreams != 0, output); FAILED(hr)) return hr;
    {
        const Encoder encoder;
        if (!encoder) return E_FAIL;
        hr = OpenGoMotionEncoder(encoder.Context(), &output, &streams, &video) == 0
                 ? Feed(encoder.Context(), pictures, sound, frames, sink)
                 : E_FAIL;
        if (CloseGoMotionEncoder(encoder.Context()) != 0 && SUCCEEDED(hr)) hr = QV_E_WRITE;
    }
    return SUCCEEDED(hr) ? WriteSideFile(files.first, 0) : hr;
}

HRESULT CMpegRenderFile::EstimateSize(LONGLONG* bytes) {
    if (!bytes) return E_FAIL;
    *bytes = 0;
    const QVRENDER_SETTINGS* const settings = Settings().get();
    const QVMPEG_PARAMS* const params = MpegParamsOf(settings);
    if (!params) return E_FAIL;
    const bool isMono = settings->audio->format.nChannels == 1;
    const LONGLONG audioRate = settings->audio->value ? LONGLONG{AudioBitrate(*params, isMono)} * 1000 / 8 : 0;
    const LONGLONG videoRate = settings->video && settings->video->value ? params->video.nVideoBitrate / 8 : 0;
    for (const auto& source : Sources()) {
        LONGLONG duration = 0;
        source->GetDuration(&duration);
        *bytes += duration / UnitsPerSecond * (source.As<IQvAudioStream>() ? audioRate : videoRate);
    }
    if (*bytes) *bytes += 10000;
    return S_OK;
}

// ---- The source's own format

QVMPEG_PARAMS* CMpegRenderFile::NeedParams() {
    if (QVMPEG_PARAMS* params = MpegParamsOf(Settings().get())) return params;
    QVAUDIO_SETTINGS* const audio = Settings()->audio;
    void* const block = audio ? Settings().Alloc(sizeof(QVMPEG_PARAMS)) : nullptr;
    if (!block) return nullptr;
    std::memset(block, 0, sizeof(QVMPEG_PARAMS));
    if (audio->own) {
        std::memcpy(block, audio->own, std::min<std::size_t>(audio->ownSize, sizeof(QVMPEG_PARAMS)));
        Settings().Free(audio->own);
    }
    audio->own = block;
    audio->ownSize = sizeof(QVMPEG_PARAMS);
    return static_cast<QVMPEG_PARAMS*>(block);
}

HRESULT CMpegRenderFile::DeriveAudio(IQvAudioStream* stream, IQvAudioStreamInfo* information) {
    const void* record = nullptr;
    DWORD size = 0;
    QVMPEG_STREAMINFO mpeg;
    if (FAILED(information->GetInfo(&record, &size)) || size != sizeof mpeg) return E_INVALIDARG;
    std::memcpy(&mpeg, record, sizeof mpeg);
    if (mpeg.size != sizeof mpeg || std::memcmp(mpeg.tag, "LMP", 4) != 0) return E_INVALIDARG;
    QVMPEG_PARAMS* const params = NeedParams();
    if (!params) return E_OUTOFMEMORY;
    WAVEFORMATEX format{};
    const HRESULT hr = stream->GetFormat(&format, sizeof format, &size, nullptr, 0, nullptr);
    const bool isMono = format.nChannels == 1;
    const LONG index = IndexOfAudioBitrate(static_cast<LONG>(mpeg.bitrate / 1000), isMono);
    params->video.nAudioMode = isMono ? 0 : 1;
    if (index >= 0) params->video.nAudioBitrateIndex = index;
    params->video.nAudioRate = static_cast<LONG>(format.nSamplesPerSec);
    return hr;
}

/// Copying pictures as they are isn't offered: the answer stays E_NOTIMPL.
HRESULT CMpegRenderFile::DeriveVideo(IQvVideoStream* stream) {
    const QVVIDEO_COMPRESSED_FORMAT* record = nullptr;
    DWORD size = 0;
    QVMPEG_COMPRESSED_FORMAT mpeg;
    if (FAILED(stream->GetCompressedFormat(&record, &size)) || size < sizeof mpeg) return E_INVALIDARG;
    std::memcpy(&mpeg, record, sizeof mpeg);
    if (mpeg.privateSize != QVMPEG_PRIVATESIZE) return E_INVALIDARG;
    QVMPEG_PARAMS* const params = NeedParams();
    QVVIDEO_SETTINGS* const video = Settings()->video;
    if (!params || !video) return E_OUTOFMEMORY;
    for (BITMAPINFOHEADER* header : {video->format, video->secondFormat})
        if (header)
            QvVideo_InitBitmapInfo(header, QvGetPixelType(header), static_cast<LONG>(mpeg.width),
                                   static_cast<LONG>(mpeg.height), nullptr, 0, nullptr);
    video->extra.pixelAspect = video->secondExtra.pixelAspect = mpeg.pixelAspect;
    for (DWORD code = 1; code <= 14; ++code)
        if (PelAspectOfCode(code) == mpeg.pixelAspect) params->video.nAspectCode = static_cast<LONG>(code);
    for (LONG code = 1; code <= 5; ++code)
        if (std::abs(FrameRateOfCode(code).Value() - mpeg.frameRate) < 0.01) params->video.nFrameRateCode = code;
    params->video.nStreamType = mpeg.isMpeg2 ? 0 : 1;
    params->video.nVideoBitrate = static_cast<LONG>(mpeg.bitrate);
    params->video.nProfile = static_cast<LONG>(mpeg.profile);
    params->video.nLevel = static_cast<LONG>(mpeg.level);
    params->video.nGopSize = mpeg.height == 576 || mpeg.height == 288 ? 15 : 18;
    params->video.nAnchorDistance = 3;
    params->video.nMotionQuality = 20;
    params->video.nVideoFormat = 5;
    params->video.nBitrateType = 1;
    return E_NOTIMPL;
}

HRESULT CMpegRenderFile::DeriveFormat() {
    if (Sources().empty()) return E_INVALIDARG;
    if (QVMPEG_PARAMS* params = MpegParamsOf(Settings().get())) *params = {};
    HRESULT hr = S_OK;
    for (const auto& source : Sources()) {
        if (const auto information = source.As<IQvAudioStreamInfo>())
            hr = DeriveAudio(source.As<IQvAudioStream>().Get(), information.Get());
        else if (const auto video = source.As<IQvVideoStream>())
            hr = DeriveVideo(video.Get());
        else
            hr = S_OK;
        if (FAILED(hr)) return hr;
    }
    return hr;
}
