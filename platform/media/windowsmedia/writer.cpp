#include "platform/media/windowsmedia/writer.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <new>

#include "platform/base/clock.h"
#include "platform/base/text.h"
#include "platform/base/time_units.h"
#include "platform/com/com.h"
#include "platform/media/even_rate.h"
#include "platform/media/ffmpeg/film_writer.h"
#include "platform/media/ffmpeg/media_file.h"
#include "platform/media/ffmpeg/picture_feed.h"
#include "platform/media/ffmpeg/sound_feed.h"
#include "platform/media/windowsmedia/asf_objects.h"
#include "platform/media/windowsmedia/codecs.h"
#include "platform/media/windowsmedia/encoders.h"

namespace {

/// For texts and markers that are changed later.
constexpr std::size_t Padding = 4096;
constexpr std::size_t StreamRoom = 512;  ///< what each stream adds to the muxer's header
constexpr DWORD SeekableFlag = 2;

/// The muxer never splits sound: packets that whole blocks don't fill are mostly padding.
std::string PacketsFor(std::span<AVStream* const> streams) {
    constexpr int Usual = 3200, PacketStart = 15, BlockStart = 17;
    int size = Usual;
    if (streams.size() == 1 && streams[0]->codecpar->codec_type == AVMEDIA_TYPE_AUDIO) {
        const int block = streams[0]->codecpar->block_align + BlockStart;
        size = std::max((Usual - PacketStart) / block, 1) * block + PacketStart;
    }
    return "packet_size=" + std::to_string(size);
}

/// Pictures at the source's own rate, unless the stream wants fewer.
class PictureStream {
public:
    PictureStream(const WM_STREAM_CONFIG& stream, const WM_INPUT_PROPS& input)
        : width_(stream.width),
          height_(stream.height),
          sourceRate_(input.frameRate),
          rate_(RateOf(stream, input.frameRate)),
          coder_(OpenPictureEncoder(stream, rate_, ShapeOf(stream, input))),
          feed_(*reinterpret_cast<const BITMAPINFOHEADER*>(input.format.data()), FormFor(coder_->Codec())) {}

    std::unique_ptr<TrackCoder> TakeCoder() { return std::move(coder_); }
    AVRational Rate() const { return rate_; }
    bool TakesTheSameAs(const PictureStream& other) const {
        return width_ == other.width_ && height_ == other.height_ && av_cmp_q(rate_, other.rate_) == 0;
    }

    /// NULL for a picture that is gone before the next one is due.
    FramePtr Frame(LONGLONG time, INSSBuffer& sample) {
        const double perUnit = av_q2d(rate_) / UnitsPerSecond;
        const double begin = static_cast<double>(time) * perUnit;
        const double end = begin + (sourceRate_ > 0 ? av_q2d(rate_) / sourceRate_ : 1);
        // Times are rounded to whole units.
        const auto number = static_cast<LONGLONG>(std::ceil(begin - 0.001));
        if (static_cast<double>(number) >= end - 0.001 || number <= last_) return nullptr;
        last_ = number;
        if (auto decoded = DecodedPicture::From(ComPtr(&sample).As<IMediaPicture>().Get()))
            return feed_.NextFrame(std::move(decoded), number);
        BYTE* bits = nullptr;
        DWORD length = 0;
        if (FAILED(sample.GetBufferAndLength(&bits, &length))) throw MediaFailure{AVERROR(EINVAL)};
        return feed_.NextFrame(bits, number);
    }

private:
    static AVRational RateOf(const WM_STREAM_CONFIG& stream, double sourceRate) {
        const double wanted = stream.averageTime > 0 ? UnitsPerSecond / static_cast<double>(stream.averageTime) : 0;
        // The profile counts whole frames a second, and sources needn't.
        const bool isSource = sourceRate > 0 && (wanted <= 0 || sourceRate < wanted + 0.5);
        const double rate = isSource ? sourceRate : EvenRate(sourceRate, wanted);
        for (const AVRational exact : {AVRational{24000, 1001}, {30000, 1001}, {60000, 1001}})
            if (std::abs(av_q2d(exact) - rate) < 0.001) return exact;
        return av_d2q(rate, 10000);
    }
    /// The picture keeps its shape in whatever size.
    static double ShapeOf(const WM_STREAM_CONFIG& stream, const WM_INPUT_PROPS& input) {
        const auto& source = *reinterpret_cast<const BITMAPINFOHEADER*>(input.format.data());
        const double shape = input.pixelAspect * source.biWidth / std::max(std::abs(source.biHeight), 1);
        return shape * stream.height / std::max<LONG>(stream.width, 1);
    }

