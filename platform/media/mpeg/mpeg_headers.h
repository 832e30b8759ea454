#pragma once

#include <optional>
#include <span>

#include "platform/base/types.h"

// What the headers of coded pictures and sound say about them.

struct Fraction {
    std::int64_t numerator = 0;
    std::int64_t denominator = 1;
    bool operator==(const Fraction&) const = default;
};

struct SequenceHeader {
    bool isMpeg2 = false;
    bool isProgressive = true;  ///< repeats whole pictures, not fields
    int width = 0;
    int height = 0;
    Fraction rate;  ///< pictures a second
    DWORD bitRate = 0;
    DWORD profile = 0;
    DWORD level = 0;
};

enum class PictureType { Intra = 1, Predicted = 2, Bidirectional = 3 };

/// When the first picture of a group shows, as the film's maker counted.
struct GroupTime {
    bool leavesOutNumbers = false;  ///< two each minute but every tenth, to keep up with the clock at 29.97
    int minutes = 0;
    int seconds = 0;
    int pictures = 0;

    /// The number of that picture at whole frames a second.
    std::int64_t Number(int rate) const {
        const std::int64_t number = (std::int64_t{minutes} * 60 + seconds) * rate + pictures;
        return leavesOutNumbers ? number - 2 * (minutes - minutes / 10) : number;
    }
};

/// Everything in front of a picture's first slice.
struct PictureHeaders {
    std::optional<SequenceHeader> sequence;
    std::size_t sequenceBytes = 0;  ///< what a decoder needs of the sequence, from the start of the data
    std::optional<GroupTime> groupTime;
    int orderInGroup = 0;        ///< of showing
    bool isClosedGroup = false;  ///< pictures shown before this one need nothing that came before it
    bool isBrokenGroup = false;  ///< what they need was cut away
    PictureType type = PictureType::Intra;
    int structure = 3;  ///< 1 upper field, 2 lower field, 3 both
    bool isUpperFirst = false;
    bool isRepeated = false;
};

/// `data` begins with a start code. Nothing when there is no picture of a known type in it.
std::optional<PictureHeaders> ReadPictureHeaders(std::span<const BYTE> data);

/// The first of them in a stream that may begin anywhere. `at` is where to look, and moves on while there are none.
std::optional<PictureHeaders> FindPictureHeaders(std::span<const BYTE> data, std::size_t& at);

/// For how many fields a picture shows.
int FieldsOf(const PictureHeaders& picture, bool isProgressiveSequence);

enum class SoundCoding { Layer1, Layer2, Layer3, Ac3, Pcm };

struct SoundHeader {
    SoundCoding coding;
    int bytes;  ///< of the whole frame
    int samples;
    int rate;
    int channels;
    DWORD bitRate;

    /// Whether both can belong to one stream.
    bool Matches(const SoundHeader& other) const { return coding == other.coding && rate == other.rate; }
};
constexpr std::size_t SoundHeaderBytes = 8;

std::optional<SoundHeader> ReadMpegSoundHeader(std::span<const BYTE> data);
/// What encoders of layer III write about a file into a first frame without sound.
struct SoundNotes {
    std::int64_t frames = 0;  ///< behind this one
    std::int64_t bytes = 0;   ///< from this one on
    int delay = 0;            ///< samples that a decoder gives in front of the sound
    int padding = 0;          ///< and behind it
    DWORD bitRate = 0;        ///< on average, where that of the frames varies
};
std::optional<SoundNotes> ReadSoundNotes(std::span<const BYTE> frame);
std::optional<SoundHeader> ReadAc3Header(std::span<const BYTE> data);
/// What the last packet of uncompressed sound left over: samples of more than 16 bits lie in groups, and packets may
/// end inside of one.
struct PcmRest {
    int groupBytes = 0;
    int bytes = 0;
};
/// Of a whole packet with uncompressed sound. The group that is cut off at its end counts in the next one.
std::optional<SoundHeader> ReadPcmHeader(std::span<const BYTE> packet, PcmRest& rest);
