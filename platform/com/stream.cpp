/*
 * Implements IStream on a global memory block that grows as needed. Each stream has its own
 * position, while the block and its length lie in a StreamMemory shared with its clones, so what
 * one writes or cuts off the others see at once. Growing leaves room to spare, and
 * GetHGlobalFromStream has the block brought to the exact length before it hands it out.
 */
#include "platform/com/stream.h"

#include <algorithm>
#include <cstring>
#include <memory>
#include <type_traits>

#include "platform/base/memory.h"

namespace {

constexpr ULONGLONG LongestStream = 0xFFFFFFFF;  // larger memory blocks have no place in the program's records

/// What a stream and its clones share. The block is larger than the data while the stream grows; what lies behind
/// the data is always zero.
class StreamMemory {
public:
    std::size_t Length() const { return length_; }
    const BYTE* Data() const { return static_cast<const BYTE*>(block_.get()); }

    bool SetLength(ULONGLONG length) {
        if (length > LongestStream) return false;
        // Grows by at least half, so that many small writes seldom move the block: a full block of
        // 1000 bytes asked for 1001 becomes 1500.
        if (length > GlobalSize(block_.get()) && !Resize(std::max<std::size_t>(length, length_ + length_ / 2)))
            return false;
        // Growing again within the block only changes length_, so bytes that were cut off would
        // reappear if they weren't cleared here.
        if (length < length_) std::memset(Bytes() + length, 0, length_ - length);
        length_ = length;
        return true;
    }

    bool Write(ULONGLONG position, const void* data, ULONG bytes) {
        const ULONGLONG end = position + bytes;
        // An end smaller than the position means that the sum overflowed. SetLength comes before
        // the copy because growing may move the block; if it fails, nothing has been written.
        if (end < position || (end > length_ && !SetLength(end))) return false;
        if (bytes > 0) std::memcpy(Bytes() + position, data, bytes);
        return true;
    }

    // The block must exist as well as fit: an empty stream that was never written to has none yet
    // and gets one from Resize. The block still belongs to the stream afterwards.
    HGLOBAL ExactBlock() { return GlobalSize(block_.get()) == length_ && block_ ? block_.get() : Resize(length_); }

private:
    BYTE* Bytes() { return static_cast<BYTE*>(block_.get()); }

    HGLOBAL Resize(std::size_t size) {
        HGLOBAL resized = block_ ? GlobalReAlloc(block_.get(), size, GMEM_MOVEABLE) : GlobalAlloc(GHND, size);
        if (!resized) return nullptr;
        // The old handle was used up by the reallocation, so it is let go without being freed. On
        // failure above, block_ keeps the old block and its data.
        block_.release();
        block_.reset(resized);
        return resized;
    }

    UniqueGlobal<> block_;
    std::size_t length_ = 0;
};

class MemoryStream final : public ComObject<IStream> {
public:
    explicit MemoryStream(std::shared_ptr<StreamMemory> memory, ULONGLONG position = 0)
        : memory_(std::move(memory)), position_(position) {}

    HGLOBAL ExactBlock() { return memory_->ExactBlock(); }

    HRESULT Read(void* data, ULONG bytes, ULONG* read) override {
        // Seek allows positions behind the end. The minimum keeps the difference from wrapping: at
        // position 10 of 4 bytes, 0 are left.
        const ULONGLONG left = memory_->Length() - std::min<ULONGLONG>(position_, memory_->Length());
        const auto count = static_cast<ULONG>(std::min<ULONGLONG>(bytes, left));
        if (count > 0) std::memcpy(data, memory_->Data() + position_, count);
        position_ += count;
        if (read) *read = count;
        // S_FALSE counts as success, so callers that need all the bytes must look at the count.
        return count == bytes ? S_OK : S_FALSE;
    }

    HRESULT Write(const void* data, ULONG bytes, ULONG* written) override {
        const bool fits = memory_->Write(position_, data, bytes);
        // A write is done whole or not at all, and the position moves only in the first case.
        if (fits) position_ += bytes;
        if (written) *written = fits ? bytes : 0;
        return fits ? S_OK : STG_E_MEDIUMFULL;
    }

    HRESULT Seek(LONGLONG distance, DWORD origin, ULONGLONG* position) override {
        if (origin > STREAM_SEEK_END) return STG_E_INVALIDFUNCTION;
        const ULONGLONG start = origin == STREAM_SEEK_SET   ? 0
                                : origin == STREAM_SEEK_CUR ? position_
                                                            : memory_->Length();
        LONGLONG target;
        // A target behind the end is allowed, one before the start isn't. From the end of 10
        // bytes, -3 leads to 7, while -11 fails and leaves the position as it was.
        if (__builtin_add_overflow(static_cast<LONGLONG>(start), distance, &target) || target < 0)
            return STG_E_INVALIDFUNCTION;
        position_ = static_cast<ULONGLONG>(target);
        if (position) *position = position_;
        return S_OK;
    }

