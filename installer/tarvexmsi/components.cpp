#include "installer/tarvexmsi/actions.h"
#include "installer/tarvexmsi/msi_data.h"
#include "platform/base/file.h"
#include "platform/base/module.h"

// Components of the system that the products need, and the maker's settings, which are put aside while somebody else's
// set-up runs.

namespace {

constexpr char Hidden[] = "Copy of QUORVANE";
constexpr char Products[] = "Quorvane";
/// On a copy of the settings that isn't whole yet, or that has been restored: the settings themselves hold everything.
constexpr char Obsolete[] = "Obsolete";

enum class Present { Keep, Replace };

/// Copies a key with all that is in it. After a failure the keys that the copy has made are gone again.
bool CopyTree(HKEY source, HKEY parent, const std::string& name, Present present) {
    HKEY created = nullptr;
    DWORD disposition = 0;
    if (RegCreateKeyEx(parent, name.c_str(), 0, nullptr, 0, KEY_ALL_ACCESS, nullptr, &created, &disposition) !=
        ERROR_SUCCESS)
        return false;
    UniqueKey target(created);
    std::vector<RegistryValue> values = ValuesOf(source);
    if (present == Present::Keep)
        std::erase_if(values, [&](const RegistryValue& value) {
            return RegQueryValueEx(created, value.name.c_str(), nullptr, nullptr, nullptr, nullptr) == ERROR_SUCCESS;
        });
    for (RegistryValue& value : values) value.key = created;
    bool isCopied = values.empty() || RegSetValues(values) == ERROR_SUCCESS;
    for (const std::string& subKey : SubKeysOf(source)) {
        if (!isCopied) break;
        const UniqueKey next = OpenKey(source, subKey);
        isCopied = next && CopyTree(next.get(), created, subKey, present);
    }
    target.reset();
    if (!isCopied && disposition == REG_CREATED_NEW_KEY) QvMsiLib_DeleteKeyTree(parent, name);
    return isCopied;
}

bool IsObsolete(HKEY software) {
    const UniqueKey copy = OpenKey(software, Hidden);
    DWORD ignored = 0;
    return copy && LoadNumber(copy.get(), Obsolete, &ignored);
}

/// Copies the settings aside. A copy that an interrupted set-up has left holds the user's settings, and what the
/// program has written meanwhile are new defaults.
bool PutAside(HKEY software) {
    const UniqueKey settings = OpenKey(software, Products);
    if (!settings) return false;
    if (IsObsolete(software) && !QvMsiLib_DeleteKeyTree(software, Hidden)) return false;
    if (OpenKey(software, Hidden)) return CopyTree(settings.get(), software, Hidden, Present::Keep);
    UniqueKey copy = CreateKey(software, Hidden);
    if (copy && SaveNumber(copy.get(), Obsolete, 1) && CopyTree(settings.get(), software, Hidden, Present::Replace) &&
        RegDeleteValue(copy.get(), Obsolete) == ERROR_SUCCESS && RegFlushKey(copy.get()) == ERROR_SUCCESS)
        return true;
    copy.reset();
    QvMsiLib_DeleteKeyTree(software, Hidden);
    return false;
}

bool PutBack(HKEY software) {
    const UniqueKey copy = OpenKey(software, Hidden);
    return copy && CopyTree(copy.get(), software, Products, Present::Replace) && SaveNumber(copy.get(), Obsolete, 1) &&
           RegFlushKey(copy.get()) == ERROR_SUCCESS;
}

std::string CurrentFolder() {
    std::string folder(32768, '\0');
    folder.resize(GetCurrentDirectory(static_cast<DWORD>(folder.size()), folder.data()));
    return folder;
}

std::string VersionStatus(const std::string& library) {
    using GetVersion = int (*)(DWORD * version, DWORD * revision);
    const HMODULE module = Exists(library) ? LoadLibrary(library.c_str()) : nullptr;
    const auto getVersion =
        module ? reinterpret_cast<GetVersion>(GetProcAddress(module, "DirectXSetupGetVersion")) : nullptr;
    DWORD version = 0, revision = 0;
    const int answer = getVersion ? getVersion(&version, &revision) : -1;
    if (module) FreeLibrary(module);
    if (answer != 0 && answer != 1) return "NOVERSIONINFO";
    constexpr DWORD Version8 = 0x00040008, Revision = 400;
    return version < Version8 || (version == Version8 && revision < Revision) ? "INSTALL" : "OK";
}

}  // namespace

