#pragma once

#include "platform/media/ffmpeg/ffmpeg.h"

/// What decoded sound is wanted as: whole numbers, all channels side by side.
struct SampleForm {
    int channels;
    int bits;  ///< of each sample: 8 without a sign, 16, 24 or 32

    int Bytes() const { return channels * bits / 8; }  ///< of all channels
};

/// Copies samples of a decoder's frame. Values that the form can hold stay exactly as they are, all others become the
/// nearest one. Where the film has other channels here than elsewhere, they are mixed.
void CopySamples(const AVFrame& frame, int first, int count, const SampleForm& form, void* samples);
