#include <algorithm>
#include <vector>

#include "kernel/controls/colour_picker_record.h"
#include "kernel/ui/ui_resources.h"
#include "platform/screen/painter.h"

namespace {

constexpr LONG IconSize = 14;
constexpr LONG Check = 5;  // the squares behind a colour that lets through
constexpr LONG MarkerSize = 5;

/// One pixel after the other, drawn over the whole area.
void DrawPixels(HDC dc, const RECT& area, LONG width, LONG height, const std::vector<DWORD>& pixels) {
    const BITMAPINFO info{
        {.biSize = sizeof(BITMAPINFOHEADER), .biWidth = width, .biHeight = -height, .biPlanes = 1, .biBitCount = 32},
        {}};
    SetStretchBltMode(dc, COLORONCOLOR);
    StretchDIBits(dc, area.left, area.top, area.right - area.left, area.bottom - area.top, 0, 0, width, height,
                  pixels.data(), &info, DIB_RGB_COLORS, SRCCOPY);
}

DWORD PixelOf(COLORREF colour) { return GetRValue(colour) << 16 | GetGValue(colour) << 8 | GetBValue(colour); }

void FillColour(HDC dc, const RECT& area, COLORREF colour) {
    const HBRUSH brush = CreateSolidBrush(colour);
    FillRect(dc, &area, brush);
    DeleteObject(brush);
}

void FrameAround(HDC dc, RECT area) {
    InflateRect(&area, 1, 1);
    FrameRect(dc, &area, QvGetUIBrush(COLOR_BTNSHADOW));
}

QVDIBPIXEL Blend(const QVDIBPIXEL& colour, float share, float other) {
    const auto mix = [=](float value) { return (1 - share) * value + share * other; };
    return {mix(colour.blue), mix(colour.green), mix(colour.red), 1};
}

/// A small triangle whose tip is at the point.
void DrawTip(Painter& painter, POINT tip, bool pointsUp) {
    const double x = tip.x, y = tip.y;
    const std::array<PointF, 3> shape =
        pointsUp ? std::array<PointF, 3>{{{x + 0.5, y},
                                          {x + MarkerSize + 0.5, y + MarkerSize},
                                          {x - MarkerSize + 0.5, y + MarkerSize}}}
                 : std::array<PointF, 3>{
                       {{x, y + 0.5}, {x + MarkerSize, y + MarkerSize + 0.5}, {x + MarkerSize, y - MarkerSize + 0.5}}};
    painter.FillShape(shape, look::Glyph);
}

}  // namespace

/// Grey while nothing can be chosen.
COLORREF ColourPicker::Shown(const QVDIBPIXEL& colour) const {
    const auto byte = [](float value) { return static_cast<DWORD>(std::clamp(value, 0.0f, 1.0f) * 255); };
    if (IsEnabled()) return RGB(byte(colour.red), byte(colour.green), byte(colour.blue));
    const DWORD grey = byte((colour.red + colour.green + colour.blue) / 3);
    return RGB(grey, grey, grey);
}

void ColourPicker::DrawBar(HDC dc, int channel) const {
    const RECT& bar = layout_.bars[channel];
    const LONG width = bar.right - bar.left;
    if (width <= 0 || bar.bottom <= bar.top) return;
    std::vector<DWORD> pixels(static_cast<std::size_t>(width));
    const Channels channels = Read();
    for (LONG x = 0; x < width; ++x) {
        Channels at = channels;
        at[channel] = static_cast<float>(x) / static_cast<float>(width);
        QVDIBPIXEL colour{at[2], at[1], at[0], 1};
        const QVHSL hsl{at[0], at[1], at[2], 1};
        if (isHsl_) QVHSL_To_QVDIBPIXEL(&colour, &hsl);
        pixels[x] = PixelOf(Shown(colour));
    }
    DrawPixels(dc, bar, width, 1, pixels);
    FrameAround(dc, bar);
}

