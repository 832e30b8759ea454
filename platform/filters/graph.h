#pragma once

#include "platform/com/stream.h"
#include "platform/media/wave_format.h"
#include "platform/screen/dib.h"

// Filters and what connects them. A playback graph has a source, a splitter and decoder, and a renderer that takes the
// decoded samples; it runs without a clock, as fast as its renderer takes what it is given. An effect is a filter with
// an input and an output.

using REFERENCE_TIME = LONGLONG;  ///< 100-nanosecond units
using REFTIME = double;           ///< seconds

struct AM_MEDIA_TYPE {
    GUID majortype;
    GUID subtype;
    BOOL bFixedSizeSamples;
    BOOL bTemporalCompression;
    ULONG lSampleSize;
    GUID formattype;
    IUnknown* pUnk;
    ULONG cbFormat;
    BYTE* pbFormat;  ///< from CoTaskMemAlloc
};

struct VIDEOINFOHEADER {
    RECT rcSource;
    RECT rcTarget;
    DWORD dwBitRate;
    DWORD dwBitErrorRate;
    REFERENCE_TIME AvgTimePerFrame;
    BITMAPINFOHEADER bmiHeader;
};

/// Of pictures that were coded as MPEG-2; the connection's format type says so.
struct MPEG2VIDEOINFO {
    VIDEOINFOHEADER hdr;
    DWORD dwPictAspectRatioX;
    DWORD dwPictAspectRatioY;
    DWORD dwProfile;
    DWORD dwLevel;
    DWORD dwFlags;
};

enum PIN_DIRECTION { PINDIR_INPUT, PINDIR_OUTPUT };

struct IBaseFilter;
struct IFilterGraph;
struct IPin;

struct PIN_INFO {
    IBaseFilter* pFilter;  ///< with a reference
    PIN_DIRECTION dir;
    WCHAR achName[128];
};

struct FILTER_INFO {
    WCHAR achName[128];
    IFilterGraph* pGraph;  ///< with a reference
};

struct IMediaSample : IUnknown {
    virtual HRESULT GetPointer(BYTE** data) = 0;
    virtual LONG GetSize() = 0;
    virtual HRESULT GetTime(REFERENCE_TIME* start, REFERENCE_TIME* end) = 0;
    virtual HRESULT SetTime(const REFERENCE_TIME* start, const REFERENCE_TIME* end) = 0;  ///< NULLs: it has none
    virtual HRESULT IsSyncPoint() = 0;                                                    ///< S_OK for yes
    virtual HRESULT SetSyncPoint(BOOL isSyncPoint) = 0;
    virtual HRESULT IsPreroll() = 0;
    virtual HRESULT SetPreroll(BOOL isPreroll) = 0;
    virtual LONG GetActualDataLength() = 0;
    virtual HRESULT SetActualDataLength(LONG bytes) = 0;
    /// The type that holds from this sample on; S_FALSE and NULL when it is the one before.
    virtual HRESULT GetMediaType(AM_MEDIA_TYPE** type) = 0;
    virtual HRESULT SetMediaType(const AM_MEDIA_TYPE* type) = 0;
    virtual HRESULT IsDiscontinuity() = 0;  ///< S_OK when something was left out before
    virtual HRESULT SetDiscontinuity(BOOL isDiscontinuity) = 0;
    virtual HRESULT GetMediaTime(LONGLONG* start, LONGLONG* end) = 0;
    virtual HRESULT SetMediaTime(const LONGLONG* start, const LONGLONG* end) = 0;
};

struct ALLOCATOR_PROPERTIES {
    LONG cBuffers;
    LONG cbBuffer;  ///< without the prefix
    LONG cbAlign;
    LONG cbPrefix;
};

