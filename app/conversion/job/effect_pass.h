#pragma once

#include "app/conversion/script/fx_chain.h"
#include "kernel/fxchain/graph_adaptor.h"

/// Effects that sound goes through at once. One that must hear all of it first ends a pass; a second one of its kind
/// begins the next, with what the first has measured.
class EffectPass {
public:
    ~EffectPass();
    EffectPass() = default;
    EffectPass(const EffectPass&) = delete;
    EffectPass& operator=(const EffectPass&) = delete;

    HRESULT Create();
    /// Sets `measures` when the effect must hear the sound first.
    HRESULT Add(const FxCopy& effect, bool* measures);
    HRESULT AddMeasured(const FxCopy& effect);
    /// Of sound that belongs to pictures.
    void KeepLength();
    /// When all effects are there. They settle the format that comes out.
    HRESULT Open(const WAVEFORMATEX& input, LONGLONG bufferDuration);
    /// From the first frame on, also for another time.
    HRESULT Start();
    /// Appends what comes out to `out`.
    HRESULT Process(const void* frames, DWORD count, std::vector<BYTE>& out);
    HRESULT End(std::vector<BYTE>& out);

    /// After the end.
    HRESULT GetMeasurement(ComPtr<IStream>& measurement) const;
    void SetMeasurement(ComPtr<IStream> measurement) { measurement_ = std::move(measurement); }

    /// Lets the effects go. What one of them throws then is for the caller; the destructor passes over it.
    void Close();

    int EffectCount() const { return count_; }
    const WAVEFORMATEX& Input() const { return input_; }
    const WAVEFORMATEX& Output() const { return output_; }

private:
    HRESULT AddEffect(const FxCopy& effect, ComPtr<IQvFilterState>& state);
    void ReadAvailable(std::vector<BYTE>& out);

    ComPtr<IQvGraphAdaptor> adaptor_;
    ComPtr<IQvAudioGraph> graph_;
    ComPtr<IQvFilterState> measuring_;
    ComPtr<IQvFilterState> measured_;
    ComPtr<IStream> measurement_;
    int count_ = 0;
    WAVEFORMATEX input_{};
    WAVEFORMATEX output_{};
};
