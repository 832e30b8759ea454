#pragma once

#include <cstring>
#include <string>

#include "platform/base/resource_container.h"
#include "platform/base/text.h"

/// Reads a resource from its beginning on. A damaged language module may end too early: behind its end everything is 0.
class ResourceReader {
public:
    explicit ResourceReader(const void* bytes)
        : start_(static_cast<const BYTE*>(bytes)), size_(BytesOfResource(bytes)) {}

    template <typename T>
    T Peek() const {
        T value{};
        if (position_ <= size_ && size_ - position_ >= sizeof value)
            std::memcpy(&value, start_ + position_, sizeof value);
        return value;
    }
    template <typename T>
    T Read() {
        const T value = Peek<T>();
        position_ += sizeof value;
        return value;
    }
    /// UTF-16 up to a 0.
    std::string ReadText() {
        std::u16string text;
        while (const auto unit = Read<char16_t>()) text += unit;
        return FromWide(text);
    }
    void Skip(std::size_t bytes) { position_ += bytes; }
    void Align() { position_ = (position_ + 3) / 4 * 4; }

    /// False once more was read than is there.
    bool IsWhole() const { return position_ <= size_; }

private:
    const BYTE* start_;
    std::size_t size_;
    std::size_t position_ = 0;
};
