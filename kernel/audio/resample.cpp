#include "kernel/audio/resample.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <new>
#include <numeric>

#include "kernel/audio/resample_linear.h"
#include "kernel/audio/resample_sinc.h"

namespace {

constexpr DWORD ModeMask = 0x0F;
constexpr DWORD FilterMask = 0xF0;

// How finely time is counted where a ratio is no fraction of two whole rates.
constexpr LONGLONG FineUnit = 1LL << 32;

LONG OrderOfFilter(DWORD flags) {
    switch (flags & FilterMask) {
        case QVRESAMPLE_FILTER2:
            return 2;
        case QVRESAMPLE_FILTER4:
            return 4;
        case QVRESAMPLE_FILTER6:
            return 6;
        default:
            return 0;
    }
}

// The filter runs at the higher of the two rates and cuts where the lower one ends. Its state is kept.
void DesignFilters(tQVRESAMPLEINSTANCE& stream) {
    if (stream.filterOrder == 0) return;
    const double corner = 0.5 * std::min(stream.ratio, 1 / stream.ratio);
    const tQVIIRPARAM param{QVIIR_LOWPASS, QVIIR_CHEBYSHEV, stream.filterOrder, corner};
    for (tQVIIRFILTER& filter : stream.filters) QvIIR_Design(&param, &filter);
}

void SetPace(tQVRESAMPLEINSTANCE& stream, LONGLONG unit, LONGLONG step) {
    const LONGLONG common = std::gcd(unit, step);
    const double phase = stream.Phase();
    stream.unit = unit / common;
    stream.step = step / common;
    stream.position = unit == step ? 0 : std::llround(phase * static_cast<double>(stream.unit));
    stream.ratio = static_cast<double>(unit) / static_cast<double>(step);
    // Integers use neither, but the next reset may turn the stream back to real numbers.
    DesignFilters(stream);
    if (stream.mode == QVRESAMPLE_SINC) PrepareSinc(stream);
}

void ClearTotals(tQVRESAMPLEINSTANCE& stream) { stream.srcTotal = stream.dstTotal = 0; }

void StartAnew(tQVRESAMPLEINSTANCE& stream) {
    for (tQVIIRFILTER& filter : stream.filters) std::fill_n(filter.state, QVIIR_MAXPOLES, 0.0);
    for (auto& frame : stream.previous) std::fill_n(frame, QVRESAMPLE_MAXCHANNELS, 0.0);
    stream.position = 0;
    if (stream.IsSinc()) ResetSinc(stream);
    ClearTotals(stream);
    stream.srcOffset = stream.dstOffset = 0;
}

/// What a block of source frames becomes, or what a block of output frames takes.
struct FrameCounts {
    LONG dst, src, srcUsed;
};

FrameCounts CountFromSource(const tQVRESAMPLEINSTANCE& stream, LONG srcFrames) {
    if (stream.step == stream.unit) return {std::max(srcFrames - 1, 0), srcFrames, srcFrames};
    const LONGLONG last = (srcFrames - 1) * stream.unit;
    const auto positionAfter = [&](LONGLONG frames) { return stream.position + stream.step * frames; };
    LONGLONG frames = std::max<LONGLONG>(0, QvAudio_ResampleGetDstFromSrc(&stream, srcFrames));
    if (stream.step > stream.unit)
        while (positionAfter(frames) / stream.unit < srcFrames - 1) ++frames;
    else
        while (frames > 0 && positionAfter(frames) > last) --frames;
    // No output frame may lie behind the last source frame.
    while (frames > 0 && positionAfter(frames - 1) > last) --frames;
    return {static_cast<LONG>(frames), srcFrames, srcFrames};
}

// Where the rate rises, the last frame is read again as the first one of the next block.
FrameCounts CountFromDestination(const tQVRESAMPLEINSTANCE& stream, LONG dstFrames) {
    const LONG srcFrames = static_cast<LONG>(std::max<LONGLONG>(0, QvAudio_ResampleGetSrcFromDst(&stream, dstFrames)));
    return {dstFrames, srcFrames, stream.step < stream.unit ? srcFrames - 1 : srcFrames};
}

void CopyFrames(const tQVRESAMPLEINSTANCE& stream, void* dst, const void* src, LONG frames) {
    const std::size_t bytes =
        static_cast<std::size_t>(frames) * stream.channels * QvAudio_BytesFromSampleType(stream.type);
    if (dst != src && bytes != 0) std::memcpy(dst, src, bytes);
}

HRESULT Reset(tQVRESAMPLEINSTANCE* stream, QVSAMPLETYPE type, LONG channels, BOOL full, auto&& setPace) {
    if (channels > QVRESAMPLE_MAXCHANNELS) return E_INVALIDARG;
    try {
        const bool wasSinc = stream->IsSinc();
        if (type != QVSAMPLE_NONE) stream->type = type;
        const bool sameChannels = channels <= 0 || channels == stream->channels;
        if (!sameChannels) stream->channels = channels;
        setPace();
        if (full || !sameChannels || wasSinc != stream->IsSinc()) StartAnew(*stream);
        return S_OK;
    } catch (const std::bad_alloc&) {
        QvAudio_ResampleClose(stream);
        return E_OUTOFMEMORY;
    }
}

}  // namespace

