#include "app/shell/plugin_setup.h"

#include "app/preferences.h"
#include "kernel/fileio/plugin_registry.h"
#include "kernel/runtime/path.h"
#include "kernel/runtime/registry.h"
#include "platform/base/file.h"
#include "platform/base/module.h"
#include "platform/base/text.h"

namespace {

struct DeliveredPlugIn {
    const char* module;
    const char* clsid;  ///< that it registers last: with it all are there
};
constexpr DeliveredPlugIn DeliveredPlugIns[] = {
    {"ondrel.so", "{D6C9703A-3257-11D4-8B2F-00AA006BA2BA}"},
    {"pexolin.so", "{C70B096E-3E7E-4F62-8E1A-00AA006BA2BA}"},
    {"mirvane.so", "{DDDB20E0-9EAE-11D3-BB2E-00AA006BA2BA}"},
    {"tarvexfx.so", "{236EEB2D-C7A6-4C79-9CBA-00AA006BA2BA}"},
};

constexpr HRESULT NoRoomForSettings = MakeHresult(0x80070000 | ERROR_DISK_FULL);

std::string RegisteredPath(const std::string& clsid) {
    const UniqueKey format = OpenKey(HKEY_LOCAL_MACHINE, std::string(PlugInRegistryKey) + '\\' + clsid);
    if (format) return LoadText(format.get(), "Path");
    return LoadText(HKEY_CLASSES_ROOT, "CLSID\\" + clsid + "\\InProcServer32", "");
}

std::string PathBeside(const char* name) { return FolderPart(ModulePath(nullptr)) + name; }

}  // namespace

bool RegisterDeliveredPlugIns() {
    for (const DeliveredPlugIn& plugIn : DeliveredPlugIns) {
        const std::string path = PathBeside(plugIn.module);
        const bool isThere = GetFileAttributes(path.c_str()) != INVALID_FILE_ATTRIBUTES;
        if (!isThere || RegisteredPath(plugIn.clsid) == path) continue;
        if (QvSelfRegister_Register(path.c_str(), FALSE) == NoRoomForSettings) return false;
    }
    return true;
}

void KeepDeliveredPlugIns() {
    for (const DeliveredPlugIn& plugIn : DeliveredPlugIns) LoadLibrary(PathBeside(plugIn.module).c_str());
}

void ShareInformation() {
    // An older version may still lie in another folder, with help of its own.
    if (const std::string help = PathBeside("help"); SharedInformation(SHARED_HELPFOLDER) != help && IsFolder(help))
        StoreSharedInformation(SHARED_HELPFOLDER, help);
    if (SharedInformation(SHARED_WEBSITE) != preferences.webSite)
        StoreSharedInformation(SHARED_WEBSITE, preferences.webSite);
}
