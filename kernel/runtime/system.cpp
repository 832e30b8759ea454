#include "kernel/runtime/system.h"

#include "platform/base/memory.h"
#include "platform/base/processor.h"
#include "platform/base/system.h"
#include "platform/base/text.h"
#include "platform/window/window.h"

namespace {

constexpr DWORD ScratchBytes = 131072;

// ---- Processor

DWORD QueryProcessor() {
    SYSTEM_INFO system{};
    GetSystemInfo(&system);
    DWORD kind = system.dwProcessorType == PROCESSOR_INTEL_486       ? 1
                 : system.dwProcessorType == PROCESSOR_INTEL_PENTIUM ? 2
                                                                     : 0;
    DWORD features = 0;
    const unsigned edx = AskCpuid(1).edx;
    if (edx & 1u << 4) features |= QVCPU_TSC;
    if (edx & 1u << 15) {
        features |= QVCPU_CMOV;
        if (edx & 1) {
            features |= QVCPU_FPU;
            kind = 3;
        }
    }
    if (edx & 1u << 23) {
        features |= QVCPU_MMX;
        if (kind == 3) kind = 4;
    }
    if (edx & 1u << 25) {  // every 64-bit system saves the state of this unit
        features |= QVCPU_SSE;
        kind = 5;
    }
    return features | kind;
}

// ---- Display

struct HighColorFlags {
    BOOL screen;
    BOOL allMonitors;
};

HighColorFlags QueryHighColor() {
    const auto isDeep = [](HDC dc) -> BOOL { return GetDeviceCaps(dc, BITSPIXEL) * GetDeviceCaps(dc, PLANES) > 15; };
    HighColorFlags flags{};
    const HDC screen = GetDC(nullptr);
    flags.screen = isDeep(screen);
    ReleaseDC(nullptr, screen);

    flags.allMonitors = TRUE;
    const auto measure = [](HMONITOR monitor, HDC, RECT*, LPARAM data) -> BOOL {
        MONITORINFOEX information{};
        information.cbSize = sizeof information;
        GetMonitorInfo(monitor, &information);
        const HDC dc = CreateDC("DISPLAY", information.szDevice, nullptr, nullptr);
        if (!dc) return TRUE;
        BOOL& all = *reinterpret_cast<BOOL*>(data);
        all = GetDeviceCaps(dc, BITSPIXEL) * GetDeviceCaps(dc, PLANES) > 15;
        DeleteDC(dc);
        return all;
    };
    EnumDisplayMonitors(nullptr, nullptr, measure, reinterpret_cast<LPARAM>(&flags.allMonitors));
    return flags;
}

HighColorFlags& HighColor() {
    static HighColorFlags flags = QueryHighColor();
    return flags;
}

}  // namespace

BOOL QvIsWin95() { return FALSE; }

BOOL QvGetOS(LPSTR out, LONG size) {
    lstrcpyn(out, "Unknown", size);
    return FALSE;
}

BOOL QvIsHighColor() { return HighColor().screen; }
BOOL QvIsAllMonitorsHighColor() { return HighColor().allMonitors; }
void RefreshHighColorFlags() { HighColor() = QueryHighColor(); }

LONG QvGetCPUIDMaxLevel() { return HighestCpuidLevel(); }

DWORD QvGetCPUSupport(DWORD mask) {
    static const DWORD features = QueryProcessor();
    return mask ? features & mask : features;
}

BOOL QvInvalidateRect(HWND window, const RECT* rectangle, BOOL erase) {
    return InvalidateRect(window, rectangle, erase);
}

void* QvGetThreadScratchBuffer(DWORD* size) {
    thread_local const UniqueGlobal<> buffer(GlobalAlloc(GPTR, ScratchBytes));
    if (size) *size = buffer ? ScratchBytes : 0;
    return buffer.get();
}
