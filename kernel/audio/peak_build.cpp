#include <algorithm>
#include <cstring>

#include "kernel/audio/peak_object.h"
#include "kernel/runtime/results.h"
#include "platform/window/window.h"

namespace {

/// What some readers answer at the end of the sound, beside S_FALSE.
constexpr HRESULT EndOfSound = MakeHresult(0x800A0026);
/// Blocks so long that every finer question is answered from the sound.
constexpr DWORD NoStoredBlocks = 2097152;
constexpr LONG MostOverviewBlocks = 131072;
constexpr LONGLONG LargestBlockSize = 0x7FFFFFFF;
constexpr LONGLONG FullProgress = 10000;
constexpr std::size_t BytesWrittenAtOnce = 131072;

class WaitCursor {
public:
    explicit WaitCursor(bool isShown) : isShown_(isShown) {
        if (isShown_) before_ = SetCursor(LoadCursor(nullptr, MAKEINTRESOURCE(IDC_WAIT)));
    }
    ~WaitCursor() {
        if (isShown_) SetCursor(before_);
    }

private:
    const bool isShown_;
    HCURSOR before_ = nullptr;
};

tQVAUDIOPEAK_SAMPLESMINMAX* Peaks(void* buffer) { return static_cast<tQVAUDIOPEAK_SAMPLESMINMAX*>(buffer); }

/// Turns frames into the peaks of one block after another.
class PeakMaker {
public:
    PeakMaker(QVSAMPLETYPE peakType, QVSAMPLETYPE sampleType, LONG channels, DWORD blockSize, DWORD position = 0)
        : make_(QvAudioPeak_GetMinMaxFunction(peakType, sampleType)),
          channels_(channels),
          blockSize_(blockSize),
          position_(position),
          running_(channels * 2 * QvAudio_BytesFromSampleType(sampleType)),
          block_(channels * 2 * QvAudio_BytesFromSampleType(peakType)) {
        QvAudioPeak_InitMinMaxArray(sampleType, channels, Peaks(running_.data()));
    }
    bool IsPossible() const { return make_ != nullptr; }

    /// Appends the blocks that these frames complete, `room` at most.
    void Take(const void* frames, LONG count, LONGLONG room, std::vector<BYTE>& peaks) {
        while (room-- > 0 && make_(Peaks(block_.data()), 0, blockSize_, &frames, &count, &position_, channels_,
                                   Peaks(running_.data())))
            peaks.insert(peaks.end(), block_.begin(), block_.end());
    }

    /// Appends the last block as it is, unless it has no frames of its own.
    void Finish(std::vector<BYTE>& peaks) {
        if (position_ < QVAUDIOPEAK_FRAMEUNIT) return;
        position_ = blockSize_;
        Take(nullptr, 0, 1, peaks);
    }

private:
    const tQVAUDIOPEAKFUNC make_;
    const LONG channels_;
    const DWORD blockSize_;
    DWORD position_;
    std::vector<BYTE> running_, block_;
};

}  // namespace

HRESULT AudioPeak::BuildPeaks(DWORD flags, IQvAudioPeakProgress* progress) {
    if (!reader_) return E_FAIL;
    const WaitCursor cursor(!progress && !IsMemoryOnly());
    const bool wants16Bit = flags & QVPEAK_BUILD16BIT, always = flags & QVPEAK_BUILDALWAYS;
    HRESULT hr = S_OK;
    if (!always && OpenFile() == S_OK && IsUpToDate()) {
        const bool replaces = wants16Bit && flags & QVPEAK_BUILDREPLACE8BIT && header_.bits == 8;
        if (!replaces) hr = QV_S_PEAKSKEPT;
    }
    if (hr != QV_S_PEAKSKEPT) {
        file_.reset();
        hr = WriteNewHeader(wants16Bit ? QVSAMPLE_PCM16 : QVSAMPLE_SIGNED8);
        if (FAILED(hr)) return hr;
        if (!IsMemoryOnly()) hr = BuildFile(progress);
        if (FAILED(hr)) {
            DeletePeakFile();
            if (hr == QV_E_CANCELLED && flags & QVPEAK_BUILDSERVECANCELLED) header_.framesPerBlock = NoStoredBlocks;
            return hr;
        }
    }
    if (overviewFramesPerBlock_ >= 0) BuildOverview(always);
    CloseUnlessKept();
    return hr;
}

HRESULT AudioPeak::BuildFile(IQvAudioPeakProgress* progress) {
    const LONGLONG frames = header_.frames;
    HRESULT hr = reader_->Open();
    if (FAILED(hr)) return hr;
    if (progress && !progress->Begin(SourceName().c_str(), FullProgress, 0)) hr = QV_E_CANCELLED;
    header_.frames = 0;
    if (SUCCEEDED(hr) && frames > 0) hr = FillFile(progress, frames);
    if (progress) progress->End(hr);
    reader_->Close();
    if (FAILED(hr)) return hr;
    header_.frames = frames;
    return FlushHeader();
}

