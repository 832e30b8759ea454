#include "kernel/fxchain/chain_buffers.h"

#include <algorithm>
#include <mutex>
#include <new>

namespace {

constexpr LONG LargestRequest = 0x400000;
constexpr std::size_t SamplesOfBlock = 2;
constexpr DWORD LongestWait = 10'000;
constexpr std::size_t Alignment = 64;

std::size_t Aligned(std::size_t bytes) { return (bytes + Alignment - 1) / Alignment * Alignment; }

}  // namespace

// The pool

ChainPool::~ChainPool() = default;

ComPtr<ChainAllocator> ChainPool::MakeAllocator(LONG bytes, LONG alignment) {
    return ComPtr<ChainAllocator>::Adopt(new ChainAllocator(shared_from_this(), bytes, alignment));
}

HRESULT ChainPool::Commit() {
    const std::lock_guard guard(lock_);
    if (isCommitted_) return S_OK;
    while (free_.size() < target_)
        if (!AddBlock(std::max(largest_, bufferSize_.load()))) return S_FALSE;
    isCommitted_ = true;
    return S_OK;
}

void ChainPool::Decommit() {
    const std::lock_guard guard(lock_);
    isCommitted_ = false;
    free_.clear();
}

bool ChainPool::AddBlock(LONG bytes) {
    const std::size_t slot = Aligned(static_cast<std::size_t>(std::max<LONG>(bytes, 1)));
    auto* memory = static_cast<BYTE*>(::operator new (slot* SamplesOfBlock, std::align_val_t{Alignment}, std::nothrow));
    if (!memory) return false;
    const std::shared_ptr<BYTE[]> block(
        memory, [](BYTE* address) { ::operator delete (address, std::align_val_t{Alignment}); });
    for (std::size_t i = 0; i < SamplesOfBlock; ++i)
        free_.push_back(std::make_unique<ChainSample>(block, memory + i * slot, static_cast<LONG>(slot)));
    return true;
}

HRESULT ChainPool::Take(LONG bytes, ComPtr<ChainSample>& taken) {
    for (;;) {
        {
            const std::lock_guard guard(lock_);
            largest_ = std::max(largest_, bytes);
            // Samples of before somebody asked for larger ones are of no more use.
            std::erase_if(free_, [&](const auto& sample) { return sample->own_.size < bytes; });
            if (free_.empty() && AddBlock(largest_)) target_ = std::max(target_, out_.size() + SamplesOfBlock);
            if (!free_.empty()) {
                ChainSample* sample = free_.back().release();
                free_.pop_back();
                sample->place_ = out_.size();
                out_.push_back(sample);
                sample->Begin(shared_from_this(), bytes, bufferSize_);
                taken = ComPtr(sample);
                return S_OK;
            }
            if (out_.empty()) return E_OUTOFMEMORY;
        }
        // Whoever has them may be waiting here himself.
        if (WaitForSingleObject(returned_.get(), LongestWait) == WAIT_TIMEOUT) return E_OUTOFMEMORY;
    }
}

ChainSample* ChainPool::FindByData(const BYTE* data) {
    const std::lock_guard guard(lock_);
    const auto found =
        std::find_if(out_.rbegin(), out_.rend(), [&](const auto& out) { return out->own_.data == data; });
    return found != out_.rend() ? *found : nullptr;
}

void ChainPool::TakeBack(std::unique_ptr<ChainSample> sample) {
    const std::lock_guard guard(lock_);
    out_[sample->place_] = out_.back();
    out_[sample->place_]->place_ = sample->place_;
    out_.pop_back();
    if (isCommitted_) free_.push_back(std::move(sample));
    SetEvent(returned_.get());
}

// Allocators

ChainAllocator::ChainAllocator(std::shared_ptr<ChainPool> pool, LONG bytes, LONG alignment)
    : pool_(std::move(pool)), own_{2, bytes, alignment, 0}, granted_(own_) {}

