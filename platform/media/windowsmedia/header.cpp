#include "platform/media/windowsmedia/header.h"

#include <algorithm>
#include <cstring>
#include <ranges>

#include "platform/base/file.h"
#include "platform/base/text.h"
#include "platform/base/time_units.h"
#include "platform/media/windowsmedia/asf_objects.h"

namespace {

constexpr DWORD LargestHeader = 0x400000;
// What a damaged header says beyond these can't be reckoned with.
constexpr ULONGLONG LongestPreroll = 3'600'000;
constexpr ULONGLONG LongestTime = 10'000'000'000'000'000;
/// Lengths have 16 bits in the file.
constexpr std::size_t LongestValue = 0xFFFF;
constexpr std::size_t LongestText = 32000;  ///< characters, with room for what stands around them
constexpr std::u16string_view Descriptions[] = {u"Title", u"Author", u"Copyright", u"Description", u"Rating"};

/// Text that may or may not have a terminator.
std::u16string TextOf(std::span<const BYTE> bytes) {
    std::u16string text(bytes.size() / sizeof(WCHAR), u'\0');
    if (!text.empty()) std::memcpy(text.data(), bytes.data(), text.size() * sizeof(WCHAR));
    text.resize(std::min(text.size(), text.find(u'\0')));
    return text;
}

/// Fewer where the file ends earlier.
std::vector<BYTE> BytesAt(HANDLE file, std::size_t place, DWORD count) {
    std::vector<BYTE> bytes(count);
    const auto wanted = static_cast<LONGLONG>(place);
    DWORD read = 0;
    const bool isRead =
        SeekFile(file, wanted, FILE_BEGIN) == wanted && ReadFile(file, bytes.data(), count, &read, nullptr);
    bytes.resize(isRead ? read : 0);
    return bytes;
}

/// Some programs write a shorter header over an old one, and leave the rest of that in front of the data. 0 for files
/// without any.
std::size_t FindData(HANDLE file, std::size_t headerEnd) {
    const auto* const id = reinterpret_cast<const BYTE*>(&AsfId::Data);
    for (const auto& [begin, most] : {std::pair{headerEnd, DWORD{sizeof(GUID)}}, {std::size_t{0}, LargestHeader}}) {
        const std::vector<BYTE> bytes = BytesAt(file, begin, most);
        const auto found = std::search(bytes.begin(), bytes.end(), id, id + sizeof(GUID));
        if (found != bytes.end()) return begin + static_cast<std::size_t>(found - bytes.begin());
    }
    return 0;
}

bool IsDescription(std::u16string_view name) {
    return std::find(std::begin(Descriptions), std::end(Descriptions), name) != std::end(Descriptions);
}

template <typename Rows>
HRESULT EraseRow(Rows& rows, std::size_t index) {
    if (index >= rows.size()) return ASF_E_NOTFOUND;
    rows.erase(rows.begin() + static_cast<std::ptrdiff_t>(index));
    return S_OK;
}

template <typename Rows, typename Row>
HRESULT CopyRow(const Rows& rows, std::size_t index, Row* row) {
    if (index >= rows.size()) return ASF_E_NOTFOUND;
    *row = rows[index];
    return S_OK;
}

// ---- Its objects, each as it is read and written. What there is nothing of isn't written.

void ReadDescriptions(AsfReader& reader, AsfHeader& header) {
    WORD lengths[std::size(Descriptions)];
    for (WORD& length : lengths) length = reader.Take<WORD>();
    for (std::size_t i = 0; i < std::size(Descriptions); ++i)
        if (const std::u16string text = TextOf(reader.Bytes(lengths[i])); !text.empty())
            header.Set(Descriptions[i], WMAttribute::Text(text));
}

void WriteDescriptions(const AsfHeader& header, AsfWriter& out) {
    if (std::ranges::none_of(std::views::keys(header.attributes), IsDescription)) return;
    std::u16string texts[std::size(Descriptions)];
    for (std::size_t i = 0; i < std::size(Descriptions); ++i)
        if (const WMAttribute* const text = header.Find(Descriptions[i])) texts[i] = text->AsText();
    for (const std::u16string& text : texts) out.Put(static_cast<WORD>((text.size() + 1) * sizeof(WCHAR)));
    for (const std::u16string& text : texts) out.PutText(text);
}

void ReadAttributes(AsfReader& reader, AsfHeader& header) {
    for (auto count = reader.Take<WORD>(); count > 0 && !reader.HasFailed(); --count) {
        const std::u16string name = TextOf(reader.Bytes(reader.Take<WORD>()));
        const auto type = static_cast<WMT_ATTR_DATATYPE>(reader.Take<WORD>());
        const std::span<const BYTE> value = reader.Bytes(reader.Take<WORD>());
        if (!reader.HasFailed()) header.attributes.emplace_back(name, WMAttribute{type, {value.begin(), value.end()}});
    }
}

void WriteAttributes(const AsfHeader& header, AsfWriter& out) {
    const auto descriptions = std::ranges::count_if(std::views::keys(header.attributes), IsDescription);
    const auto count = std::ssize(header.attributes) - descriptions;
    if (count == 0) return;
    out.Put(static_cast<WORD>(count));
    for (const auto& [name, attribute] : header.attributes) {
        if (IsDescription(name)) continue;
        out.Put(static_cast<WORD>((name.size() + 1) * sizeof(WCHAR)));
        out.PutText(name);
        out.Put(attribute.type);
        out.Put(static_cast<WORD>(attribute.value.size()));
        out.PutBytes(attribute.value);
    }
}

/// Behind its length in characters.
std::u16string TakeText(AsfReader& reader) {
    return TextOf(reader.Bytes(std::size_t{reader.Take<WORD>()} * sizeof(WCHAR)));
}

void ReadCodecs(AsfReader& reader, AsfHeader& header) {
    reader.Skip(16);
    for (auto count = reader.Take<DWORD>(); count > 0; --count) {
        WMCodec codec;
        codec.isSound = reader.Take<WORD>() == 2;
        codec.name = TakeText(reader);
        codec.description = TakeText(reader);
        const std::span<const BYTE> information = reader.Bytes(reader.Take<WORD>());
        if (reader.HasFailed()) return;
        codec.information.assign(information.begin(), information.end());
        header.codecs.push_back(codec);
    }
}

void WriteCodecs(const AsfHeader& header, AsfWriter& out) {
    if (header.codecs.empty()) return;
    out.Put(AsfId::CodecsTag);
    out.Put(static_cast<DWORD>(header.codecs.size()));
    for (const WMCodec& codec : header.codecs) {
        out.Put(WORD(codec.isSound ? 2 : 1));
        for (const std::u16string* text : {&codec.name, &codec.description}) {
            out.Put(static_cast<WORD>(text->size() + 1));
            out.PutText(*text);
        }
        out.Put(static_cast<WORD>(codec.information.size()));
        out.PutBytes(codec.information);
    }
}

void ReadScripts(AsfReader& reader, AsfHeader& header) {
    reader.Skip(16);
    auto count = reader.Take<WORD>();
    std::vector<std::u16string> types(reader.Take<WORD>());
    for (std::u16string& type : types) type = TakeText(reader);
    for (; count > 0; --count) {
        const auto time = LONGLONG{reader.Take<DWORD>()} * UnitsPerMs;
        const auto type = reader.Take<WORD>();
        const std::u16string command = TakeText(reader);
        if (reader.HasFailed()) return;
        header.scripts.push_back({time, type < types.size() ? types[type] : std::u16string(), command});
    }
}

void WriteScripts(const AsfHeader& header, AsfWriter& out) {
    if (header.scripts.empty()) return;
    std::vector<std::u16string> types;
    for (const WMScript& script : header.scripts)
        if (std::ranges::find(types, script.type) == types.end()) types.push_back(script.type);
    out.Put(AsfId::ScriptsTag);
    out.Put(static_cast<WORD>(header.scripts.size()));
    out.Put(static_cast<WORD>(types.size()));
    for (const std::u16string& type : types) {
        out.Put(static_cast<WORD>(type.size()));
        out.PutCharacters(type);
    }
    for (const WMScript& script : header.scripts) {
        out.Put(static_cast<DWORD>((script.time + header.Preroll()) / UnitsPerMs));
        out.Put(static_cast<WORD>(std::ranges::find(types, script.type) - types.begin()));
        out.Put(static_cast<WORD>(script.command.size()));
        out.PutCharacters(script.command);
    }
}

void ReadMarkers(AsfReader& reader, AsfHeader& header) {
    reader.Skip(16);
    auto count = reader.Take<DWORD>();
    reader.Skip(2);
    reader.Skip(reader.Take<WORD>());
    for (; count > 0; --count) {
        reader.Skip(8);
        WMMarker marker{static_cast<LONGLONG>(std::min(reader.Take<ULONGLONG>(), LongestTime)), {}};
        reader.Skip(10);
        marker.name = TextOf(reader.Bytes(std::size_t{reader.Take<DWORD>()} * sizeof(WCHAR)));
        if (reader.HasFailed()) return;
        header.markers.push_back(marker);
    }
}

void WriteMarkers(const AsfHeader& header, AsfWriter& out) {
    if (header.markers.empty()) return;
    out.Put(AsfId::MarkersTag);
    out.Put(static_cast<DWORD>(header.markers.size()));
    out.Put(DWORD{0});
    for (const WMMarker& marker : header.markers) {
        const std::size_t textBytes = (marker.name.size() + 1) * sizeof(WCHAR);
        const LONGLONG time = marker.time + header.Preroll();
        out.Put(LONGLONG{0});
        out.Put(time);
        out.Put(static_cast<WORD>(12 + textBytes));
        out.Put(static_cast<DWORD>(time / UnitsPerMs));
        out.Put(DWORD{0});
        out.Put(static_cast<DWORD>(marker.name.size() + 1));
        out.PutText(marker.name);
    }
}

constexpr struct {
    const GUID& id;
    void (*read)(AsfReader& reader, AsfHeader& header);
    void (*write)(const AsfHeader& header, AsfWriter& out);
} Parts[] = {{AsfId::Description, ReadDescriptions, WriteDescriptions},
             {AsfId::Attributes, ReadAttributes, WriteAttributes},
             {AsfId::Codecs, ReadCodecs, WriteCodecs},
             {AsfId::Scripts, ReadScripts, WriteScripts},
             {AsfId::Markers, ReadMarkers, WriteMarkers}};

}  // namespace

