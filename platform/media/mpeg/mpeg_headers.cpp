#include "platform/media/mpeg/mpeg_headers.h"

#include <algorithm>
#include <initializer_list>
#include <string_view>

namespace {

constexpr BYTE PictureCode = 0x00;
constexpr BYTE SequenceCode = 0xB3;
constexpr BYTE ExtensionCode = 0xB5;
constexpr BYTE GroupCode = 0xB8;

enum Extension { SequenceExtension = 1, PictureCodingExtension = 8 };

/// Bits from the start of a header; zeros behind its end.
class Bits {
public:
    explicit Bits(std::span<const BYTE> data) : data_(data) {}
    DWORD Read(int count) {
        DWORD value = 0;
        for (; count > 0; --count, ++position_) {
            const std::size_t byte = position_ / 8;
            value = value << 1 | (byte < data_.size() ? data_[byte] >> (7 - position_ % 8) & 1 : 0);
        }
        return value;
    }
    void Skip(int count) { position_ += static_cast<std::size_t>(count); }

private:
    std::span<const BYTE> data_;
    std::size_t position_ = 0;
};

std::optional<SequenceHeader> ReadSequence(Bits bits) {
    // The last five are in no standard: old encoders wrote them.
    constexpr Fraction rates[] = {{},      {24000, 1001}, {24, 1},       {25, 1}, {30000, 1001},
                                  {30, 1}, {50, 1},       {60000, 1001}, {60, 1}, {15, 1},
                                  {5, 1},  {10, 1},       {12, 1},       {15, 1}};
    SequenceHeader header;
    header.width = static_cast<int>(bits.Read(12));
    header.height = static_cast<int>(bits.Read(12));
    bits.Skip(4);
    const DWORD rate = bits.Read(4);
    header.bitRate = bits.Read(18);
    if (header.width == 0 || header.height == 0 || rate == 0 || rate >= std::size(rates)) return std::nullopt;
    header.rate = rates[rate];
    // All ones stand for a variable rate in MPEG-1.
    header.bitRate = header.bitRate == 0x3FFFF ? 0 : header.bitRate * 400;
    return header;
}

void ReadSequenceExtension(Bits bits, SequenceHeader& header) {
    header.isMpeg2 = true;
    bits.Skip(1);
    header.profile = bits.Read(3);
    header.level = bits.Read(4);
    header.isProgressive = bits.Read(1) != 0;
    bits.Skip(2);
    header.width += static_cast<int>(bits.Read(2) << 12);
    header.height += static_cast<int>(bits.Read(2) << 12);
    header.bitRate += (bits.Read(12) << 18) * 400;
    bits.Skip(1 + 8 + 1);
    header.rate.numerator *= bits.Read(2) + 1;
    header.rate.denominator *= bits.Read(5) + 1;
}

void ReadPictureExtension(Bits bits, PictureHeaders& picture) {
    bits.Skip(16 + 2);
    const int structure = static_cast<int>(bits.Read(2));
    picture.structure = structure == 0 ? 3 : structure;
    picture.isUpperFirst = bits.Read(1) != 0;
    bits.Skip(5);
    picture.isRepeated = bits.Read(1) != 0;
}

}  // namespace

std::optional<PictureHeaders> ReadPictureHeaders(std::span<const BYTE> data) {
    PictureHeaders result;
    bool hasPicture = false;
    for (std::size_t at = 0; at + 4 <= data.size(); ++at) {
        if (data[at] != 0 || data[at + 1] != 0 || data[at + 2] != 1) continue;
        const auto body = data.subspan(at + 4);
        const BYTE code = data[at + 3];
        if (code == SequenceCode) {
            result.sequence = ReadSequence(Bits(body));
        } else if (code == GroupCode) {
            Bits bits(body);
            GroupTime& time = result.groupTime.emplace();
            time.leavesOutNumbers = bits.Read(1) != 0;
            time.minutes = static_cast<int>(bits.Read(5) * 60);
            time.minutes += static_cast<int>(bits.Read(6));
            bits.Skip(1);
            time.seconds = static_cast<int>(bits.Read(6));
            time.pictures = static_cast<int>(bits.Read(6));
            result.isClosedGroup = bits.Read(1) != 0;
            result.isBrokenGroup = bits.Read(1) != 0;
        } else if (code == PictureCode) {
            Bits bits(body);
            result.orderInGroup = static_cast<int>(bits.Read(10));
            const DWORD type = bits.Read(3);
            if (type < 1 || type > 3) return std::nullopt;
            result.type = static_cast<PictureType>(type);
            hasPicture = true;
        } else if (code == ExtensionCode) {
            Bits bits(body);
            const DWORD kind = bits.Read(4);
            if (kind == SequenceExtension && result.sequence) ReadSequenceExtension(bits, *result.sequence);
            if (kind == PictureCodingExtension && hasPicture) ReadPictureExtension(bits, result);
        }
        if (result.sequence && result.sequenceBytes == 0 && (code == GroupCode || code == PictureCode))
            result.sequenceBytes = at;
        at += 3;
    }
    if (!hasPicture) return std::nullopt;
    return result;
}

