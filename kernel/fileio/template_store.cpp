#include "kernel/fileio/template_store.h"

#include <algorithm>
#include <cstring>

#include "kernel/fileio/render_settings.h"
#include "kernel/runtime/path.h"
#include "kernel/runtime/registry.h"
#include "kernel/runtime/results.h"
#include "platform/base/replacement_file.h"
#include "platform/base/text.h"

namespace {

constexpr char TemplatesKey[] = "Software\\Quorvane\\FileIO\\Templates";
constexpr char LocationValue[] = "DefLocation";
constexpr char TemplateExtension[] = ".qvt";
constexpr DWORD LargestInRegistry = 1024;
constexpr LONGLONG LargestFile = 64 << 20;

HRESULT KeyPath(IQvRenderFileClass* rendererClass, std::string* path) {
    if (!rendererClass) return E_POINTER;
    CLSID clsid{};
    const HRESULT hr = rendererClass->GetClassID(&clsid);
    *path = std::string(TemplatesKey) + '\\' + BracedGuid(clsid);
    return hr;
}

HRESULT OpenTemplates(IQvRenderFileClass* rendererClass, UniqueKey* key) {
    std::string path;
    if (const HRESULT hr = KeyPath(rendererClass, &path); FAILED(hr)) return hr;
    *key = OpenKey(HKEY_CURRENT_USER, path);
    return *key ? S_OK : QV_E_NOTFOUND;
}

struct Value {
    DWORD type = REG_NONE;
    std::vector<BYTE> data;

