#include "platform/base/memory.h"

#include <malloc.h>

#include <atomic>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <new>

namespace {

/// Stands in front of every block, and keeps the block itself aligned to 16 bytes.
struct alignas(16) BlockHeader {
    std::size_t size;
};

constexpr std::size_t LargestBlock = PTRDIFF_MAX - sizeof(BlockHeader);

/// Which addresses are the start of a live block: one bit for every 16 bytes of address space, in three levels
/// whose parts are made when first needed and then stay. Nobody ever waits here: a look-up is three reads, a change
/// one atomic operation.
class BlockTable {
public:
    /// False when there is no memory for the table.
    bool Add(const void* block) {
        std::atomic<std::uint64_t>* word = FindOrMakeWord(block);
        if (!word) return false;
        word->fetch_or(Bit(block));
        return true;
    }

    /// False when no live block begins there.
    bool Remove(const void* block) {
        std::atomic<std::uint64_t>* word = FindWord(block);
        return word && (word->fetch_and(~Bit(block)) & Bit(block)) != 0;
    }

    bool Contains(const void* address) const {
        const std::atomic<std::uint64_t>* word = FindWord(address);
        return word && (word->load(std::memory_order_relaxed) & Bit(address)) != 0;
    }

private:
    static constexpr int GranuleBits = 4, WordBits = 6, LeafBits = 10, MiddleBits = 13, RootBits = 15;
    // Together 48, since ARM has one more than x86.
    static constexpr int LeafShift = GranuleBits + WordBits;
    static constexpr int MiddleShift = LeafShift + LeafBits;
    static constexpr int RootShift = MiddleShift + MiddleBits;

    using Leaf = std::atomic<std::uint64_t>[1 << LeafBits];
    struct Middle {
        std::atomic<Leaf*> leaves[1 << MiddleBits];
    };

    static UINT_PTR Value(const void* address) { return reinterpret_cast<UINT_PTR>(address); }
    static std::size_t Part(const void* address, int shift, int bits) {
        return Value(address) >> shift & ((std::size_t{1} << bits) - 1);
    }
    static std::uint64_t Bit(const void* address) { return std::uint64_t{1} << Part(address, GranuleBits, WordBits); }
    static bool CanHoldBlock(const void* address) {
        return Value(address) % (1 << GranuleBits) == 0 && Value(address) >> (RootShift + RootBits) == 0;
    }

    std::atomic<std::uint64_t>* FindWord(const void* address) const {
        if (!CanHoldBlock(address)) return nullptr;
        const Middle* middle = root_[Part(address, RootShift, RootBits)].load(std::memory_order_acquire);
        if (!middle) return nullptr;
        Leaf* leaf = middle->leaves[Part(address, MiddleShift, MiddleBits)].load(std::memory_order_acquire);
        return leaf ? &(*leaf)[Part(address, LeafShift, LeafBits)] : nullptr;
    }

    std::atomic<std::uint64_t>* FindOrMakeWord(const void* address) {
        if (!CanHoldBlock(address)) return nullptr;
        Middle* middle = FindOrMake(root_[Part(address, RootShift, RootBits)]);
        if (!middle) return nullptr;
        Leaf* leaf = FindOrMake(middle->leaves[Part(address, MiddleShift, MiddleBits)]);
        return leaf ? &(*leaf)[Part(address, LeafShift, LeafBits)] : nullptr;
    }

    template <typename Level>
    static Level* FindOrMake(std::atomic<Level*>& slot) {
        Level* present = slot.load(std::memory_order_acquire);
        if (present) return present;
        void* made = std::calloc(1, sizeof(Level));
        if (!made) return nullptr;
        if (slot.compare_exchange_strong(present, static_cast<Level*>(made))) return static_cast<Level*>(made);
        std::free(made);  // another thread was faster
        return present;
    }

    std::atomic<Middle*> root_[1 << RootBits];
};

constinit BlockTable liveBlocks;

BlockHeader* HeaderOf(void* block) { return static_cast<BlockHeader*>(block) - 1; }

}  // namespace

HGLOBAL GlobalAlloc(UINT flags, std::size_t bytes) {
    void* memory = nullptr;
    if (bytes <= LargestBlock) {
        const std::size_t whole = sizeof(BlockHeader) + bytes;
        memory = flags & GMEM_ZEROINIT ? std::calloc(1, whole) : std::malloc(whole);
    }
    if (memory) {
        HGLOBAL block = new (memory) BlockHeader{bytes} + 1;
        if (liveBlocks.Add(block)) return block;
        std::free(memory);
    }
    SetLastError(ERROR_NOT_ENOUGH_MEMORY);
    return nullptr;
}

HGLOBAL GlobalReAlloc(HGLOBAL block, std::size_t bytes, UINT) {
    // The block leaves the table first: once it has moved, its old address may belong to another thread's block.
    if (!liveBlocks.Remove(block)) {
        SetLastError(ERROR_INVALID_HANDLE);
        return nullptr;
    }
    BlockHeader* header = HeaderOf(block);
    const std::size_t oldSize = header->size;
    void* memory = bytes <= LargestBlock ? std::realloc(header, sizeof(BlockHeader) + bytes) : nullptr;
    if (!memory) {
        liveBlocks.Add(block);
        SetLastError(ERROR_NOT_ENOUGH_MEMORY);
        return nullptr;
    }
    HGLOBAL moved = new (memory) BlockHeader{bytes} + 1;
    if (bytes > oldSize) std::memset(static_cast<BYTE*>(moved) + oldSize, 0, bytes - oldSize);
    if (liveBlocks.Add(moved)) return moved;
    std::free(memory);
    SetLastError(ERROR_NOT_ENOUGH_MEMORY);
    return nullptr;
}

HGLOBAL GlobalFree(HGLOBAL block) {
    if (!block) return nullptr;
    if (!liveBlocks.Remove(block)) {
        SetLastError(ERROR_INVALID_HANDLE);
        return block;
    }
    std::free(HeaderOf(block));
    return nullptr;
}

void* GlobalLock(HGLOBAL block) { return GlobalHandle(block); }

BOOL GlobalUnlock(HGLOBAL block) { return liveBlocks.Contains(block); }

std::size_t GlobalSize(HGLOBAL block) { return liveBlocks.Contains(block) ? HeaderOf(block)->size : 0; }

HGLOBAL GlobalHandle(const void* address) {
    return liveBlocks.Contains(address) ? const_cast<void*>(address) : nullptr;
}

void ReturnFreeMemory() { malloc_trim(0); }
