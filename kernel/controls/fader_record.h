#pragma once

#include "kernel/controls/fader.h"
#include "kernel/controls/slider_record.h"

struct FaderLayout {
    bool hasRoom = false;
    bool isGroove = false;  ///< a thin line in the middle of the track's room
    LONG border = 0;
    LONG thumbLength = 0;
    RECT track{};
    std::array<RECT, 2> bands{};  ///< in which the thumbs move; those of a pair share the middle
    SliderLine line;
    SIZE leastSize{};

    RECT ThumbAt(std::size_t thumb, LONG pixel) const;
};
/// `thumb`: NULL in the usual look.
FaderLayout LayOutFader(RECT area, DWORD style, const SliderThumb* thumb);

struct tQVFADER final : Slider {
    explicit tQVFADER(const SliderSetup& setup, QVFADERSCROLL scroll = nullptr);

    std::optional<LRESULT> Handle(UINT message, WPARAM wParam, LPARAM lParam) override;
    void Draw(HDC dc) const override;
    bool DrawThumbs(HDC dc) const;
    const FaderLayout& Layout() const { return layout_; }
    HBITMAP SetThumb(HBITMAP image, HBITMAP mask);
    void SetHost(HWND host);
    void SetScrollProcedure(QVFADERSCROLL scroll, void* userData);

private:
    void LayOut() override { layout_ = LayOutFader(area_, style_, hasBitmapLook_ ? &thumb_ : nullptr); }
    int HitTest(POINT point) const override;
    RECT GripOf(std::size_t thumb) const override {
        return layout_.ThumbAt(thumb, Line().PixelOf(scale_, values_[thumb]));
    }
    SliderLine Line() const override { return layout_.line; }
    SliderStepping Stepping() const override { return SliderStepping::UpwardWithZero; }
    int CodeOfArrow(WPARAM key) const override;
    void CallScrollProcedure(int code) override;
    LRESULT HandlePrivate(UINT message, WPARAM wParam, LPARAM lParam) override;
    LONG SetPosition(LONG value, bool paints) override { return SetThumbValue(0, value, paints); }
    void ChooseThumb(POINT point) override;
    void GoHome() override;
    void Step(int code) override;
    void TakeOtherKey(WPARAM key, LPARAM data) override;
    void OnWheel(WPARAM wParam, LPARAM lParam) override;

    bool IsPair() const { return (style_ & QVFDS_PAIR) != 0; }
    std::size_t Count() const { return IsPair() ? 2 : 1; }
    std::optional<std::size_t> ThumbUnder(POINT point) const;
    bool IsInInnerHalf(std::size_t thumb, POINT point) const;
    void SetStyle(DWORD style);
    void SetUp(const QVFADERSETUP& setup);
    void Select(DWORD selection);
    LONG SetThumbValue(std::size_t thumb, LONG value, bool paints);
    LRESULT SetThumbs(WPARAM wParam, LPARAM lParam);
    LRESULT GetThumbs(WPARAM wParam, LONG* values) const;
    bool ShowCursor() const;
    void DrawTrack(HDC dc) const;
    void DrawScale(HDC dc) const;

    QVFADERSCROLL scroll_;
    FaderLayout layout_;
    SliderThumb thumb_;
    bool hasBitmapLook_ = false;
    bool grabsAll_ = false;
    bool hidesRightButton_ = false;
    LONG lineStep_ = 1;
    LONG pageStep_ = 0;
};
