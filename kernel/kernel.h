#pragma once

#include "kernel/runtime/kernel_state.h"

// The kernel's life in a module. Every module that builds the kernel in has a state of its own.

constexpr DWORD QVKERNEL_VERSION = 0x5000075;  ///< 5.0 build 117
inline constexpr char QVKERNEL_PRODUCT[] = "Tarvex";

extern "C" {
DWORD QvKernel_GetVersion();
HRESULT QvKernel_CheckVersion(HWND owner, LPCSTR client, DWORD version, LONG mode, DWORD reserved);
LONG QvKernelGetThreadCount();
HWND QvKernel_SetSplash(HWND window);
LRESULT QvKernel_UserPrefChanges(HWND window, UINT message, WPARAM wParam, LPARAM lParam);
}

/// What a module's DllMain hands on when it builds the kernel in.
BOOL KernelMain(HINSTANCE instance, DWORD reason, void* reserved);

HWND SplashWindow();
/// The process only lists effects for its parent: no windows, no settings.
bool IsRunnerProcess();
