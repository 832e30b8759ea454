#pragma once

#include "kernel/fileio/contract/records.h"
#include "platform/com/object.h"

// The streams of an opened network address. They push what comes, when it comes, on threads of the plug-in's; times are
// counted in 100-ns units.

struct IQvNetAudioSink : IUnknown {
    virtual HRESULT OnSound(LONGLONG time, const void* samples, DWORD frames) = 0;
};

struct IQvNetVideoSink : IUnknown {
    virtual HRESULT OnPicture(LONGLONG time, const BITMAPINFOHEADER* format, const void* bits, DWORD bytes, DWORD_PTR,
                              DWORD_PTR) = 0;
};

struct IQvNetAudioStream : IUnknown {
    virtual HRESULT GetStreamId(DWORD* kind, LONG* number) = 0;
    virtual HRESULT GetDuration(LONGLONG* duration) = 0;
    virtual HRESULT Close() = 0;
    virtual HRESULT GetFormat(WAVEFORMATEX* format, DWORD size, DWORD* needed) = 0;
    virtual HRESULT SetSink(IQvNetAudioSink* sink) = 0;  ///< without a reference
};

struct IQvNetVideoStream : IUnknown {
    virtual HRESULT GetStreamId(DWORD* kind, LONG* number) = 0;
    virtual HRESULT GetDuration(LONGLONG* duration) = 0;
    virtual HRESULT Close() = 0;
    virtual HRESULT GetFormat(BITMAPINFO* format, DWORD size, DWORD* needed) = 0;
    virtual HRESULT SetSink(IQvNetVideoSink* sink) = 0;
};

template <>
inline constexpr IID InterfaceId<IQvNetAudioStream>{
    0x3404280F, 0x5838, 0x11D4, {0xBB, 0x62, 0x00, 0x50, 0xDA, 0x1A, 0x5B, 0x06}};
template <>
inline constexpr IID InterfaceId<IQvNetVideoStream>{
    0x34042810, 0x5838, 0x11D4, {0xBB, 0x62, 0x00, 0x50, 0xDA, 0x1A, 0x5B, 0x06}};
