#include "plugins/framework/side_file.h"

#include <algorithm>
#include <cstring>

#include "kernel/runtime/chunks.h"
#include "kernel/runtime/errors.h"
#include "kernel/runtime/path.h"
#include "kernel/runtime/riff.h"
#include "kernel/runtime/summary.h"
#include "platform/base/memory.h"
#include "platform/base/replacement_file.h"
#include "platform/base/text.h"
#include "platform/base/time_units.h"

namespace {

constexpr DWORD SideFileForm = FourCC("QVPL");
constexpr DWORD OwnerChunk = FourCC("QVPI");
constexpr DWORD CueChunk = FourCC("cue ");
constexpr DWORD MarkerList = FourCC("adtl");
constexpr DWORD NameChunk = FourCC("labl");
constexpr DWORD RegionChunk = FourCC("ltxt");
constexpr DWORD TextList = FourCC("INFO");
constexpr std::size_t LongestName = 1024;
constexpr std::size_t LongestOwner = 260;

struct CuePoint {
    DWORD id;
    DWORD position;
    DWORD chunk;
    DWORD chunkStart;
    DWORD blockStart;
    DWORD offset;
};
static_assert(sizeof(CuePoint) == 24);

struct RegionText {
    DWORD id;
    DWORD length;
    DWORD purpose;
    WORD country, language, dialect, codePage;
};
static_assert(sizeof(RegionText) == 20);

DWORD ToSamples(LONGLONG time, DWORD rate) {
    return static_cast<DWORD>(static_cast<LONGLONG>(static_cast<double>(time) / UnitsPerSecond * rate + 0.5));
}

LONGLONG FromSamples(DWORD samples, DWORD rate) {
    return rate ? static_cast<LONGLONG>(samples / static_cast<double>(rate) * UnitsPerSecond + 0.5) : 0;
}

/// As the folder has it.
std::string FileName(const std::string& path) { return ReadablePath(QvGetFileNamePtrA(path.c_str())); }

// ---- Writing

void Append(std::vector<BYTE>& bytes, const void* data, std::size_t size) {
    const auto* first = static_cast<const BYTE*>(data);
    bytes.insert(bytes.end(), first, first + size);
}

void AppendChunk(std::vector<BYTE>& bytes, DWORD id, const std::vector<BYTE>& data) {
    const auto size = static_cast<DWORD>(data.size());
    Append(bytes, &id, sizeof id);
    Append(bytes, &size, sizeof size);
    Append(bytes, data.data(), data.size());
    if (size & 1) bytes.push_back(0);
}

/// Behind the last chunk; the file's own size grows with it.
HRESULT AddChunk(HANDLE file, DWORD id, const std::vector<BYTE>& data) {
    DWORD end = 0;
    std::vector<BYTE> bytes;
    AppendChunk(bytes, id, data);
    HRESULT hr = riff_GetFileSize(file, &end);
    if (FAILED(hr)) return hr;
    SeekFile(file, end, FILE_BEGIN);
    if (hr = WriteWhole(file, bytes.data(), static_cast<DWORD>(bytes.size())); FAILED(hr)) return hr;
    return riff_UpdateRIFFSize(file, static_cast<LONGLONG>(bytes.size()));
}

HRESULT WriteMarkers(HANDLE file, const std::vector<MarkerRow>& markers, DWORD rate) {
    if (markers.empty()) return S_OK;
    std::vector<BYTE> cues, regions, names;
    const auto count = static_cast<DWORD>(markers.size());
    Append(cues, &count, sizeof count);
    for (DWORD id = 1; id <= count; ++id) {
        const MarkerRow& marker = markers[id - 1];
        const DWORD position = ToSamples(marker.start, rate);
        const CuePoint cue{id, position, FourCC("data"), 0, 0, position};
        Append(cues, &cue, sizeof cue);
        if (marker.isRegion) {
            const RegionText text{id, ToSamples(marker.length, rate), FourCC("rgn "), 0, 0, 0, 0};
            std::vector<BYTE> data;
            Append(data, &text, sizeof text);
            AppendChunk(regions, RegionChunk, data);
        }
        if (!marker.name.empty()) {
            const std::string name = FromWide(marker.name);
            std::vector<BYTE> data;
            Append(data, &id, sizeof id);
            Append(data, name.c_str(), name.size() + 1);
            AppendChunk(names, NameChunk, data);
        }
    }
    HRESULT hr = AddChunk(file, CueChunk, cues);
    if (FAILED(hr) || (regions.empty() && names.empty())) return hr;
    std::vector<BYTE> list;
    Append(list, &MarkerList, sizeof MarkerList);
    Append(list, regions.data(), regions.size());
    Append(list, names.data(), names.size());
    return AddChunk(file, FourCC("LIST"), list);
}

HRESULT WriteTexts(HANDLE file, const std::vector<TextRow>& texts) {
    QVSUMMARY summary{};
    for (const TextRow& row : texts)
        if (!row.text.empty()) QvSummary_SetItem(&summary, row.id, FromWide(row.text).c_str());
    DWORD end = 0, written = 0;
    HRESULT hr = summary.count ? riff_GetFileSize(file, &end) : S_FALSE;
    if (hr == S_OK) {
        SeekFile(file, end, FILE_BEGIN);
        hr = QvSummary_Save(file, &summary, &written);
        if (SUCCEEDED(hr)) hr = riff_UpdateRIFFSize(file, written);
    }
    QvSummary_Free(&summary);
    return FAILED(hr) ? hr : S_OK;
}

HRESULT WriteOwner(HANDLE file, const std::string& media) {
    const std::string name = FileName(media);
    std::vector<BYTE> data;
    Append(data, name.c_str(), name.size() + 1);
    return AddChunk(file, OwnerChunk, data);
}

HRESULT DeleteChunk(HANDLE file, DWORD id, bool list) {
    const HRESULT hr = riff_DeleteChunk(file, id, nullptr, list);
    return hr == QV_E_NOTFOUND ? S_OK : hr;
}

HRESULT RemoveOldChunks(HANDLE file) {
    HRESULT hr = DeleteChunk(file, CueChunk, false);
    if (SUCCEEDED(hr)) hr = DeleteChunk(file, MarkerList, true);
    return SUCCEEDED(hr) ? DeleteChunk(file, TextList, true) : hr;
}

UniqueFile OpenToWrite(const std::string& path, DWORD disposition) {
    return UniqueFile(CreateFile(path.c_str(), GENERIC_READ | GENERIC_WRITE, FILE_SHARE_READ | FILE_SHARE_WRITE,
                                 nullptr, disposition, 0, nullptr));
}

UniqueFile OpenToRead(const std::string& path) {
    return UniqueFile(
        CreateFile(path.c_str(), GENERIC_READ, FILE_SHARE_READ | FILE_SHARE_WRITE, nullptr, OPEN_EXISTING, 0, nullptr));
}

HRESULT LastFileError() { return QvErrorHandler_TranslateWin32Error(GetLastError()); }

std::vector<MarkerRow> MarkersOf(IQvSummaryInfo* summary) {
    ComPtr<IStream> rows;
    if (!summary || FAILED(summary->GetMarkers(rows.Out()))) return {};
    return ReadMarkerRows(rows.Get());
}

std::vector<TextRow> TextsOf(IQvSummaryInfo* summary) {
    ComPtr<IStream> rows;
    if (!summary || FAILED(summary->GetTextItems(rows.Out()))) return {};
    std::vector<TextRow> texts = ReadTextRows(rows.Get());
    std::erase_if(texts, [](const TextRow& row) { return row.text.empty(); });
    return texts;
}

using Markers = std::vector<MarkerRow>;
using Texts = std::vector<TextRow>;

/// Without anything to say the file goes.
HRESULT WriteSideFile(const std::string& media, DWORD rate, const Markers& markers, const Texts& texts) {
    const std::string path = QvMetadata_MakeSidecarPath(media, true);
    if (markers.empty() && texts.empty()) {
        DeleteFile(path.c_str());
        return S_OK;
    }
    if (IsPathTooLong(media)) return E_INVALIDARG;
    ReplacementFile file(path);
    if (!file) return LastFileError();
    HRESULT hr = riff_WriteFileID(file.get(), SideFileForm, sizeof(DWORD));
    if (SUCCEEDED(hr)) hr = WriteMarkers(file.get(), markers, rate);
    if (SUCCEEDED(hr)) hr = WriteTexts(file.get(), texts);
    if (SUCCEEDED(hr)) hr = WriteOwner(file.get(), media);
    return FAILED(hr) || file.Commit() ? hr : LastFileError();
}

HRESULT WriteIntoMedia(const std::string& media, bool keepOldChunks, DWORD rate, const Markers& markers,
                       const Texts& texts) {
    if (IsPathTooLong(media)) return E_INVALIDARG;
    const UniqueFile file = OpenToWrite(media, OPEN_EXISTING);
    if (!file) return LastFileError();
    HRESULT hr = keepOldChunks ? S_OK : RemoveOldChunks(file.get());
    if (SUCCEEDED(hr)) hr = WriteMarkers(file.get(), markers, rate);
    if (SUCCEEDED(hr)) hr = WriteTexts(file.get(), texts);
    if (SUCCEEDED(hr)) DeleteFile(QvMetadata_MakeSidecarPath(media, true).c_str());
    return hr;
}

// ---- Reading

/// The data of the current chunk; its size is checked against the file before room is made.
HRESULT ReadData(HANDLE file, DWORD size, std::vector<BYTE>* data) {
    if (!IsInFile(file, size)) return QV_E_READ;
    data->resize(size);
    return ReadWhole(file, data->data(), size);
}

/// Calls `use` with each sub-chunk of a list.
template <typename Use>
void ForEachChunk(const std::vector<BYTE>& list, Use use) {
    std::size_t position = 0;
    while (position + ChunkHeaderBytes <= list.size()) {
        DWORD id = 0, size = 0;
        std::memcpy(&id, list.data() + position, sizeof id);
        std::memcpy(&size, list.data() + position + sizeof id, sizeof size);
        position += ChunkHeaderBytes;
        if (size > list.size() - position) return;
        use(id, list.data() + position, size);
        position += std::min<std::size_t>(PaddedSize(size), list.size() - position);
    }
}

void ReadMarkerTexts(const std::vector<BYTE>& list, DWORD rate, DWORD id, MarkerRow* marker) {
    ForEachChunk(list, [&](DWORD chunk, const BYTE* data, DWORD size) {
        DWORD owner = 0;
        if (size < sizeof owner) return;
        std::memcpy(&owner, data, sizeof owner);
        if (owner != id) return;
        if (chunk == NameChunk && size - sizeof owner <= LongestName) {
            const auto* text = reinterpret_cast<const char*>(data) + sizeof owner;
            marker->name = ToWide(TextFromOutside(std::string(text, strnlen(text, size - sizeof owner))));
        }
        if (chunk == RegionChunk && size >= 2 * sizeof(DWORD)) {
            DWORD length = 0;
            std::memcpy(&length, data + sizeof owner, sizeof length);
            marker->isRegion = true;
            marker->length = FromSamples(length, rate);
        }
    });
}

}  // namespace

