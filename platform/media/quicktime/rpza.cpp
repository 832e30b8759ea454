#include "platform/media/quicktime/rpza.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <span>

#include "platform/media/quicktime/codes.h"

namespace {

constexpr int Side = 4;
constexpr std::size_t BlockPixels = Side * Side;
constexpr int LongestRun = 32;

constexpr BYTE PictureMark = 0xE1;
constexpr BYTE SkipCode = 0x80;
constexpr BYTE FillCode = 0xA0;
constexpr BYTE BlendCode = 0xC0;

using Colour = std::array<int, 3>;  ///< 5 bits each
using Block = std::array<Colour, BlockPixels>;

std::uint16_t Packed(const Colour& colour) {
    return static_cast<std::uint16_t>(colour[0] << 10 | colour[1] << 5 | colour[2]);
}
Colour Unpacked(std::uint16_t colour) { return {colour >> 10 & 31, colour >> 5 & 31, colour & 31}; }

int Distance(const Colour& a, const Colour& b) {
    int sum = 0;
    for (std::size_t i = 0; i < 3; ++i) sum += (a[i] - b[i]) * (a[i] - b[i]);
    return sum;
}

/// Beyond the edges the last pixels go on.
Block BlockAt(const AVFrame& picture, int left, int top) {
    Block block;
    for (int i = 0; i < static_cast<int>(BlockPixels); ++i) {
        const int x = std::min(left + i % Side, picture.width - 1), y = std::min(top + i / Side, picture.height - 1);
        const BYTE* const pixel = picture.data[0] + std::ptrdiff_t{y} * picture.linesize[0] + x * 3;
        for (std::size_t k = 0; k < 3; ++k) block[static_cast<std::size_t>(i)][k] = (pixel[k] * 31 + 127) / 255;
    }
    return block;
}

Colour MeanOf(const Block& block) {
    Colour mean{};
    for (std::size_t i = 0; i < 3; ++i) {
        for (const Colour& pixel : block) mean[i] += pixel[i];
        mean[i] = (mean[i] + static_cast<int>(BlockPixels) / 2) / static_cast<int>(BlockPixels);
    }
    return mean;
}

/// Two colours and two between them.
struct Blend {
    std::array<Colour, 4> colours;  ///< B, closer to B, closer to A, A
    std::uint32_t choices = 0;      ///< 2 bits a pixel, the first one on top
    int error = 0;

    Blend(const Colour& a, const Colour& b, const Block& block) {
        colours = {b, {}, {}, a};
        for (std::size_t i = 0; i < 3; ++i) {
            colours[1][i] = (11 * a[i] + 21 * b[i]) >> 5;
            colours[2][i] = (21 * a[i] + 11 * b[i]) >> 5;
        }
        for (const Colour& pixel : block) {
            std::uint32_t best = 0;
            int least = INT32_MAX;
            for (std::uint32_t i = 0; i < 4; ++i)
                if (const int distance = Distance(pixel, colours[i]); distance < least) {
                    least = distance;
                    best = i;
                }
            choices = choices << 2 | best;
            error += least;
        }
    }
};

/// Between the two pixels that lie furthest apart, and once more between the means of those that went to each side.
Blend BlendOf(const Block& block) {
    const Colour mean = MeanOf(block);
    const auto furthestFrom = [&](const Colour& colour) {
        return *std::ranges::max_element(block, {}, [&](const Colour& pixel) { return Distance(pixel, colour); });
    };
    const Colour a = furthestFrom(mean), b = furthestFrom(a);
    const Blend first(a, b, block);
    Colour sums[2]{};
    int counts[2]{};
    for (std::size_t i = 0; i < BlockPixels; ++i) {
        const int side = first.choices >> (30 - 2 * i) & 2 ? 1 : 0;
        for (std::size_t k = 0; k < 3; ++k) sums[side][k] += block[i][k];
        ++counts[side];
    }
    if (!counts[0] || !counts[1]) return first;
    Colour ends[2];
    for (std::size_t k = 0; k < 3; ++k) {
        // The ends lie as far outside of the means as the steps between them are long.
        const int low = sums[0][k] * 64 / counts[0], high = sums[1][k] * 64 / counts[1], reach = (high - low) / 4;
        ends[0][k] = std::clamp((low - reach + 32) / 64, 0, 31);
        ends[1][k] = std::clamp((high + reach + 32) / 64, 0, 31);
    }
    const Blend second(ends[1], ends[0], block);
    return second.error < first.error ? second : first;
}

/// Writes blocks, and counts those that can share a code.
class Picture {
public:
    Picture() { data_ = {PictureMark, 0, 0, 0}; }

