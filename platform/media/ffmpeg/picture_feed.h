#pragma once

#include "platform/media/ffmpeg/decoded_picture.h"
#include "platform/media/ffmpeg/deinterlacer.h"
#include "platform/media/ffmpeg/picture_scaler.h"
#include "platform/media/picture_area.h"
#include "platform/screen/dib_format.h"

/// The frames that an encoder wants.
struct PictureForm {
    int width;
    int height;
    AVPixelFormat format = AV_PIX_FMT_YUV420P;
    ColourCode colours;
    DWORD fieldOrder = 0;  ///< 0 progressive, 1 upper field first, 2 lower field first
    /// How much wider the pixels of decoded pictures are shown than these; 0 when the frames take on their shape.
    double sourceAspect = 0;
};
PictureForm FormFor(const AVCodecContext& encoder, DWORD fieldOrder = 0, double sourceAspect = 0);

/// Makes frames for one encoder out of bitmaps, which may have any depth, and of decoded pictures. Both can have any
/// size. Where an odd one was rounded up for the encoder, the last column or line comes twice; where a decoded picture
/// would lose its shape, it gets black borders. Where it has fields and the frames have none, they show its first
/// moment.
class PictureFeed {
public:
    PictureFeed(const BITMAPINFOHEADER& header, const PictureForm& form);
    /// Times are in the encoder's unit.
    FramePtr NextFrame(const void* bits, std::int64_t time);
    FramePtr NextFrame(ComPtr<DecodedPicture> picture, std::int64_t time);

private:
    struct Pixels {
        PackedPicture<const BYTE> packed;
        int width;
        int height;
    };

    FramePtr NewPicture(AVPixelFormat format, int width, int height);
    FramePtr Finished(const AVFrame& samples, std::int64_t time) const;
    ComPtr<DecodedPicture> WithFittingFields(const ComPtr<DecodedPicture>& picture);
    PictureArea AreaOf(const DecodedPicture& picture) const;
    FramePtr WithBorders(FramePtr picture);
    bool IsNearlyRight(int width, int height) const;
    Pixels PixelsOf(const BYTE* bits);
    Pixels PixelsOf(DecodedPicture& picture);
    Pixels RoundedUp(const Pixels& pixels);
    FramePtr Fit(DecodedPicture& picture);
    FramePtr FitPixels(const Pixels& pixels);
    FramePtr FitPlanes(const AVFrame& picture, ColourCode code);
    void ChangeColours(const PlanarPicture& picture, ColourCode code) const;
    void RepeatEdges(const PlanarPicture& picture) const;

    DibFormat bitmaps_;
    const PictureForm form_;
    PictureArea area_;                    ///< that pictures get in the frames
    bool sharesColours_;                  ///< between the lines of the encoder's planes
    std::vector<std::uint32_t> pixels_;   ///< of bitmaps that nobody can read as they are
    std::vector<std::uint32_t> rounded_;  ///< the same for the scaler
    BufferPoolPtr buffers_;
    std::vector<FramePtr> bordered_;  ///< those with borders, which come again
    Deinterlacer deinterlacer_;
    PictureScaler toPlanes_;
    PictureScaler toForm_;
    ComPtr<DecodedPicture> source_;  ///< the last one, which may come again
    FramePtr fitted_;                ///< made of it
};
