#pragma once

#include <vector>

#include "platform/media/picture.h"

// What goes in and out of the runtime: a piece of sound, or one picture.

struct INSSBuffer : IUnknown {
    virtual HRESULT GetBufferAndLength(BYTE** buffer, DWORD* length) = 0;
    virtual HRESULT SetLength(DWORD length) = 0;  ///< at most what was asked for
};
template <>
inline constexpr IID InterfaceId<INSSBuffer>{
    0x8D2E6B41, 0x07FA, 0x4C39, {0xB5, 0x18, 0x6E, 0x90, 0xC2, 0x3D, 0x5A, 0x77}};

class MemoryBuffer final : public ComObject<INSSBuffer> {
public:
    explicit MemoryBuffer(std::size_t bytes) : bytes_(bytes), length_(static_cast<DWORD>(bytes)) {}

    HRESULT GetBufferAndLength(BYTE** buffer, DWORD* length) override {
        *buffer = bytes_.data();
        *length = length_;
        return S_OK;
    }
    HRESULT SetLength(DWORD length) override {
        if (length > bytes_.size()) return E_INVALIDARG;
        length_ = length;
        return S_OK;
    }

private:
    std::vector<BYTE> bytes_;
    DWORD length_;
};

/// A picture as it was decoded. It becomes 24-bit pixels from the bottom up when somebody asks for bytes; whoever codes
/// with this layer asks for IMediaPicture.
class PictureBuffer final : public ComObject<INSSBuffer> {
public:
    PictureBuffer(ComPtr<IMediaPicture> picture, std::size_t bytes) : picture_(std::move(picture)), bytes_(bytes) {}

    HRESULT GetBufferAndLength(BYTE** buffer, DWORD* length) override {
        if (bits_.empty()) {
            bits_.resize(bytes_);
            if (const HRESULT hr = picture_->CopyBits(bits_.data(), 24); FAILED(hr)) return hr;
        }
        *buffer = bits_.data();
        *length = static_cast<DWORD>(bits_.size());
        return S_OK;
    }
    HRESULT SetLength(DWORD) override { return E_NOTIMPL; }

private:
    HRESULT QueryInterface(REFIID iid, void** object) override {
        return iid == InterfaceId<IMediaPicture> ? picture_->QueryInterface(iid, object)
                                                 : ComObject::QueryInterface(iid, object);
    }

    ComPtr<IMediaPicture> picture_;
    std::size_t bytes_;
    std::vector<BYTE> bits_;
};
