#include "plugins/windowsmedia/summary.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

#include "platform/base/text.h"
#include "plugins/windowsmedia/params.h"

namespace {

constexpr std::size_t MostStretches = 2047;

std::u16string TextOf(const WMAttribute& attribute) {
    return attribute.type == WMT_ATTR_DATATYPE::Dword ? ToWide(std::to_string(attribute.AsNumber()))
                                                      : attribute.AsText();
}

/// Where a file has both names, the other programs' one holds: they count the tracks in "WM/Track" from 0.
std::u16string ReadText(IWMHeaderInfo& header, const WMTextField& field) {
    WMAttribute value;
    for (const LPCWSTR name : {field.elsewhere, field.attribute})
        if (name && SUCCEEDED(header.GetAttributeByName(0, name, &value)))
            if (std::u16string text = TextOf(value); !text.empty()) return text;
    return {};
}

/// Nothing when the file has no value of exactly that size.
template <std::size_t Size>
std::optional<std::array<BYTE, Size>> ReadChunk(IWMHeaderInfo& header, LPCWSTR name) {
    WMAttribute value;
    std::array<BYTE, Size> chunk;
    if (FAILED(header.GetAttributeByName(0, name, &value)) || value.value.size() != Size) return {};
    std::ranges::copy(value.value, chunk.begin());
    return chunk;
}

LoopData ReadLoops(IWMHeaderInfo& header) {
    LoopData loops;
    loops.chunk = ReadChunk<24>(header, WMLoopChunk);
    loops.stretchChunk = ReadChunk<28>(header, WMStretchChunk);
    WMAttribute list;
    if (!loops.stretchChunk || FAILED(header.GetAttributeByName(0, WMStretchList, &list))) return loops;
    loops.stretches.resize(std::min(list.value.size() / sizeof(LoopData::Row), MostStretches));
    std::copy_n(list.value.data(), loops.stretches.size() * sizeof(LoopData::Row),
                reinterpret_cast<BYTE*>(loops.stretches.data()));
    return loops;
}

const std::u16string* FallbackFor(const WMSummaryTexts* texts, DWORD id) {
    if (!texts) return nullptr;
    switch (id) {
        case FourCC("INAM"):
            return &texts->title;
        case FourCC("IART"):
            return &texts->author;
        case FourCC("ICOP"):
            return &texts->copyright;
        case FourCC("ICMT"):
            return &texts->description;
        case FourCC("ISBJ"):
            return &texts->rating;
        default:
            return nullptr;
    }
}

void WriteText(IWMHeaderInfo& header, const WMTextField& field, const std::u16string& text) {
    if (field.id != FourCC("TRCK")) {
        if (!text.empty()) header.SetAttribute(0, field.attribute, WMAttribute::Text(text));
        return;
    }
    const std::string digits = FromWide(text).substr(0, 9);
    char* end = nullptr;
    const long number = std::strtol(digits.c_str(), &end, 10);
    if (end == digits.c_str() || number < 0) return;
    for (const LPCWSTR name : {field.attribute, field.elsewhere})
        header.SetAttribute(0, name, WMAttribute::Dword(static_cast<DWORD>(number)));
}

template <std::size_t Size>
HRESULT WriteChunk(IWMHeaderInfo& header, LPCWSTR name, const std::optional<std::array<BYTE, Size>>& chunk) {
    if (!chunk) return S_OK;
    return header.SetAttribute(0, name, {WMT_ATTR_DATATYPE::Binary, {chunk->begin(), chunk->end()}});
}

/// Each is written, whatever becomes of the others.
HRESULT WriteLoops(IWMHeaderInfo& header, const LoopData& loops) {
    HRESULT hr = WriteChunk(header, WMLoopChunk, loops.chunk);
    if (const HRESULT written = WriteChunk(header, WMStretchChunk, loops.stretchChunk); FAILED(written)) hr = written;
    if (loops.stretches.empty()) return hr;
    WMAttribute list{WMT_ATTR_DATATYPE::Binary, std::vector<BYTE>(loops.stretches.size() * sizeof(LoopData::Row))};
    std::memcpy(list.value.data(), loops.stretches.data(), list.value.size());
    const HRESULT written = header.SetAttribute(0, WMStretchList, list);
    return FAILED(written) ? written : hr;
}

ComPtr<IStream> MarkersOf(IQvSummaryInfo& summary) {
    ComPtr<IStream> rows;
    summary.GetMarkers(rows.Out());
    return rows;
}

ComPtr<IStream> CommandsOf(IQvSummaryInfo& summary) {
    ComPtr<IStream> rows;
    summary.GetCommands(rows.Out());
    return rows;
}

bool HasTexts(IQvSummaryInfo& summary) {
    ComPtr<IStream> rows;
    summary.GetTextItems(rows.Out());
    return RowReader(rows.Get()).rows > 0;
}

}  // namespace

HRESULT WriteSummaryTo(IWMHeaderInfo& header, IQvSummaryInfo* summary, const WMSummaryTexts* fallback) {
    for (const WMTextField& field : WMTextFields) {
        WCHAR own[1024]{};
        if (summary) summary->GetText(field.id, own, static_cast<LONG>(std::size(own)));
        const std::u16string* const other = FallbackFor(fallback, field.id);
        WriteText(header, field, !*own && other ? *other : std::u16string(own));
    }
    if (!summary) return S_OK;
    if (const ComPtr<IStream> rows = CommandsOf(*summary))
        for (const CommandRow& row : ReadCommandRows(rows.Get())) header.AddScript({row.time, row.type, row.parameter});
    if (const ComPtr<IStream> rows = MarkersOf(*summary))
        for (const MarkerRow& row : ReadMarkerRows(rows.Get()))
            if (!row.isRegion) header.AddMarker({row.start, row.name});
    const std::optional<LoopData> loops = ReadLoopData(summary);
    return loops ? WriteLoops(header, *loops) : S_OK;
}

void RemoveSummary(IWMHeaderInfo& header, IQvSummaryInfo* summary) {
    if (!summary) return;
    if (MarkersOf(*summary))
        while (SUCCEEDED(header.RemoveMarker(0))) continue;
    if (CommandsOf(*summary))
        while (SUCCEEDED(header.RemoveScript(0))) continue;
    if (HasTexts(*summary))
        for (const WMTextField& field : WMTextFields)
            for (const LPCWSTR name : {field.attribute, field.elsewhere})
                if (name) header.RemoveAttribute(0, name);
    if (ReadLoopData(summary))
        for (const LPCWSTR name : {WMLoopChunk, WMStretchChunk, WMStretchList}) header.RemoveAttribute(0, name);
}

void CWMSummary::Load(IWMHeaderInfo* header) {
    Clear();
    if (!header) return;
    for (const WMTextField& field : WMTextFields)
        if (std::u16string text = ReadText(*header, field); !text.empty()) texts.push_back({field.id, std::move(text)});
    WMMarker marker;
    for (WORD i = 0; SUCCEEDED(header->GetMarker(i, &marker)); ++i)
        markers.push_back({marker.time, 0, false, marker.name});
    WMScript script;
    for (WORD i = 0; SUCCEEDED(header->GetScript(i, &script)); ++i)
        commands.push_back({script.time, script.type, script.command});
    loops = ReadLoops(*header);
}
