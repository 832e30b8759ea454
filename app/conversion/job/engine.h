#pragma once

#include <memory>
#include <string>

#include "app/conversion/job/file_stamp.h"
#include "app/conversion/script/script_document.h"

// Converts one file after another on a thread of its own, and tells a window of every step. The calls are kept whole
// for whoever queues jobs, though the batch needs only some of them.

struct ConvertJobRequest {
    DWORD cookie = 0;  ///< the caller's name for the job, never 0
    std::string source;
    std::string destination;     ///< empty: as the script says
    LONGLONG start = 0;          ///< of the part to convert, in 100-ns units
    LONGLONG length = 0;         ///< 0: to the end
    HANDLE doneEvent = nullptr;  ///< set when the job has ended, whatever became of it
    std::shared_ptr<const ScriptCopy> script;
};

constexpr UINT ENGINE_MESSAGE = 2036;
// Its codes, in the low word of wParam.
constexpr WORD ENGINE_QUEUED = 1;    ///< high word: place from 1
constexpr WORD ENGINE_SCANNING = 3;  ///< as ENGINE_PROGRESS
constexpr WORD ENGINE_PROGRESS = 4;  ///< high word: percentage
constexpr WORD ENGINE_COMPLETE = 5;
constexpr WORD ENGINE_CANCELLED = 6;
constexpr WORD ENGINE_ERROR = 7;  ///< lParam: a notice of kind 3
constexpr WORD ENGINE_REMOVED = 8;
constexpr WORD ENGINE_BATCHDONE = 9;
constexpr WORD ENGINE_OUTPUTPATH = 10;  ///< lParam: a notice of kind 1
constexpr WORD ENGINE_STATUSTEXT = 11;  ///< the same; an empty text for the usual one

constexpr DWORD ENGINENOTICE_TEXT = 1;
constexpr DWORD ENGINENOTICE_ERROR = 3;
/// Made with new by the sender and deleted by the receiver.
struct EngineNotifyRecord {
    DWORD cookie = 0;
    DWORD kind = 0;
    std::string text;  ///< of an error: the name of a file that is missing, or nothing
    HRESULT result = S_OK;
    FileState source;  ///< which the film of ENGINE_OUTPUTPATH is made of
};

// Control bits.
constexpr DWORD ENGINE_CANCEL = 0x02;
constexpr DWORD ENGINE_SHUTDOWN = 0x04;
constexpr DWORD ENGINE_STOPAFTERFILE = 0x20;

/// Files are opened and written by the manager's plug-ins. The worker's priority, and that of every later call, is kept
/// from -2 to 2.
HRESULT Engine_Create(ConversionEngine** engine, IQvFileIOManager* manager, int priority, HWND notifyWindow,
                      UINT notifyMessage);
/// Cancels the running job, waits for its end while messages go on, and frees the engine.
void Engine_Release(ConversionEngine* engine);
/// While it is held, no job begins and no control bit changes. Taken after the list lock.
Lock& Engine_JobLock(ConversionEngine* engine);
/// Queues the job and tells the window afterwards: not to be called with a lock held.
HRESULT Engine_AddJob(ConversionEngine* engine, const ConvertJobRequest& request);
/// The first half, for who holds the job lock; the place from 1.
WORD Engine_QueueJob(ConversionEngine* engine, const ConvertJobRequest& request);
void Engine_TellQueued(ConversionEngine* engine, DWORD cookie, WORD place);
/// S_FALSE when no job has this cookie. `position` is an index from 0.
HRESULT Engine_MoveJob(ConversionEngine* engine, DWORD cookie, WORD* position);
HRESULT Engine_RemoveJob(ConversionEngine* engine, DWORD cookie);
HRESULT Engine_RemoveAllJobs(ConversionEngine* engine);
HRESULT Engine_GetCurrentJob(ConversionEngine* engine, DWORD* cookie, WORD* percentage);
bool Engine_IsIdle(ConversionEngine* engine);
/// Whether the job is queued and hasn't begun.
bool Engine_IsWaiting(ConversionEngine* engine, DWORD cookie);
DWORD Engine_GetControl(ConversionEngine* engine);
void Engine_SetControl(ConversionEngine* engine, DWORD set, DWORD clear);
/// Cancels the running job and drops the waiting ones in one hold.
void Engine_Stop(ConversionEngine* engine);
void Engine_SetPriority(ConversionEngine* engine, int priority);
