#include "kernel/kernel.h"
#include "kernel/runtime/printf.h"

// A plug-in with the kernel built in. Its calls show that kernel's state.

extern "C" {
void PluginAddToken(LPCSTR name, LPCSTR text) { QvPrintF_AddToken(name, text); }
LONG PluginPrint(LPSTR out, LPCSTR format) { return QvPrintF(out, format); }
HINSTANCE PluginKernelModule() { return KernelModule(); }
}