WMAttribute WMAttribute::Text(std::u16string_view text) {
    WMAttribute attribute{WMT_ATTR_DATATYPE::String, std::vector<BYTE>((text.size() + 1) * sizeof(WCHAR))};
    std::memcpy(attribute.value.data(), text.data(), text.size() * sizeof(WCHAR));
    return attribute;
}

WMAttribute WMAttribute::Dword(DWORD value, WMT_ATTR_DATATYPE type) {
    WMAttribute attribute{type, std::vector<BYTE>(sizeof value)};
    std::memcpy(attribute.value.data(), &value, sizeof value);
    return attribute;
}

WMAttribute WMAttribute::Qword(ULONGLONG value) {
    WMAttribute attribute{WMT_ATTR_DATATYPE::Qword, std::vector<BYTE>(sizeof value)};
    std::memcpy(attribute.value.data(), &value, sizeof value);
    return attribute;
}

std::u16string WMAttribute::AsText() const {
    return type == WMT_ATTR_DATATYPE::String ? TextOf(value) : std::u16string();
}

ULONGLONG WMAttribute::AsNumber() const {
    ULONGLONG number = 0;
    if (type != WMT_ATTR_DATATYPE::String && type != WMT_ATTR_DATATYPE::Binary)
        std::memcpy(&number, value.data(), std::min(value.size(), sizeof number));
    return number;
}

