#include <algorithm>
#include <string>
#include <utility>

#include "platform/media/ffmpeg/decoded_picture.h"
#include "platform/media/ffmpeg/media_file.h"
#include "platform/media/quicktime/gif_film.h"

namespace {

/// Whatever lies behind a GIF picture, it is mostly paper.
constexpr std::uint32_t White = 0xFFFFFFFF;
constexpr int RowAlignment = 64;

std::string Number(int number) { return {static_cast<char>(number & 0xFF), static_cast<char>(number >> 8)}; }

std::uint32_t* RowOf(const AVFrame& frame, int y) {
    return reinterpret_cast<std::uint32_t*>(frame.data[0] + std::ptrdiff_t{y} * frame.linesize[0]);
}

/// FFmpeg's decoder makes the colours, but would draw over the pictures before otherwise than browsers do: it gets each
/// one as a file of its own.
class GifPictures final : public MoviePictures {
public:
    explicit GifPictures(const Movie& movie)
        : film_(movie.gif),
          rate_{movie.tracks[0].rateNumerator, movie.tracks[0].rateDenominator},
          count_(movie.tracks[0].count),
          file_(CreateFile(movie.path.c_str(), GENERIC_READ, FILE_SHARE_READ | FILE_SHARE_WRITE | FILE_SHARE_DELETE,
                           nullptr, OPEN_EXISTING, 0, nullptr)),
          io_(file_.get(), MediaFile::Use::Read),
          codec_(OpenDecoder(AV_CODEC_ID_GIF)) {
        if (!file_) throw MediaFailure{AVERROR(ENOENT)};
        const int bytes = av_image_get_buffer_size(AV_PIX_FMT_RGB32, film_->width, film_->height, RowAlignment);
        buffers_.reset(CheckMedia(av_buffer_pool_init(CheckMedia(bytes) + RowAlignment, nullptr)));
    }

    HRESULT Read(LONGLONG number, IMediaPicture** picture) override try {
        *picture = nullptr;
        if (number < 0) return E_INVALIDARG;
        if (number >= count_) return S_FALSE;
        const std::size_t wanted = IndexAt(number);
        if (!shown_ || wanted + 1 != next_) Show(wanted);
        if (!hasDecoded_ && next_ == film_->pictures.size()) return E_FAIL;
        *picture = ComPtr<IMediaPicture>(shown_.Get()).Detach();
        return S_OK;
    } catch (const MediaFailure& failure) {
        return ResultOf(failure);
    }

    /// Most of them hold only what has changed.
    HRESULT ReadStored(LONGLONG, std::vector<BYTE>*) override { return E_NOTIMPL; }

private:
    std::size_t IndexAt(LONGLONG number) const {
        if (rate_.num == 0) return 0;
        const auto next = std::ranges::upper_bound(film_->pictures, number, {},
                                                   [&](const GifPicture& picture) { return picture.FrameAt(rate_); });
        return static_cast<std::size_t>(next - film_->pictures.begin()) - 1;
    }

    void Show(std::size_t wanted) {
        const std::size_t entry = film_->pictures[wanted].entry;
        if (!under_ || wanted < next_ || entry > next_) {
            next_ = entry;
            under_ = NewCanvas();
            for (int y = 0; y < film_->height; ++y) std::fill_n(RowOf(*under_, y), film_->width, White);
        }
        FramePtr drawn;
        while (next_ <= wanted) drawn = Draw(film_->pictures[next_++]);
        shown_ = ComPtr<DecodedPicture>::Adopt(new DecodedPicture(std::move(drawn), film_->width, film_->height));
    }

    FramePtr NewCanvas() const {
        FramePtr canvas = NewFrame();
        canvas->format = AV_PIX_FMT_RGB32;
        canvas->width = film_->width;
        canvas->height = film_->height;
        canvas->buf[0] = CheckMedia(av_buffer_pool_get(buffers_.get()));
        CheckMedia(av_image_fill_arrays(canvas->data, canvas->linesize, canvas->buf[0]->data, AV_PIX_FMT_RGB32,
                                        film_->width, film_->height, RowAlignment));
        return canvas;
    }

    FramePtr CopyOf(const AVFrame& canvas) const {
        FramePtr copy = NewCanvas();
        CheckMedia(av_frame_copy(copy.get(), &canvas));
        return copy;
    }

