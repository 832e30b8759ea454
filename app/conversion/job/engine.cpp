#include "app/conversion/job/engine.h"

#include <algorithm>
#include <atomic>
#include <deque>
#include <mutex>

#include "app/conversion/errors.h"
#include "app/conversion/job/render_setup.h"
#include "app/conversion/job/render_sink.h"
#include "kernel/runtime/path.h"
#include "kernel/runtime/results.h"
#include "platform/base/clock.h"
#include "platform/base/fault.h"
#include "platform/base/file.h"
#include "platform/base/memory.h"
#include "platform/base/sync.h"
#include "platform/base/text.h"
#include "platform/base/thread.h"
#include "platform/com/com.h"
#include "platform/window/window.h"

namespace {

constexpr char WindowClass[] = "TRVXENGINE_CLASS";
constexpr char FaultPlace[] = "Tarvex Engine Worker";
constexpr DWORD LongestEnd = 10'000;
constexpr DWORD LongestWaking = 10'000;
constexpr DWORD ShortestProgress = 50;
constexpr int NotTold = -1;  // so that a job is heard of as soon as it begins

/// Somebody may write to a file while it is converted, or put another one in its place. The film of a recording that
/// still goes on looks whole, and would take the place of a better one.
class WatchedSource {
public:
    explicit WatchedSource(std::string path)
        : path_(std::move(path)), file_(Open()), before_(FileState::Of(file_.get())) {}

    const FileState& State() const { return before_; }
    /// What a job that has ended so has really come to.
    HRESULT Judge(HRESULT hr) const {
        if (hr == QV_E_CANCELLED) return hr;
        const FileState now = FileState::Of(file_.get());
        if (now != before_) return now.size < 0 ? QV_E_READ : CONVERT_E_SOURCECHANGED;
        return SUCCEEDED(hr) && IsReplaced() ? CONVERT_E_SOURCECHANGED : hr;
    }

private:
    UniqueFile Open() const {
        return UniqueFile(CreateFile(path_.c_str(), GENERIC_READ,
                                     FILE_SHARE_READ | FILE_SHARE_WRITE | FILE_SHARE_DELETE, nullptr, OPEN_EXISTING, 0,
                                     nullptr));
    }
    /// Many programs write a new version beside the old one and rename it. A file that was only moved is whole.
    bool IsReplaced() const {
        const UniqueFile file = Open();
        return file && FileState::Of(file.get()) != before_;
    }

    std::string path_;
    UniqueFile file_;
    FileState before_;
};

}  // namespace

/// The engine belongs to a hidden window of the thread that made it: the worker lives as long as that.
struct ConversionEngine final : RenderSinkOwner {
    HWND window = nullptr;
    HWND notifyWindow = nullptr;
    UINT notifyMessage = 0;
    ComPtr<IQvFileIOManager> manager;

    Lock lock;  ///< the jobs, the running one's cookie, and whoever changes the control bits with them
    std::deque<ConvertJobRequest> jobs;  ///< the running job stays the first until it ends
    DWORD runningCookie = 0;

    std::atomic<DWORD> control = 0;
    std::atomic<int> percentage = NotTold;
    DWORD progressTime = 0;   ///< when the window heard of it last
    bool isDiskGone = false;  ///< of the last source
    int priority = THREAD_PRIORITY_NORMAL;
    UniqueHandle wake;
    UniqueHandle worker;

    LRESULT Tell(WORD code, WORD value, LPARAM parameter) const {
        return SendMessage(notifyWindow, notifyMessage, MAKELONG(code, value), parameter);
    }
    void TellNotice(WORD code, EngineNotifyRecord notice) const {
        if (IsWindow(notifyWindow)) Tell(code, 0, reinterpret_cast<LPARAM>(new EngineNotifyRecord(std::move(notice))));
    }

