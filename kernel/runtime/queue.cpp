#include "kernel/runtime/queue.h"

#include <utility>

namespace {

struct Guard {
    explicit Guard(tQVQHEAD* head) : lock(&head->lock) { EnterCriticalSection(lock); }
    ~Guard() { LeaveCriticalSection(lock); }
    CRITICAL_SECTION* lock;
};

bool IsEmpty(const tQVQHEAD* head) { return head->next == head; }

void MakeEmpty(tQVQHEAD* head) { head->next = head->prev = head; }

void LinkBehind(tQVQELM* place, tQVQELM* element) {
    element->next = place->next;
    element->prev = place;
    place->next->prev = element;
    place->next = element;
}

void Unlink(tQVQELM* element) {
    element->next->prev = element->prev;
    element->prev->next = element->next;
    element->next = element->prev = nullptr;
}

void Insert(tQVQHEAD* head, tQVQELM* element, bool atHead) {
    Guard guard(head);
    const bool wasEmpty = IsEmpty(head);
    LinkBehind(atHead ? head : head->prev, element);
    if (wasEmpty) SetEvent(head->event);
}

tQVQELM* TakeOut(tQVQHEAD* head, tQVQELM* element) {
    Unlink(element);
    if (IsEmpty(head)) ResetEvent(head->event);
    return element;
}

HANDLE EventOf(tQVQHEAD* head) {
    Guard guard(head);
    return head->event;
}

tQVQELM* TakeEnd(tQVQHEAD* head, bool fromTail) {
    Guard guard(head);
    return IsEmpty(head) ? nullptr : TakeOut(head, fromTail ? head->prev : head->next);
}

tQVQELM* Remove(tQVQHEAD* head, DWORD wait, bool fromTail) {
    const HANDLE event = EventOf(head);
    if (!event) return nullptr;
    tQVQELM* const element = TakeEnd(head, fromTail);
    if (element || wait == 0) return element;
    WaitForSingleObject(event, wait);
    return TakeEnd(head, fromTail);
}

tQVQELM* FindAndRemove(tQVQHEAD* head, QVQUEUEMATCH match, void* data, bool fromTail) {
    Guard guard(head);
    for (tQVQELM* element = fromTail ? head->prev : head->next; element != head;
         element = fromTail ? element->prev : element->next) {
        if (match(element, data)) return TakeOut(head, element);
    }
    return nullptr;
}

bool IsLinked(tQVQHEAD* head, const tQVQELM* element) {
    for (const tQVQELM* other = head->next; other != head; other = other->next)
        if (other == element) return true;
    return false;
}

BOOL Move(tQVQHEAD* head, tQVQELM* element, bool toTail) {
    Guard guard(head);
    if (element == (toTail ? head->prev : head->next) || !IsLinked(head, element)) return FALSE;
    Unlink(element);
    LinkBehind(toTail ? head->prev : head, element);
    return TRUE;
}

}  // namespace

BOOL QvQueueInitialize(tQVQHEAD* head) {
    if (head->event) {
        Guard guard(head);
        MakeEmpty(head);
        return TRUE;
    }
    head->event = CreateEvent(nullptr, TRUE, FALSE, nullptr);
    if (!head->event) return FALSE;
    InitializeCriticalSection(&head->lock);
    MakeEmpty(head);
    return TRUE;
}

void QvQueueDelete(tQVQHEAD* head) {
    HANDLE event = nullptr;
    {
        // Who takes the last element resets the event under the lock. After this signal nobody may, or others wait on.
        Guard guard(head);
        event = std::exchange(head->event, nullptr);
        if (!event) return;
        MakeEmpty(head);
        SetEvent(event);
    }
    // The lock needs no end, and those who waited still look at the queue under it.
    CloseHandle(event);
}

void QvQueueFlush(tQVQHEAD* head) {
    Guard guard(head);
    MakeEmpty(head);
    SetEvent(head->event);
}

void QvQueueInsert(tQVQHEAD* head, tQVQELM* element) { Insert(head, element, false); }
void QvQueueInsertHead(tQVQHEAD* head, tQVQELM* element) { Insert(head, element, true); }

tQVQELM* QvQueueRemove(tQVQHEAD* head, DWORD wait) { return Remove(head, wait, false); }
tQVQELM* QvQueueRemoveTail(tQVQHEAD* head, DWORD wait) { return Remove(head, wait, true); }

BOOL QvQueueWait(tQVQHEAD* head, DWORD wait) {
    const auto hasElements = [head] {
        Guard guard(head);
        return !IsEmpty(head);
    };
    if (hasElements()) return TRUE;
    if (const HANDLE event = EventOf(head); event && wait != 0) WaitForSingleObject(event, wait);
    return hasElements();
}

tQVQELM* QvQueueFindAndRemove(tQVQHEAD* head, QVQUEUEMATCH match, void* data) {
    return FindAndRemove(head, match, data, false);
}

tQVQELM* QvQueueFindAndRemoveRev(tQVQHEAD* head, QVQUEUEMATCH match, void* data) {
    return FindAndRemove(head, match, data, true);
}

BOOL IsInQvQueue(tQVQHEAD* head, tQVQELM* element) {
    if (!element->next || !element->prev) return FALSE;
    Guard guard(head);
    return IsLinked(head, element);
}

BOOL QvQueueMoveToTail(tQVQHEAD* head, tQVQELM* element) { return Move(head, element, true); }
BOOL QvQueueMoveToHead(tQVQHEAD* head, tQVQELM* element) { return Move(head, element, false); }