// ---- Reading

HRESULT AsfHeader::Read(HANDLE file) {
    *this = {};
    constexpr DWORD firstObject = 30;  // behind id, size and count
    const std::vector<BYTE> start = BytesAt(file, 0, firstObject);
    AsfReader top(start);
    const GUID id = top.Take<GUID>();
    const auto bytes = top.Take<ULONGLONG>();
    if (id != AsfId::Header || bytes < firstObject || bytes > LargestHeader) return NS_E_INVALID_DATA;
    size = FindData(file, static_cast<std::size_t>(bytes));
    if (size < firstObject) return NS_E_INVALID_DATA;
    end = std::min(size, static_cast<std::size_t>(bytes));
    const std::vector<BYTE> data = BytesAt(file, firstObject, static_cast<DWORD>(end) - firstObject);
    AsfReader reader(data);
    AsfObject object;
    while (reader.TakeObject(&object)) Parse(object);
    for (WMMarker& marker : markers) marker.time -= Preroll();
    for (WMScript& script : scripts) script.time -= Preroll();
    return streams.empty() ? NS_E_INVALID_DATA : S_OK;
}

AsfStream& AsfHeader::StreamOf(WORD number) {
    const auto found = std::ranges::find(streams, number, &AsfStream::number);
    if (found != streams.end()) return *found;
    streams.emplace_back().number = number;
    return streams.back();
}

