#include "kernel/runtime/system.h"

#include <cpuid.h>

#include <cstring>
#include <memory>
#include <mutex>
#include <unordered_map>

#include "kernel/runtime/numtext.h"
#include "platform/base/file.h"
#include "platform/base/memory.h"
#include "platform/base/registry.h"
#include "platform/base/sync.h"
#include "platform/base/system.h"
#include "platform/base/text.h"
#include "platform/base/thread.h"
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
    unsigned eax = 0, ebx = 0, ecx = 0, edx = 0;
    if (QvGetCPUIDMaxLevel() >= 1) __get_cpuid(1, &eax, &ebx, &ecx, &edx);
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

// ---- Scratch buffers

struct ScratchBuffers {
    Lock lock;
    std::unordered_map<DWORD, UniqueGlobal<>> ofThread;
};

ScratchBuffers* scratchBuffers = nullptr;

// ---- Debug output

HANDLE OpenDebugFile() {
    char path[MAX_PATH];
    GetProfileString("Debug", "LogToFilePath", "COM1", path, sizeof path);
    // The default names a serial port, which opens nothing here: without the setting there is no log.
    return CreateFile(path, GENERIC_WRITE, 0, nullptr, OPEN_ALWAYS, FILE_ATTRIBUTE_NORMAL, nullptr);
}

void WriteToFile(LPCSTR text, BOOL newLine) {
    static const HANDLE file = OpenDebugFile();
    if (file == INVALID_HANDLE_VALUE) return;
    WriteFile(file, text, static_cast<DWORD>(lstrlen(text)), nullptr, nullptr);
    if (newLine) WriteFile(file, "\r\n", 2, nullptr, nullptr);
}

/// Lines at the bottom of the screen, over the program's own windows.
class ScreenBox {
public:
    ScreenBox() {
        const HDC dc = Open();
        GetClipBox(dc, &box_);
        box_.left = 1;
        box_.right -= 80;
        SIZE digit{};
        GetTextExtentPoint32(dc, "0", 1, &digit);
        const UINT lines = GetProfileInt("Debug", "LogToScreenLines", 5);
        if (lines > 0) box_.top = box_.bottom - static_cast<LONG>(lines) * digit.cy;
        FillRect(dc, &box_, Brush(LTGRAY_BRUSH));
        FrameRect(dc, &box_, Brush(BLACK_BRUSH));
        InflateRect(&box_, -1, -1);
        next_ = {box_.left, box_.top};
        ReleaseDC(nullptr, dc);
    }

    void Write(LPCSTR text, BOOL newLine) {
        const HDC dc = Open();
        SIZE size{};
        GetTextExtentPoint32(dc, text, lstrlen(text), &size);
        const RECT place{next_.x, next_.y, next_.x + size.cx + 2, next_.y + size.cy};
        FillRect(dc, &place, Brush(WHITE_BRUSH));
        TextOut(dc, next_.x, next_.y, text, lstrlen(text));
        next_ = newLine ? POINT{box_.left, next_.y + size.cy} : POINT{next_.x + size.cx, next_.y};
        if (!PtInRect(&box_, next_) || next_.y + size.cy > box_.bottom) next_ = {box_.left, box_.top};
        if (box_.bottom - box_.top > 2 * size.cy) {
            const RECT rest{next_.x, next_.y, box_.right, next_.y + size.cy};
            FillRect(dc, &rest, Brush(LTGRAY_BRUSH));
        }
        ReleaseDC(nullptr, dc);
    }

private:
    static HBRUSH Brush(int stock) { return static_cast<HBRUSH>(GetStockObject(stock)); }
    static HDC Open() {
        const HDC dc = GetDC(nullptr);
        SelectObject(dc, GetStockObject(ANSI_FIXED_FONT));
        return dc;
    }

    RECT box_{};
    POINT next_{};
};

}  // namespace

BOOL QvIsWin95() { return FALSE; }

BOOL QvGetOS(LPSTR out, LONG size) {
    lstrcpyn(out, "Unknown", size);
    return FALSE;
}

BOOL QvIsHighColor() { return HighColor().screen; }
BOOL QvIsAllMonitorsHighColor() { return HighColor().allMonitors; }
void RefreshHighColorFlags() { HighColor() = QueryHighColor(); }

LONG QvGetCPUIDMaxLevel() { return static_cast<LONG>(__get_cpuid_max(0, nullptr)); }

DWORD QvGetCPUSupport(DWORD mask) {
    static const DWORD features = QueryProcessor();
    return mask ? features & mask : features;
}

BOOL QvInvalidateRect(HWND window, const RECT* rectangle, BOOL erase) {
    return InvalidateRect(window, rectangle, erase);
}

void* QvGetThreadScratchBuffer(DWORD* size) {
    if (size) *size = 0;
    if (!scratchBuffers) return nullptr;
    std::lock_guard guard(scratchBuffers->lock);
    auto& buffer = scratchBuffers->ofThread[GetCurrentThreadId()];
    if (!buffer) buffer.reset(GlobalAlloc(GPTR, ScratchBytes));
    if (buffer && size) *size = ScratchBytes;
    return buffer.get();
}

void CreateScratchBuffers() { scratchBuffers = new (std::nothrow) ScratchBuffers; }

void FreeScratchBufferOfThread() {
    if (!scratchBuffers) return;
    std::lock_guard guard(scratchBuffers->lock);
    scratchBuffers->ofThread.erase(GetCurrentThreadId());
}

void DestroyScratchBuffers() {
    delete scratchBuffers;
    scratchBuffers = nullptr;
}

void QvDebugString(LPCSTR text, BOOL newLine, LONG mode) {
    if (mode == QVDEBUG_FILE) {
        WriteToFile(text, newLine);
        return;
    }
    static ScreenBox box;
    box.Write(text, newLine);
}