struct IMemAllocator : IUnknown {
    /// `actual`: what is granted.
    virtual HRESULT SetProperties(const ALLOCATOR_PROPERTIES* request, ALLOCATOR_PROPERTIES* actual) = 0;
    virtual HRESULT GetProperties(ALLOCATOR_PROPERTIES* properties) = 0;
    virtual HRESULT Commit() = 0;    ///< samples can be had from now on
    virtual HRESULT Decommit() = 0;  ///< and no more; who waits for one is let go
    virtual HRESULT GetBuffer(IMediaSample** sample, const REFERENCE_TIME* start, const REFERENCE_TIME* end,
                              DWORD flags) = 0;  ///< waits while none is free
    virtual HRESULT ReleaseBuffer(IMediaSample* sample) = 0;
};

struct IReferenceClock : IUnknown {
    virtual HRESULT GetTime(REFERENCE_TIME* time) = 0;
    virtual HRESULT AdviseTime(REFERENCE_TIME base, REFERENCE_TIME stream, HANDLE event, DWORD_PTR* cookie) = 0;
    virtual HRESULT AdvisePeriodic(REFERENCE_TIME start, REFERENCE_TIME period, HANDLE semaphore,
                                   DWORD_PTR* cookie) = 0;
    virtual HRESULT Unadvise(DWORD_PTR cookie) = 0;
};

/// Hands out what somebody has, piece by piece, with a reference each or freed by the caller. S_FALSE when fewer came
/// than were asked for.
template <typename Enumerator, typename Entry>
struct IEnumerator : IUnknown {
    virtual HRESULT Next(ULONG count, Entry* entries, ULONG* fetched) = 0;
    virtual HRESULT Skip(ULONG count) = 0;
    virtual HRESULT Reset() = 0;
    virtual HRESULT Clone(Enumerator** enumerator) = 0;
};
struct IEnumMediaTypes : IEnumerator<IEnumMediaTypes, AM_MEDIA_TYPE*> {};
struct IEnumPins : IEnumerator<IEnumPins, IPin*> {};
struct IEnumFilters : IEnumerator<IEnumFilters, IBaseFilter*> {};

struct IPin : IUnknown {
    virtual HRESULT Connect(IPin* receiver, const AM_MEDIA_TYPE* type) = 0;
    virtual HRESULT ReceiveConnection(IPin* connector, const AM_MEDIA_TYPE* type) = 0;
    virtual HRESULT Disconnect() = 0;
    virtual HRESULT ConnectedTo(IPin** pin) = 0;
    virtual HRESULT ConnectionMediaType(AM_MEDIA_TYPE* type) = 0;
    virtual HRESULT QueryPinInfo(PIN_INFO* information) = 0;
    virtual HRESULT QueryDirection(PIN_DIRECTION* direction) = 0;
    virtual HRESULT QueryId(LPWSTR* id) = 0;                     ///< freed with CoTaskMemFree
    virtual HRESULT QueryAccept(const AM_MEDIA_TYPE* type) = 0;  ///< S_OK for yes, S_FALSE for no
    virtual HRESULT EnumMediaTypes(IEnumMediaTypes** types) = 0;
    virtual HRESULT QueryInternalConnections(IPin** pins, ULONG* count) = 0;
    virtual HRESULT EndOfStream() = 0;
    virtual HRESULT BeginFlush() = 0;
    virtual HRESULT EndFlush() = 0;
    virtual HRESULT NewSegment(REFERENCE_TIME start, REFERENCE_TIME stop, double rate) = 0;
};

struct IMemInputPin : IUnknown {
    virtual HRESULT GetAllocator(IMemAllocator** allocator) = 0;
    virtual HRESULT NotifyAllocator(IMemAllocator* allocator, BOOL readOnly) = 0;  ///< what the samples come from
    virtual HRESULT GetAllocatorRequirements(ALLOCATOR_PROPERTIES* properties) = 0;
    virtual HRESULT Receive(IMediaSample* sample) = 0;  ///< may wait; a failure ends the stream
    virtual HRESULT ReceiveMultiple(IMediaSample** samples, LONG count, LONG* processed) = 0;
    virtual HRESULT ReceiveCanBlock() = 0;
};

