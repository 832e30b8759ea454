#pragma once

#include <atomic>
#include <memory>
#include <optional>
#include <vector>

#include "platform/base/sync.h"
#include "platform/filters/media_type.h"

// The buffers that travel through a chain of effects: samples of one pool, handed out by allocators.

struct IQvMediaSampleEx : IMediaSample {
    /// Other memory for the sample; NULL returns to its own.
    virtual HRESULT SetBuffer(BYTE* data, LONG size) = 0;
    /// Stands for another sample from now on.
    virtual HRESULT AttachInner(IMediaSample* sample) = 0;
    /// The data in pieces of the chain's buffer size, each with a reference; S_FALSE when it is no longer than one.
    /// The array stays the sample's.
    virtual HRESULT Split(IMediaSample*** pieces, LONG* count) = 0;
};
template <>
inline constexpr IID InterfaceId<IQvMediaSampleEx>{
    0x87E34971, 0x47D9, 0x11D1, {0x9C, 0x61, 0x00, 0x80, 0xC8, 0x2D, 0x83, 0xC3}};

class ChainSample;
class ChainAllocator;

/// Owns the samples that nobody has. Those that are out when it closes go when they come home.
class ChainPool : public std::enable_shared_from_this<ChainPool> {
public:
    ~ChainPool();

    /// The size of the pieces that effects get.
    void SetBufferSize(LONG bytes) { bufferSize_ = bytes; }
    ComPtr<ChainAllocator> MakeAllocator(LONG bytes, LONG alignment);

    HRESULT Commit();
    void Decommit();
    /// One with room for `bytes`. Waits only when memory is out and others hold samples.
    HRESULT Take(LONG bytes, ComPtr<ChainSample>& sample);
    /// The sample whose data this is, as long as somebody has it.
    ChainSample* FindByData(const BYTE* data);

private:
    friend class ChainSample;
    bool AddBlock(LONG bytes);
    void TakeBack(std::unique_ptr<ChainSample> sample);

    Lock lock_;
    std::atomic<LONG> bufferSize_ = 0;
    LONG largest_ = 0;  ///< that was asked for: the size of new samples
    std::size_t target_ = 2;
    bool isCommitted_ = false;
    std::vector<std::unique_ptr<ChainSample>> free_;
    std::vector<ChainSample*> out_;
    UniqueHandle returned_{CreateEvent(nullptr, FALSE, FALSE, nullptr)};
};

class ChainAllocator final : public ComObject<IMemAllocator> {
public:
    ChainAllocator(std::shared_ptr<ChainPool> pool, LONG bytes, LONG alignment);

    HRESULT SetProperties(const ALLOCATOR_PROPERTIES* request, ALLOCATOR_PROPERTIES* actual) override;
    HRESULT GetProperties(ALLOCATOR_PROPERTIES* properties) override;
    // The pool belongs to the chain, which has its samples from its start to its end.
    HRESULT Commit() override { return S_OK; }
    HRESULT Decommit() override { return S_OK; }
    HRESULT GetBuffer(IMediaSample** sample, const REFERENCE_TIME* start, const REFERENCE_TIME* end,
                      DWORD flags) override;
    HRESULT ReleaseBuffer(IMediaSample* sample) override;

    HRESULT Take(ComPtr<ChainSample>& sample);
    LONG Size() const { return granted_.cbBuffer; }

private:
    const std::shared_ptr<ChainPool> pool_;
    const ALLOCATOR_PROPERTIES own_;
    ALLOCATOR_PROPERTIES granted_;  ///< what somebody asked for beyond that
};

/// Counted by whoever has it; the last release brings it back to its pool. A piece of a sample holds that sample.
class ChainSample final : public IQvMediaSampleEx {
public:
    /// `block` is the memory that several samples may share.
    ChainSample(std::shared_ptr<BYTE[]> block, BYTE* data, LONG size) : block_(std::move(block)), own_{data, size} {}
    ~ChainSample();

    HRESULT QueryInterface(REFIID iid, void** object) override;
    ULONG AddRef() override { return ++references_; }
    ULONG Release() override;

    HRESULT GetPointer(BYTE** data) override;
    LONG GetSize() override { return inner_ ? inner_->GetSize() : used_.size; }
    HRESULT GetTime(REFERENCE_TIME* start, REFERENCE_TIME* end) override;
    HRESULT SetTime(const REFERENCE_TIME* start, const REFERENCE_TIME* end) override;
    HRESULT IsSyncPoint() override { return inner_ ? inner_->IsSyncPoint() : E_NOTIMPL; }
    HRESULT SetSyncPoint(BOOL is) override { return inner_ ? inner_->SetSyncPoint(is) : E_NOTIMPL; }
    HRESULT IsPreroll() override { return inner_ ? inner_->IsPreroll() : E_NOTIMPL; }
    HRESULT SetPreroll(BOOL is) override { return inner_ ? inner_->SetPreroll(is) : E_NOTIMPL; }
    LONG GetActualDataLength() override { return inner_ ? inner_->GetActualDataLength() : length_; }
    HRESULT SetActualDataLength(LONG bytes) override;
    HRESULT GetMediaType(AM_MEDIA_TYPE** type) override;
    HRESULT SetMediaType(const AM_MEDIA_TYPE* type) override;
    HRESULT IsDiscontinuity() override;
    HRESULT SetDiscontinuity(BOOL is) override;
    HRESULT GetMediaTime(LONGLONG* start, LONGLONG* end) override;
    HRESULT SetMediaTime(const LONGLONG* start, const LONGLONG* end) override;

    HRESULT SetBuffer(BYTE* data, LONG size) override;
    HRESULT AttachInner(IMediaSample* sample) override;
    HRESULT Split(IMediaSample*** pieces, LONG* count) override;

private:
    friend class ChainPool;
    struct Memory {
        BYTE* data;
        LONG size;
    };
    struct Span {
        LONGLONG start = 0, end = 0;
    };

    /// For a new owner.
    void Begin(std::shared_ptr<ChainPool> pool, LONG size, LONG pieceSize);
    void PreparePieces(LONG pieceSize);

    const std::shared_ptr<BYTE[]> block_;
    const Memory own_;
    Memory used_{};
    LONG length_ = 0;
    Span time_, mediaTime_;
    bool hasTime_ = false;
    bool isDiscontinuity_ = false;
    std::optional<MediaType> newType_;  ///< the sound is of this type from here on
    ComPtr<IMediaSample> inner_;
    std::atomic<ULONG> references_ = 0;
    std::shared_ptr<ChainPool> pool_;  ///< while somebody has the sample
    std::size_t place_ = 0;            ///< among those that are out

    ChainSample* whole_ = nullptr;  ///< of a piece
    LONG pieceSize_ = 0;
    std::vector<std::unique_ptr<ChainSample>> pieces_;
    std::vector<IMediaSample*> given_;

    friend class ChainAllocator;
};
