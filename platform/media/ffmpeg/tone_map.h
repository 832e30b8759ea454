#pragma once

#include "platform/media/ffmpeg/colours.h"
#include "platform/media/ffmpeg/ffmpeg.h"

// Films for brighter screens (HDR) have the colours of BT.2020 and a curve of their own: HLG or PQ. The short ones that
// phones take with each photo have the colours of Display P3. Without this both look pale on every other screen.

bool IsForBetterScreens(const AVFrame& frame);
/// Turns pixels that came out of such a frame into those of BT.709, as FFmpeg's zscale (npl=100) and tonemap (hable,
/// desat=0) do.
void MapTones(const AVFrame& frame, const PackedPicture<BYTE>& pixels, int width, int height);
