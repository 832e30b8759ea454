#include <fcntl.h>
#include <sys/file.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

#include <atomic>
#include <climits>
#include <mutex>
#include <thread>

#include "platform/base/event.h"
#include "platform/base/file.h"
#include "platform/base/native.h"

// An event of several processes is a small mapped file. Every handle holds a shared lock on it, so whoever finds the
// file unlocked knows that its last handle is gone, even when its process was killed.

namespace {

struct SharedState {
    // The count of signals from bit 2 on, and whether one is there to be taken: by anybody, or only by those who
    // waited already.
    static constexpr std::uint32_t IsSet = 1;
    static constexpr std::uint32_t IsPulsed = 2;
    static constexpr std::uint32_t OneSignal = 4;

    std::atomic<std::uint32_t> state;
    std::atomic<std::uint32_t> changes;  ///< what the processes sleep on
    std::uint32_t manualReset;
};
static_assert(std::atomic<std::uint32_t>::is_always_lock_free);

std::string EventFolder() { return ConfigFolder() + "/events"; }

/// Held while files of events come and go.
Descriptor LockFolder() {
    const std::string folder = EventFolder();
    mkdir(folder.c_str(), 0700);
    Descriptor lock(open((folder + "/.lock").c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600));
    if (lock) flock(lock.Get(), LOCK_EX);
    return lock;
}

/// Names may hold anything; the folder's own entries begin with a dot.
std::string FileNameOf(const std::string& name) {
    std::string file;
    for (const char c : name) {
        constexpr char Digits[] = "0123456789abcdef";
        const auto byte = static_cast<BYTE>(c);
        if ((c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') || c == '_' || c == '-')
            file += c;
        else
            file += {'%', Digits[byte >> 4], Digits[byte & 15]};
    }
    return file;
}

class SharedEvent : public Event {
public:
    SharedEvent(std::string path, Descriptor file, SharedState* shared)
        : path_(std::move(path)), file_(std::move(file)), shared_(shared), relay_([this] { Relay(); }) {}

    ~SharedEvent() override {
        isClosing_ = true;
        Announce();
        relay_.join();
        munmap(shared_, sizeof *shared_);
        const Descriptor folder = LockFolder();
        const Descriptor file = std::move(file_);  // closed before the folder is free for others
        if (flock(file.Get(), LOCK_EX | LOCK_NB) == 0) unlink(path_.c_str());
    }

    DWORD Take(WaitEntry& entry) override {
        std::uint32_t state = shared_->state;
        for (;;) {
            const std::uint32_t signals = state & ~(SharedState::IsSet | SharedState::IsPulsed);
            const bool signalledSince = entry.seenState != 0 && entry.seenState != signals;
            const bool isSet = state & SharedState::IsSet;
            if (shared_->manualReset && (isSet || signalledSince)) return WAIT_OBJECT_0;
            if (shared_->manualReset || !(isSet || (signalledSince && state & SharedState::IsPulsed))) {
                if (entry.seenState == 0) entry.seenState = signals;
                return WAIT_TIMEOUT;
            }
            if (shared_->state.compare_exchange_weak(state, signals)) return WAIT_OBJECT_0;
        }
    }
    bool IsReady() const override { return shared_->state & SharedState::IsSet; }

    void Set() override { Signal(SharedState::IsSet); }
    void Reset() override {
        shared_->state &= ~SharedState::IsSet;
        Announce();
    }
    void Pulse() override { Signal(SharedState::IsPulsed); }

private:
    void Signal(std::uint32_t kind) {
        std::uint32_t state = shared_->state;
        std::uint32_t next;
        do {
            next = ((state & ~(SharedState::IsSet | SharedState::IsPulsed)) + SharedState::OneSignal) | kind;
        } while (!shared_->state.compare_exchange_weak(state, next));
        Announce();
    }

    void Announce() {
        ++shared_->changes;
        FutexWake(shared_->changes, INT_MAX, FutexScope::Machine);
    }

    /// Passes on to this process's waiters what any process does to the event.
    void Relay() {
        while (!isClosing_) {
            const std::uint32_t seen = shared_->changes;
            {
                std::lock_guard guard(dispatcher);
                ServeWaiters();
            }
            if (!isClosing_) FutexWait(shared_->changes, seen, nullptr, FutexScope::Machine);
        }
    }

    const std::string path_;
    Descriptor file_;
    SharedState* const shared_;
    std::atomic<bool> isClosing_ = false;
    std::thread relay_;
};

std::shared_ptr<Event> NoEvent(DWORD error) {
    SetLastError(error);
    return nullptr;
}

}  // namespace

std::shared_ptr<Event> OpenSharedEvent(const std::string& name, OpenMode mode, bool manualReset, bool isSet) {
    const std::string fileName = FileNameOf(name);
    if (fileName.size() > NAME_MAX) return NoEvent(ERROR_INVALID_NAME);
    std::string path = EventFolder() + '/' + fileName;

    const Descriptor folder = LockFolder();
    Descriptor file(open(path.c_str(), O_RDWR | O_CLOEXEC | (mode == OpenMode::CreateOrOpen ? O_CREAT : 0), 0600));
    if (!file) return NoEvent(ErrorFromErrno(errno));
    const bool isNew = flock(file.Get(), LOCK_EX | LOCK_NB) == 0;
    if (!isNew && errno != EWOULDBLOCK) return NoEvent(ErrorFromErrno(errno));
    if (isNew && mode == OpenMode::Existing) {
        unlink(path.c_str());
        return NoEvent(ERROR_FILE_NOT_FOUND);
    }
    // On a full disk a mapped file without room of its own would fault when it is written.
    if (isNew && (ftruncate(file.Get(), 0) != 0 || posix_fallocate(file.Get(), 0, sizeof(SharedState)) != 0))
        return NoEvent(ERROR_DISK_FULL);
    flock(file.Get(), LOCK_SH);

    void* const mapping = mmap(nullptr, sizeof(SharedState), PROT_READ | PROT_WRITE, MAP_SHARED, file.Get(), 0);
    if (mapping == MAP_FAILED) return NoEvent(ERROR_NOT_ENOUGH_MEMORY);
    auto* const shared = static_cast<SharedState*>(mapping);
    if (isNew) {
        shared->manualReset = manualReset;
        shared->state = SharedState::OneSignal | (isSet ? SharedState::IsSet : 0);
    }
    SetLastError(isNew ? ERROR_SUCCESS : ERROR_ALREADY_EXISTS);
    return std::make_shared<SharedEvent>(std::move(path), std::move(file), shared);
}
