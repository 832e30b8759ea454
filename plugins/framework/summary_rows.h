#pragma once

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

std::vector<MarkerRow> ReadMarkerRows(IStream* rows);

/// The metadata of one file for whoever reads it. Each list is one stream, which is handed out again without rewinding.
class SummaryRows final : public ComObject<IQvSummaryInfo> {
public:
    std::vector<MarkerRow> markers;
    std::vector<CommandRow> commands;
    std::vector<TextRow> texts;

    HRESULT GetMarkers(IStream** rows) override;
    HRESULT GetCommands(IStream** rows) override;
    HRESULT GetThirdList(IStream**) override { return E_NOTIMPL; }
    HRESULT GetText(DWORD id, LPWSTR out, LONG size) override;
    HRESULT GetTextItems(IStream** rows) override;

private:
    ComPtr<IStream> markerStream_;
    ComPtr<IStream> commandStream_;
    ComPtr<IStream> textStream_;
};
