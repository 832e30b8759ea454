#include "installer/tarvexmsi/actions.h"

#include <algorithm>

#include "installer/tarvexmsi/msi_data.h"
#include "platform/base/file.h"
#include "platform/base/module.h"
#include "platform/base/text.h"
#include "platform/base/thread.h"
#include "platform/com/com.h"
#include "platform/shell/open_document.h"
#include "platform/window/dialog.h"

namespace {

using Worker = UINT (*)(const ProductInfo& product, MSIHANDLE session, const std::string& item);

struct OperationRow {
    ListOperation operation;
    Worker worker;
    bool needsProduct = false;
    bool hasResult = false;
};
constexpr OperationRow Operations[] = {
    {AddReferences, AddReferenceBits, true},
    {RemoveReferences, RemoveReferenceBits, true},
    {AddPlugIn, AddPlugInFeature, false, true},
    {AddOwnPlugIn, AddPlugInFeature, false, true},
    {RemovePlugIn, RemovePlugInFeature, false, true},
    {RemoveOwnPlugIn, RemoveOwnPlugInFeature},
    {FindPlugIn, PointAtInstalledPlugIn},
    {AddToPool, AddProductToPool},
    {RemoveFromPool, RemoveProductFromPool},
    {SaveExtension, SaveExtensionDefault},
    {RestoreExtension, RestoreExtensionDefault},
};

UINT RunOperation(int operation, MSIHANDLE session, const std::string& item) {
    const auto row = std::find_if(std::begin(Operations), std::end(Operations),
                                  [&](const OperationRow& candidate) { return candidate.operation == operation; });
    if (row == std::end(Operations)) return FAILED_OPERATION;
    const LONGLONG appId = LeadingNumber(ItemProperty(session, item, "appID"));
    if (row->needsProduct && appId <= 0) return ERROR_SUCCESS;
    const UINT result = row->worker(QvMsiLib_GetProductInfo(static_cast<LONG>(appId)), session, item);
    return row->hasResult ? result : ERROR_SUCCESS;
}

/// Actions with one list answer with the result of reading it.
UINT RunList(MSIHANDLE session, LPCSTR property, ListOperation operation) {
    std::string list;
    if (const UINT error = ReadProperty(session, property, &list)) return error;
    QvMsiLib_RunListOperation(session, list, operation, false);
    return ERROR_SUCCESS;
}

class WaitCursor {
public:
    WaitCursor() : previous_(SetCursor(LoadCursor(nullptr, MAKEINTRESOURCE(IDC_WAIT)))) {}
    ~WaitCursor() { SetCursor(previous_); }
    WaitCursor(const WaitCursor&) = delete;
    WaitCursor& operator=(const WaitCursor&) = delete;

private:
    HCURSOR previous_;
};

constexpr char OwnPlugInList[] = "QvListPluginFeaturesOrlin";
constexpr char PlugInList[] = "QvListPluginFeatures";

}  // namespace

UINT QvMsiLib_RunListOperation(MSIHANDLE session, const std::string& list, int operation, bool stopAtFailure) {
    for (const std::string& item : Split(list, ',')) {
        const UINT result = RunOperation(operation, session, item);
        if (stopAtFailure && result != ERROR_SUCCESS) return result;
    }
    return ERROR_SUCCESS;
}

FeatureAction QvMsiLib_GetFeatureAction(MSIHANDLE session, const std::string& feature) {
    INSTALLSTATE installed = INSTALLSTATE_UNKNOWN, requested = INSTALLSTATE_UNKNOWN;
    if (MsiGetFeatureStateA(session, feature.c_str(), &installed, &requested) != ERROR_SUCCESS)
        return FeatureAction::None;
    const auto isThere = [](INSTALLSTATE state) {
        return state == INSTALLSTATE_LOCAL || state == INSTALLSTATE_SOURCE || state == INSTALLSTATE_DEFAULT;
    };
    if (requested == INSTALLSTATE_ADVERTISED || requested == INSTALLSTATE_ABSENT) return FeatureAction::Remove;
    if (!isThere(requested)) return FeatureAction::None;
    return isThere(installed) ? FeatureAction::Reinstall : FeatureAction::Install;
}

