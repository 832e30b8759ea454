#include "platform/media/windowsmedia/net_film.h"

#include <algorithm>
#include <cstring>
#include <deque>
#include <map>

#include "platform/base/text.h"
#include "platform/base/time_units.h"
#include "platform/media/ffmpeg/decoded_picture.h"
#include "platform/media/ffmpeg/decoded_sound.h"

namespace {

constexpr AVRational Units{1, UnitsPerSecond};
constexpr int LongestPlayList = 1 << 16;
constexpr const char* Protocols = "http,https,tls,tcp,mmsh,mmst";

int IsGivenUp(void* flag) { return *static_cast<const std::atomic<bool>*>(flag); }

std::string SchemeOf(const std::string& address) { return FoldCase(address.substr(0, address.find("://"))); }

bool IsPlayList(std::string address) {
    address = FoldCase(address.substr(0, address.find_first_of("?#")));
    return address.ends_with(".asx") || address.ends_with(".wax") || address.ends_with(".wvx");
}

/// The connections that an address stands for, in the order of trying.
std::vector<std::string> Ways(const std::string& address) {
    const std::string scheme = SchemeOf(address);
    if (scheme == "mms") return {"mmst" + address.substr(3), "mmsh" + address.substr(3)};
    if (scheme == "http" || scheme == "https" || scheme == "mmst") return {address};
    throw MediaFailure{AVERROR_PROTOCOL_NOT_FOUND};
}

/// What the first "Ref href" of a play list names. Anything else in it is nobody's business.
std::string FirstReference(const std::string& address, const AVIOInterruptCB& interrupt) {
    AVIOContext* io = nullptr;
    AVDictionary* options = nullptr;
    av_dict_set(&options, "protocol_whitelist", Protocols, 0);
    const int opened = avio_open2(&io, address.c_str(), AVIO_FLAG_READ, &interrupt, &options);
    av_dict_free(&options);
    CheckMedia(opened);
    std::string text(LongestPlayList, '\0');
    const int read = avio_read(io, reinterpret_cast<unsigned char*>(text.data()), LongestPlayList);
    avio_closep(&io);
    text.resize(static_cast<std::size_t>(std::max(read, 0)));
    const std::size_t reference = FoldCase(text).find("<ref");
    const std::size_t open = reference == std::string::npos ? reference : text.find('"', reference);
    const std::size_t close = open == std::string::npos ? open : text.find('"', open + 1);
    if (close == std::string::npos) throw MediaFailure{AVERROR_INVALIDDATA};
    return text.substr(open + 1, close - open - 1);
}

/// FFmpeg has names of its own for what the header says.
void TakeTexts(const AVDictionary* metadata, AsfHeader& header) {
    const std::pair<const char*, const char16_t*> names[] = {
        {"title", u"Title"},         {"artist", u"Author"},  {"comment", u"Description"},
        {"copyright", u"Copyright"}, {"genre", u"WM/Genre"}, {"album", u"WM/AlbumTitle"},
        {"date", u"WM/Year"},        {"track", u"WM/Track"}, {"WM/PromotionURL", u"WM/PromotionURL"},
        {"composer", u"WM/Composer"}};
    for (const auto& [from, to] : names)
        if (const AVDictionaryEntry* const entry = av_dict_get(metadata, from, nullptr, 0))
            header.Set(to, WMAttribute::Text(ToWide(entry->value)));
}

}  // namespace

/// Decodes what comes, as it comes.
class NetFilm::Supply final : public SampleSupply {
public:
    Supply(AVFormatContext* format, const AsfFilm& film) : format_(format), film_(film) {
        for (const AsfTrack& track : film.tracks) decoders_[track.index] = OpenDecoder(*format->streams[track.index]);
    }