std::string QvMetadata_MakeSidecarPath(const std::string& media, bool append) {
    return (append ? media : media.substr(0, ExtensionStart(media))) + ".qvl";
}

HRESULT QvMetadata_Write(const std::string& media, bool keepOldChunks, bool sideFile, DWORD sampleRate,
                         IQvSummaryInfo* summary) {
    return sideFile ? WriteSideFile(media, sampleRate, MarkersOf(summary), TextsOf(summary))
                    : WriteIntoMedia(media, keepOldChunks, sampleRate, MarkersOf(summary), TextsOf(summary));
}

HRESULT QvMetadata_WriteMasked(const std::string& media, bool sideFile, DWORD sampleRate, IQvSummaryInfo* summary,
                               DWORD mask) {
    const Markers markers = mask & QVMETADATA_MARKERS ? MarkersOf(summary) : Markers();
    const Texts texts = mask & QVMETADATA_TEXTS ? TextsOf(summary) : Texts();
    const bool writes = !markers.empty() || !texts.empty();
    const HRESULT hr = !writes    ? S_OK
                       : sideFile ? WriteSideFile(media, sampleRate, markers, texts)
                                  : WriteIntoMedia(media, false, sampleRate, markers, texts);
    if (FAILED(hr)) return hr;
    const std::string fresh = writes && sideFile ? QvMetadata_MakeSidecarPath(media, true) : "";
    for (const bool append : {false, true}) {
        const std::string old = QvMetadata_MakeSidecarPath(media, append);
        if (old != fresh && QvMetadata_IsSidecarOf(media, old)) DeleteFile(old.c_str());
    }
    return S_OK;
}

