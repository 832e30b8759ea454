#pragma once

#include "platform/media/ffmpeg/picture_feed.h"
#include "platform/media/ffmpeg/sound_feed.h"
#include "platform/media/ffmpeg/track_coder.h"
#include "platform/media/quicktime/compressors.h"

// Internal to this folder: the compressors at work.

struct PictureEncoder {
    std::unique_ptr<TrackCoder> coder;
    PictureForm form;  ///< of the frames that it wants
    AVRational unit;   ///< of their times
};
PictureEncoder OpenPictureEncoder(const PictureCompression& compression);

struct SoundEncoder {
    std::unique_ptr<TrackCoder> coder;
    SoundFeed feed;
};
SoundEncoder OpenSoundEncoder(const WAVEFORMATEX& source, const SoundCompression& compression);
