#include "platform/base/memory.h"

#include <gtest/gtest.h>
#include <sys/mman.h>

#include <algorithm>
#include <cstring>
#include <string_view>
#include <thread>
#include <vector>

#include "platform/base/module.h"

namespace {

bool IsFilledWith(const void* data, std::size_t from, std::size_t to, BYTE value) {
    const auto* bytes = static_cast<const BYTE*>(data);
    return std::all_of(bytes + from, bytes + to, [value](BYTE byte) { return byte == value; });
}

/// Three pages: readable and writable, read-only, none of both.
class Pages {
public:
    static constexpr std::size_t Size = 64 * 1024;  // whole pages on ARM machines as well
    Pages()
        : start_(static_cast<BYTE*>(mmap(nullptr, 3 * Size, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANON, -1, 0))) {
        std::memset(start_, 7, 2 * Size);
        mprotect(start_ + Size, Size, PROT_READ);
        mprotect(start_ + 2 * Size, Size, PROT_NONE);
    }
    ~Pages() { munmap(start_, 3 * Size); }
    BYTE* Writable() const { return start_; }
    BYTE* ReadOnly() const { return start_ + Size; }
    BYTE* Closed() const { return start_ + 2 * Size; }

private:
    BYTE* start_;
};

}  // namespace

