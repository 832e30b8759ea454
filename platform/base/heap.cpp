#include <cstdlib>
#include <cstring>

#include "platform/base/memory.h"

namespace {

/// In front of every block of a private heap. The heap's blocks form a ring, so that they can go all at once.
struct alignas(16) HeapBlock {
    HeapBlock* previous;
    HeapBlock* next;
    std::size_t size;
};

struct PrivateHeap {
    DWORD flags;
    HeapBlock ring;
};

constexpr std::size_t LargestBlock = PTRDIFF_MAX - sizeof(HeapBlock);

HeapBlock* BlockOf(const void* data) { return static_cast<HeapBlock*>(const_cast<void*>(data)) - 1; }

bool WantsZeros(const PrivateHeap* heap, DWORD flags) { return ((heap->flags | flags) & HEAP_ZERO_MEMORY) != 0; }

}  // namespace

HANDLE HeapCreate(DWORD flags, std::size_t, std::size_t) {
    auto* heap = static_cast<PrivateHeap*>(std::malloc(sizeof(PrivateHeap)));
    if (!heap) {
        SetLastError(ERROR_NOT_ENOUGH_MEMORY);
        return nullptr;
    }
    *heap = {flags, {&heap->ring, &heap->ring, 0}};
    return heap;
}

BOOL HeapDestroy(HANDLE handle) {
    auto* heap = static_cast<PrivateHeap*>(handle);
    if (!heap) return FALSE;
    for (HeapBlock* block = heap->ring.next; block != &heap->ring;) {
        HeapBlock* next = block->next;
        std::free(block);
        block = next;
    }
    std::free(heap);
    return TRUE;
}

void* HeapAlloc(HANDLE handle, DWORD flags, std::size_t bytes) {
    auto* heap = static_cast<PrivateHeap*>(handle);
    if (bytes > LargestBlock) return nullptr;
    const std::size_t whole = sizeof(HeapBlock) + bytes;
    auto* block = static_cast<HeapBlock*>(WantsZeros(heap, flags) ? std::calloc(1, whole) : std::malloc(whole));
    if (!block) return nullptr;
    *block = {heap->ring.previous, &heap->ring, bytes};
    block->previous->next = block;
    block->next->previous = block;
    return block + 1;
}

void* HeapReAlloc(HANDLE handle, DWORD flags, void* data, std::size_t bytes) {
    if (!data || bytes > LargestBlock) return nullptr;
    const std::size_t oldSize = BlockOf(data)->size;
    auto* block = static_cast<HeapBlock*>(std::realloc(BlockOf(data), sizeof(HeapBlock) + bytes));
    if (!block) return nullptr;
    block->size = bytes;
    block->previous->next = block;
    block->next->previous = block;
    auto* moved = reinterpret_cast<BYTE*>(block + 1);
    if (bytes > oldSize && WantsZeros(static_cast<PrivateHeap*>(handle), flags))
        std::memset(moved + oldSize, 0, bytes - oldSize);
    return moved;
}

BOOL HeapFree(HANDLE, DWORD, void* data) {
    if (!data) return TRUE;
    HeapBlock* block = BlockOf(data);
    block->previous->next = block->next;
    block->next->previous = block->previous;
    std::free(block);
    return TRUE;
}

std::size_t HeapSize(HANDLE, DWORD, const void* data) { return BlockOf(data)->size; }