DWORD QvMsiLib_RunAndWait(const std::string& commandLine) {
    const WaitCursor cursor;
    STARTUPINFO startup{.cb = sizeof startup};
    PROCESS_INFORMATION process{};
    std::string arguments = commandLine;
    if (!CreateProcess(nullptr, arguments.data(), nullptr, nullptr, FALSE, 0, nullptr, nullptr, &startup, &process))
        return FAILED_OPERATION;
    DWORD code = FAILED_OPERATION;
    WaitForSingleObject(process.hProcess, INFINITE);
    GetExitCodeProcess(process.hProcess, &code);
    CloseHandle(process.hThread);
    CloseHandle(process.hProcess);
    return code;
}

bool QvMsiLib_RegisterServer(const std::string& file) {
    OleInitialize(nullptr);
    HRESULT hr = E_FAIL;
    if (const HMODULE module = LoadLibrary(file.c_str())) {
        if (const auto call = reinterpret_cast<DLLREGISTERSERVER>(GetProcAddress(module, "DllRegisterServer")))
            hr = call();
        FreeLibrary(module);
    }
    OleUninitialize();
    return SUCCEEDED(hr);
}

std::string SystemProgram(const std::string& name) {
    std::string folder(32768, '\0');
    folder.resize(GetSystemDirectory(folder.data(), static_cast<UINT>(folder.size())));
    return '"' + folder + '\\' + name + '"';
}

bool QvMsiLib_MsiexecUnregister(const std::string& path) {
    return QvMsiLib_RunAndWait(SystemProgram("msiexec") + " /z \"" + path + '"') == 0;
}

std::string ServerPath(const std::string& clsid) {
    if (clsid.empty()) return {};
    const std::string path = LoadText(HKEY_CLASSES_ROOT, "CLSID\\" + clsid + "\\InprocServer32", "");
    if (path.empty() || !FolderOf(path).empty()) return path;
    const HMODULE module = LoadLibrary(path.c_str());
    if (!module) return {};
    std::string found(32768, '\0');
    found.resize(GetModuleFileName(module, found.data(), static_cast<DWORD>(found.size())));
    FreeLibrary(module);
    return found;
}

bool QvMsiLib_DeleteKeyTree(HKEY key, const std::string& subKey) {
    if (subKey.find_first_not_of('\\') == std::string::npos) return false;
    const LONG error = QvRegDeleteKey(key, subKey.c_str());
    return error == ERROR_SUCCESS || error == ERROR_FILE_NOT_FOUND;
}

bool DeleteFileOf(const std::string& path) {
    const bool isFull = path.size() > 3 && path[1] == ':' && path[2] == '\\' && path.back() != '\\';
    return isFull && (!Exists(path) || DeleteFile(path.c_str()));
}

bool HasContent(HKEY key, const std::string& subKey) {
    const UniqueKey opened = OpenKey(key, subKey);
    if (!opened) return false;
    if (!ValuesOf(opened.get()).empty()) return true;
    const std::vector<std::string> subKeys = SubKeysOf(opened.get());
    return std::any_of(subKeys.begin(), subKeys.end(),
                       [&](const std::string& name) { return HasContent(opened.get(), name); });
}

std::vector<RegistryValue> ValuesOf(HKEY key) {
    DWORD longestName = 0, longestData = 0;
    RegQueryInfoKey(key, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, &longestName, &longestData,
                    nullptr, nullptr);
    std::vector<RegistryValue> values;
    std::string name(longestName + 1, '\0'), data(longestData + 1, '\0');
    for (DWORD index = 0;; ++index) {
        DWORD nameSize = static_cast<DWORD>(name.size()), size = static_cast<DWORD>(data.size()), type = REG_NONE;
        if (RegEnumValue(key, index, name.data(), &nameSize, nullptr, &type, reinterpret_cast<BYTE*>(data.data()),
                         &size) != ERROR_SUCCESS)
            return values;
        values.push_back({key, name.c_str(), type, data.substr(0, size)});
    }
}

