#include "platform/media/picture_reader.h"

#include <cstring>

#include "platform/media/colours.h"
#include "platform/media/unit_reader.h"

namespace {

constexpr int HighestStandardLines = 576;
constexpr int MostTries = 4;

PlanarPicture PlanesOf(const AVFrame& frame) {
    return {{frame.data[0], frame.data[1], frame.data[2]},
            {frame.linesize[0], frame.linesize[1], frame.linesize[2]},
            frame.width,
            frame.height};
}

ColourMatrix MatrixOf(const AVFrame& frame) {
    // Damaged headers bring numbers that the enumeration doesn't have.
    std::underlying_type_t<AVColorSpace> space;
    std::memcpy(&space, &frame.colorspace, sizeof(space));
    if (space == AVCOL_SPC_BT709) return ColourMatrix::Bt709;
    const bool isUnknown = space == AVCOL_SPC_UNSPECIFIED;
    return isUnknown && frame.height > HighestStandardLines ? ColourMatrix::Bt709 : ColourMatrix::Bt601;
}

}  // namespace

class PictureReader::Decoder {
public:
    Decoder(std::shared_ptr<MpegFilm> film, std::size_t stream)
        : format_(film->Streams()[stream]),
          codec_(OpenDecoder(AV_CODEC_ID_MPEG2VIDEO)),  // and MPEG-1 as well
          units_(std::move(film), stream) {}

    std::size_t Stride() const { return (static_cast<std::size_t>(format_.width) * 3 + 3) / 4 * 4; }
    std::size_t PictureBytes() const { return Stride() * static_cast<std::size_t>(format_.height); }
    bool Read(std::int64_t frame, BYTE* bits);

private:
    struct Picture {
        FramePtr frame;
        std::int64_t start = 0;
    };

    void SeekTo(const UnitEntry& entry);
    void FindPicture(std::int64_t frame);
    Picture DecodeNext();
    void Feed();
    void Deliver(const AVFrame& frame, BYTE* bits);

    MpegFilm::Stream format_;
    CodecPtr codec_;
    UnitReader units_;
    ScalerPtr scaler_;
    bool isOpen_ = false;
    bool isFed_ = false;    ///< holds pictures back, maybe
    bool isAtEnd_ = false;  ///< of the units
    bool hasEnded_ = false;
    std::int64_t entryStart_ = 0;
    Picture shown_;
    Picture next_;  ///< the first picture behind the shown one
};

/// The picture of a frame is the last that begins before it or with it.
bool PictureReader::Decoder::Read(std::int64_t frame, BYTE* bits) {
    std::optional<UnitEntry> entry = units_.EntryFor(frame);
    if (!entry) return false;
    const bool isBehind = shown_.frame && frame < shown_.start;
    if (!isOpen_ || isBehind || entry->unit >= units_.NextNumber()) SeekTo(*entry);
    FindPicture(frame);
    // Where nothing can be decoded from here to the end, the last picture before stays.
    for (int tries = 0; !shown_.frame && !next_.frame && entry->unit > 0 && tries < MostTries; ++tries) {
        entry = units_.EntryBefore(entry->unit - 1);
        SeekTo(*entry);
        FindPicture(frame);
    }
    const Picture& picture = shown_.frame ? shown_ : next_;
    if (!picture.frame) throw MediaFailure{AVERROR_INVALIDDATA};
    Deliver(*picture.frame, bits);
    return true;
}

void PictureReader::Decoder::FindPicture(std::int64_t frame) {
    while (!hasEnded_ && (!next_.frame || next_.start <= frame)) {
        if (next_.frame) shown_ = std::move(next_);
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
            if (unit && unit->IsShown()) return {std::move(frame), unit->start};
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

void PictureReader::Decoder::Deliver(const AVFrame& decoded, BYTE* bits) {
    const AVFrame* frame = &decoded;
    FramePtr scaled;
    if (decoded.format != AV_PIX_FMT_YUV420P || decoded.width != format_.width || decoded.height != format_.height) {
        // Joined films can differ in size, and some have more colour samples.
        scaler_.reset(sws_getCachedContext(scaler_.release(), decoded.width, decoded.height,
                                           static_cast<AVPixelFormat>(decoded.format), format_.width, format_.height,
                                           AV_PIX_FMT_YUV420P, SWS_BICUBIC, nullptr, nullptr, nullptr));
        scaled = NewFrame();
        scaled->format = AV_PIX_FMT_YUV420P;
        scaled->width = format_.width;
        scaled->height = format_.height;
        std::memcpy(&scaled->colorspace, &decoded.colorspace, sizeof(decoded.colorspace));
        CheckMedia(av_frame_get_buffer(scaled.get(), 0));
        CheckMedia(sws_scale(CheckMedia(scaler_.get()), decoded.data, decoded.linesize, 0, decoded.height, scaled->data,
                             scaled->linesize));
        frame = scaled.get();
    }
    const auto stride = static_cast<std::ptrdiff_t>(Stride());
    const PackedPicture<BYTE> packed{bits + (format_.height - 1) * stride, -stride, 3};
    const PlanarPicture planar = PlanesOf(*frame);
    if (!frame->interlaced_frame) return PlanarToPacked(planar, packed, MatrixOf(*frame));
    for (int field = 0; field < 2; ++field)
        PlanarToPacked(FieldOf(planar, field), FieldOf(packed, field), MatrixOf(*frame));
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

std::size_t PictureReader::PictureBytes() const { return decoder_->PictureBytes(); }

HRESULT PictureReader::Read(std::int64_t frame, BYTE* bits) {
    try {
        return decoder_->Read(frame, bits) ? S_OK : S_FALSE;
    } catch (const MediaFailure& failure) {
        return ResultOf(failure);
    }
}
