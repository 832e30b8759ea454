#pragma once

#include <string>

#include "kernel/runtime/results.h"
#include "platform/base/fault.h"

// From a result code to what the user reads, with the detail lines that were collected on the way.

struct QVERRORROW {
    HRESULT hr;
    LPCSTR text;  ///< or a kernel string id below 0x10000
};

/// An operation is a number of the table of operation texts, or a text of the caller's own.
inline LPCSTR QVOPERATION(DWORD number) { return MAKEINTRESOURCE(number); }

extern "C" {
HRESULT QvErrorHandler_AddErrorTable(const QVERRORROW* rows, LONG count);
LPCSTR QvErrorHandler_GetHresultString(HRESULT hr);
LPCSTR QvErrorHandler_GetErrorMessage(LPCSTR operation, HRESULT hr, LPCSTR argument);
HRESULT QvErrorHandler_DetailsInit();
HRESULT QvErrorHandler_DetailsAddString(HRESULT hr, LPCSTR format, ...);
HRESULT QvErrorHandler_GetLastError();
HRESULT QvErrorHandler_TranslateWin32Error(DWORD code);
HRESULT QvErrorHandler_TranslateCommDlgError(DWORD code);

// The crash report.
LONG QvErrorHandler_DumpExceptionRecord(LPSTR out, LONG size, LPCSTR threadName, const FaultRecord* fault,
                                        DWORD sections);
LONG QvErrorHandler_DumpHex(LPSTR out, LONG size, const void* address, LONG count);
LONG QvErrorHandler_DumpHexDWords(LPSTR out, LONG size, const void* address, LONG count);
LONG QvErrorHandler_DumpStack(LPSTR out, LONG size, const void* address, LONG count, DWORD* flags, LONG* modules);
}

/// The lines that were collected, each with its end. They are told once.
std::string TakeErrorDetails();
