#pragma once

#include "platform/media/windowsmedia/buffer.h"
#include "platform/media/windowsmedia/header.h"
#include "platform/media/windowsmedia/profile.h"
#include "platform/screen/dib.h"

// Reads files and pushes what they hold, decoded, from threads of its own. Times are in 100-ns units.

enum WMT_STATUS : DWORD {
    WMT_OPENED = 1,
    WMT_BUFFERING_START = 2,
    WMT_BUFFERING_STOP = 3,
    WMT_END_OF_FILE = 4,
    WMT_LOCATING = 7,
    WMT_CONNECTING = 8,
    WMT_NO_RIGHTS = 9,
    WMT_MISSING_CODEC = 10,
    WMT_STARTED = 11,
    WMT_STOPPED = 12,
    WMT_NEW_METADATA = 20,
    WMT_SOURCE_SWITCH = 22,
    WMT_ACQUIRE_LICENSE = 23,
    WMT_INDIVIDUALIZE = 24,
    WMT_NEEDS_INDIVIDUALIZATION = 25,
    WMT_NO_RIGHTS_EX = 26,
    // Numbers of our own.
    WMT_CLOSED = 100,
    WMT_INDEX_PROGRESS = 101,  ///< the value is a DWORD with the percentage
};

/// Comes on the reader's threads, one call at a time.
struct IWMReaderCallback : IUnknown {
    /// `value`: the licence address (a text) for WMT_NO_RIGHTS, else NULL.
    virtual HRESULT OnStatus(WMT_STATUS status, HRESULT result, const void* value, void* context) = 0;
    /// May block for as long as it likes; the reader decodes ahead meanwhile.
    virtual HRESULT OnSample(DWORD output, LONGLONG time, LONGLONG duration, INSSBuffer* sample, void* context) = 0;
};
template <>
inline constexpr IID InterfaceId<IWMReaderCallback>{
    0x3E94D7A6, 0x5C01, 0x4F2E, {0x90, 0xBB, 0x17, 0x64, 0x0E, 0xA5, 0xF3, 0x88}};

struct IWMReaderCallbackAdvanced : IUnknown {
    /// Everything before the time that was set last has been delivered.
    virtual HRESULT OnTime(LONGLONG time, void* context) = 0;
};
template <>
inline constexpr IID InterfaceId<IWMReaderCallbackAdvanced>{
    0xA1680F3C, 0x2D75, 0x49C7, {0x8B, 0x4A, 0xD0, 0x92, 0x36, 0x5E, 0xC4, 0x1F}};

/// 16-bit samples, or 24-bit pictures from the bottom up.
struct WM_OUTPUT_PROPS {
    bool isSound = false;
    WAVEFORMATEX sound{};
    BITMAPINFOHEADER picture{};
    LONGLONG averageTime = 0;
    double pixelAspect = 1.0;
    bool hasDecoder = true;
};

struct IWMReader : IUnknown {
    /// Refuses at once, or reports "opened", perhaps from inside the call.
    virtual HRESULT Open(LPCWSTR path, IWMReaderCallback* callback, void* context) = 0;
    /// Waits for the delivery to end. "Closed" is always reported.
    virtual HRESULT Close() = 0;
    virtual DWORD GetOutputCount() = 0;
    virtual HRESULT GetOutputProps(DWORD output, WM_OUTPUT_PROPS* properties) = 0;
    // These return at once. What they lead to is reported.
    virtual HRESULT Start(LONGLONG time, LONGLONG duration, float rate, void* context) = 0;
    virtual HRESULT Stop() = 0;
    virtual HRESULT Pause() = 0;
    virtual HRESULT Resume() = 0;
};
template <>
inline constexpr IID InterfaceId<IWMReader>{
    0xD40C8F52, 0x7B19, 0x4E60, {0xA7, 0xE3, 0x58, 0x2F, 0xB0, 0x6D, 0x14, 0x9C}};

struct IWMReaderAdvanced : IUnknown {
    /// Without one, samples come in real time.
    virtual HRESULT SetUserProvidedClock(BOOL isUserProvided) = 0;
    /// What begins before that time may come.
    virtual HRESULT DeliverTime(LONGLONG time) = 0;
    /// All outputs are selected at first.
    virtual HRESULT SetStreamsSelected(DWORD output, BOOL isSelected) = 0;
    virtual HRESULT GetBufferProgress(DWORD* percent) = 0;
};
template <>
inline constexpr IID InterfaceId<IWMReaderAdvanced>{
    0x66F1B3D0, 0xE84A, 0x4217, {0x9D, 0x25, 0xC7, 0x3E, 0x51, 0x8A, 0x0B, 0xF4}};

/// The reader speaks IWMReaderAdvanced, IWMHeaderInfo and IWMProfile as well.
HRESULT WMCreateReader(DWORD rights, IWMReader** reader);
