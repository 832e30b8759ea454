#pragma once

#include "kernel/runtime/list.h"
#include "platform/com/property_page.h"
#include "platform/com/stream.h"
#include "platform/media/wave_format.h"

// A chain of effects: blocks of sound go in, and come out by a callback when every effect has had them.

struct IBaseFilter;
struct IQvAudioGraph;
struct IReferenceClock;

/// One page with settings of an effect. `page` is there while somebody shows it.
struct FxPageInfo {
    PROPPAGEINFO information;
    IUnknown* plugIn;
    int index;
    IPropertyPage* page;
    CLSID classId;
    BOOL isActive;
    BOOL isShown;  ///< set by who shows the page, before it is activated
    IPropertyPageSite* site;
};

/// One effect of a chain, or of none.
struct IQvFilterWrapper : IUnknown {
    virtual HRESULT Attach(IBaseFilter* filter) = 0;
    virtual HRESULT QueryPlugIn(REFIID iid, void** object) = 0;
    virtual HRESULT GetCLSID(CLSID* clsid) = 0;
    virtual HRESULT Reserved1(DWORD_PTR, DWORD_PTR) = 0;
    virtual HRESULT Reserved2(DWORD_PTR, DWORD_PTR) = 0;
    virtual HRESULT GetInfo(DWORD id, void* out) = 0;
    virtual HRESULT SetInfo(DWORD id, const void* value) = 0;
    virtual HRESULT GetName(LPWSTR name) = 0;  ///< room for 128 characters
    virtual HRESULT Reserved3(DWORD_PTR, DWORD_PTR) = 0;
    virtual HRESULT GetPropertyPages(FxPageInfo** pages, int* count) = 0;  ///< they stay the chain's
    virtual HRESULT GetPresetCount(int* count) = 0;
    virtual HRESULT GetPresetName(int index, LPWSTR name, int length) = 0;
    virtual HRESULT SelectPreset(int index) = 0;
    virtual HRESULT GetCurrentPreset(int* index) = 0;  ///< S_FALSE and -1 for none
    virtual HRESULT SavePreset(LPCWSTR name) = 0;
    virtual HRESULT DeletePreset(LPCWSTR name) = 0;
    virtual HRESULT SetBypass(BOOL bypass) = 0;
    virtual HRESULT IsBypassed() = 0;  ///< S_OK for yes
};

constexpr DWORD QVFILTERINFO_BYPASS = 0;
constexpr DWORD QVFILTERINFO_INPUTFORMAT = 0xFFFF0002;
constexpr DWORD QVFILTERINFO_INPUTNEGOTIATED = 0xFFFF0003;
constexpr DWORD QVFILTERINFO_INPUTCANDIDATE = 0xFFFF0004;
constexpr DWORD QVFILTERINFO_INPUTLINK = 0xFFFF0005;
constexpr DWORD QVFILTERINFO_OUTPUTFORMAT = 0xFFFF0012;
constexpr DWORD QVFILTERINFO_OUTPUTTARGET = 0xFFFF0013;
constexpr DWORD QVFILTERINFO_OUTPUTCANDIDATE = 0xFFFF0014;
constexpr DWORD QVFILTERINFO_OUTPUTLINK = 0xFFFF0015;

/// Valid while the chain doesn't change.
struct IQvEnumFilterWrappers : IUnknown {
    virtual HRESULT Next(ULONG count, IQvFilterWrapper** wrappers, ULONG* fetched) = 0;
    virtual HRESULT Skip(ULONG count) = 0;
    virtual HRESULT Reset() = 0;
    virtual HRESULT Clone(IQvEnumFilterWrappers** enumerator) = 0;
};

/// A chain outside of any graph, with the effects' settings as blocks of global memory.
struct ChooserChainEntry {
    CLSID classId;
    char name[260];
    DWORD settingsSize;
    void* settings;
    DWORD flagsSize;
    DWORD* flags;  ///< bit 0: bypassed
};
struct ChooserChain {
    int maximum;  ///< -1 for no limit
    int count;
    tQVLIST* entries;  ///< of ChooserChainEntry
};

/// The saved package that a chain came from or became.
struct tQVFXPACKAGEINFO {
    GUID id;  ///< GUID_NULL for none
    char name[260];
    DWORD type;
    DWORD flags;  ///< bit 0: all its effects can work without a graph
};

constexpr UINT QVGRAPHEVENT_CALLBACKSET = 0;
constexpr UINT QVGRAPHEVENT_CONNECTED = 1;
constexpr UINT QVGRAPHEVENT_DISCONNECTED = 2;
constexpr UINT QVGRAPHEVENT_OUTPUT = 3;
constexpr UINT QVGRAPHEVENT_DIALOGCLOSED = 16;
/// Output comes with a reference to its sample, the cookie, which ReleaseBuffer takes back, at once or later, from any
/// thread. Bit 0 of its flags: something was left out before.
using tQVGRAPHCALLBACK = void (*)(IQvAudioGraph* graph, UINT event, void* context, IUnknown* cookie, BYTE* data,
                                  DWORD bytes, DWORD flags);
using tQVGRAPHMEMORYCALLBACK = HRESULT (*)(void* context, ChooserChain* chain);