    void Skip() { Join(SkipCode, 0, 0); }
    void Fill(std::uint16_t colour) {
        if (Join(FillCode, colour, 0)) Put(colour);
    }
    void Mix(const Blend& blend) {
        const std::uint16_t a = Packed(blend.colours[3]), b = Packed(blend.colours[0]);
        if (Join(BlendCode, a, b)) {
            Put(a);
            Put(b);
        }
        Put(static_cast<std::uint16_t>(blend.choices >> 16));
        Put(static_cast<std::uint16_t>(blend.choices));
    }
    void Write(const Block& block) {
        run_ = 0;
        for (const Colour& pixel : block) Put(Packed(pixel));
    }
    std::span<const BYTE> Finish() {
        for (int i = 0; i < 3; ++i)
            data_[static_cast<std::size_t>(i) + 1] = static_cast<BYTE>(data_.size() >> (16 - 8 * i));
        return data_;
    }

private:
    /// True when it needed a new code.
    bool Join(BYTE code, std::uint16_t a, std::uint16_t b) {
        if (run_ > 0 && run_ < LongestRun && code == code_ && a == a_ && b == b_) {
            data_[place_] = static_cast<BYTE>(code + run_++);
            return false;
        }
        place_ = data_.size();
        data_.push_back(code);
        code_ = code;
        a_ = a;
        b_ = b;
        run_ = 1;
        return true;
    }
    void Put(std::uint16_t value) {
        data_.push_back(static_cast<BYTE>(value >> 8));
        data_.push_back(static_cast<BYTE>(value));
    }

    std::vector<BYTE> data_;
    std::size_t place_ = 0;
    int run_ = 0;
    BYTE code_ = 0;
    std::uint16_t a_ = 0, b_ = 0;
};

}  // namespace

RpzaCoder::RpzaCoder(int width, int height, double pixelAspect, AVRational rate, int keyFrameRate, int tolerance)
    : width_(width),
      height_(height),
      pixelAspect_(pixelAspect),
      rate_(rate),
      keyFrameRate_(keyFrameRate),
      tolerance_(tolerance) {
    const auto blocks = [](int size) { return static_cast<std::size_t>((size + Side - 1) / Side); };
    shown_.resize(blocks(width) * blocks(height) * BlockPixels);
}

void RpzaCoder::Describe(AVStream& stream) const {
    AVCodecParameters& codec = *stream.codecpar;
    codec.codec_type = AVMEDIA_TYPE_VIDEO;
    codec.codec_id = AV_CODEC_ID_RPZA;
    codec.codec_tag = __builtin_bswap32(MovieCode("rpza"));
    codec.width = width_;
    codec.height = height_;
    codec.bits_per_coded_sample = 16;
    stream.sample_aspect_ratio = codec.sample_aspect_ratio = av_d2q(pixelAspect_, 255);
    stream.time_base = av_inv_q(rate_);
    stream.avg_frame_rate = rate_;
}

void RpzaCoder::Encode(FramePtr frame, const TakePacket& take) {
    if (!frame) return;
    const bool isKey = count_++ % keyFrameRate_ == 0;
    Picture picture;
    std::uint16_t* shown = shown_.data();
    for (int top = 0; top < height_; top += Side)
        for (int left = 0; left < width_; left += Side, shown += BlockPixels) {
            const Block block = BlockAt(*frame, left, top);
            const auto errorOf = [&](const auto& colourAt) {
                int error = 0;
                for (std::size_t i = 0; i < BlockPixels; ++i) error += Distance(block[i], colourAt(i));
                return error;
            };
            if (!isKey && errorOf([&](std::size_t i) { return Unpacked(shown[i]); }) <= tolerance_) {
                picture.Skip();
                continue;
            }
            const Colour mean = MeanOf(block);
            if (errorOf([&](std::size_t) { return mean; }) <= tolerance_) {
                picture.Fill(Packed(mean));
                std::fill_n(shown, BlockPixels, Packed(mean));
                continue;
            }
            if (const Blend blend = BlendOf(block); blend.error <= tolerance_) {
                picture.Mix(blend);
                for (std::size_t i = 0; i < BlockPixels; ++i)
                    shown[i] = Packed(blend.colours[blend.choices >> (30 - 2 * i) & 3]);
                continue;
            }
            picture.Write(block);
            std::ranges::transform(block, shown, Packed);
        }
    const std::span<const BYTE> data = picture.Finish();
    PacketPtr packet = NewPacket();
    CheckMedia(av_new_packet(packet.get(), static_cast<int>(data.size())));
    std::memcpy(packet->data, data.data(), data.size());
    packet->pts = packet->dts = frame->pts;
    packet->duration = 1;
    packet->time_base = av_inv_q(rate_);
    if (isKey) packet->flags |= AV_PKT_FLAG_KEY;
    take(std::move(packet));
}