HRESULT ChainAllocator::SetProperties(const ALLOCATOR_PROPERTIES* request, ALLOCATOR_PROPERTIES* actual) {
    if (!request || !actual) return E_POINTER;
    granted_.cBuffers = std::max(granted_.cBuffers, request->cBuffers);
    granted_.cbBuffer = std::max(granted_.cbBuffer, std::min(request->cbBuffer, LargestRequest));
    granted_.cbPrefix = std::max(granted_.cbPrefix, std::min(request->cbPrefix, LargestRequest));
    *actual = granted_;
    return S_OK;
}

HRESULT ChainAllocator::GetProperties(ALLOCATOR_PROPERTIES* properties) {
    if (!properties) return E_POINTER;
    *properties = own_;
    return S_OK;
}

HRESULT ChainAllocator::Take(ComPtr<ChainSample>& sample) {
    const auto prefix = static_cast<LONG>(Aligned(static_cast<std::size_t>(granted_.cbPrefix)));
    const HRESULT hr = pool_->Take(prefix + granted_.cbBuffer, sample);
    if (FAILED(hr)) return hr;
    // Pieces end where frames do.
    sample->pieceSize_ -= sample->pieceSize_ % std::max<LONG>(own_.cbAlign, 1);
    if (prefix > 0) sample->SetBuffer(sample->own_.data + prefix, granted_.cbBuffer);
    return S_OK;
}

HRESULT ChainAllocator::GetBuffer(IMediaSample** out, const REFERENCE_TIME* start, const REFERENCE_TIME* end, DWORD) {
    if (!out) return E_POINTER;
    *out = nullptr;
    ComPtr<ChainSample> sample;
    const HRESULT hr = Take(sample);
    if (FAILED(hr)) return hr;
    if (start) sample->SetTime(start, end ? end : start);
    *out = sample.Detach();
    return S_OK;
}

HRESULT ChainAllocator::ReleaseBuffer(IMediaSample* sample) {
    if (!sample) return S_FALSE;
    sample->Release();
    return S_OK;
}

// Samples

ChainSample::~ChainSample() = default;

void ChainSample::Begin(std::shared_ptr<ChainPool> pool, LONG size, LONG pieceSize) {
    pool_ = std::move(pool);
    used_ = {own_.data, size};
    length_ = 0;
    time_ = mediaTime_ = {};
    hasTime_ = isDiscontinuity_ = false;
    newType_.reset();
    pieceSize_ = pieceSize;
}

HRESULT ChainSample::QueryInterface(REFIID iid, void** object) {
    if (!object) return E_POINTER;
    const bool isKnown =
        iid == IID_IUnknown || iid == InterfaceId<IMediaSample> || iid == InterfaceId<IQvMediaSampleEx>;
    *object = isKnown ? this : nullptr;
    if (!isKnown) return E_NOINTERFACE;
    AddRef();
    return S_OK;
}

ULONG ChainSample::Release() {
    const ULONG left = --references_;
    if (left > 0) return left;
    inner_.Reset();
    if (whole_) {
        whole_->Release();
        return 0;
    }
    const std::shared_ptr<ChainPool> pool = std::move(pool_);
    pool->TakeBack(std::unique_ptr<ChainSample>(this));
    return 0;
}

HRESULT ChainSample::GetPointer(BYTE** data) {
    if (!data) return E_POINTER;
    if (inner_) return inner_->GetPointer(data);
    *data = used_.data;
    return used_.data ? S_OK : VFW_E_BUFFER_NOTSET;
}

HRESULT ChainSample::GetTime(REFERENCE_TIME* start, REFERENCE_TIME* end) {
    if (inner_) return inner_->GetTime(start, end);
    if (!hasTime_) return VFW_E_SAMPLE_TIME_NOT_SET;
    if (start) *start = time_.start;
    if (end) *end = time_.end;
    return S_OK;
}