// Properties of a chain, each behind a pointer.
constexpr DWORD QVGRAPHPROPERTY_DURATION = 0;  ///< LONGLONG, of one buffer
constexpr DWORD QVGRAPHPROPERTY_MAXIMUM = 1;   ///< int
constexpr DWORD QVGRAPHPROPERTY_COUNT = 2;     ///< int
constexpr DWORD QVGRAPHPROPERTY_NAME = 3;      ///< WCHAR[256]
constexpr DWORD QVGRAPHPROPERTY_BYPASSALL = 4;
constexpr DWORD QVGRAPHPROPERTY_VARIABLEOUTPUT = 5;
constexpr DWORD QVGRAPHPROPERTY_DEFERREBUILD = 6;

struct IQvAudioGraph : IPersistStreamInit {
    virtual HRESULT GetName(LPWSTR name) = 0;  ///< room for 256 characters
    virtual HRESULT GetAltName(LPWSTR name) = 0;
    virtual HRESULT ShowChooser(HWND parent, IQvFilterWrapper** wrapper, DWORD_PTR reserved) = 0;
    /// The callback takes over the entries and their blocks.
    virtual HRESULT SaveToMemCallback(tQVGRAPHMEMORYCALLBACK callback, void* context, DWORD_PTR, DWORD_PTR) = 0;
    virtual HRESULT SaveToMem(ChooserChain** chain) = 0;
    virtual HRESULT LoadFromMem(const ChooserChain* chain) = 0;
    virtual HRESULT ShowChainDialog(DWORD flags, HWND parent, HWND* dialog) = 0;
    virtual HRESULT SetCallback(DWORD deliveryFlags, tQVGRAPHCALLBACK callback, void* context) = 0;
    virtual HRESULT SetSyncSource(IReferenceClock* clock) = 0;
    virtual HRESULT GetSyncSource(IReferenceClock** clock) = 0;
    virtual HRESULT Connect() = 0;
    virtual HRESULT Disconnect() = 0;
    virtual HRESULT Run() = 0;
    virtual HRESULT Pause() = 0;
    virtual HRESULT Stop(BOOL sendEndOfStream) = 0;
    virtual HRESULT SetInputFormat(const WAVEFORMATEX* format, BOOL variableOutput) = 0;
    virtual HRESULT GetInputFormat(WAVEFORMATEX* format) = 0;
    virtual HRESULT GetOutputFormat(WAVEFORMATEX* format) = 0;
    virtual HRESULT SetProperty(DWORD id, const void* value) = 0;
    virtual HRESULT GetProperty(DWORD id, void* value) = 0;
    virtual HRESULT GetBuffer(BYTE** data, DWORD* bytes) = 0;
    virtual HRESULT ReleaseBuffer(BYTE* data, IUnknown* cookie) = 0;
    virtual HRESULT Deliver(BYTE* data, DWORD bytes, const LONGLONG* position, BOOL discontinuity) = 0;
    virtual HRESULT Reserved(DWORD_PTR, void** out) = 0;
    virtual HRESULT AddFilter(IBaseFilter* filter) = 0;
    virtual HRESULT AddPlugIn(CLSID clsid, LPCWSTR name, IQvFilterWrapper** wrapper) = 0;
    virtual HRESULT InsertPlugIn(CLSID clsid, LPCWSTR name, IQvFilterWrapper** wrapper, int position) = 0;
    virtual HRESULT RemovePlugIn(IQvFilterWrapper* wrapper) = 0;
    virtual HRESULT RemoveAll() = 0;
    virtual HRESULT MovePlugIn(IQvFilterWrapper* wrapper, int delta) = 0;
    virtual HRESULT SetBypassAll(BOOL bypass) = 0;
    virtual HRESULT GetPresetCount(int* count) = 0;
    virtual HRESULT GetPresetName(int id, LPWSTR name, UINT length) = 0;
    virtual HRESULT SelectPreset(int id) = 0;
    virtual HRESULT GetCurrentPreset(int* id) = 0;
    virtual HRESULT GetPackageInfo(tQVFXPACKAGEINFO* information) = 0;
    virtual HRESULT SetPackageInfo(const tQVFXPACKAGEINFO* information) = 0;
    virtual HRESULT EnumPlugIns(IQvEnumFilterWrappers** enumerator) = 0;
    virtual BOOL SetFailOnLoadError(BOOL fail) = 0;     ///< the value before
    virtual BOOL SetReportLoadErrors(BOOL report) = 0;  ///< the value before
};

template <>
inline constexpr IID InterfaceId<IQvFilterWrapper>{
    0xE6D91B81, 0x4649, 0x11D1, {0x9C, 0x60, 0x00, 0x80, 0xC8, 0x2D, 0x83, 0xC3}};
template <>
inline constexpr IID InterfaceId<IQvEnumFilterWrappers>{
    0x8420BCF1, 0x4649, 0x11D1, {0x9C, 0x60, 0x00, 0x80, 0xC8, 0x2D, 0x83, 0xC3}};
template <>
inline constexpr IID InterfaceId<IQvAudioGraph>{
    0xC3B37CF4, 0xE20F, 0x11D0, {0x82, 0x12, 0x08, 0x00, 0x2B, 0xE5, 0xD6, 0x09}};
constexpr CLSID CLSID_QvAudioGraph{0xB4128601, 0x702E, 0x11D1, {0x82, 0x53, 0x00, 0x00, 0x92, 0x90, 0xDD, 0x44}};

extern "C" {
HRESULT QvAudio_CreateGraphObject(IQvAudioGraph** graph);
HRESULT QvAudio_CreateFilterWrapper(IQvFilterWrapper** wrapper);
}