/// Of input pins that are fed by a thread that decodes.
struct ISampleDemand : IUnknown {
    /// Waits until somebody wants a sample: nothing is decoded before. A failure ends the stream.
    virtual HRESULT AwaitDemand() = 0;
    /// Whether somebody does.
    virtual bool HasDemand() = 0;
};

/// Of output pins that work on threads of their own.
struct IStreamWork : IUnknown {
    /// S_OK while it reads, decodes or is about to, S_FALSE while it doesn't, or the failure that ended the stream.
    virtual HRESULT GetWorkState() = 0;
};

/// Of sound that was coded, behind the format of its samples.
struct CODEDWAVEFORMAT {
    WAVEFORMATEX Format;
    DWORD dwBitRate;  ///< of the coded stream
};

enum FILTER_STATE { State_Stopped, State_Paused, State_Running };

struct IMediaFilter : IPersist {
    virtual HRESULT Stop() = 0;
    virtual HRESULT Pause() = 0;
    virtual HRESULT Run(REFERENCE_TIME start) = 0;
    virtual HRESULT GetState(DWORD milliseconds, FILTER_STATE* state) = 0;
    virtual HRESULT SetSyncSource(IReferenceClock* clock) = 0;
    virtual HRESULT GetSyncSource(IReferenceClock** clock) = 0;
};

struct IBaseFilter : IMediaFilter {
    virtual HRESULT EnumPins(IEnumPins** pins) = 0;
    virtual HRESULT FindPin(LPCWSTR id, IPin** pin) = 0;
    virtual HRESULT QueryFilterInfo(FILTER_INFO* information) = 0;
    virtual HRESULT JoinFilterGraph(IFilterGraph* graph, LPCWSTR name) = 0;
    virtual HRESULT QueryVendorInfo(LPWSTR* text) = 0;
};

struct IFilterGraph : IUnknown {
    virtual HRESULT AddFilter(IBaseFilter* filter, LPCWSTR name) = 0;
    virtual HRESULT RemoveFilter(IBaseFilter* filter) = 0;
    virtual HRESULT EnumFilters(IEnumFilters** filters) = 0;
    virtual HRESULT FindFilterByName(LPCWSTR name, IBaseFilter** filter) = 0;
    virtual HRESULT ConnectDirect(IPin* output, IPin* input, const AM_MEDIA_TYPE* type) = 0;
    virtual HRESULT Reconnect(IPin* pin) = 0;
    virtual HRESULT Disconnect(IPin* pin) = 0;
    virtual HRESULT SetDefaultSyncSource() = 0;
};

struct IGraphBuilder : IFilterGraph {
    virtual HRESULT Connect(IPin* output, IPin* input) = 0;
};

/// What a filter tells of itself when it registers.
struct REGPINTYPES {
    const GUID* clsMajorType;
    const GUID* clsMinorType;
};
struct REGFILTERPINS {
    LPCWSTR strName;
    BOOL bRendered;
    BOOL bOutput;
    BOOL bZero;  ///< there may be none of them
    BOOL bMany;
    UINT nMediaTypes;
    const REGPINTYPES* lpMediaType;
};
struct FILTERSETUP {
    const CLSID* clsID;
    LPCWSTR strName;
    DWORD dwMerit;
    UINT nPins;
    const REGFILTERPINS* lpPin;
};

constexpr DWORD MERIT_DO_NOT_USE = 0x200000;

struct REGFILTER {
    CLSID Clsid;
    LPWSTR Name;  ///< in the same block
};
struct IEnumRegFilters : IEnumerator<IEnumRegFilters, REGFILTER*> {};

struct IFileSourceFilter : IUnknown {
    virtual HRESULT Load(LPCWSTR path, const AM_MEDIA_TYPE* type) = 0;
    virtual HRESULT GetCurFile(LPWSTR* path, AM_MEDIA_TYPE* type) = 0;  ///< the text is freed with CoTaskMemFree
};

