#pragma once

#include <memory>
#include <string>
#include <vector>

#include "kernel/audio/peak_file.h"
#include "kernel/audio/peak_kernels.h"
#include "platform/base/file.h"

/// The peaks of one source. Its life and its file are in peak_file, what it answers in peak_query, how peaks are made
/// in peak_build.
class AudioPeak final : public ComObject<IQvAudioPeak> {
public:
    AudioPeak(DWORD flags, LPCSTR tempFolder, LONG framesPerBlock, LONG overviewFramesPerBlock);
    ~AudioPeak() override;

    /// Takes the source and looks for its peaks.
    HRESULT Attach(CQvAudioPeakStreamReader* reader, bool owned);

    LONG IsUpToDate() override;
    HRESULT GetPeakFileName(LPSTR text, LONG size) override;
    HRESULT BuildPeaks(DWORD flags, IQvAudioPeakProgress* progress) override;
    HRESULT UpdateRange(const void* frames, LONGLONG start, LONG count, QVSAMPLETYPE sampleType) override;
    HRESULT SetLength(LONGLONG frames) override;
    HRESULT Reserved(void*) override { return S_OK; }
    HRESULT GetReader(CQvAudioPeakStreamReader** out) override;
    HRESULT GetHeader(void* buffer, LONG size) override;
    HRESULT SetKeepOpen(BOOL keep, BOOL open) override;
    HRESULT GetPeakInfo(QVSAMPLETYPE* sourceType, LONG* framesPerBlock, QVSAMPLETYPE* peakType,
                        LONG* overviewFramesPerBlock, QVSAMPLETYPE* overviewPeakType) override;
    HRESULT GetPeaks16(LONGLONG start, LONGLONG span, void* out, LONG count, LONG* produced) override;
    HRESULT GetPeaks(LONGLONG start, LONGLONG span, QVSAMPLETYPE peakType, void* out, LONG count,
                     LONG* produced) override;
    HRESULT GetPeaksAtUnit(LONGLONG start, LONGLONG unit, QVSAMPLETYPE outType, void* out, LONG count,
                           LONG* produced) override;
    HRESULT ReadAudio(LONGLONG position, QVSAMPLETYPE sampleType, void* buffer, LONG frames, LONG* framesRead) override;
    HRESULT RefreshHeader() override;

protected:
    void* FindInterface(REFIID iid) override;

private:
    /// The whole source in coarse 8-bit peaks.
    struct Overview {
        LONG framesPerBlock = 0;
        LONG blocks = 0;
        std::vector<BYTE> peaks;
    };
    /// The peaks of the block in which the last update ended, up to that frame. Only an update that begins there can go
    /// on from them.
    struct OpenBlock {
        LONGLONG end = -1;
        std::vector<BYTE> peaks;
    };

    // peak_file
    bool IsMemoryOnly() const { return flags_ & QVPEAK_MEMORYONLY; }
    bool IsHeaderSound() const;
    QVSAMPLETYPE SourceType() const;
    QVSAMPLETYPE PeakType() const { return header_.bits == 8 ? QVSAMPLE_SIGNED8 : QVSAMPLE_PCM16; }
    LONG Channels() const { return static_cast<LONG>(header_.channels); }
    LONG BlockBytes() const { return static_cast<LONG>(header_.bits / 8 * header_.channels * 2); }
    LONGLONG BlocksFor(LONGLONG frames) const;
    std::string SourceName() const;
    HRESULT FindFileName();
    HRESULT TakeTemporaryName();
    HRESULT OpenFile();
    HRESULT CreateFileForBuild();
    void CloseUnlessKept();
    void DeletePeakFile();
    HRESULT WriteNewHeader(QVSAMPLETYPE peakType);
    HRESULT FlushHeader();
    bool WriteAt(LONGLONG offset, const void* data, std::size_t bytes);
    bool WriteBlocks(LONGLONG first, const std::vector<BYTE>& blocks);

    // peak_query
    HRESULT PeaksFromOverview(LONGLONG start, LONGLONG span, QVSAMPLETYPE peakType, void* out, LONG count,
                              LONG* produced);
    HRESULT PeaksFromFile(LONGLONG start, LONGLONG span, QVSAMPLETYPE peakType, void* out, LONG count, LONG* produced);
    HRESULT PeaksFromAudio(LONGLONG start, LONGLONG span, LONGLONG blockSize, QVSAMPLETYPE peakType, void* out,
                           LONG count, LONG* produced);
    HRESULT UnitsFromStore(LONGLONG start, LONGLONG unit, bool fromOverview, QVSAMPLETYPE outType, void* out,
                           LONG count, LONG* produced);
    LONGLONG BlocksInFile() const;
    bool MergeFileBlocks(LONGLONG first, LONGLONG end, void* peaks) const;

    // peak_build
    HRESULT BuildFile(IQvAudioPeakProgress* progress);
    HRESULT FillFile(IQvAudioPeakProgress* progress, LONGLONG frames);
    void BuildOverview(bool always);
    HRESULT MergeSource(LONGLONG start, LONGLONG end, BYTE* peaks);

    DWORD flags_;
    bool isReadOnly_;
    bool isTemporary_;
    bool keepsOpen_ = true;
    bool isDirty_ = false;
    LONG framesPerBlock_;
    LONG overviewFramesPerBlock_;  ///< negative for no overview
    CQvAudioPeakStreamReader* reader_ = nullptr;
    bool ownsReader_ = false;
    std::string tempFolder_;
    std::string fileName_;  ///< empty until it is first needed
    UniqueFile file_;
    QVAUDIOPEAKHEADER header_{};
    std::unique_ptr<Overview> overview_;
    OpenBlock openBlock_;
};
