#pragma once

#include "platform/base/types.h"

/// What the beginning of an MPEG file says of its pictures.
struct MpegScan {
    bool isMpeg2 = false;
    DWORD width = 0;
    DWORD height = 0;
    DWORD aspectCode = 0;  ///< of the pixels for MPEG-1, of the picture for MPEG-2
    LONG fieldOrder = -1;  ///< 0 progressive, 1 top field first, 2 bottom field first, -1 unknown
};

/// Reads packs and packets, or pictures alone, up to the first sequence header. A file without pictures fails.
HRESULT ScanHeader(HANDLE file, MpegScan* scan);

/// The same for a film that was cut out of another one and begins anywhere: its first sequence header tells.
HRESULT ScanFilm(HANDLE file, MpegScan* scan);
