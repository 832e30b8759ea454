#include "platform/media/windowsmedia/film.h"

#include <algorithm>
#include <cmath>
#include <mutex>
#include <utility>

#include "platform/base/clock.h"
#include "platform/base/time_units.h"
#include "platform/media/ffmpeg/decoded_sound.h"
#include "platform/media/ffmpeg/steady_pictures.h"
#include "platform/media/ffmpeg/steady_sound.h"
#include "platform/media/windowsmedia/asf_objects.h"
#include "platform/media/windowsmedia/film_timing.h"

namespace {

constexpr const char* Readers = "asf";
constexpr int SampleBits = 16;
/// Few enough for a quick start, and enough that handing them over costs nothing.
constexpr int PieceSamples = 1 << 15;

bool IsNewer(const AVCodecParameters& sound) {
    return sound.codec_id == AV_CODEC_ID_WMAPRO || sound.codec_id == AV_CODEC_ID_WMALOSSLESS;
}

/// How many samples a frame of the codec has: the file's times are whole milliseconds, and sound is counted by these.
int FrameSamples(const AVCodecParameters& codec) {
    const int rate = codec.sample_rate;
    if (codec.codec_id == AV_CODEC_ID_WMAVOICE) return 480;
    const bool isNewer = IsNewer(codec);
    const bool isFirst = codec.codec_id == AV_CODEC_ID_WMAV1;
    if (!isNewer && !isFirst && codec.codec_id != AV_CODEC_ID_WMAV2) return 1;
    if (rate <= 16000) return 512;
    if (rate <= 22050 || (rate <= 32000 && isFirst)) return 1024;
    if (!isNewer) return 2048;
    int samples = rate <= 48000 ? 2048 : rate <= 96000 ? 4096 : 8192;
    if (codec.extradata_size < 16) return samples;
    switch (codec.extradata[14] & 6) {
        case 2:
            return samples * 2;
        case 4:
            return samples / 2;
        case 6:
            return samples / 4;
        default:
            return samples;
    }
}

/// Whether frames begin in one packet and end in the next. FFmpeg's own encoder never does that.
bool CrossesPackets(const AVCodecParameters& codec) {
    constexpr int reservoir = 2;
    // Where the two older codecs have their flags.
    const int place = codec.codec_id == AV_CODEC_ID_WMAV1 ? 2 : codec.codec_id == AV_CODEC_ID_WMAV2 ? 4 : 0;
    if (place != 0) return codec.extradata_size > place && codec.extradata[place] & reservoir;
    return IsNewer(codec) || codec.codec_id == AV_CODEC_ID_WMAVOICE;
}

/// Where frames of lossless sound don't, the decoder gives those of a packet only when the next one tells where they
/// end.
bool TellLengths(const AVCodecParameters& codec) {
    constexpr int flag = 0x40;
    return !IsNewer(codec) || codec.extradata_size < 16 || codec.extradata[14] & flag;
}

/// The time of a packet is that of the first frame that begins in it, but what decoders give first began before.
PacketMend TimeOfFrames() {
    return [before = std::int64_t{AV_NOPTS_VALUE}](AVPacket& packet, const AVCodecParameters& codec) mutable {
        if (!TellLengths(codec))
            packet.dts = packet.pts = std::exchange(before, packet.pts);
        else if (CrossesPackets(codec) && packet.pts != AV_NOPTS_VALUE)
            packet.dts = packet.pts -= av_rescale(FrameSamples(codec), 1000, codec.sample_rate);
    };
}

WM_OUTPUT_PROPS SoundOutput(const AVCodecParameters& codec) {
    WM_OUTPUT_PROPS output{.isSound = true};
    const auto channels = static_cast<WORD>(codec.ch_layout.nb_channels);
    const auto alignment = static_cast<WORD>(channels * SampleBits / 8);
    const auto rate = static_cast<DWORD>(codec.sample_rate);
    output.sound = {WAVE_FORMAT_PCM, channels, rate, alignment * rate, alignment, SampleBits, 0};
    return output;
}

/// Rounded down: a film would have one picture less otherwise.
LONGLONG TimeOfPicture(AVRational rate) {
    return av_rescale_q_rnd(1, av_inv_q(rate), {1, UnitsPerSecond}, AV_ROUND_DOWN);
}

WM_OUTPUT_PROPS PictureOutput(const AVStream& stream, AVRational rate) {
    WM_OUTPUT_PROPS output;
    const AVCodecParameters& codec = *stream.codecpar;
    BITMAPINFOHEADER& picture = output.picture;
    picture.biSize = sizeof picture;
    picture.biWidth = codec.width;
    picture.biHeight = codec.height;
    picture.biPlanes = 1;
    picture.biBitCount = 24;
    picture.biSizeImage = static_cast<DWORD>((codec.width * 3 + 3) / 4 * 4 * codec.height);
    output.averageTime = TimeOfPicture(rate);
    const AVRational shape = stream.sample_aspect_ratio.num ? stream.sample_aspect_ratio : codec.sample_aspect_ratio;
    if (shape.num > 0 && shape.den > 0) output.pixelAspect = av_q2d(shape);
    return output;
}

bool HasSize(const AVCodecParameters& codec) {
    return codec.width > 0 && codec.height > 0 && av_image_check_size(codec.width, codec.height, 0, nullptr) >= 0;
}

/// What a header would say of the stream.
AsfStream FactsOf(const AVStream& stream) {
    const AVCodecParameters& codec = *stream.codecpar;
    AsfStream facts{.number = static_cast<WORD>(stream.id), .bitrate = static_cast<DWORD>(codec.bit_rate)};
    facts.isSound = codec.codec_type == AVMEDIA_TYPE_AUDIO;
    facts.isVideo = codec.codec_type == AVMEDIA_TYPE_VIDEO;
    facts.format.resize(sizeof(BITMAPINFOHEADER));
    return facts;
}

/// FFmpeg's reader would lose its way in the rest of an older header.
FilePatches PatchesOf(const AsfHeader& header) {
    if (header.size < header.end + AsfObjectStart) return {};
    AsfWriter padding;
    padding.Put(AsfId::Padding);
    padding.Put(ULONGLONG{header.size - header.end});
    return {{static_cast<std::int64_t>(header.end), padding.Data()}};
}

void FindTracks(AsfFilm& film) {
    const MediaContainer container(film.path.c_str(), Readers, PatchesOf(film.header));
    film.tracks = TracksOf(container.get(), &film.header);
    for (AsfTrack& track : film.tracks) {
        if (track.output.isSound) continue;
        const SteadyRate steady = MeasuredRate(container, film.header, track);
        track.rate = steady.rate;
        track.delay = steady.delay;
        track.output.averageTime = TimeOfPicture(steady.rate);
    }
    const FilmTiming timing = TimingOf(container, film.header, film.tracks);
    film.begin = timing.begin;
    // Less than that is the delay of a codec, and whoever set a marker knew nothing of it.
    const LONGLONG missed = film.begin < LatestBegin ? 0 : film.begin;
    for (WMMarker& marker : film.header.markers) marker.time = std::max<LONGLONG>(marker.time - missed, 0);
    for (WMScript& script : film.header.scripts) script.time = std::max<LONGLONG>(script.time - missed, 0);
    // Everybody else asks for the time that is left.
    film.header.properties.playDuration = static_cast<ULONGLONG>(timing.length + film.header.Preroll());
}

class PictureDecoder final : public AsfDecoder {
public:
    PictureDecoder(std::shared_ptr<const AsfFilm> film, const AsfTrack& track)
        : film_(std::move(film)),
          output_(track.output),
          count_(film_->header.Duration() / std::max<LONGLONG>(output_.averageTime, 1) + 1),
          pictures_(film_->path.c_str(),
                    {.readers = Readers,
                     .stream = track.index,
                     .begin = film_->begin / 10,
                     .delay = track.delay,
                     .patches = PatchesOf(film_->header)},
                    track.rate) {}

