#pragma once

#include <span>
#include <string>
#include <vector>

#include "platform/media/wave_format.h"

// How the tracks of new movies can be coded.

/// Whether the libraries at hand have what every movie needs.
bool CanWriteMovies();

constexpr DWORD HighestQuality = 1023;

struct PictureCompressor {
    DWORD code;
    bool hasKeyFrames;  ///< and others between them
    bool hasAlpha;
    bool hasDataRate;
    bool hasHints;        ///< for streaming
    double bitsPerPixel;  ///< that it usually takes at the highest quality
};
std::span<const PictureCompressor> PictureCompressors();
/// NULL for one that can only be read.
const PictureCompressor* FindPictureCompressor(DWORD code);

struct SoundCompressor {
    DWORD code;
    bool has8Bits;
    bool hasHints;
};
std::span<const SoundCompressor> SoundCompressors();
const SoundCompressor* FindSoundCompressor(DWORD code);

/// What the pictures of a track become.
struct PictureCompression {
    DWORD code = 0;
    int width = 0;
    int height = 0;
    double rate = 0;
    double pixelAspect = 1;
    double sourceAspect = 0;  ///< that of the source's pixels, compared to these; 0 when all pictures fill the frames
    DWORD fieldOrder = 0;     ///< 0 progressive, 1 upper field first, 2 lower field first
    bool hasAlpha = false;
    DWORD quality = 512;
    int keyFrameRate = 0;  ///< from one key frame to the next; 0 leaves it to the compressor
    DWORD dataRate = 0;    ///< in bytes a second; 0 follows the quality alone
    /// Bytes for each picture, which come before the data rate. The last one holds for all that follow.
    std::vector<float> sizes;
    /// What each took in a first pass by quality alone, where there was one.
    std::vector<float> measured;
    bool isInTurn = false;  ///< each picture is made from earlier ones alone
};

/// What the sound of a track becomes.
struct SoundCompression {
    DWORD code = 0;
    DWORD sampleRate = 0;
    WORD channels = 0;
    WORD bits = 16;
    DWORD bitRate = 0;         ///< of those that have a choice; 0 for the usual one
    bool isHighFirst = false;  ///< the order of the bytes in plain samples
};
/// Not every compressor knows all rates: the one that the track gets.
DWORD TrackRateOf(const SoundCompression& compression);
