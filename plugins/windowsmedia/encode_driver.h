#pragma once

#include "kernel/fileio/contract/render_instances.h"
#include "platform/window/window.h"

// Writes Windows Media files in one call, for programs that have nothing of the host's but plain objects.

struct QVWMF_DRIVER_SETTINGS {
    WCHAR templateName[1024];  ///< empty for the usual one
    DWORD hasVideo;
    DWORD flags;  ///< 1: EditSettings keeps templates of the user as a block
    void* block;  ///< saved settings, in task memory of the record's own
    DWORD blockSize;
};

struct IQvDriverAudioSource {
    virtual HRESULT GetFormat(WAVEFORMATEX* format, DWORD* size) = 0;
    virtual HRESULT Read(DWORD first, void* buffer, DWORD frames, DWORD* read) = 0;
    virtual HRESULT GetSampleCount(DWORD* frames) = 0;
};

struct IQvDriverVideoSource {
    virtual HRESULT GetFormat(BITMAPINFO* format, DWORD* size) = 0;
    virtual HRESULT GetFrame(DWORD frame, void** picture) = 0;
    virtual HRESULT GetFrameCount(DWORD* frames) = 0;
    virtual HRESULT GetFrameRate(double* rate) = 0;
};

struct QVWMF_DRIVER_COMMAND {
    DWORD time;  ///< in ms
    WCHAR type[16];
    WCHAR parameter[260];
};
struct QVWMF_DRIVER_MARKER {
    DWORD time;
    WCHAR name[260];
};
struct IQvDriverMetadata {
    virtual HRESULT GetText(LONG index, LPWSTR out, LONG size) = 0;
    virtual HRESULT GetCommandCount(LONG* count) = 0;
    virtual HRESULT GetCommand(LONG index, QVWMF_DRIVER_COMMAND* command) = 0;
    virtual HRESULT GetMarkerCount(LONG* count) = 0;
    virtual HRESULT GetMarker(LONG index, QVWMF_DRIVER_MARKER* marker) = 0;
};

struct IQvDriverProgress {
    virtual void Begin(LONG range) = 0;
    virtual BOOL Progress(LONG position) = 0;  ///< TRUE stops
};

struct IQvEncodeDriver : IUnknown {
    virtual HRESULT EditSettings(HWND parent, QVWMF_DRIVER_SETTINGS* settings) = 0;
    /// Each source may be NULL.
    virtual HRESULT Encode(LPCWSTR path, IQvDriverVideoSource* video, IQvDriverAudioSource* audio,
                           IQvDriverMetadata* metadata, IQvDriverProgress* progress,
                           QVWMF_DRIVER_SETTINGS* settings) = 0;
};
template <>
inline constexpr IID InterfaceId<IQvEncodeDriver>{
    0xC31C235E, 0x46BE, 0x11D4, {0x8B, 0x35, 0x00, 0xC0, 0x4F, 0x8E, 0xF3, 0x56}};

struct QVWMF_DRIVER_TEMPLATE {
    WCHAR name[260];
    WCHAR description[1024];
};
struct IQvDriverTemplates : IUnknown {
    virtual HRESULT CountTemplates(BOOL builtInOnly, BOOL hasVideo, LONG* count) = 0;
    virtual HRESULT ListTemplates(BOOL builtInOnly, BOOL hasVideo, QVWMF_DRIVER_TEMPLATE* templates, LONG capacity,
                                  LONG* count) = 0;
};
template <>
inline constexpr IID InterfaceId<IQvDriverTemplates>{
    0x042CFE74, 0x79DF, 0x11D4, {0x8B, 0x57, 0x00, 0xC0, 0x4F, 0x8E, 0xF3, 0x56}};

class CWMEncodeDriver final : public ComObject<IQvEncodeDriver, IQvDriverTemplates> {
public:
    CWMEncodeDriver();

    HRESULT EditSettings(HWND parent, QVWMF_DRIVER_SETTINGS* settings) override;
    HRESULT Encode(LPCWSTR path, IQvDriverVideoSource* video, IQvDriverAudioSource* audio, IQvDriverMetadata* metadata,
                   IQvDriverProgress* progress, QVWMF_DRIVER_SETTINGS* settings) override;
    HRESULT CountTemplates(BOOL builtInOnly, BOOL hasVideo, LONG* count) override;
    HRESULT ListTemplates(BOOL builtInOnly, BOOL hasVideo, QVWMF_DRIVER_TEMPLATE* templates, LONG capacity,
                          LONG* count) override;
};
