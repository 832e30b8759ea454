#include "plugins/framework/summary_rows.h"

#include <algorithm>
#include <cstring>

#include "plugins/framework/server.h"

namespace {

void Append(std::vector<BYTE>& bytes, const void* data, std::size_t size) {
    const std::size_t before = bytes.size();
    bytes.resize(before + size);
    std::memcpy(bytes.data() + before, data, size);
}

DWORD TextBytes(const std::u16string& text) { return static_cast<DWORD>((text.size() + 1) * sizeof(WCHAR)); }

std::vector<BYTE> RowBytes(const MarkerRow& row) {
    std::vector<BYTE> bytes;
    const QVMARKER_ITEM item{sizeof item, row.start, row.length, row.isRegion, TextBytes(row.name)};
    Append(bytes, &item, sizeof item);
    Append(bytes, row.name.c_str(), item.nameBytes);
    return bytes;
}

std::vector<BYTE> RowBytes(const CommandRow& row) {
    std::vector<BYTE> bytes;
    const QVCOMMAND_ITEM item{sizeof item, row.time, {0, 0}, TextBytes(row.type), TextBytes(row.parameter)};
    Append(bytes, &item, sizeof item);
    Append(bytes, row.type.c_str(), item.typeBytes);
    Append(bytes, row.parameter.c_str(), item.parameterBytes);
    return bytes;
}

std::vector<BYTE> RowBytes(const TextRow& row) {
    std::vector<BYTE> bytes;
    const QVTEXT_ITEM item{sizeof item, row.id, TextBytes(row.text)};
    Append(bytes, &item, sizeof item);
    Append(bytes, row.text.c_str(), item.textBytes);
    return bytes;
}

std::vector<BYTE> RowBytes(const LoopData::Row& row) { return {row.begin(), row.end()}; }

/// Read-only, and counted in rows: a seek answers the row that comes next.
class RowStream final : public StreamBase {
public:
    template <typename Row>
    explicit RowStream(const std::vector<Row>& rows) {
        const QVROWS_HEADER header{.rows = static_cast<DWORD>(rows.size())};
        Append(bytes_, &header, sizeof header);
        for (const Row& row : rows) {
            starts_.push_back(bytes_.size());
            const std::vector<BYTE> bytes = RowBytes(row);
            bytes_.insert(bytes_.end(), bytes.begin(), bytes.end());
        }
    }

    HRESULT Read(void* data, ULONG bytes, ULONG* read) override {
        if (read) *read = 0;
        const std::size_t count = std::min<std::size_t>(bytes, bytes_.size() - position_);
        if (!data || count == 0) return E_INVALIDARG;
        std::memcpy(data, bytes_.data() + position_, count);
        position_ += count;
        if (read) *read = static_cast<ULONG>(count);
        return S_OK;
    }
    HRESULT Seek(LONGLONG distance, DWORD origin, ULONGLONG* position) override {
        if (origin == STREAM_SEEK_SET) position_ = 0;
        if (origin == STREAM_SEEK_CUR)
            position_ = std::min(position_ + static_cast<std::size_t>(std::max<LONGLONG>(distance, 0)), bytes_.size());
        if (origin == STREAM_SEEK_END) position_ = bytes_.size();
        const auto next = std::upper_bound(starts_.begin(), starts_.end(), position_);
        if (position) *position = static_cast<ULONGLONG>(std::max<std::ptrdiff_t>(next - starts_.begin() - 1, 0));
        return S_OK;
    }

private:
    std::vector<BYTE> bytes_;
    std::vector<std::size_t> starts_;
    std::size_t position_ = 0;
};

template <typename Row>
HRESULT HandOutRows(ComPtr<IStream>& stream, const std::vector<Row>& rows, IStream** out) {
    if (!out) return E_INVALIDARG;
    if (!stream) stream = ComPtr<IStream>::Adopt(new RowStream(rows));
    *out = ComPtr(stream).Detach();
    return S_OK;
}

}  // namespace

