#include "kernel/runtime/metric.h"

#include <algorithm>
#include <charconv>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <new>
#include <string>
#include <vector>

#include "kernel/runtime/kernel_state.h"
#include "kernel/runtime/registry.h"
#include "kernel/runtime/results.h"
#include "platform/base/text.h"

namespace {

constexpr char ServicesKey[] = "SYSTEM\\CurrentControlSet\\Services";

std::string MetricsPath(const char* root, LPCSTR product, DWORD version, LPCSTR subKey) {
    std::string path = VersionKey(root, product, version) + "\\Metrics";
    if (subKey) path.append("\\").append(subKey);
    return path;
}

}  // namespace

struct tQVMETRIC {
    HKEY userRoot;  ///< HKCU, or HKLM for a service
    std::string path;
    std::string product;
    DWORD version;
    UniqueKey machineKey;
    UniqueKey userKey;
};

namespace {

HRESULT OpenStore(HQVMETRIC* out, const char* root, HKEY userRoot, LPCSTR product, DWORD version, LPCSTR subKey) {
    *out = nullptr;
    std::unique_ptr<tQVMETRIC> store(new (std::nothrow) tQVMETRIC{});
    if (!store) return E_OUTOFMEMORY;
    store->userRoot = userRoot;
    store->path = MetricsPath(root, product, version, subKey);
    store->product = product;
    store->version = version;
    store->machineKey = CreateKey(HKEY_LOCAL_MACHINE, store->path);
    store->userKey = CreateKey(userRoot, store->path);
    *out = store.release();
    return S_OK;
}

HKEY KeyOf(HQVMETRIC store, LONG id) {
    if (store == QVMETRIC_KERNEL) store = KernelSettings();
    if (!store) return nullptr;
    return id < 0 ? store->machineKey.get() : store->userKey.get();
}

/// "5", "S5", "B5" or "Z5": the type is part of the name, so one id can hold a value of each.
struct ValueName {
    ValueName(LONG id, DWORD type) {
        char* p = text;
        if (type != REG_DWORD) *p++ = type == REG_SZ ? 'S' : type == REG_BINARY ? 'B' : 'Z';
        *std::to_chars(p, text + sizeof text - 1, std::abs(static_cast<LONGLONG>(id))).ptr = 0;
    }
    char text[16];
};

struct ReadResult {
    DWORD bytes = 0;  ///< read, or needed when it is too large
    bool isThere = false;
    bool isTooLarge = false;
};

ReadResult ReadValue(HQVMETRIC store, LONG id, DWORD type, void* buffer, LONG size) {
    DWORD stored = 0;
    DWORD bytes = static_cast<DWORD>(std::max<LONG>(size, 0));
    const LONG error = RegQueryValueEx(KeyOf(store, id), ValueName(id, type).text, nullptr, &stored,
                                       static_cast<BYTE*>(buffer), &bytes);
    if (error == ERROR_MORE_DATA && stored == type) return {bytes, true, true};
    if (error != ERROR_SUCCESS || stored != type) return {};
    return {bytes, true, false};
}

bool ReadNumber(HQVMETRIC store, LONG id, DWORD* value) {
    const ReadResult read = ReadValue(store, id, REG_DWORD, value, sizeof *value);
    return read.isThere && read.bytes == sizeof *value;
}

HRESULT WriteValue(HQVMETRIC store, LONG id, DWORD type, const void* data, LONG size) {
    const HKEY key = KeyOf(store, id);
    if (!key || size < 0) return E_FAIL;
    const LONG error = RegSetValueEx(key, ValueName(id, type).text, 0, type, static_cast<const BYTE*>(data), size);
    return error == ERROR_SUCCESS ? S_OK : E_FAIL;
}

/// Reads a text that fits together with its terminator; everything else counts as nothing read.
LONG ReadText(HQVMETRIC store, LONG id, DWORD type, LPSTR buffer, LONG size, LPCSTR fallback, BOOL keepEmpty) {
    if (size <= 0) return 0;
    ReadResult read = ReadValue(store, id, type, buffer, size);
    const bool fits = !read.isTooLarge && (read.bytes < static_cast<DWORD>(size) || buffer[read.bytes - 1] == 0);
    if (!fits) read = {};
    std::memset(buffer + read.bytes, 0, size - read.bytes);
    if (read.isThere && (*buffer || keepEmpty)) {
        if (!*buffer) return 0;
        return type == REG_SZ ? lstrlen(buffer) : static_cast<LONG>(read.bytes) - 1;
    }
    *buffer = 0;
    if (fallback) lstrcpyn(buffer, fallback, size);
    return lstrlen(buffer);
}

}  // namespace

