#pragma once

#include <span>

#include "platform/media/colours.h"
#include "platform/media/ffmpeg.h"
#include "platform/screen/dib_format.h"

/// Makes frames for an encoder out of pictures in memory, which may have any depth.
class PictureFeed {
public:
    /// `fieldOrder`: 0 progressive, 1 upper field first, 2 lower field first.
    PictureFeed(const BITMAPINFOHEADER& header, DWORD fieldOrder);
    int Width() const { return format_.width; }
    int Height() const { return format_.height; }
    FramePtr NextFrame(const void* bits);

private:
    PackedPicture<const BYTE> Packed(const BYTE* bits);

    DibFormat format_;
    DWORD fieldOrder_;
    std::vector<std::uint32_t> pixels_;  ///< of depths that the colour converter doesn't read itself
    BufferPoolPtr buffers_;
    std::int64_t count_ = 0;
};

/// Writes the code into the sequence header that a picture may begin with. Encoders only take an aspect ratio, and
/// several codes can mean the same.
void SetAspectCode(std::span<BYTE> picture, LONG code);
