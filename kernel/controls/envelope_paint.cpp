#include <algorithm>
#include <cmath>

#include "kernel/controls/envelope_record.h"
#include "kernel/ui/ui_resources.h"

void Envelope::DrawGrid(HDC dc) const {
    const DWORD kind = Style() & QVENS_GRIDMASK;
    if (kind == QVENS_NOGRID) return;
    const RECT client = Client();
    const HBRUSH brush = CreateSolidBrush(gridColour_);
    const auto draw = [&](int divisions, LONG length, auto&& line) {
        const int count = divisions > 0 ? std::min(divisions, length) : kind == QVENS_CENTRELINES ? 2 : 4;
        const int first = divisions > 0 ? 0 : 1;
        for (int i = first; i <= count - first; ++i) {
            const RECT place = line(std::min(static_cast<LONG>(std::lround(double(length) * i / count)), length - 1));
            FillRect(dc, &place, brush);
        }
    };
    draw(rows_, client.bottom, [&](LONG y) { return RECT{0, y, client.right, y + 1}; });
    draw(columns_, client.right, [&](LONG x) { return RECT{x, 0, x + 1, client.bottom}; });
    DeleteObject(brush);
    if (hasDiagonal_) {
        const HPEN pen = CreatePen(PS_DOT, 1, gridColour_);
        const HGDIOBJ old = SelectObject(dc, pen);
        MoveToEx(dc, 0, client.bottom - 1, nullptr);
        LineTo(dc, client.right, -1);
        SelectObject(dc, old);
        DeleteObject(pen);
    }
}

void Envelope::DrawCurve(HDC dc) const {
    Painter painter(dc);
    const COLORREF line = GetSysColor(COLOR_HIGHLIGHT);
    for (int i = 1; i < curve_.Count(); ++i) {
        const POINT from = PixelOf(curve_.points[i - 1]), to = PixelOf(curve_.points[i]);
        painter.Stroke({{double(from.x), double(from.y)}, {double(to.x), double(to.y)}}, line);
    }
    for (int i = 0; i < curve_.Count(); ++i) {
        const RECT square = SquareOf(curve_.points[i]);
        painter.Fill(square, 2, GetSysColor(curve_.IsSelected(i) ? COLOR_HIGHLIGHT : COLOR_WINDOW));
        painter.Edge(square, 2, curve_.IsSelected(i) ? line : GetSysColor(COLOR_3DDKSHADOW));
    }
}

/// A picture of the owner's, or a plain colour.
void Envelope::DrawGround(HDC dc) const {
    const RECT client = Client();
    BITMAP picture{};
    if (background_ && GetObject(background_, sizeof picture, &picture)) {
        const HDC memory = CreateCompatibleDC(dc);
        const HGDIOBJ old = SelectObject(memory, background_);
        StretchBlt(dc, 0, 0, client.right, client.bottom, memory, 0, 0, picture.bmWidth, picture.bmHeight, SRCCOPY);
        SelectObject(memory, old);
        DeleteDC(memory);
    } else {
        const HBRUSH brush = CreateSolidBrush(ground_);
        FillRect(dc, &client, brush);
        DeleteObject(brush);
    }
}

void Envelope::Paint() {
    PAINTSTRUCT paint;
    const HDC dc = BeginPaint(window_, &paint);
    const RECT client = Client();
    DrawGround(dc);
    DrawGrid(dc);
    if (IsEnabled()) {
        const LONG x = drag_ == Drag::Marker ? corner_.x : MarkerPixel();
        const RECT marker{x - 1, 0, x + 1, client.bottom};
        if (curve_.hasMarker) FillRect(dc, &marker, QvGetUIBrush(COLOR_HIGHLIGHT));
        DrawCurve(dc);
    }
    if (drag_ == Drag::Band) {
        const RECT band{std::min(anchor_.x, corner_.x), std::min(anchor_.y, corner_.y), std::max(anchor_.x, corner_.x),
                        std::max(anchor_.y, corner_.y)};
        DrawFocusRect(dc, &band);
    }
    if (HasFocus()) Painter(dc).FocusRing(client, 0);
    EndPaint(window_, &paint);
}