std::vector<MarkerRow> ReadMarkerRows(IStream* rows) {
    RowReader reader(rows);
    std::vector<MarkerRow> markers;
    QVMARKER_ITEM item{};
    MarkerRow row;
    while (reader.rows-- && reader.ReadHeader(&item) && reader.ReadText(item.nameBytes, &row.name)) {
        row.start = item.start;
        row.length = item.length;
        row.isRegion = item.isRegion != 0;
        markers.push_back(row);
    }
    return markers;
}

std::vector<CommandRow> ReadCommandRows(IStream* rows) {
    RowReader reader(rows);
    std::vector<CommandRow> commands;
    QVCOMMAND_ITEM item{};
    CommandRow row;
    while (reader.rows-- && reader.ReadHeader(&item) && reader.ReadText(item.typeBytes, &row.type) &&
           reader.ReadText(item.parameterBytes, &row.parameter)) {
        row.time = item.time;
        commands.push_back(row);
    }
    return commands;
}

std::optional<LoopData> ReadLoopData(IQvSummaryInfo* summary) {
    const auto source = ComPtr(summary).As<IQvZolvMetadata>();
    if (!source) return {};
    LoopData loops;
    if (source->GetChunk(loops.chunk.emplace().data()) != S_OK) loops.chunk.reset();
    if (source->GetStretchChunk(loops.stretchChunk.emplace().data()) != S_OK) loops.stretchChunk.reset();
    ComPtr<IStream> rows;
    if (source->GetStretchList(rows.Out()) != S_OK) return loops;
    RowReader reader(rows.Get());
    LoopData::Row row;
    while (reader.rows-- && reader.Read(row.data(), DWORD{sizeof row})) loops.stretches.push_back(row);
    return loops;
}

void* SummaryRows::FindInterface(REFIID iid) {
    return iid == InterfaceId<IQvZolvMetadata> && !loops ? nullptr : ComObject::FindInterface(iid);
}

void SummaryRows::Clear() {
    markers.clear();
    commands.clear();
    texts.clear();
    ownTexts.clear();
    loops.reset();
    for (ComPtr<IStream>* const stream : {&markerStream_, &commandStream_, &textStream_, &stretchStream_})
        stream->Reset();
}

HRESULT SummaryRows::GetMarkers(IStream** rows) { return HandOutRows(markerStream_, markers, rows); }
HRESULT SummaryRows::GetCommands(IStream** rows) { return HandOutRows(commandStream_, commands, rows); }
HRESULT SummaryRows::GetTextItems(IStream** rows) { return HandOutRows(textStream_, texts, rows); }

const TextRow* SummaryRows::FindText(DWORD id) const {
    for (const auto* rows : {&texts, &ownTexts})
        if (const auto row = std::ranges::find(*rows, id, &TextRow::id); row != rows->end()) return &*row;
    return nullptr;
}

HRESULT SummaryRows::GetText(DWORD id, LPWSTR out, LONG size) {
    const TextRow* const row = FindText(id);
    PutText(row ? row->text : std::u16string(), out, size);
    return S_OK;
}

HRESULT SummaryRows::GetChunk(void* chunk) {
    if (!loops || !loops->chunk) return S_FALSE;
    std::memcpy(chunk, loops->chunk->data(), loops->chunk->size());
    return S_OK;
}

HRESULT SummaryRows::GetStretchChunk(void* chunk) {
    if (!loops || !loops->stretchChunk) return S_FALSE;
    std::memcpy(chunk, loops->stretchChunk->data(), loops->stretchChunk->size());
    return S_OK;
}

HRESULT SummaryRows::GetStretchList(IStream** rows) {
    if (!rows) return E_INVALIDARG;
    *rows = nullptr;
    return loops && loops->stretchChunk ? HandOutRows(stretchStream_, loops->stretches, rows) : S_FALSE;
}
