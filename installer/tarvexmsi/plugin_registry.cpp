#include "installer/tarvexmsi/plugin_registry.h"

#include <algorithm>

#include "installer/tarvexmsi/msi_data.h"
#include "kernel/fileio/plugin_registry.h"
#include "platform/base/file.h"
#include "platform/base/text.h"

namespace {

constexpr char CommonFilesKey[] = "CommonPlugInFiles";
constexpr char CommonComponentsKey[] = "CommonPlugInComponents";

/// The module that serves a feature's class.
std::string ModuleOf(MSIHANDLE session, const std::string& feature) {
    const std::string clsid = ItemProperty(session, feature, "CLSID");
    if (clsid.empty() || !EqualNoCase(ItemProperty(session, feature, "FileIO"), "YES")) return ServerPath(clsid);
    return LoadText(HKEY_LOCAL_MACHINE, std::string(PlugInRegistryKey) + '\\' + clsid, "Path");
}

bool QvMsiLib_IsPluginPresent(MSIHANDLE session, const std::string& feature) {
    return !EqualNoCase(ItemProperty(session, feature, "Standalone"), "Yes") && Exists(ModuleOf(session, feature));
}

bool IsInUse(const std::string& path) {
    return Exists(path) &&
           !UniqueFile(CreateFile(path.c_str(), GENERIC_READ | GENERIC_WRITE, 0, nullptr, OPEN_EXISTING, 0, nullptr));
}

/// The name under which a list knows a file; empty when it doesn't.
std::string ListedName(HKEY files, const std::string& path) {
    for (const RegistryValue& value : ValuesOf(files))
        if (IsSamePath(value.name, path)) return value.name;
    return {};
}

bool AddFileReference(HKEY files, const std::string& path, DWORD bit, bool registersItself, bool wasThere) {
    const std::string listed = ListedName(files, path);
    DWORD word = 0;
    if (listed.empty() || !LoadNumber(files, listed, &word)) word = wasThere ? PlugInWasThere : 0;
    word |= bit | (registersItself ? PlugInRegistersItself : 0);
    return SaveNumber(files, listed.empty() ? path : listed, word);
}

struct Feature {
    std::string title, description, keyFile, logFile;
    DWORD bit = 0;  ///< of the product that is being installed or removed
};

DWORD ProductBit(MSIHANDLE session) {
    return static_cast<DWORD>(LeadingNumber(Property(session, "QvAppRefCountBit"))) & PlugInUsers;
}

bool ReadFeature(MSIHANDLE session, const std::string& name, Feature* feature) {
    feature->bit = ProductBit(session);
    feature->title = ItemProperty(session, name, "title");
    feature->description = ItemProperty(session, name, "desc");
    const std::string component = ItemProperty(session, name, "key");
    if (feature->bit == 0 || feature->title.empty() || feature->description.empty() || component.empty()) return false;
    feature->keyFile = FilePathOfComponent(session, component);
    const std::string log = ItemProperty(session, name, "logfile");
    if (!log.empty()) feature->logFile = FolderOf(feature->keyFile) + log;
    return !feature->keyFile.empty();
}

bool DescribePlugIn(HKEY plugIn, const Feature& feature, const ProductInfo& product) {
    return StoreText(plugIn, "", feature.description) == ERROR_SUCCESS &&
           (!LoadText(plugIn, "KeyFile").empty() || StoreText(plugIn, "KeyFile", feature.keyFile) == ERROR_SUCCESS) &&
           StoreText(plugIn, "SingleInstallerLogFile", feature.logFile) == ERROR_SUCCESS &&
           SaveNumber(plugIn, "PlugInBitmap", product.referenceBit);
}

UINT AddFiles(HKEY files, MSIHANDLE session, const std::vector<std::string>& components, DWORD bit, bool wasThere) {
    for (const std::string& component : components) {
        if (FileNameOfComponent(session, component).empty()) continue;  // it holds keys or links alone
        const std::string path = FilePathOfComponent(session, component);
        if (path.empty() || !files ||
            !AddFileReference(files, path, bit, RegistersItself(session, component), wasThere))
            return ERROR_INSTALL_FAILURE;
    }
    return ERROR_SUCCESS;
}

/// Removes the registrations of components that a key names, and the key.
void RemoveComponents(HKEY parent, const std::string& name) {
    const UniqueKey list = OpenKey(parent, name);
    const UniqueKey components = OpenKey(HKEY_LOCAL_MACHINE, ComponentsKey);
    if (!list) return;
    if (components)
        for (const RegistryValue& value : ValuesOf(list.get()))
            if (const std::string id = LoadText(list.get(), value.name.c_str()); !id.empty())
                QvMsiLib_DeleteKeyTree(components.get(), id);
    QvMsiLib_DeleteKeyTree(parent, name);
}

/// The product of an older installer, which counted no files: it uses them as long as its log is there.
DWORD OlderUsers(HKEY plugIn, DWORD bit) {
    DWORD writer = 0;
    if (!Exists(LoadText(plugIn, "SingleInstallerLogFile")) || !LoadNumber(plugIn, "PlugInBitmap", &writer)) return 0;
    return writer == bit || writer == ProductInfo().referenceBit ? 0 : writer & PlugInUsers;
}

void ReleaseFile(HKEY files, const std::string& name, DWORD bit, DWORD olderUsers) {
    DWORD word = 0;
    if (LoadNumber(files, name, &word))
        SaveNumber(files, name, UninstallRefcountedPlugInFile(name, bit, word | olderUsers));
}

bool IsUsedBy(HKEY files, DWORD bits) {
    const std::vector<RegistryValue> values = ValuesOf(files);
    return std::any_of(values.begin(), values.end(), [&](const RegistryValue& value) {
        DWORD word = 0;
        return LoadNumber(files, value.name, &word) && (word & bits) != 0;
    });
}

/// Common files belong to all plug-ins of a product: they go with the last one.
bool HasOtherPlugIns(HKEY plugIns, const std::string& title, DWORD bit) {
    const std::vector<std::string> titles = SubKeysOf(plugIns);
    return std::any_of(titles.begin(), titles.end(), [&](const std::string& other) {
        const UniqueKey files = EqualNoCase(other, title) ? nullptr : OpenKey(plugIns, other + "\\Files");
        return files && IsUsedBy(files.get(), bit);
    });
}

void ReleaseCommonFiles(HKEY plugIns, DWORD bit, DWORD olderUsers) {
    const UniqueKey files = OpenKey(plugIns, CommonFilesKey);
    if (!files) return;
    for (const RegistryValue& value : ValuesOf(files.get())) {
        ReleaseFile(files.get(), value.name, bit, olderUsers);
        DWORD word = 0;
        if (LoadNumber(files.get(), value.name, &word) && (word & PlugInUsers) == 0)
            RegDeleteValue(files.get(), value.name.c_str());
    }
    if (HasContent(plugIns, CommonFilesKey)) return;
    QvMsiLib_DeleteKeyTree(plugIns, CommonFilesKey);
    RemoveComponents(plugIns, CommonComponentsKey);
}

void ForgetPlugIn(HKEY plugIn, const std::string& keyFile) {
    RemoveComponents(plugIn, "Components");
    for (LPCSTR name : {"", "KeyFile", "SingleInstallerLogFile", "PlugInBitmap"}) RegDeleteValue(plugIn, name);
    QvMsiLib_DeleteKeyTree(plugIn, "Files");
    if (const std::string folder = FolderOf(keyFile); folder.size() > 3)
        RemoveDirectory(folder.substr(0, folder.size() - 1).c_str());  // refuses one that holds anything
}

void DeleteIfEmpty(HKEY parent, const std::string& name) {
    if (!HasContent(parent, name)) QvMsiLib_DeleteKeyTree(parent, name);
}

void DeleteEmptyKeys(const std::string& title) {
    const UniqueKey products = OpenKey(HKEY_LOCAL_MACHINE, ProductsKey);
    const UniqueKey shared = OpenKey(HKEY_LOCAL_MACHINE, SharedKey);
    if (!products || !shared) return;
    DeleteIfEmpty(shared.get(), "Plug-Ins\\" + title);
    if (!HasContent(shared.get(), "Plug-Ins")) {
        QvMsiLib_DeleteKeyTree(shared.get(), "Plug-Ins");
        QvMsiLib_DeleteKeyTree(shared.get(), "Plug-Ins PrefParentID");
    }
    DeleteIfEmpty(products.get(), "Shared Information");
}

/// `isGone` tells whether nothing of the plug-in is left.
UINT ReleasePlugIn(MSIHANDLE session, const std::string& feature, bool* isGone) {
    const DWORD bit = ProductBit(session);
    const std::string title = ItemProperty(session, feature, "title");
    if (bit == 0 || title.empty()) return ERROR_INSTALL_FAILURE;
    const UniqueKey plugIns = OpenKey(HKEY_LOCAL_MACHINE, PlugInsKey);
    const UniqueKey plugIn = plugIns ? OpenKey(plugIns.get(), title) : nullptr;
    const UniqueKey files = plugIn ? OpenKey(plugIn.get(), "Files") : nullptr;
    if (!files) return ERROR_INSTALL_FAILURE;
    const std::string keyFile = LoadText(plugIn.get(), "KeyFile");
    const std::string listedKeyFile = keyFile.empty() ? keyFile : ListedName(files.get(), keyFile);
    if (listedKeyFile.empty() || IsInUse(keyFile)) return ERROR_INSTALL_FAILURE;

    const DWORD olderUsers = OlderUsers(plugIn.get(), bit);
    ReleaseFile(files.get(), listedKeyFile, bit, olderUsers);
    if (!HasOtherPlugIns(plugIns.get(), title, bit)) ReleaseCommonFiles(plugIns.get(), bit, olderUsers);
    for (const RegistryValue& value : ValuesOf(files.get()))
        if (value.name != listedKeyFile) ReleaseFile(files.get(), value.name, bit, olderUsers);

    DWORD word = 0;
    LoadNumber(files.get(), listedKeyFile, &word);
    // What couldn't be deleted keeps its record, for the next removal.
    *isGone = (!Exists(keyFile) || (word & PlugInUsers) == 0) && !IsUsedBy(files.get(), bit);
    if (*isGone) ForgetPlugIn(plugIn.get(), keyFile);
    DeleteEmptyKeys(title);
    return ERROR_SUCCESS;
}

void DeleteProductKeys(const ProductInfo& product) {
    if (product.subKey.empty()) return;
    const std::string folder = product.subKey.substr(0, product.subKey.find('\\'));
    const UniqueKey roots[] = {OpenKey(HKEY_LOCAL_MACHINE, ProductsKey), OpenKey(HKEY_CURRENT_USER, ProductsKey)};
    bool isEmpty = true;
    for (const UniqueKey& root : roots) {
        if (!root) continue;
        QvMsiLib_DeleteKeyTree(root.get(), product.subKey);
        isEmpty &= !HasContent(root.get(), folder);
    }
    for (const UniqueKey& root : roots)
        if (root && isEmpty) QvMsiLib_DeleteKeyTree(root.get(), folder);
}

}  // namespace

