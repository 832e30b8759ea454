#pragma once

#include "kernel/fileio/contract/file_classes.h"

// The file-IO manager, as the program and the plug-ins see it.

/// What a program keeps with each template beside the format's own settings, and edits on pages of its own. Sizes go in
/// as the room and come out as what there is.
struct IQvTemplateDataStore : IUnknown {
    virtual HRESULT GetData(IQvRenderFileClass* rendererClass, LPCSTR name, void* data, DWORD* size) = 0;
    virtual HRESULT StoreData(IQvRenderFileClass* rendererClass, LPCSTR name, const void* data, DWORD size) = 0;
    virtual HRESULT DeleteData(IQvRenderFileClass* rendererClass, LPCSTR name) = 0;
    virtual LONG PageCount(IQvRenderFileClass* rendererClass) = 0;
    virtual HRESULT CreatePage(IQvRenderFileClass* rendererClass, LONG page, IPropertyPage** result) = 0;
    virtual HRESULT GetCurrentData(void* data, DWORD* size) = 0;
    virtual HRESULT SetCurrentData(const void* data, DWORD size) = 0;
    virtual HRESULT ReservedData(DWORD_PTR) = 0;
    virtual HRESULT GetDefaultData(void* data, DWORD* size) = 0;
};

struct IQvEnumFileClasses : IUnknown {
    virtual HRESULT Next(LONG count, IUnknown** classes, LONG* fetched) = 0;
    virtual HRESULT Skip(LONG count) = 0;
    virtual HRESULT Reset() = 0;
    virtual HRESULT Clone(IQvEnumFileClasses** clone) = 0;
    virtual HRESULT ReservedEnum(DWORD_PTR, DWORD_PTR, DWORD_PTR, DWORD_PTR, DWORD_PTR) = 0;
    virtual LONG GetCount() = 0;
};

struct IQvFileIOManager : IUnknown {
    virtual HRESULT GetReaderEnum(IQvEnumFileClasses** readers) = 0;
    virtual HRESULT GetRendererEnum(IQvEnumFileClasses** renderers) = 0;
    virtual LONG GetReaderCount() = 0;
    virtual LONG GetRendererCount() = 0;
    virtual HRESULT Initialize(DWORD filterMode) = 0;
    virtual HRESULT Uninitialize() = 0;
    virtual LONG ReservedManager() = 0;
    virtual HRESULT FindReaderForFile(HANDLE file, LPCWSTR path, LONG* reader) = 0;
    virtual HRESULT FindReaderForPath(LPCWSTR path, LONG* reader) = 0;
    virtual HRESULT GetReaderClass(IQvReadFileClass** readerClass, LONG reader) = 0;
    virtual HRESULT GetRendererClass(IQvRenderFileClass** rendererClass, LONG renderer) = 0;
    virtual HRESULT GetReaderClassByID(IQvReadFileClass** readerClass, REFCLSID clsid) = 0;
    virtual HRESULT GetRendererClassByID(IQvRenderFileClass** rendererClass, REFCLSID clsid) = 0;
    virtual HRESULT GetLastReaderClass(IQvReadFileClass** readerClass) = 0;
    virtual HRESULT SetLastReaderClass(IQvReadFileClass* readerClass) = 0;
    virtual HRESULT GetLastRendererClass(IQvRenderFileClass** rendererClass) = 0;
    virtual HRESULT SetLastRendererClass(IQvRenderFileClass* rendererClass) = 0;
    virtual HRESULT FindReaderClassByExt(IQvReadFileClass** readerClass, LPCWSTR extension) = 0;
    virtual HRESULT FindRendererClassByExt(IQvRenderFileClass** rendererClass, LPCWSTR extension) = 0;
    virtual HRESULT OpenFile(LPCWSTR path, IQvReadFile** file) = 0;
    virtual HRESULT IsRendererClassDirty(IQvRenderFileClass* rendererClass) = 0;
    /// The caller's reference to the stream passes to the call.
    virtual HRESULT LoadTemplate(IQvRenderFileClass* rendererClass, IStream* stream, LPCSTR name) = 0;
    /// S_FALSE for a stored template: ask for failure only.
    virtual HRESULT ApplyTemplate(IQvRenderFileClass* rendererClass, LPCSTR name, LONG* index) = 0;
    virtual HRESULT DeleteTemplate(IQvRenderFileClass* rendererClass, LPCSTR name) = 0;
    virtual HRESULT SaveTemplate(IQvRenderFileClass* rendererClass, IStream* stream, DWORD reserved) = 0;
    virtual HRESULT TemplateReserved(DWORD) = 0;
    virtual HRESULT SetRendererSourceFormat(LONG renderer, const WAVEFORMATEX* audio, DWORD audioValue,
                                            const QVAUDIO_FORMAT_EXTRA* audioExtra, const BITMAPINFOHEADER* video,
                                            DWORD videoValue, const QVVIDEO_FORMAT_EXTRA* videoExtra,
                                            DWORD reserved) = 0;
    virtual HRESULT GetTemplateCount(LONG renderer, LONG* count) = 0;
    virtual HRESULT SelectTemplate(LONG renderer, LONG index) = 0;
    virtual HRESULT GetTemplateName(LONG renderer, LONG index, LPWSTR out, LONG size) = 0;
    virtual HRESULT GetTemplateDescription(LONG renderer, LONG index, LPWSTR out, LONG size) = 0;
    virtual HRESULT EditTemplates(LONG renderer, HWND parent, LONG* index, DWORD_PTR value1, DWORD_PTR value2,
                                  DWORD_PTR value3, DWORD_PTR value4, DWORD_PTR value5, DWORD_PTR value6,
                                  DWORD_PTR value7, IQvTemplateDataStore* store) = 0;
    virtual HRESULT GetTemplateFlags(LONG renderer, LONG index, DWORD* flags) = 0;
    virtual LONG GetTemplateValue(LONG renderer, LONG index, LONG kind, void* buffer, LONG size) = 0;
    virtual HRESULT DeleteUntitledTemplates(LONG renderer, LPSTR name) = 0;

