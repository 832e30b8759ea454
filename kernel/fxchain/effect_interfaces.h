#pragma once

#include "platform/base/fault.h"
#include "platform/com/com.h"
#include "platform/com/stream.h"

// What an effect can offer beyond the filter that it is. All of it is optional.

/// Presets that the effect brings along. The first is what a new effect begins with, and isn't offered.
struct IQvPlugInPresets : IUnknown {
    virtual HRESULT GetCount(int* count) = 0;
    virtual HRESULT GetName(int index, LPWSTR name, int length) = 0;  ///< fails behind the last one
    virtual HRESULT Select(int index) = 0;
};

/// Of effects that must hear all of the sound before they can work on it.
struct IQvFilterState : IUnknown {
    /// 1 on the instance that measures, 0 on the one that works with the measurement.
    virtual HRESULT SetScan(DWORD word) = 0;
    virtual HRESULT Load(IStream* stream) = 0;
    virtual HRESULT Save(IStream** stream) = 0;  ///< not rewound; the caller releases it
};

/// Of effects with an `IQvFilterState` that leave parts of the sound out.
struct IQvKeepLength : IUnknown {
    /// Beside pictures the sound must stay as long as it is: what would be left out becomes silent.
    virtual HRESULT SetKeepLength(BOOL keep) = 0;
};

/// Works on blocks of 32-bit floating-point sound without any graph.
struct IQvTrackPlugIn : IUnknown {
    virtual HRESULT Init(int channels, int rate) = 0;
    virtual HRESULT Process(float* samples, int* frames, BOOL drain) = 0;
    virtual HRESULT GetLatency(int* frames) = 0;
    virtual HRESULT Stop() = 0;
    virtual HRESULT IsChanged() = 0;
    virtual HRESULT Prepare(BOOL reset) = 0;
};

template <>
inline constexpr IID InterfaceId<IQvPlugInPresets>{
    0x36A22460, 0x0CC9, 0x11D0, {0x85, 0x74, 0x00, 0xA0, 0xC9, 0x05, 0x39, 0x12}};
template <>
inline constexpr IID InterfaceId<IQvFilterState>{
    0xFE9FF95A, 0xAA63, 0x4BB3, {0x9D, 0x63, 0x96, 0x7C, 0x27, 0x7D, 0x69, 0x24}};
template <>
inline constexpr IID InterfaceId<IQvKeepLength>{
    0x5B1C7E42, 0x93D0, 0x4F6A, {0xA8, 0x2D, 0x61, 0x0E, 0xF4, 0x37, 0xC9, 0x15}};
template <>
inline constexpr IID InterfaceId<IQvTrackPlugIn>{
    0x8568D2A1, 0x2A86, 0x11D3, {0x9E, 0x94, 0x00, 0xC0, 0x4F, 0x68, 0xBE, 0x44}};

/// Some effects fail hard while they are made, when their licence or a file of theirs is gone.
inline HRESULT MakeEffect(REFCLSID clsid, REFIID iid, void** effect) {
    return guarded("Create Fx", [&] { return CoCreateInstance(clsid, nullptr, CLSCTX_INPROC_SERVER, iid, effect); });
}
