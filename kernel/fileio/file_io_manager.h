#pragma once

#include <string>

#include "kernel/fileio/contract/host.h"
#include "kernel/fileio/plugin_loader.h"
#include "kernel/fileio/plugin_registry.h"
#include "kernel/runtime/metric.h"
#include "platform/base/sync.h"

/// The host of the format plug-ins. The window's thread and the conversion's worker share it: its lists and
/// its classes' settings are used under one lock, which nobody holds while a plug-in reads a file.
class FileIoManager final
    : public ComObject<IQvFileIOManager, IQvRenderSettings, IQvFileIOSite, IQvPlugInInfo, IQvFileExtensionQuery,
                       IQvDrmInfo, IQvRenderTemplates, IQvFileOpener, IQvReaderFinder> {
public:
    ~FileIoManager() override;

    HRESULT QueryInterface(REFIID iid, void** object) override;

    // Life and lists
    HRESULT Init(DWORD filterMode, const CLSID* classes, LONG count) override;
    /// A manager at work takes in what has been registered since. Others use what it has, so that this stays as it is;
    /// S_FALSE when some of it has been replaced or removed.
    HRESULT Initialize(DWORD filterMode) override;
    HRESULT Uninitialize() override;
    void Destroy() override;
    void Lock() override;
    void Unlock() override;
    HRESULT SetTempFolder(LPCWSTR folder) override;
    HRESULT GetTempFolder(LPWSTR out, LONG size) override;
    HRESULT GetReaderEnum(IQvEnumFileClasses** readers) override;
    HRESULT GetRendererEnum(IQvEnumFileClasses** renderers) override;
    LONG GetReaderCount() override;
    LONG GetRendererCount() override;
    LONG ReservedManager() override;

    // Classes
    HRESULT GetReaderClass(IQvReadFileClass** readerClass, LONG reader) override;
    HRESULT GetRendererClass(IQvRenderFileClass** rendererClass, LONG renderer) override;
    HRESULT GetReaderClassByID(IQvReadFileClass** readerClass, REFCLSID clsid) override;
    HRESULT GetRendererClassByID(IQvRenderFileClass** rendererClass, REFCLSID clsid) override;
    HRESULT GetLastReaderClass(IQvReadFileClass** readerClass) override;
    HRESULT SetLastReaderClass(IQvReadFileClass* readerClass) override;
    HRESULT GetLastRendererClass(IQvRenderFileClass** rendererClass) override;
    HRESULT SetLastRendererClass(IQvRenderFileClass* rendererClass) override;
    HRESULT FindReaderClassByExt(IQvReadFileClass** readerClass, LPCWSTR extension) override;
    HRESULT FindRendererClassByExt(IQvRenderFileClass** rendererClass, LPCWSTR extension) override;

    // Files (reader_search.cpp)
    HRESULT FindReaderForFile(HANDLE file, LPCWSTR path, LONG* reader) override;
    HRESULT FindReaderForPath(LPCWSTR path, LONG* reader) override;
    HRESULT OpenFile(LPCWSTR path, IQvReadFile** file) override;
    HRESULT OpenWithLoadedReader(LPCWSTR path, IQvReadFile** file) override;
    HRESULT ReservedFinder(LPCWSTR path, IQvReadFileClass** readerClass) override;
    HRESULT OpenEditFile(LPCWSTR path, IQvEditFile** file, DWORD access, DWORD share) override;
    BOOL IsNetReaderProtocol(LPCWSTR url) override;
    BOOL IsNetReaderExtension(LPCWSTR url) override;
    HRESULT OpenNetFile(LPCWSTR url, IQvNetReadFile** file, IQvNetReadCallback* callback, HANDLE cancelEvent) override;
    HRESULT SetRightsMask(DWORD mask) override;
    HRESULT GetRightsMask(DWORD* mask) override;
    HRESULT IsProtected(LPCWSTR path) override;
    HRESULT GetAttribute(LPCWSTR path, DWORD reserved, LPCWSTR name, DWORD type, void* value, DWORD* size) override;
    HRESULT CheckRendererClass(REFGUID clsid) override;

    // Templates (renderer_templates.cpp)
    HRESULT IsRendererClassDirty(IQvRenderFileClass* rendererClass) override;
    HRESULT LoadTemplate(IQvRenderFileClass* rendererClass, IStream* stream, LPCSTR name) override;
    HRESULT ApplyTemplate(IQvRenderFileClass* rendererClass, LPCSTR name, LONG* index) override;
    HRESULT DeleteTemplate(IQvRenderFileClass* rendererClass, LPCSTR name) override;
    HRESULT SaveTemplate(IQvRenderFileClass* rendererClass, IStream* stream, DWORD reserved) override;
    HRESULT TemplateReserved(DWORD reserved) override;
    HRESULT SetRendererSourceFormat(LONG renderer, const WAVEFORMATEX* audio, DWORD audioValue,
                                    const QVAUDIO_FORMAT_EXTRA* audioExtra, const BITMAPINFOHEADER* video,
                                    DWORD videoValue, const QVVIDEO_FORMAT_EXTRA* videoExtra, DWORD reserved) override;
    HRESULT GetTemplateCount(LONG renderer, LONG* count) override;
    HRESULT SelectTemplate(LONG renderer, LONG index) override;
    HRESULT GetTemplateName(LONG renderer, LONG index, LPWSTR out, LONG size) override;
    HRESULT GetTemplateDescription(LONG renderer, LONG index, LPWSTR out, LONG size) override;
    HRESULT GetTemplateFlags(LONG renderer, LONG index, DWORD* flags) override;
    LONG GetTemplateValue(LONG renderer, LONG index, LONG kind, void* buffer, LONG size) override;
    HRESULT DeleteUntitledTemplates(LONG renderer, LPSTR name) override;
    HRESULT GetTemplateSettings(IQvRenderFileClass* rendererClass, LONG index, QVRENDER_SETTINGS* settings) override;
    HRESULT FindTemplate(IQvRenderFileClass* rendererClass, LPCWSTR name, LONG* index) override;
    HRESULT GetTemplateFormatText(IQvRenderFileClass* rendererClass, LONG index, LPWSTR out, LONG size,
                                  LONG kind) override;
    HRESULT GetTemplateFormatValue(IQvRenderFileClass* rendererClass, LONG index, void* out, DWORD size,
                                   LONG kind) override;
    HRESULT EditTemplates(LONG renderer, HWND parent, LONG* index, DWORD_PTR value1, DWORD_PTR value2, DWORD_PTR value3,
                          DWORD_PTR value4, DWORD_PTR value5, DWORD_PTR value6, DWORD_PTR value7,
                          IQvTemplateDataStore* store) override;

    // Settings records (render_settings.cpp)
    HRESULT Alloc(QVRENDER_SETTINGS** settings) override;
    HRESULT Free(QVRENDER_SETTINGS* settings) override;
    HRESULT Copy(QVRENDER_SETTINGS* destination, const QVRENDER_SETTINGS* source) override;
    HRESULT Load(QVRENDER_SETTINGS* settings, IStream* stream, DWORD acceptedVersion) override;
    HRESULT Save(const QVRENDER_SETTINGS* settings, IStream* stream) override;
    void* MemAlloc(UINT flags, std::size_t bytes) override;
    HRESULT MemFree(void* block) override;

    // Preferences of the plug-ins
    BOOL DoesMetricExist(LONG id, DWORD type) override;
    DWORD GetMetric(LONG id) override;
    LONG GetMetricEx(LONG id, LONG minimum, LONG maximum, LONG fallback) override;
    BOOL GetMetricBool(LONG id, BOOL fallback) override;
    LONG GetProperty(LONG id, void* buffer, LONG size) override;
    LONG GetMetricString(LONG id, LPWSTR out, LONG size) override;
    LONG GetMetricStringEx(LONG id, LPWSTR out, LONG size, LPCWSTR fallback, BOOL keepEmpty) override;
    HRESULT SetMetric(LONG id, DWORD value) override;
    HRESULT SetMetricBinary(LONG id, const void* data, LONG size) override;
    HRESULT SetMetricString(LONG id, LPCWSTR text) override;
    HRESULT DeleteMetric(LONG id, DWORD type) override;

    // Information about plug-ins
    HRESULT HasInfo(REFCLSID clsid) override;
    HRESULT GetInfoEnum(IQvEnumPlugInInfo** result) override;
    HRESULT GetInfo(REFCLSID clsid, QVPLUGIN_INFO* information) override;

    /// The class in one place of an ordered list, loaded when need be; E_NOINTERFACE behind the last.
    template <PlugInPart Part>
    HRESULT ClassAt(LONG index, typename PlugInInterface<Part>::Type** out) {
        *out = nullptr;
        const Guard guard(*this);
        const PlugInList& list = List(Part);
        if (index < 0 || index >= static_cast<LONG>(list.size())) return E_NOINTERFACE;
        return GetPlugInClass<Part>(*list[static_cast<std::size_t>(index)], this, out);
    }
    LONG Count(PlugInPart part);
    HRESULT FillInformation(std::size_t record, QVPLUGIN_INFO* information);
    std::size_t RecordCount();

private:
    class Guard {
    public:
        explicit Guard(FileIoManager& manager) : manager_(manager) { manager_.Lock(); }
        ~Guard() { manager_.Unlock(); }
        Guard(const Guard&) = delete;
        Guard& operator=(const Guard&) = delete;

    private:
        FileIoManager& manager_;
    };

    HRESULT TakeInNewPlugIns();
    PlugInList& List(PlugInPart part) { return lists_[static_cast<std::size_t>(part)]; }
    template <PlugInPart Part>
    HRESULT ClassById(REFCLSID clsid, typename PlugInInterface<Part>::Type** out);
    template <PlugInPart Part>
    HRESULT ClassByExtension(const std::string& extension, typename PlugInInterface<Part>::Type** out);
    PlugInRecord* FindByExtension(PlugInPart part, const std::string& extension);
    std::vector<LONG> LoadedReaders(const std::string& extension);

    ::Lock lock_;
    PlugInRecords records_;
    std::array<PlugInList, 4> lists_;
    LONG lastReader_ = -1;
    LONG lastRenderer_ = -1;
    HQVMETRIC preferences_ = nullptr;
    bool isComInitialized_ = false;
    std::u16string tempFolder_;
    DWORD rightsMask_ = 0x1C;
};

/// Creates a manager over the registered plug-ins that the filter admits. Whoever made it calls Uninitialize
/// before the last Release: renderer classes hold references of their own.
HRESULT QvFileIOManager_Create(IUnknown* outer, REFIID iid, void** out, DWORD reserved, const CLSID* classes,
                               LONG count, DWORD filterMode);
HRESULT QvFileIOManager_CreateInstance(IUnknown* outer, REFIID iid, void** out, DWORD reserved, const CLSID* classes,
                                       LONG count, DWORD filterMode);
HRESULT QvFileIOManager_CreateDefault(IUnknown* outer, REFIID iid, void** out, DWORD reserved, DWORD filterMode);

extern "C" HRESULT TarvexKrn_InitFileManager(IQvFileIOManager** manager, LPCSTR application, BOOL hostFlag,
                                             DWORD filterMode, DWORD hostLevel);
