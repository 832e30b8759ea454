#pragma once

#include "platform/media/wave_format.h"

extern "C" {
/// What a WAVE or AIFF file with uncompressed sound says of it; NULL for any other file. The record is released
/// with the C library's free. Both out arguments may be NULL.
WAVEFORMATEX* QvGetFileWfx(LPCSTR path, LONGLONG* frames, LONGLONG* dataOffset);
}