HRESULT AudioPeak::FillFile(IQvAudioPeakProgress* progress, LONGLONG frames) {
    const LONGLONG blocks = BlocksFor(frames);
    // The blocks are spread evenly over the sound.
    const LONGLONG blockSize = (frames * QVAUDIOPEAK_FRAMEUNIT + blocks / 2) / blocks;
    if (blockSize > LargestBlockSize) return E_FAIL;
    const QVSAMPLETYPE type = TypeToRead(PeakType(), SourceType());
    PeakFrames source(*reader_, type);
    if (!source.IsConvertible()) return E_INVALIDARG;
    PeakMaker maker(PeakType(), type, Channels(), static_cast<DWORD>(blockSize));

    std::vector<BYTE> peaks;
    LONGLONG written = 0;
    const auto blocksMade = [&] { return written + static_cast<LONGLONG>(peaks.size()) / BlockBytes(); };
    const auto write = [&] {
        if (peaks.empty()) return true;
        const bool isWritten = WriteBlocks(written, peaks);
        written = blocksMade();
        peaks.clear();
        return isWritten;
    };
    for (LONGLONG done = 0; done < frames; done += source.Count()) {
        const HRESULT hr = source.Read(done, frames - done);
        if (hr == S_FALSE || hr == EndOfSound)
            source.Complete();
        else if (FAILED(hr))
            return hr;
        if (source.Count() == 0) break;  // the file is shorter than it says
        maker.Take(source.Convert(), source.Count(), blocks - blocksMade(), peaks);
        if (peaks.size() >= BytesWrittenAtOnce && !write()) return QV_E_WRITE;
        const LONGLONG position = done + source.Count();
        if (progress && !progress->Step((position * FullProgress + frames / 2) / frames)) return QV_E_CANCELLED;
    }
    if (blocksMade() < blocks) maker.Finish(peaks);
    return write() ? S_OK : QV_E_WRITE;
}

void AudioPeak::BuildOverview(bool always) {
    // A file from before may have longer blocks than were asked for, and finer ones would take all of the sound.
    const LONG framesPerBlock = std::max(overviewFramesPerBlock_, static_cast<LONG>(header_.framesPerBlock));
    const LONGLONG frames = reader_->GetLength(), blocks = frames / framesPerBlock;
    if (!always && overview_ && overview_->blocks == blocks && overview_->framesPerBlock == framesPerBlock) return;
    overview_.reset();
    if (blocks > MostOverviewBlocks || blocks == 0) return;
    auto overview = std::make_unique<Overview>();
    overview->framesPerBlock = framesPerBlock;
    overview->peaks.resize(blocks * Channels() * 2);
    GetPeaks(0, frames, QVSAMPLE_SIGNED8, overview->peaks.data(), static_cast<LONG>(blocks), &overview->blocks);
    if (overview->blocks > 0) overview_ = std::move(overview);
}

// Widens the peaks of one block by frames that are in the source already.
HRESULT AudioPeak::MergeSource(LONGLONG start, LONGLONG end, BYTE* peaks) {
    end = std::min(end, reader_->GetLength());
    if (start >= end) return S_OK;
    HRESULT hr = reader_->Open();
    if (FAILED(hr)) return hr;
    const QVSAMPLETYPE type = TypeToRead(PeakType(), SourceType());
    PeakFrames source(*reader_, type);
    PeakMaker maker(PeakType(), type, Channels(), static_cast<DWORD>(LargestBlockSize));
    std::vector<BYTE> found;
    while (start < end && source.IsConvertible()) {
        hr = source.Read(start, end - start);
        if (source.Count() == 0) break;
        maker.Take(source.Convert(), source.Count(), 1, found);
        start += source.Count();
        if (hr != S_OK) break;
    }
    reader_->Close();
    maker.Finish(found);
    if (!found.empty()) MergePeaks(PeakType(), peaks, found.data(), Channels());
    return hr;
}

HRESULT AudioPeak::UpdateRange(const void* frames, LONGLONG start, LONG count, QVSAMPLETYPE sampleType) {
    if (count == 0) return S_OK;
    if (count < 0 || start < 0) return E_INVALIDARG;
    if (!reader_ || !IsHeaderSound()) return E_UNEXPECTED;
    if (sampleType == QVSAMPLE_NONE) sampleType = SourceType();
    const LONGLONG perBlock = header_.framesPerBlock, end = start + count;
    const LONGLONG first = start / perBlock, last = (end - 1) / perBlock;
    const LONGLONG blockSize = perBlock * QVAUDIOPEAK_FRAMEUNIT;
    if (blockSize > LargestBlockSize) return E_FAIL;
    PeakMaker maker(PeakType(), sampleType, Channels(), static_cast<DWORD>(blockSize),
                    static_cast<DWORD>(start % perBlock * QVAUDIOPEAK_FRAMEUNIT));
    if (!maker.IsPossible()) return E_UNEXPECTED;

    std::vector<BYTE> peaks;
    maker.Take(frames, count, last - first + 1, peaks);
    if (end % perBlock != 0) maker.Finish(peaks);
    BYTE* const lastPeaks = peaks.data() + (last - first) * BlockBytes();

    HRESULT hr = S_OK;
    if (start % perBlock != 0) {
        if (openBlock_.end == start)
            MergePeaks(PeakType(), peaks.data(), openBlock_.peaks.data(), Channels());
        else
            hr = MergeSource(first * perBlock, start, peaks.data());
    }
    openBlock_ = {};
    if (end % perBlock != 0) {
        openBlock_ = {end, std::vector<BYTE>(lastPeaks, lastPeaks + BlockBytes())};
        const HRESULT behind = MergeSource(end, (last + 1) * perBlock, lastPeaks);
        if (SUCCEEDED(hr)) hr = behind;
    }

    overview_.reset();
    if (end > header_.frames) header_.frames = end;
    if (IsMemoryOnly()) return hr;
    // Opening reads the header again, so what changed in it must survive.
    const QVAUDIOPEAKHEADER header = header_;
    if (OpenFile() != S_OK) return QV_E_OPEN;
    header_ = header;
    if (!WriteBlocks(first, peaks) || FAILED(FlushHeader())) hr = QV_E_WRITE;
    CloseUnlessKept();
    return hr;
}