bool QvMetadata_IsSidecarOf(const std::string& media, const std::string& sideFile) {
    const UniqueFile file = OpenToRead(sideFile);
    DWORD size = 0;
    std::vector<BYTE> name;
    if (!file || FAILED(riff_FindChunkHeaderInRIFF(file.get(), OwnerChunk, &size, nullptr)) ||
        FAILED(ReadData(file.get(), std::min<DWORD>(size, LongestOwner), &name)) || name.empty())
        return false;
    const auto* text = reinterpret_cast<const char*>(name.data());
    return TextFromOutside(std::string(text, strnlen(text, name.size()))) == TextFromOutside(FileName(media));
}

HRESULT QvMetadata_ReadCuePoints(HANDLE file, DWORD sampleRate, std::vector<MarkerRow>* markers) {
    DWORD size = 0, count = 0;
    HRESULT hr = riff_FindChunkHeaderInRIFF(file, CueChunk, &size, nullptr);
    if (hr == QV_E_NOTFOUND) return S_OK;
    std::vector<BYTE> cues, list;
    if (SUCCEEDED(hr)) hr = ReadData(file, size, &cues);
    if (FAILED(hr)) return hr;
    if (cues.size() < sizeof count) return QV_E_READ;
    std::memcpy(&count, cues.data(), sizeof count);
    if (count > (cues.size() - sizeof count) / sizeof(CuePoint)) return QV_E_READ;
    if (SUCCEEDED(riff_FindListChunkFromStart(file, MarkerList, &size))) ReadData(file, size, &list);
    for (DWORD i = 0; i < count; ++i) {
        CuePoint cue;
        std::memcpy(&cue, cues.data() + sizeof count + i * sizeof cue, sizeof cue);
        MarkerRow marker;
        marker.start = FromSamples(cue.offset, sampleRate);
        ReadMarkerTexts(list, sampleRate, cue.id, &marker);
        markers->push_back(std::move(marker));
    }
    return S_OK;
}

