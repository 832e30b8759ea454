#include "kernel/fxchain/streams.h"

#include <algorithm>
#include <cstring>

#include "kernel/runtime/errors.h"
#include "platform/base/file.h"

namespace {

/// A place moved by a distance; nothing when that lies before 0 or behind all numbers.
bool Moved(ULONGLONG from, LONGLONG distance, ULONGLONG* to) {
    LONGLONG moved = 0;
    if (from > INT64_MAX || __builtin_add_overflow(static_cast<LONGLONG>(from), distance, &moved) || moved < 0)
        return false;
    *to = static_cast<ULONGLONG>(moved);
    return true;
}

class WindowStream final : public BasicStream<IQvWindowStream> {
public:
    HRESULT SetWindow(BOOL active, BOOL protectBelowStart, ULONGLONG start, ULONGLONG length) override {
        isActive_ = active != FALSE;
        isProtected_ = protectBelowStart != FALSE;
        start_ = start;
        length_ = length;
        return S_OK;
    }
    HRESULT SetMode(int mode) override {
        mode_ = mode;
        return S_OK;
    }
    HRESULT Attach(IStream* inner) override {
        if (!inner) return E_INVALIDARG;
        ULONGLONG position = 0;
        const HRESULT hr = inner->Seek(0, STREAM_SEEK_CUR, &position);
        if (SUCCEEDED(hr)) inner_ = ComPtr(inner);
        return hr;
    }

    HRESULT Read(void* data, ULONG bytes, ULONG* read) override;
    HRESULT Write(const void* data, ULONG bytes, ULONG* written) override;
    HRESULT Seek(LONGLONG distance, DWORD origin, ULONGLONG* position) override;
    HRESULT Stat(STATSTG* status, DWORD flags) override {
        return inner_ ? inner_->Stat(status, flags) : STG_E_INVALIDFUNCTION;
    }
    HRESULT Clone(IStream** stream) override {
        if (!stream) return STG_E_INVALIDPOINTER;
        *stream = nullptr;
        if (!inner_) return STG_E_INVALIDFUNCTION;
        ComPtr<IStream> copy;
        HRESULT hr = inner_->Clone(copy.Out());
        IQvWindowStream* window = nullptr;
        if (SUCCEEDED(hr)) hr = MakeWindowStream(copy.Get(), &window);
        if (SUCCEEDED(hr)) *stream = window;
        return hr;
    }

private:
    void* FindInterface(REFIID iid) override {
        return iid == IID_IStream ? static_cast<IStream*>(this) : BasicStream::FindInterface(iid);
    }
    bool IsRelative() const { return isActive_ || isProtected_; }
    ULONGLONG End() const { return length_ > UINT64_MAX - start_ ? UINT64_MAX : start_ + length_; }
    ULONGLONG Position() const {
        ULONGLONG position = 0;
        inner_->Seek(0, STREAM_SEEK_CUR, &position);
        return position;
    }

