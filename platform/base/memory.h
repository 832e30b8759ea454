#pragma once

#include <memory>

#include "platform/base/types.h"

// Global and local memory come from one allocator. A handle is the address of its block, so locking
// changes nothing.

constexpr UINT GMEM_FIXED = 0x0000;
constexpr UINT GMEM_MOVEABLE = 0x0002;
constexpr UINT GMEM_ZEROINIT = 0x0040;
constexpr UINT GMEM_DDESHARE = 0x2000;
constexpr UINT GHND = GMEM_MOVEABLE | GMEM_ZEROINIT;
constexpr UINT GPTR = GMEM_FIXED | GMEM_ZEROINIT;
constexpr UINT LMEM_FIXED = GMEM_FIXED;
constexpr UINT LMEM_MOVEABLE = GMEM_MOVEABLE;
constexpr UINT LMEM_ZEROINIT = GMEM_ZEROINIT;
constexpr UINT LPTR = GPTR;

HGLOBAL GlobalAlloc(UINT flags, std::size_t bytes);
/// Zero-fills what the block grows by. The block may move: keep the result.
HGLOBAL GlobalReAlloc(HGLOBAL block, std::size_t bytes, UINT flags);
/// NULL when the block is freed, else the block itself.
HGLOBAL GlobalFree(HGLOBAL block);
void* GlobalLock(HGLOBAL block);
BOOL GlobalUnlock(HGLOBAL block);
/// The exact size that was asked for; 0 for what is no live block.
std::size_t GlobalSize(HGLOBAL block);
/// The block that begins at this address, NULL when none does.
HGLOBAL GlobalHandle(const void* address);

struct GlobalDeleter {
    void operator()(void* block) const { GlobalFree(block); }
};
/// Owns a global block.
template <typename T = void>
using UniqueGlobal = std::unique_ptr<T, GlobalDeleter>;

// Private heaps: growable, unserialised, destroyed as a whole.
constexpr DWORD HEAP_NO_SERIALIZE = 0x0001;
constexpr DWORD HEAP_ZERO_MEMORY = 0x0008;

HANDLE HeapCreate(DWORD flags, std::size_t initialSize, std::size_t maximumSize);
BOOL HeapDestroy(HANDLE heap);
void* HeapAlloc(HANDLE heap, DWORD flags, std::size_t bytes);
void* HeapReAlloc(HANDLE heap, DWORD flags, void* block, std::size_t bytes);
BOOL HeapFree(HANDLE heap, DWORD flags, void* block);
std::size_t HeapSize(HANDLE heap, DWORD flags, const void* block);

/// Gives the system back what the process has freed and would keep for later.
void ReturnFreeMemory();

/// Copies memory that may be unreadable; the number of bytes that could be read. Never faults, and needs no heap.
std::size_t ReadMemorySafely(const void* source, void* destination, std::size_t bytes);
BOOL IsBadReadPtr(const void* address, std::size_t bytes);
BOOL IsBadWritePtr(void* address, std::size_t bytes);  ///< leaves the memory as it is

struct MEMORY_BASIC_INFORMATION {
    void* BaseAddress;     ///< of the region that holds the address
    void* AllocationBase;  ///< of a loaded module: its handle value as an address
    std::size_t RegionSize;
};
/// The size of the record, or 0 when nothing is mapped at the address. Needs no heap.
std::size_t VirtualQuery(const void* address, MEMORY_BASIC_INFORMATION* information, std::size_t size);
