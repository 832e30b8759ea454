#include "plugins/windowsmedia/write_file.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "kernel/runtime/results.h"
#include "platform/base/text.h"
#include "platform/base/time_units.h"
#include "platform/media/windowsmedia/codecs.h"
#include "platform/media/windowsmedia/editor.h"
#include "platform/media/windowsmedia/writer.h"
#include "plugins/framework/film_sources.h"
#include "plugins/windowsmedia/index_callback.h"
#include "plugins/windowsmedia/stream_records.h"
#include "plugins/windowsmedia/summary.h"

namespace {

constexpr LONGLONG WholePass = 1000;
constexpr LONGLONG PassWithoutIndex = 950;
constexpr double IndexShare = 0.05;
constexpr DWORD ProtectionRights = 11;

/// One source on its way into the writer.
struct WmWriteInput {
    DWORD input = 0;
    bool hasFinished = false;
    LONGLONG nextTime = 0;
    LONGLONG position = 0;  ///< pictures or samples read so far
    PictureSource pictures;
    SoundSource sound;

    LONGLONG Duration() const {
        const double rate = pictures ? pictures.Rate() : sound.Format()->nSamplesPerSec;
        const LONGLONG count = pictures ? pictures.FrameCount() : sound.SampleCount();
        return TimeOfCount(count, rate);
    }

    HRESULT Open(IQvFileStream* source, IWMWriter& writer) {
        const bool isVideo = static_cast<bool>(ComPtr(source).As<IQvVideoStream>());
        HRESULT hr = isVideo ? pictures.Open(ComPtr(source).As<IQvVideoStream>(), SourceRate)
                             : sound.Open(ComPtr(source).As<IQvAudioStream>(), SourceRate);
        if (FAILED(hr)) return hr;
        if (!pictures && !sound) return E_FAIL;
        WM_INPUT_PROPS properties;
        for (input = 0; SUCCEEDED(hr = writer.GetInputProps(input, &properties)); ++input)
            if (properties.isSound != isVideo && properties.format.empty()) break;
        return FAILED(hr) ? E_FAIL : S_OK;
    }

    HRESULT Describe(IWMWriter& writer, double pixelAspect) const {
        WM_INPUT_PROPS properties{.isSound = !pictures, .pixelAspect = pixelAspect};
        if (pictures) {
            const auto* const format = reinterpret_cast<const BYTE*>(pictures.Format());
            properties.format.assign(format, format + pictures.FormatBytes());
            properties.frameRate = pictures.Rate();
        } else {
            const auto* const format = reinterpret_cast<const BYTE*>(sound.Format());
            properties.format.assign(format, format + sizeof(WAVEFORMATEX));
        }
        return writer.SetInputProps(input, properties);
    }

    /// S_FALSE when there is nothing more.
    HRESULT WriteNext(IWMWriter& writer) {
        if (pictures) {
            const HRESULT hr = pictures.WithFrame(position, [&](IMediaPicture* picture, const void* bits) {
                const DWORD bytes = pictures.Format()->biSizeImage;
                if (picture) {
                    const auto sample = ComPtr<INSSBuffer>::Adopt(new PictureBuffer(ComPtr(picture), bytes));
                    return writer.WriteSample(input, nextTime, sample.Get());
                }
                return WriteCopy(writer, bits, pictures.ImageBytes());
            });
            nextTime = TimeOfCount(++position, pictures.Rate());
            return hr;
        }
        std::vector<BYTE> samples;
        HRESULT hr = sound.ReadSecond(&samples);
        if (FAILED(hr) || samples.empty()) return FAILED(hr) ? hr : S_FALSE;
        hr = WriteCopy(writer, samples.data(), static_cast<DWORD>(samples.size()));
        position += static_cast<LONGLONG>(samples.size() / sound.Format()->nBlockAlign);
        nextTime = TimeOfCount(position, sound.Format()->nSamplesPerSec);
        return hr;
    }

private:
    HRESULT WriteCopy(IWMWriter& writer, const void* data, DWORD bytes) const {
        ComPtr<INSSBuffer> sample;
        BYTE* buffer = nullptr;
        DWORD length = 0;
        if (const HRESULT hr = writer.AllocateSample(bytes, sample.Out()); FAILED(hr)) return hr;
        sample->GetBufferAndLength(&buffer, &length);
        std::memcpy(buffer, data, bytes);
        return writer.WriteSample(input, nextTime, sample.Get());
    }
};

/// The bar of the pass: the film, and behind it the index.
class PassProgress {
public:
    PassProgress(IQvRenderSink* sink, LONGLONG duration, bool hasIndex)
        : sink_(sink),
          duration_(duration),
          total_(duration + (hasIndex ? static_cast<LONGLONG>(duration * IndexShare) : 0)) {
        if (!sink) return;
        if (const auto regions = ComPtr(sink).As<IQvRenderSinkRegions>()) {
            const LONGLONG end = hasIndex ? PassWithoutIndex : WholePass;
            const QVRENDER_REGION film{0, end, end, 3, {}}, index{PassWithoutIndex, PassWithoutIndex, WholePass, 0, {}};
            regions->SetRegionCount(hasIndex ? 2 : 1);
            regions->SetRegion(0, &film);
            if (hasIndex) regions->SetRegion(1, &index);
        }
        result_ = sink->BeginPass(nullptr, WholePass);
    }

