#include "kernel/runtime/list.h"

#include <malloc.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <new>
#include <utility>
#include <vector>

#include "platform/base/memory.h"
#include "platform/base/thread.h"

namespace {

constexpr DWORD ListMagic = FourCC("QVLS");
constexpr LONG DefaultSlots = 16;
constexpr LONG SmallestSlots = 4;
constexpr LONG LargestGrowBy = 66560;

class ListLock {
public:
    explicit ListLock(tQVLIST* list) : list_(list->options & QVLIST_THREADSAFE ? list : nullptr) {
        if (list_) EnterCriticalSection(&list_->lock);
    }
    ~ListLock() {
        if (list_) LeaveCriticalSection(&list_->lock);
    }
    ListLock(const ListLock&) = delete;
    ListLock& operator=(const ListLock&) = delete;

private:
    tQVLIST* list_;
};

bool IsArray(const tQVLIST* list) { return list->options & QVLIST_ARRAY; }
bool IsHeap(const tQVLIST* list) { return list->options & QVLIST_HEAP; }

BYTE* Slot(const tQVLIST* list, LONG index) { return QvList_Record<BYTE>(list, index); }
std::size_t SlotBytes(const tQVLIST* list, LONG slots) { return static_cast<std::size_t>(slots) * list->itemSize; }

/// What callbacks get: the record of an array list, the stored pointer of the others.
const void* Item(const tQVLIST* list, LONG index) {
    return IsArray(list) ? Slot(list, index) : QvList_Item<void>(list, index);
}

LONGLONG WholeBlocks(const tQVLIST* list, LONGLONG slots) {
    return (slots + list->growBy - 1) / list->growBy * list->growBy;
}

HRESULT Reallocate(tQVLIST* list, LONGLONG slots) {
    if (slots > INT32_MAX || slots * list->itemSize > INT32_MAX) return E_OUTOFMEMORY;
    const std::size_t bytes = SlotBytes(list, std::max<LONG>(static_cast<LONG>(slots), 1));
    void* items = GlobalReAlloc(list->items, bytes, GHND);
    if (!items) return E_OUTOFMEMORY;
    list->items = items;
    list->allocated = static_cast<LONG>(slots);
    return S_OK;
}

HRESULT Grow(tQVLIST* list, LONG slots) { return Reallocate(list, list->allocated + WholeBlocks(list, slots)); }

HRESULT Shrink(tQVLIST* list, LONG slots) {
    const LONG free = list->allocated - list->count;
    LONGLONG release = WholeBlocks(list, slots < 0 ? free : slots);
    if (release > free) release = std::min<LONGLONG>(release - list->growBy, free);
    return release <= 0 ? S_OK : Reallocate(list, list->allocated - release);
}

/// After a cut: a single free block stays for what comes next.
HRESULT ShrinkToUse(tQVLIST* list) {
    const LONG free = list->allocated - list->count;
    return free > list->growBy ? Shrink(list, free) : S_OK;
}

void* AllocateItem(tQVLIST* list, LONG size) {
    if (size < 0) return nullptr;
    return list->privateHeap ? HeapAlloc(list->privateHeap, list->heapAllocationFlags, size)
                             : std::calloc(1, std::max<LONG>(size, 1));
}

void FreeItem(tQVLIST* list, void* item) {
    if (!item) return;
    if (list->privateHeap)
        HeapFree(list->privateHeap, list->heapFlags, item);
    else
        std::free(item);
}

std::size_t ItemBytes(const tQVLIST* list, void* item) {
    return list->privateHeap ? HeapSize(list->privateHeap, list->heapFlags, item) : malloc_usable_size(item);
}

HRESULT InsertSlots(tQVLIST* list, LONG index, const void* items, LONG count) {
    if (count == 0) return S_OK;
    if (index < 0 || index >= list->count) index = list->count;
    if (static_cast<LONGLONG>(list->count) + count > list->allocated) {
        if (const HRESULT hr = Grow(list, count); FAILED(hr)) return hr;
    }
    std::memmove(Slot(list, index + count), Slot(list, index), SlotBytes(list, list->count - index));
    std::memcpy(Slot(list, index), items, SlotBytes(list, count));
    list->count += count;
    list->pendingItem = nullptr;
    return S_OK;
}

/// Closes the gap and leaves the vacated slots zero-filled. The items themselves live on.
void RemoveSlots(tQVLIST* list, LONG index, LONG count) {
    const LONG behind = list->count - index - count;
    std::memmove(Slot(list, index), Slot(list, index + count), SlotBytes(list, behind));
    std::memset(Slot(list, index + behind), 0, SlotBytes(list, count));
    list->count -= count;
}

struct Range {
    LONG start, count;
};

/// A negative start is 0; a negative count, or one that reaches past the end, goes to the end.
Range Limit(const tQVLIST* list, LONG start, LONG count) {
    start = std::max<LONG>(start, 0);
    const LONG most = std::max<LONG>(list->count - start, 0);
    return {start, count < 0 || count > most ? most : count};
}

struct Place {
    LONG index;
    bool isEqual;
};

Place FindPlace(const tQVLIST* list, const void* key, Range range, QVLISTCOMPARE compare) {
    LONG low = range.start;
    LONG left = range.count;
    while (left > 0) {
        const LONG middle = low + (left - 1) / 2;
        const LONG order = compare(list->sortCriteria, key, Item(list, middle));
        if (order == 0) return {middle, true};
        if (order < 0) {
            left = middle - low;
        } else {
            left -= middle - low + 1;
            low = middle + 1;
        }
    }
    return {low, false};
}

void SortRecords(tQVLIST* list, LONG_PTR criteria, QVLISTCOMPARE compare) {
    std::vector<const BYTE*> order(list->count);
    for (LONG i = 0; i < list->count; ++i) order[i] = Slot(list, i);
    std::stable_sort(order.begin(), order.end(),
                     [=](const BYTE* a, const BYTE* b) { return compare(criteria, b, a) > 0; });
    std::vector<BYTE> sorted(SlotBytes(list, list->count));
    for (LONG i = 0; i < list->count; ++i)
        std::memcpy(&sorted[SlotBytes(list, i)], order[i], static_cast<std::size_t>(list->itemSize));
    std::memcpy(list->items, sorted.data(), sorted.size());
}

}  // namespace