    std::string Text() const {
        return {reinterpret_cast<const char*>(data.data()),
                strnlen(reinterpret_cast<const char*>(data.data()), data.size())};
    }
};

bool ReadValue(HKEY key, const std::string& name, Value* value) {
    DWORD size = 0;
    if (RegQueryValueEx(key, name.c_str(), nullptr, &value->type, nullptr, &size) != ERROR_SUCCESS) return false;
    value->data.resize(size);
    return RegQueryValueEx(key, name.c_str(), nullptr, &value->type, value->data.data(), &size) == ERROR_SUCCESS;
}

/// Ends with a backslash. The user may have moved it; a folder that is gone is made anew in the usual place.
std::string TemplateLocation() {
    const UniqueKey key = CreateKey(HKEY_CURRENT_USER, TemplatesKey);
    Value value;
    char folder[MAX_PATH] = "";
    if (key && ReadValue(key.get(), LocationValue, &value) && value.type == REG_EXPAND_SZ &&
        ExpandEnvironmentStrings(value.Text().c_str(), folder, sizeof folder) <= sizeof folder && IsFolder(folder)) {
        QvAddSlashToPathName(folder, sizeof folder);
        return folder;
    }
    const std::string usual = FromNativePath(DataFolder()) + "\\File Templates\\";
    QvCreateDirectory(usual.c_str(), nullptr);
    if (key)
        RegSetValueEx(key.get(), LocationValue, 0, REG_EXPAND_SZ, reinterpret_cast<const BYTE*>(usual.c_str()),
                      static_cast<DWORD>(usual.size() + 1));
    return usual;
}

bool IsTemplateFile(const std::string& path) {
    return path.size() > 4 && EqualNoCase(path.substr(path.size() - 4), TemplateExtension);
}

/// The file of a stored template; empty when it lies in the registry itself.
std::string FileOf(HKEY key, const std::string& name) {
    Value value;
    const bool isFile = ReadValue(key, name, &value) && value.type == REG_SZ && IsTemplateFile(value.Text());
    return isFile ? value.Text() : "";
}

/// "a/b" and "a:b" are two templates, and two files.
std::string NewFileFor(const std::string& folder, const std::string& name) {
    std::string file = name;
    QvValidateFileName(file.data(), TRUE);
    std::string path = folder + '\\' + file + TemplateExtension;
    for (int number = 2; QvDoesFileExist(path.c_str()); ++number)
        path = folder + '\\' + file + ' ' + std::to_string(number) + TemplateExtension;
    return path;
}

HRESULT WriteTemplateFile(const std::string& path, const SavedSettings& settings) {
    ReplacementFile file(path);
    if (!file) return FileFailure(QV_E_CREATE);
    const bool isWhole =
        WriteFile(file.get(), settings.data(), static_cast<DWORD>(settings.size()), nullptr, nullptr) && file.Commit();
    return isWhole ? S_OK : FileFailure(QV_E_WRITE);
}

HRESULT ReadTemplateFile(const std::string& path, SavedSettings* settings) {
    const UniqueFile file(CreateFile(path.c_str(), GENERIC_READ, FILE_SHARE_READ, nullptr, OPEN_EXISTING,
                                     FILE_ATTRIBUTE_NORMAL, nullptr));
    if (!file) return QV_E_OPEN;
    const LONGLONG size = GetFileSize64(file.get());
    if (size < 0 || size > LargestFile) return QV_E_FORMAT;
    settings->resize(static_cast<std::size_t>(size));
    DWORD read = 0;
    return ReadFile(file.get(), settings->data(), static_cast<DWORD>(size), &read, nullptr) && read == size ? S_OK
                                                                                                            : QV_E_READ;
}

HRESULT ReadWholeStream(IStream* stream, SavedSettings* settings) {
    ULONGLONG size = 0;
    if (const HRESULT hr = stream->Seek(0, STREAM_SEEK_CUR, &size); FAILED(hr)) return hr;
    settings->resize(size);
    ULONG read = 0;
    stream->Seek(0, STREAM_SEEK_SET, nullptr);
    const HRESULT hr = stream->Read(settings->data(), static_cast<ULONG>(size), &read);
    stream->Seek(0, STREAM_SEEK_SET, nullptr);
    return FAILED(hr) || read != size ? QV_E_READ : S_OK;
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
    UniqueKey key;
    if (const HRESULT hr = OpenTemplates(rendererClass, &key); FAILED(hr)) return hr;
    Value value;
    if (!ReadValue(key.get(), name, &value) || value.data.size() < 2) return E_UNEXPECTED;
    if (value.type == REG_SZ) return ReadTemplateFile(value.Text(), settings);
    if (value.type != REG_BINARY) return E_UNEXPECTED;
    *settings = std::move(value.data);
    return S_OK;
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
    return rendererClass->LoadSettings(target.Get());
}

HRESULT SaveStoredTemplate(IQvRenderFileClass* rendererClass, IStream* stream) {
    std::string keyPath;
    if (const HRESULT hr = KeyPath(rendererClass, &keyPath); FAILED(hr)) return hr;
    const UniqueKey key = CreateKey(HKEY_CURRENT_USER, keyPath);
    if (!key) return QV_E_NOTFOUND;
    ComPtr<IStream> target(stream);
    if (!target) {
        if (const HRESULT hr = CreateStreamOnHGlobal(nullptr, TRUE, target.Out()); FAILED(hr)) return hr;
    }
    SavedSettings settings;
    if (const HRESULT hr = rendererClass->SaveSettings(target.Get(), TRUE); FAILED(hr)) return hr;
    if (const HRESULT hr = ReadWholeStream(target.Get(), &settings); FAILED(hr)) return hr;

    const std::string name = FromWide(TextInSettings(settings, SavedNameOffset));
    const auto store = [&](DWORD type, const void* data, std::size_t size) {
        return RegSetValueEx(key.get(), name.c_str(), 0, type, static_cast<const BYTE*>(data),
                             static_cast<DWORD>(size)) == ERROR_SUCCESS
                   ? S_OK
                   : S_FALSE;
    };
    const std::string oldFile = FileOf(key.get(), name);
    if (settings.size() <= LargestInRegistry) {
        const HRESULT hr = store(REG_BINARY, settings.data(), settings.size());
        if (hr == S_OK && !oldFile.empty()) DeleteFile(oldFile.c_str());
        return hr;
    }

    const std::string folder = TemplateLocation() + keyPath.substr(sizeof TemplatesKey);
    if (!QvCreateDirectory(folder.c_str(), nullptr)) return QV_E_CREATE;
    const std::string path = oldFile.empty() ? NewFileFor(folder, name) : oldFile;
    if (const HRESULT hr = WriteTemplateFile(path, settings); FAILED(hr)) return hr;
    return store(REG_SZ, path.c_str(), path.size() + 1);
}

HRESULT DeleteStoredTemplate(IQvRenderFileClass* rendererClass, const std::string& name) {
    UniqueKey key;
    if (const HRESULT hr = OpenTemplates(rendererClass, &key); FAILED(hr)) return hr;
    Value value;
    if (!ReadValue(key.get(), name, &value)) return S_OK;
    if (const std::string file = FileOf(key.get(), name); !file.empty()) DeleteFile(file.c_str());
    return RegDeleteValue(key.get(), name.c_str()) == ERROR_SUCCESS ? S_OK : QV_E_NOTFOUND;
}

HRESULT ListStoredTemplates(IQvRenderFileClass* rendererClass, std::vector<std::string>* names) {
    names->clear();
    UniqueKey key;
    if (const HRESULT hr = OpenTemplates(rendererClass, &key); FAILED(hr)) return hr;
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