    HRESULT Result() const { return result_; }
    HRESULT AtTime(LONGLONG time) const {
        if (!sink_) return S_OK;
        return FAILED(sink_->Progress(time <= duration_ ? PlaceOf(time) : PassWithoutIndex)) ? QV_E_CANCELLED : S_OK;
    }
    HRESULT AtIndex(DWORD percent) const {
        if (!sink_) return S_OK;
        return sink_->Progress(PlaceOf(duration_ + (total_ - duration_) / 100 * std::min<DWORD>(percent, 100)));
    }

private:
    LONGLONG PlaceOf(LONGLONG time) const {
        return total_ > 0 ? static_cast<LONGLONG>(static_cast<double>(time) / total_ * WholePass) : PassWithoutIndex;
    }

    IQvRenderSink* sink_;
    LONGLONG duration_;
    LONGLONG total_;
    HRESULT result_ = S_OK;
};

HRESULT WriteAll(std::vector<WmWriteInput>& inputs, IWMWriter& writer) {
    bool isEmpty = true;
    for (;;) {
        WmWriteInput* next = nullptr;
        for (WmWriteInput& input : inputs)
            if (!input.hasFinished && (!next || input.nextTime < next->nextTime)) next = &input;
        if (!next) return isEmpty ? QV_E_READ : S_OK;
        const HRESULT hr = next->WriteNext(writer);
        if (FAILED(hr)) return hr;
        next->hasFinished = hr != S_OK;
        isEmpty &= next->hasFinished;
    }
}

}  // namespace

HRESULT CWMRenderFile::MakeProfile(IWMProfile** profile) {
    const QVWMF_PARAMS* const params = WMParamsOf(Settings().get());
    if (!params) return E_INVALIDARG;
    std::vector<QVWMF_VIDEO_PART> bands;
    const bool hasVideo = params->useVideo && facts_.format == WMFormat::Video;
    const DWORD sound = params->useAudio ? params->audio.bitrate : 0;
    for (std::size_t i = 0; i < WMBands && hasVideo; ++i) {
        if (!params->bandUsed[i]) continue;
        if (params->bandTotal[i] <= sound) return QV_E_BANDTOOLOW;
        bands.push_back(params->video);
        bands.back().bitrate = params->bandTotal[i] - sound;
    }
    // Of several, players show the first one, whatever it is like.
    std::ranges::stable_sort(bands, std::greater(), &QVWMF_VIDEO_PART::bitrate);
    return WmProfile_FromParams(params->useAudio ? &params->audio : nullptr, bands, BufferWindowOf(Settings().get()),
                                profile);
}

