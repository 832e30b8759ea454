#include "app/conversion/script/script_file.h"

#include <algorithm>
#include <cstddef>
#include <cstring>

#include "app/conversion/errors.h"
#include "app/conversion/script/file_stream.h"
#include "app/conversion/script/record_reader.h"
#include "app/conversion/script/render_templates.h"
#include "app/conversion/script/riff_stream.h"
#include "app/conversion/script/script_templates.h"
#include "app/preferences.h"
#include "kernel/runtime/errors.h"
#include "kernel/runtime/path.h"
#include "kernel/runtime/registry.h"
#include "kernel/runtime/riff.h"
#include "platform/base/fault.h"
#include "platform/base/file.h"
#include "platform/base/memory.h"
#include "platform/base/replacement_file.h"
#include "platform/base/slow_work.h"
#include "platform/base/text.h"

namespace {

constexpr DWORD ScriptForm = FourCC("TRVX");
constexpr DWORD SettingsChunk = FourCC("SHDR");
constexpr DWORD TrackChunk = FourCC("TRCK");
constexpr DWORD AudioChunk = FourCC(" AUD");
constexpr DWORD EffectChunk = FourCC("TKFX");
constexpr DWORD FormatChunk = FourCC("RNDR");
constexpr DWORD MetadataChunk = FourCC("META");

constexpr DWORD AudioTrack = 2;
constexpr std::size_t LongestValue = 0xFFFE;  // in UTF-16 units: the file counts them in a word

#pragma pack(push, 1)
struct SettingsHeader {
    DWORD size = sizeof(SettingsHeader);
    DWORD version = 1;
    BYTE keepsFormat = 0;
    BYTE usesSourceFolder = 0;
    BYTE keepsName = 0;
    BYTE keepsSubFolders = 0;
    DWORD folderLength = 0;  ///< of the two texts behind: in bytes here, yet as many UTF-16 units are stored
    DWORD textLength = 0;
    BYTE reserved[12]{};
};
struct EffectHeader {
    DWORD size = sizeof(EffectHeader);
    char name[MAX_PATH]{};
    DWORD recordSize = 0;
};
struct FormatHeader {
    CLSID format;
    DWORD settingsSize;
};
struct ValueHeader {
    BYTE isEnabled;
    DWORD id;
    WORD length;  ///< with the terminator
};
#pragma pack(pop)
static_assert(sizeof(SettingsHeader) == 32 && sizeof(EffectHeader) == 268 && sizeof(ValueHeader) == 7);

using Bytes = std::vector<BYTE>;

void Append(Bytes& bytes, const void* data, std::size_t size) {
    const auto* from = static_cast<const BYTE*>(data);
    bytes.insert(bytes.end(), from, from + size);
}
void AppendUnits(Bytes& bytes, const std::u16string& text) { Append(bytes, text.data(), text.size() * sizeof(WCHAR)); }

// ---- Writing

HRESULT WriteChunk(IStream* stream, DWORD id, const Bytes& data) {
    const auto size = static_cast<DWORD>(data.size());
    const HRESULT hr = RiffStream_WriteChunkHeader(stream, id, size);
    return FAILED(hr) ? hr : RiffStream_Write(stream, data.data(), size);
}

HRESULT WriteSettings(OutputSettings& output, IStream* stream) {
    std::string& folder = output.destinationFolder;
    if (!folder.empty() && !folder.ends_with('\\')) folder += '\\';
    if (IsPathTooLong(folder) || output.appendedText.size() >= MAX_PATH) return QV_E_FILENAME;
    SettingsHeader header;
    header.keepsFormat = output.keepsFormat;
    header.usesSourceFolder = output.usesSourceFolder;
    header.keepsName = output.keepsName;
    header.keepsSubFolders = output.keepsSubFolders;
    header.folderLength = static_cast<DWORD>(folder.size() + 1);
    header.textLength = static_cast<DWORD>(output.appendedText.size() + 1);
    Bytes data;
    Append(data, &header, sizeof header);
    for (const std::string& text : {folder, output.appendedText}) {
        std::u16string field = ToWide(text);
        field.resize(text.size() + 1);
        AppendUnits(data, field);
    }
    return WriteChunk(stream, SettingsChunk, data);
}

HRESULT WriteEffect(const FxChainEntry& entry, IStream* stream) {
    Bytes record, data;
    if (const HRESULT hr = FxChainEntry_Save(entry, &record); FAILED(hr)) return hr;
    if (record.empty()) return E_UNEXPECTED;
    EffectHeader header;
    entry.name.copy(header.name, CutAtCharacter(entry.name, MAX_PATH - 1));
    header.recordSize = static_cast<DWORD>(record.size());
    Append(data, &header, sizeof header);
    Append(data, record.data(), record.size());
    return WriteChunk(stream, EffectChunk, data);
}

HRESULT WriteEffects(const FxChain& chain, IStream* stream, bool writePlugins) {
    const DWORD track[]{3 * sizeof(DWORD), AudioTrack, 0};
    const std::size_t count = writePlugins ? chain.entries.size() + chain.missing.size() : 0;
    const DWORD audio[]{sizeof(DWORD), static_cast<DWORD>(count)};
    HRESULT hr = RiffStream_WriteChunkHeader(stream, TrackChunk, sizeof track);
    if (SUCCEEDED(hr)) hr = RiffStream_Write(stream, track, sizeof track);
    if (SUCCEEDED(hr)) hr = RiffStream_WriteChunkHeader(stream, AudioChunk, sizeof audio);
    if (SUCCEEDED(hr)) hr = RiffStream_Write(stream, audio, sizeof audio);
    auto entry = chain.entries.begin();
    auto missing = chain.missing.begin();
    for (std::size_t place = 0; place < count && SUCCEEDED(hr); ++place) {
        const bool isMissing = missing != chain.missing.end() && missing->place == place;
        hr = isMissing ? WriteChunk(stream, EffectChunk, (missing++)->chunk) : WriteEffect(*entry++, stream);
    }
    return hr;
}

HRESULT ApplyTemplate(IQvRenderFileClass& renderer, std::string& name) {
    if (SUCCEEDED(program.fileIO->ApplyTemplate(&renderer, name.c_str(), nullptr))) return S_OK;
    // The script's file has what may be the only copy.
    if (Render_HasTemplate(program.fileIO, &renderer, name)) return QV_E_READ;
    WCHAR first[MAX_PATH]{};
    HRESULT hr = renderer.SelectTemplate(0);
    if (SUCCEEDED(hr)) hr = renderer.TemplateName(0, first, MAX_PATH);
    if (SUCCEEDED(hr)) name = FromWide(first);
    return hr;
}

HRESULT WriteFormat(OutputSettings& output, IStream* stream) {
    ComPtr<IQvRenderFileClass> renderer;
    HRESULT hr = program.fileIO->GetRendererClassByID(renderer.Out(), output.format);
    if (FAILED(hr)) return hr;
    const ManagerLock lock(program.fileIO);
    hr = Render_DescribeUsualSource(program.fileIO, renderer.Get());
    if (SUCCEEDED(hr)) hr = ApplyTemplate(*renderer.Get(), output.templateName);

    ComPtr<IStream> settings;
    ULONGLONG size = 0;
    if (SUCCEEDED(hr)) hr = CreateStreamOnHGlobal(nullptr, TRUE, settings.Out());
    if (SUCCEEDED(hr)) hr = renderer->SaveSettings(settings.Get(), TRUE);
    if (SUCCEEDED(hr)) hr = settings->Seek(0, STREAM_SEEK_END, &size);
    if (FAILED(hr)) return hr;
    const FormatHeader header{output.format, static_cast<DWORD>(size)};
    Bytes data(sizeof header + size);
    std::memcpy(data.data(), &header, sizeof header);
    settings->Seek(0, STREAM_SEEK_SET, nullptr);
    hr = RiffStream_Read(settings.Get(), data.data() + sizeof header, header.settingsSize);
    return FAILED(hr) ? hr : WriteChunk(stream, FormatChunk, data);
}

HRESULT WriteMetadata(const MetadataFields& fields, IStream* stream) {
    const auto count = static_cast<DWORD>(fields.size());
    Bytes data;
    Append(data, &count, sizeof count);
    for (const MetadataField& field : fields) {
        std::u16string value = ToWide(field.value).substr(0, LongestValue);
        value += u'\0';
        const ValueHeader header{field.isEnabled, field.id, static_cast<WORD>(value.size())};
        Append(data, &header, sizeof header);
        AppendUnits(data, value);
    }
    return WriteChunk(stream, MetadataChunk, data);
}

// ---- Reading

/// The data of a chunk that was found. The stream then stands on its header again, from where the next one is sought.
HRESULT ReadFoundChunk(IStream* stream, DWORD size, Bytes* data) {
    const LONGLONG start = RiffStream_ChunkStart(stream);
    data->resize(size);
    const HRESULT hr = RiffStream_Read(stream, data->data(), size);
    return FAILED(hr) ? hr : stream->Seek(start, STREAM_SEEK_SET, nullptr);
}

HRESULT ReadChunk(IStream* stream, DWORD id, Bytes* data) {
    DWORD size = 0;
    const HRESULT hr = RiffStream_FindChunk(stream, id, &size);
    return hr == S_OK ? ReadFoundChunk(stream, size, data) : hr;
}

HRESULT ReadNextChunk(IStream* stream, DWORD id, Bytes* data) {
    DWORD size = 0;
    const HRESULT hr = RiffStream_FindNextChunk(stream, id, &size);
    return hr == S_OK ? ReadFoundChunk(stream, size, data) : hr;
}

/// So many UTF-16 units, of which those up to a terminator count.
bool GetUnits(RecordReader& reader, std::size_t length, std::string* text) {
    if (length > reader.Left() / sizeof(WCHAR)) return false;
    std::u16string units(length, u'\0');
    reader.Get(units.data(), length * sizeof(WCHAR));
    units.resize(std::min(units.find(u'\0'), length));
    *text = FromWide(units);
    return true;
}

bool HasRoot(const std::string& folder) {
    char root[MAX_PATH_UTF8];
    const LONG length = QvGetRootPathFromFilePath(folder.c_str(), root, sizeof root);
    return length > 1 && (root[0] == '\\' || root[1] == ':');
}

/// Whether results can go to a folder below `home`, or it can be made there.
bool IsOpenToUser(std::string folder, const std::string& home) {
    while (folder.size() > home.size() && !IsFolder(folder)) folder.resize(folder.rfind('\\'));
    return !(GetFileAttributes(folder.c_str()) & FILE_ATTRIBUTE_READONLY);
}

/// Scripts come from people whose home has another name, and from homes that had one: what they name in a home that
/// isn't there, or where only somebody else may write, lies in the user's own.
std::string InOwnHome(const std::string& folder) {
    std::string home = HomeFolder();
    if (home.ends_with('\\')) home.pop_back();
    const std::size_t start = home.rfind('\\') + 1, end = std::min(folder.find('\\', start), folder.size());
    const std::string other = folder.substr(0, end), own = home + folder.substr(end);
    const bool isHome =
        start > std::string_view("C:\\").size() && end > start && other.starts_with(home.substr(0, start));
    if (!isHome || IsPathTooLong(own)) return folder;
    // What belongs to nobody is meant for all, and who may not write there has to hear of it.
    const auto staysThere = [folder, other] { return IsFolderOfSystem(other) || IsOpenToUser(folder, other); };
    return AskSlowDisk(LongestDiskAnswer, staysThere) == false ? own : folder;
}

HRESULT ReadSettings(OutputSettings& output, const Bytes& data) {
    RecordReader reader(data.data(), data.size());
    SettingsHeader header;
    if (!reader.Get(&header, sizeof header)) return QV_E_READ;
    if (header.version != 1 || header.size != sizeof header) return E_INVALIDARG;
    std::string folder, text;
    if (!GetUnits(reader, header.folderLength, &folder) || !GetUnits(reader, header.textLength, &text))
        return QV_E_READ;
    if (IsPathTooLong(folder) || text.size() >= MAX_PATH) return QV_E_FILENAME;
    output.keepsFormat = header.keepsFormat != 0;
    output.usesSourceFolder = header.usesSourceFolder != 0;
    output.keepsName = header.keepsName != 0;
    output.keepsSubFolders = header.keepsSubFolders != 0;
    output.destinationFolder = HasRoot(folder) ? InOwnHome(folder) : "";
    output.appendedText = text;
    return S_OK;
}

HRESULT ReadEffect(FxChain& chain, Bytes data) {
    RecordReader reader(data.data(), data.size());
    EffectHeader header;
    if (!reader.Get(&header, sizeof header)) return QV_E_READ;
    // Some scripts of ours don't count the last field.
    if (header.size != sizeof header && header.size != offsetof(EffectHeader, recordSize)) return E_INVALIDARG;
    if (header.recordSize > reader.Left()) return QV_E_READ;
    FxChainEntry entry;
    entry.name = TextFromOutside({header.name, strnlen(header.name, sizeof header.name)});
    std::string registeredName;
    const HRESULT hr = FxChainEntry_Load(&entry, reader.Rest(), header.recordSize, &registeredName);
    const std::string name = registeredName.empty() ? entry.name : registeredName;
    if (FAILED(hr)) {
        QvErrorHandler_DetailsAddString(QV_E_NOPLUGIN, "The plug-in '%s' could not be loaded.", name.c_str());
        chain.missing.push_back({chain.entries.size() + chain.missing.size(), std::move(data)});
        return S_OK;
    }
    if (hr != S_OK) {
        QvErrorHandler_DetailsAddString(
            hr, "The user preset for Plug-in '%s' could not be loaded.  The default settings have been restored.",
            name.c_str());
        entry.name.clear();  // of the preset that it had
    }
    chain.entries.push_back(std::move(entry));
    return S_OK;
}

/// From the settings' header on.
HRESULT ReadEffects(FxChain& chain, IStream* stream) {
    Bytes data;
    HRESULT hr = ReadNextChunk(stream, TrackChunk, &data);
    if (hr == S_OK) hr = ReadNextChunk(stream, AudioChunk, &data);
    if (hr != S_OK) return hr;
    DWORD audio[2]{};
    if (!RecordReader(data.data(), data.size()).Get(audio, sizeof audio)) return QV_E_READ;
    FxChain_Clear(&chain);
    for (DWORD left = std::min<DWORD>(audio[1], FXCHAIN_MAXIMUM); left > 0; --left) {
        hr = ReadNextChunk(stream, EffectChunk, &data);
        if (hr == S_OK) hr = ReadEffect(chain, std::move(data));
        if (hr != S_OK) return hr;
    }
    return S_OK;
}

HRESULT ReadMetadata(MetadataFields& fields, const Bytes& data) {
    RecordReader reader(data.data(), data.size());
    DWORD count = 0;
    if (!reader.Get(&count, sizeof count)) return QV_E_READ;
    for (; count > 0; --count) {
        ValueHeader header;
        std::string value;
        if (!reader.Get(&header, sizeof header) || !GetUnits(reader, header.length, &value)) return QV_E_READ;
        const auto field = std::ranges::find(fields, DWORD{header.id}, &MetadataField::id);
        if (field == fields.end()) continue;
        MetaField_SetValue(*field, value);
        field->isEnabled = header.isEnabled != 0;
    }
    return S_OK;
}

HRESULT ReadFormat(OutputSettings& output, const Bytes& data) {
    RecordReader reader(data.data(), data.size());
    FormatHeader header;
    if (!reader.Get(&header, sizeof header) || header.settingsSize > reader.Left()) return QV_E_READ;
    ComPtr<IQvRenderFileClass> renderer;
    ComPtr<IStream> settings;
    if (FAILED(program.fileIO->GetRendererClassByID(renderer.Out(), header.format))) return CONVERT_E_NOFORMAT;
    HRESULT hr = CreateStreamOnHGlobal(nullptr, TRUE, settings.Out());
    if (SUCCEEDED(hr)) hr = RiffStream_Write(settings.Get(), reader.Rest(), header.settingsSize);
    if (SUCCEEDED(hr)) hr = settings->Seek(0, STREAM_SEEK_SET, nullptr);
    if (FAILED(hr)) return hr;
    const ManagerLock lock(program.fileIO);
    hr = Render_DescribeUsualSource(program.fileIO, renderer.Get());
    if (SUCCEEDED(hr)) hr = renderer->LoadSettings(settings.Get());
    if (SUCCEEDED(hr)) hr = Script_KeepTemplate(*renderer.Get(), &output.templateName);
    if (FAILED(hr)) return hr;
    output.format = header.format;
    QvGuidToString(&output.format, preferences.outputFormat, sizeof preferences.outputFormat);
    Prefs_SetText(preferences.outputTemplate, output.templateName);
    return S_OK;
}

}  // namespace

