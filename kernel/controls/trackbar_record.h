#pragma once

#include "kernel/controls/slider_record.h"
#include "kernel/controls/trackbar.h"

/// Where the parts lie. Without room there are none.
struct TrackbarLayout {
    bool hasRoom = false;
    bool hasTicks = false;
    bool hasArrows = false;
    bool isGroove = false;
    LONG margin = 0;
    LONG thumbLength = 0;
    RECT track{};
    RECT band{};  ///< in which the thumb moves
    RECT arrows{};
    SliderLine line;

    RECT ThumbAt(LONG pixel) const;
    /// The first one is the upper or the left one.
    RECT Arrow(bool isFirst) const;
};
/// `thumb`: NULL in the usual look.
TrackbarLayout LayOutTrackbar(const RECT& area, DWORD style, const SliderThumb* thumb);

inline SliderStepping TrackbarStepping(DWORD style) {
    return style & QVTBS_VERTICAL ? SliderStepping::Upward : SliderStepping::Rightward;
}

struct tQVTRACKBAR final : Slider {
    explicit tQVTRACKBAR(const SliderSetup& setup, QVTRACKBARSCROLL scroll = nullptr);

    void Draw(HDC dc) const override;
    bool DrawThumb(HDC dc) const;
    RECT GripOf(std::size_t thumb) const override { return layout_.ThumbAt(Line().PixelOf(scale_, values_[thumb])); }
    HBITMAP SetThumb(HBITMAP image, HBITMAP mask);

private:
    void LayOut() override { layout_ = LayOutTrackbar(area_, style_, hasBitmapLook_ ? &thumb_ : nullptr); }
    int HitTest(POINT point) const override;
    SliderLine Line() const override { return layout_.line; }
    SliderScale::Curve Curve() const override;
    SliderStepping Stepping() const override { return TrackbarStepping(style_); }
    int CodeOfArrow(WPARAM key) const override;
    void CallScrollProcedure(int code) override;
    LRESULT HandlePrivate(UINT message, WPARAM wParam, LPARAM lParam) override;
    void Redraw() const override;
    bool IsValuePerPixel() const override;
    void PressBeside() override { AcceptPress(); }
    void TellStart() override {}
    LRESULT SwitchFill(bool& fill, WPARAM paints, LPARAM on) const;

    bool HasThumb() const { return layout_.hasRoom && !isDisabled_; }
    void DrawTicks(HDC dc) const;
    void DrawTrack(HDC dc) const;
    void DrawArrows(HDC dc) const;

    const QVTRACKBARSCROLL scroll_;
    TrackbarLayout layout_;
    SliderThumb thumb_;
    bool hasBitmapLook_ = false;
    bool isFilled_ = true;
    bool isFilledFromHome_ = false;
};
