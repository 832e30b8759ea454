#pragma once

#include "platform/media/quicktime/movie_reader.h"
#include "plugins/framework/read_file.h"
#include "plugins/framework/summary_rows.h"
#include "plugins/quicktime/session.h"

/// Markers and texts of a movie, which lie in its side file. Texts that are missing there are the movie's own. It
/// belongs to the movie, like a stream.
class CQTSummary final : public SummaryRows {
public:
    explicit CQTSummary(IQvReadFile& owner) : owner_(owner) {}
    ~CQTSummary() override = default;

    void Load(const Movie& movie, DWORD sampleRate);

    HRESULT GetText(DWORD id, LPWSTR out, LONG size) override;
    ULONG AddRef() override { return owner_.AddRef(); }
    ULONG Release() override { return owner_.Release(); }

private:
    IQvReadFile& owner_;
};

/// A movie being read.
class CQTReadFile final : public ReadFileBase {
public:
    explicit CQTReadFile(IQvReadFileClass* readerClass);

    HRESULT Close() override;
    HRESULT GetInfoText(LPWSTR out, LONG size, LONG kind) override;
    HRESULT GetSummary(IQvSummaryInfo** summary) override;

private:
    HRESULT ReadInformation(FileInformation* information) override;
    void MakeStream(StreamRow& row) override;
    HRESULT OpenStream(StreamRow& row, LONG stream) override;
    std::u16string StreamText(const StreamRow& row, LONG kind) override;

    const QuickTimeSession session_;
    Movie movie_;
    CQTSummary summary_;
    bool hasSummary_ = false;
};
