#include "kernel/runtime/list.h"

#include <gtest/gtest.h>

#include <atomic>
#include <cstdlib>
#include <string>
#include <vector>

#include "kernel/runtime/queue.h"
#include "platform/base/clock.h"
#include "platform/base/thread.h"
#include "tests/support/await.h"

namespace {

struct ListDeleter {
    void operator()(tQVLIST* list) const { QvList_Destroy(list); }
};
using List = std::unique_ptr<tQVLIST, ListDeleter>;

List NewList(DWORD options, LONG itemSize = 0, LONG initial = 0, LONG growBy = 0) {
    tQVLIST* list = nullptr;
    EXPECT_EQ(QvList_CreateExZ(&list, itemSize, initial, growBy, options, 0, 0, 0), S_OK);
    return List(list);
}

List Letters(const std::string& text) {
    List list = NewList(QVLIST_ARRAY, sizeof(DWORD));
    for (const char c : text) {
        const DWORD item = static_cast<BYTE>(c);
        QvList_InsertList(list.get(), -1, &item, 1);
    }
    return list;
}

std::string Text(const List& list) {
    std::string text;
    for (LONG i = 0; i < list->count; ++i) text += static_cast<char>(*QvList_Record<DWORD>(list.get(), i));
    return text;
}

LONG CompareLetters(LONG_PTR, const void* a, const void* b) {
    return static_cast<LONG>(*static_cast<const DWORD*>(a) | 0x20) -
           static_cast<LONG>(*static_cast<const DWORD*>(b) | 0x20);
}

}  // namespace

TEST(List, SizesFollowTheirRules) {
    tQVLIST* refused = reinterpret_cast<tQVLIST*>(1);
    EXPECT_EQ(QvList_CreateExZ(&refused, 4, 0, 0, QVLIST_HEAP | QVLIST_ARRAY, 0, 0, 0), E_FAIL);
    EXPECT_EQ(refused, nullptr);

    const List list = NewList(QVLIST_ARRAY, 5, 0, 100000);
    EXPECT_EQ(list->itemSize, 8);
    EXPECT_EQ(list->growBy, 66560);
    EXPECT_EQ(NewList(QVLIST_ARRAY, 4)->allocated, 16);
}

TEST(List, InsertsDeletesAndMovesRuns) {
    List list = Letters("ABCDE");
    EXPECT_EQ(QvList_MoveRange(list.get(), 0, 3, 2), S_OK);
    EXPECT_EQ(Text(list), "CDEAB");
    EXPECT_EQ(QvList_MoveRange(list.get(), 3, 0, 2), S_OK);
    EXPECT_EQ(Text(list), "ABCDE");
    EXPECT_EQ(QvList_MoveRange(list.get(), 4, 0, 2), E_FAIL);

    const DWORD more[] = {'x', 'y'};
    EXPECT_EQ(QvList_InsertList(list.get(), 99, more, 2), S_OK);
    EXPECT_EQ(QvList_InsertList(list.get(), 1, more, 1), S_OK);
    EXPECT_EQ(Text(list), "AxBCDExy");
    EXPECT_EQ(QvList_DeleteList(list.get(), 2, -1, FALSE), S_OK);
    EXPECT_EQ(Text(list), "Ax");
    EXPECT_EQ(QvList_DeleteList(list.get(), 2, 1, FALSE), E_FAIL);
    EXPECT_EQ(QvList_DeleteList(list.get(), 7, 0, FALSE), S_OK);
}

TEST(List, SortingKeepsEqualItemsInPlace) {
    List list = Letters("bABaCc");
    QvList_Sort(list.get(), 0, CompareLetters);
    EXPECT_EQ(Text(list), "AabBCc");

    const DWORD key = 'b', missing = 'x';
    EXPECT_EQ(QvList_FindSortedItemRange(list.get(), &key, 0, -1, CompareLetters), 2);
    EXPECT_EQ(QvList_FindSortedItemRange(list.get(), &missing, 0, -1, CompareLetters), -1);
    EXPECT_EQ(QvList_FindSortedInsertIndexRange(list.get(), &missing, 0, -1, CompareLetters), 6);
    EXPECT_EQ(QvList_FindSortedInsertIndexRange(list.get(), &key, 7, -1, CompareLetters), -1);
}

