#pragma once

#include "platform/media/ffmpeg/colours.h"
#include "platform/media/ffmpeg/ffmpeg.h"
#include "platform/media/picture_area.h"

/// Changes size and pixel form with FFmpeg's scaler. From planes to planes the numbers keep their meaning: for another
/// matrix it would go through pixels, so that is ChangeCode's.
class PictureScaler {
public:
    /// `to` has its size, form and room. `code` counts between pixels and planes. With fields, each goes by itself.
    void Scale(const AVFrame& from, const AVFrame& to, ColourCode code, bool hasFields);

private:
    ScalerPtr scalers_[2];  ///< fields of odd pictures differ in height
};

constexpr int MirroredTurns = 4;  ///< added where the rows are to be put upside down first
/// By quarters, clockwise.
FramePtr Turned(FramePtr frame, int turns);
/// Whether that makes lines of the lower field out of those of the upper one.
bool SwapsFields(int turns, int height);
/// What a container tells: 1 upper field first, 2 lower field first, 0 none.
int FirstFieldOf(const AVCodecParameters& codec);

void FillBlack(AVFrame& frame, AVColorRange range);
/// Shares the samples of that area.
FramePtr PartOf(const AVFrame& frame, const PictureArea& area);

PlanarPicture PlanesOf(const AVFrame& frame);
/// What the frame says about its colours, or what pictures of its size usually have.
ColourCode CodeOf(const AVFrame& frame);
ColourCode CodeOf(AVColorSpace space, AVColorRange range, AVPixelFormat format, int lines);

/// How the samples lie: FFmpeg has names of their own for some forms with the full range.
AVPixelFormat LayoutOf(int format);
/// Red, green and blue in place of brightness and colours.
bool IsRgb(AVPixelFormat format);