    void SeekTo(LONGLONG time) override { next_ = std::max<LONGLONG>(time, 0) / output_.averageTime; }

    std::optional<AsfSample> Next() override {
        if (next_ >= count_) return {};
        ComPtr<DecodedPicture> picture = pictures_.Read(next_);
        if (!picture) return {};
        ComPtr<IMediaPicture> shown(static_cast<IMediaPicture*>(picture.Get()));
        // The times of the film itself are whole milliseconds, and half of all pictures would miss their number.
        return AsfSample{output_.averageTime * next_++, output_.averageTime,
                         ComPtr<INSSBuffer>::Adopt(new PictureBuffer(std::move(shown), output_.picture.biSizeImage))};
    }

private:
    std::shared_ptr<const AsfFilm> film_;
    const WM_OUTPUT_PROPS output_;
    const LONGLONG count_;
    SteadyPictures pictures_;
    LONGLONG next_ = 0;
};

class SoundDecoder final : public AsfDecoder {
public:
    SoundDecoder(std::shared_ptr<const AsfFilm> film, const AsfTrack& track)
        : film_(std::move(film)),
          form_{track.output.sound.nChannels, SampleBits},
          rate_(track.output.sound.nSamplesPerSec),
          sound_(
              film_->path.c_str(),
              {.readers = Readers, .stream = track.index, .mend = TimeOfFrames(), .patches = PatchesOf(film_->header)},
              RunUpFrames, track.frameSamples) {
        FindBegin();
    }