void ColourPicker::DrawField(HDC dc) {
    const RECT& field = layout_.field;
    const LONG width = field.right - field.left, height = field.bottom - field.top;
    if (width <= 0 || height <= 0) return;
    if (fieldPixels_.empty()) {
        fieldPixels_.reserve(static_cast<std::size_t>(width) * height);
        for (LONG y = 0; y < height; ++y)
            for (LONG x = 0; x < width; ++x) {
                const QVHSL hsl{double(x) / width, 1, 1 - double(y) / height, 1};
                QVDIBPIXEL colour{};
                QVHSL_To_QVDIBPIXEL(&colour, &hsl);
                fieldPixels_.push_back(PixelOf(Shown(colour)));
            }
    }
    DrawPixels(dc, field, width, height, fieldPixels_);
    FrameAround(dc, field);
}

void ColourPicker::DrawSwatch(HDC dc) const {
    const RECT& swatch = layout_.swatch;
    if (!HasAlpha()) {
        FillColour(dc, swatch, Shown(colour_));
    } else {
        for (LONG y = swatch.top; y < swatch.bottom; ++y) {
            const float share = float(y - swatch.top) / float(swatch.bottom - swatch.top);
            const COLORREF dark = Shown(Blend(colour_, share, 0.5f)), light = Shown(Blend(colour_, share, 1));
            for (LONG x = swatch.left; x < swatch.right; x += Check) {
                const bool isLight = ((x - swatch.left) / Check + y / Check) % 2 == 0;
                FillColour(dc, {x, y, std::min(x + Check, swatch.right), y + 1}, isLight ? light : dark);
            }
        }
    }
    FrameAround(dc, swatch);
}

void ColourPicker::DrawWarning(HDC dc) const {
    if (!HasWarning()) return;
    const RECT& r = layout_.warning;
    const double left = r.left, right = r.right, top = r.top, bottom = r.bottom, middle = (left + right) / 2;
    Painter painter(dc);
    painter.FillShape(std::array<PointF, 3>{{{left, bottom}, {middle, top}, {right, bottom}}}, RGB(255, 200, 0));
    painter.Stroke({{left, bottom}, {middle, top}, {right, bottom}, {left, bottom}}, RGB(100, 78, 0), 1);
    const double centre = (top + bottom) / 2, from = left + (right - left) * 3 / 8, to = left + (right - left) * 5 / 8;
    const double foot = bottom - 2, waist = top + (bottom - top) * 3 / 4;
    if (gamut_ == PickerNtsc) {
        painter.Stroke({{from, foot}, {from, centre}, {to, foot}, {to, centre}}, look::Glyph, 1);
    } else if (gamut_ == PickerPal) {
        painter.Stroke({{from, foot}, {from, centre}, {to, centre}, {to, waist}, {from, waist}}, look::Glyph, 1);
    } else {
        painter.Stroke({{middle, top + 0.4 * (bottom - top)}, {middle, bottom - 5}}, look::Glyph);
        painter.Disc({middle, bottom - 2.5}, 1, look::Glyph);
    }
    FillColour(dc, layout_.correction, Shown(corrected_));
    FrameAround(dc, layout_.correction);
}