extern "C" {

UINT QvMsiLib_DXMedia8Detect(MSIHANDLE session) {
    const std::string source = Property(session, "SOURCEDIR");
    if (source.empty()) return MsiSetPropertyA(session, "DX8STATUS", "NOVERSIONINFO");
    const std::string folder = Property(session, "Dx8Folder");
    const std::string setUp = (folder.empty() ? source : source + '\\' + folder) + "\\dsetup32.dll";
    MsiSetPropertyA(session, "DXMEDIA8INSTALLER", Exists(setUp) ? "PRESENT" : "ABSENT");
    return MsiSetPropertyA(session, "DX8STATUS", VersionStatus(source + "\\dsetup.dll").c_str());
}

UINT QvMsiLib_DXMediaLocalInstall(MSIHANDLE session) {
    constexpr char Status[] = "QvDxMediaInstallerStatus";
    const std::string installer = CurrentFolder() + "\\dxmedia.exe";
    if (!Exists(installer)) return MsiSetPropertyA(session, Status, "ABSENT");
    const DWORD code = QvMsiLib_RunAndWait('"' + installer + "\" -NQ -id:{347954D4-13E1-11d3-B4CD-00C04F79851B}");
    const UINT error = MsiSetPropertyA(session, Status, code == 0 ? "OK" : code == RestartNeeded ? "REBOOT" : "ABSENT");
    if (error != ERROR_SUCCESS)
        ShowBox(
            "There was an unrecoverable error while trying to install the DxMedia runtime drivers.  Please check your "
            "system and try to reinstall this application.",
            "Installation Error!");
    return error;
}

UINT QvMsiLib_COMCTLInstall(MSIHANDLE) {
    const std::string update = SystemProgram("50comupd.exe");
    if (Exists(update.substr(1, update.size() - 2))) QvMsiLib_RunAndWait(update + " /r:n /q:a");
    return ERROR_SUCCESS;
}

UINT QvMsiLib_RegisterATL(MSIHANDLE) {
    const std::string library = SystemProgram("atl.dll");
    if (QvMsiLib_RegisterServer(library.substr(1, library.size() - 2))) return ERROR_SUCCESS;
    ShowBox(
        "Could not register \"atl.dll\", a required component of this installation.  Please check your system and try "
        "to reinstall this application.",
        "Installation Error!");
    return ERROR_INSTALL_FAILURE;
}

/// The drivers are those of another system.
UINT QvMsiLib_RegisterASF(MSIHANDLE) {
    ShowBox(
        "Could not register the \"ASF codec\", a recommended component of this installation.  It's recommended that "
        "you try to reinstall this application.",
        "Installation Warning!");
    return ERROR_SUCCESS;
}

UINT QvMsiLib_HideQvHive(MSIHANDLE) {
    const UniqueKey software = OpenKey(HKEY_LOCAL_MACHINE, "Software");
    if (software && PutAside(software.get())) QvMsiLib_DeleteKeyTree(software.get(), Products);
    return ERROR_SUCCESS;
}

UINT QvMsiLib_RestoreQvHive(MSIHANDLE) {
    const UniqueKey software = OpenKey(HKEY_LOCAL_MACHINE, "Software");
    if (software && (IsObsolete(software.get()) || PutBack(software.get())))
        QvMsiLib_DeleteKeyTree(software.get(), Hidden);
    return ERROR_SUCCESS;
}

/// Each user has a registry of his own, and it stays his.
UINT QvMsiLib_SetFullRegPerm(MSIHANDLE) { return ERROR_SUCCESS; }
}