void AsfHeader::ParseStream(std::span<const BYTE> data) {
    AsfReader reader(data);
    const GUID type = reader.Take<GUID>();
    reader.Skip(24);
    const auto formatBytes = reader.Take<DWORD>();
    reader.Skip(4);
    const auto number = static_cast<WORD>(reader.Take<WORD>() & 0x7F);
    reader.Skip(4);
    std::span<const BYTE> format = reader.Bytes(formatBytes);
    if (reader.HasFailed() || number == 0) return;
    AsfStream& stream = StreamOf(number);
    stream.isSound = type == AsfId::Sound && format.size() >= 16;
    // Width, height, a byte and the size of the record come before it.
    stream.isVideo = type == AsfId::Video && format.size() >= 11 + 40;
    if (stream.isVideo) format = format.subspan(11);
    stream.format.assign(format.begin(), format.end());
    if (stream.isSound) stream.format.resize(std::max<std::size_t>(format.size(), 18));
}

void AsfHeader::ParseStreamExtension(const std::vector<BYTE>& data) {
    AsfReader reader(data);
    reader.Skip(16);
    const auto bitrate = reader.Take<DWORD>(), window = reader.Take<DWORD>();
    reader.Skip(24);
    const auto number = static_cast<WORD>(reader.Take<WORD>() & 0x7F);
    reader.Skip(2);
    const auto averageTime = reader.Take<LONGLONG>();
    const auto names = reader.Take<WORD>(), extensions = reader.Take<WORD>();
    if (reader.HasFailed() || number == 0) return;
    for (WORD i = 0; i < names; ++i) {
        reader.Skip(2);
        reader.Skip(reader.Take<WORD>());
    }
    for (WORD i = 0; i < extensions; ++i) {
        reader.Skip(18);
        reader.Skip(reader.Take<DWORD>());
    }
    // Streams that old players shouldn't see stand here alone.
    AsfObject hidden;
    if (reader.TakeObject(&hidden) && hidden.id == AsfId::Stream) ParseStream(hidden.data);
    AsfStream& stream = StreamOf(number);
    stream.bitrate = bitrate;
    stream.bufferWindow = window;
    stream.averageTime = std::clamp<LONGLONG>(averageTime, 0, static_cast<LONGLONG>(LongestTime));
}

void AsfHeader::ParseExtension(const AsfObject& object) {
    AsfReader reader(object.data);
    reader.Skip(22);
    AsfObject inner;
    while (reader.TakeObject(&inner)) {
        if (inner.id == AsfId::Padding) continue;
        if (inner.id == AsfId::StreamExtension) ParseStreamExtension(inner.data);
        if (inner.id == AsfId::AdvancedExclusion) ParseExclusion(inner.data);
        extension.push_back(inner);
    }
}

/// Languages and the like exclude each other, too; all of these are shown.
void AsfHeader::ParseExclusion(std::span<const BYTE> data) {
    AsfReader reader(data);
    if (reader.Take<GUID>() != AsfId::ExclusionByBitrate) return;
    std::vector<WORD>& group = exclusions.emplace_back();
    for (auto count = reader.Take<WORD>(); count > 0 && !reader.HasFailed(); --count)
        group.push_back(reader.Take<WORD>());
}

