#pragma once

#include <string>
#include <vector>

#include "kernel/fileio/contract/read_instances.h"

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
struct TextRow {
    DWORD id = 0;  ///< a RIFF INFO code
    std::u16string text;
};

/// From a plug-in or the host. What its sizes say is checked against what the stream holds; nothing for a stream of
/// another kind.
std::vector<MarkerRow> ReadMarkerRows(IStream* rows);
std::vector<TextRow> ReadTextRows(IStream* rows);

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