std::optional<PictureHeaders> FindPictureHeaders(std::span<const BYTE> data, std::size_t& at) {
    constexpr std::size_t neededBytes = 6;  // with the picture's number and type
    const auto find = [&](std::size_t from, auto isWanted) {
        while (from + neededBytes <= data.size() &&
               !(data[from] == 0 && data[from + 1] == 0 && data[from + 2] == 1 && isWanted(data[from + 3])))
            ++from;
        return from;
    };
    at = find(at, [](BYTE code) { return code == PictureCode || code == GroupCode || code == SequenceCode; });
    const std::size_t picture = find(at, [](BYTE code) { return code == PictureCode; });
    if (picture + neededBytes > data.size()) return std::nullopt;
    return ReadPictureHeaders(data.subspan(at, picture + neededBytes - at));
}

int FieldsOf(const PictureHeaders& picture, bool isProgressiveSequence) {
    if (!picture.isRepeated) return 2;
    if (!isProgressiveSequence) return 3;
    return picture.isUpperFirst ? 6 : 4;
}

std::optional<SoundHeader> ReadMpegSoundHeader(std::span<const BYTE> data) {
    constexpr int rates[] = {44100, 48000, 32000};
    constexpr int bitRates[][15] = {
        {0, 32, 64, 96, 128, 160, 192, 224, 256, 288, 320, 352, 384, 416, 448},  // layer I
        {0, 32, 48, 56, 64, 80, 96, 112, 128, 160, 192, 224, 256, 320, 384},     // layer II
        {0, 32, 40, 48, 56, 64, 80, 96, 112, 128, 160, 192, 224, 256, 320},      // layer III
        {0, 32, 48, 56, 64, 80, 96, 112, 128, 144, 160, 176, 192, 224, 256},     // layer I with half the rate
        {0, 8, 16, 24, 32, 40, 48, 56, 64, 80, 96, 112, 128, 144, 160},          // the others with half the rate
    };
    if (data.size() < 4 || data[0] != 0xFF || (data[1] & 0xE0) != 0xE0) return std::nullopt;
    const int version = data[1] >> 3 & 3;  // 3 whole, 2 half, 0 a quarter of the rate
    const int layer = 4 - (data[1] >> 1 & 3);
    const int bitRate = data[2] >> 4;
    const int rate = data[2] >> 2 & 3;
    if (version == 1 || layer == 4 || bitRate == 0 || bitRate == 15 || rate == 3) return std::nullopt;

    SoundHeader header;
    const bool isWhole = version == 3;
    header.coding = static_cast<SoundCoding>(layer - 1);
    header.rate = rates[rate] >> (isWhole ? 0 : version == 2 ? 1 : 2);
    header.bitRate = static_cast<DWORD>(1000 * bitRates[isWhole ? layer - 1 : layer == 1 ? 3 : 4][bitRate]);
    header.channels = data[3] >> 6 == 3 ? 1 : 2;
    header.samples = layer == 1 ? 384 : layer == 3 && !isWhole ? 576 : 1152;
    const int slotBytes = layer == 1 ? 4 : 1;
    const int slots = header.samples / 8 / slotBytes * static_cast<int>(header.bitRate) / header.rate;
    header.bytes = (slots + (data[2] >> 1 & 1)) * slotBytes;
    return header;
}

