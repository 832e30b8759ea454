#include "app/conversion/job/video_source_stream.h"

#include <algorithm>
#include <cstring>

#include "kernel/image/dibcopy.h"
#include "platform/media/picture_area.h"

namespace {

constexpr DWORD CopySmoothly = 3 | QVDIB_AREA;  // what shrinks flickers otherwise

/// The header with the masks or colours that stand behind it.
DWORD FormatBytes(const BITMAPINFOHEADER* header) {
    if (header->biCompression == BI_BITFIELDS) return header->biSize + 3 * sizeof(DWORD);
    return header->biSize + header->biClrUsed * static_cast<DWORD>(sizeof(RGBQUAD));
}

/// Where the pixels of a packed picture begin.
DWORD PixelOffset(const BITMAPINFOHEADER* header) {
    const bool usesAllColours = !header->biClrUsed && header->biCompression == BI_RGB && header->biBitCount <= 8;
    return FormatBytes(header) + (usesAllColours ? (1u << header->biBitCount) * DWORD{sizeof(RGBQUAD)} : 0);
}

}  // namespace

void* VideoSourceStream::FindInterface(REFIID iid) {
    if (iid == InterfaceId<IQvFileStream>) return static_cast<IQvFileStream*>(this);
    // Greys, palettes and the like are made out of bitmaps.
    const bool hasPictures = pictures_ && (!output_ || output_->biBitCount >= 24);
    if (iid == InterfaceId<IQvPictureStream> && !hasPictures) return nullptr;
    return ComObject::FindInterface(iid);
}

/// A writer that gets the source's own frames may know more about its streams than the contract says.
HRESULT VideoSourceStream::QueryInterface(REFIID iid, void** object) {
    const HRESULT hr = ComObject::QueryInterface(iid, object);
    return hr == E_NOINTERFACE && source_ && !output_ ? source_->QueryInterface(iid, object) : hr;
}

HRESULT VideoSourceStream::SetSource(IQvVideoStream* source, LONGLONG start, LONGLONG count) {
    output_.reset();
    source_ = ComPtr(source);
    pictures_ = source_.As<IQvPictureStream>();
    LONGLONG sourceFrames = 0;
    if (const HRESULT hr = source->GetFrameCount(&sourceFrames); FAILED(hr)) return hr;
    if (const HRESULT hr = source->GetFrameRate(&rate_); FAILED(hr)) return hr;
    start_ = std::max<LONGLONG>(start, 0);
    const LONGLONG left = std::max<LONGLONG>(sourceFrames - start_, 0);
    count_ = count > 0 ? std::min(count, left) : left;
    limit_ = count > 0 ? count : INT64_MAX;

    DWORD formatSize = 0, extraSize = 0;
    if (const HRESULT hr = source->GetFormat(nullptr, 0, &formatSize, nullptr, 0, &extraSize); FAILED(hr)) return hr;
    if (formatSize < sizeof(BITMAPINFOHEADER)) return E_FAIL;
    sourceFormat_.assign(formatSize, 0);
    sourceExtra_.assign(extraSize, 0);
    return source->GetFormat(reinterpret_cast<BITMAPINFO*>(sourceFormat_.data()), formatSize, &formatSize,
                             reinterpret_cast<QVVIDEO_FORMAT_EXTRA*>(sourceExtra_.data()), extraSize, &extraSize);
}

HRESULT VideoSourceStream::SetOutputFormat(const BITMAPINFOHEADER* format, double pixelAspect) {
    const BITMAPINFOHEADER* source = SourceHeader();
    const QVPIXELTYPE type = QvGetPixelType(format);
    const LONG width = format->biWidth, height = std::abs(format->biHeight);
    QVVIDEO_FORMAT_EXTRA extra{};
    std::copy_n(sourceExtra_.begin(), std::min(sourceExtra_.size(), sizeof extra), reinterpret_cast<BYTE*>(&extra));
    const PictureArea area = AreaForFilm({source->biWidth, std::abs(source->biHeight), extra.pixelAspect},
                                         {width, height, pixelAspect}, 2, 4);
    area_ = {area.left, area.top, area.left + area.width, area.top + area.height};
    if (area == PictureArea{0, 0, width, height} && width == source->biWidth && height == std::abs(source->biHeight) &&
        format->biBitCount == source->biBitCount && type == QvGetPixelType(source)) {
        output_.reset();
        return S_OK;
    }
    BITMAPINFOHEADER* dib = nullptr;
    const HRESULT hr = QvDibAlloc(&dib, type, width, height, nullptr, 0, QVDIB_ZEROINIT);
    output_.reset(dib);
    return hr;
}