    // What the sink asks and tells, on the worker's thread.
    bool MustStop() override { return (control & (ENGINE_CANCEL | ENGINE_SHUTDOWN)) != 0; }
    /// Without waiting: far from its screen the window takes a while to paint each percent. Of a song's, nobody sees
    /// them all.
    void TellProgress(int now) override {
        const int before = percentage.exchange(now);
        const DWORD time = GetTickCount();
        const bool isTooSoon = before != NotTold && now < 100 && time - progressTime < ShortestProgress;
        if (before == now || isTooSoon) return;
        progressTime = time;
        SendNotifyMessage(notifyWindow, notifyMessage, MAKELONG(ENGINE_PROGRESS, now), runningCookie);
    }
    void TellStatus(const std::string& text) override {
        TellNotice(ENGINE_STATUSTEXT, {runningCookie, ENGINENOTICE_TEXT, text});
    }

    HRESULT Render(const ConvertJobRequest& job, WorkingFolder& folder, ComPtr<AudioRenderSource>& sound);
    bool IsProtected(const std::string& source) const;
    std::string MissingFileOf(const std::string& source) const;
    bool AwaitDisk(const std::string& source);
    void Run(const ConvertJobRequest& job);
    bool TakeJob(ConvertJobRequest* job);
    void EndJob(const ConvertJobRequest& job);
    DWORD Work();
};

HRESULT ConversionEngine::Render(const ConvertJobRequest& job, WorkingFolder& folder,
                                 ComPtr<AudioRenderSource>& sound) {
    ComPtr<IQvReadFile> file;
    HRESULT hr = manager->OpenFile(ToWide(job.source).c_str(), file.Out());
    // The manager has no code of its own for files that may not be read, or whose disk is gone.
    if (FAILED(hr)) return hr == E_FAIL ? Convert_OpenFailure(job.source) : hr;
    RenderJob render;
    hr = job.script->output.keepsFormat ? Render_SameFormat(manager.Get(), file.Get(), job, folder, &render)
                                        : Render_ConvertFormat(manager.Get(), file.Get(), job, folder, &render);
    if (FAILED(hr)) return hr;
    const auto sink = ComPtr<RenderSink>::Adopt(new RenderSink(this));
    sound = render.audio;
    if (render.audio) {
        sink->SetPassCount(render.audio->PassCount());
        hr = render.audio->RunPrescans(*sink.Get());
        if (SUCCEEDED(hr)) hr = render.audio->Rewind();
        sink->EndPrescans();
        sink->SetAudioSource(render.audio);
    }
    if (SUCCEEDED(hr)) hr = render.writer->Render(sink.Get());
    if (render.audio) render.audio->Close();  // nothing but the film may lie in the folder
    // Writers have answers of their own for a cancel, and may give its code for other reasons.
    if (sink->HasRefused()) return QV_E_CANCELLED;
    if (SUCCEEDED(hr)) TellProgress(100);  // they may be done before they tell again
    return hr == QV_E_CANCELLED ? E_FAIL : hr;
}

bool ConversionEngine::IsProtected(const std::string& source) const {
    const auto rights = manager.As<IQvDrmInfo>();
    return rights && rights->IsProtected(ToWide(source).c_str()) == S_OK;
}

/// Editing programs can keep the pictures and sound of a film in files of their own. Empty when nothing is missing.
std::string ConversionEngine::MissingFileOf(const std::string& source) const {
    ComPtr<IQvReadFile> file;
    WCHAR name[MAX_PATH] = {};
    const bool isOpen = SUCCEEDED(manager->OpenFile(ToWide(source).c_str(), file.Out()));
    const bool isMissing = isOpen && file->GetInfoText(name, MAX_PATH, QVINFO_MISSINGFILE) == S_OK;
    return isMissing ? FromWide(name) : std::string();
}