HRESULT QvList_CreateExZ(tQVLIST** out, LONG itemSize, LONG initialCount, LONG growBy, DWORD options, DWORD, DWORD,
                         DWORD) {
    if (!out) return E_FAIL;
    const bool isCallers = options & QVLIST_CALLERRECORD;
    tQVLIST* list = isCallers ? *out : nullptr;
    if (isCallers && !list) return E_FAIL;
    if (!isCallers) *out = nullptr;
    if ((options & QVLIST_HEAP) && (options & QVLIST_ARRAY)) return E_FAIL;

    if (isCallers)
        std::memset(static_cast<void*>(list), 0, sizeof *list);
    else
        list = static_cast<tQVLIST*>(std::calloc(1, sizeof *list));
    if (!list) return E_OUTOFMEMORY;

    list->magic = ListMagic;
    list->options = options | QVLIST_ANYTHREAD;
    list->itemSize = options & QVLIST_ARRAY ? std::max<LONG>((itemSize + 3) & ~3, 4) : sizeof(void*);
    list->growBy = std::clamp(growBy < 1 ? DefaultSlots : growBy, SmallestSlots, LargestGrowBy);
    list->ownerThread = GetCurrentThreadId();
    list->heapFlags = HEAP_NO_SERIALIZE;
    list->heapAllocationFlags = HEAP_NO_SERIALIZE | HEAP_ZERO_MEMORY;
    if (options & QVLIST_THREADSAFE) InitializeCriticalSection(&list->lock);

    const LONG wanted = initialCount < 1 ? DefaultSlots : std::max(initialCount, SmallestSlots);
    list->allocated = static_cast<LONG>(std::min<LONGLONG>(WholeBlocks(list, wanted), INT32_MAX));
    list->items = GlobalAlloc(GPTR, SlotBytes(list, list->allocated));
    const bool hasPrivateHeap = (options & QVLIST_HEAP) && (options & QVLIST_PRIVATEHEAP);
    if (hasPrivateHeap) list->privateHeap = HeapCreate(list->heapFlags, 4096, 0);
    if (!list->items || (hasPrivateHeap && !list->privateHeap)) {
        QvList_Destroy(list);
        return E_OUTOFMEMORY;
    }
    *out = list;
    return S_OK;
}