void FilterFrames(tQVRESAMPLEINSTANCE& stream, void* dst, const void* src, LONG frames) {
    if (stream.type == QVSAMPLE_FLOAT32)
        QvIIR_ProcessFloat(static_cast<float*>(dst), static_cast<const float*>(src), frames, stream.channels,
                           stream.filters);
    else
        QvIIR_ProcessDouble(static_cast<double*>(dst), static_cast<const double*>(src), frames, stream.channels,
                            stream.filters);
}

HRESULT QvAudio_ResampleOpen(tQVRESAMPLEINSTANCE** out, QVSAMPLETYPE type, LONG srcRate, LONG dstRate, LONG channels,
                             DWORD flags) {
    *out = nullptr;
    if (QvAudio_BytesFromSampleType(type) == 0 || srcRate <= 0 || dstRate <= 0 || channels <= 0) return E_INVALIDARG;
    auto* stream = new (std::nothrow) tQVRESAMPLEINSTANCE;
    if (!stream) return E_OUTOFMEMORY;
    stream->type = type;
    const DWORD mode = flags & ModeMask;
    stream->mode = mode == QVRESAMPLE_SINC && stream->IsReal() ? QVRESAMPLE_SINC : QVRESAMPLE_LINEAR;
    stream->filterOrder = mode >= QVRESAMPLE_LINEAR && stream->IsReal() ? OrderOfFilter(flags) : 0;
    stream->isOutputDriven = flags & QVRESAMPLE_OUTPUTDRIVEN;
    stream->keepsSource = flags & QVRESAMPLE_KEEPSOURCE;
    const HRESULT hr = QvAudio_ResampleReset(stream, type, srcRate, dstRate, channels, TRUE);
    if (hr == E_INVALIDARG) QvAudio_ResampleClose(stream);
    if (SUCCEEDED(hr)) *out = stream;
    return hr;
}

HRESULT QvAudio_ResampleOpenEx(tQVRESAMPLEINSTANCE** out, QVSAMPLETYPE type, LONG channels, double ratio, DWORD flags) {
    const HRESULT hr = QvAudio_ResampleOpen(out, type, 1, 1, channels, flags);
    return FAILED(hr) ? hr : QvAudio_ResampleResetEx(*out, QVSAMPLE_NONE, ratio, 0, TRUE);
}

HRESULT QvAudio_ResampleReset(tQVRESAMPLEINSTANCE* stream, QVSAMPLETYPE type, LONG srcRate, LONG dstRate, LONG channels,
                              BOOL full) {
    return Reset(stream, type, channels, full, [&] {
        if (srcRate <= 0 && dstRate <= 0) return;
        if (srcRate > 0) stream->srcRate = srcRate;
        if (dstRate > 0) stream->dstRate = dstRate;
        SetPace(*stream, stream->dstRate, stream->srcRate);
        ClearTotals(*stream);
    });
}

HRESULT QvAudio_ResampleResetEx(tQVRESAMPLEINSTANCE* stream, QVSAMPLETYPE type, double ratio, LONG channels,
                                BOOL full) {
    return Reset(stream, type, channels, full, [&] {
        if (!(ratio > 0) || ratio == stream->ratio || !stream->IsReal()) return;
        SetPace(*stream, FineUnit, std::max<LONGLONG>(1, std::llround(static_cast<double>(FineUnit) / ratio)));
        ClearTotals(*stream);
    });
}

LONG QvAudio_ResampleClose(tQVRESAMPLEINSTANCE* stream) {
    delete stream;
    return 0;
}