/// The disks of a laptop that has just woken, and its network, take some seconds. One that was taken away keeps only
/// the first film waiting. False when the user stops meanwhile.
bool ConversionEngine::AwaitDisk(const std::string& source) {
    const std::string folder = FolderPart(source);
    const DWORD start = GetTickCount();
    while (!IsFolder(folder)) {
        if (MustStop()) return false;
        isDiskGone |= GetTickCount() - start > LongestWaking;
        if (isDiskGone) return true;
        Sleep(100);
    }
    isDiskGone = false;
    return true;
}

void ConversionEngine::Run(const ConvertJobRequest& job) {
    if (!AwaitDisk(job.source)) {
        Tell(ENGINE_CANCELLED, 0, job.cookie);
        return;
    }
    WorkingFolder folder;  // outside the guard: a fault jumps over destructors
    const WatchedSource source(job.source);
    std::string output;
    ComPtr<AudioRenderSource> sound;
    HRESULT hr = guarded(FaultPlace, [&] { return Render(job, folder, sound); });
    // After a fault the effects, and a file as long as the sound, are still there.
    guarded(FaultPlace, [&] {
        if (sound) sound->Close();
        sound.Reset();
        return S_OK;
    });
    hr = source.Judge(hr);
    if (hr == QV_E_DISKFULL && folder.IsOnFatDisk()) hr = CONVERT_E_FATFULL;
    if (SUCCEEDED(hr)) hr = folder.Deliver(&output);
    folder.Discard();
    ReturnFreeMemory();  // the next job may be hours away, or need far less
    // What a reader answers without a licence says nothing to users.
    if (FAILED(hr) && hr != QV_E_CANCELLED && IsProtected(job.source)) hr = CONVERT_E_PROTECTED;
    std::string missing;
    if (FAILED(hr) && hr != QV_E_CANCELLED)
        guarded(FaultPlace, [&] {
            missing = MissingFileOf(job.source);
            return S_OK;
        });
    if (!missing.empty()) hr = CONVERT_E_FILEMISSING;

    if (SUCCEEDED(hr)) {
        TellNotice(ENGINE_OUTPUTPATH, {job.cookie, ENGINENOTICE_TEXT, output, S_OK, source.State()});
        Tell(ENGINE_COMPLETE, 0, job.cookie);
    } else if (hr == QV_E_CANCELLED) {
        Tell(ENGINE_CANCELLED, 0, job.cookie);
    } else {
        TellNotice(ENGINE_ERROR, {job.cookie, ENGINENOTICE_ERROR, missing, hr});
    }
}

/// A Stop that came before belongs to an earlier job. Bit 0x20 is the batch's alone.
bool ConversionEngine::TakeJob(ConvertJobRequest* job) {
    std::lock_guard guard(lock);
    const bool hasJob = !jobs.empty() && !(control & ENGINE_SHUTDOWN);
    if (hasJob) {
        control &= ~ENGINE_CANCEL;
        *job = jobs.front();
        runningCookie = job->cookie;
        percentage = NotTold;
    }
    return hasJob;
}

void ConversionEngine::EndJob(const ConvertJobRequest& job) {
    {
        std::lock_guard guard(lock);
        runningCookie = 0;
        std::erase_if(jobs, [&](const ConvertJobRequest& queued) { return queued.cookie == job.cookie; });
    }
    if (job.doneEvent) SetEvent(job.doneEvent);
}

DWORD ConversionEngine::Work() {
    CoInitialize(nullptr);
    while (!(control & ENGINE_SHUTDOWN)) {
        ConvertJobRequest job;
        if (TakeJob(&job)) {
            Run(job);
            EndJob(job);
        } else {
            WaitForSingleObject(wake.get(), INFINITE);
        }
    }
    CoUninitialize();
    return 0;
}