struct IFileSinkFilter : IUnknown {
    virtual HRESULT SetFileName(LPCWSTR path, const AM_MEDIA_TYPE* type) = 0;
};

struct IMediaControl : IUnknown {
    virtual HRESULT Run() = 0;
    virtual HRESULT Stop() = 0;  ///< returns when no thread of the graph runs any more
};

struct IMediaPosition : IUnknown {
    virtual HRESULT get_Duration(REFTIME* seconds) = 0;
    virtual HRESULT get_CurrentPosition(REFTIME* seconds) = 0;
    virtual HRESULT put_CurrentPosition(REFTIME seconds) = 0;
};

constexpr DWORD AM_SEEKING_NoPositioning = 0;
constexpr DWORD AM_SEEKING_AbsolutePositioning = 1;
constexpr DWORD AM_SEEKING_SeekToKeyFrame = 4;
struct IMediaSeeking : IUnknown {
    virtual HRESULT IsFormatSupported(const GUID* format) = 0;
    virtual HRESULT GetTimeFormat(GUID* format) = 0;
    virtual HRESULT SetTimeFormat(const GUID* format) = 0;  ///< only while the graph is stopped
    virtual HRESULT GetDuration(LONGLONG* duration) = 0;
    virtual HRESULT ConvertTimeFormat(LONGLONG* target, const GUID* targetFormat, LONGLONG source,
                                      const GUID* sourceFormat) = 0;
    virtual HRESULT SetPositions(LONGLONG* current, DWORD currentFlags, LONGLONG* stop, DWORD stopFlags) = 0;
};

struct IVideoWindow : IUnknown {
    virtual HRESULT put_Visible(LONG visible) = 0;
    virtual HRESULT put_Owner(HWND owner) = 0;
};

/// The filters that are registered, none of which is loaded for it.
struct IFilterMapper : IUnknown {
    /// Records {class id, name}, a block each, freed with CoTaskMemFree.
    virtual HRESULT EnumMatchingFilters(IEnumRegFilters** filters, DWORD merit, BOOL inputNeeded, GUID inputMajor,
                                        GUID inputSubtype, BOOL render, BOOL outputNeeded, GUID outputMajor,
                                        GUID outputSubtype) = 0;
};

constexpr HRESULT VFW_S_NO_MORE_ITEMS = 0x00040103;
constexpr HRESULT VFW_E_INVALID_DIRECTION = MakeHresult(0x80040208);
constexpr HRESULT VFW_E_ALREADY_CONNECTED = MakeHresult(0x80040204);
constexpr HRESULT VFW_E_NO_ACCEPTABLE_TYPES = MakeHresult(0x80040207);
constexpr HRESULT VFW_E_NOT_CONNECTED = MakeHresult(0x80040209);
constexpr HRESULT VFW_E_BUFFER_NOTSET = MakeHresult(0x8004020C);
constexpr HRESULT VFW_E_NOT_COMMITTED = MakeHresult(0x80040211);
constexpr HRESULT VFW_E_TIMEOUT = MakeHresult(0x8004022E);
constexpr HRESULT VFW_E_NOT_FOUND = MakeHresult(0x80040216);
constexpr HRESULT VFW_E_NOT_STOPPED = MakeHresult(0x80040224);
constexpr HRESULT VFW_E_WRONG_STATE = MakeHresult(0x80040227);
constexpr HRESULT VFW_E_TYPE_NOT_ACCEPTED = MakeHresult(0x8004022A);
constexpr HRESULT VFW_E_SAMPLE_TIME_NOT_SET = MakeHresult(0x80040249);
constexpr HRESULT VFW_E_NO_DECOMPRESSOR = MakeHresult(0x80040251);  ///< a stream that nobody here can decode
constexpr HRESULT VFW_E_NOT_IN_GRAPH = MakeHresult(0x8004025F);

