#include "kernel/fxchain/chain_stream.h"

#include <algorithm>

#include "kernel/fxchain/chain_graph.h"
#include "kernel/fxchain/graph_persistence.h"
#include "kernel/fxchain/streams.h"
#include "kernel/runtime/errors.h"
#include "kernel/runtime/strings.h"
#include "platform/base/text.h"
#include "platform/com/persist.h"

// The stored form of a chain.

namespace {

constexpr GUID Marker{0x3873D131, 0x2D0F, 0x11D3, {0x87, 0xC0, 0x00, 0xC0, 0x4F, 0x8E, 0xF3, 0x5F}};
constexpr HRESULT SettingsNotLoaded = 0x0004E009;  // a success: the effect has its defaults
constexpr DWORD VersionWithPresets = 1;
constexpr std::size_t LongestChainName = 255;
constexpr std::size_t LongestFilterName = 127;
constexpr UINT PlugInFailedText = 4286;
constexpr UINT SettingsFailedText = 4289;

DWORD TextBytes(std::u16string_view text) { return static_cast<DWORD>((text.size() + 1) * sizeof(WCHAR)); }

/// Writes fields one after the other; the first failure ends it.
class ChainWriter {
public:
    explicit ChainWriter(IStream& stream) : stream_(stream) {}

    template <typename Field>
    void Put(const Field& field) {
        PutBytes(&field, sizeof field);
    }
    void PutBytes(const void* data, std::size_t bytes) {
        ULONG written = 0;
        if (FAILED(result_) || bytes == 0) return;
        result_ = stream_.Write(data, static_cast<ULONG>(bytes), &written);
        if (SUCCEEDED(result_) && written != bytes) result_ = QV_E_WRITE;
    }
    void PutText(const std::u16string& text) {
        Put(TextBytes(text));
        PutBytes(text.c_str(), TextBytes(text));
    }
    void Fail(HRESULT hr) {
        if (SUCCEEDED(result_)) result_ = hr;
    }
    HRESULT Result() const { return result_; }

private:
    IStream& stream_;
    HRESULT result_ = S_OK;
};

ULONGLONG SettingsSize(const ChainNode& node) {
    ULONGLONG size = 0;
    if (node.Persistence()) node.Persistence()->GetSizeMax(&size);
    return size & 0xFFFFFFFF;
}

void PutNode(ChainWriter& writer, const ChainNode& node) {
    std::vector<BYTE> settings;
    if (const HRESULT hr = SaveToBytes(*node.Persistence(), TRUE, &settings); FAILED(hr)) writer.Fail(hr);
    // Effects may write less than they announce, and old ones write more.
    settings.resize(std::max<std::size_t>(settings.size(), SettingsSize(node)));
    CLSID clsid{};
    node.Persistence()->GetClassID(&clsid);
    writer.PutText(node.FilterName());
    writer.Put(clsid);
    writer.Put(static_cast<DWORD>(settings.size()));
    writer.PutBytes(settings.data(), settings.size());
    writer.Put(node.CurrentPreset());
}

/// The class may be installed under one of its other ids.
HRESULT CreateEffect(CLSID clsid, ComPtr<IPersistStream>& effect) {
    const auto create = [&](const CLSID& id) {
        ResetFloatingPoint();
        return MakeEffect(id, IID_IPersistStream, effect.OutVoid());
    };
    HRESULT hr = create(clsid);
    if (effect) return S_OK;
    const CLSID asStored = clsid;
    NormaliseEffectClass(&clsid);
    if (clsid != asStored) hr = create(clsid);
    if (!effect && QvGraph_MapFxGUID_OriginalToCorradaVideo(&clsid) == S_OK) hr = create(clsid);
    if (!effect && QvGraph_MapFxGUID_CorradaVideoToOriginal(&clsid) == S_OK) hr = create(clsid);
    return effect ? S_OK : FAILED(hr) ? hr : E_NOINTERFACE;
}

}  // namespace

ChainReader::ChainReader(IStream& stream) : stream_(stream) {
    const ULONGLONG start = Position();
    result_ = stream.Seek(0, STREAM_SEEK_END, &end_);
    if (SUCCEEDED(result_)) result_ = stream.Seek(static_cast<LONGLONG>(start), STREAM_SEEK_SET, nullptr);
}