    // The host's own, behind the operations that plug-ins call.
    virtual void Destroy() = 0;
    virtual HRESULT Init(DWORD filterMode, const CLSID* classes, LONG count) = 0;
    virtual HRESULT SetTempFolder(LPCWSTR folder) = 0;
    virtual HRESULT GetTempFolder(LPWSTR out, LONG size) = 0;

    /// Held from ApplyTemplate to CreateInstance, so that nobody changes the class's settings in between, and
    /// never while a plug-in reads a file.
    virtual void Lock() = 0;
    virtual void Unlock() = 0;
};

constexpr LONG QVSITE_LANGUAGE = 10001;

/// A plug-in's preferences, and the language to speak.
struct IQvFileIOSite : IUnknown {
    virtual BOOL DoesMetricExist(LONG id, DWORD type) = 0;
    virtual DWORD GetMetric(LONG id) = 0;
    virtual LONG GetMetricEx(LONG id, LONG minimum, LONG maximum, LONG fallback) = 0;
    virtual BOOL GetMetricBool(LONG id, BOOL fallback) = 0;
    virtual LONG GetProperty(LONG id, void* buffer, LONG size) = 0;  ///< the bytes written
    virtual LONG GetMetricString(LONG id, LPWSTR out, LONG size) = 0;
    virtual LONG GetMetricStringEx(LONG id, LPWSTR out, LONG size, LPCWSTR fallback, BOOL keepEmpty) = 0;
    virtual HRESULT SetMetric(LONG id, DWORD value) = 0;
    virtual HRESULT SetMetricBinary(LONG id, const void* data, LONG size) = 0;
    virtual HRESULT SetMetricString(LONG id, LPCWSTR text) = 0;
    virtual HRESULT DeleteMetric(LONG id, DWORD type) = 0;
};

struct IQvRenderSettings : IUnknown {
    virtual HRESULT Alloc(QVRENDER_SETTINGS** settings) = 0;
    virtual HRESULT Free(QVRENDER_SETTINGS* settings) = 0;
    virtual HRESULT Copy(QVRENDER_SETTINGS* destination, const QVRENDER_SETTINGS* source) = 0;
    virtual HRESULT Load(QVRENDER_SETTINGS* settings, IStream* stream, DWORD acceptedVersion) = 0;
    virtual HRESULT Save(const QVRENDER_SETTINGS* settings, IStream* stream) = 0;
    virtual void* MemAlloc(UINT flags, std::size_t bytes) = 0;
    virtual HRESULT MemFree(void* block) = 0;
};

struct IQvEnumPlugInInfo : IUnknown {
    virtual HRESULT Next(LONG count, QVPLUGIN_INFO* information, LONG* fetched) = 0;
    virtual HRESULT Skip(LONG count) = 0;
    virtual HRESULT Reset() = 0;
    virtual HRESULT Clone(IQvEnumPlugInInfo** clone) = 0;
    virtual HRESULT GetInfo(REFCLSID clsid, QVPLUGIN_INFO* information) = 0;
    virtual HRESULT ReservedInfo(DWORD_PTR) = 0;
    virtual LONG GetCount() = 0;
};

struct IQvPlugInInfo : IUnknown {
    virtual HRESULT HasInfo(REFCLSID clsid) = 0;
    virtual HRESULT GetInfoEnum(IQvEnumPlugInInfo** result) = 0;
    virtual HRESULT GetInfo(REFCLSID clsid, QVPLUGIN_INFO* information) = 0;
};

struct IQvFileExtensionQuery : IUnknown {
    virtual BOOL IsNetReaderProtocol(LPCWSTR url) = 0;
    virtual BOOL IsNetReaderExtension(LPCWSTR url) = 0;
    virtual HRESULT OpenNetFile(LPCWSTR url, IQvNetReadFile** file, IQvNetReadCallback* callback,
                                HANDLE cancelEvent) = 0;
};