HRESULT Script_Write(ScriptDocument* script, IStream* stream, BOOL writePlugins) {
    HRESULT hr = RiffStream_WriteFormHeader(stream, ScriptForm, 0);
    if (SUCCEEDED(hr)) hr = WriteSettings(script->output, stream);
    if (SUCCEEDED(hr)) hr = WriteEffects(script->effects, stream, writePlugins != FALSE);
    Script_RestoreTemplate(*script);
    if (SUCCEEDED(hr)) hr = WriteFormat(script->output, stream);
    return FAILED(hr) ? hr : WriteMetadata(script->metadata, stream);
}

HRESULT Script_Read(ScriptDocument* script, IStream* stream, BOOL readPlugins) {
    DWORD formType = 0, formSize = 0;
    HRESULT hr = RiffStream_ReadFormHeader(stream, &formType, &formSize);
    if (FAILED(hr)) return hr;
    if (formType != ScriptForm) return QV_E_READ;
    Bytes data, format, metadata;
    hr = ReadChunk(stream, SettingsChunk, &data);
    if (hr != S_OK) return hr;
    hr = ReadSettings(script->output, data);
    if (SUCCEEDED(hr) && readPlugins) hr = ReadEffects(script->effects, stream);
    if (SUCCEEDED(hr)) hr = ReadChunk(stream, FormatChunk, &format);
    if (SUCCEEDED(hr)) hr = ReadChunk(stream, MetadataChunk, &metadata);
    if (FAILED(hr)) return hr;

    CLSID fieldsOf = script->output.format;
    if (format.size() >= sizeof fieldsOf) std::memcpy(&fieldsOf, format.data(), sizeof fieldsOf);
    script->metadata.clear();
    hr = MetaField_BuildList(script->metadata, fieldsOf);
    if (SUCCEEDED(hr) && !metadata.empty()) hr = ReadMetadata(script->metadata, metadata);
    // Last, since it reaches beyond the document.
    return FAILED(hr) || format.empty() ? hr : ReadFormat(script->output, format);
}