HRESULT QvMetric_Open(HQVMETRIC* store, LPCSTR product, DWORD version, LPCSTR subKey) {
    return OpenStore(store, ProductsKey, HKEY_CURRENT_USER, product, version, subKey);
}

HRESULT QvMetric_OpenService(HQVMETRIC* store, LPCSTR service, DWORD version, LPCSTR subKey) {
    return OpenStore(store, ServicesKey, HKEY_LOCAL_MACHINE, service, version, subKey);
}

HRESULT QvMetric_OpenSubKey(HQVMETRIC* store, HQVMETRIC parent, LPCSTR subKey) {
    *store = nullptr;
    if (!parent || parent == QVMETRIC_KERNEL) return E_FAIL;
    return QvMetric_Open(store, parent->product.c_str(), parent->version & 0xFFFF0000, subKey);
}

HRESULT QvMetric_Close(HQVMETRIC store) {
    if (store != QVMETRIC_KERNEL) delete store;
    return S_OK;
}

HRESULT QvMetric_CloseAndDeleteKey(HQVMETRIC store) {
    if (!store || store == QVMETRIC_KERNEL) return E_FAIL;
    const HKEY userRoot = store->userRoot;
    const std::string path = store->path;
    delete store;
    QvRegDeleteKey(userRoot, path.c_str());
    QvRegDeleteKey(HKEY_LOCAL_MACHINE, path.c_str());
    return S_OK;
}

HRESULT QvMetric_DeleteKey(LPCSTR product, DWORD version, LPCSTR subKey) {
    const std::string path = MetricsPath(ProductsKey, product, version, subKey);
    QvRegDeleteKey(HKEY_LOCAL_MACHINE, path.c_str());
    QvRegDeleteKey(HKEY_CURRENT_USER, path.c_str());
    return S_OK;
}

HRESULT QvMetric_DeleteAll(LPCSTR product, DWORD version) { return QvMetric_DeleteKey(product, version, nullptr); }

HRESULT QvMetric_DeleteKeyService(LPCSTR service, DWORD version, LPCSTR subKey) {
    QvRegDeleteKey(HKEY_LOCAL_MACHINE, MetricsPath(ServicesKey, service, version, subKey).c_str());
    return S_OK;
}

HRESULT QvMetric_DeleteAllService(LPCSTR service, DWORD version) {
    return QvMetric_DeleteKeyService(service, version, nullptr);
}

DWORD QvGetMetric(HQVMETRIC store, LONG id) {
    DWORD value = 0;
    return ReadNumber(store, id, &value) ? value : 0;
}

LONG QvGetMetricEx(HQVMETRIC store, LONG id, LONG minimum, LONG maximum, LONG fallback) {
    if (!KeyOf(store, id)) return fallback;
    DWORD stored = 0;
    const LONG value = ReadNumber(store, id, &stored) ? static_cast<LONG>(stored) : fallback;
    if (minimum == maximum) return value;
    return value < minimum ? minimum : value > maximum ? maximum : value;
}

BOOL QvGetMetricBool(HQVMETRIC store, LONG id, BOOL fallback) {
    DWORD value = 0;
    if (!KeyOf(store, id)) return fallback;
    return (ReadNumber(store, id, &value) ? value != 0 : fallback != FALSE) ? TRUE : FALSE;
}

