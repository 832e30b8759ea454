#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "tools/resources/source.h"

// What the sources have defined, and the container made of it.

/// Little-endian bytes, written one behind the other.
class ByteWriter {
public:
    void Byte(std::uint32_t value) { bytes.push_back(static_cast<std::uint8_t>(value)); }
    void Word(std::uint32_t value);
    void DoubleWord(std::uint32_t value);
    void Raw(std::string_view text) { bytes.insert(bytes.end(), text.begin(), text.end()); }
    void TerminatedText(std::string_view text);
    void WideText(std::u16string_view text);  ///< with its terminator
    void AlignTo4();

    std::vector<std::uint8_t> bytes;
};

/// Takes a text as UTF-16; an error at its place when it isn't valid UTF-8.
std::u16string ReadWideText(SourceReader* source);

/// A type or name: a number, or a text of ASCII characters that is compared without case.
struct ResourceKey {
    std::uint16_t number = 0;
    std::string text;
    bool operator==(const ResourceKey&) const = default;
};

class ResourceSet {
public:
    void Add(ResourceKey type, ResourceKey name, std::uint16_t language, std::vector<std::uint8_t> data,
             const Place& place);
    void AddString(std::uint16_t id, std::uint16_t language, std::u16string text, const Place& place);
    /// The numbers under which the pictures of icons and cursors are stored.
    std::uint16_t NextPicture() { return ++pictures_; }
    std::vector<std::uint8_t> Container() const;

private:
    struct Resource {
        ResourceKey type, name;
        std::uint16_t language;
        std::vector<std::uint8_t> data;
        Place place;
    };
    struct StringBlock {
        std::uint16_t number;
        std::uint16_t language;
        std::array<std::optional<std::u16string>, 16> texts;
    };

    std::vector<Resource> resources_;
    std::vector<StringBlock> strings_;
    std::uint16_t pictures_ = 0;
};