struct IQvRenderTemplates : IUnknown {
    virtual HRESULT GetTemplateSettings(IQvRenderFileClass* rendererClass, LONG index, QVRENDER_SETTINGS* settings) = 0;
    virtual HRESULT FindTemplate(IQvRenderFileClass* rendererClass, LPCWSTR name, LONG* index) = 0;
    virtual HRESULT GetTemplateFormatText(IQvRenderFileClass* rendererClass, LONG index, LPWSTR out, LONG size,
                                          LONG kind) = 0;
    virtual HRESULT GetTemplateFormatValue(IQvRenderFileClass* rendererClass, LONG index, void* out, DWORD size,
                                           LONG kind) = 0;
};

struct IQvFileOpener : IUnknown {
    virtual HRESULT OpenEditFile(LPCWSTR path, IQvEditFile** file, DWORD access, DWORD share) = 0;
};

struct IQvReaderFinder : IUnknown {
    virtual HRESULT OpenWithLoadedReader(LPCWSTR path, IQvReadFile** file) = 0;
    virtual HRESULT ReservedFinder(LPCWSTR path, IQvReadFileClass** readerClass) = 0;
};

/// The filter lines of open and save dialogs. Each query of the manager gives a list of its own.
struct IQvFileTypeList : IUnknown {
    virtual HRESULT Build(const CLSID* classes, LONG count, DWORD access, DWORD flags) = 0;
    virtual HRESULT SetStreamTypeFilter(BOOL exact, DWORD type) = 0;
    virtual HRESULT SetRequiredCapability(DWORD access) = 0;
    virtual HRESULT SetExtensionsOnly(BOOL only) = 0;
    virtual HRESULT AddEntry(LPCSTR extensions, LPCSTR name, LONG index, LONG position, DWORD flags,
                             const CLSID* clsid) = 0;
    virtual HRESULT JoinExtensions(LPCSTR name, LONG index, LONG position, DWORD flags, const CLSID* clsid) = 0;
    virtual HRESULT Sort(BOOL descending) = 0;
    virtual HRESULT GetFilterString(LPSTR out, LONG* length, LONG* indexes, LONG* count) = 0;
    virtual HRESULT SetUserValues(DWORD, DWORD) = 0;
    virtual HRESULT Clear() = 0;
    virtual HRESULT GetEntry(QVFILETYPE_ENTRY* entry, LONG number) = 0;
    virtual HRESULT GetCount(LONG* count) = 0;
};

template <>
inline constexpr IID InterfaceId<IQvFileIOManager>{
    0x39D2F261, 0x7655, 0x11D3, {0xA4, 0x83, 0x00, 0x10, 0x5A, 0x24, 0xAA, 0x37}};
template <>
inline constexpr IID InterfaceId<IQvEnumFileClasses>{
    0x39D2F264, 0x7655, 0x11D3, {0xA4, 0x83, 0x00, 0x10, 0x5A, 0x24, 0xAA, 0x37}};
template <>
inline constexpr IID InterfaceId<IQvRenderSettings>{
    0x1D68CD81, 0x8946, 0x11D3, {0xA4, 0x83, 0x00, 0x10, 0x5A, 0x24, 0xAA, 0x37}};
template <>
inline constexpr IID InterfaceId<IQvFileIOSite>{
    0xB89ED2E1, 0xD8AB, 0x11D3, {0xA4, 0x84, 0x00, 0x10, 0x5A, 0x24, 0xAA, 0x37}};
template <>
inline constexpr IID InterfaceId<IQvPlugInInfo>{
    0xE0399841, 0xAA55, 0x11D4, {0xB2, 0x6A, 0x00, 0xA0, 0xD2, 0x18, 0x83, 0x87}};
template <>
inline constexpr IID InterfaceId<IQvEnumPlugInInfo>{
    0xE0399842, 0xAA55, 0x11D4, {0xB2, 0x6A, 0x00, 0xA0, 0xD2, 0x18, 0x83, 0x87}};
template <>
inline constexpr IID InterfaceId<IQvFileExtensionQuery>{
    0x7D091D55, 0xA00D, 0x490C, {0x88, 0x5C, 0xDF, 0xB7, 0x6F, 0x1D, 0x7C, 0xD0}};
template <>
inline constexpr IID InterfaceId<IQvRenderTemplates>{
    0x0EC75FC1, 0x7DCA, 0x11D4, {0xB2, 0x6A, 0x00, 0xA0, 0xD2, 0x18, 0x83, 0x87}};
template <>
inline constexpr IID InterfaceId<IQvFileOpener>{
    0xFB6A2981, 0xE304, 0x11D4, {0xB2, 0x6A, 0x00, 0xA0, 0xD2, 0x18, 0x83, 0x87}};
template <>
inline constexpr IID InterfaceId<IQvReaderFinder>{
    0x2829E516, 0x9C0E, 0x43AB, {0xBC, 0x4E, 0xDD, 0x04, 0xB7, 0xE3, 0x2D, 0x19}};
template <>
inline constexpr IID InterfaceId<IQvFileTypeList>{
    0xCB2A936A, 0xA771, 0x4950, {0x8D, 0x41, 0x2D, 0x9B, 0xF6, 0x49, 0x84, 0xA7}};