TEST(GlobalMemory, KeepsExactSizesAndZeroFillsGrowth) {
    HGLOBAL block = GlobalAlloc(GMEM_MOVEABLE, 13);
    ASSERT_TRUE(block);
    EXPECT_EQ(reinterpret_cast<UINT_PTR>(block) % 16, 0u);
    EXPECT_EQ(GlobalSize(block), 13u);
    std::memset(GlobalLock(block), 0xAA, 13);

    block = GlobalReAlloc(block, 100'001, GMEM_MOVEABLE);
    EXPECT_EQ(GlobalSize(block), 100'001u);
    EXPECT_TRUE(IsFilledWith(block, 0, 13, 0xAA));
    EXPECT_TRUE(IsFilledWith(block, 13, 100'001, 0));

    block = GlobalReAlloc(block, 5, 0);
    EXPECT_EQ(GlobalSize(block), 5u);
    EXPECT_EQ(GlobalFree(block), nullptr);
}

TEST(GlobalMemory, KnowsOnlyTheStartOfLiveBlocks) {
    auto* block = static_cast<BYTE*>(GlobalAlloc(GPTR, 64));
    int local = 0;
    EXPECT_EQ(GlobalHandle(block), block);
    for (const void* stranger : {static_cast<const void*>(block + 1), static_cast<const void*>(block + 16),
                                 static_cast<const void*>(&local), reinterpret_cast<const void*>(UINT_PTR{16}),
                                 reinterpret_cast<const void*>(~UINT_PTR{15}), static_cast<const void*>(nullptr)})
        EXPECT_EQ(GlobalHandle(stranger), nullptr) << stranger;

    EXPECT_EQ(GlobalFree(block), nullptr);
    EXPECT_EQ(GlobalHandle(block), nullptr);
    EXPECT_EQ(GlobalFree(block), block) << "a block is freed once";
}

TEST(GlobalMemory, StaysRightWhenManyThreadsAllocate) {
    std::vector<std::thread> threads;
    for (std::size_t seed = 1; seed <= 4; ++seed)
        threads.emplace_back([seed] {
            std::vector<HGLOBAL> blocks(64);
            for (std::size_t turn = 0; turn < 20'000; ++turn) {
                HGLOBAL& block = blocks[turn * seed % blocks.size()];
                const std::size_t size = turn * seed % 400;
                block = block ? GlobalReAlloc(block, size, 0) : GlobalAlloc(0, size);
                ASSERT_EQ(GlobalSize(block), size);
                if (turn % 3 == 0) {
                    ASSERT_EQ(GlobalFree(block), nullptr);
                    block = nullptr;
                }
            }
            for (HGLOBAL block : blocks) ASSERT_EQ(GlobalFree(block), nullptr);
        });
    for (std::thread& thread : threads) thread.join();
}

TEST(PrivateHeap, GoesAsAWhole) {
    HANDLE heap = HeapCreate(HEAP_NO_SERIALIZE | HEAP_ZERO_MEMORY, 4096, 0);
    void* first = HeapAlloc(heap, 0, 10);
    void* second = HeapAlloc(heap, 0, 20);
    for (int i = 0; i < 1000; ++i) HeapAlloc(heap, 0, 100);
    std::memset(first, 1, 10);
    first = HeapReAlloc(heap, 0, first, 70'000);
    EXPECT_EQ(HeapSize(heap, 0, first), 70'000u);
    EXPECT_TRUE(IsFilledWith(first, 0, 10, 1));
    EXPECT_TRUE(IsFilledWith(first, 10, 70'000, 0));
    EXPECT_TRUE(HeapFree(heap, 0, second));
    EXPECT_TRUE(HeapDestroy(heap));  // the leak checker counts what stays
}

TEST(MemoryProbe, ReadsUpToTheFirstClosedPage) {
    const Pages pages;
    std::vector<BYTE> copy(3 * Pages::Size);
    EXPECT_EQ(ReadMemorySafely(pages.Writable() + 100, copy.data(), copy.size()), 2 * Pages::Size - 100);
    EXPECT_TRUE(IsFilledWith(copy.data(), 0, 2 * Pages::Size - 100, 7));
    EXPECT_EQ(ReadMemorySafely(nullptr, copy.data(), 1), 0u);
}

TEST(MemoryProbe, TellsWhatCanBeReadAndWritten) {
    const Pages pages;
    const struct {
        BYTE* address;
        std::size_t bytes;
        BOOL badRead, badWrite;
    } cases[] = {
        {pages.Writable(), Pages::Size, FALSE, FALSE},
        {pages.Writable() + Pages::Size - 1, 2, FALSE, TRUE},
        {pages.ReadOnly(), Pages::Size, FALSE, TRUE},
        {pages.ReadOnly(), Pages::Size + 1, TRUE, TRUE},
        {pages.Closed(), 1, TRUE, TRUE},
        {pages.Closed(), 0, FALSE, FALSE},
        {nullptr, 4, TRUE, TRUE},
    };
    for (const auto& [address, bytes, badRead, badWrite] : cases) {
        EXPECT_EQ(IsBadReadPtr(address, bytes), badRead) << address - pages.Writable() << " " << bytes;
        EXPECT_EQ(IsBadWritePtr(address, bytes), badWrite) << address - pages.Writable() << " " << bytes;
    }
    EXPECT_TRUE(IsFilledWith(pages.Writable(), 0, Pages::Size, 7));
}

TEST(MemoryProbe, FindsTheRegionAndModuleOfAnAddress) {
    MEMORY_BASIC_INFORMATION region;
    const Pages pages;
    ASSERT_EQ(VirtualQuery(pages.ReadOnly() + 5, &region, sizeof region), sizeof region);
    EXPECT_EQ(region.BaseAddress, pages.ReadOnly());
    EXPECT_EQ(region.RegionSize, Pages::Size);
    EXPECT_EQ(region.AllocationBase, region.BaseAddress);
    EXPECT_EQ(VirtualQuery(nullptr, &region, sizeof region), 0u);

    const auto* code = reinterpret_cast<const void*>(&IsFilledWith);
    ASSERT_EQ(VirtualQuery(code, &region, sizeof region), sizeof region);
    char path[MAX_PATH];
    ASSERT_GT(GetModuleFileName(static_cast<HMODULE>(region.AllocationBase), path, sizeof path), 0u);
    EXPECT_TRUE(std::string_view(path).ends_with("\\platform_base_tests")) << path;
}