HRESULT ChainSample::SetTime(const REFERENCE_TIME* start, const REFERENCE_TIME* end) {
    if (inner_) return inner_->SetTime(start, end);
    hasTime_ = start && end;
    if (hasTime_) time_ = {*start, *end};
    return S_OK;
}

/// Effects may tell lengths that the memory doesn't have.
HRESULT ChainSample::SetActualDataLength(LONG bytes) {
    if (inner_) return inner_->SetActualDataLength(bytes);
    if (bytes < 0 || bytes > used_.size) return E_INVALIDARG;
    length_ = bytes;
    return S_OK;
}

HRESULT ChainSample::GetMediaType(AM_MEDIA_TYPE** type) {
    if (!type) return E_POINTER;
    if (inner_) return inner_->GetMediaType(type);
    *type = newType_ ? GiveOut(*newType_) : nullptr;
    return *type ? S_OK : S_FALSE;
}

HRESULT ChainSample::SetMediaType(const AM_MEDIA_TYPE* type) {
    if (inner_) return inner_->SetMediaType(type);
    newType_.reset();
    if (type) newType_ = MediaType(*type);
    return S_OK;
}

HRESULT ChainSample::IsDiscontinuity() {
    if (inner_) return inner_->IsDiscontinuity();
    return isDiscontinuity_ ? S_OK : S_FALSE;
}

HRESULT ChainSample::SetDiscontinuity(BOOL is) {
    if (inner_) return inner_->SetDiscontinuity(is);
    isDiscontinuity_ = is != FALSE;
    return S_OK;
}

HRESULT ChainSample::GetMediaTime(LONGLONG* start, LONGLONG* end) {
    if (inner_) return inner_->GetMediaTime(start, end);
    if (start) *start = mediaTime_.start;
    if (end) *end = mediaTime_.end;
    return S_OK;
}

HRESULT ChainSample::SetMediaTime(const LONGLONG* start, const LONGLONG* end) {
    if (inner_) return inner_->SetMediaTime(start, end);
    mediaTime_ = {start ? *start : 0, end ? *end : 0};
    return S_OK;
}

HRESULT ChainSample::SetBuffer(BYTE* data, LONG size) {
    used_ = data ? Memory{data, size} : own_;
    length_ = 0;
    return S_OK;
}

HRESULT ChainSample::AttachInner(IMediaSample* sample) {
    inner_ = ComPtr(sample);
    return S_OK;
}

void ChainSample::PreparePieces(LONG pieceSize) {
    if (!pieces_.empty() && pieces_.front()->own_.size == pieceSize) return;
    pieces_.clear();
    for (LONG at = 0; at < own_.size; at += pieceSize) {
        const LONG size = std::min(pieceSize, own_.size - at);
        pieces_.push_back(std::make_unique<ChainSample>(block_, own_.data + at, size));
        pieces_.back()->whole_ = this;
    }
}

HRESULT ChainSample::Split(IMediaSample*** pieces, LONG* count) {
    if (!pieces || !count) return E_POINTER;
    *pieces = nullptr;
    *count = 0;
    const bool isOwn = !inner_ && !whole_ && used_.data == own_.data;
    if (!isOwn || pieceSize_ <= 0 || std::max(length_, used_.size) <= pieceSize_) return S_FALSE;
    PreparePieces(pieceSize_);
    given_.clear();
    const LONG end = length_ > 0 ? length_ : used_.size;
    for (LONG at = 0; at < end; at += pieceSize_) {
        ChainSample& piece = *pieces_[static_cast<std::size_t>(at / pieceSize_)];
        piece.used_ = piece.own_;
        piece.length_ = std::min(pieceSize_, std::max<LONG>(length_ - at, 0));
        piece.mediaTime_ = mediaTime_;
        piece.hasTime_ = false;
        piece.isDiscontinuity_ = at == 0 && isDiscontinuity_;
        piece.AddRef();
        AddRef();
        given_.push_back(&piece);
    }
    *pieces = given_.data();
    *count = static_cast<LONG>(given_.size());
    return S_OK;
}