    HRESULT SetSize(ULONGLONG size) override { return memory_->SetLength(size) ? S_OK : STG_E_MEDIUMFULL; }

    HRESULT CopyTo(IStream* target, ULONGLONG bytes, ULONGLONG* read, ULONGLONG* written) override {
        if (!target) return STG_E_INVALIDPOINTER;
        ULONGLONG taken = 0, given = 0;
        HRESULT hr = S_OK;
        // By way of a buffer: the target may share this stream's memory, which moves when it grows.
        for (BYTE piece[4096]; SUCCEEDED(hr) && taken < bytes;) {
            ULONG count = 0, accepted = 0;
            Read(piece, static_cast<ULONG>(std::min<ULONGLONG>(bytes - taken, sizeof piece)), &count);
            // The source has run out. That isn't an error, so asking for more than there is copies
            // the rest and answers S_OK.
            if (count == 0) break;
            hr = target->Write(piece, count, &accepted);
            // Counts what was read even if the target took less, as this stream's position has
            // moved past it; the caller can compare the two totals.
            taken += count;
            given += accepted;
        }
        if (read) *read = taken;
        if (written) *written = given;
        return hr;
    }

    // Writes reach the shared memory at once, so there is nothing left to commit.
    HRESULT Commit(DWORD) override { return S_OK; }
    HRESULT Revert() override { return S_OK; }
    HRESULT LockRegion(ULONGLONG, ULONGLONG, DWORD) override { return STG_E_INVALIDFUNCTION; }
    HRESULT UnlockRegion(ULONGLONG, ULONGLONG, DWORD) override { return STG_E_INVALIDFUNCTION; }

    HRESULT Stat(STATSTG* status, DWORD) override {
        if (!status) return STG_E_INVALIDPOINTER;
        *status = {.type = STGTY_STREAM, .cbSize = memory_->Length()};
        return S_OK;
    }

    HRESULT Clone(IStream** stream) override {
        if (!stream) return STG_E_INVALIDPOINTER;
        *stream = new MemoryStream(memory_, position_);
        return S_OK;
    }

protected:
    void* FindInterface(REFIID iid) override {
        // ComObject knows only the interfaces it was given by name. ISequentialStream is inherited
        // through IStream and has to be answered here.
        if (iid == IID_ISequentialStream) return static_cast<ISequentialStream*>(this);
        return ComObject::FindInterface(iid);
    }

private:
    std::shared_ptr<StreamMemory> memory_;
    ULONGLONG position_;
};

}  // namespace

HRESULT CreateStreamOnHGlobal(HGLOBAL block, BOOL freeOnRelease, IStream** stream) {
    if (!stream) return E_POINTER;
    *stream = nullptr;
    // Only streams that begin empty and free their own memory are offered; a caller's block, or
    // one that should outlive the stream, is refused.
    if (block || !freeOnRelease) return E_INVALIDARG;
    *stream = new MemoryStream(std::make_shared<StreamMemory>());
    return S_OK;
}

HRESULT GetHGlobalFromStream(IStream* stream, HGLOBAL* block) {
    if (!block) return E_POINTER;
    *block = nullptr;
    // Only streams made here have such a block; for any other, and for NULL, the cast gives NULL.
    auto* own = dynamic_cast<MemoryStream*>(stream);
    if (!own) return E_INVALIDARG;
    *block = own->ExactBlock();
    return *block ? S_OK : E_OUTOFMEMORY;
}

// A class id is stored as the record lies in memory: its first three fields are little-endian.

HRESULT WriteClassStm(IStream* stream, REFCLSID clsid) { return stream->Write(&clsid, sizeof clsid, nullptr); }

HRESULT ReadClassStm(IStream* stream, CLSID* clsid) {
    CLSID read;
    ULONG count = 0;
    const HRESULT hr = stream->Read(&read, sizeof read, &count);
    *clsid = SUCCEEDED(hr) && count == sizeof read ? read : GUID_NULL;
    if (FAILED(hr)) return hr;
    // A short read may still report success, so the count decides: with 10 of the 16 bytes there,
    // the caller gets GUID_NULL and STG_E_READFAULT.
    return count == sizeof read ? S_OK : STG_E_READFAULT;
}
