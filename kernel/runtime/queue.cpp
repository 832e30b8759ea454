#include "kernel/runtime/queue.h"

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

tQVQELM* Remove(tQVQHEAD* head, DWORD wait, bool fromTail) {
    if (!head->event) return nullptr;
    EnterCriticalSection(&head->lock);
    if (IsEmpty(head) && wait != 0) {
        const HANDLE event = head->event;
        LeaveCriticalSection(&head->lock);
        WaitForSingleObject(event, wait);
        if (!head->event) return nullptr;  // deleted meanwhile, and the lock with it
        EnterCriticalSection(&head->lock);
    }
    tQVQELM* element = IsEmpty(head) ? nullptr : TakeOut(head, fromTail ? head->prev : head->next);
    LeaveCriticalSection(&head->lock);
    return element;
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
    const HANDLE event = InterlockedExchangePointer<void>(&head->event, nullptr);
    if (!event) return;
    SetEvent(event);
    CloseHandle(event);
    { Guard everybodyHasLeft(head); }
    MakeEmpty(head);
    DeleteCriticalSection(&head->lock);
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
    if (wait != 0 && head->event) WaitForSingleObject(head->event, wait);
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
