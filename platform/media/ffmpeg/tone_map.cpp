#include "platform/media/ffmpeg/tone_map.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <vector>

namespace {

// Light counts from 1, the white of usual screens, to 10, the peak of those that such films are made for.
constexpr double Peak = 10;

double LightOfHlg(double level) {
    constexpr double a = 0.17883277, b = 0.28466892, c = 0.55991073;
    const double scene = level <= 0.5 ? level * level / 3 : (std::exp((level - c) / a) + b) / 12;
    return Peak * std::pow(scene, 1.2);
}

double LightOfPq(double level) {
    constexpr double m1 = 0.1593017578125, m2 = 78.84375, c1 = 0.8359375, c2 = 18.8515625, c3 = 18.6875;
    const double power = std::pow(level, 1 / m2);
    return 100 * std::pow(std::max(power - c1, 0.0) / (c2 - c3 * power), 1 / m1);
}

double LightOfVideo(double level) { return std::pow(level, 2.4); }

/// The curve that leaves dark pictures as they are and bends the bright ones.
double Hable(double light) {
    return (light * (0.15 * light + 0.05) + 0.004) / (light * (0.15 * light + 0.5) + 0.06) - 0.02 / 0.3;
}

struct Colour {
    double blue, green, red;
};

/// From the light of BT.2020 to that of BT.709, no brighter than white.
Colour UsualFromHdr(const Colour& light) {
    const auto& [b, g, r] = light;
    const Colour usual{-0.018151 * r - 0.100579 * g + 1.118730 * b, -0.124550 * r + 1.132900 * g - 0.008349 * b,
                       1.660491 * r - 0.587641 * g - 0.072850 * b};
    const double most = std::max({usual.blue, usual.green, usual.red, 1e-6});
    const double gain = Hable(most) / Hable(Peak) / most;
    return {usual.blue * gain, usual.green * gain, usual.red * gain};
}

Colour UsualFromP3(const Colour& light) {
    const auto& [b, g, r] = light;
    return {-0.019638 * r - 0.078636 * g + 1.098274 * b, -0.042057 * r + 1.042057 * g, 1.224940 * r - 0.224940 * g};
}

/// Colours that usual screens don't have are below black in one of their parts.
double LevelOf(double light) { return std::copysign(std::pow(std::abs(light), 1 / 2.4), light); }

/// Every eighth level of each colour, and what lies between them.
class ToneTable {
public:
    ToneTable(double (*lightOf)(double), Colour (*usualOf)(const Colour&)) : nodes_(Side * Side * Side) {
        double lights[Side];
        for (int i = 0; i < Side; ++i) lights[i] = lightOf(i * Step / 255.0);
        for (int i = 0; i < static_cast<int>(nodes_.size()); ++i) {
            const Colour light = usualOf({lights[i % Side], lights[i / Side % Side], lights[i / Side / Side]});
            nodes_[i] = PartOf(light.blue) | PartOf(light.green) << 16 | PartOf(light.red) << 32;
        }
    }

    void Change(BYTE* pixel) const {
        // From the node below to the one above, along the colour with the largest rest first.
        const int blue = pixel[0] % Step << 16 | 1, green = pixel[1] % Step << 16 | Side,
                  red = pixel[2] % Step << 16 | Side * Side;
        const int most = std::max({blue, green, red}), least = std::min({blue, green, red});
        const int middle = blue ^ green ^ red ^ most ^ least;
        const std::uint64_t* node = &nodes_[pixel[0] / Step + pixel[1] / Step * Side + pixel[2] / Step * Side * Side];
        std::uint64_t sum = Half + *node * (Step - (most >> 16));
        sum += *(node += most & 0xFFFF) * ((most >> 16) - (middle >> 16));
        sum += *(node += middle & 0xFFFF) * ((middle >> 16) - (least >> 16));
        sum += *(node += least & 0xFFFF) * (least >> 16);
        for (int part = 0; part < 3; ++part, sum >>= 16)
            pixel[part] = static_cast<BYTE>(std::clamp(static_cast<int>(sum & 0xFFFF) / Fine - Room, 0, 255));
    }

private:
    static constexpr int Step = 8;
    static constexpr int Side = 256 / Step + 1;
    // Levels of nodes go on below black and above white, or what lies between two of them would be cut short.
    static constexpr int Room = 64;
    static constexpr int Fine = 128;  ///< shares of a level, so that the sum of all weights fits into 16 bits
    static constexpr std::uint64_t Half = 0x0040'0040'0040;

    static std::uint64_t PartOf(double light) {
        return std::lround((std::clamp(LevelOf(light) * 255, -1.0 * Room, 255.0 + Room) + Room) * Fine / Step);
    }

    std::vector<std::uint64_t> nodes_;  ///< 16 bits for each of blue, green and red
};

/// Damaged headers bring numbers that the enumerations don't have.
template <typename Enumeration>
int NumberOf(const Enumeration& value) {
    int number;
    static_assert(sizeof(number) == sizeof(value));
    std::memcpy(&number, &value, sizeof(number));
    return number;
}

bool IsPq(const AVFrame& frame) { return NumberOf(frame.color_trc) == AVCOL_TRC_SMPTE2084; }
bool IsHdr(const AVFrame& frame) { return IsPq(frame) || NumberOf(frame.color_trc) == AVCOL_TRC_ARIB_STD_B67; }

}  // namespace

bool IsForBetterScreens(const AVFrame& frame) {
    return IsHdr(frame) || NumberOf(frame.color_primaries) == AVCOL_PRI_SMPTE432;
}

void MapTones(const AVFrame& frame, const PackedPicture<BYTE>& pixels, int width, int height) {
    static const ToneTable hlg(LightOfHlg, UsualFromHdr), pq(LightOfPq, UsualFromHdr), p3(LightOfVideo, UsualFromP3);
    const ToneTable& table = IsPq(frame) ? pq : IsHdr(frame) ? hlg : p3;
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x) table.Change(pixels.rows + y * pixels.stride + x * pixels.pixelBytes);
}
