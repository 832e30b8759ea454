#pragma once

#include "platform/com/stream.h"

// Streams over what is there already: a part of another stream, a block of memory, an open file.

constexpr int WINDOWMODE_CUT = 1;    ///< reading ends with the window
constexpr int WINDOWMODE_ZEROS = 2;  ///< behind the window there are zeros

/// Shows a part of another stream as if it were all of it.
struct IQvWindowStream : IStream {
    virtual HRESULT SetWindow(BOOL active, BOOL protectBelowStart, ULONGLONG start, ULONGLONG length) = 0;
    virtual HRESULT SetMode(int mode) = 0;
    virtual HRESULT Attach(IStream* inner) = 0;
};
template <>
inline constexpr IID InterfaceId<IQvWindowStream>{
    0xFA000DBA, 0xCEDB, 0x4D01, {0xB9, 0x23, 0xBB, 0x72, 0x2D, 0x68, 0x7E, 0xF2}};

HRESULT MakeWindowStream(IStream* inner, IQvWindowStream** stream);
HRESULT MakeWindowStream(HANDLE file, IQvWindowStream** stream);
HRESULT MakeWindowStream(void* block, ULONGLONG capacity, ULONGLONG used, IQvWindowStream** stream);
/// The block stays the caller's and outlives the stream.
HRESULT MakeBlockStream(void* block, ULONGLONG capacity, ULONGLONG used, IStream** stream);
/// The handle stays the caller's.
HRESULT MakeHandleStream(HANDLE file, IStream** stream);
