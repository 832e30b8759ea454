#pragma once

#include <vector>

#include "platform/media/windowsmedia/codecs.h"
#include "platform/window/window.h"

// The codecs that there are, in combo boxes.

/// One item for each codec, with its format tag or compression as its data.
void WmCodec_FillCodecCombo(HWND combo, WMCodecKind kind);
/// What a codec can do; the answer has the formats in the order of the items.
std::vector<WAVEFORMATEX> WmCodec_FillAudioFormatCombo(HWND combo, WORD tag);
