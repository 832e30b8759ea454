#pragma once

#include "platform/base/sync.h"
#include "platform/base/types.h"

// The one growable sequence of the whole program: records stored inline (array list), the caller's pointers
// (pointer list), or blocks that the list owns (heap list). Indexes are signed and start at 0.

constexpr DWORD QVLIST_HEAP = 0x2;
constexpr DWORD QVLIST_ARRAY = 0x4;
constexpr DWORD QVLIST_CALLERRECORD = 0x8;
constexpr DWORD QVLIST_PRIVATEHEAP = 0x10000000;
constexpr DWORD QVLIST_ANYTHREAD = 0x40000000;
constexpr DWORD QVLIST_THREADSAFE = 0x80000000;

struct tQVLIST {
    LONG count;
    LONG itemSize;  ///< bytes of a slot
    void* items;    ///< the slots: records of an array list, pointers of the others
    CRITICAL_SECTION lock;
    DWORD magic;
    DWORD options;
    LONG_PTR userData;
    LONG_PTR sortCriteria;
    DWORD ownerThread;
    LONG allocated;
    LONG growBy;
    HANDLE privateHeap;
    DWORD heapAllocationFlags;
    DWORD heapFlags;
    void* pendingItem;
};

using QVLISTCOMPARE = LONG (*)(LONG_PTR criteria, const void* a, const void* b);
using QVLISTMATCH = LONG (*)(const void* key, const void* item);  ///< 0 for the one sought

extern "C" {
HRESULT QvList_CreateExZ(tQVLIST** list, LONG itemSize, LONG initialCount, LONG growBy, DWORD options, DWORD reserved1,
                         DWORD reserved2, DWORD reserved3);
HRESULT QvList_Destroy(tQVLIST* list);
BOOL QvList_IsList(const tQVLIST* list, LONG size);
BOOL QvList_IsListFast(const tQVLIST* list);
BOOL QvList_IsValidIndexSlow(tQVLIST* list, LONG index);
LONG_PTR QvList_SetUserData(tQVLIST* list, LONG_PTR value);
LONG_PTR QvList_GetUserData(tQVLIST* list);
DWORD QvList_GetCreateOptions(tQVLIST* list);
LONG_PTR QvList_GetSortCriteria(tQVLIST* list);
DWORD QvList_GetThreadOwner(tQVLIST* list);
HRESULT QvList_SetThreadOwner(tQVLIST* list, DWORD threadId);
LONG QvList_GetFileAndLine(tQVLIST* list, LPSTR text, LONG* line);
HRESULT QvList_GrowAllocated(tQVLIST* list, LONG slots);
HRESULT QvList_ShrinkAllocated(tQVLIST* list, LONG slots);
/// A heap list takes over the caller's pointers only with a negative count.
HRESULT QvList_InsertList(tQVLIST* list, LONG index, const void* items, LONG count);
HRESULT QvList_DeleteList(tQVLIST* list, LONG index, LONG count, BOOL shrink);
HRESULT QvList_ArrayForceItemCount(tQVLIST* list, LONG count, BOOL shrink);
HRESULT QvList_MoveRange(tQVLIST* list, LONG from, LONG to, LONG count);
LONG QvList_FindSpecificItemRange(tQVLIST* list, LONG start, LONG count, const void* item);
LONG QvList_FindItemRange(tQVLIST* list, LONG start, LONG count, const void* key, QVLISTMATCH match);
LONG QvList_FindSortedItemRange(tQVLIST* list, const void* key, LONG start, LONG count, QVLISTCOMPARE compare);
LONG QvList_FindSortedInsertIndexRange(tQVLIST* list, const void* key, LONG start, LONG count, QVLISTCOMPARE compare);
HRESULT QvList_Sort(tQVLIST* list, LONG_PTR criteria, QVLISTCOMPARE compare);  ///< keeps equal items in place
HRESULT QvList_HeapSort(tQVLIST* list, LONG_PTR criteria, QVLISTCOMPARE compare);
HRESULT QvList_SortTo(tQVLIST* destination, tQVLIST* source, LONG_PTR criteria, QVLISTCOMPARE compare);
HRESULT QvList_AllocItem(tQVLIST* list, LONG size, void** item);
HRESULT QvList_AllocAndInsertItem(tQVLIST* list, const void* data, LONG size, LONG index, LONG* insertedAt);
LONG QvList_AllocSize(tQVLIST* list, LONG index);
HRESULT QvList_ReAllocItem(tQVLIST* list, LONG index, LONG size);
HRESULT QvList_MoveItemsBetweenHeapLists(tQVLIST* destination, LONG index, tQVLIST* source, LONG start, LONG count);
}

/// The record in slot `index` of an array list.
template <typename T>
T* QvList_Record(const tQVLIST* list, LONG index) {
    return reinterpret_cast<T*>(static_cast<BYTE*>(list->items) + static_cast<std::size_t>(index) * list->itemSize);
}
/// The pointer in slot `index` of a pointer or heap list.
template <typename T>
T* QvList_Item(const tQVLIST* list, LONG index) {
    return static_cast<T*>(static_cast<void**>(list->items)[index]);
}
