#pragma once

#include "platform/base/types.h"

// What the streams of an MPEG file tell of themselves, so that a writer could keep their encoding.

#pragma pack(push, 1)
struct QVMPEG_STREAMINFO {
    DWORD size;
    char tag[4];  ///< "LMP"
    DWORD bitrate;
    BYTE reserved[16];
};

constexpr DWORD QVMPEG_PRIVATESIZE = 52;
struct QVMPEG_COMPRESSED_FORMAT {
    DWORD size;  ///< 72
    GUID family;
    DWORD bitsPerPixel;
    WORD planes;
    WORD reserved1;
    DWORD width;
    DWORD height;
    BYTE reserved2[12];
    LONG familyValue[2];  ///< -1
    DWORD reserved3[2];
    DWORD privateSize;
    DWORD reserved4;
    DWORD isMpeg2;
    double frameRate;
    double pixelAspect;
    DWORD fieldOrder;
    DWORD bitrate;
    DWORD profile;
    DWORD level;
    BYTE reserved5[16];
};
#pragma pack(pop)
static_assert(sizeof(QVMPEG_STREAMINFO) == 28);
static_assert(sizeof(QVMPEG_COMPRESSED_FORMAT) == 124);
