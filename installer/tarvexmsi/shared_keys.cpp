#include "installer/tarvexmsi/actions.h"
#include "installer/tarvexmsi/msi_data.h"

// Keys that several products share, the list of installed products, and the file types that extensions had before.

namespace {

constexpr char Previous[] = "QvPrevious";

std::string UninstallKey(const std::string& productCode) {
    return "SOFTWARE\\Microsoft\\Windows\\CurrentVersion\\Uninstall\\" + productCode;
}

bool NamesAKey(const std::string& name) { return name.find_first_not_of('\\') != std::string::npos; }

bool CountOn(const std::string& name, DWORD bits) {
    const UniqueKey key = CreateKey(HKEY_LOCAL_MACHINE, std::string(ProductsKey) + '\\' + name);
    if (!key) return false;
    DWORD old = 0, type = REG_NONE;
    if (RegQueryValueEx(key.get(), "Refcount", nullptr, &type, nullptr, nullptr) == ERROR_SUCCESS &&
        !LoadNumber(key.get(), "Refcount", &old))
        return false;
    return SaveNumber(key.get(), "Refcount", old | bits);
}

/// The key goes with its last user, but never with what people have stored in it.
bool Release(HKEY products, const std::string& name, DWORD bits) {
    const UniqueKey key = OpenKey(products, name);
    DWORD count = 0;
    if (!key || !LoadNumber(key.get(), "Refcount", &count)) return true;
    if (count & ~bits) return SaveNumber(key.get(), "Refcount", count & ~bits);
    if (HoldsUserData(name)) return RegDeleteValue(key.get(), "Refcount") == ERROR_SUCCESS;
    return QvMsiLib_DeleteKeyTree(products, name);
}

}  // namespace

UINT AddReferenceBits(const ProductInfo&, MSIHANDLE session, const std::string& feature) {
    if (!IsInstalled(QvMsiLib_GetFeatureAction(session, feature))) return ERROR_SUCCESS;
    std::string productCode, names, bitmap;
    for (const auto& [name, text] :
         {std::pair{"ProductCode", &productCode}, {"QvListPluginRefcountKeys", &names}, {"QvRefcountBitmap", &bitmap}})
        if (const UINT error = ReadProperty(session, name, text)) return error;
    const auto bits = static_cast<DWORD>(LeadingNumber(bitmap));
    if (productCode.empty() || bits == 0) return ERROR_INSTALL_FAILURE;

    const UniqueKey list = CreateKey(HKEY_LOCAL_MACHINE, UninstallKey(productCode) + "\\RefcountList");
    UINT result = ERROR_SUCCESS;
    for (const std::string& name : Split(names, '.')) {
        if (!NamesAKey(name)) continue;
        // Noted first: a count that nobody remembers would stay for good.
        if (!list || !SaveNumber(list.get(), name, bits) || !CountOn(name, bits)) result = FAILED_OPERATION;
    }
    return result;
}

UINT RemoveReferenceBits(const ProductInfo&, MSIHANDLE session, const std::string& feature) {
    if (QvMsiLib_GetFeatureAction(session, feature) != FeatureAction::Remove) return ERROR_SUCCESS;
    const std::string productCode = Property(session, "ProductCode");
    if (productCode.empty()) return ERROR_INSTALL_FAILURE;
    const UniqueKey uninstall = OpenKey(HKEY_LOCAL_MACHINE, UninstallKey(productCode));
    const UniqueKey list = uninstall ? OpenKey(uninstall.get(), "RefcountList") : nullptr;
    const UniqueKey products = OpenKey(HKEY_LOCAL_MACHINE, ProductsKey);
    if (!list) return ERROR_SUCCESS;

    UINT result = ERROR_SUCCESS;
    for (const RegistryValue& value : ValuesOf(list.get())) {
        DWORD bits = 0;
        if (!products || !NamesAKey(value.name) || !LoadNumber(list.get(), value.name, &bits)) continue;
        if (!Release(products.get(), value.name, bits)) result = FAILED_OPERATION;
    }
    return QvMsiLib_DeleteKeyTree(uninstall.get(), "RefcountList") ? result : FAILED_OPERATION;
}

UINT AddProductToPool(const ProductInfo& product, MSIHANDLE session, const std::string& item) {
    if (!IsInstalled(QvMsiLib_GetFeatureAction(session, item))) return ERROR_SUCCESS;
    const std::string title = ItemProperty(session, item, "title");
    if (title.empty() || ItemProperty(session, item, "desc").empty()) return ERROR_INSTALL_FAILURE;
    const UniqueKey pool = CreateKey(HKEY_LOCAL_MACHINE, std::string(SharedKey) + "\\QVPool");
    const std::string name = std::to_string(static_cast<DWORD>(product.appId));
    return pool && StoreText(pool.get(), name.c_str(), title) == ERROR_SUCCESS ? ERROR_SUCCESS : ERROR_INSTALL_FAILURE;
}

UINT RemoveProductFromPool(const ProductInfo& product, MSIHANDLE session, const std::string& item) {
    if (QvMsiLib_GetFeatureAction(session, item) != FeatureAction::Remove) return ERROR_SUCCESS;
    const UniqueKey products = OpenKey(HKEY_LOCAL_MACHINE, ProductsKey);
    const UniqueKey shared = OpenKey(HKEY_LOCAL_MACHINE, SharedKey);
    const UniqueKey pool = shared ? OpenKey(shared.get(), "QVPool") : nullptr;
    const std::string name = std::to_string(static_cast<DWORD>(product.appId));
    if (!pool || RegDeleteValue(pool.get(), name.c_str()) != ERROR_SUCCESS) return ERROR_INSTALL_FAILURE;
    if (HasContent(shared.get(), "QVPool")) return ERROR_SUCCESS;
    QvMsiLib_DeleteKeyTree(shared.get(), "QVPool");
    if (!HasContent(products.get(), "Shared Information")) QvMsiLib_DeleteKeyTree(products.get(), "Shared Information");
    QvMsiLib_DeleteKeyTree(products.get(), "Streaming Codecs");
    return ERROR_SUCCESS;
}

UINT SaveExtensionDefault(const ProductInfo&, MSIHANDLE, const std::string& extension) {
    const UniqueKey key = extension.empty() ? nullptr : OpenKey(HKEY_CLASSES_ROOT, extension);
    if (!key) return ERROR_SUCCESS;
    // A repair finds the product's own type there.
    const std::string type = LoadText(key.get(), "");
    if (!type.empty() && LoadText(key.get(), Previous).empty()) StoreText(key.get(), Previous, type);
    return ERROR_SUCCESS;
}

UINT RestoreExtensionDefault(const ProductInfo&, MSIHANDLE, const std::string& extension) {
    const UniqueKey key = extension.empty() ? nullptr : OpenKey(HKEY_CLASSES_ROOT, extension);
    const std::string type = key ? LoadText(key.get(), Previous) : std::string();
    if (!type.empty() && StoreText(key.get(), "", type) == ERROR_SUCCESS) RegDeleteValue(key.get(), Previous);
    return ERROR_SUCCESS;
}