    ComPtr<IStream> inner_;
    bool isActive_ = false;
    bool isProtected_ = false;
    ULONGLONG start_ = 0;
    ULONGLONG length_ = 0;
    int mode_ = WINDOWMODE_CUT;
};

HRESULT WindowStream::Read(void* data, ULONG bytes, ULONG* read) {
    if (read) *read = 0;
    if (!inner_) return STG_E_READFAULT;
    if (!data) return STG_E_INVALIDPOINTER;
    const ULONGLONG position = Position();
    if (position < start_) return STG_E_ACCESSDENIED;
    const bool isCut = isActive_ && mode_ == WINDOWMODE_CUT;
    if (isCut && position > End()) return STG_E_ACCESSDENIED;
    const ULONGLONG left = isActive_ ? End() - std::min(position, End()) : UINT64_MAX;
    ULONG count = 0;
    const HRESULT hr = inner_->Read(data, isCut ? static_cast<ULONG>(std::min<ULONGLONG>(bytes, left)) : bytes, &count);
    if (FAILED(hr)) return hr;
    if (count > left) std::memset(static_cast<BYTE*>(data) + left, 0, count - left);
    if (read) *read = count;
    return count < bytes ? S_FALSE : S_OK;
}

HRESULT WindowStream::Write(const void* data, ULONG bytes, ULONG* written) {
    if (written) *written = 0;
    if (!inner_) return STG_E_WRITEFAULT;
    if (!data) return STG_E_INVALIDPOINTER;
    if (isProtected_ && Position() < start_) return STG_E_ACCESSDENIED;
    const HRESULT hr = inner_->Write(data, bytes, written);
    if (FAILED(hr)) return hr;
    if (const ULONGLONG position = Position(); isActive_ && position > End()) length_ = position - start_;
    return hr;
}

HRESULT WindowStream::Seek(LONGLONG distance, DWORD origin, ULONGLONG* position) {
    if (!inner_) return STG_E_INVALIDFUNCTION;
    ULONGLONG target = 0;
    if (origin == STREAM_SEEK_SET) {
        if (!Moved(IsRelative() ? start_ : 0, distance, &target)) return STG_E_INVALIDFUNCTION;
        if (isActive_ && mode_ == WINDOWMODE_CUT && target > End()) return STG_E_INVALIDFUNCTION;
    } else if (origin == STREAM_SEEK_CUR) {
        if (!Moved(Position(), distance, &target)) return STG_E_INVALIDFUNCTION;
        if (isActive_ && target > End()) return STG_E_INVALIDFUNCTION;
    } else if (origin == STREAM_SEEK_END && isActive_) {
        if (!Moved(End(), distance, &target) || target > End()) return STG_E_INVALIDFUNCTION;
    } else if (origin == STREAM_SEEK_END) {
        const HRESULT hr = inner_->Seek(distance, origin, &target);
        if (SUCCEEDED(hr) && position) *position = target - (isProtected_ ? start_ : 0);
        return hr;
    } else {
        target = Position();
    }
    if (IsRelative() && target < start_) return STG_E_INVALIDFUNCTION;
    const HRESULT hr = inner_->Seek(static_cast<LONGLONG>(target), STREAM_SEEK_SET, nullptr);
    if (SUCCEEDED(hr) && position) *position = target - (IsRelative() ? start_ : 0);
    return hr;
}

/// With a position of its own in what it holds.
class PlainStream : public StreamBase {
public:
    HRESULT Seek(LONGLONG distance, DWORD origin, ULONGLONG* position) override {
        const ULONGLONG from = origin == STREAM_SEEK_SET ? 0 : origin == STREAM_SEEK_CUR ? position_ : size_;
        ULONGLONG target = 0;
        const bool isGood = origin <= STREAM_SEEK_END && !(origin == STREAM_SEEK_END && distance > 0) &&
                            Moved(from, distance, &target) && target <= capacity_;
        if (isGood) position_ = target;
        if (position) *position = position_;
        return isGood ? S_OK : STG_E_INVALIDFUNCTION;
    }

protected:
    PlainStream(ULONGLONG capacity, ULONGLONG size, ULONGLONG position)
        : capacity_(capacity), size_(std::min(size, capacity)), position_(position) {}

    const ULONGLONG capacity_;
    ULONGLONG size_;
    ULONGLONG position_;
};

class BlockStream final : public PlainStream {
public:
    BlockStream(void* block, ULONGLONG capacity, ULONGLONG used, ULONGLONG position = 0)
        : PlainStream(capacity, used, position), block_(static_cast<BYTE*>(block)) {}

