#include "kernel/fileio/file_io_manager.h"

#include <algorithm>
#include <cstring>
#include <new>

#include "kernel/fileio/file_type_list.h"
#include "kernel/fileio/render_settings.h"
#include "kernel/kernel.h"
#include "kernel/runtime/results.h"
#include "platform/base/file.h"
#include "platform/base/memory.h"
#include "platform/base/text.h"
#include "platform/com/com.h"

namespace {

constexpr char PreferencesKey[] = "FileIOManger";

/// Each has a place of its own in the list, so that two searches don't disturb each other.
template <PlugInPart Part>
class ClassEnumerator final : public ComObject<IQvEnumFileClasses> {
public:
    explicit ClassEnumerator(FileIoManager* manager) : manager_(manager) {}

    HRESULT Next(LONG count, IUnknown** classes, LONG* fetched) override {
        LONG given = 0;
        for (const LONG length = manager_->Count(Part); next_ < length && given < count; ++next_) {
            ComPtr<typename PlugInInterface<Part>::Type> offered;
            if (SUCCEEDED(manager_->template ClassAt<Part>(next_, offered.Out())))
                classes[given++] = offered.template As<IUnknown>().Detach();
        }
        if (fetched) *fetched = given;
        return given > 0 ? S_OK : S_FALSE;
    }
    HRESULT Skip(LONG count) override {
        const LONG length = manager_->Count(Part);
        next_ = count < length - next_ ? next_ + std::max<LONG>(count, 0) : length;
        return next_ < length ? S_OK : E_NOTIMPL;
    }
    HRESULT Reset() override {
        next_ = 0;
        return S_OK;
    }
    HRESULT Clone(IQvEnumFileClasses**) override { return E_NOTIMPL; }
    HRESULT ReservedEnum(DWORD_PTR, DWORD_PTR, DWORD_PTR, DWORD_PTR, DWORD_PTR) override { return E_NOTIMPL; }
    LONG GetCount() override { return manager_->Count(Part); }

private:
    ComPtr<FileIoManager> manager_;
    LONG next_ = 0;
};

class InfoEnumerator final : public ComObject<IQvEnumPlugInInfo> {
public:
    explicit InfoEnumerator(FileIoManager* manager) : manager_(manager) {}

    HRESULT Next(LONG count, QVPLUGIN_INFO* information, LONG* fetched) override {
        const std::size_t length = manager_->RecordCount();
        LONG given = 0;
        HRESULT hr = length ? S_OK : E_NOTIMPL;
        for (; given < count && next_ < length; ++next_, ++given)
            if (hr = manager_->FillInformation(next_, &information[given]); FAILED(hr)) break;
        if (fetched) *fetched = given;
        return FAILED(hr) || given > 0 ? hr : S_FALSE;
    }
    HRESULT Skip(LONG count) override {
        const std::size_t length = manager_->RecordCount();
        next_ = std::min(next_ + static_cast<std::size_t>(std::max<LONG>(count, 0)), length);
        return next_ < length ? S_OK : E_NOTIMPL;
    }
    HRESULT Reset() override {
        next_ = 0;
        return S_OK;
    }
    HRESULT Clone(IQvEnumPlugInInfo**) override { return E_FAIL; }
    HRESULT GetInfo(REFCLSID clsid, QVPLUGIN_INFO* information) override {
        return manager_->GetInfo(clsid, information);
    }
    HRESULT ReservedInfo(DWORD_PTR) override { return E_NOTIMPL; }
    LONG GetCount() override { return static_cast<LONG>(manager_->RecordCount()); }

private:
    ComPtr<FileIoManager> manager_;
    std::size_t next_ = 0;
};

template <typename Interface, typename Object>
HRESULT HandOutNew(Object* object, Interface** out) {
    *out = object;
    return object ? S_OK : E_OUTOFMEMORY;
}

bool IsSamePlugIn(const PlugInRecord& a, const PlugInRecord& b) {
    return a.clsid == b.clsid && a.path == b.path && a.fileTime == b.fileTime && a.access == b.access;
}

LONG CopyWide(const std::u16string& text, LPWSTR out, LONG size) {
    if (size <= 0) return 0;
    const auto length = std::min<std::size_t>(text.size(), static_cast<std::size_t>(size) - 1);
    std::copy_n(text.data(), length, out);
    out[length] = 0;
    return static_cast<LONG>(length);
}

}  // namespace