HRESULT CWMRenderFile::Render(IQvRenderSink* sink) {
    ComPtr<IWMProfile> profile;
    ComPtr<IWMWriter> writer;
    HRESULT hr = MakeProfile(profile.Out());
    if (SUCCEEDED(hr)) hr = WMCreateWriter(writer.Out());
    if (SUCCEEDED(hr)) hr = writer->SetProfile(profile.Get());
    if (SUCCEEDED(hr)) hr = writer->SetOutputFilename(ToWide(Path()).c_str());
    if (FAILED(hr)) return hr;

    const QVVIDEO_SETTINGS* const video = Settings()->video;
    std::vector<WmWriteInput> inputs(Sources().size());
    LONGLONG duration = 0;
    bool hasPictures = false;
    for (std::size_t i = 0; i < inputs.size(); ++i) {
        hr = inputs[i].Open(Sources()[i].Get(), *writer.Get());
        if (SUCCEEDED(hr)) hr = inputs[i].Describe(*writer.Get(), video ? video->extra.pixelAspect : 1);
        if (FAILED(hr)) return hr;
        duration = std::max(duration, inputs[i].Duration());
        hasPictures |= static_cast<bool>(inputs[i].pictures);
    }

    const auto header = writer.As<IWMHeaderInfo>();
    WMSummaryTexts texts;
    const bool hasTexts = facts_.usesSummaryTexts && ReadSummaryTexts(Settings().get(), &texts);
    hr = WriteSummaryTo(*header.Get(), Summary(), hasTexts ? &texts : nullptr);
    if (FAILED(hr)) return hr;
    if (UsesDrm()) {
        header->SetAttribute(0, u"Use_DRM", WMAttribute::Dword(1, WMT_ATTR_DATATYPE::Bool));
        header->SetAttribute(0, u"DRM_Flags", WMAttribute::Dword(ProtectionRights));
        header->SetAttribute(0, u"DRM_Level", WMAttribute::Dword(DrmLevel()));
    }
    if (hr = writer->BeginWriting(); FAILED(hr)) return hr;

    const bool hasIndex = hasPictures && WMParamsOf(Settings().get())->hasIndex;
    const PassProgress progress(sink, duration, hasIndex);
    hr = progress.Result();
    LONGLONG furthest = 0;
    writer->SetGoesOn([&](LONGLONG time) {
        furthest = std::max(furthest, std::min(time, duration));  // codecs add silence
        return SUCCEEDED(progress.AtTime(furthest));
    });
    if (SUCCEEDED(hr)) hr = WriteAll(inputs, *writer.Get());
    const HRESULT ended = writer->EndWriting();
    if (SUCCEEDED(hr)) hr = ended;
    if (SUCCEEDED(hr) && hasIndex) hr = IndexFile(Path(), [&](DWORD percent) { return progress.AtIndex(percent); });
    return hr;
}

HRESULT CWMRenderFile::WriteSummary(DWORD) {
    ComPtr<IWMMetadataEditor> editor;
    HRESULT hr = WMCreateEditor(editor.Out());
    if (SUCCEEDED(hr)) hr = editor->Open(ToWide(Path()).c_str());
    if (FAILED(hr)) return hr;
    const auto header = editor.As<IWMHeaderInfo>();
    RemoveSummary(*header.Get(), Summary());
    hr = WriteSummaryTo(*header.Get(), Summary(), nullptr);
    return SUCCEEDED(hr) ? editor->Flush() : hr;
}

HRESULT CWMRenderFile::EstimateSize(LONGLONG* bytes) {
    if (!bytes) return E_FAIL;
    *bytes = 0;
    const QVWMF_PARAMS* const params = WMParamsOf(Settings().get());
    if (!params) return E_FAIL;
    const DWORD sound = params->useAudio ? params->audio.bitrate / 8 : 0;
    LONGLONG rate = sound;
    for (std::size_t i = 0; i < WMBands && facts_.format == WMFormat::Video; ++i) {
        if (!params->bandUsed[i]) continue;
        if (params->bandTotal[i] < params->audio.bitrate) return QV_E_BANDTOOLOW;
        rate += params->bandTotal[i] / 8 - sound;
    }
    LONGLONG longest = 0;
    for (const auto& source : Sources()) {
        LONGLONG duration = 0;
        source->GetDuration(&duration);
        longest = std::max(longest, duration);
    }
    *bytes = static_cast<LONGLONG>(static_cast<double>(longest / UnitsPerSecond * rate) * 1.05);
    if (*bytes) *bytes += 10000;
    return S_OK;
}

