#include "kernel/fxchain/fx_packages.h"

#include <cstring>

#include "kernel/fileio/settings_store.h"
#include "kernel/runtime/path.h"
#include "kernel/runtime/registry.h"
#include "kernel/runtime/results.h"
#include "platform/base/file.h"
#include "platform/base/text.h"
#include "platform/com/com.h"
#include "platform/com/persist.h"

namespace {

constexpr char PackagesKey[] = "Software\\DirectShow\\Presets\\FX Packages";
constexpr char DataValue[] = "Stream";
constexpr char GraphExtension[] = ".qvg";

constexpr SettingsPlace PlaceWith(LPCSTR extension) {
    return {PackagesKey, "Presets\\FX Packages", extension, 256, false};
}

std::string KeyOf(REFGUID id) { return std::string(PackagesKey) + '\\' + BracedGuid(id); }

DWORD ReadNumber(HKEY key, LPCSTR name, DWORD otherwise) {
    DWORD number = 0, type = REG_NONE, size = sizeof number;
    const bool isRead =
        RegQueryValueEx(key, name, nullptr, &type, reinterpret_cast<BYTE*>(&number), &size) == ERROR_SUCCESS;
    return isRead && type == REG_DWORD && size == sizeof number ? number : otherwise;
}

/// The file with a package's data, which lies in a folder named after the package; empty when there is none.
std::string FileOf(HKEY key, REFGUID id) {
    const std::string path = LoadText(key, DataValue);
    return path.find(BracedGuid(id) + '\\') != std::string::npos ? PresentPath(path) : "";
}

RegistryValue NameValue(HKEY key, const tQVFXPACKAGEINFO& information) {
    return {key, "Name", REG_SZ, std::string(information.name, sizeof information.name)};
}

/// The package's name without anything behind its end.
std::string NameOf(const tQVFXPACKAGEINFO& information) {
    return {information.name, strnlen(information.name, sizeof information.name)};
}

HRESULT SaveData(const SavedSettings& data, tQVFXPACKAGEINFO& information, LPCSTR extension) {
    if (information.id == GUID_NULL)
        if (const HRESULT hr = CoCreateGuid(&information.id); FAILED(hr)) return hr;
    const UniqueKey key = CreateKey(HKEY_CURRENT_USER, KeyOf(information.id));
    if (!key) return S_FALSE;
    const std::string before = FileOf(key.get(), information.id);
    const HRESULT hr =
        WriteSettings(PlaceWith(extension), key.get(), DataValue, BracedGuid(information.id), NameOf(information), data,
                      {NameValue(key.get(), information), NumberValue(key.get(), "Type", information.type),
                       NumberValue(key.get(), "Flags", information.flags)});
    // Data with another extension was in a file that the new place doesn't know as its own.
    if (hr == S_OK && FileOf(key.get(), information.id) != before) DeleteUnusedFile(before);
    return hr;
}

class PackageEnumerator final : public ComObject<IQvFXPackageEnum> {
public:
    explicit PackageEnumerator(UniqueKey key) : key_(std::move(key)) {}

    HRESULT Next(ULONG count, tQVFXPACKAGEINFO* packages, ULONG* fetched) override {
        if (!packages || (!fetched && count != 1)) return E_POINTER;
        ULONG given = 0;
        for (char id[40]; given < count && RegEnumKey(key_.get(), position_, id, sizeof id) == ERROR_SUCCESS;) {
            ++position_;
            GUID package;
            tQVFXPACKAGEINFO information{};
            // One without a name was never saved to the end.
            if (CLSIDFromString(ToWide(id).c_str(), &package) == S_OK &&
                FXPackage_GetPackageInfo(package, &information) == S_OK && *information.name)
                packages[given++] = information;
        }
        if (fetched) *fetched = given;
        return given > 0 ? S_OK : S_FALSE;
    }
    HRESULT Skip(ULONG count) override { return position_ += count, S_OK; }
    HRESULT Reset() override { return position_ = 0, S_OK; }
    HRESULT Clone(IQvFXPackageEnum**) override { return E_NOTIMPL; }

private:
    const UniqueKey key_;
    DWORD position_ = 0;
};

}  // namespace