    /// Exactly that sample: whoever listens copies from the beginning of what comes first.
    void SeekTo(LONGLONG time) override { next_ = av_rescale(std::max<LONGLONG>(time, 0), rate_, UnitsPerSecond); }

    std::optional<AsfSample> Next() override {
        auto buffer =
            ComPtr<MemoryBuffer>::Adopt(new MemoryBuffer(static_cast<std::size_t>(PieceSamples) * form_.Bytes()));
        BYTE* bytes = nullptr;
        DWORD length = 0;
        buffer->GetBufferAndLength(&bytes, &length);
        int filled = 0;
        while (filled < PieceSamples) {
            int offset = 0;
            const LONGLONG position = begin_ + next_ + filled;
            const AVFrame* const frame = sound_.At(position, &offset);
            if (!frame && sound_.Track().IsUnreadable()) throw MediaFailure{AVERROR_INVALIDDATA};
            const bool isSilent = !frame || offset < 0;
            const LONGLONG end = isSilent ? EndOfSilence(frame ? position - offset : LastPacket())
                                          : position - offset + frame->nb_samples;
            const int count = static_cast<int>(std::min<LONGLONG>(end - position, PieceSamples - filled));
            // Damaged times can lie beyond all counting.
            if (count <= 0) break;
            // The buffer is silent as it comes.
            if (!isSilent) CopySamples(*frame, offset, count, form_, bytes + std::ptrdiff_t{filled} * form_.Bytes());
            filled += count;
        }
        if (filled == 0) return {};
        buffer->SetLength(static_cast<DWORD>(filled * form_.Bytes()));
        const LONGLONG start = TimeOf(next_);
        next_ += filled;
        return AsfSample{start, TimeOf(next_) - start, ComPtr<INSSBuffer>(buffer.Get())};
    }

private:
    LONGLONG TimeOf(LONGLONG sample) const { return av_rescale(sample, UnitsPerSecond, rate_); }

    LONGLONG LastPacket() const {
        return av_rescale_q(sound_.Track().Reached(), sound_.Track().Stream().time_base, {1, rate_});
    }

    /// Nothing sounds before a track begins, nor what can't be decoded. A damaged time mustn't make the film longer.
    LONGLONG EndOfSilence(LONGLONG next) const {
        return std::min(next, av_rescale(film_->begin + film_->header.Duration(), rate_, UnitsPerSecond));
    }

    /// Counts the samples from the film's beginning. Sound that begins there begins with its first sample, whatever the
    /// milliseconds say; without pictures it always does, unless more is missing than a decoder leaves out.
    void FindBegin() {
        begin_ = av_rescale(film_->begin, rate_, UnitsPerSecond);
        const LONGLONG first = av_rescale_q(sound_.Track().Start(), sound_.Track().Stream().time_base, {1, rate_});
        int offset = 0;
        if (!sound_.At(first, &offset)) return;
        const LONGLONG start = first - std::min(offset, 0);
        const bool isAlone =
            std::ranges::none_of(film_->tracks, [](const AsfTrack& track) { return !track.output.isSound; });
        const bool isWhole = start - first <= rate_ / 4;
        if ((isAlone && isWhole) || std::abs(start - begin_) <= rate_ / 500) begin_ = start;
    }

