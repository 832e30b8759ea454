#pragma once

#include <functional>

#include "platform/media/windowsmedia/buffer.h"
#include "platform/media/windowsmedia/header.h"
#include "platform/media/windowsmedia/profile.h"
#include "platform/screen/dib.h"

// Writes files as a profile describes them.

struct WM_INPUT_PROPS {
    std::u16string connection;  ///< of the streams that are made of it
    bool isSound = false;
    std::vector<BYTE> format;  ///< a WAVEFORMATEX or BITMAPINFOHEADER with what belongs to it
    double frameRate = 0;
    double pixelAspect = 1.0;
};

/// Times are in 100-ns units. The first sample of every input comes before the second one of any: an input without
/// samples has no stream in the file.
struct IWMWriter : IUnknown {
    virtual HRESULT SetProfile(IWMProfile* profile) = 0;
    virtual HRESULT SetOutputFilename(LPCWSTR path) = 0;
    virtual DWORD GetInputCount() = 0;
    virtual HRESULT GetInputProps(DWORD input, WM_INPUT_PROPS* properties) = 0;
    virtual HRESULT SetInputProps(DWORD input, const WM_INPUT_PROPS& properties) = 0;
    /// Hears up to which time a stream is coded, again and again. False gives the file up: the call fails.
    virtual HRESULT SetGoesOn(std::function<bool(LONGLONG time)> goesOn) = 0;
    virtual HRESULT BeginWriting() = 0;
    virtual HRESULT AllocateSample(DWORD bytes, INSSBuffer** sample) = 0;
    virtual HRESULT WriteSample(DWORD input, LONGLONG time, INSSBuffer* sample) = 0;
    virtual HRESULT EndWriting() = 0;
};
template <>
inline constexpr IID InterfaceId<IWMWriter>{
    0xE7A26D08, 0x1C5F, 0x4B93, {0x84, 0xD6, 0x7B, 0xF0, 0x29, 0x4E, 0x31, 0xAC}};

/// Protected files aren't written.
constexpr HRESULT NS_E_DRM_NO_RIGHTS = MakeHresult(0x80030005);

/// The writer speaks IWMHeaderInfo, too: what is set before BeginWriting lands in the file.
HRESULT WMCreateWriter(IWMWriter** writer);