namespace {

BOOL StartWorker(ConversionEngine* engine) {
    engine->wake.reset(CreateEvent(nullptr, FALSE, FALSE, nullptr));
    const auto work = [](void* data) { return static_cast<ConversionEngine*>(data)->Work(); };
    engine->worker.reset(CreateThread(nullptr, 0, work, engine, 0, nullptr));
    if (!engine->worker) return FALSE;
    SetThreadPriority(engine->worker.get(), engine->priority);
    return TRUE;
}

/// The worker may be telling this very thread how its last job has ended.
void StopWorker(ConversionEngine* engine) {
    engine->control |= ENGINE_SHUTDOWN;
    SetEvent(engine->wake.get());
    if (engine->worker && WaitServingMessages(engine->worker.get(), LongestEnd) != WAIT_OBJECT_0) App_EndAtOnce();
}

LRESULT EngineWndProc(HWND window, UINT message, WPARAM wParam, LPARAM lParam) {
    if (message == WM_CREATE) {
        auto* engine = static_cast<ConversionEngine*>(reinterpret_cast<CREATESTRUCT*>(lParam)->lpCreateParams);
        SetWindowLong(window, 0, reinterpret_cast<LONG_PTR>(engine));
        return StartWorker(engine) ? 0 : -1;
    }
    if (message == WM_DESTROY) {
        StopWorker(reinterpret_cast<ConversionEngine*>(GetWindowLong(window, 0)));
        return 0;
    }
    return DefWindowProc(window, message, wParam, lParam);
}

bool RegisterWindowClass() {
    WNDCLASS description{};
    if (GetClassInfo(program.instance, WindowClass, &description)) return true;
    description = {.lpfnWndProc = EngineWndProc,
                   .cbWndExtra = sizeof(void*),
                   .hInstance = program.instance,
                   .lpszClassName = WindowClass};
    return RegisterClass(&description) != 0;
}

/// Jobs that will never run: who waits for them is told.
void TellRemoved(ConversionEngine* engine, const std::vector<ConvertJobRequest>& removed) {
    for (const ConvertJobRequest& job : removed) {
        if (job.doneEvent) SetEvent(job.doneEvent);
        engine->Tell(ENGINE_REMOVED, 0, job.cookie);
    }
}

/// Leaves the running job where it is. The caller holds the lock.
std::vector<ConvertJobRequest> TakeWaitingJobs(ConversionEngine* engine) {
    const auto isRunning = [&](const ConvertJobRequest& job) { return job.cookie == engine->runningCookie; };
    const auto waiting = std::stable_partition(engine->jobs.begin(), engine->jobs.end(), isRunning);
    std::vector<ConvertJobRequest> taken(waiting, engine->jobs.end());
    engine->jobs.erase(waiting, engine->jobs.end());
    return taken;
}

auto FindJob(ConversionEngine* engine, DWORD cookie) {
    return std::find_if(engine->jobs.begin(), engine->jobs.end(),
                        [&](const ConvertJobRequest& job) { return job.cookie == cookie; });
}

}  // namespace

HRESULT Engine_Create(ConversionEngine** out, IQvFileIOManager* manager, int priority, HWND notifyWindow,
                      UINT notifyMessage) {
    *out = nullptr;
    auto engine = std::make_unique<ConversionEngine>();
    engine->priority = std::clamp(priority, THREAD_PRIORITY_LOWEST, THREAD_PRIORITY_HIGHEST);
    engine->notifyWindow = notifyWindow;
    engine->notifyMessage = notifyMessage;
    engine->manager = ComPtr(manager);
    if (RegisterWindowClass())
        engine->window = CreateWindowEx(0, WindowClass, nullptr, WS_OVERLAPPEDWINDOW, 0, 0, 0, 0, nullptr, nullptr,
                                        program.instance, engine.get());
    if (!engine->window) return E_OUTOFMEMORY;
    *out = engine.release();
    return S_OK;
}

void Engine_Release(ConversionEngine* engine) {
    if (!engine) return;
    DestroyWindow(engine->window);
    delete engine;
}

Lock& Engine_JobLock(ConversionEngine* engine) { return engine->lock; }