// ---- The source's own format

HRESULT CWMRenderFile::NeedParams() {
    if (WMParamsOf(Settings().get())) return S_OK;
    return Settings().ResizeOwnBlock(sizeof(QVWMF_PARAMS)) ? S_OK : E_OUTOFMEMORY;
}

HRESULT CWMRenderFile::DeriveAudio(IQvAudioStreamInfo* information) {
    const void* record = nullptr;
    DWORD size = 0;
    QVWMF_STREAMINFO stream;
    if (FAILED(information->GetInfo(&record, &size)) || size != sizeof stream) return E_INVALIDARG;
    std::memcpy(&stream, record, sizeof stream);
    if (stream.size != sizeof stream || std::memcmp(stream.tag, "WMF", 4) != 0) return E_INVALIDARG;
    QVWMF_PARAMS& params = *WMParamsOf(Settings().get());
    params.useAudio = 1;
    params.audio = {stream.bitrate, stream.codec, stream.sampleRate, stream.channels, 0};
    params.audio.bitrate = WmCodec_NearestAudioBitrate(params.audio);
    return S_OK;
}

HRESULT CWMRenderFile::DeriveVideo(IQvVideoStream* stream) {
    if (facts_.format == WMFormat::Audio) return E_NOTIMPL;  // a song with its cover, or a film of that name
    const QVVIDEO_COMPRESSED_FORMAT* record = nullptr;
    DWORD size = 0;
    QVWMF_COMPRESSED_FORMAT source;
    if (FAILED(stream->GetCompressedFormat(&record, &size)) || size < sizeof source) return E_INVALIDARG;
    std::memcpy(&source, record, sizeof source);
    if (source.privateSize != QVWMF_PRIVATESIZE) return E_INVALIDARG;
    QVWMF_PARAMS& params = *WMParamsOf(Settings().get());
    params.useVideo = params.hasIndex = 1;
    params.video = {.codec = source.codec,
                    .bitrate = source.bitrate,
                    .hasOwnSize = 1,
                    .sizeChoice = WMSizeCustom,
                    .width = static_cast<DWORD>(source.width),
                    .height = static_cast<DWORD>(source.height),
                    .framesPerSecond = static_cast<DWORD>(std::ceil(source.frameRate - 0.01)),
                    .quality = source.quality,
                    .secondsPerKeyFrame = source.secondsPerKeyFrame};
    if (QVVIDEO_SETTINGS* const video = Settings()->video) video->extra.pixelAspect = source.pixelAspect;
    return SetBufferWindow(Settings(), source.bufferWindow);
}

HRESULT CWMRenderFile::DeriveFormat() {
    if (Sources().empty()) return E_INVALIDARG;
    if (const HRESULT hr = NeedParams(); FAILED(hr)) return hr;
    *WMParamsOf(Settings().get()) = {.version = 1};
    for (const auto& source : Sources()) {
        HRESULT hr = S_OK;
        if (const auto information = source.As<IQvAudioStreamInfo>())
            hr = DeriveAudio(information.Get());
        else if (const auto video = source.As<IQvVideoStream>())
            hr = DeriveVideo(video.Get());
        if (FAILED(hr)) return hr;
    }
    QVWMF_PARAMS& params = *WMParamsOf(Settings().get());
    params.bandUsed[0] = 1;
    params.bandTotal[0] = params.video.bitrate + params.audio.bitrate;
    // Some codecs can only be read.
    ComPtr<IWMProfile> profile;
    const HRESULT hr = MakeProfile(profile.Out());
    const bool isUnwritable = hr == NS_E_AUDIO_CODEC_NOT_INSTALLED || hr == NS_E_VIDEO_CODEC_NOT_INSTALLED;
    return isUnwritable ? E_NOTIMPL : S_OK;
}
