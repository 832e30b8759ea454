#pragma once

#include "platform/com/object.h"

/// A decoded picture in the form that its film codes. Encoders of this layer take it as it is; for everybody else it
/// becomes a bitmap.
struct IMediaPicture : IUnknown {
    /// Blue, green and red from the bottom up, in the size that the film has in its file. With 24 bits a pixel, rows
    /// end on whole 32-bit words; with 32 the fourth byte is the opacity.
    virtual HRESULT CopyBits(BYTE* bits, int pixelBits) = 0;
};
template <>
inline constexpr IID InterfaceId<IMediaPicture>{
    0x2F0B7A51, 0x9C1E, 0x4D5B, {0x8E, 0x63, 0x51, 0x0D, 0xB7, 0x2A, 0x94, 0x3C}};
