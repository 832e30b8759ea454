#include "kernel/fxchain/filter_presets.h"

#include "kernel/fileio/settings_store.h"
#include "kernel/runtime/registry.h"
#include "kernel/runtime/results.h"
#include "platform/base/file.h"
#include "platform/com/persist.h"

namespace {

const SettingsPlace& PlaceOf(BOOL transform) {
    static constexpr SettingsPlace filters{"Software\\DirectShow\\Presets", "Presets", ".dxp", 256, false};
    static constexpr SettingsPlace transforms{"Software\\DXTransform\\Presets", "Transform Presets", ".dxp", 256,
                                              false};
    return transform ? transforms : filters;
}

std::string ClassText(IPersistStream& filter) {
    CLSID clsid{};
    filter.GetClassID(&clsid);
    return BracedGuid(clsid);
}

UniqueKey OpenPresets(IPersistStream& filter, BOOL transform) {
    return OpenKey(HKEY_CURRENT_USER, std::string(PlaceOf(transform).key) + '\\' + ClassText(filter));
}

}  // namespace

HRESULT QvDSFilter_SavePreset(IPersistStream* filter, LPCSTR name, BOOL transform) {
    if (!filter || !name) return E_POINTER;
    const SettingsPlace& place = PlaceOf(transform);
    const std::string clsid = ClassText(*filter);
    const UniqueKey key = CreateKey(HKEY_CURRENT_USER, std::string(place.key) + '\\' + clsid);
    if (!key) return S_FALSE;
    SavedSettings settings;
    const HRESULT hr = SaveToBytes(*filter, TRUE, &settings);
    if (FAILED(hr)) return hr;
    // A value keeps the letters of its first name, so one of other letters goes.
    return WriteSettings(place, key.get(), name, clsid, name, settings,
                         {{.key = key.get(), .name = name, .isDeleted = true}});
}

HRESULT QvDSFilter_GetPresetCount(IPersistStream* filter, DWORD* count, BOOL transform) {
    if (!filter || !count) return E_POINTER;
    const UniqueKey key = OpenPresets(*filter, transform);
    if (!key) return S_FALSE;
    char name[MAX_PATH * 4];
    DWORD size = sizeof name;
    for (*count = 0;
         RegEnumValue(key.get(), *count, name, &size, nullptr, nullptr, nullptr, nullptr) != ERROR_NO_MORE_ITEMS;
         ++*count)
        size = sizeof name;
    return S_OK;
}

HRESULT QvDSFilter_GetPresetName(IPersistStream* filter, DWORD index, LPSTR name, DWORD* length, BOOL transform) {
    if (!filter || !name || !length) return E_POINTER;
    const UniqueKey key = OpenPresets(*filter, transform);
    if (!key) return S_FALSE;
    RegEnumValue(key.get(), index, name, length, nullptr, nullptr, nullptr, nullptr);
    return S_OK;
}

HRESULT QvDSFilter_LoadPreset(IPersistStream* filter, LPCSTR name, BOOL transform) {
    if (!filter || !name) return E_POINTER;
    const UniqueKey key = OpenPresets(*filter, transform);
    if (!key) return S_FALSE;
    SavedSettings settings;
    HRESULT hr = ReadSettings(key.get(), name, &settings);
    if (hr == QV_E_NOTFOUND || hr == E_UNEXPECTED) return S_OK;  // nothing to load
    if (SUCCEEDED(hr)) hr = LoadFromBytes(*filter, settings);
    return FAILED(hr) ? hr : S_OK;
}

HRESULT QvDSFilter_DeletePreset(IPersistStream* filter, LPCSTR name, BOOL transform) {
    if (!filter || !name) return E_POINTER;
    const UniqueKey key = OpenPresets(*filter, transform);
    if (!key) return S_FALSE;
    DeleteSettings(PlaceOf(transform), key.get(), name);
    return S_OK;
}

HRESULT QvDSFilter_SetDefaultSavePath(LPCSTR folder, BOOL transform) {
    if (!folder) return E_POINTER;
    return SetSettingsFolder(PlaceOf(transform), folder);
}

HRESULT QvDSFilter_GetDefaultSavePath(LPSTR folder, DWORD size, BOOL transform) {
    if (!folder) return E_POINTER;
    return GetSettingsFolder(PlaceOf(transform), folder, size);
}