void ColourPicker::DrawButtons(HDC dc) const {
    const UINT state = IsEnabled() ? 0 : DFCS_INACTIVE;
    const auto corner = [](const RECT& r) {
        return POINT{(r.left + r.right - IconSize) / 2, (r.top + r.bottom - IconSize) / 2};
    };
    RECT place = layout_.screenButton;
    DrawFrameControl(dc, &place, DFC_BUTTON, DFCS_BUTTONPUSH | state);
    const POINT dropper = corner(place);
    const double x = dropper.x, y = dropper.y;
    const COLORREF ink = IsEnabled() ? look::Glyph : look::GreyGlyph;
    {
        Painter painter(dc);
        painter.Stroke({{x + 2, y + 12}, {x + 8, y + 6}}, ink, 2);
        painter.Stroke({{x + 6.5, y + 4.5}, {x + 9.5, y + 7.5}}, ink);
        painter.Disc({x + 10.5, y + 3.5}, 2, ink);
    }
    if (!canSwitch_) return;
    place = layout_.spaceButton;
    DrawFrameControl(dc, &place, DFC_BUTTON, DFCS_BUTTONPUSH | state);
    const POINT icon = corner(place);
    for (LONG i = 0; i < 12; ++i) {
        const QVHSL hsl{i / 14.0, 0.8, 0.5, 1};
        QVDIBPIXEL colour{};
        QVHSL_To_QVDIBPIXEL(&colour, &hsl);
        FillColour(dc, {icon.x + 1, icon.y + 1 + i, icon.x + 6, icon.y + 2 + i}, Shown(colour));
    }
    constexpr QVDIBPIXEL Primaries[] = {{0, 0, 1, 1}, {0, 1, 0, 1}, {1, 0, 0, 1}};
    for (LONG i = 0; i < 3; ++i)
        FillColour(dc, {icon.x + 8, icon.y + 1 + 4 * i, icon.x + 13, icon.y + 5 + 4 * i}, Shown(Primaries[i]));
}

void ColourPicker::DrawMarkers(HDC dc) const {
    const RECT& swatch = layout_.swatch;
    if (HasAlpha()) PatBlt(dc, swatch.left, MarkerOf(PickerSwatch).y, swatch.right - swatch.left, 1, DSTINVERT);
    Painter painter(dc);
    for (int part = PickerBar; part < PickerSwatch; ++part) DrawTip(painter, MarkerOf(part), true);
    if (HasAlpha()) DrawTip(painter, MarkerOf(PickerSwatch), false);
    const POINT marker = MarkerOf(PickerField);
    if (PlaceInField().hue) {
        painter.Ring({marker.x + 0.5, marker.y + 0.5}, 5, RGB(0, 0, 0), 1);
        painter.Ring({marker.x + 0.5, marker.y + 0.5}, 4, RGB(255, 255, 255), 1);
        return;
    }
    DrawTip(painter, marker, false);
    painter.Stroke({{double(layout_.field.left), marker.y + 0.5}, {double(layout_.field.right), marker.y + 0.5}},
                   PlaceInField().depth < 0.5 ? RGB(0, 0, 0) : RGB(255, 255, 255), 1);
}

void ColourPicker::DrawLabels(HDC dc) const {
    const char* const letters = isHsl_ ? "HSLA" : "RGBA";
    SetBkMode(dc, TRANSPARENT);
    SetTextColor(dc, GetSysColor(COLOR_BTNTEXT));
    const auto draw = [&](UINT font, RECT place, int index, UINT format) {
        const HGDIOBJ old = SelectObject(dc, QvGetUIFont(font));
        DrawText(dc, letters + index, 1, &place, DT_SINGLELINE | DT_CENTER | format);
        SelectObject(dc, old);
    };
    for (int i = 0; layout_.labelFont && i < 3; ++i) draw(layout_.labelFont, layout_.labels[i], i, 0);
    for (int i = 0; i < 4; ++i)
        if (edits_[i]) draw(layout_.editFont, layout_.editLabels[i], i, DT_VCENTER);
}

void ColourPicker::Paint() {
    PAINTSTRUCT paint;
    const HDC dc = BeginPaint(window_, &paint);
    const RECT client = Client();
    FillRect(dc, &client, QvGetUIBrush(COLOR_BTNFACE));
    DrawButtons(dc);
    for (int channel = 0; channel < 3; ++channel) DrawBar(dc, channel);
    DrawField(dc);
    DrawSwatch(dc);
    DrawWarning(dc);
    if (IsEnabled()) {
        DrawLabels(dc);
        DrawMarkers(dc);
        RECT mark = layout_.RectOf(focused_);
        InflateRect(&mark, 2, 2);
        if (HasFocus() && focused_ != PickerNone && focused_ < PickerEdit) Painter(dc).FocusRing(mark);
    }
    EndPaint(window_, &paint);
}