HRESULT QvList_Destroy(tQVLIST* list) {
    if (!list) return S_OK;
    if (list->privateHeap) {
        HeapDestroy(list->privateHeap);
    } else if (IsHeap(list)) {
        for (LONG i = 0; i < list->count; ++i) FreeItem(list, QvList_Item<void>(list, i));
        FreeItem(list, list->pendingItem);
    }
    if (list->items) GlobalFree(list->items);
    if (list->options & QVLIST_THREADSAFE) DeleteCriticalSection(&list->lock);
    list->magic = 0;
    if (!(list->options & QVLIST_CALLERRECORD)) std::free(static_cast<void*>(list));
    return S_OK;
}

BOOL QvList_IsList(const tQVLIST* list, LONG size) {
    return size == sizeof(tQVLIST) && list && !IsBadReadPtr(list, sizeof *list) && list->magic == ListMagic;
}

BOOL QvList_IsListFast(const tQVLIST* list) { return list && list->magic == ListMagic; }

BOOL QvList_IsValidIndexSlow(tQVLIST* list, LONG index) {
    ListLock lock(list);
    return index >= 0 && index < list->count;
}

LONG_PTR QvList_SetUserData(tQVLIST* list, LONG_PTR value) {
    return __atomic_exchange_n(&list->userData, value, __ATOMIC_SEQ_CST);
}

LONG_PTR QvList_GetUserData(tQVLIST* list) { return list->userData; }
DWORD QvList_GetCreateOptions(tQVLIST* list) { return list->options; }
LONG_PTR QvList_GetSortCriteria(tQVLIST* list) { return list->sortCriteria; }
DWORD QvList_GetThreadOwner(tQVLIST* list) { return list->ownerThread; }

HRESULT QvList_SetThreadOwner(tQVLIST* list, DWORD threadId) {
    list->ownerThread = threadId ? threadId : GetCurrentThreadId();
    return S_OK;
}

LONG QvList_GetFileAndLine(tQVLIST*, LPSTR text, LONG*) {
    *text = 0;
    return -1;
}

HRESULT QvList_GrowAllocated(tQVLIST* list, LONG slots) {
    ListLock lock(list);
    return Grow(list, slots <= 0 ? list->growBy : slots);
}

HRESULT QvList_ShrinkAllocated(tQVLIST* list, LONG slots) {
    ListLock lock(list);
    return Shrink(list, slots);
}

HRESULT QvList_InsertList(tQVLIST* list, LONG index, const void* items, LONG count) {
    ListLock lock(list);
    if (!items) return count == -1 && list->pendingItem ? InsertSlots(list, index, &list->pendingItem, 1) : E_FAIL;
    if (count >= 0 && IsHeap(list)) return E_FAIL;
    if (count == INT32_MIN) return E_OUTOFMEMORY;
    return InsertSlots(list, index, items, std::abs(count));
}