// Ids

constexpr GUID GraphInterfaceId(DWORD first) {
    return {first, 0x0AD4, 0x11CE, {0xB0, 0x3A, 0x00, 0x20, 0xAF, 0x0B, 0xA7, 0x70}};
}
/// Kinds of data that are named by a four-character code or a wave format tag.
constexpr GUID MediaTypeId(DWORD code) {
    return {code, 0x0000, 0x0010, {0x80, 0x00, 0x00, 0xAA, 0x00, 0x38, 0x9B, 0x71}};
}
constexpr GUID GraphObjectId(DWORD first) {
    return {first, 0x524F, 0x11CE, {0x9F, 0x53, 0x00, 0x20, 0xAF, 0x0B, 0xA7, 0x70}};
}

template <>
inline constexpr IID InterfaceId<IPin> = GraphInterfaceId(0x56A86891);
template <>
inline constexpr IID InterfaceId<IEnumPins> = GraphInterfaceId(0x56A86892);
template <>
inline constexpr IID InterfaceId<IBaseFilter> = GraphInterfaceId(0x56A86895);
template <>
inline constexpr IID InterfaceId<IEnumFilters> = GraphInterfaceId(0x56A86893);
template <>
inline constexpr IID InterfaceId<IReferenceClock> = GraphInterfaceId(0x56A86897);
template <>
inline constexpr IID InterfaceId<IMediaFilter> = GraphInterfaceId(0x56A86899);
template <>
inline constexpr IID InterfaceId<IMemAllocator> = GraphInterfaceId(0x56A8689C);
template <>
inline constexpr IID InterfaceId<IFilterMapper> = GraphInterfaceId(0x56A868A3);
template <>
inline constexpr IID InterfaceId<IEnumRegFilters> = GraphInterfaceId(0x56A868A4);
template <>
inline constexpr IID InterfaceId<IMediaSample> = GraphInterfaceId(0x56A8689A);
template <>
inline constexpr IID InterfaceId<IMemInputPin> = GraphInterfaceId(0x56A8689D);
template <>
inline constexpr IID InterfaceId<ISampleDemand>{
    0x3C0E8C55, 0x7E0B, 0x4B8E, {0x8A, 0x0B, 0x61, 0x50, 0xD4, 0x7C, 0x1F, 0x2A}};
template <>
inline constexpr IID InterfaceId<IStreamWork>{
    0x5B1E6C0A, 0x3D6B, 0x4E0B, {0x9A, 0x6A, 0x27, 0xC4, 0x0E, 0x92, 0x5D, 0x11}};
template <>
inline constexpr IID InterfaceId<IFilterGraph> = GraphInterfaceId(0x56A8689F);
template <>
inline constexpr IID InterfaceId<IFileSourceFilter> = GraphInterfaceId(0x56A868A6);
template <>
inline constexpr IID InterfaceId<IGraphBuilder> = GraphInterfaceId(0x56A868A9);
template <>
inline constexpr IID InterfaceId<IMediaControl> = GraphInterfaceId(0x56A868B1);
template <>
inline constexpr IID InterfaceId<IMediaPosition> = GraphInterfaceId(0x56A868B2);
template <>
inline constexpr IID InterfaceId<IVideoWindow> = GraphInterfaceId(0x56A868B4);
template <>
inline constexpr IID InterfaceId<IEnumMediaTypes>{
    0x89C31040, 0x846B, 0x11CE, {0x97, 0xD3, 0x00, 0xAA, 0x00, 0x55, 0x59, 0x5A}};
template <>
inline constexpr IID InterfaceId<IMediaSeeking>{
    0x36B73880, 0xC2C8, 0x11CF, {0x8B, 0x46, 0x00, 0x80, 0x5F, 0x6C, 0xEF, 0x60}};
