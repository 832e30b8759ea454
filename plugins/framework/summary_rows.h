#pragma once

#include <array>
#include <optional>
#include <string>
#include <vector>

#include "kernel/fileio/contract/read_instances.h"
#include "kernel/fileio/contract/row_reader.h"

// The rows of a file's metadata, and how they travel.

struct MarkerRow {
    LONGLONG start = 0;  ///< in 100-ns units
    LONGLONG length = 0;
    bool isRegion = false;
    std::u16string name;
};
struct CommandRow {
    LONGLONG time = 0;
    std::u16string type;
    std::u16string parameter;
};

/// What loop files carry, for programs that know it. It is passed on as it is.
struct LoopData {
    using Row = std::array<BYTE, 32>;
    std::optional<std::array<BYTE, 24>> chunk;
    std::optional<std::array<BYTE, 28>> stretchChunk;
    std::vector<Row> stretches;  ///< count only beside their chunk
};

std::vector<MarkerRow> ReadMarkerRows(IStream* rows);
std::vector<CommandRow> ReadCommandRows(IStream* rows);
/// Nothing when the summary knows no loops.
std::optional<LoopData> ReadLoopData(IQvSummaryInfo* summary);

/// The metadata of one file for whoever reads it. Each list is one stream, which is handed out again without rewinding,
/// so the rows are complete before anybody asks.
class SummaryRows : public ComObject<IQvSummaryInfo, IQvZolvMetadata> {
public:
    std::vector<MarkerRow> markers;
    std::vector<CommandRow> commands;
    std::vector<TextRow> texts;
    /// Told only to who asks for one: the formats that hold texts do, and the others need no side file for these.
    std::vector<TextRow> ownTexts;
    std::optional<LoopData> loops;  ///< nothing for formats that can't hold any

    /// For files that are opened anew.
    void Clear();

    HRESULT GetMarkers(IStream** rows) override;
    HRESULT GetCommands(IStream** rows) override;
    HRESULT GetThirdList(IStream**) override { return E_NOTIMPL; }
    HRESULT GetText(DWORD id, LPWSTR out, LONG size) override;
    HRESULT GetTextItems(IStream** rows) override;

    HRESULT GetChunk(void* chunk) override;
    HRESULT GetStretchChunk(void* chunk) override;
    HRESULT GetStretchList(IStream** rows) override;

protected:
    const TextRow* FindText(DWORD id) const;
    void* FindInterface(REFIID iid) override;

private:
    ComPtr<IStream> markerStream_;
    ComPtr<IStream> commandStream_;
    ComPtr<IStream> textStream_;
    ComPtr<IStream> stretchStream_;
};
