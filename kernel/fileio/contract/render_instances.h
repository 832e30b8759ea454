#pragma once

#include "kernel/fileio/contract/read_instances.h"
#include "kernel/runtime/render_sink.h"

// A file being written, and the host's object that hears of its progress.

constexpr DWORD QVREGION_FOLLOWSAUDIO = 1;
/// A piece of the writer's progress scale.
#pragma pack(push, 4)
struct QVRENDER_REGION {
    LONGLONG start;
    LONGLONG end;
    LONGLONG next;  ///< the writer's own
    DWORD kind;
    BYTE reserved[160];
};
#pragma pack(pop)
static_assert(sizeof(QVRENDER_REGION) == 188);

struct IQvRenderSinkRegions : IUnknown {
    virtual HRESULT SetRegionCount(LONG count) = 0;
    virtual HRESULT SetRegion(LONG index, const QVRENDER_REGION* region) = 0;
};

struct IQvRenderFile : IUnknown {
    virtual HRESULT QueryClass(IQvRenderFileClass** rendererClass) = 0;
    virtual HRESULT Reset() = 0;
    virtual HRESULT IsIdle() = 0;  ///< 0 busy, 1 idle
    virtual HRESULT SetBusy(DWORD_PTR, DWORD_PTR) = 0;
    virtual HRESULT SetPath(LPCWSTR path) = 0;
    virtual HRESULT GetPath(LPWSTR out, LONG size) = 0;
    virtual HRESULT GetClass(IQvRenderFileClass** rendererClass) = 0;
    virtual HRESULT GetSourceCount(LONG* count) = 0;
    virtual HRESULT GetStreamFormats(QVSTREAM_FORMAT_ENTRY* entries, LONG first, LONG count) = 0;
    virtual HRESULT SetStreamFormats(const QVSTREAM_FORMAT_ENTRY* entries, LONG count) = 0;
    virtual HRESULT GetSettings(QVRENDER_SETTINGS** settings) = 0;
    virtual HRESULT FreeSettings(QVRENDER_SETTINGS* settings) = 0;
    virtual HRESULT AddSource(IQvFileStream* stream, LONG index) = 0;
    virtual HRESULT SetSummary(IQvSummaryInfo* summary) = 0;
    /// Writes the whole file, its metadata included, on the calling thread.
    virtual HRESULT Render(IQvRenderSink* sink) = 0;
    virtual HRESULT WriteSummary(DWORD sampleRate) = 0;  ///< 0: 44100
    virtual HRESULT GetFormatTag(IUnknown** tag) = 0;
    virtual HRESULT EstimateSize(LONGLONG* bytes) = 0;
};

struct IQvRenderFileOptions : IUnknown {
    virtual HRESULT SetSettingsRecord(QVRENDER_SETTINGS* settings) = 0;
    virtual HRESULT GetSettingsRecord(QVRENDER_SETTINGS** settings) = 0;
    virtual HRESULT SetUseDrm(BOOL use) = 0;
    virtual HRESULT GetUseDrm(BOOL* use) = 0;
    virtual HRESULT SetDrmLevel(DWORD level) = 0;
    virtual HRESULT ReservedOptions(DWORD_PTR, DWORD_PTR, DWORD_PTR) = 0;
};

struct IQvRenderFileAutoFormat : IUnknown {
    virtual HRESULT DeriveFormat() = 0;  ///< encoding parameters from the sources that were added
};

template <>
inline constexpr IID InterfaceId<IQvRenderFile>{
    0x8400C581, 0x86FC, 0x11D3, {0xA4, 0x83, 0x00, 0x10, 0x5A, 0x24, 0xAA, 0x37}};
template <>
inline constexpr IID InterfaceId<IQvRenderFileOptions>{
    0x69D52282, 0x5D8B, 0x11D4, {0xB2, 0x6A, 0x00, 0xA0, 0xD2, 0x18, 0x83, 0x87}};
template <>
inline constexpr IID InterfaceId<IQvRenderFileAutoFormat>{
    0x00DCDFD4, 0xCAE9, 0x431C, {0xB1, 0x0F, 0x82, 0x11, 0xFC, 0xF0, 0xD3, 0xFF}};
template <>
inline constexpr IID InterfaceId<IQvRenderSinkRegions>{
    0x980B1859, 0x2D5B, 0x45A9, {0x9A, 0xCE, 0x04, 0x8D, 0x10, 0x06, 0x37, 0x85}};
