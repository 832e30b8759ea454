#include "kernel/runtime/errors.h"

#include <algorithm>
#include <cstring>
#include <mutex>
#include <utility>

#include "kernel/runtime/errors_data.h"
#include "kernel/runtime/printf.h"
#include "kernel/runtime/strings.h"
#include "platform/base/sync.h"
#include "platform/base/text.h"
#include "platform/base/thread.h"

namespace {

constexpr int MostTables = 32;
constexpr std::size_t MessageRoom = 2048;
constexpr std::size_t DetailsRoom = 8192;
constexpr UINT StringMessageMissing = 4315;

// System errors that none of our own calls ends with. Plug-ins may hand them on.
constexpr DWORD InvalidDrive = 15;
constexpr DWORD HandleDiskFull = 39;
constexpr DWORD OutOfStructures = 84;
constexpr DWORD OpenFailed = 110;
constexpr DWORD CallNotImplemented = 120;
constexpr DWORD Busy = 170;

struct ErrorTable {
    const QVERRORROW* rows;
    LONG count;
};
ErrorTable tables[MostTables];
int tableCount = 0;

/// What went wrong on the way to an error, until it is shown. It belongs to the first thread that adds a line.
struct Details {
    HRESULT lastError = S_OK;
    DWORD owner = 0;
    std::string lines;
};
Details details;
Lock detailsLock;

LPCSTR TableText(LPCSTR text) {
    return text && IS_INTRESOURCE(text) ? KernelText(static_cast<UINT>(reinterpret_cast<UINT_PTR>(text))) : text;
}

LPCSTR OperationFormat(LPCSTR operation) {
    if (!IS_INTRESOURCE(operation)) return operation;
    const auto number = static_cast<DWORD>(reinterpret_cast<UINT_PTR>(operation));
    const auto* end = OperationTexts + OperationTextCount;
    const auto* row =
        std::find_if(OperationTexts, end, [number](const OperationText& text) { return text.operation == number; });
    return KernelText(row == end ? OperationTexts[0].stringId : row->stringId);
}

}  // namespace

HRESULT QvErrorHandler_AddErrorTable(const QVERRORROW* rows, LONG count) {
    if (tableCount == MostTables) return S_FALSE;
    tables[tableCount++] = {rows, count};
    return S_OK;
}

LPCSTR QvErrorHandler_GetHresultString(HRESULT hr) {
    for (int i = 0; i < tableCount; ++i)
        for (LONG row = 0; row < tables[i].count; ++row)
            if (tables[i].rows[row].hr == hr) return TableText(tables[i].rows[row].text);
    for (const ErrorText& row : ErrorTexts)
        if (row.hr == hr) return KernelText(row.stringId);
    return nullptr;
}

LPCSTR QvErrorHandler_GetErrorMessage(LPCSTR operation, HRESULT hr, LPCSTR argument) {
    thread_local char message[MessageRoom];
    LONG length = FormatText(message, MessageRoom, OperationFormat(operation), argument ? argument : "");
    const LONG room = static_cast<LONG>(MessageRoom) - length;
    if (LPCSTR text = QvErrorHandler_GetHresultString(hr))
        ResolveTokens(message + length, room, text);
    else
        FormatText(message + length, room, KernelText(StringMessageMissing), hr);
    return message;
}

std::string TakeErrorDetails() {
    std::lock_guard guard(detailsLock);
    return std::exchange(details, {}).lines;
}

HRESULT QvErrorHandler_DetailsInit() {
    TakeErrorDetails();
    return S_OK;
}

HRESULT QvErrorHandler_DetailsAddString(HRESULT hr, LPCSTR format, ...) {
    std::lock_guard guard(detailsLock);
    if (!details.owner) details.owner = GetCurrentThreadId();
    if (details.owner != GetCurrentThreadId()) return E_FAIL;
    if (!format) return E_POINTER;
    char line[DetailsRoom];
    va_list arguments;
    va_start(arguments, format);
    FormatTextV(line, sizeof line, format, arguments);
    va_end(arguments);
    if (details.lines.size() + std::strlen(line) + 2 >= DetailsRoom) return E_FAIL;
    details.lines.append(line).append("\r\n");
    details.lastError = hr;
    return S_OK;
}

HRESULT QvErrorHandler_GetLastError() {
    std::lock_guard guard(detailsLock);
    return details.lastError;
}

HRESULT QvErrorHandler_TranslateWin32Error(DWORD code) {
    switch (code) {
        case ERROR_SUCCESS:
            return S_OK;
        case ERROR_INVALID_FUNCTION:
            return E_INVALIDARG;
        case ERROR_FILE_NOT_FOUND:
        case ERROR_PATH_NOT_FOUND:
        case ERROR_MOD_NOT_FOUND:
        case ERROR_PROC_NOT_FOUND:
            return QV_E_NOTFOUND;
        case ERROR_TOO_MANY_OPEN_FILES:
            return QV_E_TOOMANYFILES;
        case ERROR_INVALID_HANDLE:
            return E_HANDLE;
        case ERROR_NOT_ENOUGH_MEMORY:
        case OutOfStructures:
            return E_OUTOFMEMORY;
        case InvalidDrive:
            return MakeHresult(0x800404B0);
        case HandleDiskFull:
        case ERROR_DISK_FULL:
            return QV_E_DISKFULL;
        case ERROR_FILE_EXISTS:
            return QV_E_FILEEXISTS;
        case OpenFailed:
            return QV_E_OPEN;
        case CallNotImplemented:
            return E_NOTIMPL;
        case ERROR_INVALID_NAME:
            return QV_E_FILENAME;
        case Busy:
            return QV_E_BUSY;
        default:
            return E_FAIL;
    }
}

HRESULT QvErrorHandler_TranslateCommDlgError(DWORD code) {
    switch (code) {
        case 0:
            return S_OK;
        case 1:
        case 3:
        case 4:
        case 11:
        case 0x3003:
        case 0x4001:
        case 0xFFFF:
            return E_INVALIDARG;
        case 2:
        case 5:
        case 7:
        case 8:
        case 9:
        case 10:
        case 0x3001:
            return E_OUTOFMEMORY;
        case 6:
            return QV_E_NORESOURCE;
        case 0x3002:
            return QV_E_FILENAME;
        default:
            return E_FAIL;
    }
}