    HRESULT Read(void* data, ULONG bytes, ULONG* read) override {
        const auto count = static_cast<ULONG>(std::min<ULONGLONG>(bytes, size_ - std::min(position_, size_)));
        if (read) *read = count;
        if (position_ >= size_) return S_FALSE;
        std::memcpy(data, block_ + position_, count);
        position_ += count;
        return S_OK;
    }
    HRESULT Write(const void* data, ULONG bytes, ULONG* written) override {
        const auto count = static_cast<ULONG>(std::min(ULONGLONG{bytes}, capacity_ - position_));
        if (written) *written = count;
        if (position_ >= capacity_) return S_FALSE;
        if (position_ > size_) std::memset(block_ + size_, 0, position_ - size_);
        std::memcpy(block_ + position_, data, count);
        position_ += count;
        size_ = std::max(size_, position_);
        return S_OK;
    }
    HRESULT Clone(IStream** stream) override {
        if (!stream) return STG_E_INVALIDPOINTER;
        *stream = new BlockStream(block_, capacity_, size_, position_);
        return S_OK;
    }

private:
    BYTE* const block_;
};

class HandleStream final : public PlainStream {
public:
    explicit HandleStream(HANDLE file, ULONGLONG position = 0)
        : PlainStream(INT64_MAX, static_cast<ULONGLONG>(std::max<LONGLONG>(GetFileSize64(file), 0)), position),
          file_(file) {}

    HRESULT Read(void* data, ULONG bytes, ULONG* read) override {
        DWORD count = 0;
        const bool isRead = GoToPosition() && ReadFile(file_, data, bytes, &count, nullptr);
        return Advance(isRead, count, read);
    }
    HRESULT Write(const void* data, ULONG bytes, ULONG* written) override {
        DWORD count = 0;
        const bool isWritten = GoToPosition() && WriteFile(file_, data, bytes, &count, nullptr);
        return Advance(isWritten, count, written);
    }
    HRESULT Clone(IStream** stream) override {
        if (!stream) return STG_E_INVALIDPOINTER;
        *stream = new HandleStream(file_, position_);
        return S_OK;
    }

private:
    bool GoToPosition() { return SeekFile(file_, static_cast<LONGLONG>(position_), FILE_BEGIN) >= 0; }
    HRESULT Advance(bool isGood, DWORD count, ULONG* out) {
        if (out) *out = isGood ? count : 0;
        if (!isGood) return QvErrorHandler_TranslateWin32Error(GetLastError());
        position_ += count;
        size_ = std::max(size_, position_);
        return S_OK;
    }

    const HANDLE file_;
};

}  // namespace

HRESULT MakeWindowStream(IStream* inner, IQvWindowStream** stream) {
    if (!inner || !stream) return E_INVALIDARG;
    *stream = nullptr;
    auto window = ComPtr<IQvWindowStream>::Adopt(new WindowStream);
    const HRESULT hr = window->Attach(inner);
    if (SUCCEEDED(hr)) *stream = window.Detach();
    return hr;
}

HRESULT MakeWindowStream(HANDLE file, IQvWindowStream** stream) {
    ComPtr<IStream> inner;
    const HRESULT hr = MakeHandleStream(file, inner.Out());
    return FAILED(hr) ? hr : MakeWindowStream(inner.Get(), stream);
}

HRESULT MakeWindowStream(void* block, ULONGLONG capacity, ULONGLONG used, IQvWindowStream** stream) {
    ComPtr<IStream> inner;
    const HRESULT hr = MakeBlockStream(block, capacity, used, inner.Out());
    return FAILED(hr) ? hr : MakeWindowStream(inner.Get(), stream);
}

HRESULT MakeBlockStream(void* block, ULONGLONG capacity, ULONGLONG used, IStream** stream) {
    if (!block || capacity == 0 || !stream) return E_INVALIDARG;
    *stream = new BlockStream(block, capacity, used);
    return S_OK;
}

HRESULT MakeHandleStream(HANDLE file, IStream** stream) {
    if (!file || file == INVALID_HANDLE_VALUE || !stream) return E_INVALIDARG;
    *stream = new HandleStream(file);
    return S_OK;
}
