#include "platform/filters/renderer.h"

Renderer::Renderer(std::u16string pinName)
    : input_(*this, std::move(pinName)),
      render_(CreateEvent(nullptr, TRUE, FALSE, nullptr)),
      release_(CreateEvent(nullptr, TRUE, TRUE, nullptr)) {}

HRESULT Renderer::Run(REFERENCE_TIME) {
    if (isStreaming_) return S_OK;
    isStreaming_ = true;
    OnStartStreaming();
    ResetEvent(release_.get());
    return S_OK;
}

HRESULT Renderer::Stop() {
    if (!isStreaming_) return S_OK;
    isStreaming_ = false;
    SetEvent(release_.get());
    OnStopStreaming();
    return S_OK;
}

HRESULT Renderer::SourceState() {
    const auto work = ComPtr(input_.Source()).As<IStreamWork>();
    return work ? work->GetWorkState() : S_OK;
}

HRESULT Renderer::InputPin::AwaitDemand() {
    const HANDLE handles[] = {renderer_.release_.get(), renderer_.render_.get()};
    return WaitForMultipleObjects(2, handles, FALSE, INFINITE) == WAIT_OBJECT_0 + 1 ? S_OK : VFW_E_WRONG_STATE;
}

bool Renderer::InputPin::HasDemand() { return WaitForSingleObject(renderer_.render_.get(), 0) == WAIT_OBJECT_0; }

HRESULT Renderer::InputPin::Receive(IMediaSample* sample) {
    if (!sample) return E_POINTER;
    const HRESULT hr = AwaitDemand();
    if (hr != S_OK) return hr;
    ResetEvent(renderer_.render_.get());
    return renderer_.DoRender(*sample);
}

HRESULT Renderer::InputPin::ReceiveMultiple(IMediaSample** samples, LONG count, LONG* processed) {
    return ReceiveEach(*this, samples, count, processed);
}

HRESULT Renderer::InputPin::EndOfStream() {
    renderer_.OnEndOfStream();
    return S_OK;
}

HRESULT Renderer::InputPin::BeginFlush() {
    SetEvent(renderer_.release_.get());
    renderer_.OnFlush();
    return S_OK;
}

HRESULT Renderer::InputPin::EndFlush() {
    renderer_.OnFlush();  // a sample may have been on its way
    ResetEvent(renderer_.render_.get());
    if (renderer_.isStreaming_) ResetEvent(renderer_.release_.get());
    return S_OK;
}