bool IsSamePath(const std::string& a, const std::string& b) {
    if (!EqualNoCase(a, b)) return false;
    FileIdentity first, second;
    return !GetFileIdentity(a.c_str(), &first) || !GetFileIdentity(b.c_str(), &second) || first == second;
}

DWORD UninstallRefcountedPlugInFile(const std::string& path, DWORD bit, DWORD word) {
    if ((word & bit) == 0) return word;
    const bool isLast = (word & PlugInUsers & ~bit) == 0;
    if (isLast && !(word & PlugInWasThere) && Exists(path)) {
        if (IsInUse(path)) return word;
        if ((word & PlugInRegistersItself) && !QvMsiLib_MsiexecUnregister(path)) return word;
        if (!DeleteFileOf(path)) return word;
    }
    return word & ~bit;
}

UINT AddPlugInFeature(const ProductInfo& product, MSIHANDLE session, const std::string& name) {
    if (!IsInstalled(QvMsiLib_GetFeatureAction(session, name))) return ERROR_SUCCESS;
    const bool wasThere = QvMsiLib_IsPluginPresent(session, name);
    Feature feature;
    if (!ReadFeature(session, name, &feature)) return ERROR_INSTALL_FAILURE;
    const UniqueKey plugIn = CreateKey(HKEY_LOCAL_MACHINE, std::string(PlugInsKey) + '\\' + feature.title);
    // Nothing is counted yet, and what an earlier installation has counted stays: a repair that fails removes nothing.
    if (!plugIn || !DescribePlugIn(plugIn.get(), feature, product)) return ERROR_INSTALL_FAILURE;

    std::vector<std::string> components;
    if (const UINT error = ComponentsOfFeature(session, name, &components)) return error;
    const UniqueKey files = CreateKey(plugIn.get(), "Files");
    if (const UINT error = AddFiles(files.get(), session, components, feature.bit, wasThere)) return error;
    const std::vector<std::string> common = Split(ItemProperty(session, name, "common"), ',');
    if (common.empty()) return ERROR_SUCCESS;
    const UniqueKey commonFiles = CreateKey(HKEY_LOCAL_MACHINE, std::string(PlugInsKey) + '\\' + CommonFilesKey);
    return AddFiles(commonFiles.get(), session, common, feature.bit, wasThere);
}

