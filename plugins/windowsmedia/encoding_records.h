#pragma once

#include "platform/base/types.h"

// What programs that load this library alone hand to its exports. They allocate the records whole.

/// Entries stand 520 bytes apart, and grow in movable global memory.
struct QVWMF_MARKER {
    LONG time;  ///< in ms
    char name[260];
    char comment[255];
};
static_assert(sizeof(QVWMF_MARKER) == 520);

struct QVWMF_COMMAND {
    LONG time;
    char type[32];
    char parameter[515];
    char comment[255];
};
static_assert(sizeof(QVWMF_COMMAND) == 808);

/// Progress of somebody else: a negative answer asks to stop.
struct IQvEncodeProgress {
    virtual LONG Reserved() = 0;
    virtual LONG Begin(LPCSTR text, LONG total) = 0;
    virtual LONG Progress(LONG position) = 0;

protected:
    ~IQvEncodeProgress() = default;
};

struct QVASF3_PARAMS {
    void* source;
    IQvEncodeProgress* progress;  ///< or NULL
    LPCSTR scriptFile;
    double timeLimit;  ///< in seconds
    DWORD hasCommands;
    QVWMF_COMMAND* commands;
    LONG commandCount;
    DWORD hasMarkers;
    QVWMF_MARKER* markers;
    LONG markerCount;
    char title[260];
    char author[260];
    char copyright[260];
    char description[260];
    char rating[260];
};

constexpr DWORD QVASX_ONELINE = 1;
struct QVASF3_ASX_PARAMS {
    char fileName[260];
    char base[128];
    DWORD start;  ///< in ms
    DWORD duration;
    DWORD flags;
    DWORD hasDetails;
    DWORD hasBanner;
    char banner[260];
    DWORD usesMarkers;
    char startMarker[260];
    char endMarker[260];
    DWORD hasMoreInformation;
    char moreInformation[260];
};

struct QVASF3_TEMPLATE_INFO {
    char name[260];
    DWORD hasVideo;
    DWORD reserved[2];
    LPSTR description;
    DWORD descriptionSize;
    LPSTR details;
    DWORD detailsSize;
};