std::vector<std::string> SubKeysOf(HKEY key) {
    DWORD longest = 0;
    RegQueryInfoKey(key, nullptr, nullptr, nullptr, nullptr, &longest, nullptr, nullptr, nullptr, nullptr, nullptr,
                    nullptr);
    std::vector<std::string> names;
    std::string name(longest + 1, '\0');
    for (DWORD index = 0; RegEnumKey(key, index, name.data(), static_cast<DWORD>(name.size())) == ERROR_SUCCESS;
         ++index)
        names.emplace_back(name.c_str());
    return names;
}

bool LoadNumber(HKEY key, const std::string& name, DWORD* number) {
    DWORD type = REG_NONE, size = sizeof *number;
    return RegQueryValueEx(key, name.c_str(), nullptr, &type, reinterpret_cast<BYTE*>(number), &size) ==
               ERROR_SUCCESS &&
           type == REG_DWORD;
}

bool SaveNumber(HKEY key, const std::string& name, DWORD number) {
    return RegSetValueEx(key, name.c_str(), 0, REG_DWORD, reinterpret_cast<const BYTE*>(&number), sizeof number) ==
           ERROR_SUCCESS;
}

std::string FolderOf(const std::string& path) { return path.substr(0, path.find_last_of(":\\") + 1); }

bool Exists(const std::string& path) {
    return !path.empty() && GetFileAttributes(path.c_str()) != INVALID_FILE_ATTRIBUTES;
}

void ShowBox(LPCSTR text, LPCSTR caption) { MessageBox(nullptr, text, caption, MB_TOPMOST); }

BOOL DllMain(HINSTANCE, DWORD, void*) { return TRUE; }

extern "C" {

UINT QvMsiLib_SetRefcountedKeys(MSIHANDLE session) { return RunList(session, "QvListOrlin2Product", AddReferences); }
UINT QvMsiLib_RemoveRefcountedKeys(MSIHANDLE session) {
    return RunList(session, "QvListOrlin2Product", RemoveReferences);
}
UINT QvMsiLib_PopulateRegPool(MSIHANDLE session) { return RunList(session, "QvRegPoolProduct", AddToPool); }
UINT QvMsiLib_RemoveFromPool(MSIHANDLE session) { return RunList(session, "QvRegPoolProduct", RemoveFromPool); }
UINT QvMsiLib_SaveOldExtension(MSIHANDLE session) { return RunList(session, "QvAppExt", SaveExtension); }
UINT QvMsiLib_RestoreOldExtension(MSIHANDLE session) { return RunList(session, "QvAppExt", RestoreExtension); }

UINT QvMsiLib_PopulatePluginKeys(MSIHANDLE session) {
    const bool isRead = RunList(session, OwnPlugInList, AddOwnPlugIn) == ERROR_SUCCESS &&
                        RunList(session, PlugInList, AddPlugIn) == ERROR_SUCCESS;
    return isRead ? ERROR_SUCCESS : ERROR_INSTALL_FAILURE;
}

UINT QvMsiLib_RemovePluginKeys(MSIHANDLE session) {
    RunList(session, OwnPlugInList, RemoveOwnPlugIn);
    if (RunList(session, PlugInList, RemovePlugIn) != ERROR_SUCCESS)
        ShowBox(
            "There was a problem removing some components of your application.  Some components may remain on your "
            "system.",
            "Installation Error!");
    return ERROR_SUCCESS;
}

UINT QvMsiLib_CheckForExistingPlugin(MSIHANDLE session) {
    // Those of one list are found whatever becomes of the other.
    const UINT own = RunList(session, OwnPlugInList, FindPlugIn), others = RunList(session, PlugInList, FindPlugIn);
    if (own != ERROR_SUCCESS || others != ERROR_SUCCESS)
        ShowBox(
            "Could not properly determine the location of one or more existing shared components.\nIt's recommended "
            "that you cancel this installation and try to reinstall this application.",
            "Installation Warning!");
    return ERROR_SUCCESS;
}

UINT QvMsiLib_ShellExecuteOpen(MSIHANDLE session) {
    std::string object;
    const UINT error = ReadProperty(session, "QvShellExecuteOpenObject", &object);
    if (!object.empty()) ShellExecute(nullptr, "open", object.c_str(), nullptr, nullptr, SW_SHOWNORMAL);
    return error;
}
}
