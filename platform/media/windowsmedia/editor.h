#pragma once

#include "platform/media/windowsmedia/header.h"

/// Changes what a finished file says of itself. It speaks IWMHeaderInfo while a file is open.
struct IWMMetadataEditor : IUnknown {
    virtual HRESULT Open(LPCWSTR path) = 0;
    /// Writes what was changed; until then the file stays as it was.
    virtual HRESULT Flush() = 0;
    virtual HRESULT Close() = 0;
};
template <>
inline constexpr IID InterfaceId<IWMMetadataEditor>{
    0x0A5B91E7, 0xC362, 0x4D1F, {0xBA, 0x70, 0x4E, 0x83, 0xD9, 0x16, 0x2F, 0x5D}};

HRESULT WMCreateEditor(IWMMetadataEditor** editor);