HRESULT VideoSourceStream::GetStreamId(DWORD* kind, LONG* numberInKind, LONG* number) {
    if (kind) *kind = QVSTREAM_VIDEO;
    if (numberInKind) *numberInKind = 0;
    if (number) *number = 0;
    return S_OK;
}

HRESULT VideoSourceStream::GetFrameRate(double* rate) {
    *rate = rate_;
    return S_OK;
}

HRESULT VideoSourceStream::GetFrameCount(LONGLONG* frames) {
    *frames = count_;
    return S_OK;
}

HRESULT VideoSourceStream::GetFormat(BITMAPINFO* format, DWORD formatSize, DWORD* formatNeeded,
                                     QVVIDEO_FORMAT_EXTRA* extra, DWORD extraSize, DWORD* extraNeeded) {
    const BITMAPINFOHEADER* header = output_ ? output_.get() : SourceHeader();
    const DWORD bytes = output_ ? FormatBytes(header) : static_cast<DWORD>(sourceFormat_.size());
    if (format && formatSize >= bytes) std::memcpy(format, header, bytes);
    if (formatNeeded) *formatNeeded = bytes;
    if (extra && extraSize >= sourceExtra_.size())
        std::copy(sourceExtra_.begin(), sourceExtra_.end(), reinterpret_cast<BYTE*>(extra));
    if (extraNeeded) *extraNeeded = static_cast<DWORD>(sourceExtra_.size());
    return S_OK;
}

HRESULT VideoSourceStream::ReadFrame(LONGLONG frame, void** bits, LONG* pitch, const BITMAPINFO** format,
                                     const QVVIDEO_FORMAT_EXTRA** extra, LONGLONG* delivered, DWORD flags,
                                     const QVVIDEO_COMPRESSED_FORMAT* wanted) {
    if (output_ && (flags & QVREADFRAME_COMPRESSED)) return S_FALSE;
    if (frame < 0) return E_INVALIDARG;
    if (frame >= limit_) return S_FALSE;

    void* sourceBits = nullptr;
    LONG sourcePitch = 0;
    const BITMAPINFO* sourceFormat = nullptr;
    const HRESULT hr =
        source_->ReadFrame(start_ + frame, &sourceBits, &sourcePitch, &sourceFormat, extra, delivered, flags, wanted);
    if (hr == E_INVALIDARG && frame > 0) return S_FALSE;
    if (hr != S_OK) return hr;
    if (delivered) *delivered -= start_;
    if (!output_) {
        *bits = sourceBits;
        if (pitch) *pitch = sourcePitch;
        if (format) *format = sourceFormat;
        return S_OK;
    }

    const BITMAPINFOHEADER* header = sourceFormat ? &sourceFormat->bmiHeader : SourceHeader();
    BYTE* bottom = static_cast<BYTE*>(sourceBits);
    if (sourcePitch < 0) bottom += static_cast<LONGLONG>(-sourcePitch) * (std::abs(header->biHeight) - 1);
    BYTE* const pixels = reinterpret_cast<BYTE*>(output_.get()) + PixelOffset(output_.get());
    const HRESULT copied =
        QvDibCopy(output_.get(), pixels, &area_, 0, header, bottom, nullptr, sourcePitch, CopySmoothly);
    source_->UnlockFrame(1);
    if (FAILED(copied)) return copied;
    *bits = pixels;
    if (pitch) *pitch = 0;
    if (format) *format = reinterpret_cast<const BITMAPINFO*>(output_.get());
    return S_OK;
}

HRESULT VideoSourceStream::ReadPicture(LONGLONG frame, IMediaPicture** picture) {
    if (frame < 0) return E_INVALIDARG;
    if (frame >= limit_) return S_FALSE;
    const HRESULT hr = pictures_->ReadPicture(start_ + frame, picture);
    return hr == E_INVALIDARG && frame > 0 ? S_FALSE : hr;
}

HRESULT VideoSourceStream::UnlockFrame(DWORD unlock) { return output_ ? S_OK : source_->UnlockFrame(unlock); }

HRESULT VideoSourceStream::GetCompressedFormat(const QVVIDEO_COMPRESSED_FORMAT** format, DWORD* size) {
    return output_ ? E_NOTIMPL : source_->GetCompressedFormat(format, size);
}
