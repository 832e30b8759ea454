#pragma once

#include "platform/media/wave_format.h"

// Sound formats in words. Both answer E_FAIL, and write "Unknown", for what they can't name. The buffer may be NULL.

extern "C" {
HRESULT QvAudio_GetTagText(WORD formatTag, LPSTR buffer, LONG maxLength);
/// Such as "44,100 Hz, 16-bit, Stereo", with the user's separators.
HRESULT QvAudio_GetAttribsText(const WAVEFORMATEX* format, LPSTR buffer, LONG maxLength);
}
