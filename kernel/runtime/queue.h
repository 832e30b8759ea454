#pragma once

#include "platform/base/sync.h"
#include "platform/base/types.h"

// Blocking queues of the caller's own records, each of which begins with a tQVQELM. They never allocate.

struct tQVQELM {
    tQVQELM* next;  ///< NULL while the element is in no queue
    tQVQELM* prev;
};

/// Takes part in the ring: to the links it is an element like any other, and its own neighbour in an empty queue.
struct tQVQHEAD : tQVQELM {
    CRITICAL_SECTION lock;
    HANDLE event;  ///< set while the queue holds elements
};

using QVQUEUEMATCH = BOOL (*)(tQVQELM* element, void* data);

extern "C" {
BOOL QvQueueInitialize(tQVQHEAD* head);
void QvQueueDelete(tQVQHEAD* head);
void QvQueueFlush(tQVQHEAD* head);
void QvQueueInsert(tQVQHEAD* head, tQVQELM* element);
void QvQueueInsertHead(tQVQHEAD* head, tQVQELM* element);
tQVQELM* QvQueueRemove(tQVQHEAD* head, DWORD wait);
tQVQELM* QvQueueRemoveTail(tQVQHEAD* head, DWORD wait);
BOOL QvQueueWait(tQVQHEAD* head, DWORD wait);
tQVQELM* QvQueueFindAndRemove(tQVQHEAD* head, QVQUEUEMATCH match, void* data);
tQVQELM* QvQueueFindAndRemoveRev(tQVQHEAD* head, QVQUEUEMATCH match, void* data);
BOOL IsInQvQueue(tQVQHEAD* head, tQVQELM* element);
BOOL QvQueueMoveToTail(tQVQHEAD* head, tQVQELM* element);
BOOL QvQueueMoveToHead(tQVQHEAD* head, tQVQELM* element);
}
