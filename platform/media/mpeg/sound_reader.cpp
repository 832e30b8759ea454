#include "platform/media/mpeg/sound_reader.h"

#include <algorithm>

#include "platform/media/ffmpeg/decoded_sound.h"
#include "platform/media/mpeg/unit_reader.h"

namespace {

/// A frame is right only when those before it were decoded: they overlap, and those of layer III share their bytes.
constexpr std::uint32_t RunUpUnits = 16;

/// What a rate converter holds back at most, in samples.
constexpr std::size_t ConverterDelay = 64;

CodecPtr OpenSoundDecoder(int stream) {
    if (IsAc3Stream(stream)) return OpenDecoder(AV_CODEC_ID_AC3, "downmix=stereo");
    if (IsPcmStream(stream)) return OpenDecoder(AV_CODEC_ID_PCM_DVD);
    return OpenDecoder(AV_CODEC_ID_MP3);  // knows the other layers, too
}

}  // namespace

class SoundReader::Decoder {
public:
    Decoder(std::shared_ptr<MpegFilm> film, std::size_t stream)
        : rate_(film->Streams()[stream].rate.numerator),
          channels_(film->Streams()[stream].channels),
          packets_(film->Streams()[stream].number),
          codec_(OpenSoundDecoder(packets_)),
          units_(std::move(film), stream) {}

    /// How many there were.
    int Read(std::int64_t position, std::int16_t* samples, int count);

private:
    bool SeekTo(std::int64_t position);
    void Enter(std::uint32_t unit);
    void FitTo(std::int64_t count);
    void Decode(const Unit& unit);
    void Append(const AVFrame& frame);
    void Convert(const std::vector<std::int16_t>& samples, int rate);
    void TakeConverted(std::int64_t count);

    std::int64_t rate_;
    int channels_;
    int packets_;  ///< the number of those that the decoder is for
    CodecPtr codec_;
    UnitReader units_;

    // The unit that sounds: until the next one begins, with silence behind its own samples.
    std::int64_t start_ = 0;
    std::int64_t end_ = 0;
    std::vector<std::int16_t> samples_;
    std::optional<std::uint32_t> following_;

    // Joined films can differ in their rates.
    ResamplerPtr converter_;
    int converterRate_ = 0;
    std::vector<std::int16_t> converted_;
    std::int64_t convertedCount_ = 0;  ///< whole samples of the last unit in it
};

int SoundReader::Decoder::Read(std::int64_t position, std::int16_t* samples, int count) {
    int done = 0;
    while (done < count) {
        const std::int64_t at = position + done;
        if (at < start_ || at >= end_) {
            if (at == end_ && following_)
                Enter(*following_);
            else if (!SeekTo(at))
                break;
            continue;
        }
        const std::int64_t ready = start_ + static_cast<std::int64_t>(samples_.size()) / channels_;
        const std::int64_t until = std::min<std::int64_t>(at < ready ? std::min(ready, end_) : end_, position + count);
        const auto part = static_cast<int>(until - at);
        std::int16_t* out = samples + static_cast<std::ptrdiff_t>(done) * channels_;
        if (at < ready)
            std::copy_n(samples_.begin() + (at - start_) * channels_, part * channels_, out);
        else
            std::fill_n(out, part * channels_, std::int16_t{0});
        done += part;
    }
    return done;
}

/// False behind the end.
bool SoundReader::Decoder::SeekTo(std::int64_t position) {
    const std::optional<UnitEntry> entry = units_.EntryFor(position);
    if (!entry) return false;
    std::optional<std::uint32_t> wanted;
    std::optional<Unit> unit;
    std::uint32_t number = entry->unit;
    for (; (unit = units_.Look(number)); ++number) {
        if (!unit->IsShown()) continue;
        if (unit->start > position) break;
        wanted = number;
    }
    // Flushing would leave the rest of a packet in the decoder of uncompressed sound.
    codec_ = OpenSoundDecoder(packets_);
    converter_.reset();
    convertedCount_ = 0;
    const std::uint32_t target = wanted.value_or(number);
    const std::uint32_t first = target - std::min(target, RunUpUnits);
    units_.SeekTo(units_.EntryBefore(first));
    // Packets of uncompressed sound can begin inside of a group of samples, but never at an entry.
    while (units_.NextNumber() < first && !IsPcmStream(units_.NextPackets()))
        units_.Skip(*units_.Look(units_.NextNumber()));
    if (wanted) {
        Enter(*wanted);
        return position < end_;
    }
    // The film begins with silence.
    if (!unit) return false;
    following_ = number;
    samples_.clear();
    start_ = position;
    end_ = unit->start;
    return true;
}

/// Decodes up to the unit, which then sounds.
void SoundReader::Decoder::Enter(std::uint32_t number) {
    std::optional<Unit> unit;
    while (units_.NextNumber() <= number) {
        unit = units_.Look(units_.NextNumber());
        if (!unit) throw MediaFailure{AVERROR_BUG};
        if (convertedCount_ > 0) TakeConverted(convertedCount_);
        samples_.clear();
        Decode(*unit);
    }
    start_ = unit->start;
    end_ = start_ + static_cast<std::int64_t>(samples_.size()) / channels_ + convertedCount_;
    following_.reset();
    for (std::uint32_t next = number + 1; (unit = units_.Look(next)); ++next) {
        if (!unit->IsShown()) continue;
        following_ = next;
        end_ = unit->start;
        break;
    }
    if (convertedCount_ > 0) TakeConverted(std::clamp(end_ - start_, convertedCount_, convertedCount_ + 1));
    FitTo(end_ - start_);
    end_ = std::max(start_, std::min(end_, units_.KnownLength()));
}

