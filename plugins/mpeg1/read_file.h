#pragma once

#include "plugins/framework/mpeg_scan.h"
#include "plugins/framework/read_file.h"
#include "plugins/framework/summary_rows.h"

/// An MPEG file being read. Each stream has a playback graph of its own.
class CMpegReadFile final : public ReadFileBase {
public:
    explicit CMpegReadFile(IQvReadFileClass* readerClass);

    HRESULT GetSummary(IQvSummaryInfo** summary) override;

private:
    HRESULT ReadInformation(FileInformation* information) override;
    void MakeStream(StreamRow& row) override;
    HRESULT OpenStream(StreamRow& row, LONG stream) override;
    std::u16string StreamText(const StreamRow& row, LONG kind) override;

    MpegScan scan_;
    double pixelAspect_ = 0;
};
