#include "app/conversion/script/metadata.h"

#include <algorithm>
#include <array>
#include <iterator>

#include "app/conversion/script/script_document.h"
#include "app/program_texts.h"
#include "kernel/fileio/contract/row_reader.h"
#include "platform/base/text.h"

namespace {

constexpr DWORD UsualLength = 1024;
constexpr LONG LongestText = 0x8000;
constexpr int ValueColumn = 1;
constexpr DWORD SoftwareId = FourCC("ISFT");

/// In the order of their texts.
constexpr DWORD KnownFields[] = {
    FourCC("INAM"), FourCC("IENG"), FourCC("ICOP"), FourCC("IART"), FourCC("ISRC"), FourCC("TRCK"), FourCC("ICRD"),
    FourCC("ICMT"), FourCC("IGNR"), FourCC("ISBJ"), FourCC("TORG"), FourCC("LOCA"), FourCC("TURL"), FourCC("IARL"),
    FourCC("ICMS"), FourCC("ICRP"), FourCC("IDIM"), FourCC("IDIT"), FourCC("IDPI"), FourCC("IKEY"), FourCC("ILGT"),
    FourCC("IMED"), FourCC("IPLT"), FourCC("IPRD"), FourCC("ISFT"), FourCC("ISHP"), FourCC("ISMP"), FourCC("ISRF"),
    FourCC("ITCH"), FourCC("TLEN"), FourCC("DISP"), FourCC("TVER"),
};

constexpr DWORD UsualFields[] = {FourCC("INAM"), FourCC("IART"), FourCC("ISRC"), FourCC("TRCK"),
                                 FourCC("ICOP"), FourCC("ICRD"), FourCC("IENG"), FourCC("ICMT")};

void AddField(MetadataFields& fields, DWORD id, DWORD maximumLength) {
    fields.push_back({false, id, maximumLength, MetaField_GetName(id), {}});
}

bool AddFieldsOfClass(MetadataFields& fields, REFCLSID rendererClass) {
    ComPtr<IQvRenderFileClass> renderer;
    if (!program.fileIO || FAILED(program.fileIO->GetRendererClassByID(renderer.Out(), rendererClass))) return false;
    const auto fieldEnum = renderer.As<IQvSummaryFieldEnum>();
    if (!fieldEnum) return false;
    fieldEnum->Reset();
    DWORD id = 0, maximumLength = 0;
    HRESULT hr = S_OK;
    while ((hr = fieldEnum->Next(&id, &maximumLength)) == S_OK) AddField(fields, id, maximumLength);
    return SUCCEEDED(hr);
}

HRESULT WriteTextRows(const std::vector<TextRow>& rows, IStream** stream) {
    const HRESULT hr = CreateStreamOnHGlobal(nullptr, TRUE, stream);
    if (FAILED(hr)) return hr;
    const auto write = [&](const void* data, std::size_t bytes) {
        (*stream)->Write(data, static_cast<ULONG>(bytes), nullptr);
    };
    const QVROWS_HEADER header{.rows = static_cast<DWORD>(rows.size())};
    write(&header, sizeof header);
    for (const TextRow& row : rows) {
        const std::size_t bytes = (row.text.size() + 1) * sizeof(WCHAR);
        const QVTEXT_ITEM item{sizeof item, row.id, static_cast<DWORD>(bytes)};
        write(&item, sizeof item);
        write(row.text.c_str(), bytes);
    }
    return (*stream)->Seek(0, STREAM_SEEK_SET, nullptr);
}

void CopyText(const std::string& text, LPWSTR out, LONG size) { lstrcpynW(out, ToWide(text).c_str(), size); }

class SummaryOverlay final : public ComObject<IQvSummaryInfo> {
public:
    SummaryOverlay(IQvSummaryInfo* source, const MetadataFields& fields) : source_(source), fields_(fields) {}

    HRESULT GetMarkers(IStream** rows) override { return source_ ? source_->GetMarkers(rows) : E_FAIL; }
    HRESULT GetCommands(IStream** rows) override { return source_ ? source_->GetCommands(rows) : E_FAIL; }
    HRESULT GetThirdList(IStream** rows) override { return source_ ? source_->GetThirdList(rows) : E_FAIL; }

    HRESULT GetText(DWORD id, LPWSTR out, LONG size) override {
        if (size <= 0) return E_INVALIDARG;
        if (id == SoftwareId) {
            CopyText(ProgramText(TEXT_PROGRAMNAME), out, size);
            return S_OK;
        }
        *out = 0;
        const HRESULT hr = source_ ? source_->GetText(id, out, size) : E_FAIL;
        const auto field = std::find_if(fields_.begin(), fields_.end(), [&](const auto& f) { return f.id == id; });
        const bool hasSourceText = SUCCEEDED(hr) && *out;
        if (field == fields_.end() || (hasSourceText && !field->isEnabled)) return hr;
        CopyText(field->value, out, size);
        return S_OK;
    }

