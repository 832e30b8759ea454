#pragma once

#include <atomic>
#include <functional>
#include <mutex>

#include "kernel/fxchain/effect_interfaces.h"
#include "platform/base/sync.h"
#include "plugins/effects/auto_trim_crop.h"

/// A short read is a failure.
HRESULT ReadWhole(IStream& stream, void* data, ULONG bytes);

// The forms in which hosts keep what was measured. What can't be read changes nothing.
template <typename Plain>
HRESULT ReadMeasurement(IStream& stream, Plain& measured) {
    Plain read;
    const HRESULT hr = ReadWhole(stream, &read, sizeof read);
    if (SUCCEEDED(hr)) measured = read;
    return hr;
}
template <typename Plain>
HRESULT WriteMeasurement(IStream& stream, const Plain& measured) {
    return stream.Write(&measured, sizeof measured, nullptr);
}
HRESULT ReadMeasurement(IStream& stream, TrimRegions& measured);
HRESULT WriteMeasurement(IStream& stream, const TrimRegions& measured);

/// What an effect has learned of all of the sound: a part of the effect, with references counted there.
template <typename Measurement>
class MeasuredState final : public IQvFilterState {
public:
    /// `onLoad`: there is a new measurement to work by.
    MeasuredState(IUnknown& effect, std::function<void()> onLoad) : effect_(effect), onLoad_(std::move(onLoad)) {}

    HRESULT QueryInterface(REFIID iid, void** object) override { return effect_.QueryInterface(iid, object); }
    ULONG AddRef() override { return effect_.AddRef(); }
    ULONG Release() override { return effect_.Release(); }

    HRESULT SetScan(DWORD word) override {
        isMeasuring_ = word != 0;
        return S_OK;
    }
    HRESULT Load(IStream* stream) override {
        if (!stream) return E_POINTER;
        Measurement read{};
        HRESULT hr = stream->Seek(0, STREAM_SEEK_SET, nullptr);
        if (SUCCEEDED(hr)) hr = ReadMeasurement(*stream, read);
        if (FAILED(hr)) return hr;
        Set(std::move(read));
        onLoad_();
        return S_OK;
    }
    HRESULT Save(IStream** stream) override {
        if (!stream) return E_POINTER;
        *stream = nullptr;
        ComPtr<IStream> made;
        HRESULT hr = CreateStreamOnHGlobal(nullptr, TRUE, made.Out());
        if (SUCCEEDED(hr)) hr = WriteMeasurement(*made.Get(), Get());
        if (SUCCEEDED(hr)) *stream = made.Detach();
        return hr;
    }

    bool IsMeasuring() const { return isMeasuring_; }
    Measurement Get() const {
        const std::lock_guard guard(lock_);
        return measured_;
    }
    void Set(Measurement measured) {
        const std::lock_guard guard(lock_);
        measured_ = std::move(measured);
    }

private:
    IUnknown& effect_;
    const std::function<void()> onLoad_;
    std::atomic<bool> isMeasuring_ = false;
    mutable Lock lock_;
    Measurement measured_{};
};
