#include "kernel/fileio/template_store.h"

#include <algorithm>
#include <cstring>
#include <map>

#include "kernel/fileio/plugin_loader.h"
#include "kernel/fileio/render_settings.h"
#include "kernel/kernel.h"
#include "kernel/runtime/registry.h"
#include "kernel/runtime/results.h"
#include "kernel/runtime/strings.h"
#include "platform/base/fault.h"
#include "platform/base/text.h"

namespace {

constexpr UINT UntitledText = 4275;
constexpr char TemplatesKey[] = "Software\\Quorvane\\FileIO\\Templates";
constexpr SettingsPlace Templates{TemplatesKey, "File Templates", ".qvt", 1024, true};

HRESULT KeyPath(IQvRenderFileClass* rendererClass, std::string* path) {
    if (!rendererClass) return E_POINTER;
    CLSID clsid{};
    const HRESULT hr = rendererClass->GetClassID(&clsid);
    *path = std::string(TemplatesKey) + '\\' + BracedGuid(clsid);
    return hr;
}

/// All windows store their settings without a name in one place, but each goes on with its own: another script that is
/// opened meanwhile doesn't change what a long list is converted to. By the keys of their classes. The file manager's
/// lock guards them.
std::map<std::string, SavedSettings>& OwnUntitled() {
    static std::map<std::string, SavedSettings> settings;
    return settings;
}

bool IsUntitled(const std::string& name) { return EqualNoCase(name, KernelText(UntitledText)); }

HRESULT ListNames(const std::string& keyPath, std::vector<std::string>* names) {
    const UniqueKey key = OpenKey(HKEY_CURRENT_USER, keyPath);
    if (!key) return QV_E_NOTFOUND;
    for (DWORD index = 0;; ++index) {
        char name[MAX_PATH * 4];
        DWORD size = sizeof name;
        const LONG error = RegEnumValue(key.get(), index, name, &size, nullptr, nullptr, nullptr, nullptr);
        if (error == ERROR_NO_MORE_ITEMS) return S_OK;
        if (error == ERROR_MORE_DATA) continue;  // no template's name is that long
        if (error != ERROR_SUCCESS) return QV_E_NOTFOUND;
        names->emplace_back(name);
    }
}

HRESULT Store(const std::string& keyPath, const std::string& name, const SavedSettings& settings) {
    const UniqueKey key = CreateKey(HKEY_CURRENT_USER, keyPath);
    if (!key) return QV_E_NOTFOUND;
    // A value keeps the letters of its first name, so one of other letters goes.
    std::vector<std::string> names;
    std::vector<RegistryValue> others;
    ListNames(keyPath, &names);
    if (std::ranges::any_of(names, [&](const auto& old) { return old != name && EqualNoCase(old, name); }))
        others.push_back({.key = key.get(), .name = name, .isDeleted = true});
    const HRESULT hr =
        WriteSettings(Templates, key.get(), name, keyPath.substr(sizeof TemplatesKey), name, settings, others);
    return hr == S_FALSE ? QV_E_WRITE : hr;  // nobody would find the template again
}

}  // namespace

std::u16string TextInSettings(const SavedSettings& settings, std::size_t offset) {
    std::u16string text;
    for (std::size_t at = offset; at + sizeof(WCHAR) <= settings.size() && text.size() < MAX_PATH - 1;
         at += sizeof(WCHAR)) {
        WCHAR unit = 0;
        std::memcpy(&unit, &settings[at], sizeof unit);
        if (!unit) break;
        text += unit;
    }
    return text;
}

HRESULT ReadStoredTemplate(IQvRenderFileClass* rendererClass, const std::string& name, SavedSettings* settings) {
    std::string keyPath;
    if (const HRESULT hr = KeyPath(rendererClass, &keyPath); FAILED(hr)) return hr;
    if (const auto own = OwnUntitled().find(keyPath); own != OwnUntitled().end() && IsUntitled(name)) {
        *settings = own->second;
        return S_OK;
    }
    const UniqueKey key = OpenKey(HKEY_CURRENT_USER, keyPath);
    if (!key) return QV_E_NOTFOUND;
    const HRESULT hr = ReadSettings(key.get(), name, settings);
    if (hr == QV_E_NOTFOUND || (hr == S_OK && settings->size() < 2)) return E_UNEXPECTED;
    if (hr == S_OK && IsUntitled(name)) OwnUntitled()[keyPath] = *settings;
    return hr;
}

HRESULT LoadStoredTemplate(IQvRenderFileClass* rendererClass, IStream* stream, const std::string& name) {
    ComPtr<IStream> target = ComPtr<IStream>::Adopt(stream);
    SavedSettings settings;
    if (const HRESULT hr = ReadStoredTemplate(rendererClass, name, &settings); FAILED(hr)) return hr;
    if (!target) {
        if (const HRESULT hr = CreateStreamOnHGlobal(nullptr, TRUE, target.Out()); FAILED(hr)) return hr;
    }
    ULONG written = 0;
    if (FAILED(target->Write(settings.data(), static_cast<ULONG>(settings.size()), &written))) return QV_E_WRITE;
    target->Seek(0, STREAM_SEEK_SET, nullptr);
    return guarded(PlugInPlace, [&] { return rendererClass->LoadSettings(target.Get()); });
}

HRESULT SaveStoredTemplate(IQvRenderFileClass* rendererClass, IStream* stream) {
    std::string keyPath;
    if (const HRESULT hr = KeyPath(rendererClass, &keyPath); FAILED(hr)) return hr;
    ComPtr<IStream> target(stream);
    if (!target) {
        if (const HRESULT hr = CreateStreamOnHGlobal(nullptr, TRUE, target.Out()); FAILED(hr)) return hr;
    }
    SavedSettings settings;
    if (const HRESULT hr = rendererClass->SaveSettings(target.Get(), TRUE); FAILED(hr)) return hr;
    if (const HRESULT hr = ReadWholeStream(target.Get(), &settings); FAILED(hr)) return hr;

    const std::string name = FromWide(TextInSettings(settings, SavedNameOffset));
    const HRESULT hr = Store(keyPath, name, settings);
    if (!IsUntitled(name)) return hr;
    OwnUntitled()[keyPath] = settings;  // also while the home disk is full: scripts open, and films are converted
    return S_OK;
}

HRESULT DeleteStoredTemplate(IQvRenderFileClass* rendererClass, const std::string& name) {
    std::string keyPath;
    if (const HRESULT hr = KeyPath(rendererClass, &keyPath); FAILED(hr)) return hr;
    if (IsUntitled(name)) OwnUntitled().erase(keyPath);
    const UniqueKey key = OpenKey(HKEY_CURRENT_USER, keyPath);
    if (!key) return QV_E_NOTFOUND;
    if (RegQueryValueEx(key.get(), name.c_str(), nullptr, nullptr, nullptr, nullptr) != ERROR_SUCCESS) return S_OK;
    return DeleteSettings(Templates, key.get(), name) == ERROR_SUCCESS ? S_OK : QV_E_NOTFOUND;
}

HRESULT ListStoredTemplates(IQvRenderFileClass* rendererClass, std::vector<std::string>* names) {
    names->clear();
    std::string keyPath;
    if (const HRESULT hr = KeyPath(rendererClass, &keyPath); FAILED(hr)) return hr;
    const HRESULT hr = ListNames(keyPath, names);
    if (!OwnUntitled().contains(keyPath) || std::ranges::any_of(*names, IsUntitled)) return hr;
    names->push_back(KernelText(UntitledText));
    return S_OK;
}