FileIoManager::~FileIoManager() { Uninitialize(); }

HRESULT FileIoManager::QueryInterface(REFIID iid, void** object) {
    if (iid != InterfaceId<IQvFileTypeList>) return ComObject::QueryInterface(iid, object);
    *object = NewFileTypeList(this, records_);
    return *object ? S_OK : E_OUTOFMEMORY;
}

HRESULT FileIoManager::Init(DWORD filterMode, const CLSID* classes, LONG count) {
    const Guard guard(*this);
    tempFolder_.clear();
    CoInitialize(nullptr);
    isComInitialized_ = true;
    QvMetric_OpenSubKey(&preferences_, KernelSettings(), PreferencesKey);
    records_ = ReadRegisteredPlugIns();

    PlugInFilter filter{filterMode, {}, classes != nullptr};
    if (classes) filter.classes.assign(classes, classes + std::max<LONG>(count, 0));
    for (const PlugInPart part : AllParts) List(part) = BuildOrderedList(records_, part, filter);
    for (const auto& record : records_)
        if (record->loadAtStart) LoadPlugInClasses(*record, this);
    return S_OK;
}

HRESULT FileIoManager::Initialize(DWORD filterMode) {
    return isComInitialized_ ? TakeInNewPlugIns() : Init(filterMode, nullptr, 0);
}

/// They come last in the lists: the places of the others are known to whoever uses them.
HRESULT FileIoManager::TakeInNewPlugIns() {
    const Guard guard(*this);
    PlugInRecords registered = ReadRegisteredPlugIns();
    const bool areAllCurrent = std::ranges::all_of(records_, [&](const auto& record) {
        return std::ranges::any_of(registered, [&](const auto& now) { return IsSamePlugIn(*record, *now); });
    });
    std::erase_if(registered, [this](const auto& now) {
        return std::ranges::any_of(records_, [&](const auto& record) { return record->clsid == now->clsid; });
    });
    for (const PlugInPart part : AllParts)
        for (PlugInRecord* record : BuildOrderedList(registered, part, {})) {
            (*record)[part].index = static_cast<LONG>(List(part).size());
            List(part).push_back(record);
        }
    for (auto& record : registered) {
        if (record->loadAtStart) LoadPlugInClasses(*record, this);
        records_.push_back(std::move(record));
    }
    return areAllCurrent ? S_OK : S_FALSE;
}

HRESULT FileIoManager::Uninitialize() {
    // Released outside the lock: the classes let go of this manager, which may be the last reference.
    PlugInRecords records;
    {
        const Guard guard(*this);
        for (PlugInList& list : lists_) list.clear();
        records.swap(records_);
        QvMetric_Close(preferences_);
        preferences_ = nullptr;
    }
    records.clear();
    if (std::exchange(isComInitialized_, false)) CoUninitialize();
    return S_OK;
}

void FileIoManager::Destroy() { delete this; }
void FileIoManager::Lock() { lock_.lock(); }
void FileIoManager::Unlock() { lock_.unlock(); }

HRESULT FileIoManager::SetTempFolder(LPCWSTR folder) {
    const std::u16string text = folder;
    if (text.size() >= MAX_PATH) return QV_E_FILENAME;
    const Guard guard(*this);
    tempFolder_ = text;
    return S_OK;
}

HRESULT FileIoManager::GetTempFolder(LPWSTR out, LONG size) {
    const Guard guard(*this);
    if (tempFolder_.empty()) tempFolder_ = ToWide(TempFolder());
    CopyWide(tempFolder_, out, size);
    return S_OK;
}

HRESULT FileIoManager::GetReaderEnum(IQvEnumFileClasses** readers) {
    if (!readers) return QV_E_NOTFOUND;
    return HandOutNew(new (std::nothrow) ClassEnumerator<PlugInPart::Reader>(this), readers);
}

