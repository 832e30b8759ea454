#include <algorithm>
#include <cstring>

#include "kernel/audio/convert.h"
#include "kernel/audio/peak_object.h"
#include "kernel/runtime/results.h"

// Every answer comes from the coarsest peaks that are still fine enough: the overview, the peak file, the sound.

namespace {

constexpr LONG MostChannels = 32;
/// Kernels count in 31 bits.
constexpr LONGLONG LongestPoint = 0x7FFFFFFF / QVAUDIOPEAK_FRAMEUNIT;

/// Opens a source for the time of one call.
class OpenReader {
public:
    explicit OpenReader(CQvAudioPeakStreamReader& reader) : reader_(reader), result_(reader.Open()) {}
    ~OpenReader() {
        if (SUCCEEDED(result_)) reader_.Close();
    }
    HRESULT Result() const { return result_; }

private:
    CQvAudioPeakStreamReader& reader_;
    const HRESULT result_;
};

LONG PeakBytes(QVSAMPLETYPE type) { return 2 * QvAudio_BytesFromSampleType(type); }

void ConvertPeaks(QVSAMPLETYPE to, void* out, QVSAMPLETYPE from, const void* peaks, LONG count) {
    QvAudio_GetCopyFunction2(to, from)(out, peaks, count * 2, 1.0f);
}

tQVAUDIOPEAK_SAMPLESMINMAX* Peaks(void* buffer) { return static_cast<tQVAUDIOPEAK_SAMPLESMINMAX*>(buffer); }

}  // namespace

HRESULT AudioPeak::GetPeaks16(LONGLONG start, LONGLONG span, void* out, LONG count, LONG* produced) {
    return GetPeaks(start, span, QVSAMPLE_PCM16, out, count, produced);
}

HRESULT AudioPeak::GetPeaks(LONGLONG start, LONGLONG span, QVSAMPLETYPE peakType, void* out, LONG count,
                            LONG* produced) {
    *produced = 0;
    if (!reader_) return E_FAIL;
    if (count == 0) return S_OK;
    if (peakType == QVSAMPLE_NONE) peakType = QVSAMPLE_PCM16;
    if (peakType != QVSAMPLE_PCM16 && peakType != QVSAMPLE_SIGNED8) return E_UNEXPECTED;
    if (count < 0 || start < 0) return E_INVALIDARG;

    const LONGLONG framesPerPoint = span / count;
    if (overview_ && framesPerPoint >= overview_->framesPerBlock)
        return PeaksFromOverview(start, span, peakType, out, count, produced);
    if (!IsMemoryOnly() && framesPerPoint >= header_.framesPerBlock)
        return PeaksFromFile(start, span, peakType, out, count, produced);
    if (span <= 0) return E_INVALIDARG;
    if (framesPerPoint > LongestPoint) return E_FAIL;
    const LONGLONG blockSize =
        count >= span ? QVAUDIOPEAK_FRAMEUNIT : (span * QVAUDIOPEAK_FRAMEUNIT + count / 2) / count;
    return PeaksFromAudio(start, span, blockSize, peakType, out, count, produced);
}

HRESULT AudioPeak::PeaksFromOverview(LONGLONG start, LONGLONG span, QVSAMPLETYPE peakType, void* out, LONG count,
                                     LONG* produced) {
    const LONGLONG first = start / overview_->framesPerBlock;
    const LONGLONG wanted = (start + span) / overview_->framesPerBlock - first;
    const LONGLONG blocks = std::min(wanted, overview_->blocks - first);
    if (blocks <= 0) return E_FAIL;
    count = static_cast<LONG>(count * blocks / wanted);
    if (count == 0) return E_FAIL;

    const LONG channels = Channels();
    const BYTE* peaks = overview_->peaks.data() + first * channels * PeakBytes(QVSAMPLE_SIGNED8);
    if (blocks == count)
        std::memcpy(out, peaks, static_cast<std::size_t>(count) * channels * PeakBytes(QVSAMPLE_SIGNED8));
    else
        QvAudioPeak_Resample(QVSAMPLE_SIGNED8, out, static_cast<LONG>(blocks), count, 0, peaks,
                             static_cast<LONG>(blocks), channels);
    ConvertPeaks(peakType, out, QVSAMPLE_SIGNED8, out, count * channels);
    *produced = count;
    return S_OK;
}

LONGLONG AudioPeak::BlocksInFile() const {
    return std::max<LONGLONG>(0, GetFileSize64(file_.get()) - header_.headerSize) / BlockBytes();
}

