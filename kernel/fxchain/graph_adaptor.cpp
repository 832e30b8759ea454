#include "kernel/fxchain/graph_adaptor.h"

#include <algorithm>
#include <cstring>
#include <deque>
#include <mutex>
#include <optional>

#include "platform/base/sync.h"
#include "platform/filters/graph.h"

namespace {

constexpr int MostEffects = 32;

/// Finished buffers wait in the chain's own memory until they are read.
class GraphAdaptor final : public ComObject<IQvGraphAdaptor> {
public:
    HRESULT GetGraph(IQvAudioGraph** graph) override;
    HRESULT SetGraph(IQvAudioGraph* graph) override;
    HRESULT Open(const WAVEFORMATEX* in, WAVEFORMATEX* out, LONGLONG bufferDuration, IReferenceClock* clock) override;
    HRESULT Close() override;
    HRESULT Start(LONGLONG position) override;
    HRESULT Stop() override;
    HRESULT EndOfStream(BOOL sendIntoChain) override;
    int Process(void* out, int outFrames, const void* in, int inFrames, LONGLONG position, BOOL setPosition) override;
    int Read(void* out, int frames) override;
    int GetAvailable() override;

private:
    struct Pending {
        BYTE* data;
        DWORD bytes;
        DWORD left;  ///< the tail that nobody has read yet
        IUnknown* cookie;
    };

    ~GraphAdaptor() override { SetGraph(nullptr); }
    static void OnGraphEvent(IQvAudioGraph* graph, UINT event, void* context, IUnknown* cookie, BYTE* data, DWORD bytes,
                             DWORD flags);
    HRESULT SetUpGraph();
    HRESULT Feed(const BYTE* data, int frames);
    void Take(IUnknown* cookie, BYTE* data, DWORD bytes, bool isDiscontinuous);
    void Discard();
    void GiveBack(const Pending& buffer) { graph_->ReleaseBuffer(buffer.data, buffer.cookie); }

