#include "platform/media/mpeg/picture_reader.h"

#include "platform/media/ffmpeg/decoded_picture.h"
#include "platform/media/ffmpeg/releases.h"
#include "platform/media/ffmpeg/steady_shape.h"
#include "platform/media/mpeg/unit_reader.h"

namespace {

constexpr int MostTries = 4;

}  // namespace

class PictureReader::Decoder {
public:
    Decoder(std::shared_ptr<MpegFilm> film, std::size_t stream)
        : format_(film->Streams()[stream]),
          codec_(OpenDecoder(AV_CODEC_ID_MPEG2VIDEO, "",
                             DecoderThreads(AV_CODEC_ID_MPEG2VIDEO, format_.height))),  // and MPEG-1
          units_(std::move(film), stream) {}

    /// NULL behind the last frame.
    ComPtr<IMediaPicture> Read(std::int64_t frame);

private:
    struct Picture {
        ComPtr<IMediaPicture> picture;  ///< the same for all frames that it shows in
        std::int64_t start = 0;
    };

    void SeekTo(const UnitEntry& entry);
    void FindPicture(std::int64_t frame);
    Picture DecodeNext();
    void Feed();

    MpegFilm::Stream format_;
    CodecPtr codec_;
    UnitReader units_;
    SteadyShape shape_;
    bool isOpen_ = false;
    bool isFed_ = false;    ///< holds pictures back, maybe
    bool isAtEnd_ = false;  ///< of the units
    bool hasEnded_ = false;
    std::int64_t entryStart_ = 0;
    Picture shown_;
    Picture next_;  ///< the first picture behind the shown one
};

/// The picture of a frame is the last that begins before it or with it.
ComPtr<IMediaPicture> PictureReader::Decoder::Read(std::int64_t frame) {
    std::optional<UnitEntry> entry = units_.EntryFor(frame);
    if (!entry) return nullptr;
    if (!isOpen_) {
        SeekTo(*units_.EntryFor(0));
        next_ = DecodeNext();
    }
    const bool isBehind = shown_.picture && frame < shown_.start;
    if (isBehind || entry->unit >= units_.NextNumber()) SeekTo(*entry);
    FindPicture(frame);
    // Where nothing can be decoded from here to the end, the last picture before stays.
    for (int tries = 0; !shown_.picture && !next_.picture && entry->unit > 0 && tries < MostTries; ++tries) {
        entry = units_.EntryBefore(entry->unit - 1);
        SeekTo(*entry);
        FindPicture(frame);
    }
    const Picture& picture = shown_.picture ? shown_ : next_;
    if (!picture.picture) throw MediaFailure{AVERROR_INVALIDDATA};
    return picture.picture;
}

void PictureReader::Decoder::FindPicture(std::int64_t frame) {
    while (!hasEnded_ && (!next_.picture || next_.start <= frame)) {
        if (next_.picture) shown_ = std::move(next_);
        next_ = DecodeNext();
    }
}

void PictureReader::Decoder::SeekTo(const UnitEntry& entry) {
    avcodec_flush_buffers(codec_.get());
    units_.SeekTo(entry);
    entryStart_ = entry.start;
    shown_ = {};
    next_ = {};
    isFed_ = isAtEnd_ = hasEnded_ = false;
    isOpen_ = true;
}

/// No frame at the end of the film.
PictureReader::Decoder::Picture PictureReader::Decoder::DecodeNext() {
    for (;;) {
        FramePtr frame = NewFrame();
        const int result = avcodec_receive_frame(codec_.get(), frame.get());
        if (result == 0) {
            const std::optional<Unit> unit = units_.Look(static_cast<std::uint32_t>(frame->pts));
            if (!unit || !unit->IsShown()) continue;
            frame->pts = unit->start;
            SetDuration(*frame, 1);
            return {ComPtr<IMediaPicture>::Adopt(
                        new DecodedPicture(shape_.Fit(std::move(frame)), format_.width, format_.height)),
                    unit->start};
        } else if (result == AVERROR_EOF) {
            hasEnded_ = isAtEnd_;
            if (hasEnded_) return {};
            avcodec_flush_buffers(codec_.get());
        } else if (result == AVERROR(EAGAIN)) {
            Feed();
        } else if (result == AVERROR(ENOMEM)) {
            throw MediaFailure{result};
        }
    }
}

/// Gives the decoder the next unit. At the end of a film it first has to hand out what it holds back.
void PictureReader::Decoder::Feed() {
    const std::optional<Unit> unit = units_.Look(units_.NextNumber());
    isAtEnd_ = !unit;
    if (isAtEnd_ || (unit->use == UnitUse::First && isFed_)) {
        isFed_ = false;
        avcodec_send_packet(codec_.get(), nullptr);
        return;
    }
    const PacketPtr packet = units_.Read(*unit);
    // Pictures that show before the entry need others from before it.
    if (!packet || unit->start < entryStart_) return;
    isFed_ = true;
    // What can't be decoded leaves the last picture standing.
    if (avcodec_send_packet(codec_.get(), packet.get()) == AVERROR(ENOMEM)) throw MediaFailure{AVERROR(ENOMEM)};
}

PictureReader::PictureReader(std::unique_ptr<Decoder> decoder) : decoder_(std::move(decoder)) {}
PictureReader::~PictureReader() = default;

HRESULT PictureReader::Open(std::shared_ptr<MpegFilm> film, std::size_t stream,
                            std::unique_ptr<PictureReader>& reader) {
    try {
        reader.reset(new PictureReader(std::make_unique<Decoder>(std::move(film), stream)));
        return S_OK;
    } catch (const MediaFailure& failure) {
        return ResultOf(failure);
    }
}

HRESULT PictureReader::Read(std::int64_t frame, IMediaPicture** picture) {
    try {
        *picture = decoder_->Read(frame).Detach();
        return *picture ? S_OK : S_FALSE;
    } catch (const MediaFailure& failure) {
        return ResultOf(failure);
    }
}