HRESULT FileIoManager::GetRendererEnum(IQvEnumFileClasses** renderers) {
    if (!renderers) return QV_E_NOTFOUND;
    return HandOutNew(new (std::nothrow) ClassEnumerator<PlugInPart::Renderer>(this), renderers);
}

LONG FileIoManager::Count(PlugInPart part) {
    const Guard guard(*this);
    return static_cast<LONG>(List(part).size());
}

LONG FileIoManager::GetReaderCount() { return Count(PlugInPart::Reader); }
LONG FileIoManager::GetRendererCount() { return Count(PlugInPart::Renderer); }
LONG FileIoManager::ReservedManager() { return 0; }

// ---- Classes

template <PlugInPart Part>
HRESULT FileIoManager::ClassById(REFCLSID clsid, typename PlugInInterface<Part>::Type** out) {
    *out = nullptr;
    const Guard guard(*this);
    const PlugInList& list = List(Part);
    const auto find = [&list](auto matches) {
        return std::find_if(list.begin(), list.end(),
                            [&](PlugInRecord* record) { return matches((*record)[Part].clsid); });
    };
    auto found = find([&clsid](REFCLSID offered) { return offered == clsid; });
    if (found == list.end()) found = find([&clsid](REFCLSID offered) { return IsSameFamily(offered, clsid); });
    return found == list.end() ? QV_E_UNSUPPORTED : GetPlugInClass<Part>(**found, this, out);
}

/// The first whose list holds the text anywhere. Nothing is loaded.
PlugInRecord* FileIoManager::FindByExtension(PlugInPart part, const std::string& extension) {
    const std::string wanted = FoldCase(extension);
    for (PlugInRecord* record : List(part)) {
        const PlugInClass& offered = (*record)[part];
        if (offered.hasExtensions && FoldCase(offered.extensions).find(wanted) != std::string::npos) return record;
    }
    return nullptr;
}

template <PlugInPart Part>
HRESULT FileIoManager::ClassByExtension(const std::string& extension, typename PlugInInterface<Part>::Type** out) {
    *out = nullptr;
    const Guard guard(*this);
    PlugInRecord* record = FindByExtension(Part, extension);
    return record ? GetPlugInClass<Part>(*record, this, out) : QV_E_UNSUPPORTED;
}

HRESULT FileIoManager::GetReaderClass(IQvReadFileClass** readerClass, LONG reader) {
    return ClassAt<PlugInPart::Reader>(reader, readerClass);
}
HRESULT FileIoManager::GetRendererClass(IQvRenderFileClass** rendererClass, LONG renderer) {
    return ClassAt<PlugInPart::Renderer>(renderer, rendererClass);
}
HRESULT FileIoManager::GetReaderClassByID(IQvReadFileClass** readerClass, REFCLSID clsid) {
    return ClassById<PlugInPart::Reader>(clsid, readerClass);
}
HRESULT FileIoManager::GetRendererClassByID(IQvRenderFileClass** rendererClass, REFCLSID clsid) {
    return ClassById<PlugInPart::Renderer>(clsid, rendererClass);
}

HRESULT FileIoManager::GetLastReaderClass(IQvReadFileClass** readerClass) {
    const Guard guard(*this);
    return GetReaderClass(readerClass, lastReader_);
}
HRESULT FileIoManager::SetLastReaderClass(IQvReadFileClass* readerClass) {
    const Guard guard(*this);
    if (readerClass) lastReader_ = readerClass->GetIndex();
    return S_OK;
}
HRESULT FileIoManager::GetLastRendererClass(IQvRenderFileClass** rendererClass) {
    const Guard guard(*this);
    return GetRendererClass(rendererClass, lastRenderer_);
}
HRESULT FileIoManager::SetLastRendererClass(IQvRenderFileClass* rendererClass) {
    const Guard guard(*this);
    if (rendererClass) lastRenderer_ = rendererClass->GetIndex();
    return S_OK;
}

