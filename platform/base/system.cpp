#include "platform/base/system.h"

#include <sched.h>
#include <sys/auxv.h>
#include <sys/utsname.h>
#include <unistd.h>

#include <bit>
#include <fstream>
#include <map>
#include <string>
#include <string_view>

#include "platform/base/processor.h"

namespace {

constexpr DWORD_PTR FirstAddress = 0x10000;  // the kernel maps nothing below

/// One page below the end of a process's half, which is a power of 2. What the kernel tells a process lies close to it.
DWORD_PTR LastAddress() {
    return std::bit_ceil(getauxval(AT_RANDOM)) - static_cast<DWORD_PTR>(sysconf(_SC_PAGESIZE)) - 1;
}

/// Those that this process may use.
cpu_set_t Processors() {
    cpu_set_t processors;
    CPU_ZERO(&processors);
    if (sched_getaffinity(0, sizeof processors, &processors) != 0) CPU_SET(0, &processors);
    return processors;
}

DWORD_PTR MaskOf(const cpu_set_t& processors) {
    DWORD_PTR mask = 0;
    for (std::size_t i = 0; i < sizeof mask * 8; ++i)
        if (CPU_ISSET(i, &processors)) mask |= DWORD_PTR{1} << i;
    return mask;
}

/// The kernel's list of "Name: value kB", in bytes.
std::map<std::string, ULONGLONG> MemoryFacts() {
    std::map<std::string, ULONGLONG> facts;
    std::ifstream list("/proc/meminfo");
    std::string name, unit;
    for (ULONGLONG kilobytes; list >> name >> kilobytes && std::getline(list, unit);) facts[name] = kilobytes * 1024;
    return facts;
}

}  // namespace

BOOL GetVersionEx(OSVERSIONINFO* information) {
    *information = {.dwOSVersionInfoSize = sizeof *information, .dwMajorVersion = 5, .dwPlatformId = VER_PLATFORM_UNIX};
    return TRUE;
}

std::string SystemName() {
    constexpr std::string_view Field = "PRETTY_NAME=";
    std::ifstream facts("/etc/os-release");
    for (std::string line; std::getline(facts, line);) {
        if (!line.starts_with(Field)) continue;
        line.erase(0, Field.size());
        std::erase(line, '"');
        return line;
    }
    return "Linux";
}

std::string SystemRelease() {
    utsname facts{};
    return uname(&facts) == 0 ? facts.release : "";
}

void GetSystemInfo(SYSTEM_INFO* information) {
    const auto pageSize = static_cast<DWORD>(sysconf(_SC_PAGESIZE));
    const cpu_set_t processors = Processors();
    *information = {.dwPageSize = pageSize,
                    .lpMinimumApplicationAddress = reinterpret_cast<void*>(FirstAddress),
                    .lpMaximumApplicationAddress = reinterpret_cast<void*>(LastAddress()),
                    .dwActiveProcessorMask = MaskOf(processors),
                    .dwNumberOfProcessors = static_cast<DWORD>(CPU_COUNT(&processors)),
                    .dwProcessorType = HighestCpuidLevel() < 0 ? 0 : PROCESSOR_INTEL_PENTIUM,
                    .dwAllocationGranularity = pageSize};
}

void GlobalMemoryStatus(MEMORYSTATUS* status) {
    std::map<std::string, ULONGLONG> facts = MemoryFacts();
    const ULONGLONG total = facts["MemTotal:"], available = facts["MemAvailable:"];
    *status = {.dwLength = sizeof *status,
               .dwMemoryLoad = total ? static_cast<DWORD>((total - available) * 100 / total) : 0,
               .dwTotalPhys = total,
               .dwTotalPageFile = total + facts["SwapTotal:"],
               .dwTotalVirtual = LastAddress() - FirstAddress + 1};
}
