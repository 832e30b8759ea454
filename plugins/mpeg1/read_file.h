#pragma once

#include "plugins/framework/mpeg_scan.h"
#include "plugins/framework/read_file.h"
#include "plugins/framework/summary_rows.h"

/// An MPEG file being read. Each stream has a playback graph of its own.
class CMpegReadFile final : public ReadFileBase {
public:
    explicit CMpegReadFile(IQvReadFileClass* readerClass) : ReadFileBase(readerClass) {}

    HRESULT GetSummary(IQvSummaryInfo** summary) override;

private:
    HRESULT ReadInformation(FileInformation* information) override;
    std::u16string FormatName() override;
    HRESULT MakeStream(StreamRow& row, LONG stream) override;
    HRESULT ReopenStream(StreamRow& row, LONG stream) override;
    void CloseStream(StreamRow& row) override;
    std::u16string StreamText(const StreamRow& row, LONG kind) override;
    LONGLONG StreamByteRate(const StreamRow& row) override;

    MpegScan scan_;
    double pixelAspect_ = 0;
};