    const LONG width_;
    const LONG height_;
    const double sourceRate_;
    const AVRational rate_;
    std::unique_ptr<CodecCoder> coder_;
    PictureFeed feed_;
    LONGLONG last_ = -1;
};

/// Decoders drop the first two frames, and the encoder is one behind: silence goes before and after.
class SoundStream {
public:
    SoundStream(const WM_STREAM_CONFIG& stream, const WM_INPUT_PROPS& input, bool isSong)
        : coder_(OpenSoundEncoder(stream, isSong)),
          frameSize_(coder_->Codec().frame_size),
          sampleRate_(coder_->Codec().sample_rate),
          feed_(*reinterpret_cast<const WAVEFORMATEX*>(input.format.data()), coder_->Codec(),
                isSong ? BlockFrames : 1) {}

    std::unique_ptr<TrackCoder> TakeCoder() { return std::move(coder_); }
    /// By how much it begins before the film.
    int LeadMs() const { return static_cast<int>(av_rescale(2 * frameSize_, 1000, sampleRate_)); }

    template <typename Take>
    void Add(const BYTE* samples, DWORD bytes, const Take& take) {
        feed_.Add(samples, bytes);
        TakeFrames(take);
    }
    template <typename Take>
    void End(const Take& take) {
        feed_.End();
        TakeFrames(take);
        if (last_) take(Silence(next_));
    }

private:
    template <typename Take>
    void TakeFrames(const Take& take) {
        while (FramePtr frame = feed_.NextFrame()) {
            if (!last_) {
                last_ = NewFrame();
                CheckMedia(av_frame_ref(last_.get(), frame.get()));
                take(Silence(-frameSize_));
            }
            Clip(*frame);
            frame = FilledUp(std::move(frame), frameSize_);  // a shorter frame would be the last one
            next_ = frame->pts + frame->nb_samples;
            take(std::move(frame));
        }
    }
    FramePtr Silence(LONGLONG time) const {
        FramePtr frame = SilenceLike(*last_, frameSize_);
        frame->pts = time;
        return frame;
    }
    /// Rate converters overshoot, and the encoder refuses what lies beyond full scale.
    static void Clip(const AVFrame& frame) {
        for (int i = 0; i < frame.ch_layout.nb_channels; ++i) {
            auto* const samples = reinterpret_cast<float*>(frame.extended_data[i]);
            for (int k = 0; k < frame.nb_samples; ++k) samples[k] = std::clamp(samples[k], -1.0F, 1.0F);
        }
    }

    std::unique_ptr<CodecCoder> coder_;
    const int frameSize_;
    const int sampleRate_;
    SoundFeed feed_;
    FramePtr last_;  ///< what the frames look like, once there was one
    LONGLONG next_ = 0;
};

struct Stream {
    WM_STREAM_CONFIG config;
    std::size_t track = 0;
    std::unique_ptr<PictureStream> pictures;
    std::unique_ptr<SoundStream> sound;
};

struct Input {
    WM_INPUT_PROPS properties;
    ComPtr<INSSBuffer> first;  ///< kept until all inputs had theirs
    LONGLONG firstTime = 0;
    std::vector<Stream> streams;

