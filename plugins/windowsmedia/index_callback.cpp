#include "plugins/windowsmedia/index_callback.h"

#include <atomic>

#include "kernel/runtime/results.h"
#include "platform/base/sync.h"
#include "platform/base/text.h"
#include "platform/media/windowsmedia/indexer.h"

namespace {

class CWMIndexCallback final : public ComObject<IWMStatusCallback> {
public:
    CWMIndexCallback() : progress_(CreateEvent(nullptr, FALSE, FALSE, nullptr)) {}

    HRESULT OnStatus(WMT_STATUS status, HRESULT result, const void* value, void*) override {
        if (status == WMT_INDEX_PROGRESS) {
            percent_ = *static_cast<const DWORD*>(value);
            SetEvent(progress_.get());
            return isCancelled_ ? QV_E_CANCELLED : S_OK;
        }
        if (status != WMT_CLOSED) return S_OK;
        result_ = result;
        isDone_ = true;
        SetEvent(progress_.get());
        return S_OK;
    }

    HRESULT Await(const std::function<HRESULT(DWORD)>& progress) {
        HRESULT hr = S_OK;
        for (bool isDone = false; !isDone;) {
            WaitForSingleObject(progress_.get(), INFINITE);
            isDone = isDone_;  // before the last percentage is read, however quickly the index was made
            if (SUCCEEDED(hr)) hr = progress(percent_);
            if (FAILED(hr)) isCancelled_ = true;
        }
        return FAILED(hr) ? hr : result_.load();
    }

private:
    UniqueHandle progress_;
    std::atomic<DWORD> percent_ = 0;
    std::atomic<HRESULT> result_ = S_OK;
    std::atomic<bool> isCancelled_ = false;
    std::atomic<bool> isDone_ = false;
};

}  // namespace

HRESULT IndexFile(const std::string& path, const std::function<HRESULT(DWORD)>& progress) {
    ComPtr<IWMIndexer> indexer;
    HRESULT hr = WMCreateIndexer(indexer.Out());
    if (FAILED(hr)) return hr;
    const auto callback = ComPtr<CWMIndexCallback>::Adopt(new CWMIndexCallback);
    hr = indexer->StartIndexing(ToWide(path).c_str(), callback.Get(), nullptr);
    return FAILED(hr) ? hr : callback->Await(progress);
}