void AsfHeader::Parse(const AsfObject& object) {
    AsfReader reader(object.data);
    const GUID& id = object.id;
    if (id == AsfId::Padding) return;
    if (id == AsfId::Extension) return ParseExtension(object);
    if (id == AsfId::Properties) {
        properties = reader.Take<AsfFileProperties>();
        properties.preroll = std::min(properties.preroll, LongestPreroll);
        properties.playDuration = std::min(properties.playDuration, LongestTime);
        return;
    }
    for (const auto& part : Parts)
        if (id == part.id) return part.read(reader, *this);
    if (id == AsfId::Stream) ParseStream(object.data);
    if (id == AsfId::Exclusion) ParseExclusion(object.data);
    if (id == AsfId::Bitrates)
        for (auto count = reader.Take<WORD>(); count > 0 && !reader.HasFailed(); --count) {
            const auto number = static_cast<WORD>(reader.Take<WORD>() & 0x7F);
            const auto bitrate = reader.Take<DWORD>();
            if (!reader.HasFailed() && number != 0) StreamOf(number).bitrate = bitrate;
        }
    if (id == AsfId::Encryption || id == AsfId::ExtendedEncryption) isProtected = true;
    if (id == AsfId::Encryption) {
        for (int i = 0; i < 3; ++i) reader.Skip(reader.Take<DWORD>());
        const std::span<const BYTE> address = reader.Bytes(reader.Take<DWORD>());
        licenceAddress.assign(address.begin(), std::find(address.begin(), address.end(), 0));
    }
    objects.push_back(object);
}

// ---- Writing

std::vector<BYTE> AsfHeader::Bytes(std::size_t wanted) const {
    AsfWriter out;
    const std::size_t header = out.Begin(AsfId::Header);
    const std::size_t countPlace = out.Size();
    DWORD count = 0;
    out.Put(count);
    out.Put(WORD{0x0201});
    const auto begin = [&](const GUID& id) {
        ++count;
        return out.Begin(id);
    };

    const std::size_t propertiesStart = begin(AsfId::Properties);
    out.Put(properties);
    out.End(propertiesStart);

    const std::size_t extensionStart = begin(AsfId::Extension);
    out.Put(AsfId::ExtensionClock);
    out.Put(WORD{6});
    const std::size_t extensionSize = out.Size();
    out.Put(DWORD{0});
    for (const AsfObject& object : extension) out.PutObject(object);
    const std::size_t padding = out.Size();  // its place, once it is known how much it takes
    out.End(extensionStart);

    for (const AsfObject& object : objects) {
        ++count;
        out.PutObject(object);
    }

    for (const auto& part : Parts) {
        AsfWriter data;
        part.write(*this, data);
        if (data.Size() == 0) continue;
        ++count;
        out.PutObject({part.id, data.Data()});
    }

    // Padding stands in the header extension, where every reader passes over it.
    const std::size_t least = AsfObjectStart;
    if (wanted && out.Size() != wanted && out.Size() + least > wanted) return {};
    if (wanted > out.Size()) {
        AsfWriter pad;
        const std::size_t place = pad.Begin(AsfId::Padding);
        pad.PutBytes(std::vector<BYTE>(wanted - out.Size() - least));
        pad.End(place);
        out.Insert(padding, pad.Data());
        out.Patch(extensionStart + sizeof(GUID), ULONGLONG{padding - extensionStart + pad.Size()});
        out.Patch(extensionSize, static_cast<DWORD>(padding - extensionSize - sizeof(DWORD) + pad.Size()));
    } else {
        out.Patch(extensionSize, static_cast<DWORD>(padding - extensionSize - sizeof(DWORD)));
    }
    out.Patch(countPlace, count);
    out.End(header);
    return out.Data();
}

// ---- What it says

std::vector<const AsfStream*> AsfHeader::Outputs() const {
    std::vector<const AsfStream*> outputs;
    for (const AsfStream& stream : streams)
        if (stream.isSound || stream.isVideo) outputs.push_back(&stream);
    for (const std::vector<WORD>& group : exclusions) {
        const auto isInGroup = [&](const AsfStream* stream) {
            return std::ranges::find(group, stream->number) != group.end();
        };
        const AsfStream* richest = nullptr;
        for (const AsfStream* const stream : outputs)
            if (isInGroup(stream) && (!richest || stream->bitrate > richest->bitrate)) richest = stream;
        std::erase_if(outputs, [&](const AsfStream* stream) { return stream != richest && isInGroup(stream); });
    }
    return outputs;
}