    HRESULT GetTextItems(IStream** rows) override {
        std::lock_guard guard(lock_);
        if (!rows_) {
            const HRESULT hr = WriteTextRows(MergedRows(), rows_.Out());
            if (FAILED(hr)) return source_ ? source_->GetTextItems(rows) : S_FALSE;
        }
        *rows = ComPtr(rows_).Detach();
        return S_OK;
    }

private:
    void* FindInterface(REFIID iid) override { return ComObject::FindInterface(iid); }

    /// A writer reaches the source's further interfaces through the overlay.
    HRESULT QueryInterface(REFIID iid, void** object) override {
        const HRESULT hr = ComObject::QueryInterface(iid, object);
        return hr == E_NOINTERFACE && source_ ? source_->QueryInterface(iid, object) : hr;
    }

    std::vector<TextRow> MergedRows() {
        std::vector<TextRow> rows;
        ComPtr<IStream> source;
        if (source_ && SUCCEEDED(source_->GetTextItems(source.Out())) && source) rows = ReadTextRows(source.Get());
        for (const MetadataField& field : fields_) {
            const auto hasId = [&](const TextRow& row) { return row.id == field.id; };
            if (!field.isEnabled && std::ranges::any_of(rows, hasId)) continue;
            std::erase_if(rows, hasId);
            if (field.value.empty()) continue;
            // Sources needn't list all that they tell.
            std::u16string text(LongestText, u'\0');
            GetText(field.id, text.data(), LongestText);
            rows.push_back({field.id, text.c_str()});
        }
        for (TextRow& row : rows)
            if (row.id == SoftwareId) row.text = ToWide(ProgramText(TEXT_PROGRAMNAME));
        return rows;
    }

    ComPtr<IQvSummaryInfo> source_;
    const MetadataFields fields_;
    Lock lock_;
    ComPtr<IStream> rows_;  ///< made on first demand
};

}  // namespace

std::string MetaField_GetName(DWORD id) {
    const auto* found = std::find(std::begin(KnownFields), std::end(KnownFields), id);
    if (found == std::end(KnownFields)) return ProgramText(TEXT_UNKNOWNFIELD);
    return ProgramText(TEXT_FIRSTFIELD + static_cast<UINT>(found - KnownFields));
}

void MetaField_SetValue(MetadataField& field, const std::string& text) {
    field.value = text.substr(0, CutAtCharacter(text, field.maximumLength ? field.maximumLength - 1 : 0));
}

HRESULT MetaField_BuildList(MetadataFields& fields, REFCLSID rendererClass) {
    if (AddFieldsOfClass(fields, rendererClass)) return S_OK;
    for (const DWORD id : UsualFields) AddField(fields, id, UsualLength);
    return S_OK;
}

void MetaField_CopyValues(MetadataFields& fields, const MetadataField& old) {
    for (MetadataField& field : fields) {
        if (field.id != old.id) continue;
        MetaField_SetValue(field, old.value);
        field.isEnabled = old.isEnabled;
    }
}

bool MetaField_CanEditCell(int column) { return column == ValueColumn; }

int MetaField_SetCellText(MetadataFields& fields, int row, int column, const std::string& text) {
    if (!MetaField_CanEditCell(column) || row < 0 || static_cast<std::size_t>(row) >= fields.size()) return 0;
    MetadataField& field = fields[static_cast<std::size_t>(row)];
    const bool wasEmpty = field.value.empty();
    MetaField_SetValue(field, text);
    if (wasEmpty == text.empty()) return 1;
    // A text that is taken back leaves the files their own: an enabled empty one would clear them all.
    field.isEnabled = wasEmpty;
    return 2;
}

HRESULT Script_RebuildMetadataFields(REFCLSID rendererClass, bool reset) {
    if (!program.script) return E_FAIL;
    MetadataFields fields;
    const HRESULT hr = MetaField_BuildList(fields, rendererClass);
    MetadataFields& others = program.script->otherMetadata;
    std::ranges::move(program.script->metadata, std::back_inserter(others));
    if (reset) others.clear();
    for (const MetadataField& old : others) MetaField_CopyValues(fields, old);
    std::erase_if(others, [&](const MetadataField& old) {
        return std::ranges::find(fields, old.id, &MetadataField::id) != fields.end();
    });
    program.script->metadata = std::move(fields);
    NoteChange(0, SCRIPTCHANGE_METADATA);
    return hr;
}

IQvSummaryInfo* SummaryOverlay_Create(IQvSummaryInfo* source, const MetadataFields& fields) {
    return new SummaryOverlay(source, fields);
}
