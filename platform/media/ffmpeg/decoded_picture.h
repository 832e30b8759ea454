#pragma once

#include "platform/media/ffmpeg/colours.h"
#include "platform/media/ffmpeg/ffmpeg.h"
#include "platform/media/picture.h"

/// What a decoder gave, unchanged. Nobody writes into the frame: decoders still look at it.
class DecodedPicture final : public ComObject<IMediaPicture> {
public:
    /// The size is that of the stream: some films change theirs on the way.
    DecodedPicture(FramePtr frame, int width, int height) : frame_(std::move(frame)), width_(width), height_(height) {}
    /// NULL for a picture of somebody else.
    static ComPtr<DecodedPicture> From(IMediaPicture* picture) { return ComPtr(picture).As<DecodedPicture>(); }

    const AVFrame& Frame() const { return *frame_; }
    int Width() const { return width_; }
    int Height() const { return height_; }
    HRESULT CopyBits(BYTE* bits, int pixelBits) override;

private:
    void* FindInterface(REFIID iid) override;
    void FillPixels(const PackedPicture<BYTE>& packed) const;

    FramePtr frame_;
    int width_;
    int height_;
};
template <>
inline constexpr IID InterfaceId<DecodedPicture>{
    0x6D31C0E4, 0x21F7, 0x4B0A, {0xA5, 0x48, 0x7E, 0xC2, 0x19, 0x5F, 0x03, 0xB6}};