WORD Engine_QueueJob(ConversionEngine* engine, const ConvertJobRequest& request) {
    std::lock_guard guard(engine->lock);
    engine->jobs.push_back(request);
    return static_cast<WORD>(engine->jobs.size());
}

void Engine_TellQueued(ConversionEngine* engine, DWORD cookie, WORD place) {
    engine->Tell(ENGINE_QUEUED, place, cookie);
    SetEvent(engine->wake.get());
}

HRESULT Engine_AddJob(ConversionEngine* engine, const ConvertJobRequest& request) {
    Engine_TellQueued(engine, request.cookie, Engine_QueueJob(engine, request));
    return S_OK;
}

HRESULT Engine_MoveJob(ConversionEngine* engine, DWORD cookie, WORD* position) {
    std::lock_guard guard(engine->lock);
    const auto job = FindJob(engine, cookie);
    if (job == engine->jobs.end()) return S_FALSE;
    const ConvertJobRequest moved = *job;
    engine->jobs.erase(job);
    const std::size_t place = std::min<std::size_t>(*position, engine->jobs.size());
    engine->jobs.insert(engine->jobs.begin() + static_cast<std::ptrdiff_t>(place), moved);
    *position = static_cast<WORD>(place);
    return S_OK;
}

HRESULT Engine_RemoveJob(ConversionEngine* engine, DWORD cookie) {
    std::vector<ConvertJobRequest> removed;
    {
        std::lock_guard guard(engine->lock);
        const auto job = FindJob(engine, cookie);
        if (job == engine->jobs.end()) return S_FALSE;
        if (cookie != engine->runningCookie) {
            removed.push_back(*job);
            engine->jobs.erase(job);
        }
    }
    if (removed.empty())
        engine->Tell(ENGINE_REMOVED, 0, cookie);
    else
        TellRemoved(engine, removed);
    return S_OK;
}

HRESULT Engine_RemoveAllJobs(ConversionEngine* engine) {
    DWORD running = 0;
    std::vector<ConvertJobRequest> removed;
    {
        std::lock_guard guard(engine->lock);
        running = engine->runningCookie;
        removed = TakeWaitingJobs(engine);
    }
    if (running) engine->Tell(ENGINE_REMOVED, 0, running);
    TellRemoved(engine, removed);
    return S_OK;
}

void Engine_Stop(ConversionEngine* engine) {
    std::vector<ConvertJobRequest> removed;
    {
        std::lock_guard guard(engine->lock);
        engine->control |= ENGINE_CANCEL;
        removed = TakeWaitingJobs(engine);
    }
    TellRemoved(engine, removed);
}

HRESULT Engine_GetCurrentJob(ConversionEngine* engine, DWORD* cookie, WORD* percentage) {
    std::lock_guard guard(engine->lock);
    *cookie = engine->runningCookie;
    *percentage = static_cast<WORD>(std::max<int>(engine->percentage, 0));
    return *cookie ? S_OK : S_FALSE;
}

bool Engine_IsWaiting(ConversionEngine* engine, DWORD cookie) {
    std::lock_guard guard(engine->lock);
    return cookie != engine->runningCookie && FindJob(engine, cookie) != engine->jobs.end();
}

bool Engine_IsIdle(ConversionEngine* engine) {
    std::lock_guard guard(engine->lock);
    return !engine->runningCookie;
}

DWORD Engine_GetControl(ConversionEngine* engine) { return engine->control; }

void Engine_SetControl(ConversionEngine* engine, DWORD set, DWORD clear) {
    std::lock_guard guard(engine->lock);
    engine->control = (engine->control & ~clear) | set;
}

void Engine_SetPriority(ConversionEngine* engine, int priority) {
    engine->priority = std::clamp(priority, THREAD_PRIORITY_LOWEST, THREAD_PRIORITY_HIGHEST);
    SetThreadPriority(engine->worker.get(), engine->priority);
}
