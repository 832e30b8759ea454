#include <fcntl.h>
#include <linux/futex.h>
#include <sys/syscall.h>
#include <sys/uio.h>
#include <unistd.h>

#include <algorithm>

#include "platform/base/memory.h"
#include "platform/base/module.h"
#include "platform/base/native.h"

namespace {

// No page of the machines we run on is smaller; larger ones are only asked more often.
constexpr std::size_t PageSize = 4096;

std::size_t BytesLeftInPage(UINT_PTR address) { return PageSize - address % PageSize; }

std::size_t ReadWithinPage(UINT_PTR source, void* destination, std::size_t bytes) {
    const iovec local{destination, bytes};
    const iovec remote{reinterpret_cast<void*>(source), bytes};
    const ssize_t read = process_vm_readv(getpid(), &local, 1, &remote, 1, 0);
    return read < 0 ? 0 : static_cast<std::size_t>(read);
}

bool IsReadable(UINT_PTR address) {
    BYTE ignored;
    return ReadWithinPage(address, &ignored, 1) == 1;
}

/// Has the kernel add 0 to the word: that needs write access, reports its absence instead of faulting, and is
/// atomic, so that what other threads write there at the same moment isn't lost.
bool IsWritable(UINT_PTR address) {
    DWORD nobodyWaitsHere = 0;
    void* word = reinterpret_cast<void*>(address & ~UINT_PTR{3});
    constexpr int AddNothing = FUTEX_OP(FUTEX_OP_ADD, 0, FUTEX_OP_CMP_LT, 0);
    return syscall(SYS_futex, &nobodyWaitsHere, FUTEX_WAKE_OP | FUTEX_PRIVATE_FLAG, 0, 0, word, AddNothing) >= 0;
}

template <typename Test>
bool HoldsForEachPage(const void* start, std::size_t bytes, Test test) {
    for (auto address = reinterpret_cast<UINT_PTR>(start); bytes > 0;) {
        if (!test(address)) return false;
        const std::size_t step = std::min(bytes, BytesLeftInPage(address));
        address += step;
        bytes -= step;
    }
    return true;
}

/// Finds the region of an address in the kernel's list, whose lines begin with "start-end ".
bool FindRegion(UINT_PTR address, UINT_PTR* start, UINT_PTR* end) {
    const Descriptor list(open("/proc/self/maps", O_RDONLY | O_CLOEXEC));
    char buffer[4096];
    UINT_PTR bounds[2]{};
    std::size_t field = 0;
    bool found = false;
    for (ssize_t length; !found && (length = read(list.Get(), buffer, sizeof buffer)) > 0;) {
        for (const char* c = buffer; !found && c < buffer + length; ++c) {
            if (*c == '\n') {
                bounds[0] = bounds[1] = field = 0;
            } else if (field == 2) {
                continue;
            } else if (*c == '-' || *c == ' ') {
                found = ++field == 2 && bounds[0] <= address && address < bounds[1];
            } else {
                bounds[field] = bounds[field] << 4 | static_cast<UINT_PTR>(*c <= '9' ? *c - '0' : *c - 'a' + 10);
            }
        }
    }
    *start = bounds[0];
    *end = bounds[1];
    return found;
}

}  // namespace

std::size_t ReadMemorySafely(const void* source, void* destination, std::size_t bytes) {
    const auto start = reinterpret_cast<UINT_PTR>(source);
    std::size_t done = 0;
    while (done < bytes) {
        const std::size_t step = std::min(bytes - done, BytesLeftInPage(start + done));
        const std::size_t read = ReadWithinPage(start + done, static_cast<BYTE*>(destination) + done, step);
        done += read;
        if (read < step) break;
    }
    return done;
}

BOOL IsBadReadPtr(const void* address, std::size_t bytes) { return !HoldsForEachPage(address, bytes, IsReadable); }

BOOL IsBadWritePtr(void* address, std::size_t bytes) { return !HoldsForEachPage(address, bytes, IsWritable); }

std::size_t VirtualQuery(const void* address, MEMORY_BASIC_INFORMATION* information, std::size_t size) {
    UINT_PTR start, end;
    if (size < sizeof *information || !FindRegion(reinterpret_cast<UINT_PTR>(address), &start, &end)) return 0;
    const HMODULE module = ModuleFromAddress(address);
    information->BaseAddress = reinterpret_cast<void*>(start);
    information->AllocationBase = module ? static_cast<void*>(module) : information->BaseAddress;
    information->RegionSize = end - start;
    return sizeof *information;
}
