#include "app/conversion/job/effect_pass.h"

#include "app/conversion/errors.h"
#include "kernel/runtime/results.h"
#include "platform/base/fault.h"
#include "platform/base/text.h"
#include "platform/com/persist.h"

namespace {

HRESULT LoadSettings(IQvFilterWrapper& wrapper, const std::vector<BYTE>& settings) {
    ComPtr<IPersistStream> effect;
    const HRESULT hr = wrapper.QueryPlugIn(IID_IPersistStream, effect.OutVoid());
    return FAILED(hr) ? hr : LoadFromBytes(*effect.Get(), settings);
}

}  // namespace

EffectPass::~EffectPass() {
    guarded("Effects", [this] { return Close(), S_OK; });
}

void EffectPass::Close() {
    const ComPtr<IQvGraphAdaptor> adaptor = std::exchange(adaptor_, nullptr);
    const ComPtr<IQvAudioGraph> graph = std::exchange(graph_, nullptr);
    if (!adaptor || !graph) return;
    measuring_.Reset();
    measured_.Reset();
    adaptor->Stop();
    adaptor->Close();
    adaptor->SetGraph(nullptr);
    graph->RemoveAll();
}

HRESULT EffectPass::Create() {
    const HRESULT hr = QvAudio_CreateHalvenorGraph(adaptor_.OutVoid());
    return FAILED(hr) ? hr : adaptor_->GetGraph(graph_.Out());
}

HRESULT EffectPass::AddEffect(const FxCopy& effect, ComPtr<IQvFilterState>& state) {
    if (FAILED(effect.failure)) return effect.failure;
    ComPtr<IQvFilterWrapper> wrapper;
    HRESULT hr = graph_->AddPlugIn(effect.classId, nullptr, wrapper.Out());
    if (hr == REGDB_E_CLASSNOTREG) return QV_E_NOPLUGIN;
    if (hr != S_OK) return FAILED(hr) ? hr : E_FAIL;
    ++count_;
    wrapper->QueryPlugIn(InterfaceId<IQvFilterState>, state.OutVoid());
    hr = LoadSettings(*wrapper.Get(), effect.settings);
    return FAILED(hr) ? hr : S_OK;
}

HRESULT EffectPass::Add(const FxCopy& effect, bool* measures) {
    ComPtr<IQvFilterState> state;
    const HRESULT hr = AddEffect(effect, state);
    *measures = SUCCEEDED(hr) && state;
    if (*measures) measuring_ = std::move(state);
    return hr;
}

HRESULT EffectPass::AddMeasured(const FxCopy& effect) { return AddEffect(effect, measured_); }

void EffectPass::KeepLength() {
    if (const auto effect = measured_.As<IQvKeepLength>()) effect->SetKeepLength(TRUE);
}

HRESULT EffectPass::Open(const WAVEFORMATEX& input, LONGLONG bufferDuration) {
    input_ = input;
    const HRESULT hr = adaptor_->Open(&input_, &output_, bufferDuration, nullptr);
    return hr == VFW_E_NO_ACCEPTABLE_TYPES ? CONVERT_E_EFFECTFORMAT : hr;
}

/// The measurement comes last: whatever ends an effect's stream overwrites it.
HRESULT EffectPass::Start() {
    HRESULT hr = adaptor_->Start(0);
    if (SUCCEEDED(hr) && measuring_) hr = measuring_->SetScan(1);
    if (SUCCEEDED(hr) && measured_ && measurement_) hr = measured_->Load(measurement_.Get());
    if (SUCCEEDED(hr) && measured_) hr = measured_->SetScan(0);
    return FAILED(hr) ? hr : S_OK;
}

void EffectPass::ReadAvailable(std::vector<BYTE>& out) {
    while (const int frames = adaptor_->GetAvailable()) {
        const std::size_t before = out.size();
        out.resize(before + static_cast<std::size_t>(frames) * output_.nBlockAlign);
        adaptor_->Read(out.data() + before, frames);
    }
}

HRESULT EffectPass::Process(const void* frames, DWORD count, std::vector<BYTE>& out) {
    const HRESULT hr = adaptor_->Process(nullptr, 0, frames, static_cast<int>(count), 0, FALSE);
    if (FAILED(hr)) return hr;
    ReadAvailable(out);
    return S_OK;
}

HRESULT EffectPass::End(std::vector<BYTE>& out) {
    const HRESULT hr = adaptor_->EndOfStream(TRUE);
    if (SUCCEEDED(hr)) ReadAvailable(out);
    return hr;
}

HRESULT EffectPass::GetMeasurement(ComPtr<IStream>& measurement) const {
    return measuring_ ? measuring_->Save(measurement.Out()) : E_UNEXPECTED;
}
