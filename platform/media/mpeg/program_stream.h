#pragma once

#include <optional>

#include "platform/media/mpeg/file_window.h"

// The layer of program streams that mixes pictures and sound: packs with clock values, and packets.

// Time stamps, and the clock in the packs. Films go on when their bits are used up.
constexpr std::int64_t NoStamp = -1;
constexpr std::int64_t StampsPerSecond = 90000;
constexpr std::int64_t StampCycle = std::int64_t{1} << 33;

// Numbers of streams. Those of sound and pictures are the codes of their packets.
constexpr int FirstSoundStream = 0xC0;
constexpr int FirstPictureStream = 0xE0;
constexpr int PrivateStream = 0xBD;
// Inside of private packets
constexpr int FirstAc3Stream = 0x180;
constexpr int FirstPcmStream = 0x1A0;
constexpr int LastPrivateSound = 0x1CF;

constexpr bool IsSoundStream(int stream) { return (stream & ~0x1F) == FirstSoundStream; }
constexpr bool IsPictureStream(int stream) { return (stream & ~0x0F) == FirstPictureStream; }
constexpr bool IsAc3Stream(int stream) { return (stream & ~0x07) == FirstAc3Stream; }
/// Uncompressed sound as DVDs have it: each packet begins with three bytes that describe its samples.
constexpr bool IsPcmStream(int stream) { return (stream & ~0x07) == FirstPcmStream; }
/// These two, and others that nobody here can read.
constexpr bool IsPrivateSound(int stream) { return stream >= FirstAc3Stream && stream <= LastPrivateSound; }
constexpr bool IsReadableSound(int stream) {
    return IsSoundStream(stream) || IsAc3Stream(stream) || IsPcmStream(stream);
}
/// The number that a disc gives a sound, whatever its coding.
constexpr int SoundNumber(int stream) { return stream & (IsSoundStream(stream) ? 0x1F : 0x07); }

/// What stands at one place of the file.
struct ProgramItem {
    enum class Kind { End, Pack, Packet, Other };
    Kind kind = Kind::End;
    std::int64_t position = 0;
    std::int64_t next = 0;

    std::int64_t clock = 0;           ///< of a pack
    std::int64_t bytesPerSecond = 0;  ///< which the stream never exceeds

    int stream = 0;            ///< of a packet
    std::int64_t payload = 0;  ///< where its bytes of the stream begin
    std::uint32_t size = 0;
    std::int64_t stamp = NoStamp;  ///< when what begins in it shows or sounds
    bool isScrambled = false;      ///< or was, before it was copied
};

/// Goes on behind damage at the next place that looks like a pack or packet. Packets of which a piece is missing end
/// where the next item begins.
ProgramItem ReadProgramItem(FileWindow& file, std::int64_t position);
