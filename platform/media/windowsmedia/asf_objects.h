#pragma once

#include <cstring>
#include <span>
#include <string_view>
#include <vector>

#include "platform/media/windowsmedia/header.h"

// Internal to this folder: the objects that a file is made of, each an id, its whole size in 8 bytes, and its data.

namespace AsfId {
constexpr GUID Header{0x75B22630, 0x668E, 0x11CF, {0xA6, 0xD9, 0x00, 0xAA, 0x00, 0x62, 0xCE, 0x6C}};
constexpr GUID Data{0x75B22636, 0x668E, 0x11CF, {0xA6, 0xD9, 0x00, 0xAA, 0x00, 0x62, 0xCE, 0x6C}};
constexpr GUID Properties{0x8CABDCA1, 0xA947, 0x11CF, {0x8E, 0xE4, 0x00, 0xC0, 0x0C, 0x20, 0x53, 0x65}};
constexpr GUID Stream{0xB7DC0791, 0xA9B7, 0x11CF, {0x8E, 0xE6, 0x00, 0xC0, 0x0C, 0x20, 0x53, 0x65}};
constexpr GUID Extension{0x5FBF03B5, 0xA92E, 0x11CF, {0x8E, 0xE3, 0x00, 0xC0, 0x0C, 0x20, 0x53, 0x65}};
constexpr GUID ExtensionClock{0xABD3D211, 0xA9BA, 0x11CF, {0x8E, 0xE6, 0x00, 0xC0, 0x0C, 0x20, 0x53, 0x65}};
constexpr GUID StreamExtension{0x14E6A5CB, 0xC672, 0x4332, {0x83, 0x99, 0xA9, 0x69, 0x52, 0x06, 0x5B, 0x5A}};
constexpr GUID Padding{0x1806D474, 0xCADF, 0x4509, {0xA4, 0xBA, 0x9A, 0xAB, 0xCB, 0x96, 0xAA, 0xE8}};
constexpr GUID Description{0x75B22633, 0x668E, 0x11CF, {0xA6, 0xD9, 0x00, 0xAA, 0x00, 0x62, 0xCE, 0x6C}};
constexpr GUID Attributes{0xD2D0A440, 0xE307, 0x11D2, {0x97, 0xF0, 0x00, 0xA0, 0xC9, 0x5E, 0xA8, 0x50}};
constexpr GUID Markers{0xF487CD01, 0xA951, 0x11CF, {0x8E, 0xE6, 0x00, 0xC0, 0x0C, 0x20, 0x53, 0x65}};
constexpr GUID MarkersTag{0x4CFEDB20, 0x75F6, 0x11CF, {0x9C, 0x0F, 0x00, 0xA0, 0xC9, 0x03, 0x49, 0xCB}};
constexpr GUID Scripts{0x1EFB1A30, 0x0B62, 0x11D0, {0xA3, 0x9B, 0x00, 0xA0, 0xC9, 0x03, 0x48, 0xF6}};
constexpr GUID ScriptsTag{0x4B1ACBE3, 0x100B, 0x11D0, {0xA3, 0x9B, 0x00, 0xA0, 0xC9, 0x03, 0x48, 0xF6}};
constexpr GUID Exclusion{0xD6E229DC, 0x35DA, 0x11D1, {0x90, 0x34, 0x00, 0xA0, 0xC9, 0x03, 0x49, 0xBE}};
constexpr GUID AdvancedExclusion{0xA08649CF, 0x4775, 0x4670, {0x8A, 0x16, 0x6E, 0x35, 0x35, 0x75, 0x66, 0xCD}};
constexpr GUID ExclusionByBitrate{0xD6E22A01, 0x35DA, 0x11D1, {0x90, 0x34, 0x00, 0xA0, 0xC9, 0x03, 0x49, 0xBE}};
constexpr GUID Bitrates{0x7BF875CE, 0x468D, 0x11D1, {0x8D, 0x82, 0x00, 0x60, 0x97, 0xC9, 0xA2, 0xB2}};
constexpr GUID Codecs{0x86D15240, 0x311D, 0x11D0, {0xA3, 0xA4, 0x00, 0xA0, 0xC9, 0x03, 0x48, 0xF6}};
constexpr GUID CodecsTag{0x86D15241, 0x311D, 0x11D0, {0xA3, 0xA4, 0x00, 0xA0, 0xC9, 0x03, 0x48, 0xF6}};
constexpr GUID SimpleIndex{0x33000890, 0xE5B1, 0x11CF, {0x89, 0xF4, 0x00, 0xA0, 0xC9, 0x03, 0x49, 0xCB}};
constexpr GUID Encryption{0x2211B3FB, 0xBD23, 0x11D2, {0xB4, 0xB7, 0x00, 0xA0, 0xC9, 0x55, 0xFC, 0x6E}};
constexpr GUID ExtendedEncryption{0x298AE614, 0x2622, 0x4C17, {0xB9, 0x35, 0xDA, 0xE0, 0x7E, 0xE9, 0x28, 0x9C}};
constexpr GUID Sound{0xF8699E40, 0x5B4D, 0x11CF, {0xA8, 0xFD, 0x00, 0x80, 0x5F, 0x5C, 0x44, 0x2B}};
constexpr GUID Video{0xBC19EFC0, 0x5B4D, 0x11CF, {0xA8, 0xFD, 0x00, 0x80, 0x5F, 0x5C, 0x44, 0x2B}};
}  // namespace AsfId

