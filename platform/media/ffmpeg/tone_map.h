#pragma once

#include "platform/media/ffmpeg/colours.h"
#include "platform/media/ffmpeg/ffmpeg.h"

// Films for brighter screens (HDR) have the colours of BT.2020 and a curve of their own: HLG or PQ. Without this they
// look pale on every other screen.

bool IsHdr(const AVFrame& frame);
/// Turns pixels that came out of such a frame into those of BT.709, as FFmpeg's zscale (npl=100) and tonemap (hable,
/// desat=0) do.
void MapTones(const AVFrame& frame, const PackedPicture<BYTE>& pixels, int width, int height);