HRESULT QvList_DeleteList(tQVLIST* list, LONG index, LONG count, BOOL shrink) {
    ListLock lock(list);
    if (index < 0 && count < 0) {
        if (!list->pendingItem) return E_FAIL;
        FreeItem(list, std::exchange(list->pendingItem, nullptr));
        return S_OK;
    }
    if (count < 0) count = list->count - index;
    if (count < 1) return S_OK;
    if (index < 0 || index >= list->count) return E_FAIL;
    count = std::min(count, list->count - index);
    if (IsHeap(list))
        for (LONG i = index; i < index + count; ++i) FreeItem(list, QvList_Item<void>(list, i));
    RemoveSlots(list, index, count);
    return shrink ? ShrinkToUse(list) : S_OK;
}

HRESULT QvList_ArrayForceItemCount(tQVLIST* list, LONG count, BOOL shrink) {
    ListLock lock(list);
    if (!IsArray(list) || count < 0) return E_FAIL;
    if (count > list->allocated) {
        if (const HRESULT hr = Grow(list, count - list->allocated); FAILED(hr)) return hr;
    }
    list->count = count;
    return shrink ? ShrinkToUse(list) : S_OK;
}

HRESULT QvList_MoveRange(tQVLIST* list, LONG from, LONG to, LONG count) {
    if (from < 0) return E_INVALIDARG;
    ListLock lock(list);
    to = std::max<LONG>(to, 0);
    if (count < 0) count = list->count - std::max(from, to);
    if (static_cast<LONGLONG>(from) + count > list->count || static_cast<LONGLONG>(to) + count > list->count)
        return E_FAIL;
    if (count < 1 || from == to) return S_OK;

    std::unique_ptr<BYTE[]> run(new (std::nothrow) BYTE[SlotBytes(list, count)]);
    if (!run) return E_OUTOFMEMORY;
    std::memcpy(run.get(), Slot(list, from), SlotBytes(list, count));
    if (from < to)
        std::memmove(Slot(list, from), Slot(list, from + count), SlotBytes(list, to - from));
    else
        std::memmove(Slot(list, to + count), Slot(list, to), SlotBytes(list, from - to));
    std::memcpy(Slot(list, to), run.get(), SlotBytes(list, count));
    return S_OK;
}

LONG QvList_FindSpecificItemRange(tQVLIST* list, LONG start, LONG count, const void* item) {
    ListLock lock(list);
    const Range range = Limit(list, start, count);
    for (LONG i = range.start; i < range.start + range.count; ++i) {
        const bool isEqual = IsArray(list)
                                 ? std::memcmp(Slot(list, i), item, static_cast<std::size_t>(list->itemSize)) == 0
                                 : QvList_Item<void>(list, i) == item;
        if (isEqual) return i;
    }
    return -1;
}

LONG QvList_FindItemRange(tQVLIST* list, LONG start, LONG count, const void* key, QVLISTMATCH match) {
    ListLock lock(list);
    const Range range = Limit(list, start, count);
    for (LONG i = range.start; i < range.start + range.count; ++i)
        if (match(key, Item(list, i)) == 0) return i;
    return -1;
}

LONG QvList_FindSortedItemRange(tQVLIST* list, const void* key, LONG start, LONG count, QVLISTCOMPARE compare) {
    ListLock lock(list);
    const Place place = FindPlace(list, key, Limit(list, start, count), compare);
    return place.isEqual ? place.index : -1;
}

LONG QvList_FindSortedInsertIndexRange(tQVLIST* list, const void* key, LONG start, LONG count, QVLISTCOMPARE compare) {
    ListLock lock(list);
    if (start > list->count) return -1;
    return FindPlace(list, key, Limit(list, start, count), compare).index;
}

HRESULT QvList_Sort(tQVLIST* list, LONG_PTR criteria, QVLISTCOMPARE compare) {
    ListLock lock(list);
    list->sortCriteria = criteria;
    if (list->count < 2 || !compare) return S_OK;
    if (IsArray(list)) {
        SortRecords(list, criteria, compare);
    } else {
        const auto items = static_cast<const void**>(list->items);
        std::stable_sort(items, items + list->count,
                         [=](const void* a, const void* b) { return compare(criteria, b, a) > 0; });
    }
    return S_OK;
}