    WAVEFORMATEX input_{};
    WAVEFORMATEX output_{};
    LONGLONG duration_ = 100000;
    ComPtr<IReferenceClock> clock_;
    ComPtr<IQvAudioGraph> graph_;
    bool isOpen_ = false;
    bool hasEnded_ = false;
    BOOL isVariable_ = FALSE;
    LONGLONG position_ = 0;
    std::optional<LONGLONG> newPosition_;  ///< the next buffer begins there
    Lock lock_;                            ///< of what follows
    std::deque<Pending> pending_;
    bool awaitsNewPosition_ = false;  ///< what comes out still belongs to the sound before
};

HRESULT GraphAdaptor::SetUpGraph() {
    const BOOL defers = TRUE;
    graph_->SetProperty(QVGRAPHPROPERTY_DEFERREBUILD, &defers);
    graph_->SetProperty(QVGRAPHPROPERTY_DURATION, &duration_);
    const HRESULT hr = graph_->SetCallback(0, OnGraphEvent, this);
    graph_->SetSyncSource(clock_.Get());
    return hr;
}

HRESULT GraphAdaptor::GetGraph(IQvAudioGraph** graph) {
    if (!graph) return E_POINTER;
    *graph = nullptr;
    HRESULT result = S_OK;
    if (!graph_) {
        const HRESULT hr = QvAudio_CreateGraphObject(graph_.Out());
        if (FAILED(hr)) return hr;
        graph_->SetProperty(QVGRAPHPROPERTY_MAXIMUM, &MostEffects);
        result = SetUpGraph();
    }
    *graph = ComPtr(graph_).Detach();
    return result;
}

HRESULT GraphAdaptor::SetGraph(IQvAudioGraph* graph) {
    if (graph_) {
        Discard();
        graph_->SetSyncSource(nullptr);
        graph_->SetCallback(0, nullptr, nullptr);
    }
    graph_ = ComPtr(graph);
    return graph_ ? SetUpGraph() : S_OK;
}

HRESULT GraphAdaptor::Open(const WAVEFORMATEX* in, WAVEFORMATEX* out, LONGLONG bufferDuration, IReferenceClock* clock) {
    if (!in) return E_POINTER;
    Close();
    input_ = output_ = *in;
    input_.cbSize = output_.cbSize = 0;
    hasEnded_ = false;
    duration_ = bufferDuration;
    isVariable_ = out != nullptr;
    clock_ = ComPtr(clock);
    if (graph_) {
        graph_->SetProperty(QVGRAPHPROPERTY_DURATION, &duration_);
        graph_->SetSyncSource(clock);
        const HRESULT hr = graph_->SetInputFormat(&input_, isVariable_);
        if (FAILED(hr)) return hr;
        if (out) graph_->GetOutputFormat(&output_);
    }
    if (out) *out = output_;
    isOpen_ = true;
    return S_OK;
}

HRESULT GraphAdaptor::Close() {
    if (!isOpen_) return S_FALSE;
    Discard();
    isOpen_ = false;
    return S_OK;
}

HRESULT GraphAdaptor::Start(LONGLONG position) {
    if (!isOpen_) return E_UNEXPECTED;
    hasEnded_ = false;
    newPosition_.reset();
    position_ = position;
    if (!graph_) return S_OK;
    graph_->Stop(FALSE);
    Discard();
    graph_->Disconnect();
    HRESULT hr = graph_->SetInputFormat(&input_, isVariable_);
    if (SUCCEEDED(hr)) hr = graph_->Connect();
    if (FAILED(hr)) return hr;
    hr = graph_->Run();
    return hr == S_FALSE ? E_OUTOFMEMORY : hr;
}

HRESULT GraphAdaptor::Stop() {
    if (!isOpen_) return E_UNEXPECTED;
    if (!graph_) return S_OK;
    if (!std::exchange(hasEnded_, false)) graph_->Stop(FALSE);
    Discard();
    graph_->Disconnect();
    Discard();  // what came out meanwhile
    return S_OK;
}

HRESULT GraphAdaptor::EndOfStream(BOOL sendIntoChain) {
    if (!isOpen_) return E_UNEXPECTED;
    const HRESULT hr = graph_ ? graph_->Stop(sendIntoChain) : S_OK;
    hasEnded_ = true;
    return FAILED(hr) ? hr : S_OK;
}

int GraphAdaptor::Process(void* out, int outFrames, const void* in, int inFrames, LONGLONG position, BOOL setPosition) {
    if (!isOpen_ || !graph_) return E_UNEXPECTED;
    if (setPosition) newPosition_ = position_ = position;
    const HRESULT hr = Feed(static_cast<const BYTE*>(in), inFrames);
    newPosition_.reset();
    if (FAILED(hr)) return hr;
    position_ += std::max(inFrames, 0);
    return GetAvailable() != 0 ? Read(out, outFrames) : 0;
}

HRESULT GraphAdaptor::Feed(const BYTE* data, int frames) {
    while (frames > 0) {
        BYTE* buffer = nullptr;
        DWORD size = 0;
        HRESULT hr = graph_->GetBuffer(&buffer, &size);
        if (FAILED(hr)) return hr;
        const int count = std::min(static_cast<int>(size / input_.nBlockAlign), frames);
        if (!buffer || count <= 0) return E_UNEXPECTED;
        const DWORD bytes = static_cast<DWORD>(count) * input_.nBlockAlign;
        std::memcpy(buffer, data, bytes);
        if (const std::optional<LONGLONG> start = std::exchange(newPosition_, std::nullopt)) {
            {
                const std::lock_guard guard(lock_);
                awaitsNewPosition_ = true;
            }
            hr = graph_->Deliver(buffer, bytes, &*start, TRUE);
        } else {
            hr = graph_->Deliver(buffer, bytes, nullptr, FALSE);
        }
        if (FAILED(hr)) return hr;
        data += bytes;
        frames -= count;
    }
    return S_OK;
}

void GraphAdaptor::OnGraphEvent(IQvAudioGraph*, UINT event, void* context, IUnknown* cookie, BYTE* data, DWORD bytes,
                                DWORD flags) {
    if (event == QVGRAPHEVENT_OUTPUT) static_cast<GraphAdaptor*>(context)->Take(cookie, data, bytes, flags & 1);
}

void GraphAdaptor::Take(IUnknown* cookie, BYTE* data, DWORD bytes, bool isDiscontinuous) {
    const std::lock_guard guard(lock_);
    const Pending buffer{data, bytes, bytes, cookie};
    if (awaitsNewPosition_ && isDiscontinuous) Discard();
    if (awaitsNewPosition_ || bytes == 0)
        GiveBack(buffer);
    else
        pending_.push_back(buffer);
}

void GraphAdaptor::Discard() {
    const std::lock_guard guard(lock_);
    for (const Pending& buffer : pending_) GiveBack(buffer);
    pending_.clear();
    awaitsNewPosition_ = false;
}

int GraphAdaptor::GetAvailable() {
    const std::lock_guard guard(lock_);
    if (awaitsNewPosition_ || output_.nBlockAlign == 0) return 0;
    int frames = 0;
    for (const Pending& buffer : pending_) frames += static_cast<int>(buffer.left / output_.nBlockAlign);
    return frames;
}

int GraphAdaptor::Read(void* out, int frames) {
    if (!isOpen_ || !graph_) return E_UNEXPECTED;
    const std::lock_guard guard(lock_);
    if (awaitsNewPosition_) return 0;
    auto* to = static_cast<BYTE*>(out);
    int done = 0;
    while (!pending_.empty()) {
        Pending& buffer = pending_.front();
        const int count = std::min(frames - done, static_cast<int>(buffer.left / output_.nBlockAlign));
        if (count <= 0 && buffer.left >= output_.nBlockAlign) break;
        const DWORD bytes = static_cast<DWORD>(std::max(count, 0)) * output_.nBlockAlign;
        std::memcpy(to, buffer.data + buffer.bytes - buffer.left, bytes);
        to += bytes;
        done += count;
        buffer.left -= bytes;
        if (buffer.left >= output_.nBlockAlign) break;
        GiveBack(buffer);  // less than a frame can't be read by anyone
        pending_.pop_front();
    }
    return done;
}

}  // namespace

HRESULT QvAudio_CreateHalvenorGraph(void** adaptor) {
    if (!adaptor) return E_POINTER;
    return HandOut(new GraphAdaptor, InterfaceId<IQvGraphAdaptor>, adaptor);
}
