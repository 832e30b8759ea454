#include "plugins/effects/measurement.h"

#include <algorithm>

namespace {

// Regions as they are stored: their number, that of one in front that stands for none, and the frames of the sound.
struct StoredRegion {
    std::int32_t first;
    std::int32_t last;
};
constexpr StoredRegion NoRegion{-3000000, -2000000};
constexpr LONGLONG LastStored = INT32_MAX;
constexpr LONGLONG EndOfLongSound = INT64_MAX / 2;

std::int32_t Stored(LONGLONG frame) { return static_cast<std::int32_t>(std::min(frame, LastStored)); }

}  // namespace

HRESULT ReadWhole(IStream& stream, void* data, ULONG bytes) {
    ULONG read = 0;
    const HRESULT hr = stream.Read(data, bytes, &read);
    if (FAILED(hr)) return hr;
    return read == bytes ? S_OK : E_FAIL;
}

HRESULT ReadMeasurement(IStream& stream, TrimRegions& measured) {
    DWORD count = 0, frames = 0;
    if (const HRESULT hr = ReadWhole(stream, &count, sizeof count); FAILED(hr)) return hr;
    if (count == 0) return E_FAIL;
    TrimRegions read;
    for (DWORD i = 0; i < count; ++i) {
        StoredRegion region;
        if (const HRESULT hr = ReadWhole(stream, &region, sizeof region); FAILED(hr)) return hr;
        // What lies behind the last frame that can be stored stays.
        const LONGLONG last = region.last == LastStored ? EndOfLongSound : region.last;
        if (i > 0) read.list.push_back({region.first, last});
    }
    if (const HRESULT hr = ReadWhole(stream, &frames, sizeof frames); FAILED(hr)) return hr;
    read.frames = frames;
    measured = std::move(read);
    return S_OK;
}

HRESULT WriteMeasurement(IStream& stream, const TrimRegions& measured) {
    std::vector<StoredRegion> regions{NoRegion};
    for (const TrimRegion& region : measured.list) regions.push_back({Stored(region.first), Stored(region.last)});
    const auto count = static_cast<DWORD>(regions.size());
    const auto frames = static_cast<DWORD>(std::min<LONGLONG>(measured.frames, UINT32_MAX));
    HRESULT hr = stream.Write(&count, sizeof count, nullptr);
    if (SUCCEEDED(hr))
        hr = stream.Write(regions.data(), static_cast<ULONG>(regions.size() * sizeof(StoredRegion)), nullptr);
    return SUCCEEDED(hr) ? stream.Write(&frames, sizeof frames, nullptr) : hr;
}
