#include "platform/filters/sample_pool.h"

#include <mutex>

ComPtr<SamplePool::Sample> SamplePool::Take() {
    std::unique_ptr<Sample> sample;
    {
        std::lock_guard guard(lock_);
        if (!free_.empty()) {
            sample = std::move(free_.back());
            free_.pop_back();
        }
    }
    if (!sample) sample = std::make_unique<Sample>(bytes_);
    sample->pool_ = shared_from_this();
    return ComPtr(sample.release());
}

HRESULT SamplePool::Sample::QueryInterface(REFIID iid, void** object) {
    if (!object) return E_POINTER;
    if (iid == InterfaceId<IMediaPicture> && picture_) return picture_->QueryInterface(iid, object);
    const bool isKnown = iid == IID_IUnknown || iid == InterfaceId<IMediaSample>;
    *object = isKnown ? this : nullptr;
    if (!isKnown) return E_NOINTERFACE;
    AddRef();
    return S_OK;
}

ULONG SamplePool::Sample::Release() {
    const ULONG left = --references_;
    if (left > 0) return left;
    picture_.Reset();
    Forget();
    const std::shared_ptr<SamplePool> pool = std::move(pool_);
    std::lock_guard guard(pool->lock_);
    pool->free_.emplace_back(this);
    return 0;
}

HRESULT SamplePool::Sample::GetPointer(BYTE** data) {
    if (!data) return E_POINTER;
    *data = Data();
    if (!picture_ || isBitmap_) return S_OK;
    const HRESULT hr = picture_->CopyBits(*data, 24);
    isBitmap_ = hr == S_OK;
    return hr;
}