    std::shared_ptr<const AsfFilm> film_;
    const SampleForm form_;
    const int rate_;
    SteadySound sound_;
    LONGLONG begin_ = 0;
    LONGLONG next_ = 0;
};

}  // namespace

std::vector<AsfTrack> TracksOf(const AVFormatContext* container, const AsfHeader* header) {
    const std::vector<const AsfStream*> outputs = header ? header->Outputs() : std::vector<const AsfStream*>();
    std::vector<AsfTrack> tracks;
    for (unsigned i = 0; i < container->nb_streams; ++i) {
        const AVStream& stream = *container->streams[i];
        const AVCodecParameters& codec = *stream.codecpar;
        // Streams are known by their numbers; pictures of covers have none.
        if (stream.disposition & AV_DISPOSITION_ATTACHED_PIC) continue;
        const auto found =
            std::ranges::find_if(outputs, [&](const AsfStream* facts) { return facts->number == stream.id; });
        if (header && found == outputs.end()) continue;
        AsfTrack track{.stream = header ? **found : FactsOf(stream), .index = static_cast<int>(i)};
        if (track.stream.isVideo && HasSize(codec)) {
            track.rate = AnnouncedRate(track.stream, stream);
            track.output = PictureOutput(stream, track.rate);
        } else if (track.stream.isSound && codec.sample_rate > 0 && codec.ch_layout.nb_channels > 0) {
            track.output = SoundOutput(codec);
            track.frameSamples = FrameSamples(codec);
        } else {
            continue;
        }
        track.output.hasDecoder = avcodec_find_decoder(codec.codec_id) != nullptr;
        tracks.push_back(std::move(track));
    }
    return tracks;
}

HRESULT OpenFilm(const std::string& path, std::shared_ptr<const AsfFilm>* result) {
    struct Known {
        FILETIME written{};
        std::weak_ptr<const AsfFilm> film;
    };
    static Lock lock;
    static std::vector<Known> known;

    const UniqueFile file(CreateFile(path.c_str(), GENERIC_READ, FILE_SHARE_READ | FILE_SHARE_WRITE | FILE_SHARE_DELETE,
                                     nullptr, OPEN_EXISTING, 0, nullptr));
    FILETIME written{};
    if (!file || !GetFileTime(file.get(), nullptr, nullptr, &written)) return NS_E_FILE_OPEN_FAILED;
    {
        std::lock_guard guard(lock);
        std::erase_if(known, [](const Known& entry) { return entry.film.expired(); });
        for (const Known& entry : known)
            if (const auto film = entry.film.lock();
                film && film->path == path && CompareFileTime(&entry.written, &written) == 0) {
                *result = film;
                return S_OK;
            }
    }
    const auto film = std::make_shared<AsfFilm>();
    film->path = path;
    if (const HRESULT hr = film->header.Read(file.get()); FAILED(hr)) return hr;
    try {
        FindTracks(*film);
    } catch (const MediaFailure& failure) {
        const HRESULT hr = ResultOf(failure);
        return hr == E_FAIL ? NS_E_INVALID_DATA : hr;
    }
    if (film->tracks.empty()) return NS_E_INVALID_DATA;
    film->header.properties.fileSize = static_cast<ULONGLONG>(GetFileSize64(file.get()));
    std::lock_guard guard(lock);
    known.push_back({written, film});
    *result = film;
    return S_OK;
}

std::unique_ptr<AsfDecoder> AsfDecoder::Open(std::shared_ptr<const AsfFilm> film, std::size_t number) {
    const AsfTrack& track = film->tracks[number];
    if (track.output.isSound) return std::make_unique<SoundDecoder>(std::move(film), track);
    return std::make_unique<PictureDecoder>(std::move(film), track);
}
