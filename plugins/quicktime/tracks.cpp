#include "plugins/quicktime/tracks.h"

#include <algorithm>
#include <cmath>

#include "kernel/runtime/results.h"
#include "platform/base/file.h"
#include "platform/media/even_rate.h"
#include "platform/media/quicktime/flatten.h"
#include "plugins/quicktime/two_pass_dialog.h"

namespace {

constexpr DWORD UsualRate = 44100;

/// Most rates are whole ones, or a little slower: 29.97 stands for 30000/1001. Slides stay for whole parts of a second.
/// At a rate that is rounded up, the last one would come twice.
FrameRate RateOf(double rate) {
    constexpr int parts = 4004, slideParts = 60000;
    if (rate <= 0) return SourceRate;
    if (rate < 1) return {slideParts, static_cast<int>(std::lround(slideParts / std::max(rate, 1e-4)))};
    return {static_cast<int>(std::lround(std::min(rate, 1000.0) * parts)), parts};
}

FrameRate RateFor(IQvVideoStream& source, double highest) {
    double own = 0;
    if (highest <= 0 || FAILED(source.GetFrameRate(&own)) || own <= 0) return RateOf(highest);
    const double even = EvenRate(own, highest);
    return even < own ? RateOf(even) : SourceRate;
}

}  // namespace

// ---- Progress

TrackProgress::TrackProgress(IQvRenderSink* sink, LONGLONG total) : sink_(sink) {
    if (sink && FAILED(BeginFilmPass(*sink, u"Writing Movie", total))) result_ = QV_E_CANCELLED;
}

bool TrackProgress::GoesOn(LONGLONG position) const { return !sink_ || SUCCEEDED(sink_->Progress(position)); }

LONGLONG MovieTracks::Stretch::At(double second) const {
    const double part = seconds > 0 ? std::min(second / seconds, 1.0) : 1;
    return begin + std::llround(static_cast<double>(length) * part);
}

// ---- Tracks

MovieTracks::MovieTracks(const SettingsAtoms& atoms, const QVRENDER_SETTINGS& settings)
    : video_(VideoParamsOf(atoms)),
      sound_(SoundParamsOf(atoms)),
      wantsVideo_(settings.video && settings.video->value),
      wantsSound_(settings.audio && settings.audio->value),
      frameRate_(settings.video ? settings.video->extra.frameRate : 0),
      pixelAspect_(settings.video ? settings.video->extra.pixelAspect : 1),
      fieldOrder_(settings.video ? settings.video->extra.pictureProperty : 0) {}

HRESULT MovieTracks::AddSource(IQvFileStream* source) {
    const ComPtr stream(source);
    if (auto video = stream.As<IQvVideoStream>()) {
        const FrameRate rate = RateFor(*video.Get(), frameRate_);
        return wantsVideo_ ? pictures_.emplace_back().Open(std::move(video), rate) : S_OK;
    }
    if (auto audio = stream.As<IQvAudioStream>())
        return wantsSound_ ? sounds_.emplace_back().Open(std::move(audio), SourceRate) : S_OK;
    return S_OK;
}

bool MovieTracks::HaveCompressors() const {
    return (pictures_.empty() || FindPictureCompressor(video_.code)) &&
           (sounds_.empty() || FindSoundCompressor(sound_.code));
}

bool MovieTracks::CanHaveHints() const {
    return (pictures_.empty() || FindPictureCompressor(video_.code)->hasHints) &&
           (sounds_.empty() || FindSoundCompressor(sound_.code)->hasHints);
}

DWORD MovieTracks::SampleRate() const { return soundRate_ ? soundRate_ : UsualRate; }

SoundCompression MovieTracks::CompressionOf(const SoundSource& source) const {
    const WAVEFORMATEX& format = *source.Format();
    return {sound_.code, sound_.sampleRate ? sound_.sampleRate : format.nSamplesPerSec,
            std::min(sound_.channels, format.nChannels), sound_.bits, sound_.bitRate};
}

PictureCompression MovieTracks::CompressionOf(const PictureSource& source) const {
    const double aspect = pixelAspect_ > 0 && std::abs(pixelAspect_ - 1) >= 0.01 ? pixelAspect_ : 1;
    const bool hasDataRate = FindPictureCompressor(video_.code)->hasDataRate;
    const bool hasSizes = video_.code == MovieCode("SVQ1") && video_.mode == QTRateMode::PeakSuppression;
    return {.code = video_.code,
            .width = source.Format()->biWidth,
            .height = std::abs(source.Format()->biHeight),
            .rate = source.Rate(),
            .pixelAspect = aspect,
            .sourceAspect = source.PixelAspect() / aspect,
            .fieldOrder = fieldOrder_ == 1 || fieldOrder_ == 2 ? static_cast<DWORD>(fieldOrder_) : 0,
            .hasAlpha = video_.depth == 32,
            .quality = video_.quality,
            .keyFrameRate = static_cast<int>(video_.keyFrameRate),
            .dataRate = hasDataRate ? video_.dataRate : 0,
            .sizes = hasSizes ? std::vector{static_cast<float>(video_.dataRate / source.Rate())} : std::vector<float>(),
            .measured = {}};
}

