#pragma once

#include "platform/com/object.h"

/// Tells a host which effects the pack has, without making any.
struct IQvFilterInfo : IUnknown {
    virtual UINT GetCount() = 0;
    virtual void GetClassId(UINT index, GUID* clsid) = 0;  ///< GUID_NULL behind the last
    /// Copied without a terminator when the name fills the buffer; else the rest of it becomes zeros.
    virtual HRESULT GetName(UINT index, LPWSTR name, UINT length) = 0;
};
template <>
inline constexpr IID InterfaceId<IQvFilterInfo>{
    0x6FAC23E7, 0xB23F, 0x4D11, {0x87, 0xAA, 0x6E, 0xE4, 0xA9, 0xA9, 0xAA, 0xD2}};

extern "C" HRESULT DllGetFilterInfo(IQvFilterInfo** info);