HRESULT QvList_HeapSort(tQVLIST* list, LONG_PTR criteria, QVLISTCOMPARE compare) {
    return QvList_Sort(list, criteria, compare);
}

HRESULT QvList_SortTo(tQVLIST* destination, tQVLIST* source, LONG_PTR criteria, QVLISTCOMPARE compare) {
    ListLock lock(source);
    destination->sortCriteria = criteria;
    for (LONG i = 0; i < source->count; ++i) {
        const LONG index = QvList_FindSortedInsertIndexRange(destination, Item(source, i), 0, -1, compare);
        QvList_InsertList(destination, index, Slot(source, i), 1);
    }
    return S_OK;
}

HRESULT QvList_AllocItem(tQVLIST* list, LONG size, void** item) {
    *item = nullptr;
    ListLock lock(list);
    if (!IsHeap(list) || list->pendingItem) return E_FAIL;
    list->pendingItem = AllocateItem(list, size);
    if (!list->pendingItem) return E_OUTOFMEMORY;
    *item = list->pendingItem;
    return S_OK;
}

HRESULT QvList_AllocAndInsertItem(tQVLIST* list, const void* data, LONG size, LONG index, LONG* insertedAt) {
    if (insertedAt) *insertedAt = -1;
    ListLock lock(list);
    void* item = nullptr;
    if (const HRESULT hr = QvList_AllocItem(list, size, &item); FAILED(hr)) return hr;
    if (data) std::memcpy(item, data, static_cast<std::size_t>(size));
    if (index < 0 || index >= list->count) index = list->count;
    if (const HRESULT hr = InsertSlots(list, index, &list->pendingItem, 1); FAILED(hr)) {
        QvList_DeleteList(list, -1, -1, FALSE);
        return hr;
    }
    if (insertedAt) *insertedAt = index;
    return S_OK;
}

LONG QvList_AllocSize(tQVLIST* list, LONG index) {
    ListLock lock(list);
    if (index >= 0) {
        if (index >= list->count) return 0;
        return IsArray(list) ? list->itemSize : static_cast<LONG>(ItemBytes(list, QvList_Item<void>(list, index)));
    }
    std::size_t total = GlobalSize(list->items) + sizeof *list;
    if (!IsArray(list))
        for (LONG i = 0; i < list->count; ++i) total += ItemBytes(list, QvList_Item<void>(list, i));
    return static_cast<LONG>(total);
}

HRESULT QvList_ReAllocItem(tQVLIST* list, LONG index, LONG size) {
    ListLock lock(list);
    if (!IsHeap(list)) return E_FAIL;
    void*& item = static_cast<void**>(list->items)[index];
    void* moved = list->privateHeap ? HeapReAlloc(list->privateHeap, list->heapAllocationFlags, item, size)
                                    : std::realloc(item, std::max<LONG>(size, 1));
    if (!moved) return E_OUTOFMEMORY;
    item = moved;
    return S_OK;
}

HRESULT QvList_MoveItemsBetweenHeapLists(tQVLIST* destination, LONG index, tQVLIST* source, LONG start, LONG count) {
    if (destination == source) return E_FAIL;
    ListLock lockDestination(destination);
    ListLock lockSource(source);
    if (!IsHeap(destination) || !IsHeap(source) || destination->pendingItem) return E_FAIL;
    // The destination frees the items in its own way, so a private heap's can't change hands.
    if (destination->privateHeap || source->privateHeap) return E_FAIL;
    if (count < 0) count = source->count;
    if (count == 0) return S_OK;
    if (start < 0 || static_cast<LONGLONG>(start) + count > source->count) return E_FAIL;
    if (const HRESULT hr = InsertSlots(destination, index, Slot(source, start), count); FAILED(hr)) return hr;
    RemoveSlots(source, start, count);
    return S_OK;
}