HRESULT MovieTracks::Write(HANDLE movie, bool hasHints, const TrackProgress& progress, LONGLONG end,
                           LONGLONG soundShare) {
    const auto sounds = static_cast<LONGLONG>(sounds_.size()), pictures = static_cast<LONGLONG>(pictures_.size());
    std::vector<Stretch> stretches;
    LONGLONG begin = 0;
    const auto addStretch = [&](LONGLONG length, double seconds) {
        stretches.push_back({begin, length, seconds});
        begin += length;
    };
    for (const SoundSource& source : sounds_)
        addStretch((pictures ? soundShare : end) / sounds,
                   static_cast<double>(source.SampleCount()) / source.Format()->nSamplesPerSec);
    for (const PictureSource& source : pictures_)
        addStretch((sounds ? end - soundShare : end) / pictures,
                   static_cast<double>(source.FrameCount()) / source.Rate());

    HRESULT hr = S_OK;
    std::deque<PictureCompression> compressions;
    for (PictureSource& source : pictures_) {
        const Stretch& stretch = stretches[sounds_.size() + compressions.size()];
        compressions.push_back(CompressionOf(source));
        const bool hasTwoPasses = video_.code == MovieCode("SVQ1") && video_.mode == QTRateMode::TwoPass;
        if (SUCCEEDED(hr) && hasTwoPasses) hr = MakeFirstPass(movie, source, progress, stretch, &compressions.back());
    }

    const std::unique_ptr<MovieWriter> writer = MovieWriter::Create(
        movie, hasHints,
        [&](std::size_t track, double second) { return progress.GoesOn(stretches[track].At(second)); });
    std::vector<std::size_t> tracks(sounds_.size() + pictures_.size());
    std::size_t next = 0;
    for (const SoundSource& source : sounds_)
        if (SUCCEEDED(hr)) hr = writer->AddSound(*source.Format(), CompressionOf(source), &tracks[next++]);
    for (std::size_t i = 0; i < pictures_.size(); ++i)
        if (SUCCEEDED(hr)) hr = writer->AddPictures(*pictures_[i].Format(), compressions[i], &tracks[next++]);

    next = 0;
    for (SoundSource& source : sounds_)
        if (SUCCEEDED(hr)) hr = WriteSound(*writer, tracks[next++], source);
    for (PictureSource& source : pictures_)
        if (SUCCEEDED(hr)) hr = WritePictures(*writer, tracks[next++], source);
    if (SUCCEEDED(hr) && isEmpty_) hr = QV_E_READ;
    return SUCCEEDED(hr) ? writer->Finish() : hr;
}

HRESULT MovieTracks::MakeFirstPass(HANDLE movie, PictureSource& source, const TrackProgress& progress,
                                   const Stretch& stretch, PictureCompression* compression) {
    const DWORD dataRate = std::exchange(compression->dataRate, 0);
    std::size_t track = 0;
    {
        const std::unique_ptr<MovieWriter> writer = MovieWriter::Create(
            movie, false, [&](std::size_t, double second) { return progress.GoesOn(stretch.At(second)); });
        HRESULT hr = writer->AddPictures(*source.Format(), *compression, &track);
        if (SUCCEEDED(hr)) hr = WritePictures(*writer, track, source);
        if (SUCCEEDED(hr)) hr = writer->Finish();
        if (FAILED(hr)) return hr;
    }
    if (const HRESULT hr = ReadSampleSizes(movie, &compression->measured); FAILED(hr)) return hr;
    if (SeekFile(movie, 0, FILE_BEGIN) < 0 || !SetEndOfFile(movie)) return FileFailure(QV_E_WRITE);
    TwoPassDialog dialog(compression->measured, dataRate / source.Rate(), source.Rate());
    compression->sizes = dialog.Run() ? dialog.Allocated() : compression->measured;
    return S_OK;
}

HRESULT MovieTracks::WriteSound(MovieWriter& writer, std::size_t track, SoundSource& source) {
    std::vector<BYTE> samples;
    HRESULT hr = S_OK;
    while (SUCCEEDED(hr) && !source.HasEnded()) {
        hr = source.ReadSecond(&samples);
        if (FAILED(hr) || samples.empty()) break;
        isEmpty_ = false;
        if (!soundRate_) soundRate_ = TrackRateOf(CompressionOf(source));
        hr = writer.WriteSound(track, samples.data(), static_cast<DWORD>(samples.size()));
    }
    return SUCCEEDED(hr) ? writer.EndTrack(track) : hr;
}

HRESULT MovieTracks::WritePictures(MovieWriter& writer, std::size_t track, PictureSource& source) {
    HRESULT hr = S_OK;
    for (LONGLONG frame = 0; hr == S_OK; ++frame)
        hr = source.WithFrame(frame, [&](IMediaPicture* picture, const void* bits) {
            isEmpty_ = false;
            return writer.WritePicture(track, picture, bits);
        });
    return SUCCEEDED(hr) ? writer.EndTrack(track) : hr;
}