// Widens the peaks of one point by those of blocks `first` to `end`.
bool AudioPeak::MergeFileBlocks(LONGLONG first, LONGLONG end, void* peaks) const {
    constexpr LONGLONG BytesAtOnce = 131072;
    const LONGLONG atOnce = std::max<LONGLONG>(1, BytesAtOnce / BlockBytes());
    std::vector<BYTE> blocks(std::min(atOnce, end - first) * BlockBytes());
    for (LONGLONG block = first; block < end; block += atOnce) {
        const LONGLONG count = std::min(atOnce, end - block), offset = header_.headerSize + block * BlockBytes();
        const DWORD bytes = static_cast<DWORD>(count * BlockBytes());
        DWORD read = 0;
        if (SeekFile(file_.get(), offset, FILE_BEGIN) != offset ||
            !ReadFile(file_.get(), blocks.data(), bytes, &read, nullptr) || read != bytes)
            return false;
        for (LONGLONG i = 0; i < count; ++i) MergePeaks(PeakType(), peaks, &blocks[i * BlockBytes()], Channels());
    }
    return true;
}

HRESULT AudioPeak::PeaksFromFile(LONGLONG start, LONGLONG span, QVSAMPLETYPE peakType, void* out, LONG count,
                                 LONG* produced) {
    if (OpenFile() != S_OK || !IsHeaderSound()) return E_FAIL;
    if (header_.frames == -1) return S_FALSE;
    const LONGLONG framesPerBlock = header_.framesPerBlock, blocks = BlocksInFile();
    const auto frameOfPoint = [&](LONG point) {
        return start + static_cast<LONGLONG>(static_cast<double>(point) * static_cast<double>(span) / count);
    };
    std::vector<BYTE> point(BlockBytes());
    auto* to = static_cast<BYTE*>(out);
    for (; *produced < count; ++*produced, to += Channels() * PeakBytes(peakType)) {
        const LONGLONG first = frameOfPoint(*produced) / framesPerBlock;
        // The last point takes in the block that it ends in: behind it nothing may follow.
        const LONGLONG rounding = *produced == count - 1 ? framesPerBlock - 1 : 0;
        const LONGLONG end = std::min((frameOfPoint(*produced + 1) + rounding) / framesPerBlock, blocks);
        if (first >= end) break;
        QvAudioPeak_InitMinMaxArray(PeakType(), Channels(), Peaks(point.data()));
        if (!MergeFileBlocks(first, end, point.data())) break;
        ConvertPeaks(peakType, to, PeakType(), point.data(), Channels());
    }
    CloseUnlessKept();
    return S_OK;
}

// Points of `blockSize` parts of a frame each.
HRESULT AudioPeak::PeaksFromAudio(LONGLONG start, LONGLONG span, LONGLONG blockSize, QVSAMPLETYPE peakType, void* out,
                                  LONG count, LONG* produced) {
    const LONG channels = reader_->GetFormat()->nChannels;
    if (channels > MostChannels) return E_FAIL;
    // A single frame is a point by itself, so its samples are all there is to convert.
    const bool isSingle = blockSize == QVAUDIOPEAK_FRAMEUNIT;
    const QVSAMPLETYPE type = TypeToRead(peakType, SourceType());
    const tQVAUDIOPEAKFUNC makePeak = QvAudioPeak_GetMinMaxFunction(peakType, type);
    PeakFrames frames(*reader_, type);
    const bool isPeakType =
        isSingle ? QvAudioPeak_GetPeakResampleFunction(peakType, FALSE) != nullptr : makePeak != nullptr;
    if (!frames.IsConvertible() || !isPeakType) return E_INVALIDARG;

    const OpenReader open(*reader_);
    if (FAILED(open.Result())) return open.Result();
    std::vector<BYTE> running(channels * PeakBytes(type));
    QvAudioPeak_InitMinMaxArray(type, channels, Peaks(running.data()));
    DWORD position = 0;
    for (LONGLONG done = 0; done < span && *produced < count; done += frames.Count()) {
        const HRESULT hr = frames.Read(start + done, span - done);
        if (frames.Count() == 0) break;
        const void* samples = frames.Convert();
        if (isSingle) {
            const LONG points = std::min(frames.Count(), count - *produced);
            auto* to = static_cast<BYTE*>(out) + static_cast<std::size_t>(*produced) * channels * PeakBytes(peakType);
            QvAudio_GetCopyFunction2(peakType, type)(to, samples, points * channels, 1.0f);
            ExpandToPeaks(peakType, to, points * channels);
            *produced += points;
        } else {
            LONG available = frames.Count();
            while (*produced < count && makePeak(Peaks(out), *produced * channels, static_cast<DWORD>(blockSize),
                                                 &samples, &available, &position, channels, Peaks(running.data())))
                ++*produced;
        }
        if (hr != S_OK) break;
    }
    // The last point is one even when the rounded size leaves it short.
    if (!isSingle && *produced < count && position >= QVAUDIOPEAK_FRAMEUNIT) {
        position = static_cast<DWORD>(blockSize);
        const void* nothing = nullptr;
        LONG available = 0;
        *produced += makePeak(Peaks(out), *produced * channels, static_cast<DWORD>(blockSize), &nothing, &available,
                              &position, channels, Peaks(running.data()));
    }
    return S_OK;
}

