#include "plugins/windowsmedia/reader_callback.h"

#include <algorithm>
#include <mutex>

#include "kernel/runtime/results.h"
#include "platform/base/text.h"
#include "platform/com/stream.h"
#include "plugins/windowsmedia/licence_page.h"

CWMReaderCallback::CWMReaderCallback()
    : arrived_(CreateEvent(nullptr, FALSE, FALSE, nullptr)),
      taken_(CreateEvent(nullptr, FALSE, FALSE, nullptr)),
      reported_(CreateEvent(nullptr, FALSE, FALSE, nullptr)) {}

HRESULT CWMReaderCallback::Open(const std::string& path, DWORD rights) {
    Close();
    path_ = path;
    rights_ = rights;
    // Without any rights a file can still be looked at.
    HRESULT hr = WMCreateReader(rights ? rights : 1, reader_.Out());
    if (SUCCEEDED(hr)) hr = reader_->Open(ToWide(path).c_str(), this, nullptr);
    if (FAILED(hr)) {
        reader_.Reset();
        return hr;
    }
    WaitForSingleObject(reported_.get(), INFINITE);
    clock_ = reader_.As<IWMReaderAdvanced>();
    std::lock_guard guard(lock_);
    isStopping_ = isClosing_ = false;
    hasEnded_ = true;
    endResult_ = S_FALSE;
    return S_OK;
}

void CWMReaderCallback::Interrupt() {
    std::lock_guard guard(lock_);
    isStopping_ = isClosing_ = true;
    SetEvent(taken_.get());
    SetEvent(arrived_.get());
}

void CWMReaderCallback::Close() {
    if (!reader_) return;
    Interrupt();
    reader_->Stop();
    reader_->Close();
    clock_.Reset();
    reader_.Reset();
    pending_ = {};
    ResetEvent(reported_.get());
}

HRESULT CWMReaderCallback::Select(DWORD output) {
    for (DWORD i = 0; i < reader_->GetOutputCount(); ++i)
        if (const HRESULT hr = clock_->SetStreamsSelected(i, i == output); FAILED(hr)) return hr;
    return clock_->SetUserProvidedClock(TRUE);
}

void CWMReaderCallback::StopDelivery() {
    {
        std::lock_guard guard(lock_);
        pending_ = {};
        if (hasEnded_) return;
        isStopping_ = true;
    }
    SetEvent(taken_.get());
    reader_->Stop();
    // The last sample may be on its way; "ended" comes behind it.
    for (bool hasEnded = false; !hasEnded;) {
        WaitForSingleObject(reported_.get(), INFINITE);
        std::lock_guard guard(lock_);
        hasEnded = hasEnded_;
    }
}

HRESULT CWMReaderCallback::Start(LONGLONG time, LONGLONG step) {
    StopDelivery();
    {
        std::lock_guard guard(lock_);
        if (isClosing_) return QV_E_OPEN;
        isStopping_ = hasEnded_ = false;
        endResult_ = S_FALSE;
        ResetEvent(reported_.get());
        ResetEvent(arrived_.get());
        ResetEvent(taken_.get());
    }
    time_ = time;
    step_ = std::max<LONGLONG>(step, 1);
    const HRESULT hr = reader_->Start(time, 0, 1, nullptr);
    if (FAILED(hr)) {
        std::lock_guard guard(lock_);
        hasEnded_ = true;
        endResult_ = hr;
    }
    return hr;
}

HRESULT CWMReaderCallback::Next(WMSample* sample) {
    std::string licencePage;
    HRESULT hr = S_OK;
    for (bool isWaiting = true; isWaiting;) {
        {
            std::lock_guard guard(lock_);
            if (isClosing_) return QV_E_OPEN;
            if (pending_.buffer) {
                *sample = std::exchange(pending_, {});
                SetEvent(taken_.get());
                return S_OK;
            }
            isWaiting = !hasEnded_;
            hr = endResult_;
            licencePage = licencePage_;
        }
        if (isWaiting) WaitForSingleObject(arrived_.get(), INFINITE);
    }
    // Not on the runtime's thread: windows are served by whoever waits here, if it is their thread.
    if (hr == STG_E_ACCESSDENIED && rights_ != 0) ShowLicencePage(licencePage, path_);
    return hr;
}

// ---- On the runtime's threads

HRESULT CWMReaderCallback::OnSample(DWORD, LONGLONG time, LONGLONG duration, INSSBuffer* sample, void*) {
    for (;;) {
        {
            std::lock_guard guard(lock_);
            if (isStopping_) return S_OK;
            if (!pending_.buffer) {
                pending_ = {time, time + duration, ComPtr(sample)};
                SetEvent(arrived_.get());
                return S_OK;
            }
        }
        WaitForSingleObject(taken_.get(), INFINITE);
    }
}

HRESULT CWMReaderCallback::OnStatus(WMT_STATUS status, HRESULT result, const void* value, void*) {
    switch (status) {
        case WMT_OPENED:
            SetEvent(reported_.get());
            return S_OK;
        case WMT_STARTED:
            return OnTime(time_, nullptr);
        case WMT_NO_RIGHTS: {
            std::lock_guard guard(lock_);
            endResult_ = STG_E_ACCESSDENIED;
            licencePage_ = static_cast<const char*>(value);
            return S_OK;
        }
        case WMT_END_OF_FILE:
        case WMT_STOPPED:
        case WMT_CLOSED: {
            std::lock_guard guard(lock_);
            if (FAILED(result)) endResult_ = result;
            hasEnded_ = true;
            SetEvent(arrived_.get());
            SetEvent(reported_.get());
            return S_OK;
        }
        default:
            return S_OK;
    }
}

HRESULT CWMReaderCallback::OnTime(LONGLONG, void*) {
    time_ += step_;
    return clock_->DeliverTime(time_);
}