LONGLONG QvAudio_ResampleEx(tQVRESAMPLEINSTANCE* stream, void* dst, const void* src, LONG count) {
    count = std::max(count, 0);
    const FrameCounts frames =
        stream->isOutputDriven ? CountFromDestination(*stream, count) : CountFromSource(*stream, count);
    LONGLONG written = frames.dst;
    if (stream->step == stream->unit)
        CopyFrames(*stream, dst, src, frames.dst);
    else if (stream->IsSinc())
        written = dst == src ? 0 : ResampleSinc(*stream, dst, frames.dst, src, frames.srcUsed);
    else
        ResampleLinear(*stream, dst, frames.dst, src, frames.src, frames.srcUsed);
    stream->srcTotal += frames.srcUsed;
    stream->dstTotal += written;
    return written;
}

LONGLONG QvAudio_Resample_Sinc(QVSAMPLETYPE type, LONG channels, void* dst, LONG dstFrames, const void* src,
                               LONG srcFrames, tQVRESAMPLEINSTANCE* stream) {
    if (dst == src || dstFrames <= 0 || !stream->IsSinc() || type != stream->type || channels != stream->channels)
        return 0;
    return srcFrames > 0 ? ResampleSinc(*stream, dst, dstFrames, src, srcFrames) : FlushSinc(*stream, dst, dstFrames);
}

HRESULT QvAudio_Resample(const WAVEFORMATEX* format, void* dst, LONG dstFrames, const void* src, LONG srcFrames) {
    if (dstFrames <= 0) return S_OK;
    if (srcFrames <= 0) return QvAudio_FillSilence(format, dst, dstFrames);
    const LONG rate = std::max<LONG>(format->nSamplesPerSec, 1);
    const LONG dstRate = static_cast<LONG>(std::clamp<LONGLONG>(LONGLONG{dstFrames} * rate / srcFrames, 1, INT32_MAX));
    tQVRESAMPLEINSTANCE* stream = nullptr;
    const HRESULT hr = QvAudio_ResampleOpen(&stream, QvAudio_GetSampleType(format), rate, dstRate, format->nChannels,
                                            QVRESAMPLE_LINEAR | QVRESAMPLE_FILTER4);
    if (FAILED(hr)) return hr;
    ResampleWholeBlock(*stream, dst, dstFrames, src, srcFrames);
    QvAudio_ResampleClose(stream);
    return S_OK;
}

// Where frames are only copied, none are kept back.
LONGLONG QvAudio_ResampleGetSrcFromDst(const tQVRESAMPLEINSTANCE* stream, LONGLONG dstFrames) {
    if (stream->step == stream->unit) return dstFrames;
    const LONGLONG end = stream->position + stream->step * dstFrames;
    const LONGLONG frames = end > 0 ? (end + stream->unit - 1) / stream->unit : end / stream->unit;
    return stream->step < stream->unit ? frames + 1 : frames;
}

LONGLONG QvAudio_ResampleGetDstFromSrc(const tQVRESAMPLEINSTANCE* stream, LONGLONG srcFrames) {
    if (stream->step == stream->unit) return srcFrames;
    return static_cast<LONGLONG>(static_cast<double>(srcFrames) * stream->ratio - stream->Phase());
}

LONGLONG QvAudio_ResampleGetSrcPos(const tQVRESAMPLEINSTANCE* stream) { return stream->srcTotal + stream->srcOffset; }
LONGLONG QvAudio_ResampleGetDstPos(const tQVRESAMPLEINSTANCE* stream) { return stream->dstTotal + stream->dstOffset; }
void QvAudio_ResampleSetSrcPos(tQVRESAMPLEINSTANCE* stream, LONGLONG frames) { stream->srcTotal = frames; }
void QvAudio_ResampleSetDstPos(tQVRESAMPLEINSTANCE* stream, LONGLONG frames) { stream->dstTotal = frames; }
void QvAudio_ResampleSetSrcOffset(tQVRESAMPLEINSTANCE* stream, LONGLONG frames) { stream->srcOffset = frames; }
void QvAudio_ResampleSetDstOffset(tQVRESAMPLEINSTANCE* stream, LONGLONG frames) { stream->dstOffset = frames; }

void QvAudio_ResampleStuffPrevSample(tQVRESAMPLEINSTANCE* stream, double first, double second) {
    stream->previous[1][0] = first;
    stream->previous[1][1] = second;
}
