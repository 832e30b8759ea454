#include "kernel/audio/convert.h"

#include <gtest/gtest.h>

#include <cmath>
#include <cstring>
#include <limits>
#include <random>
#include <vector>

namespace {

constexpr QVSAMPLETYPE Types[] = {QVSAMPLE_PCM8,        QVSAMPLE_PCM16,       QVSAMPLE_PCM24,      QVSAMPLE_PCM32,
                                  QVSAMPLE_FLOAT32,     QVSAMPLE_FLOAT64,     QVSAMPLE_UNPACKED24, QVSAMPLE_SIGNED8,
                                  QVSAMPLE_BIGENDIAN16, QVSAMPLE_BIGENDIAN24, QVSAMPLE_BIGENDIAN32};

// How each destination (row) is made from each source (column) at gain 1.0: '=' copy, 's' byte order, 'w' widen,
// 'n' narrow rounding down, 'k' clip, then shift, 'f' from real, 't' to real, 'g' like any other gain.
constexpr const char* Rules[] = {
    "=nnnffkn---", "w=nnffkwsn-", "ww=nffkw-s-", "www=ffkw--s", "tttt=tttttt", "ttttt=tttt-",
    "wwwnff=w---", "nnnnffk=gg-", "gsgnff-g=g-", "gwsngg-gg=-", "-ggsgg----=",
};

bool IsReal(QVSAMPLETYPE type) { return type == QVSAMPLE_FLOAT32 || type == QVSAMPLE_FLOAT64; }
int DepthOf(QVSAMPLETYPE type) { return type == QVSAMPLE_UNPACKED24 ? 24 : QvAudio_BitsFromSampleType(type); }
double ScaleOf(QVSAMPLETYPE type) { return IsReal(type) ? 1.0 : std::ldexp(1.0, DepthOf(type) - 1); }
bool IsBigEndian(QVSAMPLETYPE type) { return type >= QVSAMPLE_BIGENDIAN16; }

double Read(QVSAMPLETYPE type, const BYTE* at) {
    const int bytes = QvAudio_BytesFromSampleType(type);
    if (type == QVSAMPLE_FLOAT32) {
        float value;
        std::memcpy(&value, at, 4);
        return value;
    }
    if (type == QVSAMPLE_FLOAT64) {
        double value;
        std::memcpy(&value, at, 8);
        return value;
    }
    if (type == QVSAMPLE_PCM8) return *at - 128;
    std::uint32_t bits = 0;
    for (int i = 0; i < bytes; ++i) bits |= at[i] << 8 * (IsBigEndian(type) ? bytes - 1 - i : i);
    return static_cast<std::int32_t>(bits << (32 - 8 * bytes)) >> (32 - 8 * bytes);
}

void Write(QVSAMPLETYPE type, BYTE* at, double value) {
    const int bytes = QvAudio_BytesFromSampleType(type);
    if (type == QVSAMPLE_FLOAT32) {
        const float narrow = static_cast<float>(value);
        std::memcpy(at, &narrow, 4);
    } else if (type == QVSAMPLE_FLOAT64) {
        std::memcpy(at, &value, 8);
    } else {
        const auto whole = static_cast<std::int64_t>(value) + (type == QVSAMPLE_PCM8 ? 128 : 0);
        for (int i = 0; i < bytes; ++i) at[i] = static_cast<BYTE>(whole >> 8 * (IsBigEndian(type) ? bytes - 1 - i : i));
    }
}

double Clip(QVSAMPLETYPE type, double value) {
    if (std::isnan(value)) return 0;
    return std::min(std::max(std::trunc(value), -ScaleOf(type)), ScaleOf(type) - 1);
}

double Expected(QVSAMPLETYPE to, QVSAMPLETYPE from, char rule, double sample, float gain) {
    if (gain < 1 || gain > 1 || rule == 'g') {
        const double scaled = sample / ScaleOf(from) * (gain < 1 || gain > 1 ? gain : 1.0f) * ScaleOf(to);
        return IsReal(to) ? scaled : Clip(to, scaled);
    }
    switch (rule) {
        case 'f':
            return Clip(to, sample * ScaleOf(to));
        case 't':
            return sample / ScaleOf(from);
        case 'k':
            sample = Clip(from, sample);
            break;
    }
    return std::floor(std::ldexp(sample, DepthOf(to) - DepthOf(from)));
}

// Random samples with the values at which conversions go wrong sprinkled in.
std::vector<BYTE> RandomSamples(QVSAMPLETYPE type, int count, std::mt19937& random) {
    const int bytes = QvAudio_BytesFromSampleType(type);
    std::vector<BYTE> samples(count * bytes);
    for (BYTE& byte : samples) byte = static_cast<BYTE>(random());
    if (!IsReal(type)) return samples;
    constexpr double Special[] = {0.0,
                                  -0.0,
                                  1.0,
                                  -1.0,
                                  0.99999,
                                  -0.00001,
                                  4.0,
                                  -4.0,
                                  300.0,
                                  -300.0,
                                  1e30,
                                  -1e30,
                                  std::numeric_limits<double>::infinity(),
                                  std::numeric_limits<double>::quiet_NaN()};
    for (int i = 0; i < count; ++i) {
        const double value = random() % 8 == 0 ? Special[random() % std::size(Special)]
                                               : std::uniform_real_distribution(-1.1, 1.1)(random);
        Write(type, &samples[i * bytes], value);
    }
    return samples;
}

WAVEFORMATEX Stereo(QVSAMPLETYPE type) { return FormatOfSampleType(type, 2, 44100); }

}  // namespace

