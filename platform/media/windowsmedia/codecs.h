#pragma once

#include <optional>

#include "platform/media/windowsmedia/profile.h"

// The codecs that files can be written with, and what those and others are called.

constexpr HRESULT NS_E_AUDIO_CODEC_NOT_INSTALLED = MakeHresult(0x8004E01E);
constexpr HRESULT NS_E_VIDEO_CODEC_NOT_INSTALLED = MakeHresult(0x8004E01F);

constexpr WORD WAVE_FORMAT_MSAUDIO1 = 0x0160;
constexpr WORD WAVE_FORMAT_WMAUDIO2 = 0x0161;
constexpr WORD WAVE_FORMAT_ACELPNET = 0x0130;

enum class WMCodecKind { Sound, Video };

struct IWMCodecInfo : IUnknown {
    virtual DWORD GetCodecInfoCount(WMCodecKind kind) = 0;
    virtual HRESULT GetCodecName(WMCodecKind kind, DWORD codec, std::u16string* name) = 0;
    virtual DWORD GetCodecFormatCount(WMCodecKind kind, DWORD codec) = 0;
    /// What a stream of that format begins with, and its description.
    virtual HRESULT GetCodecFormat(WMCodecKind kind, DWORD codec, DWORD format, WM_STREAM_CONFIG* stream,
                                   std::u16string* description) = 0;
};
template <>
inline constexpr IID InterfaceId<IWMCodecInfo>{
    0x72E5B0C8, 0x91D4, 0x4A3F, {0xB6, 0x5E, 0x0D, 0x28, 0x9A, 0xF1, 0x63, 0x4B}};

ComPtr<IWMCodecInfo> InstalledCodecs();

/// The name of what a file is coded with, also of codecs that nobody writes.
std::u16string NameOfSound(WORD tag);
std::u16string NameOfVideo(DWORD compression);