std::optional<SoundNotes> ReadSoundNotes(std::span<const BYTE> frame) {
    constexpr int decoderDelay = 529;
    constexpr std::size_t tableBytes = 100, qualityBytes = 4, encoderBytes = 21;
    const std::optional<SoundHeader> header = ReadMpegSoundHeader(frame);
    if (!header || header->coding != SoundCoding::Layer3) return std::nullopt;
    const bool isWhole = header->samples == 1152, isMono = header->channels == 1;
    std::size_t at = 4 + (isWhole ? (isMono ? 17 : 32) : (isMono ? 9 : 17));
    const auto isOneOf = [&](std::initializer_list<std::string_view> marks) {
        return std::ranges::any_of(marks, [&](std::string_view mark) {
            return at + mark.size() <= frame.size() && std::equal(mark.begin(), mark.end(), frame.begin() + at);
        });
    };
    const auto next = [&](std::size_t bytes) {
        std::int64_t number = 0;
        for (; bytes > 0; --bytes, ++at) number = number << 8 | (at < frame.size() ? frame[at] : 0);
        return number;
    };
    if (!isOneOf({"Xing", "Info"})) {
        // Another encoder has its own at the same place in all frames. Sizes stand behind its version and qualities.
        at = 36;
        if (!isOneOf({"VBRI"})) return std::nullopt;
        at += 10;
        SoundNotes notes;
        const std::int64_t bytes = next(4), frames = next(4);
        if (frames > 0) notes.bitRate = static_cast<DWORD>(bytes * 8 * header->rate / (frames * header->samples));
        return notes;
    }
    const bool isVariable = isOneOf({"Xing"});
    at += 4;
    SoundNotes notes;
    const std::int64_t parts = next(4);
    if (parts & 1) notes.frames = next(4);
    if (parts & 2) notes.bytes = next(4);
    if (isVariable && notes.frames > 0)
        notes.bitRate = static_cast<DWORD>(notes.bytes * 8 * header->rate / (notes.frames * header->samples));
    if (parts & 4) at += tableBytes;
    if (parts & 8) at += qualityBytes;
    if (!isOneOf({"LAME", "Lavc", "Lavf"})) return notes;
    at += encoderBytes;
    const std::int64_t samples = next(3);
    notes.delay = static_cast<int>(samples >> 12) + decoderDelay;
    notes.padding = std::max(static_cast<int>(samples & 0xFFF) - decoderDelay, 0);
    return notes;
}

std::optional<SoundHeader> ReadAc3Header(std::span<const BYTE> data) {
    constexpr int rates[] = {48000, 44100, 32000};
    constexpr int bitRates[] = {32, 40, 48, 56, 64, 80, 96, 112, 128, 160, 192, 224, 256, 320, 384, 448, 512, 576, 640};
    if (data.size() < 7 || data[0] != 0x0B || data[1] != 0x77) return std::nullopt;
    const int rate = data[4] >> 6;
    const int size = data[4] & 0x3F;
    const bool isAc3 = data[5] >> 3 <= 10;
    if (rate == 3 || size / 2 >= static_cast<int>(std::size(bitRates)) || !isAc3) return std::nullopt;
    const int kilobits = bitRates[size / 2];
    const int words = kilobits * 1000 / 16 * 1536 / rates[rate] + (rate == 1 ? size % 2 : 0);
    return SoundHeader{SoundCoding::Ac3, words * 2, 1536, rates[rate], 2, static_cast<DWORD>(kilobits * 1000)};
}

std::optional<SoundHeader> ReadPcmHeader(std::span<const BYTE> packet, PcmRest& rest) {
    constexpr int headerBytes = 3;
    constexpr int rates[] = {48000, 96000, 44100, 32000};
    if (packet.size() <= headerBytes) return std::nullopt;
    const int depth = packet[1] >> 6;
    if (depth == 3) return std::nullopt;
    const int bits = 16 + depth * 4;
    const int rate = rates[packet[1] >> 4 & 3];
    const int channels = (packet[1] & 7) + 1;
    // Richer samples lie in groups: first the upper halves of all, then what is left of them.
    constexpr int richGroups[] = {4, 2, 4, 1, 4, 4, 4, 1};
    const int group = bits == 16 ? 1 : richGroups[channels - 1];
    const int groupBytes = group * channels * bits / 8;
    if (rest.groupBytes != groupBytes) rest = {groupBytes, 0};
    const int bytes = rest.bytes + static_cast<int>(packet.size()) - headerBytes;
    if (bytes < groupBytes) return std::nullopt;
    rest.bytes = bytes % groupBytes;
    return SoundHeader{SoundCoding::Pcm,           static_cast<int>(packet.size()),
                       bytes / groupBytes * group, rate,
                       std::min(channels, 2),      static_cast<DWORD>(rate * channels * bits)};
}
