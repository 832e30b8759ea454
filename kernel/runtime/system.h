#pragma once

#include "platform/base/types.h"

// Facts about the machine, a scratch buffer for each thread, and diagnostic lines.

constexpr DWORD QVCPU_CLASS = 0x0F;
constexpr DWORD QVCPU_MMX = 0x10;
constexpr DWORD QVCPU_SSE = 0x20;
constexpr DWORD QVCPU_CMOV = 0x100;
constexpr DWORD QVCPU_FPU = 0x200;
constexpr DWORD QVCPU_TSC = 0x400;

constexpr LONG QVDEBUG_SCREEN = 1;
constexpr LONG QVDEBUG_FILE = 2;

extern "C" {
BOOL QvIsWin95();
BOOL QvGetOS(LPSTR out, LONG size);
BOOL QvIsHighColor();
BOOL QvIsAllMonitorsHighColor();
LONG QvGetCPUIDMaxLevel();
DWORD QvGetCPUSupport(DWORD mask);
BOOL QvInvalidateRect(HWND window, const RECT* rectangle, BOOL erase);
/// 128 KB that belong to the calling thread for its whole life.
void* QvGetThreadScratchBuffer(DWORD* size);
void QvDebugString(LPCSTR text, BOOL newLine, LONG mode);
}

void RefreshHighColorFlags();
