#pragma once

#include <cstring>

#include "platform/com/com.h"
#include "platform/filters/graph.h"

/// Owns the format block of a media type.
class MediaType {
public:
    MediaType() = default;
    /// The format is the bytes of a record.
    template <typename Format>
    MediaType(REFGUID major, REFGUID subtype, REFGUID formatType, const Format& format) {
        type_.majortype = major;
        type_.subtype = subtype;
        type_.formattype = formatType;
        SetFormat(&format, sizeof(format));
    }
    explicit MediaType(const AM_MEDIA_TYPE& type) : type_(type) {
        type_.pUnk = nullptr;
        SetFormat(type.pbFormat, type.cbFormat);
    }
    MediaType(const MediaType& other) : MediaType(other.type_) {}
    MediaType(MediaType&& other) noexcept { std::swap(type_, other.type_); }
    MediaType& operator=(MediaType other) noexcept {
        std::swap(type_, other.type_);
        return *this;
    }
    ~MediaType() { CoTaskMemFree(type_.pbFormat); }

    const AM_MEDIA_TYPE& Get() const { return type_; }
    AM_MEDIA_TYPE& Get() { return type_; }
    /// Gives the type away, whose format the caller frees.
    AM_MEDIA_TYPE Detach() { return std::exchange(type_, {}); }

    /// The format, when it is one of that kind and whole.
    template <typename Format>
    const Format* FormatAs(REFGUID formatType) const {
        const bool isWhole = type_.formattype == formatType && type_.cbFormat >= sizeof(Format);
        return isWhole ? reinterpret_cast<const Format*>(type_.pbFormat) : nullptr;
    }

private:
    void SetFormat(const void* format, ULONG size) {
        type_.pbFormat = size > 0 ? static_cast<BYTE*>(CoTaskMemAlloc(size)) : nullptr;
        type_.cbFormat = type_.pbFormat ? size : 0;
        if (type_.pbFormat) std::memcpy(type_.pbFormat, format, size);
    }

    AM_MEDIA_TYPE type_{};
};

inline AM_MEDIA_TYPE* GiveOut(const MediaType& type) {
    auto* copy = static_cast<AM_MEDIA_TYPE*>(CoTaskMemAlloc(sizeof(AM_MEDIA_TYPE)));
    if (copy) *copy = MediaType(type).Detach();
    return copy;
}
/// Frees a type that somebody gave out.
inline void FreeMediaType(AM_MEDIA_TYPE* type) {
    if (type) CoTaskMemFree(type->pbFormat);
    CoTaskMemFree(type);
}