HRESULT QvMetadata_ReadInfoList(HANDLE file, std::vector<TextRow>* texts) {
    if (!file || file == INVALID_HANDLE_VALUE) return QV_E_OPEN;
    DWORD size = 0;
    if (FAILED(riff_FindListChunkFromStart(file, TextList, &size))) return S_OK;
    const LONGLONG body = size;
    QVSUMMARY summary{};
    const HRESULT hr = QvSummary_Load(file, &summary, &body);
    for (LONG i = 0; SUCCEEDED(hr) && i < summary.count; ++i)
        if (summary.items[i].text && *summary.items[i].text)
            texts->push_back({summary.items[i].id, ToWide(TextFromOutside(summary.items[i].text))});
    QvSummary_Free(&summary);
    return hr;
}

HRESULT QvMetadata_SetOwner(const std::string& sideFile, const std::string& media) {
    if (sideFile.empty() || media.empty()) return E_FAIL;
    const UniqueFile file = OpenToWrite(sideFile, OPEN_EXISTING);
    if (!file) return LastFileError();
    const HRESULT hr = DeleteChunk(file.get(), OwnerChunk, false);
    return SUCCEEDED(hr) ? WriteOwner(file.get(), media) : hr;
}

HRESULT QvMetadata_RemoveMarkers(const std::string& media) {
    const UniqueFile file = OpenToWrite(media, OPEN_EXISTING);
    if (!file) return S_OK;
    const HRESULT hr = DeleteChunk(file.get(), CueChunk, false);
    return SUCCEEDED(hr) ? DeleteChunk(file.get(), MarkerList, true) : hr;
}

HRESULT QvMetadata_HasMarkers(const std::string& media) {
    const UniqueFile file = OpenToRead(media);
    DWORD size = 0;
    return file && SUCCEEDED(riff_FindChunkHeaderInRIFF(file.get(), CueChunk, &size, nullptr)) ? S_OK : QV_E_NOTFOUND;
}