UINT RemovePlugInFeature(const ProductInfo&, MSIHANDLE session, const std::string& name) {
    if (QvMsiLib_GetFeatureAction(session, name) != FeatureAction::Remove) return ERROR_SUCCESS;
    bool isGone = false;
    return ReleasePlugIn(session, name, &isGone);
}

UINT RemoveOwnPlugInFeature(const ProductInfo& product, MSIHANDLE session, const std::string& name) {
    if (QvMsiLib_GetFeatureAction(session, name) != FeatureAction::Remove) return ERROR_SUCCESS;
    bool isGone = false;
    const UINT result = ReleasePlugIn(session, name, &isGone);
    if (isGone) DeleteProductKeys(product);
    return result;
}

UINT PointAtInstalledPlugIn(const ProductInfo&, MSIHANDLE session, const std::string& name) {
    const std::string directory = DirectoryOfFeature(session, name);
    if (directory.empty()) return ERROR_SUCCESS;
    const std::string key = ItemProperty(session, name, "key");
    const std::string component = key.empty() ? key : IdOfComponent(session, key);
    std::string path;
    if (!component.empty() && !Property(session, "ProductCode").empty()) {
        path.resize(32768);
        DWORD size = static_cast<DWORD>(path.size());
        path.resize(MsiLocateComponentA(component.c_str(), path.data(), &size) == INSTALLSTATE_LOCAL ? size : 0);
    } else {
        path = ModuleOf(session, name);
    }
    if (!Exists(path)) return ERROR_SUCCESS;
    MsiSetPropertyA(session, directory.c_str(), FolderOf(path).c_str());
    MsiSetPropertyA(session, "QvDisableBrowseTarget", "1");
    return ERROR_SUCCESS;
}
