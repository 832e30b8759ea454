#pragma once

#include "platform/base/types.h"

// The settings store: values addressed by number, negative ids in the machine's part, others in the user's.

using HQVMETRIC = struct tQVMETRIC*;

/// Stands for the kernel's own store.
inline const HQVMETRIC QVMETRIC_KERNEL = reinterpret_cast<HQVMETRIC>(INT_PTR{-1});

struct QVMETRICVALUE {
    LONG id;
    DWORD type;        ///< REG_DWORD, REG_SZ, REG_BINARY or REG_MULTI_SZ
    const void* data;  ///< NULL deletes the value
    LONG size;         ///< of texts with their terminator
};

extern "C" {
HRESULT QvMetric_Open(HQVMETRIC* store, LPCSTR product, DWORD version, LPCSTR subKey);
HRESULT QvMetric_OpenService(HQVMETRIC* store, LPCSTR service, DWORD version, LPCSTR subKey);
/// A store beside the parent's own sub-key, not below it.
HRESULT QvMetric_OpenSubKey(HQVMETRIC* store, HQVMETRIC parent, LPCSTR subKey);
HRESULT QvMetric_Close(HQVMETRIC store);
HRESULT QvMetric_CloseAndDeleteKey(HQVMETRIC store);
HRESULT QvMetric_DeleteAll(LPCSTR product, DWORD version);
HRESULT QvMetric_DeleteKey(LPCSTR product, DWORD version, LPCSTR subKey);
HRESULT QvMetric_DeleteAllService(LPCSTR service, DWORD version);
HRESULT QvMetric_DeleteKeyService(LPCSTR service, DWORD version, LPCSTR subKey);

DWORD QvGetMetric(HQVMETRIC store, LONG id);
LONG QvGetMetricEx(HQVMETRIC store, LONG id, LONG minimum, LONG maximum, LONG fallback);
BOOL QvGetMetricBool(HQVMETRIC store, LONG id, BOOL fallback);
HRESULT QvSetMetric(HQVMETRIC store, LONG id, DWORD value);
LONG QvGetMetricBinary(HQVMETRIC store, LONG id, void* buffer, LONG size);
HRESULT QvGetMetricBinaryEx(HQVMETRIC store, LONG id, void* buffer, LONG size, LONG* sizeRead);
HRESULT QvSetMetricBinary(HQVMETRIC store, LONG id, const void* data, LONG size);
LONG QvGetMetricStringEx(HQVMETRIC store, LONG id, LPSTR buffer, LONG size, LPCSTR fallback, BOOL keepEmpty);
HRESULT QvSetMetricString(HQVMETRIC store, LONG id, LPCSTR text);
LONG QvGetMetricMultiStringEx(HQVMETRIC store, LONG id, LPSTR buffer, LONG size, LPCSTR fallback, BOOL keepEmpty);
HRESULT QvSetMetricMultiString(HQVMETRIC store, LONG id, const void* data, LONG size);
/// Settings that belong together, in one step: all of them are stored, or none.
HRESULT QvSetMetrics(HQVMETRIC store, const QVMETRICVALUE* values, LONG count);
/// 0 when the value exists with that type, 1 when not. Neither is a failure code: compare with 0.
HRESULT QvDoesMetricExist(HQVMETRIC store, LONG id, DWORD type);
HRESULT QvDeleteMetric(HQVMETRIC store, LONG id, DWORD type);
}
