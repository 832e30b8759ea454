#include "plugins/windowsmedia/summary.h"

#include <algorithm>
#include <cstring>

#include "platform/base/text.h"

namespace {

constexpr std::size_t MostStretches = 2047;

std::u16string TextOf(const WMAttribute& attribute) {
    return attribute.type == WMT_ATTR_DATATYPE::Dword ? ToWide(std::to_string(attribute.AsNumber()))
                                                      : attribute.AsText();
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
    std::memcpy(loops.stretches.data(), list.value.data(), loops.stretches.size() * sizeof(LoopData::Row));
    return loops;
}

}  // namespace

void CWMSummary::Load(IWMHeaderInfo* header) {
    Clear();
    if (!header) return;
    WMAttribute value;
    for (const WMTextField& field : WMTextFields)
        if (SUCCEEDED(header->GetAttributeByName(0, field.attribute, &value)))
            if (std::u16string text = TextOf(value); !text.empty()) texts.push_back({field.id, std::move(text)});
    WMMarker marker;
    for (WORD i = 0; SUCCEEDED(header->GetMarker(i, &marker)); ++i)
        markers.push_back({marker.time, 0, false, marker.name});
    WMScript script;
    for (WORD i = 0; SUCCEEDED(header->GetScript(i, &script)); ++i)
        commands.push_back({script.time, script.type, script.command});
    loops = ReadLoops(*header);
}