LONG FXPackage_OpenPackageRegKey(GUID id, HKEY* key, BOOL create) {
    if (!key) return 1;
    UniqueKey opened = create ? CreateKey(HKEY_CURRENT_USER, KeyOf(id)) : OpenKey(HKEY_CURRENT_USER, KeyOf(id));
    *key = opened.release();
    return *key ? 0 : 1;
}

HRESULT FXPackage_BuildPath(GUID id, LPSTR path) {
    if (!path) return E_POINTER;
    const std::string folder = SettingsFolder(PlaceWith(GraphExtension)) + BracedGuid(id);
    if (folder.size() >= MAX_PATH) return QV_E_FILENAME;
    lstrcpy(path, folder.c_str());
    return S_OK;
}

HRESULT FXPackage_SetDefaultSavePath(LPCSTR folder) {
    return folder ? SetSettingsFolder(PlaceWith(GraphExtension), folder) : E_POINTER;
}

HRESULT FXPackage_GetDefaultSavePath(LPSTR folder, DWORD size) {
    return folder ? GetSettingsFolder(PlaceWith(GraphExtension), folder, size) : E_POINTER;
}

HRESULT FXPackage_GetPackageInfo(GUID id, tQVFXPACKAGEINFO* information) {
    if (!information || id == GUID_NULL) return E_FAIL;
    const UniqueKey key = OpenKey(HKEY_CURRENT_USER, KeyOf(id));
    if (!key) return S_FALSE;
    information->id = id;
    char name[sizeof information->name] = "";
    DWORD size = sizeof name;
    if (RegQueryValueEx(key.get(), "Name", nullptr, nullptr, reinterpret_cast<BYTE*>(name), &size) == ERROR_SUCCESS)
        lstrcpyn(information->name, name, sizeof information->name);
    information->type = ReadNumber(key.get(), "Type", information->type);
    information->flags = ReadNumber(key.get(), "Flags", 0);
    return S_OK;
}

HRESULT FXPackage_SavePackage(IPersistStreamInit* graph, tQVFXPACKAGEINFO* information) {
    if (!graph || !information) return E_POINTER;
    SavedSettings data;
    HRESULT hr = SaveToBytes(*graph, TRUE, &data);
    if (SUCCEEDED(hr)) hr = SaveData(data, *information, GraphExtension);
    if (hr != S_OK) return hr;
    if (const auto chain = ComPtr(graph).As<IQvAudioGraph>()) chain->SetPackageInfo(information);
    return S_OK;
}

HRESULT FXPackage_SavePackageData(const void* data, DWORD size, tQVFXPACKAGEINFO* information, LPCSTR extension) {
    if (!data || !information || !extension) return E_POINTER;
    const auto* bytes = static_cast<const BYTE*>(data);
    return SaveData({bytes, bytes + size}, *information, extension);
}

HRESULT FXPackage_LoadPackage(IPersistStreamInit* graph, tQVFXPACKAGEINFO* information, BOOL restoreOnFailure,
                              BOOL reportErrors) {
    if (!graph || !information || information->id == GUID_NULL) return E_POINTER;
    const UniqueKey key = OpenKey(HKEY_CURRENT_USER, KeyOf(information->id));
    if (!key) return S_FALSE;
    SavedSettings data;
    HRESULT hr = ReadSettings(key.get(), DataValue, &data);
    if (hr == QV_E_NOTFOUND || hr == E_UNEXPECTED) return S_OK;  // nothing to load
    if (FAILED(hr)) return hr;
    const auto chain = ComPtr(graph).As<IQvAudioGraph>();
    if (!chain) return E_NOINTERFACE;
    SavedSettings backup;
    hr = SaveToBytes(*chain.Get(), FALSE, &backup);
    if (FAILED(hr) && restoreOnFailure) return hr;

    const BOOL failed = chain->SetFailOnLoadError(restoreOnFailure),
               reported = chain->SetReportLoadErrors(reportErrors);
    hr = LoadFromBytes(*chain.Get(), data);
    chain->SetFailOnLoadError(failed);
    chain->SetReportLoadErrors(reported);
    if (FAILED(hr) && restoreOnFailure) {
        LoadFromBytes(*chain.Get(), backup);
        return hr;
    }
    chain->SetPackageInfo(information);
    return hr;
}

