#include "tools/resources/container.h"

#include <algorithm>
#include <locale>

#include "platform/base/resource_format.h"

namespace {

constexpr std::uint16_t StringType = 6;
constexpr std::size_t StringsInBlock = 16;

std::string Described(const ResourceKey& key) { return key.text.empty() ? std::to_string(key.number) : key.text; }

template <typename Record>
std::string_view BytesOf(const Record& record) {
    return {reinterpret_cast<const char*>(&record), sizeof(record)};
}

std::vector<std::uint8_t> StringBlockData(const std::array<std::optional<std::u16string>, StringsInBlock>& texts) {
    ByteWriter out;
    for (const auto& text : texts) {
        out.Word(text ? static_cast<std::uint32_t>(text->size()) : 0);
        if (text)
            for (const char16_t unit : *text) out.Word(unit);
    }
    return out.bytes;
}

}  // namespace

void ByteWriter::Word(std::uint32_t value) {
    Byte(value);
    Byte(value >> 8);
}

void ByteWriter::DoubleWord(std::uint32_t value) {
    Word(value);
    Word(value >> 16);
}

void ByteWriter::TerminatedText(std::string_view text) {
    Raw(text);
    Byte(0);
}

void ByteWriter::WideText(std::u16string_view text) {
    for (const char16_t unit : text) Word(unit);
    Word(0);
}

void ByteWriter::AlignTo4() { bytes.resize((bytes.size() + 3) & ~std::size_t{3}); }

std::u16string ReadWideText(SourceReader* source) {
    const Place place = source->Next().place;
    const std::string text = source->Text();
    using Converter = std::codecvt<char16_t, char8_t, std::mbstate_t>;
    std::u16string wide(text.size(), u'\0');
    std::mbstate_t state{};
    const auto* from = reinterpret_cast<const char8_t*>(text.data());
    const char8_t* fromNext = from;
    char16_t* toNext = wide.data();
    const auto result =
        std::use_facet<Converter>(std::locale::classic())
            .in(state, from, from + text.size(), fromNext, wide.data(), wide.data() + wide.size(), toNext);
    if (result != std::codecvt_base::ok) throw SourceError(place, "the text isn't valid UTF-8");
    wide.resize(static_cast<std::size_t>(toNext - wide.data()));
    return wide;
}

void ResourceSet::Add(ResourceKey type, ResourceKey name, std::uint16_t language, std::vector<std::uint8_t> data,
                      const Place& place) {
    for (const Resource& other : resources_) {
        if (other.type != type || other.name != name || other.language != language) continue;
        throw SourceError(place, "type " + Described(type) + ", name " + Described(name) +
                                     " exists in this language already, since " + other.place.file + ":" +
                                     std::to_string(other.place.line));
    }
    resources_.push_back({std::move(type), std::move(name), language, std::move(data), place});
}

void ResourceSet::AddString(std::uint16_t id, std::uint16_t language, std::u16string text, const Place& place) {
    const auto number = static_cast<std::uint16_t>(id / StringsInBlock + 1);
    auto block = std::find_if(strings_.begin(), strings_.end(), [&](const StringBlock& other) {
        return other.number == number && other.language == language;
    });
    if (block == strings_.end()) block = strings_.insert(block, {number, language, {}});
    auto& entry = block->texts[id % StringsInBlock];
    if (entry) throw SourceError(place, "string " + std::to_string(id) + " exists in this language already");
    entry = std::move(text);
}

std::vector<std::uint8_t> ResourceSet::Container() const {
    std::vector<Resource> all = resources_;
    for (const StringBlock& block : strings_)
        all.push_back({{StringType, {}}, {block.number, {}}, block.language, StringBlockData(block.texts), {}});

    ByteWriter names, data;
    std::vector<ResourceFileEntry> entries;
    const std::size_t namesOffset = sizeof(ResourceFileHeader) + all.size() * sizeof(ResourceFileEntry);
    const auto stored = [&](const ResourceKey& key) -> std::uint32_t {
        if (key.text.empty()) return key.number;
        const std::size_t offset = namesOffset + names.bytes.size();
        names.TerminatedText(key.text);
        return ResourceNameBit | static_cast<std::uint32_t>(offset);
    };
    for (const Resource& resource : all) {
        entries.push_back({stored(resource.type), stored(resource.name), resource.language,
                           static_cast<std::uint32_t>(data.bytes.size()),
                           static_cast<std::uint32_t>(resource.data.size())});
        data.bytes.insert(data.bytes.end(), resource.data.begin(), resource.data.end());
        data.AlignTo4();
    }
    names.AlignTo4();

    const auto dataOffset = static_cast<std::uint32_t>(namesOffset + names.bytes.size());
    ByteWriter out;
    out.Raw(BytesOf(ResourceFileHeader{ResourceMagic, static_cast<std::uint32_t>(dataOffset + data.bytes.size()),
                                       static_cast<std::uint32_t>(all.size())}));
    for (ResourceFileEntry& entry : entries) {
        entry.offset += dataOffset;
        out.Raw(BytesOf(entry));
    }
    out.bytes.insert(out.bytes.end(), names.bytes.begin(), names.bytes.end());
    out.bytes.insert(out.bytes.end(), data.bytes.begin(), data.bytes.end());
    return out.bytes;
}