    /// What shows then, which is never changed afterwards.
    FramePtr Draw(const GifPicture& picture) {
        FramePtr drawn = CopyOf(*under_);
        const int width = std::clamp(film_->width - picture.left, 0, int{picture.width});
        const int height = std::clamp(film_->height - picture.top, 0, int{picture.height});
        if (const FramePtr image = Decode(picture, picture.isInterlaced ? picture.height : height)) {
            hasDecoded_ = true;
            for (int y = 0; y < height; ++y) {
                const std::uint32_t* const from = RowOf(*image, y);
                std::uint32_t* const to = RowOf(*drawn, picture.top + y) + picture.left;
                for (int x = 0; x < width; ++x)
                    if (from[x] >> 24) to[x] = from[x];
            }
        }
        if (picture.after == GifPicture::BringsBack) return drawn;
        if (picture.after == GifPicture::IsCleared) {
            under_ = CopyOf(*drawn);
            for (int y = 0; y < height; ++y) std::fill_n(RowOf(*under_, picture.top + y) + picture.left, width, White);
        } else {
            under_.reset(CheckMedia(av_frame_clone(drawn.get())));
        }
        return drawn;
    }

    /// The uppermost lines; NULL for one that is damaged. What isn't painted has no alpha.
    FramePtr Decode(const GifPicture& picture, int lines) {
        // A wrong number makes a picture that takes seconds to decode, though next to nothing of it shows.
        constexpr std::int64_t mostOutside = 1 << 24;
        const std::int64_t pixels = std::int64_t{picture.width} * lines;
        if (pixels == 0 || pixels - std::int64_t{film_->width} * film_->height > mostOutside) return nullptr;
        const PacketPtr packet = PacketFor(picture, lines);
        FramePtr image = NewFrame();
        if (avcodec_send_packet(codec_.get(), packet.get()) < 0 ||
            avcodec_receive_frame(codec_.get(), image.get()) < 0 || image->width < picture.width ||
            image->height < lines)
            return nullptr;
        return image;
    }

    PacketPtr PacketFor(const GifPicture& picture, int lines) {
        using namespace std::string_literals;
        constexpr int most = 1 << 28;
        constexpr int hasPalette = 0x80, isInterlaced = 0x40;
        const int colourBits = picture.colourBits ? picture.colourBits : 8;
        const std::string size = Number(picture.width) + Number(lines);
        const int flags = hasPalette | (picture.isInterlaced ? isInterlaced : 0) | (colourBits - 1);
        const std::string head = "GIF89a" + size + "\0\0\0!\xF9\4"s + (picture.isTransparent ? '\1' : '\0') + "\0\0"s +
                                 static_cast<char>(picture.transparent) + "\0,\0\0\0\0"s + size +
                                 static_cast<char>(flags);
        const int paletteBytes = 3 << colourBits;
        const auto bytes = static_cast<int>(std::min<std::int64_t>(picture.bytes, most));
        PacketPtr packet = NewPacket();
        CheckMedia(av_new_packet(packet.get(), static_cast<int>(head.size()) + paletteBytes + bytes));
        BYTE* const palette = std::copy(head.begin(), head.end(), packet->data);
        std::fill_n(palette, paletteBytes, BYTE{0});
        if (picture.colourBits) ReadAt(picture.palette, palette, paletteBytes);
        ReadAt(picture.data, palette + paletteBytes, bytes);
        return packet;
    }

    void ReadAt(std::int64_t place, BYTE* data, int bytes) {
        if (avio_seek(io_.Context(), place, SEEK_SET) < 0 || avio_read(io_.Context(), data, bytes) != bytes)
            throw MediaFailure{AVERROR(EIO)};
    }

    const std::shared_ptr<const GifFilm> film_;
    const AVRational rate_;
    const LONGLONG count_;
    const UniqueFile file_;
    const MediaFile io_;
    const CodecPtr codec_;
    BufferPoolPtr buffers_;         ///< new memory for each picture would take longer than all the rest
    std::size_t next_ = 0;          ///< to be drawn
    FramePtr under_;                ///< what that one finds
    ComPtr<DecodedPicture> shown_;  ///< with the one before it
    bool hasDecoded_ = false;       ///< any
};

}  // namespace

std::unique_ptr<MoviePictures> OpenGifPictures(const Movie& movie) { return std::make_unique<GifPictures>(movie); }
