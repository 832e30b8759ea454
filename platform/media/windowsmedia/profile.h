#pragma once

#include <string>
#include <vector>

#include "platform/com/object.h"
#include "platform/media/wave_format.h"

// What streams a file has or is to have.

constexpr DWORD WM_DEFAULT_BUFFER = 0xFFFFFFFF;

struct WM_STREAM_CONFIG {
    WORD number = 0;
    std::u16string name;
    std::u16string connection;  ///< streams with the same one are made of the same input
    DWORD bitrate = 0;
    DWORD bufferWindow = WM_DEFAULT_BUFFER;  ///< in ms

    bool isSound = false;
    WAVEFORMATEX sound{};  ///< of the codec; `nBlockAlign` 0 leaves that to it

    DWORD compression = 0;
    LONG width = 0;
    LONG height = 0;
    LONGLONG averageTime = 0;
    DWORD quality = 0;              ///< 0 for movement, 100 for sharp pictures
    LONGLONG keyFrameSpacing = -1;  ///< at most, in 100-ns units
};

struct IWMProfile : IUnknown {
    virtual HRESULT SetName(LPCWSTR name) = 0;
    virtual DWORD GetStreamCount() = 0;
    virtual HRESULT GetStream(DWORD index, WM_STREAM_CONFIG* stream) = 0;
    virtual HRESULT AddStream(const WM_STREAM_CONFIG& stream) = 0;
    /// One of these streams is shown, by the bit rate that there is.
    virtual HRESULT AddMutualExclusion(const std::vector<WORD>& streams) = 0;
    virtual std::vector<WORD> GetMutualExclusion() = 0;
};
template <>
inline constexpr IID InterfaceId<IWMProfile>{
    0x1F7C0A95, 0x6E2B, 0x4D84, {0xA3, 0x0C, 0x95, 0x1B, 0x7F, 0x42, 0xD8, 0x06}};

/// Without any streams yet.
HRESULT CreateProfile(IWMProfile** profile);

struct IWMProfileManager : IUnknown {
    virtual HRESULT CreateEmptyProfile(IWMProfile** profile) = 0;
};
template <>
inline constexpr IID InterfaceId<IWMProfileManager>{
    0xC93A5D17, 0x40EE, 0x4B62, {0x8F, 0x71, 0x3A, 0xD6, 0x08, 0xB4, 0x2C, 0xE9}};

/// It speaks IWMCodecInfo, too.
HRESULT WMCreateProfileManager(IWMProfileManager** manager);
