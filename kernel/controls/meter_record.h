#pragma once

#include <array>
#include <optional>
#include <string>
#include <vector>

#include "kernel/controls/meter.h"
#include "kernel/controls/slider_record.h"

/// From amplitudes to pixels. Full scale lies `length` pixels from silence; `visible` of them show, from the top on.
struct MeterScale {
    LONG range = 32768;
    LONG shown = 0;
    bool isLogarithmic = false;
    LONG visible = 0;
    LONG length = 0;

    double Least() const { return 1.0 / range; }
    /// What is shown, where only a part of the range is.
    LONG ShownPart() const { return shown >= 2 && shown < range ? shown : 0; }
    int Decibels() const;
    void Fit(LONG pixels);
    LONG PositionOf(double amplitude) const;
};

struct MeterTick {
    int decibels;
    LONG position;
    bool hasLabel;
};
/// As many as there is room for, with a label where one fits.
std::vector<MeterTick> TicksOf(const MeterScale& scale, LONG labelSize);

struct MeterChannel {
    LONG level = 0;
    LONG peak = 0, valley = 0;  ///< held for a while
    LONG maximum = 0;           ///< until it is reset
    DWORD peakTime = 0, valleyTime = 0;
    LONG position = 0;
    LONG peakMark = -1, valleyMark = 0;
};

struct MeterBar {
    LONG from, to;  ///< across the meter
};

struct tQVMETER final {
    explicit tQVMETER(const SliderSetup& setup);

    std::optional<LRESULT> Handle(UINT message, WPARAM wParam, LPARAM lParam);
    static LRESULT DialogCode() { return DLGC_STATIC; }
    void Move(const RECT& area);
    void Draw(HDC dc, QVMETERGROUND ground, void* userData);
    void DrawWithGround(HDC dc) { Draw(dc, nullptr, nullptr); }
    void PlaceCaret() const {}
    void SetHost(HWND host);
    void SetSkin(const BITMAPINFO* skin, const POINT* point);

private:
    LRESULT HandlePrivate(UINT message, WPARAM wParam, LPARAM lParam);
    LRESULT GetValues(LONG MeterChannel::*value, WPARAM wParam, LONG* values) const;
    template <typename Store>
    LRESULT SetValues(WPARAM wParam, LPARAM lParam, Store&& store);
    LONG StoreLevel(MeterChannel& channel, LONG value) const;
    LRESULT SetRange(WPARAM wParam, LONG range);
    LRESULT Changed(WPARAM paints, LRESULT answer) const;
    void ResetClip();

    bool IsClip(LONG value) const { return value > clip_; }
    double AmplitudeOf(LONG value) const;
    std::string PeakText(LONG maximum, LONG width) const;
    bool CanShowClip() const { return showsClipText_ || !isFloat_; }
    std::string WidestText() const;

    void ShowMenu(LPARAM lParam);
    void DoCommand(int command);
    void TellMenuItem(WPARAM wParam, LPARAM lParam) const;
    LRESULT TellOwner(NMHDR* record, int code) const;
    HWND Target() const { return owner_ ? owner_ : GetParent(window_); }
    bool IsInBoxes(POINT point) const;
    void Click(POINT point);

    void Measure();
    LONG SizeAcross() const;
    std::vector<MeterBar> Bars() const;
    LONG Across() const { return isVertical_ ? area_.right - area_.left : area_.bottom - area_.top; }
    LONG Gap() const;
    bool SharesBox() const;
    LONG Frame() const { return style_ & (QVMES_GRADIENT | WS_BORDER) ? 1 : 0; }
    /// What frame and scale go around: the bar, or all of them.
    MeterBar PictureOf(const MeterBar& bar) const;
    RECT AreaOf(const MeterBar& bar) const;
    /// A part of a picture, by its distances from full scale.
    RECT Slice(const MeterBar& picture, LONG from, LONG to) const;
    RECT BoxOf(const MeterBar& bar) const;
    void Follow();
    void DrawFrame(HDC dc, const MeterBar& picture) const;
    void DrawBar(HDC dc, const MeterBar& bar, const MeterChannel& channel) const;
    void DrawZones(HDC dc, const MeterBar& picture, bool isLit) const;
    void DrawTicks(HDC dc, const MeterBar& picture, COLORREF colour) const;
    bool HasTicksOnBothSides(LONG width) const;
    void DrawBox(HDC dc, const RECT& box, LONG maximum) const;

    DWORD style_;
    HWND window_;
    HWND owner_;
    const int id_;
    const bool isWindowless_;
    RECT area_;
    HFONT font_ = nullptr;
    const BITMAPINFO* skin_ = nullptr;  ///< for the owner's ground
    POINT skinPoint_{};

    bool isVertical_;
    bool canShorten_ = true;
    bool isFloat_ = false;
    bool isBlank_ = false;
    bool showsClipText_ = false;
    MeterScale scale_;
    LONG clip_ = 32767;
    std::string format_ = "%.1f";
    std::size_t count_ = 1;
    std::array<MeterChannel, QVMETER_CHANNELS> channels_{};
    const QVMETERCOLOUR* colours_[2]{};  ///< the owner's, of plain and of blended zones
    std::size_t colourCounts_[2]{};

    SIZE digit_{};
    LONG boxLength_ = 0;  ///< along the bars
    LONG boxWidth_ = 0;   ///< across them, with labels in between
    LONG labelWidth_ = 0;
};