TEST(List, HeapListsOwnTheirItems) {
    for (const DWORD heap : {DWORD{0}, QVLIST_PRIVATEHEAP}) {
        List list = NewList(QVLIST_HEAP | QVLIST_THREADSAFE | heap);
        void *first = nullptr, *second = nullptr;
        EXPECT_EQ(QvList_AllocItem(list.get(), 10, &first), S_OK);
        EXPECT_EQ(QvList_AllocItem(list.get(), 10, &second), E_FAIL);
        EXPECT_EQ(QvList_InsertList(list.get(), 0, nullptr, -1), S_OK);
        LONG index = 0;
        EXPECT_EQ(QvList_AllocAndInsertItem(list.get(), "text", 5, 0, &index), S_OK);
        EXPECT_STREQ(QvList_Item<char>(list.get(), 0), "text");
        EXPECT_EQ(QvList_Item<void>(list.get(), 1), first);
    }
    // The caller's pointers are taken over with a negative count only.
    List list = NewList(QVLIST_HEAP);
    void* block = std::calloc(1, 8);
    EXPECT_EQ(QvList_InsertList(list.get(), 0, &block, 1), E_FAIL);
    EXPECT_EQ(QvList_InsertList(list.get(), 0, &block, -1), S_OK);
}

TEST(List, ItemsMoveBetweenHeapListsInOrder) {
    List from = NewList(QVLIST_HEAP), to = NewList(QVLIST_HEAP);
    for (const char* text : {"a", "b", "c", "d"}) QvList_AllocAndInsertItem(from.get(), text, 2, -1, nullptr);
    EXPECT_EQ(QvList_MoveItemsBetweenHeapLists(to.get(), -1, from.get(), 1, 3), S_OK);
    ASSERT_EQ(to->count, 3);
    EXPECT_STREQ(QvList_Item<char>(to.get(), 0), "b");
    EXPECT_STREQ(QvList_Item<char>(to.get(), 2), "d");
    EXPECT_EQ(from->count, 1);
}

TEST(Queue, ElementsArriveAndDeletionWakesWaiters) {
    tQVQHEAD head{};
    ASSERT_TRUE(QvQueueInitialize(&head));
    tQVQELM a{}, b{};
    EXPECT_EQ(QvQueueRemove(&head, 0), nullptr);
    QvQueueInsert(&head, &a);
    QvQueueInsert(&head, &b);
    EXPECT_FALSE(QvQueueMoveToTail(&head, &b));
    EXPECT_TRUE(QvQueueMoveToTail(&head, &a));
    EXPECT_EQ(QvQueueRemoveTail(&head, 0), &a);
    EXPECT_FALSE(IsInQvQueue(&head, &a));
    EXPECT_EQ(QvQueueRemove(&head, INFINITE), &b);

    const auto wait = [](void* queue) -> DWORD {
        return QvQueueRemove(static_cast<tQVQHEAD*>(queue), INFINITE) != nullptr;
    };
    const UniqueHandle thread(CreateThread(nullptr, 0, wait, &head, 0, nullptr));
    Sleep(20);
    QvQueueDelete(&head);
    EXPECT_EQ(WaitForSingleObject(thread.get(), LongTime), WAIT_OBJECT_0);
}

TEST(Queue, NobodyWaitsForADeletedOne) {
    struct Round {
        tQVQHEAD head{};
        std::atomic<int> waiting = 0;
    };
    const auto wait = [](void* parameter) -> DWORD {
        auto& round = *static_cast<Round*>(parameter);
        ++round.waiting;
        QvQueueRemove(&round.head, INFINITE);
        return 0;
    };
    for (int i = 0; i < 1000; ++i) {
        Round round;
        tQVQELM element{};
        ASSERT_TRUE(QvQueueInitialize(&round.head));
        UniqueHandle threads[3];
        for (UniqueHandle& thread : threads) thread.reset(CreateThread(nullptr, 0, wait, &round, 0, nullptr));
        while (round.waiting < 3) Sleep(0);
        QvQueueInsert(&round.head, &element);
        QvQueueDelete(&round.head);
        for (const UniqueHandle& thread : threads)
            ASSERT_EQ(WaitForSingleObject(thread.get(), LongTime), WAIT_OBJECT_0) << i;
    }
}