    LONGLONG LengthOf(INSSBuffer& sample) const {
        if (!properties.isSound)
            return properties.frameRate > 0 ? static_cast<LONGLONG>(UnitsPerSecond / properties.frameRate + 0.5) : 0;
        BYTE* data = nullptr;
        DWORD length = 0;
        sample.GetBufferAndLength(&data, &length);
        const auto& format = *reinterpret_cast<const WAVEFORMATEX*>(properties.format.data());
        return av_rescale(length / std::max<WORD>(format.nBlockAlign, 1), UnitsPerSecond,
                          std::max<DWORD>(format.nSamplesPerSec, 1));
    }
};

class Writer final : public ComObject<IWMWriter, HeaderInfo> {
public:
    HRESULT SetProfile(IWMProfile* profile) override;
    HRESULT SetOutputFilename(LPCWSTR path) override {
        path_ = FromWide(path);
        return S_OK;
    }
    DWORD GetInputCount() override { return static_cast<DWORD>(inputs_.size()); }
    HRESULT GetInputProps(DWORD input, WM_INPUT_PROPS* properties) override;
    HRESULT SetInputProps(DWORD input, const WM_INPUT_PROPS& properties) override;
    HRESULT SetGoesOn(std::function<bool(LONGLONG time)> goesOn) override {
        goesOn_ = std::move(goesOn);
        return S_OK;
    }
    HRESULT BeginWriting() override;
    HRESULT AllocateSample(DWORD bytes, INSSBuffer** sample) override;
    HRESULT WriteSample(DWORD input, LONGLONG time, INSSBuffer* sample) override;
    HRESULT EndWriting() override;

private:
    void OpenStreams();
    void Write(Input& input, LONGLONG time, INSSBuffer& sample);
    void WritePicture(Input& input, LONGLONG time, INSSBuffer& sample);
    HRESULT WriteHeader();
    void Describe(AsfHeader& header, const Stream& stream) const;

    ComPtr<IWMProfile> profile_;
    std::string path_;
    std::vector<Input> inputs_;
    LONGLONG end_ = 0;  ///< of the longest source
    std::function<bool(LONGLONG time)> goesOn_;

