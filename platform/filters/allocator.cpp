/*
 * Hands out a limited number of equally sized, aligned memory blocks as media samples and uses
 * them again. SetProperties fixes number and size, Commit opens the pool, and GetBuffer gives a
 * free sample or makes one; the last Release of a sample brings it back through TakeBack. One lock
 * guards the pool's state, and an event wakes callers that wait for a sample or for Decommit.
 */
#include "platform/filters/allocator.h"

#include <mutex>
#include <new>

#include "platform/filters/media_sample.h"

namespace {

constexpr DWORD AM_GBF_NOWAIT = 4;

struct AlignedDelete {
    std::align_val_t alignment;
    void operator()(BYTE* block) const { ::operator delete(block, alignment); }
};

}  // namespace

/// Holds its allocator while somebody has it.
class MemoryAllocator::Sample final : public MediaSampleBase {
public:
    // The prefix is rounded up to a multiple of the alignment, so that the data behind it is
    // aligned too: cbPrefix 10 with cbAlign 16 gives (10 + 15) / 16 * 16 = 16. When memory runs
    // out, block_ stays null and HasMemory tells.
    explicit Sample(const ALLOCATOR_PROPERTIES& properties)
        : alignment_(static_cast<std::size_t>(properties.cbAlign)),
          prefix_((static_cast<std::size_t>(properties.cbPrefix) + alignment_ - 1) / alignment_ * alignment_),
          size_(properties.cbBuffer),
          block_(static_cast<BYTE*>(::operator new (prefix_ + static_cast<std::size_t>(size_),
                                                    std::align_val_t{alignment_}, std::nothrow)),
                 AlignedDelete{std::align_val_t{alignment_}}) {}

    bool HasMemory() const { return block_ != nullptr; }
    void HandOutFrom(MemoryAllocator& allocator) { allocator_ = ComPtr(&allocator); }

    HRESULT QueryInterface(REFIID iid, void** object) override {
        if (!object) return E_POINTER;
        const bool isKnown = iid == IID_IUnknown || iid == InterfaceId<IMediaSample>;
        *object = isKnown ? this : nullptr;
        if (!isKnown) return E_NOINTERFACE;
        AddRef();
        return S_OK;
    }
    ULONG AddRef() override { return ++references_; }
    ULONG Release() override {
        const ULONG left = --references_;
        if (left > 0) return left;
        Forget();
        // Moved out of the member, since a free sample that held its allocator would keep it alive
        // in a circle. The local reference lasts until TakeBack is done, which may delete this
        // sample.
        const ComPtr<MemoryAllocator> allocator = std::move(allocator_);
        allocator->TakeBack(std::unique_ptr<Sample>(this));
        return 0;
    }
    HRESULT GetPointer(BYTE** data) override {
        if (!data) return E_POINTER;
        *data = block_.get() + prefix_;
        return S_OK;
    }
    LONG GetSize() override { return size_; }

private:
    // The order of these members counts: prefix_ is computed from alignment_, and block_ from all
    // three.
    const std::size_t alignment_;
    const std::size_t prefix_;
    const LONG size_;
    const std::unique_ptr<BYTE, AlignedDelete> block_;
    ComPtr<MemoryAllocator> allocator_;
    std::atomic<ULONG> references_ = 0;
};

MemoryAllocator::MemoryAllocator() = default;
MemoryAllocator::~MemoryAllocator() = default;

HRESULT MemoryAllocator::SetProperties(const ALLOCATOR_PROPERTIES* request, ALLOCATOR_PROPERTIES* actual) {
    if (!request || !actual) return E_POINTER;
    // A power of two shares no bit with the number below it: 16 & 15 is 0, but 24 & 23 is 16.
    const bool isPower = request->cbAlign > 0 && (request->cbAlign & (request->cbAlign - 1)) == 0;
    if (!isPower || request->cBuffers <= 0 || request->cbBuffer <= 0 || request->cbPrefix < 0) return E_INVALIDARG;
    const std::lock_guard guard(lock_);
    // More made than free means that some are still out, with the old sizes.
    if (isCommitted_ || made_ > static_cast<LONG>(free_.size())) return VFW_E_WRONG_STATE;
    free_.clear();
    made_ = 0;
    properties_ = *actual = *request;
    return S_OK;
}

HRESULT MemoryAllocator::GetProperties(ALLOCATOR_PROPERTIES* properties) {
    if (!properties) return E_POINTER;
    const std::lock_guard guard(lock_);
    *properties = properties_;
    return S_OK;
}

HRESULT MemoryAllocator::Commit() {
    const std::lock_guard guard(lock_);
    if (properties_.cBuffers == 0) return VFW_E_WRONG_STATE;
    isCommitted_ = true;
    return S_OK;
}

HRESULT MemoryAllocator::Decommit() {
    const std::lock_guard guard(lock_);
    isCommitted_ = false;
    // Only free samples go now: with 3 made and 2 free, made_ becomes 1, and TakeBack drops the
    // last one if the pool is still closed when it returns.
    made_ -= static_cast<LONG>(free_.size());
    free_.clear();
    SetEvent(change_.get());
    return S_OK;
}

HRESULT MemoryAllocator::GetBuffer(IMediaSample** out, const REFERENCE_TIME* start, const REFERENCE_TIME* end,
                                   DWORD flags) {
    if (!out) return E_POINTER;
    *out = nullptr;
    std::unique_ptr<Sample> sample;
    for (;;) {
        {
            const std::lock_guard guard(lock_);
            if (!isCommitted_) return VFW_E_NOT_COMMITTED;
            if (!free_.empty()) {
                sample = std::move(free_.back());
                free_.pop_back();
                break;
            }
            if (made_ < properties_.cBuffers) {
                sample = std::make_unique<Sample>(properties_);
                if (!sample->HasMemory()) return E_OUTOFMEMORY;
                ++made_;
                break;
            }
            // Reset under the lock, so that a sample that comes back before the wait sets the
            // event again and isn't missed. After waking, the loop looks anew, since another
            // caller may have been faster.
            ResetEvent(change_.get());
        }
        if (flags & AM_GBF_NOWAIT) return VFW_E_TIMEOUT;
        WaitForSingleObject(change_.get(), INFINITE);
    }
    sample->HandOutFrom(*this);
    sample->SetTime(start, end ? end : start);
    *out = ComPtr(sample.release()).Detach();
    return S_OK;
}

HRESULT MemoryAllocator::ReleaseBuffer(IMediaSample* sample) {
    if (!sample) return E_POINTER;
    sample->Release();
    return S_OK;
}

void MemoryAllocator::TakeBack(std::unique_ptr<Sample> sample) {
    const std::lock_guard guard(lock_);
    if (isCommitted_)
        free_.push_back(std::move(sample));
    else
        --made_;
    SetEvent(change_.get());
}