TEST(Convert, EveryPairFollowsItsRule) {
    std::mt19937 random(1);
    constexpr float Gains[] = {1.0f, 0.5f, 1.7f, -0.3f, 0.0f, 1e9f, std::numeric_limits<float>::quiet_NaN()};
    for (std::size_t row = 0; row < std::size(Types); ++row) {
        for (std::size_t column = 0; column < std::size(Types); ++column) {
            const QVSAMPLETYPE to = Types[row], from = Types[column];
            const char rule = Rules[row][column];
            const tQVAUDIOCOPYFUNC copy = QvAudio_GetCopyFunction2(to, from);
            ASSERT_EQ(copy != nullptr, rule != '-') << to << " from " << from;
            if (!copy) continue;
            const int toBytes = QvAudio_BytesFromSampleType(to), fromBytes = QvAudio_BytesFromSampleType(from);
            for (float gain : Gains) {
                for (int count : {0, 1, 3, 35, 1201}) {
                    SCOPED_TRACE(testing::Message() << to << " from " << from << ", gain " << gain << ", " << count);
                    const std::vector<BYTE> source = RandomSamples(from, count, random);
                    std::vector<BYTE> expected(count * toBytes);
                    if (rule == '=' && !(gain < 1 || gain > 1)) {
                        expected = source;
                    } else {
                        for (int i = 0; i < count; ++i)
                            Write(to, &expected[i * toBytes],
                                  Expected(to, from, rule, Read(from, &source[i * fromBytes]), gain));
                    }
                    for (int offset : {0, 1}) {
                        std::vector<BYTE> in(source.size() + 1), out(expected.size() + 2, 0xA5);
                        std::copy(source.begin(), source.end(), in.begin() + offset);
                        copy(out.data() + offset, in.data() + offset, count, gain);
                        ASSERT_TRUE(std::equal(expected.begin(), expected.end(), out.begin() + offset));
                        ASSERT_EQ(out[offset + expected.size()], 0xA5);
                    }
                    std::vector<BYTE> both(count * std::max(toBytes, fromBytes));
                    std::copy(source.begin(), source.end(), both.begin());
                    copy(both.data(), both.data(), count, gain);
                    ASSERT_TRUE(std::equal(expected.begin(), expected.end(), both.begin())) << "in place";
                }
            }
        }
    }
}

TEST(Convert, CopyTakesWholeFrames) {
    const WAVEFORMATEX wide = Stereo(QVSAMPLE_FLOAT32), narrow = Stereo(QVSAMPLE_PCM16);
    const float source[] = {1.0f, -1.0f, 0.99999f, -0.00001f};
    SHORT result[] = {1, 1, 1, 1, 1};
    EXPECT_EQ(QvAudio_Copy(&narrow, result, &wide, source, 2, 1.0f), S_OK);
    EXPECT_EQ(std::vector(result, result + 5), (std::vector<SHORT>{32767, -32768, 32767, 0, 1}));

    const WAVEFORMATEX swapped = Stereo(QVSAMPLE_BIGENDIAN32);
    EXPECT_EQ(QvAudio_Copy(&narrow, result, &swapped, source, 1, 1.0f), E_NOTIMPL);
    EXPECT_EQ(QvAudio_Copy(&narrow, result, &swapped, source, 0, 1.0f), S_OK);
    EXPECT_EQ(result[0], 32767);
}