HRESULT FileIoManager::FindReaderClassByExt(IQvReadFileClass** readerClass, LPCWSTR extension) {
    *readerClass = nullptr;
    if (!extension) return QV_E_UNSUPPORTED;
    std::string text = FromWide(extension);
    // Numbered companions of 64-bit wave files are read by whoever reads those.
    const bool isCompanion = text.size() > 4 && EqualNoCase(text.substr(0, 4), "QVAP") && IsDigitCharacter(text[4]);
    return ClassByExtension<PlugInPart::Reader>(isCompanion ? "W64" : text, readerClass);
}

HRESULT FileIoManager::FindRendererClassByExt(IQvRenderFileClass** rendererClass, LPCWSTR extension) {
    *rendererClass = nullptr;
    return extension ? ClassByExtension<PlugInPart::Renderer>(FromWide(extension), rendererClass) : QV_E_UNSUPPORTED;
}

// ---- Settings records

HRESULT FileIoManager::Alloc(QVRENDER_SETTINGS** settings) { return AllocRenderSettings(settings); }
HRESULT FileIoManager::Free(QVRENDER_SETTINGS* settings) {
    FreeRenderSettings(settings);
    return S_OK;
}
HRESULT FileIoManager::Copy(QVRENDER_SETTINGS* destination, const QVRENDER_SETTINGS* source) {
    return CopyRenderSettings(destination, source);
}
HRESULT FileIoManager::Load(QVRENDER_SETTINGS* settings, IStream* stream, DWORD acceptedVersion) {
    return LoadRenderSettings(settings, stream, acceptedVersion);
}
HRESULT FileIoManager::Save(const QVRENDER_SETTINGS* settings, IStream* stream) {
    return SaveRenderSettings(settings, stream);
}
void* FileIoManager::MemAlloc(UINT flags, std::size_t bytes) { return GlobalLock(GlobalAlloc(flags, bytes)); }
HRESULT FileIoManager::MemFree(void* block) {
    if (block) GlobalFree(block);
    return S_OK;
}

// ---- Preferences

BOOL FileIoManager::DoesMetricExist(LONG id, DWORD type) {
    return !preferences_ || QvDoesMetricExist(preferences_, id, type) == S_OK;
}
DWORD FileIoManager::GetMetric(LONG id) { return QvGetMetric(preferences_, id); }
LONG FileIoManager::GetMetricEx(LONG id, LONG minimum, LONG maximum, LONG fallback) {
    return QvGetMetricEx(preferences_, id, minimum, maximum, fallback);
}
BOOL FileIoManager::GetMetricBool(LONG id, BOOL fallback) { return QvGetMetricBool(preferences_, id, fallback); }

LONG FileIoManager::GetProperty(LONG id, void* buffer, LONG size) {
    if (size <= 0) return 0;
    std::memset(buffer, 0, static_cast<std::size_t>(size));
    if (id != QVSITE_LANGUAGE) return QvGetMetricBinary(preferences_, id, buffer, size);
    const DWORD language = QvLang_GetLangID(KernelLanguage());
    if (size < static_cast<LONG>(sizeof language)) return 0;
    std::memcpy(buffer, &language, sizeof language);
    return sizeof language;
}

LONG FileIoManager::GetMetricString(LONG id, LPWSTR out, LONG size) {
    return GetMetricStringEx(id, out, size, nullptr, FALSE);
}

LONG FileIoManager::GetMetricStringEx(LONG id, LPWSTR out, LONG size, LPCWSTR fallback, BOOL keepEmpty) {
    if (!preferences_ || size <= 0) return 0;
    std::string text(static_cast<std::size_t>(size) * 3 + 1, 0);  // a UTF-16 unit needs up to three bytes
    const std::string fallbackText = fallback ? FromWide(fallback) : "";
    const LONG length = QvGetMetricStringEx(preferences_, id, text.data(), static_cast<LONG>(text.size()),
                                            fallback ? fallbackText.c_str() : nullptr, keepEmpty);
    text.resize(static_cast<std::size_t>(length));
    return CopyWide(ToWide(text), out, size);
}

