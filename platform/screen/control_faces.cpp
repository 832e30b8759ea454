#include "platform/screen/control_faces.h"

#include <algorithm>

#include "platform/screen/pixels.h"

namespace {

constexpr double CheckRadius = 3;
constexpr double FieldRadius = 2;
constexpr double SmallRadius = 2;
constexpr int ThumbWidth = 6;

constexpr COLORREF ButtonTop = RGB(255, 255, 255);
constexpr COLORREF ButtonBottom = RGB(245, 246, 248);
constexpr COLORREF ButtonLowerEdge = RGB(174, 181, 191);
constexpr COLORREF HoverGround = RGB(241, 245, 252);
constexpr COLORREF DefaultInnerEdge = RGB(169, 196, 238);

RECT Shrunk(const RECT& r, int by) { return {r.left + by, r.top + by, r.right - by, r.bottom - by}; }

RECT CheckSquare(const RECT& area) {
    const int width = area.right - area.left, height = area.bottom - area.top;
    const int size = std::min({width, height, CheckBoxSize});
    const int left = area.left + (width - size) / 2, top = area.top + (height - size) / 2;
    return {left, top, left + size, top + size};
}

COLORREF CheckEdge(const ControlState& state) {
    if (state.isDisabled) return GetSysColor(COLOR_BTNSHADOW);
    return state.isHot || state.isPressed ? GetSysColor(COLOR_HIGHLIGHT) : GetSysColor(COLOR_3DDKSHADOW);
}

COLORREF CheckGround(const ControlState& state) {
    if (state.isDisabled) return state.isChecked ? look::GreyGlyph : GetSysColor(COLOR_BTNFACE);
    if (state.isChecked) return GetSysColor(COLOR_HIGHLIGHT);
    if (state.isPressed) return look::Pressed;
    return state.isHot ? HoverGround : GetSysColor(COLOR_WINDOW);
}

// Flat buttons show their ground only while the pointer is at work on them.
void PaintFlatGround(Painter& painter, const RECT& area, const ControlState& state) {
    painter.Fill(area, 0, GetSysColor(COLOR_BTNFACE));
    if (state.isDisabled) return;
    if (state.isPressed)
        painter.Fill(area, SmallRadius, look::Pressed);
    else if (state.isHot)
        painter.Fill(area, SmallRadius, look::Hover);
}

COLORREF GlyphColour(const ControlState& state) { return state.isDisabled ? look::GreyGlyph : look::Glyph; }

}  // namespace

void PaintButton(HDC dc, const RECT& area, const ControlState& state) {
    Painter painter(dc);
    if (state.isDisabled) {
        painter.Fill(area, look::Radius, GetSysColor(COLOR_BTNFACE));
        painter.Edge(area, look::Radius, GetSysColor(COLOR_BTNSHADOW));
        return;
    }
    COLORREF edge = GetSysColor(COLOR_BTNSHADOW);
    if (state.isPressed) {
        painter.Fill(area, look::Radius, look::Pressed);
        edge = look::PressedEdge;
    } else if (state.isHot) {
        painter.Fill(area, look::Radius, HoverGround);
        edge = look::HoverEdge;
    } else {
        painter.FillShaded(area, look::Radius, ButtonTop, ButtonBottom);
    }
    if (state.isDefault) {
        painter.Edge(Shrunk(area, 1), look::Radius - 1, state.hasFocus ? look::FocusRing : DefaultInnerEdge,
                     state.hasFocus ? 2 : 1);
        painter.Edge(area, look::Radius, GetSysColor(COLOR_HIGHLIGHT));
        return;
    }
    if (state.hasFocus) return painter.FocusRing(area);
    painter.Edge(area, look::Radius, edge);
    if (!state.isPressed && !state.isHot)
        painter.Fill({area.left + 3, area.bottom - 1, area.right - 3, area.bottom}, 0, ButtonLowerEdge);
}

void PaintCheckBox(HDC dc, const RECT& area, const ControlState& state) {
    const RECT box = CheckSquare(area);
    Painter painter(dc);
    painter.Fill(box, CheckRadius, CheckGround(state));
    if (!state.isChecked) painter.Edge(box, CheckRadius, CheckEdge(state));
    if (state.isChecked) painter.CheckMark(box, GetSysColor(COLOR_HIGHLIGHTTEXT));
    if (state.hasFocus) painter.FocusRing(box, CheckRadius);
}

void PaintRadioButton(HDC dc, const RECT& area, const ControlState& state) {
    const RECT box = CheckSquare(area);
    const double radius = (box.right - box.left) / 2.0;
    const PointF centre{box.left + radius, box.top + radius};
    Painter painter(dc);
    painter.Disc(centre, radius, CheckGround(state));
    if (!state.isChecked) painter.Ring(centre, radius, CheckEdge(state));
    if (state.isChecked) painter.Disc(centre, radius * 0.42, GetSysColor(COLOR_HIGHLIGHTTEXT));
    if (state.hasFocus) painter.Ring(centre, radius, look::FocusRing, 2);
}

void PaintField(HDC dc, const RECT& area, COLORREF ground, const ControlState& state) {
    Painter painter(dc);
    painter.Fill(area, FieldRadius, ground);
    if (state.hasFocus) return painter.FocusRing(area, FieldRadius + 1);
    painter.Edge(area, FieldRadius, GetSysColor(COLOR_BTNSHADOW));
    if (!state.isDisabled) painter.Fill({area.left + 2, area.top, area.right - 2, area.top + 1}, 0, look::FieldTopEdge);
}

void PaintArrowButton(HDC dc, const RECT& area, Side pointsTo, const ControlState& state) {
    Painter painter(dc);
    PaintFlatGround(painter, area, state);
    const int room = std::min(area.right - area.left, area.bottom - area.top);
    painter.Chevron(area, pointsTo, GlyphColour(state), std::min(8, room - 2));
}

void PaintCloseButton(HDC dc, const RECT& area, const ControlState& state) {
    Painter painter(dc);
    PaintFlatGround(painter, area, state);
    const int room = std::min(area.right - area.left, area.bottom - area.top);
    painter.Cross(area, GlyphColour(state), std::min(8, room - 2));
}

void PaintScrollThumb(HDC dc, const RECT& area, bool isVertical, const ControlState& state) {
    RECT thumb = area;
    if (isVertical) {
        thumb.left = area.left + (area.right - area.left - ThumbWidth) / 2;
        thumb.right = thumb.left + ThumbWidth;
    } else {
        thumb.top = area.top + (area.bottom - area.top - ThumbWidth) / 2;
        thumb.bottom = thumb.top + ThumbWidth;
    }
    const bool isAtWork = state.isHot || state.isPressed;
    Painter(dc).Fill(thumb, ThumbWidth / 2.0, isAtWork ? GetSysColor(COLOR_3DDKSHADOW) : look::Thumb);
}