constexpr std::size_t AsfObjectStart = 24;  ///< id and size

/// Takes values out of bytes that may be damaged. What isn't there reads as 0, and stays a failure.
class AsfReader {
public:
    explicit AsfReader(std::span<const BYTE> bytes) : rest_(bytes) {}

    bool HasFailed() const { return hasFailed_; }
    std::span<const BYTE> Bytes(std::size_t count) {
        if (count > rest_.size()) {
            hasFailed_ = true;
            rest_ = {};
            return {};
        }
        const std::span<const BYTE> bytes = rest_.first(count);
        rest_ = rest_.subspan(count);
        return bytes;
    }
    void Skip(std::size_t count) { Bytes(count); }
    template <typename T>
    T Take() {
        T value{};
        if (const std::span<const BYTE> bytes = Bytes(sizeof value); !bytes.empty())
            std::memcpy(&value, bytes.data(), sizeof value);
        return value;
    }
    /// False behind the last whole object.
    bool TakeObject(AsfObject* object) {
        object->id = Take<GUID>();
        const auto size = Take<ULONGLONG>();
        if (hasFailed_ || size < AsfObjectStart || size - AsfObjectStart > rest_.size()) return false;
        const std::span<const BYTE> data = Bytes(static_cast<std::size_t>(size) - AsfObjectStart);
        object->data.assign(data.begin(), data.end());
        return true;
    }

private:
    std::span<const BYTE> rest_;
    bool hasFailed_ = false;
};

class AsfWriter {
public:
    const std::vector<BYTE>& Data() const { return bytes_; }
    std::size_t Size() const { return bytes_.size(); }

    template <typename T>
    void Put(const T& value) {
        const auto* const data = reinterpret_cast<const BYTE*>(&value);
        bytes_.insert(bytes_.end(), data, data + sizeof value);
    }
    void PutBytes(std::span<const BYTE> bytes) { bytes_.insert(bytes_.end(), bytes.begin(), bytes.end()); }
    void PutCharacters(std::u16string_view text) {
        PutBytes({reinterpret_cast<const BYTE*>(text.data()), text.size() * sizeof(WCHAR)});
    }
    void PutText(std::u16string_view text) {
        PutCharacters(text);
        Put(u'\0');
    }
    /// Begins an object, whose size End fills in.
    std::size_t Begin(const GUID& id) {
        const std::size_t start = Size();
        Put(id);
        Put(ULONGLONG{0});
        return start;
    }
    void End(std::size_t start) { Patch(start + sizeof(GUID), ULONGLONG{Size() - start}); }
    void PutObject(const AsfObject& object) {
        const std::size_t start = Begin(object.id);
        PutBytes(object.data);
        End(start);
    }
    template <typename T>
    void Patch(std::size_t place, const T& value) {
        std::memcpy(bytes_.data() + place, &value, sizeof value);
    }
    void Insert(std::size_t place, const std::vector<BYTE>& bytes) {
        bytes_.insert(bytes_.begin() + static_cast<std::ptrdiff_t>(place), bytes.begin(), bytes.end());
    }

private:
    std::vector<BYTE> bytes_;
};