HRESULT FileIoManager::SetMetric(LONG id, DWORD value) { return QvSetMetric(preferences_, id, value); }
HRESULT FileIoManager::SetMetricBinary(LONG id, const void* data, LONG size) {
    return QvSetMetricBinary(preferences_, id, data, size);
}
HRESULT FileIoManager::SetMetricString(LONG id, LPCWSTR text) {
    return QvSetMetricString(preferences_, id, FromWide(text).c_str());
}
HRESULT FileIoManager::DeleteMetric(LONG id, DWORD type) { return QvDeleteMetric(preferences_, id, type); }

// ---- Information about plug-ins

std::size_t FileIoManager::RecordCount() {
    const Guard guard(*this);
    return records_.size();
}

HRESULT FileIoManager::FillInformation(std::size_t position, QVPLUGIN_INFO* information) {
    const Guard guard(*this);
    if (position >= records_.size() || information->size > sizeof *information) return E_FAIL;
    PlugInRecord& record = *records_[position];
    if (!record.module) LoadPlugInClasses(record, this);
    information->plugIn = record.clsid;
    information->reader = record[PlugInPart::Reader].clsid;
    information->renderer = record[PlugInPart::Renderer].clsid;
    information->editor = record[PlugInPart::Editor].clsid;
    information->netReader = record[PlugInPart::NetReader].clsid;
    CopyWide(ToWide(record.path), information->path, MAX_PATH);
    std::memset(information->reserved, 0, sizeof information->reserved);
    return S_OK;
}

HRESULT FileIoManager::GetInfo(REFCLSID clsid, QVPLUGIN_INFO* information) {
    if (information->size < sizeof *information) return E_FAIL;
    const Guard guard(*this);
    const auto find = [this](auto matches) {
        return std::find_if(records_.begin(), records_.end(),
                            [&](const auto& record) { return matches(record->clsid); });
    };
    auto found = find([&clsid](REFCLSID offered) { return offered == clsid; });
    if (found == records_.end()) found = find([&clsid](REFCLSID offered) { return IsSameFamily(offered, clsid); });
    return found == records_.end() ? E_FAIL
                                   : FillInformation(static_cast<std::size_t>(found - records_.begin()), information);
}

HRESULT FileIoManager::HasInfo(REFCLSID clsid) {
    QVPLUGIN_INFO information{};
    information.size = sizeof information;
    return SUCCEEDED(GetInfo(clsid, &information)) ? S_OK : S_FALSE;
}

HRESULT FileIoManager::GetInfoEnum(IQvEnumPlugInInfo** result) {
    return HandOutNew(new (std::nothrow) InfoEnumerator(this), result);
}

// ---- Creation

HRESULT QvFileIOManager_Create(IUnknown*, REFIID iid, void** out, DWORD, const CLSID* classes, LONG count,
                               DWORD filterMode) {
    *out = nullptr;
    const auto manager = ComPtr<FileIoManager>::Adopt(new (std::nothrow) FileIoManager);
    if (!manager) return E_NOINTERFACE;
    if (const HRESULT hr = manager->QueryInterface(iid, out); FAILED(hr)) return hr;
    return manager->Init(filterMode, classes, count);
}

HRESULT QvFileIOManager_CreateInstance(IUnknown* outer, REFIID iid, void** out, DWORD reserved, const CLSID* classes,
                                       LONG count, DWORD filterMode) {
    return QvFileIOManager_Create(outer, iid, out, reserved, classes, count, filterMode);
}

HRESULT QvFileIOManager_CreateDefault(IUnknown* outer, REFIID iid, void** out, DWORD reserved, DWORD filterMode) {
    return QvFileIOManager_Create(outer, iid, out, reserved, nullptr, 0, filterMode);
}

HRESULT TarvexKrn_InitFileManager(IQvFileIOManager** manager, LPCSTR, BOOL, DWORD filterMode, DWORD) {
    return QvFileIOManager_CreateDefault(nullptr, InterfaceId<IQvFileIOManager>, reinterpret_cast<void**>(manager), 0,
                                         filterMode);
}