template <>
inline constexpr IID InterfaceId<IFileSinkFilter>{
    0xA2104830, 0x7C70, 0x11CF, {0x8B, 0xCE, 0x00, 0xAA, 0x00, 0xA3, 0xF1, 0xA6}};

constexpr CLSID CLSID_FilterGraph = GraphObjectId(0xE436EBB3);
constexpr CLSID CLSID_FilterMapper = GraphObjectId(0xE436EBB2);
constexpr CLSID CLSID_AsyncReader = GraphObjectId(0xE436EBB5);
constexpr CLSID CLSID_FileWriter{0x8596E5F0, 0x0DA5, 0x11D0, {0xBD, 0x21, 0x00, 0xA0, 0xC9, 0x11, 0xCE, 0x86}};
/// Splits and decodes MPEG-1 and MPEG-2, program and elementary streams: an output pin for each stream
/// that can be read, and one that refuses connections for pictures or sound of which nothing can.
constexpr CLSID CLSID_MpegSplitterDecoder{0xCB51EFC1, 0x40D6, 0x11D3, {0xB2, 0x65, 0x00, 0xA0, 0xC9, 0xA3, 0xA5, 0x6F}};

constexpr GUID MEDIATYPE_Video = MediaTypeId(0x73646976);
constexpr GUID MEDIATYPE_Audio = MediaTypeId(0x73647561);
constexpr GUID MEDIATYPE_Stream{0xE436EB83, 0x524F, 0x11CE, {0x9F, 0x53, 0x00, 0x20, 0xAF, 0x0B, 0xA7, 0x70}};
constexpr GUID MEDIATYPE_Midi = MediaTypeId(0x7364696D);
constexpr GUID MEDIATYPE_Interleaved = MediaTypeId(0x73766169);
constexpr GUID MEDIASUBTYPE_dvsd = MediaTypeId(0x64737664);
constexpr GUID MEDIASUBTYPE_PCM = MediaTypeId(1);
constexpr GUID MEDIASUBTYPE_RGB1 = GraphObjectId(0xE436EB78);
constexpr GUID MEDIASUBTYPE_RGB4 = GraphObjectId(0xE436EB79);
constexpr GUID MEDIASUBTYPE_RGB8 = GraphObjectId(0xE436EB7A);
constexpr GUID MEDIASUBTYPE_RGB555 = GraphObjectId(0xE436EB7C);
constexpr GUID MEDIASUBTYPE_RGB24 = GraphObjectId(0xE436EB7D);
constexpr GUID MEDIASUBTYPE_RGB32 = GraphObjectId(0xE436EB7E);
constexpr GUID FORMAT_VideoInfo{0x05589F80, 0xC356, 0x11CE, {0xBF, 0x01, 0x00, 0xAA, 0x00, 0x55, 0x59, 0x5A}};
constexpr GUID FORMAT_WaveFormatEx{0x05589F81, 0xC356, 0x11CE, {0xBF, 0x01, 0x00, 0xAA, 0x00, 0x55, 0x59, 0x5A}};
constexpr GUID FORMAT_MPEG2Video{0xE06D80E3, 0xDB46, 0x11CF, {0xB4, 0xD1, 0x00, 0x80, 0x5F, 0x6C, 0xBB, 0xEA}};
constexpr GUID TIME_FORMAT_FRAME{0x7B785570, 0x8C82, 0x11CF, {0xBC, 0x0C, 0x00, 0xAA, 0x00, 0xAC, 0x74, 0xF6}};
constexpr GUID TIME_FORMAT_SAMPLE{0x7B785572, 0x8C82, 0x11CF, {0xBC, 0x0C, 0x00, 0xAA, 0x00, 0xAC, 0x74, 0xF6}};
constexpr GUID TIME_FORMAT_MEDIA_TIME{0x7B785574, 0x8C82, 0x11CF, {0xBC, 0x0C, 0x00, 0xAA, 0x00, 0xAC, 0x74, 0xF6}};