HRESULT QvSetMetric(HQVMETRIC store, LONG id, DWORD value) {
    return WriteValue(store, id, REG_DWORD, &value, sizeof value);
}

HRESULT QvGetMetricBinaryEx(HQVMETRIC store, LONG id, void* buffer, LONG size, LONG* sizeRead) {
    if (!sizeRead) return E_INVALIDARG;
    if (!KeyOf(store, id)) return QV_E_NOTFOUND;
    const ReadResult read = ReadValue(store, id, REG_BINARY, buffer, size);
    *sizeRead = static_cast<LONG>(read.bytes);
    if (read.isTooLarge) return QV_E_BUFFERSIZE;
    if (size > 0) std::memset(static_cast<BYTE*>(buffer) + read.bytes, 0, size - read.bytes);
    return read.isThere ? S_OK : S_FALSE;
}

LONG QvGetMetricBinary(HQVMETRIC store, LONG id, void* buffer, LONG size) {
    LONG read = 0;
    if (QvGetMetricBinaryEx(store, id, buffer, size, &read) == S_OK) return read;
    if (size > 0) std::memset(buffer, 0, size);
    return 0;
}

HRESULT QvSetMetricBinary(HQVMETRIC store, LONG id, const void* data, LONG size) {
    return store == QVMETRIC_KERNEL ? E_FAIL : WriteValue(store, id, REG_BINARY, data, size);
}

LONG QvGetMetricStringEx(HQVMETRIC store, LONG id, LPSTR buffer, LONG size, LPCSTR fallback, BOOL keepEmpty) {
    return ReadText(store, id, REG_SZ, buffer, size, fallback, keepEmpty);
}

HRESULT QvSetMetricString(HQVMETRIC store, LONG id, LPCSTR text) {
    return store == QVMETRIC_KERNEL ? E_FAIL : WriteValue(store, id, REG_SZ, text, lstrlen(text) + 1);
}

LONG QvGetMetricMultiStringEx(HQVMETRIC store, LONG id, LPSTR buffer, LONG size, LPCSTR fallback, BOOL keepEmpty) {
    return ReadText(store, id, REG_MULTI_SZ, buffer, size, fallback, keepEmpty);
}

HRESULT QvSetMetricMultiString(HQVMETRIC store, LONG id, const void* data, LONG size) {
    return store == QVMETRIC_KERNEL ? E_FAIL : WriteValue(store, id, REG_MULTI_SZ, data, size);
}

HRESULT QvSetMetrics(HQVMETRIC store, const QVMETRICVALUE* values, LONG count) {
    if (store == QVMETRIC_KERNEL) return E_FAIL;
    std::vector<RegistryValue> changes;
    for (const QVMETRICVALUE* value = values; value < values + count; ++value) {
        const HKEY key = KeyOf(store, value->id);
        if (!key || value->size < 0) return E_FAIL;
        const auto* const data = static_cast<const char*>(value->data);
        changes.push_back({key, ValueName(value->id, value->type).text, value->type,
                           data ? std::string(data, value->size) : std::string(), !data});
    }
    return RegSetValues(changes) == ERROR_SUCCESS ? S_OK : E_FAIL;
}

HRESULT QvDoesMetricExist(HQVMETRIC store, LONG id, DWORD type) {
    DWORD stored = REG_NONE;
    const HKEY key = KeyOf(store, id);
    const bool isThere =
        key && RegQueryValueEx(key, ValueName(id, type).text, nullptr, &stored, nullptr, nullptr) == ERROR_SUCCESS;
    return isThere && stored == type ? S_OK : S_FALSE;
}

HRESULT QvDeleteMetric(HQVMETRIC store, LONG id, DWORD type) {
    const HKEY key = KeyOf(store, id);
    if (!key) return S_FALSE;
    return RegDeleteValue(key, ValueName(id, type).text) == ERROR_SUCCESS ? S_OK : E_FAIL;
}