HRESULT AudioPeak::GetPeaksAtUnit(LONGLONG start, LONGLONG unit, QVSAMPLETYPE outType, void* out, LONG count,
                                  LONG* produced) {
    *produced = 0;
    if (count == 0) return S_OK;
    if (unit <= 0 || count < 0 || start < 0) return E_INVALIDARG;
    if (!reader_) return E_FAIL;
    if (outType == QVSAMPLE_NONE) outType = QVSAMPLE_PCM16;
    start -= start % unit;
    if (overview_ && unit >= overview_->framesPerBlock) {
        UnitsFromStore(start, unit, true, outType, out, count, produced);
        return S_OK;
    }
    if (IsMemoryOnly() || unit < header_.framesPerBlock) {
        if (unit > LongestPoint) return E_FAIL;
        return PeaksFromAudio(start, unit * count, unit * QVAUDIOPEAK_FRAMEUNIT, outType, out, count, produced);
    }
    if (OpenFile() != S_OK || !IsHeaderSound()) return E_FAIL;
    if (header_.frames == -1) return S_FALSE;
    const HRESULT hr = UnitsFromStore(start, unit, false, outType, out, count, produced);
    CloseUnlessKept();
    return hr;
}

// From blocks that are at most as long as a point. A point takes in every block that it touches.
HRESULT AudioPeak::UnitsFromStore(LONGLONG start, LONGLONG unit, bool fromOverview, QVSAMPLETYPE outType, void* out,
                                  LONG count, LONG* produced) {
    const QVSAMPLETYPE type = fromOverview ? QVSAMPLE_SIGNED8 : PeakType();
    const LONGLONG framesPerBlock = fromOverview ? overview_->framesPerBlock : header_.framesPerBlock;
    const LONGLONG blocks = fromOverview ? overview_->blocks : BlocksInFile();
    if (!QvAudio_GetCopyFunction2(outType, type)) return E_UNEXPECTED;

    const LONG channels = Channels(), blockBytes = channels * PeakBytes(type);
    std::vector<BYTE> point(blockBytes);
    auto* to = static_cast<BYTE*>(out);
    for (; *produced < count; ++*produced, start += unit, to += channels * PeakBytes(outType)) {
        const LONGLONG first = start / framesPerBlock;
        const LONGLONG end = std::min((start + unit + framesPerBlock - 1) / framesPerBlock, blocks);
        if (first >= end) break;
        QvAudioPeak_InitMinMaxArray(type, channels, Peaks(point.data()));
        if (fromOverview) {
            for (LONGLONG block = first; block < end; ++block)
                MergePeaks(type, point.data(), &overview_->peaks[block * blockBytes], channels);
        } else if (!MergeFileBlocks(first, end, point.data())) {
            break;
        }
        ConvertPeaks(outType, to, type, point.data(), channels);
    }
    return *produced == 0 ? S_FALSE : S_OK;
}

HRESULT AudioPeak::ReadAudio(LONGLONG position, QVSAMPLETYPE sampleType, void* buffer, LONG frames, LONG* framesRead) {
    *framesRead = 0;
    if (!reader_) return E_FAIL;
    const OpenReader open(*reader_);
    if (FAILED(open.Result())) return open.Result();
    if (sampleType == SourceType()) return reader_->Read(position, frames, buffer, frames, framesRead);

    const WAVEFORMATEX& source = *reader_->GetFormat();
    const WAVEFORMATEX format = FormatOfSampleType(sampleType, source.nChannels, source.nSamplesPerSec);
    const HRESULT converted = reader_->ReadAs(position, frames, buffer, frames, framesRead, &format);
    if (converted != E_NOTIMPL) return converted;

    PeakFrames pieces(*reader_, sampleType);
    if (!pieces.IsConvertible()) return E_INVALIDARG;
    auto* to = static_cast<BYTE*>(buffer);
    while (*framesRead < frames) {
        const HRESULT hr = pieces.Read(position + *framesRead, frames - *framesRead);
        const std::size_t bytes = static_cast<std::size_t>(pieces.Count()) * format.nBlockAlign;
        if (bytes != 0) std::memcpy(to, pieces.Convert(), bytes);
        to += bytes;
        *framesRead += pieces.Count();
        if (hr != S_OK || pieces.Count() == 0) return hr;
    }
    return S_OK;
}