LONGLONG AsfHeader::Preroll() const { return static_cast<LONGLONG>(properties.preroll) * UnitsPerMs; }

LONGLONG AsfHeader::Duration() const {
    return std::max<LONGLONG>(static_cast<LONGLONG>(properties.playDuration) - Preroll(), 0);
}

const WMAttribute* AsfHeader::Find(std::u16string_view name) const {
    const auto found =
        std::ranges::find(attributes, name, [](const auto& row) { return std::u16string_view(row.first); });
    return found == attributes.end() ? nullptr : &found->second;
}

/// Some programs store a "title" beside the "Title": players would go on showing the old one.
void AsfHeader::Remove(std::u16string_view name) {
    std::erase_if(attributes, [&](const auto& row) { return EqualNoCase(FromWide(row.first), FromWide(name)); });
}

void AsfHeader::Set(std::u16string_view name, WMAttribute attribute) {
    Remove(name);
    attributes.emplace_back(name, std::move(attribute));
}

HRESULT HeaderInfo::GetAttributeByName(WORD stream, LPCWSTR name, WMAttribute* attribute) {
    const std::u16string_view wanted = name;
    const auto outputs = header_.Outputs();
    const auto answer = [&](WMAttribute value) {
        *attribute = std::move(value);
        return S_OK;
    };
    const auto has = [&](bool AsfStream::*kind) {
        const bool is = std::ranges::any_of(outputs, [&](const AsfStream* output) { return output->*kind; });
        return answer(WMAttribute::Dword(is, WMT_ATTR_DATATYPE::Bool));
    };
    if (stream != 0) return ASF_E_NOTFOUND;
    if (wanted == u"Duration") return answer(WMAttribute::Qword(static_cast<ULONGLONG>(header_.Duration())));
    if (wanted == u"Bitrate") return answer(WMAttribute::Dword(header_.properties.bitrate));
    if (wanted == u"Seekable")
        return answer(WMAttribute::Dword((header_.properties.flags & 2) != 0, WMT_ATTR_DATATYPE::Bool));
    if (wanted == u"HasAudio") return has(&AsfStream::isSound);
    if (wanted == u"HasVideo") return has(&AsfStream::isVideo);
    if (wanted == u"Is_Protected") return answer(WMAttribute::Dword(header_.isProtected, WMT_ATTR_DATATYPE::Bool));
    const WMAttribute* const found = header_.Find(wanted);
    return found ? answer(*found) : ASF_E_NOTFOUND;
}

HRESULT HeaderInfo::SetAttribute(WORD stream, LPCWSTR name, const WMAttribute& attribute) {
    if (stream != 0 || attribute.value.size() > LongestValue) return E_INVALIDARG;
    header_.Set(name, attribute);
    return S_OK;
}

HRESULT HeaderInfo::RemoveAttribute(WORD stream, LPCWSTR name) {
    if (stream != 0 || !header_.Find(name)) return ASF_E_NOTFOUND;
    header_.Remove(name);
    return S_OK;
}

HRESULT HeaderInfo::GetMarker(WORD index, WMMarker* marker) { return CopyRow(header_.markers, index, marker); }
HRESULT HeaderInfo::RemoveMarker(WORD index) { return EraseRow(header_.markers, index); }
HRESULT HeaderInfo::GetScript(WORD index, WMScript* script) { return CopyRow(header_.scripts, index, script); }
HRESULT HeaderInfo::RemoveScript(WORD index) { return EraseRow(header_.scripts, index); }
HRESULT HeaderInfo::GetCodecInfo(DWORD index, WMCodec* codec) { return CopyRow(header_.codecs, index, codec); }

HRESULT HeaderInfo::AddMarker(const WMMarker& marker) {
    if (marker.name.size() > LongestText) return E_INVALIDARG;
    header_.markers.push_back(marker);
    return S_OK;
}

HRESULT HeaderInfo::AddScript(const WMScript& script) {
    if (script.type.size() > LongestText || script.command.size() > LongestText) return E_INVALIDARG;
    header_.scripts.push_back(script);
    return S_OK;
}
