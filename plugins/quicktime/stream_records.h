#pragma once

#include "kernel/fileio/contract/records.h"

// What the streams of a movie tell of themselves, so that a writer could keep their encoding.

struct QVQT_STREAMINFO {
    DWORD size;
    char tag[4];  ///< "QT4"
};
static_assert(sizeof(QVQT_STREAMINFO) == 8);

constexpr DWORD QVQT_PRIVATESIZE = 16;
#pragma pack(push, 4)
struct QVQT_COMPRESSED_FORMAT {
    QVVIDEO_COMPRESSED_FORMAT common;
    BYTE reserved[QVQT_PRIVATESIZE];
};
#pragma pack(pop)
static_assert(sizeof(QVQT_COMPRESSED_FORMAT) == 88);
