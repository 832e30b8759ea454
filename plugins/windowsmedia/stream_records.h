#pragma once

#include "platform/base/types.h"

// What the streams of a Windows Media file tell of themselves, so that a writer can keep their encoding.

#pragma pack(push, 1)
struct QVWMF_STREAMINFO {
    DWORD size;
    char tag[4];  ///< "WMF"
    DWORD codec;  ///< the format tag
    DWORD bitrate;
    DWORD sampleRate;
    DWORD channels;
    BYTE reserved[16];
};

constexpr DWORD QVWMF_PRIVATESIZE = 40;
struct QVWMF_COMPRESSED_FORMAT {
    DWORD size;  ///< 72
    GUID family;
    DWORD codec;
    DWORD bitsPerPixel;
    LONG width;
    LONG height;
    DWORD reserved1;
    double pixelAspect;
    LONG familyValue[2];  ///< -1
    DWORD reserved2[2];
    DWORD privateSize;
    DWORD reserved3;
    double frameRate;
    DWORD bitrate;
    DWORD quality;
    DWORD secondsPerKeyFrame;
    DWORD bufferWindow;  ///< in ms
    BYTE reserved4[16];
};
#pragma pack(pop)
static_assert(sizeof(QVWMF_STREAMINFO) == 40);
static_assert(sizeof(QVWMF_COMPRESSED_FORMAT) == 112);