/// Where the next unit begins a little before or behind the end of this one, the samples last until then.
void SoundReader::Decoder::FitTo(std::int64_t count) {
    const std::int64_t own = static_cast<std::int64_t>(samples_.size()) / channels_;
    if (count == own || std::abs(count - own) > own / StretchParts) return;
    std::vector<std::int16_t> fitted;
    for (std::int64_t i = 0; i < count * channels_; ++i) {
        const std::int64_t at = i / channels_ * own, channel = i % channels_, left = at / count;
        const int from = samples_[left * channels_ + channel];
        const int to = samples_[std::min(left + 1, own - 1) * channels_ + channel];
        fitted.push_back(static_cast<std::int16_t>(from + (to - from) * (at % count) / count));
    }
    samples_ = std::move(fitted);
}

void SoundReader::Decoder::Decode(const Unit& unit) {
    const int packets = units_.NextPackets();
    const PacketPtr packet = units_.Read(unit);
    if (!packet) return;
    if (packets != packets_) {
        codec_ = OpenSoundDecoder(packets);
        packets_ = packets;
    }
    // What can't be decoded is silent.
    if (avcodec_send_packet(codec_.get(), packet.get()) == AVERROR(ENOMEM)) throw MediaFailure{AVERROR(ENOMEM)};
    const FramePtr frame = NewFrame();
    while (avcodec_receive_frame(codec_.get(), frame.get()) == 0) Append(*frame);
}

void SoundReader::Decoder::Append(const AVFrame& frame) {
    const std::size_t before = samples_.size();
    samples_.resize(before + static_cast<std::size_t>(frame.nb_samples) * channels_);
    CopySamples(frame, 0, frame.nb_samples, {channels_, 16}, samples_.data() + before);
    // What stands in for a damaged frame can be without a rate.
    if (frame.sample_rate <= 0 || frame.sample_rate == rate_) return converter_.reset();
    const std::vector<std::int16_t> samples(samples_.begin() + static_cast<std::ptrdiff_t>(before), samples_.end());
    samples_.resize(before);
    Convert(samples, frame.sample_rate);
}

void SoundReader::Decoder::Convert(const std::vector<std::int16_t>& samples, int rate) {
    if (!converter_ || converterRate_ != rate) {
        AVChannelLayout layout;
        av_channel_layout_default(&layout, channels_);
        SwrContext* context = nullptr;
        CheckMedia(swr_alloc_set_opts2(&context, &layout, AV_SAMPLE_FMT_S16, static_cast<int>(rate_), &layout,
                                       AV_SAMPLE_FMT_S16, rate, 0, nullptr));
        ResamplerPtr converter(context);
        CheckMedia(swr_init(context));
        converter_ = std::move(converter);
        converterRate_ = rate;
        converted_.assign(ConverterDelay * channels_, 0);
    }
    const int count = static_cast<int>(samples.size()) / channels_;
    const std::size_t before = converted_.size();
    const int room = CheckMedia(swr_get_out_samples(converter_.get(), count));
    converted_.resize(before + static_cast<std::size_t>(room) * channels_);
    auto* out = reinterpret_cast<std::uint8_t*>(converted_.data() + before);
    const auto* in = reinterpret_cast<const std::uint8_t*>(samples.data());
    const int made = CheckMedia(swr_convert(converter_.get(), &out, room, &in, count));
    converted_.resize(before + static_cast<std::size_t>(made) * channels_);

    convertedCount_ = count * rate_ / rate;
}

/// Units of another rate have a broken number of samples. What is left over waits for the next.
void SoundReader::Decoder::TakeConverted(std::int64_t count) {
    const auto end = converted_.begin() +
                     std::min<std::ptrdiff_t>(count * channels_, static_cast<std::ptrdiff_t>(converted_.size()));
    samples_.assign(converted_.begin(), end);
    converted_.erase(converted_.begin(), end);
    convertedCount_ = 0;
}

SoundReader::SoundReader(std::unique_ptr<Decoder> decoder) : decoder_(std::move(decoder)) {}
SoundReader::~SoundReader() = default;

HRESULT SoundReader::Open(std::shared_ptr<MpegFilm> film, std::size_t stream, std::unique_ptr<SoundReader>& reader) {
    try {
        reader.reset(new SoundReader(std::make_unique<Decoder>(std::move(film), stream)));
        return S_OK;
    } catch (const MediaFailure& failure) {
        return ResultOf(failure);
    }
}

HRESULT SoundReader::Read(std::int64_t position, std::int16_t* samples, int count, int* read) {
    *read = 0;
    try {
        *read = decoder_->Read(position, samples, count);
        return *read > 0 ? S_OK : S_FALSE;
    } catch (const MediaFailure& failure) {
        return ResultOf(failure);
    }
}
