#include "kernel/fileio/settings_store.h"

#include <algorithm>
#include <cstring>

#include "kernel/runtime/path.h"
#include "kernel/runtime/registry.h"
#include "kernel/runtime/results.h"
#include "platform/base/replacement_file.h"
#include "platform/base/text.h"

namespace {

constexpr char LocationValue[] = "DefLocation";
constexpr LONGLONG LargestFile = 64 << 20;
constexpr std::size_t LongestFileName = 200;  ///< in bytes, with room for a number and the extension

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

/// The file that a value names; empty when the data lies in the registry itself.
std::string FileOf(const SettingsPlace& place, HKEY key, const std::string& valueName) {
    Value value;
    if (!ReadValue(key, valueName, &value) || value.type != REG_SZ) return "";
    const std::string path = value.Text(), extension = place.extension;
    const bool isOurs =
        path.size() > extension.size() && EqualNoCase(path.substr(path.size() - extension.size()), extension);
    return isOurs ? PresentPath(path) : "";
}

bool IsControl(char character) { return static_cast<BYTE>(character) < ' ' || character == '\x7F'; }

/// "a/b" and "a:b" are two names, and two files. Names may be longer than those of files, and hold pasted tabs.
std::string NewFileFor(const SettingsPlace& place, const std::string& folder, const std::string& name) {
    std::string file = name.substr(0, CutAtCharacter(name, LongestFileName));
    QvValidateFileName(file.data(), TRUE);
    std::ranges::replace_if(file, IsControl, '_');
    std::string path = folder + '\\' + file + place.extension;
    for (int number = 2; QvDoesFileExist(path.c_str()); ++number)
        path = folder + '\\' + file + ' ' + std::to_string(number) + place.extension;
    return path;
}

HRESULT WriteSettingsFile(const std::string& path, const SavedSettings& settings) {
    ReplacementFile file(path);
    if (!file) return FileFailure(QV_E_WRITE);
    const bool isWhole =
        WriteFile(file.get(), settings.data(), static_cast<DWORD>(settings.size()), nullptr, nullptr) && file.Commit();
    return isWhole ? S_OK : FileFailure(QV_E_WRITE);
}

HRESULT ReadSettingsFile(const std::string& path, SavedSettings* settings) {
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

}  // namespace

HRESULT SetSettingsFolder(const SettingsPlace& place, LPCSTR folder) {
    const UniqueKey key = CreateKey(HKEY_CURRENT_USER, place.key);
    const bool isStored =
        key && RegSetValueEx(key.get(), LocationValue, 0, REG_EXPAND_SZ, reinterpret_cast<const BYTE*>(folder),
                             static_cast<DWORD>(std::strlen(folder) + 1)) == ERROR_SUCCESS;
    if (!isStored) return S_FALSE;
    char expanded[MAX_PATH_UTF8];
    if (GetSettingsFolder(place, expanded, sizeof expanded) == S_OK) QvCreateDirectory(expanded, nullptr);
    return S_OK;
}

HRESULT GetSettingsFolder(const SettingsPlace& place, LPSTR folder, DWORD size) {
    const UniqueKey key = CreateKey(HKEY_CURRENT_USER, place.key);
    Value value;
    const bool isKnown = key && ReadValue(key.get(), LocationValue, &value) && value.type == REG_EXPAND_SZ;
    if (!isKnown) return S_FALSE;
    const DWORD length = ExpandEnvironmentStrings(value.Text().c_str(), folder, size);
    return length > 0 && length <= size ? S_OK : S_FALSE;
}

std::string SettingsFolder(const SettingsPlace& place) {
    char folder[MAX_PATH_UTF8] = "";
    if (GetSettingsFolder(place, folder, sizeof folder) == S_OK && IsFolder(folder)) {
        QvAddSlashToPathName(folder, sizeof folder);
        return folder;
    }
    const std::string usual = FromNativePath(DataFolder()) + '\\' + place.usualFolder + '\\';
    SetSettingsFolder(place, usual.c_str());
    return usual;
}

HRESULT ReadSettings(HKEY key, const std::string& valueName, SavedSettings* settings) {
    Value value;
    if (!ReadValue(key, valueName, &value)) return QV_E_NOTFOUND;
    if (value.type == REG_SZ) return ReadSettingsFile(PresentPath(value.Text()), settings);
    if (value.type != REG_BINARY) return E_UNEXPECTED;
    *settings = std::move(value.data);
    return S_OK;
}

HRESULT WriteSettings(const SettingsPlace& place, HKEY key, const std::string& valueName, const std::string& subFolder,
                      const std::string& name, const SavedSettings& settings,
                      const std::vector<RegistryValue>& others) {
    const auto store = [&](DWORD type, const void* data, std::size_t size) {
        std::vector<RegistryValue> values = others;
        values.push_back({key, valueName, type, std::string(static_cast<const char*>(data), size)});
        if (RegSetValues(values) != ERROR_SUCCESS) return S_FALSE;
        RegFlushKey(key);  // the user has just made them, and they outlive a power failure as well
        return S_OK;
    };
    const std::string oldFile = FileOf(place, key, valueName);
    if (settings.size() <= place.largestInRegistry) {
        const HRESULT hr = store(REG_BINARY, settings.data(), settings.size());
        if (hr == S_OK) DeleteUnusedFile(oldFile);
        return hr;
    }
    const std::string folder = SettingsFolder(place) + subFolder;
    if (!QvCreateDirectory(folder.c_str(), nullptr)) return QV_E_CREATE;
    // A file that takes the place of the old one would be new before the other values are.
    const bool isNew = oldFile.empty() || !others.empty();
    const std::string path = isNew ? NewFileFor(place, folder, name) : oldFile;
    if (const HRESULT hr = WriteSettingsFile(path, settings); FAILED(hr)) return hr;
    const HRESULT hr = store(REG_SZ, path.c_str(), path.size() + place.endsPaths);
    if (hr != S_OK && isNew)
        DeleteFile(path.c_str());
    else if (oldFile != path)  // which another program may have made free meanwhile
        DeleteUnusedFile(oldFile);
    return hr;
}

LONG DeleteSettings(const SettingsPlace& place, HKEY key, const std::string& valueName) {
    const std::string file = FileOf(place, key, valueName);
    const LONG error = RegDeleteValue(key, valueName.c_str());
    if (error == ERROR_SUCCESS) DeleteUnusedFile(file);
    return error;
}

std::string PresentPath(const std::string& path) {
    if (path.empty() || QvDoesFileExist(path.c_str())) return path;
    const std::string data = FromNativePath(DataFolder());
    for (std::size_t tail = path.find('\\'); tail != std::string::npos; tail = path.find('\\', tail + 1)) {
        const std::string here = data + path.substr(tail);
        if (QvDoesFileExist(here.c_str())) return here;
    }
    return path;
}

bool DeleteUnusedFile(const std::string& path) {
    return !path.empty() && RegFlushKey(HKEY_CURRENT_USER) == ERROR_SUCCESS && DeleteFile(path.c_str());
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