    // In the order in which they depend on each other.
    UniqueFile file_;
    std::unique_ptr<MediaOutput> output_;
    std::unique_ptr<FilmWriter> film_;
    LONGLONG packets_ = 0;  ///< where they begin
    /// Packets have no times below zero: all are stored later by as much as the sound begins before the film. By more,
    /// players that go by those times would find the film's start too late, and leave it out.
    int leadMs_ = 0;
};

HRESULT Writer::SetProfile(IWMProfile* profile) {
    profile_ = ComPtr(profile);
    inputs_.clear();
    WM_STREAM_CONFIG stream;
    for (DWORD i = 0; SUCCEEDED(profile->GetStream(i, &stream)); ++i) {
        const auto found = std::ranges::find(inputs_, stream.connection,
                                             [](const Input& input) { return input.properties.connection; });
        Input& input = found == inputs_.end() ? inputs_.emplace_back() : *found;
        input.properties.connection = stream.connection;
        input.properties.isSound = stream.isSound;
        input.streams.push_back({stream, 0, {}, {}});
    }
    return S_OK;
}

HRESULT Writer::GetInputProps(DWORD input, WM_INPUT_PROPS* properties) {
    if (input >= inputs_.size()) return E_INVALIDARG;
    *properties = inputs_[input].properties;
    return S_OK;
}

HRESULT Writer::SetInputProps(DWORD number, const WM_INPUT_PROPS& properties) {
    if (number >= inputs_.size()) return E_INVALIDARG;
    Input& input = inputs_[number];
    const std::size_t least = properties.isSound ? sizeof(WAVEFORMATEX) : sizeof(BITMAPINFOHEADER);
    if (properties.isSound != input.properties.isSound || properties.format.size() < least) return E_INVALIDARG;
    const std::u16string connection = input.properties.connection;
    input.properties = properties;
    input.properties.connection = connection;
    return S_OK;
}

HRESULT Writer::BeginWriting() {
    if (const WMAttribute* const isProtected = header_.Find(u"Use_DRM"); isProtected && isProtected->AsNumber())
        return NS_E_DRM_NO_RIGHTS;
    file_.reset(
        CreateFile(path_.c_str(), GENERIC_READ | GENERIC_WRITE, FILE_SHARE_READ, nullptr, CREATE_ALWAYS, 0, nullptr));
    return file_ ? S_OK : MakeHresult(0x8004E006);
}

HRESULT Writer::AllocateSample(DWORD bytes, INSSBuffer** sample) {
    *sample = new (std::nothrow) MemoryBuffer(bytes);
    return *sample ? S_OK : E_OUTOFMEMORY;
}

HRESULT Writer::WriteSample(DWORD number, LONGLONG time, INSSBuffer* sample) {
    if (number >= inputs_.size() || !file_ || inputs_[number].properties.format.empty()) return E_INVALIDARG;
    Input& input = inputs_[number];
    end_ = std::max(end_, time + input.LengthOf(*sample));
    try {
        if (!film_ && !input.first) {
            input.first = ComPtr(sample);
            input.firstTime = time;
            return S_OK;
        }
        if (!film_) OpenStreams();
        Write(input, time, *sample);
        return S_OK;
    } catch (const MediaFailure& failure) {
        if (failure.code == AVERROR_ENCODER_NOT_FOUND)
            return input.properties.isSound ? NS_E_AUDIO_CODEC_NOT_INSTALLED : NS_E_VIDEO_CODEC_NOT_INSTALLED;
        return ResultOf(failure);
    }
}

/// The film is there once its header is written: when that fails, the next call tells the same reason.
void Writer::OpenStreams() {
    output_ = std::make_unique<MediaOutput>(file_.get(), "asf", MediaOutput::Order::ByTime);
    auto film = std::make_unique<FilmWriter>(
        [this](std::size_t track, PacketPtr packet) { output_->Write(track, std::move(packet)); },
        [this](std::size_t, double seconds) {
            return !goesOn_ || goesOn_(static_cast<LONGLONG>(seconds * UnitsPerSecond));
        });
    const bool isSong =
        std::ranges::all_of(inputs_, [](const Input& input) { return input.properties.isSound || !input.first; });
    std::size_t streams = 0;
    for (Input& input : inputs_) {
        if (!input.first) continue;
        for (Stream& stream : input.streams) {
            std::unique_ptr<TrackCoder> coder;
            if (input.properties.isSound) {
                stream.sound = std::make_unique<SoundStream>(stream.config, input.properties, isSong);
                coder = stream.sound->TakeCoder();
                leadMs_ = std::max(leadMs_, stream.sound->LeadMs());
            } else {
                stream.pictures = std::make_unique<PictureStream>(stream.config, input.properties);
                coder = stream.pictures->TakeCoder();
            }
            output_->AddTrack(*coder);
            stream.track = film->AddTrack(std::move(coder));
            ++streams;
        }
    }
    (*output_)->output_ts_offset = leadMs_ * 1000;
    output_->WriteHeader(PacketsFor({(*output_)->streams, (*output_)->nb_streams}).c_str());
    packets_ = avio_seek((*output_)->pb,
                         static_cast<std::int64_t>(header_.Bytes().size() + Padding + streams * StreamRoom), SEEK_CUR);
    CheckMedia(static_cast<int>(std::min<LONGLONG>(packets_, 0)));
    film_ = std::move(film);
    for (Input& input : inputs_)
        if (const ComPtr<INSSBuffer> first = std::move(input.first)) Write(input, input.firstTime, *first.Get());
}

void Writer::Write(Input& input, LONGLONG time, INSSBuffer& sample) {
    if (!input.properties.isSound) return WritePicture(input, time, sample);
    BYTE* data = nullptr;
    DWORD length = 0;
    if (FAILED(sample.GetBufferAndLength(&data, &length))) throw MediaFailure{AVERROR(EINVAL)};
    for (Stream& stream : input.streams)
        stream.sound->Add(data, length, [&](FramePtr frame) { film_->Add(stream.track, std::move(frame)); });
}

/// Bands differ in their bit rates alone, mostly: what was made for one serves the next.
void Writer::WritePicture(Input& input, LONGLONG time, INSSBuffer& sample) {
    const Stream* made = nullptr;
    FramePtr picture;
    for (Stream& stream : input.streams) {
        if (!made || !stream.pictures->TakesTheSameAs(*made->pictures)) {
            picture = stream.pictures->Frame(time, sample);
            made = &stream;
        }
        if (!picture) continue;
        FramePtr frame = NewFrame();
        CheckMedia(av_frame_ref(frame.get(), picture.get()));
        film_->Add(stream.track, std::move(frame));
    }
}

HRESULT Writer::EndWriting() {
    if (!file_) return E_UNEXPECTED;
    HRESULT hr = S_OK;
    try {
        if (!film_) OpenStreams();
        for (Input& input : inputs_)
            for (Stream& stream : input.streams)
                if (stream.sound)
                    stream.sound->End([&](FramePtr frame) { film_->Add(stream.track, std::move(frame)); });
        film_->Finish();
        output_->Finish();
        hr = WriteHeader();
    } catch (const MediaFailure& failure) {
        hr = ResultOf(failure);
    }
    film_.reset();
    output_.reset();
    file_.reset();
    return hr;
}

void Writer::Describe(AsfHeader& header, const Stream& stream) const {
    const WORD number = static_cast<WORD>(stream.track + 1);
    const auto found = std::ranges::find(header.streams, number, &AsfStream::number);
    if (found == header.streams.end()) return;
    const DWORD bitrate = stream.config.bitrate;
    WMCodec codec{stream.config.isSound, {}, {}, {}};
    LONGLONG averageTime = 0;
    if (codec.isSound) {
        WORD tag = 0;
        std::memcpy(&tag, found->format.data(), sizeof tag);
        codec.name = NameOfSound(tag);
        codec.information.assign(found->format.begin(), found->format.begin() + sizeof tag);
    } else {
        codec.name = NameOfVideo(stream.config.compression);
        const auto* const code = reinterpret_cast<const BYTE*>(&stream.config.compression);
        codec.information.assign(code, code + sizeof(DWORD));
        averageTime = av_rescale(UnitsPerSecond, stream.pictures->Rate().den, stream.pictures->Rate().num);
    }
    header.codecs.push_back(codec);

    const DWORD window = stream.config.bufferWindow == WM_DEFAULT_BUFFER ? 3000 : stream.config.bufferWindow;
    AsfWriter out;
    out.Put(ULONGLONG{0});  // begin and end: those of the file
    out.Put(ULONGLONG{0});
    for (int i = 0; i < 2; ++i) {
        out.Put(bitrate);
        out.Put(window);
        out.Put(DWORD{0});
    }
    out.Put(DWORD{0});
    out.Put(DWORD{2});  // can be sought in
    out.Put(number);
    out.Put(WORD{0});
    out.Put(averageTime);
    out.Put(DWORD{0});
    header.extension.push_back({AsfId::StreamExtension, out.Data()});
}

/// Over the muxer's header and the gap behind it, up to the packets. What the muxer wrote behind these goes: it mixes
/// the key frames of all streams in one index.
HRESULT Writer::WriteHeader() {
    AsfHeader header;
    if (const HRESULT hr = header.Read(file_.get()); FAILED(hr)) return hr;
    header.attributes = header_.attributes;
    header.markers = header_.markers;
    header.scripts = header_.scripts;
    header.codecs.clear();
    std::erase_if(header.extension, [](const AsfObject& object) { return object.id == AsfId::StreamExtension; });
    std::erase_if(header.objects, [](const AsfObject& object) { return object.id == AsfId::Bitrates; });

    AsfWriter bitrates;
    WORD count = 0;
    bitrates.Put(count);
    const std::vector<WORD> exclusion = profile_->GetMutualExclusion();
    std::vector<WORD> excluded;
    for (const Input& input : inputs_) {
        for (const Stream& stream : input.streams) {
            if (!stream.sound && !stream.pictures) continue;
            Describe(header, stream);
            const auto number = static_cast<WORD>(stream.track + 1);
            bitrates.Put(number);
            bitrates.Put(stream.config.bitrate);
            ++count;
            if (std::ranges::find(exclusion, stream.config.number) != exclusion.end()) excluded.push_back(number);
        }
    }
    bitrates.Patch(0, count);
    header.objects.push_back({AsfId::Bitrates, bitrates.Data()});
    if (excluded.size() > 1) {
        AsfWriter group;
        group.Put(AsfId::ExclusionByBitrate);
        group.Put(static_cast<WORD>(excluded.size()));
        for (const WORD number : excluded) group.Put(number);
        header.objects.push_back({AsfId::Exclusion, group.Data()});
    }

    AsfFileProperties& properties = header.properties;
    const LONGLONG fileEnd = packets_ + static_cast<LONGLONG>(properties.packets) * properties.largestPacket;
    CoCreateGuid(&properties.fileId);
    FILETIME now;
    GetSystemTimeAsFileTime(&now);
    properties.created = FileTimeValue(now);
    properties.fileSize = static_cast<ULONGLONG>(fileEnd);
    // The source's length, not that of the codec's last frame.
    const bool isFilm = std::ranges::any_of(
        inputs_, [](const Input& input) { return !input.streams.empty() && input.streams.front().pictures; });
    // Some players know no times below zero. They play what comes before a song all the same, and leave out as much of
    // the song a second later: it is due from zero on where no picture has to wait for it.
    if (isFilm) properties.preroll += leadMs_;
    properties.playDuration = static_cast<ULONGLONG>(end_) + properties.preroll * UnitsPerMs;
    properties.sendDuration = static_cast<ULONGLONG>(end_);
    properties.flags = SeekableFlag;
    // What the film really takes: players that seek by it would land far behind the end by what it might have taken.
    const LONGLONG bitrate = av_rescale(fileEnd - packets_, 8 * UnitsPerSecond, std::max<LONGLONG>(end_, 1));
    properties.bitrate = static_cast<DWORD>(std::min<LONGLONG>(bitrate, UINT32_MAX));

    const auto room = static_cast<std::size_t>(packets_) - AsfDataObjectBytes;
    AsfWriter out;
    const std::vector<BYTE> bytes = header.Bytes(room);
    if (bytes.size() != room) return NS_E_INVALID_DATA;
    out.PutBytes(bytes);
    out.Put(AsfId::Data);
    out.Put(static_cast<ULONGLONG>(fileEnd - static_cast<LONGLONG>(room)));
    out.Put(properties.fileId);
    out.Put(properties.packets);
    out.Put(WORD{0x0101});
    const bool isWritten =
        SeekFile(file_.get(), 0, FILE_BEGIN) == 0 &&
        WriteFile(file_.get(), out.Data().data(), static_cast<DWORD>(out.Size()), nullptr, nullptr) &&
        SeekFile(file_.get(), fileEnd, FILE_BEGIN) == fileEnd && SetEndOfFile(file_.get()) &&
        FlushFileBuffers(file_.get());
    return isWritten ? S_OK : ResultOf(WriteFailure());
}

}  // namespace

HRESULT WMCreateWriter(IWMWriter** writer) {
    *writer = new (std::nothrow) Writer;
    return *writer ? S_OK : E_OUTOFMEMORY;
}
