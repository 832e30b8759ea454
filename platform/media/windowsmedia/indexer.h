#pragma once

#include "platform/media/windowsmedia/reader.h"

struct IWMStatusCallback : IUnknown {
    /// A failure as the answer ends the work.
    virtual HRESULT OnStatus(WMT_STATUS status, HRESULT result, const void* value, void* context) = 0;
};
template <>
inline constexpr IID InterfaceId<IWMStatusCallback>{
    0x94C0D2F6, 0x38A7, 0x4E5B, {0x81, 0x1D, 0xA4, 0x6F, 0x57, 0x0E, 0xB9, 0x32}};

/// Writes down where players find each second of a finished film, in place of what stood there before.
struct IWMIndexer : IUnknown {
    /// Works on a thread of its own, which reports WMT_INDEX_PROGRESS and, with the result, WMT_CLOSED. A failure to
    /// start reports nothing.
    virtual HRESULT StartIndexing(LPCWSTR path, IWMStatusCallback* callback, void* context) = 0;
};
template <>
inline constexpr IID InterfaceId<IWMIndexer>{
    0x2BD7683A, 0xF10E, 0x4C94, {0xAE, 0x59, 0x62, 0x0C, 0xE5, 0x7D, 0x48, 0xB1}};

HRESULT WMCreateIndexer(IWMIndexer** indexer);