BOOL Script_IsScriptFile(LPCSTR path) {
    const UniqueFile file(CreateFile(path, GENERIC_READ, FILE_SHARE_READ, nullptr, OPEN_EXISTING, 0, nullptr));
    DWORD size = 0, formType = 0;
    return file && SUCCEEDED(riff_ReadFileID(file.get(), &size, &formType)) && formType == ScriptForm;
}

HRESULT Script_WriteFile(ScriptDocument* script, const std::string& path) {
    ComPtr<IStream> stream;
    HGLOBAL block = nullptr;
    HRESULT hr = CreateStreamOnHGlobal(nullptr, TRUE, stream.Out());
    if (SUCCEEDED(hr)) hr = guarded("Save script", [&] { return Script_Write(script, stream.Get(), TRUE); });
    if (SUCCEEDED(hr)) hr = GetHGlobalFromStream(stream.Get(), &block);
    if (FAILED(hr)) return hr;
    ReplacementFile file(path);
    if (!file) return FileFailure(QV_E_WRITE);
    const auto size = static_cast<DWORD>(GlobalSize(block));
    if (!WriteFile(file.get(), GlobalLock(block), size, nullptr, nullptr) || !file.Commit())
        return GetLastError() == ERROR_INVALID_NAME ? QV_E_FILENAME : FileFailure(QV_E_WRITE);
    return S_OK;
}

HRESULT Script_ReadFile(ScriptDocument* script, const std::string& path) {
    const auto stream = ComPtr<FileStream>::Adopt(FileStream_Create());
    if (FAILED(stream->Open(path, true))) return QV_E_OPEN;
    return guarded("Open script", [&] { return Script_Read(script, stream.Get(), TRUE); });
}
