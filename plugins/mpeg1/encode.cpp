#include "plugins/mpeg1/encode.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <vector>

#include "kernel/image/pixeltype.h"
#include "kernel/runtime/chunks.h"
#include "kernel/runtime/path.h"
#include "kernel/runtime/results.h"
#include "platform/base/file.h"
#include "plugins/mpeg1/stream_records.h"

namespace {

/// One of the files of a render.
struct OutputFile {
    UniqueFile file;
    HRESULT failure = S_OK;     ///< why it couldn't be written to its end
    std::vector<BYTE> waiting;  ///< until it is worth the way to a network place

    /// The encoder hands back what it was given as its file. Sound alone comes in a few hundred bytes at a time.
    static int Write(const void* data, DWORD bytes, HANDLE output) {
        constexpr std::size_t LeastBytes = 1 << 16;
        auto* const self = static_cast<OutputFile*>(output);
        const auto* const start = static_cast<const BYTE*>(data);
        self->waiting.insert(self->waiting.end(), start, start + bytes);
        return self->waiting.size() < LeastBytes || SUCCEEDED(self->WriteWaiting()) ? 0 : -1;
    }
    HRESULT WriteWaiting() {
        failure = WriteWhole(file.get(), waiting.data(), static_cast<DWORD>(waiting.size()));
        waiting.clear();
        return failure;
    }
};

std::string WithExtension(const std::string& path, const char* extension) {
    return path.substr(0, ExtensionStart(path)) + extension;
}

/// The files that a render writes. One program stream, sound alone, or both in files of their own.
struct OutputFiles {
    OutputFile video, audio, system;
    std::string first;  ///< to which the side file belongs

    HRESULT Open(const std::string& path, bool separate, GoMotionOutput& output) {
        const bool hasVideo = output.videoFormat != nullptr, hasAudio = output.audioFormat != nullptr;
        HRESULT hr = S_OK;
        const auto create = [&](const std::string& name, OutputFile& made) {
            made.file.reset(CreateFile(name.c_str(), GENERIC_WRITE, 0, nullptr, CREATE_ALWAYS, 0, nullptr));
            if (!made.file) hr = QV_E_CREATE;
            if (first.empty()) first = name;
        };
        if (separate) {
            if (hasVideo) create(WithExtension(path, ".m2v"), video);
            if (hasAudio) create(WithExtension(path, ".mp2"), audio);
        } else {
            create(path, hasVideo || !hasAudio ? system : audio);
        }
        output.writeVideo = output.writeAudio = OutputFile::Write;
        output.writeSystem = system.file ? OutputFile::Write : nullptr;  // with it, nothing else is written
        output.videoFile = &video;
        output.audioFile = &audio;
        output.systemFile = &system;
        return hr;
    }

    HRESULT Flush() {
        for (OutputFile* output : {&video, &audio, &system}) {
            if (!output->file) continue;
            if (FAILED(output->WriteWaiting())) return output->failure;
            if (!FlushFileBuffers(output->file.get())) return FileFailure(QV_E_WRITE);
        }
        return S_OK;
    }

    /// The encoder only says that it failed.
    HRESULT Explain(HRESULT hr) const {
        for (const OutputFile* output : {&video, &audio, &system})
            if (FAILED(hr) && FAILED(output->failure)) return output->failure;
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

/// What a Video CD gives of pictures and sound, in bits a second. All else would come too late from it.
constexpr LONG VideoCdStreams = 1376000;

constexpr LONGLONG WholePass = 100;

/// Video CD sizes must be Video CDs where they fit, and DVD players look for a sequence header before each group.
void AdjustForSize(const BITMAPINFOHEADER& format, LONG soundRate, GOMOTION_VIDEO_BLOCK& video) {
    const LONG width = format.biWidth, height = std::abs(format.biHeight), code = video.nFrameRateCode;
    const bool isNtsc = code == 4, isPal = code == 3;
    const bool isCdSize = width == 352 && ((isNtsc && height == 240) || (isPal && height == 288));
    const bool fitsCd = video.nBitrateType == 1 && video.nVideoBitrate + soundRate <= VideoCdStreams;
    if (video.nStreamType == 1 && isCdSize && fitsCd) {
        video.nStreamType = 2;
        // The disc turns at one speed. What the pictures leave free becomes empty sectors, at which VLC loses pictures.
        video.nVideoBitrate = VideoCdStreams - soundRate;
    }
    if (video.nStreamType == 0 && video.nVideoBitrate >= 2000000 && video.nVideoBitrate <= 9400000 &&
        IsForDvd(width, height, code))
        video.nSequenceHeaderPeriod = 1;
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
    const LONGLONG frames = FrameCount(pictures, sound);

    std::fill(std::begin(streams.pointers), std::end(streams.pointers), 0);
    streams.bHasVideo = static_cast<bool>(pictures);
    streams.bHasAudio = static_cast<bool>(sound);
    streams.reserved1[0] = 0;
    video.reserved1 = 0;
    video.nFrameCount = static_cast<LONG>(frames);

    GoMotionOutput output{.videoFormat = pictures.Format(), .audioFormat = sound.Format()};
    if (const BITMAPINFOHEADER* const format = output.videoFormat) {
        const bool isMono = video.nAudioMode == 0;
        AdjustForSize(*format, sound ? 1000 * AudioBitrate(*params, isMono) : 0, video);
        const PictureSize size{format->biWidth, std::abs(format->biHeight)};
        output.sourceAspect = pictures.PixelAspect() / PixelAspectOf(video, size);
    }
    output.goesOn = [&](double seconds) {
        const LONGLONG coded = std::llround(seconds * rate.Value() * WholePass);
        return SUCCEEDED(sink->Progress(frames > 0 ? std::min(coded / frames, WholePass) : 0));
    };
    OutputFiles files;
    if (hr = files.Open(Path(), params->bSeparateStreams != 0, output); FAILED(hr)) return hr;
    {
        const Encoder encoder;
        if (!encoder) return E_FAIL;
        const int context = encoder.Context();
        const auto takePicture = [&](IMediaPicture* picture, const void* bits) {
            return picture ? CompressPicture(context, picture, nullptr) : CompressVideoFrame(context, bits, 0, nullptr);
        };
        const auto takeSound = [&](const void* samples, DWORD bytes) {
            const GoMotionAudioFrame frame{samples, bytes};
            return CompressAudioFrame(context, &frame, nullptr);
        };
        hr = OpenGoMotionEncoder(context, &output, &streams, &video);
        if (SUCCEEDED(hr)) hr = BeginFilmPass(*sink, u"Writing MPEG File", WholePass);
        if (SUCCEEDED(hr)) hr = FeedFilm(pictures, sound, takePicture, takeSound);
        const HRESULT closed = CloseGoMotionEncoder(context);
        if (SUCCEEDED(hr) && FAILED(closed)) hr = closed == E_FAIL ? QV_E_WRITE : closed;
        if (SUCCEEDED(hr)) hr = files.Flush();
    }
    return SUCCEEDED(hr) ? WriteSideFile(files.first, 0) : files.Explain(hr);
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
    *bytes = EstimateAt(audioRate, videoRate);
    return S_OK;
}

// ---- The source's own format

QVMPEG_PARAMS* CMpegRenderFile::NeedParams() {
    if (QVMPEG_PARAMS* params = MpegParamsOf(Settings().get())) return params;
    return static_cast<QVMPEG_PARAMS*>(Settings().ResizeOwnBlock(sizeof(QVMPEG_PARAMS)));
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