void ChainReader::GetBytes(void* data, ULONG bytes) {
    ULONG read = 0;
    if (FAILED(result_) || bytes == 0) return;
    const HRESULT hr = bytes <= Left() ? stream_.Read(data, bytes, &read) : S_FALSE;
    if (FAILED(hr) || read != bytes) result_ = QV_E_FORMAT;
}

std::u16string ChainReader::GetText(DWORD bytes, std::size_t longest) {
    if (bytes > Left()) result_ = QV_E_FORMAT;
    if (FAILED(result_)) return {};
    const ULONGLONG end = Position() + bytes;
    std::u16string text(std::min<std::size_t>(bytes / sizeof(WCHAR), longest), u'\0');
    GetBytes(text.data(), static_cast<ULONG>(text.size() * sizeof(WCHAR)));
    GoTo(end);
    text.resize(std::min(text.size(), text.find(u'\0')));
    const bool endsInside = !text.empty() && (text.back() & 0xFC00) == 0xD800;
    if (endsInside) text.pop_back();
    return text;
}

ULONGLONG ChainReader::Position() const {
    ULONGLONG position = 0;
    stream_.Seek(0, STREAM_SEEK_CUR, &position);
    return position;
}

ULONGLONG ChainReader::Left() const {
    const ULONGLONG position = Position();
    return end_ - std::min(position, end_);
}

void ChainReader::GoTo(ULONGLONG position) {
    if (FAILED(result_)) return;
    if (position > end_ || FAILED(stream_.Seek(static_cast<LONGLONG>(position), STREAM_SEEK_SET, nullptr)))
        result_ = QV_E_FORMAT;
}

// Saving

HRESULT ChainGraph::GetSizeMax(ULONGLONG* size) {
    if (!size) return E_POINTER;
    *size = 68 + 2 * name_.size();
    if (version_ == VersionWithPresets) {
        *size += 8;
        for (int id = 0; id < ChainPresetCount; ++id) *size += 12 + 2 * ChainPresetName(id).size();
    }
    for (const auto& entry : entries_)
        *size += 20 + 30 + 2 * entry->node->FilterName().size() + SettingsSize(*entry->node.Get());
    return S_OK;
}

HRESULT ChainGraph::Save(IStream* stream, BOOL) {
    if (!stream) return E_POINTER;
    ChainWriter writer(*stream);
    writer.Put(version_);
    writer.Put(Marker);
    writer.PutText(name_);
    writer.Put(duration_);
    writer.Put(input_.value_or(WAVEFORMATEX{}));
    writer.Put(deliveryFlags_);
    writer.Put(static_cast<int>(entries_.size()));
    writer.Put(maximum_);
    for (const auto& entry : entries_) {
        writer.Put(entry->classId);
        writer.Put(static_cast<DWORD>(entry->wrapper->IsBypassed() == S_OK));
        PutNode(writer, *entry->node.Get());
    }
    writer.Put(isAllBypassed_);
    if (version_ != VersionWithPresets) return writer.Result();
    writer.Put(ChainPresetCount);
    writer.Put(currentPreset_);
    for (int id = 0; id < ChainPresetCount; ++id) {
        const std::u16string name = ChainPresetName(id);
        writer.Put(id);
        writer.Put(static_cast<DWORD>(name.size() * sizeof(WCHAR)));
        writer.PutBytes(name.data(), name.size() * sizeof(WCHAR));
        writer.Put(DWORD{0});
    }
    return writer.Result();
}

// Loading

namespace {

/// What stands before the effects.
struct ChainHeader {
    DWORD version;
    bool hasBypass;  ///< old writers didn't store which effects are passed round
    std::u16string name;
    LONGLONG duration;
    WAVEFORMATEX format;
    DWORD deliveryFlags;
    int count;
    int maximum;

    explicit ChainHeader(ChainReader& reader) {
        version = reader.Get<DWORD>();
        const ULONGLONG afterVersion = reader.Position();
        hasBypass = reader.Get<GUID>() == Marker;
        if (!hasBypass) reader.GoTo(afterVersion);
        name = reader.GetText(reader.Get<DWORD>(), LongestChainName);
        duration = reader.Get<LONGLONG>();
        format = reader.Get<WAVEFORMATEX>();
        deliveryFlags = reader.Get<DWORD>();
        count = reader.Get<int>();
        maximum = std::max(reader.Get<int>(), -1);
    }
    /// A chain that never got a format stores an empty one.
    bool HasFormat() const { return format.wFormatTag != 0; }
};

/// The presets of a chain are always the same today.
void SkipPresets(ChainReader& reader) {
    const int count = reader.Get<int>();
    reader.Get<int>();
    for (int i = 0; i < count && SUCCEEDED(reader.Result()); ++i) {
        reader.Get<int>();
        reader.Skip(reader.Get<DWORD>());
        reader.Skip(reader.Get<DWORD>());
    }
}

}  // namespace