HRESULT FXPackage_LoadPackageData(IStream* destination, tQVFXPACKAGEINFO* information) {
    if (!destination || !information || information->id == GUID_NULL) return E_POINTER;
    const HRESULT known = FXPackage_GetPackageInfo(information->id, information);
    if (known != S_OK) return known;
    SavedSettings data;
    const HRESULT hr = ReadSettings(OpenKey(HKEY_CURRENT_USER, KeyOf(information->id)).get(), DataValue, &data);
    return FAILED(hr) ? hr : destination->Write(data.data(), static_cast<ULONG>(data.size()), nullptr);
}

HRESULT FXPackage_RenamePackage(const tQVFXPACKAGEINFO* information) {
    if (!information || information->id == GUID_NULL) return E_POINTER;
    const UniqueKey key = OpenKey(HKEY_CURRENT_USER, KeyOf(information->id));
    if (!key) return S_FALSE;
    if (RegQueryValueEx(key.get(), DataValue, nullptr, nullptr, nullptr, nullptr) != ERROR_SUCCESS) return S_OK;
    std::vector<RegistryValue> values{NameValue(key.get(), *information)};
    const std::string from = FileOf(key.get(), information->id);
    if (!from.empty()) {
        std::string name = NameOf(*information);
        QvValidateFileName(name.data(), TRUE);
        const std::string to = from.substr(0, from.rfind('\\') + 1) + name + GraphExtension;
        // Another spelling of the same name may be the same file. The old one stays until the package names the new.
        if (!EqualNoCase(from, to) && CopyFile(from.c_str(), to.c_str(), TRUE))
            values.push_back({key.get(), DataValue, REG_SZ, to});
    }
    const bool isRenamed = RegSetValues(values) == ERROR_SUCCESS;
    if (values.size() == 1) return S_OK;
    if (isRenamed)
        DeleteUnusedFile(from);
    else
        DeleteFile(values.back().data.c_str());
    return S_OK;
}

HRESULT FXPackage_DeletePackage(GUID id) {
    if (id == GUID_NULL) return E_POINTER;
    UniqueKey key = OpenKey(HKEY_CURRENT_USER, KeyOf(id));
    if (!key) return S_FALSE;
    if (RegQueryValueEx(key.get(), DataValue, nullptr, nullptr, nullptr, nullptr) != ERROR_SUCCESS) return E_FAIL;
    const std::string file = FileOf(key.get(), id);
    key.reset();
    if (RegDeleteKey(HKEY_CURRENT_USER, KeyOf(id).c_str()) != ERROR_SUCCESS || file.empty()) return S_OK;
    const std::string folder = file.substr(0, file.rfind('\\'));
    const bool isGone = DeleteUnusedFile(file) && RemoveDirectory(folder.c_str());
    return isGone ? S_OK : static_cast<HRESULT>(GetLastError());
}

HRESULT FXPackage_GetPackageCount(DWORD_PTR, DWORD* count) {
    if (!count) return E_POINTER;
    *count = 0;  // the enumerator counts
    return S_OK;
}

HRESULT FXPackage_CreateEnumerator(IQvFXPackageEnum** enumerator) {
    if (!enumerator) return E_POINTER;
    *enumerator = nullptr;
    UniqueKey key = CreateKey(HKEY_CURRENT_USER, PackagesKey);
    if (!key) return E_FAIL;
    *enumerator = new PackageEnumerator(std::move(key));
    return S_OK;
}
