#include "kernel/ui/system_text.h"

#include <algorithm>

#include "kernel/runtime/lang.h"
#include "kernel/runtime/printf.h"
#include "kernel/runtime/system.h"
#include "platform/base/locale.h"
#include "platform/base/processor.h"
#include "platform/base/system.h"
#include "platform/window/window.h"

namespace {

constexpr ULONGLONG TenthOfMegabyte = 102'400;
constexpr std::size_t ValueColumn = 30;  // behind the longest label

class Lines {
public:
    void Section(const char* title) { text_ += (text_.empty() ? "" : "\r\n") + std::string(title) + "\r\n"; }
    void Line(const char* label, const std::string& value) {
        std::string line = std::string(4, ' ') + label + ':';
        line.resize(std::max(line.size(), ValueColumn), ' ');
        text_ += line + value + "\r\n";
    }
    void Line(const char* label, bool isThere) { Line(label, std::string(isThere ? "Yes" : "No")); }
    void Number(const char* label, DWORD value) { Line(label, Formatted("%.08Xh", value)); }

    std::string text_;
};

std::string ProcessorVendor() {
    const CpuidAnswer answer = AskCpuid(0);
    const unsigned letters[] = {answer.ebx, answer.edx, answer.ecx};
    return {reinterpret_cast<const char*>(letters), sizeof letters};
}

std::string LanguageName(LCID locale) {
    char name[80]{};
    if (locale) GetLocaleInfo(locale, LOCALE_SENGLANGUAGE, name, sizeof name);
    return name;
}

std::string ClassName(DWORD kind) {
    constexpr const char* Names[] = {"Generic", "i486", "Pentium", "Pentium Pro", "Pentium II", "Pentium III"};
    return Names[kind < std::size(Names) ? kind : 0];
}

std::string Megabytes(ULONGLONG bytes) { return Formatted("$.1z MB", static_cast<DWORD>(bytes / TenthOfMegabyte)); }

void AddDebug(Lines& lines, const SYSTEM_INFO& system, const MEMORYSTATUS& memory) {
    const auto low = [](auto value) { return static_cast<DWORD>(reinterpret_cast<DWORD_PTR>(value)); };
    lines.Section("Debug");
    lines.Number("Active processor mask", static_cast<DWORD>(system.dwActiveProcessorMask));
    lines.Number("Min. app address", low(system.lpMinimumApplicationAddress));
    lines.Number("Max. app address", low(system.lpMaximumApplicationAddress));
    lines.Line("Memory load (current)", Formatted("%d %%", memory.dwMemoryLoad));
    lines.Line("Page size", Formatted("$u KB", system.dwPageSize / 1024));
    lines.Line("Allocation granularity", Formatted("$u KB", system.dwAllocationGranularity / 1024));
    lines.Line("CMOV available", QvGetCPUSupport(QVCPU_CMOV) != 0);
    lines.Line("FCOMI available", QvGetCPUSupport(QVCPU_FPU) != 0);
    lines.Line("RDTSC available", QvGetCPUSupport(QVCPU_TSC) != 0);
    const LONG level = QvGetCPUIDMaxLevel();
    if (level >= 0) lines.Line("CPU ID level supported", Formatted("%d", level));
    if (level >= 1) {
        const CpuidAnswer facts = AskCpuid(1);
        lines.Number("Version info (EAX)", facts.eax);
        lines.Number("Features (EDX)", facts.edx);
    }
    if (level >= 2) {
        const CpuidAnswer facts = AskCpuid(2);
        lines.Number("Cache/TLB (EAX)", facts.eax);
        lines.Number("Cache/TLB (EBX)", facts.ebx);
        lines.Number("Cache/TLB (ECX)", facts.ecx);
        lines.Number("Cache/TLB (EDX)", facts.edx);
    }
}

}  // namespace

std::string SystemInformationText(const char* extra, bool debug) {
    SYSTEM_INFO system{};
    GetSystemInfo(&system);
    MEMORYSTATUS memory{};
    GlobalMemoryStatus(&memory);

    Lines lines;
    lines.Section("Operating System");
    lines.Line("Platform", SystemName());
    lines.Line("Version", SystemRelease());
    lines.Line("Language", LanguageName(QvLang_GetSystemLocale()));
    lines.Line("System Locale", LanguageName(GetSystemDefaultLCID()));
    lines.Line("User Locale", LanguageName(GetUserDefaultLCID()));

    lines.Section("Processor");
    lines.Line("Class", ClassName(QvGetCPUSupport(0) & QVCPU_CLASS));
    if (QvGetCPUIDMaxLevel() >= 0) lines.Line("Identifier", ProcessorVendor());
    lines.Line("Number of processors", Formatted("$u", system.dwNumberOfProcessors));
    lines.Line("MMX available", QvGetCPUSupport(QVCPU_MMX) != 0);
    lines.Line("Streaming SIMD available", QvGetCPUSupport(QVCPU_SSE) != 0);

    const HDC screen = GetDC(nullptr);
    const int depth = GetDeviceCaps(screen, BITSPIXEL) * GetDeviceCaps(screen, PLANES);
    ReleaseDC(nullptr, screen);
    lines.Section("Display");
    lines.Line("Primary", Formatted("%dx%dx%d", GetSystemMetrics(SM_CXSCREEN), GetSystemMetrics(SM_CYSCREEN), depth));

    lines.Section("Memory");
    lines.Line("Physical memory", Megabytes(memory.dwTotalPhys));
    lines.Line("Paging memory available", Megabytes(memory.dwTotalPageFile));
    lines.Line("Virtual memory possible", Megabytes(memory.dwTotalVirtual));

    if (debug) AddDebug(lines, system, memory);
    if (extra && *extra) lines.text_ += std::string("\r\n") + extra;
    return lines.text_;
}