HRESULT ChainGraph::Load(IStream* stream) {
    if (!stream) return E_POINTER;
    const Change change(*this);
    RemoveEntries();
    ChainReader reader(*stream);
    const ChainHeader header(reader);
    if (FAILED(reader.Result())) return reader.Result();
    if (header.HasFormat() && !IsPlainSound(header.format)) return QV_E_FORMAT;

    HRESULT result = S_OK;
    for (int i = 0; i < header.count && SUCCEEDED(reader.Result()); ++i) {
        const HRESULT hr = LoadEntry(reader, header.hasBypass);
        if (SUCCEEDED(result)) result = hr;
    }
    if (SUCCEEDED(result) || !failsOnLoadError_) {
        isAllBypassed_ = reader.Get<BOOL>();
        if (header.version == VersionWithPresets) SkipPresets(reader);
        result = reader.Result();
    }
    if (FAILED(result)) {
        RemoveEntries();
        return result;
    }
    version_ = header.version;
    name_ = header.name;
    duration_ = header.duration;
    deliveryFlags_ = header.deliveryFlags;
    maximum_ = header.maximum;
    if (header.HasFormat()) input_ = output_ = header.format;
    isLoaded_ = true;
    currentPreset_ = 0;
    Rebuild();  // whether the effects take the format shows when the chain is connected
    return S_OK;
}

/// An effect that can't be made is left out, and its record read to the end.
HRESULT ChainGraph::LoadEntry(ChainReader& reader, bool hasBypass) {
    auto entry = std::make_unique<ChainEntry>();
    entry->classId = reader.Get<CLSID>();
    const bool isBypassed = hasBypass && reader.Get<DWORD>() != 0;
    entry->name = reader.GetText(reader.Get<DWORD>(), LongestFilterName);
    const auto clsid = reader.Get<CLSID>();
    const auto size = reader.Get<DWORD>();
    const ULONGLONG start = reader.Position();
    if (size > reader.Left()) reader.Skip(size);
    if (FAILED(reader.Result())) return reader.Result();

    ComPtr<IPersistStream> effect;
    HRESULT hr = FAILED(CreateEffect(clsid, effect)) ? QV_E_NOPLUGIN : S_OK;
    if (effect) {
        ComPtr<IQvWindowStream> window;
        hr = MakeWindowStream(&reader.Stream(), window.Out());
        if (SUCCEEDED(hr)) {
            window->SetMode(WINDOWMODE_ZEROS);
            window->SetWindow(TRUE, FALSE, start, size);
            if (FAILED(effect->Load(window.Get()))) hr = SettingsNotLoaded;
        }
    }
    reader.GoTo(start + size);
    const int preset = reader.Get<int>();
    const auto filter = effect.As<IBaseFilter>();
    if (SUCCEEDED(hr) && !filter) hr = E_NOINTERFACE;
    if (SUCCEEDED(hr) && SUCCEEDED(reader.Result())) {
        entry->node = ComPtr<ChainNode>::Adopt(new ChainNode(this));
        const HRESULT added = entry->node->AddFilter(filter.Get(), entry->name.c_str());
        if (added != S_OK) hr = FAILED(added) ? added : E_FAIL;
    }
    if (FAILED(reader.Result())) return reader.Result();
    if (reportsLoadErrors_ && hr != S_OK)
        QvErrorHandler_DetailsAddString(hr, KernelText(FAILED(hr) ? PlugInFailedText : SettingsFailedText),
                                        FromWide(entry->name).c_str());
    if (FAILED(hr)) return hr;
    effect->GetClassID(&entry->classId);
    entry->node->SetCurrentPreset(preset);
    entry->index = static_cast<int>(entries_.size());
    entry->wrapper = ComPtr<FilterWrapper>::Adopt(new FilterWrapper(entry.get()));
    if (isBypassed) entry->node->Source()->SetBypass(true);
    entries_.push_back(std::move(entry));
    return S_OK;
}