    const AsfSample* Peek(DWORD* output) override {
        while (samples_.empty())
            if (!ReadPacket()) return nullptr;
        *output = samples_.front().first;
        return &samples_.front().second;
    }
    AsfSample Take() override {
        AsfSample sample = std::move(samples_.front().second);
        samples_.pop_front();
        return sample;
    }

private:
    bool ReadPacket() {
        const PacketPtr packet = NewPacket();
        const int result = av_read_frame(format_, packet.get());
        if (result == AVERROR_EOF) return false;
        CheckMedia(result);
        const auto track = std::ranges::find(film_.tracks, packet->stream_index, &AsfTrack::index);
        if (track == film_.tracks.end()) return true;
        AVCodecContext* const codec = decoders_[packet->stream_index].get();
        avcodec_send_packet(codec, packet.get());
        for (FramePtr frame = NewFrame(); avcodec_receive_frame(codec, frame.get()) >= 0; frame = NewFrame())
            Add(static_cast<DWORD>(track - film_.tracks.begin()), *track, std::move(frame));
        return true;
    }
    void Add(DWORD output, const AsfTrack& track, FramePtr frame) {
        LONGLONG& next = ends_[output];
        if (frame->best_effort_timestamp != AV_NOPTS_VALUE)
            next = av_rescale_q(frame->best_effort_timestamp, format_->streams[track.index]->time_base, Units) -
                   film_.begin;
        const LONGLONG time = std::max<LONGLONG>(next, 0);
        AsfSample sample{time, track.output.averageTime, {}};
        if (track.output.isSound) {
            const SampleForm form{track.output.sound.nChannels, track.output.sound.wBitsPerSample};
            const auto buffer = ComPtr<MemoryBuffer>::Adopt(
                new MemoryBuffer(static_cast<std::size_t>(frame->nb_samples) * static_cast<std::size_t>(form.Bytes())));
            BYTE* bytes = nullptr;
            DWORD length = 0;
            buffer->GetBufferAndLength(&bytes, &length);
            CopySamples(*frame, 0, frame->nb_samples, form, bytes);
            sample.duration = av_rescale_q(frame->nb_samples, {1, std::max(frame->sample_rate, 1)}, Units);
            sample.buffer = ComPtr<INSSBuffer>(buffer.Get());
        } else {
            const BITMAPINFOHEADER& picture = track.output.picture;
            const auto decoded =
                ComPtr<DecodedPicture>::Adopt(new DecodedPicture(std::move(frame), picture.biWidth, picture.biHeight));
            sample.buffer = ComPtr<INSSBuffer>::Adopt(new PictureBuffer(
                ComPtr<IMediaPicture>(static_cast<IMediaPicture*>(decoded.Get())), picture.biSizeImage));
        }
        next = time + sample.duration;
        samples_.emplace_back(output, std::move(sample));
    }

    AVFormatContext* format_;
    const AsfFilm& film_;
    std::map<int, CodecPtr> decoders_;
    std::map<DWORD, LONGLONG> ends_;
    std::deque<std::pair<DWORD, AsfSample>> samples_;
};

NetFilm::NetFilm(const std::string& address, const std::atomic<bool>& isGivenUp) : isGivenUp_(isGivenUp) {
    Connect(IsPlayList(address) ? FirstReference(address, {IsGivenUp, const_cast<std::atomic<bool>*>(&isGivenUp_)})
                                : address);
    const auto film = std::make_shared<AsfFilm>();
    film->path = address;
    film->begin = format_->start_time == AV_NOPTS_VALUE ? 0 : av_rescale_q(format_->start_time, AV_TIME_BASE_Q, Units);
    film->tracks = TracksOf(format_, nullptr);
    if (format_->duration > 0)
        film->header.properties.playDuration =
            static_cast<ULONGLONG>(av_rescale_q(format_->duration, AV_TIME_BASE_Q, Units));
    film->header.properties.bitrate = static_cast<DWORD>(std::max<std::int64_t>(format_->bit_rate, 0));
    film->header.properties.flags = format_->pb && (format_->pb->seekable & AVIO_SEEKABLE_NORMAL) ? 2 : 0;
    for (const AsfTrack& track : film->tracks) film->header.streams.push_back(track.stream);
    TakeTexts(format_->metadata, film->header);
    facts_ = film;
    if (film->tracks.empty()) {
        avformat_close_input(&format_);
        throw MediaFailure{AVERROR_INVALIDDATA};
    }
}

void NetFilm::Connect(std::string address) {
    int result = AVERROR_PROTOCOL_NOT_FOUND;
    for (const std::string& way : Ways(address)) {
        format_ = CheckMedia(avformat_alloc_context());
        format_->interrupt_callback = {IsGivenUp, const_cast<std::atomic<bool>*>(&isGivenUp_)};
        format_->format_whitelist = av_strdup("asf");
        format_->protocol_whitelist = av_strdup(Protocols);
        result = avformat_open_input(&format_, way.c_str(), nullptr, nullptr);  // frees it when it fails
        if (result < 0) continue;
        result = avformat_find_stream_info(format_, nullptr);
        if (result >= 0) return;
        avformat_close_input(&format_);
    }
    CheckMedia(result);
}

NetFilm::~NetFilm() { avformat_close_input(&format_); }

std::unique_ptr<SampleSupply> NetFilm::Play(LONGLONG time) {
    const bool canSeek = facts_->header.properties.flags & 2;
    if (canSeek)
        avformat_seek_file(format_, -1, INT64_MIN, av_rescale_q(time + facts_->begin, Units, AV_TIME_BASE_Q), INT64_MAX,
                           0);
    return std::make_unique<Supply>(format_, *facts_);
}
