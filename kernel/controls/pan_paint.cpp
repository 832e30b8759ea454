#include <array>

#include "kernel/controls/pan_record.h"
#include "kernel/ui/ui_resources.h"
#include "platform/screen/image_list.h"
#include "platform/screen/painter.h"

namespace {

constexpr int PuckImage = 0, PuckFocusImage = 1, FirstSpeakerImage = 2;
constexpr DWORD MarkWhereBlack = 0x00500325;  ///< the pattern where it was black, and black elsewhere

/// Speakers in the corners are bands across them.
std::array<PointF, 4> CornerShape(const RECT& place, bool isRising) {
    const double width = place.right - place.left, height = place.bottom - place.top;
    std::array<PointF, 4> shape{{{width * 2 / 3, 0}, {width, height / 3}, {width / 3, height}, {0, height * 2 / 3}}};
    for (PointF& point : shape) {
        if (!isRising) point.x = width - point.x;
        point.x += place.left;
        point.y += place.top;
    }
    return shape;
}

}  // namespace

void tQVPAN::DrawRails(HDC dc) const {
    const RECT& travel = layout_.travel;
    for (int zone = 1; PanSideOf(zone) >= 0; ++zone) {
        if (!layout_.HasBand(zone)) continue;
        const LONG at = layout_.Rail(zone);
        const int side = PanSideOf(zone);
        const RECT rail = side == PanLeft || side == PanRight ? RECT{at, travel.top, at + 1, travel.bottom}
                                                              : RECT{travel.left, at, travel.right, at + 1};
        FillRect(dc, &rail, QvGetUIBrush(COLOR_BTNSHADOW));
    }
}

void tQVPAN::DrawSpeaker(HDC dc, int speaker, bool isPlaying) const {
    const RECT& place = layout_.places[static_cast<std::size_t>(speaker)];
    if (HasOwnPictures()) {
        const int image = FirstSpeakerImage + 2 * speaker + (isPlaying ? 1 : 0);
        ImageList_Draw(images_.images, image, dc, place.left, place.top, ILD_TRANSPARENT);
        return;
    }
    const COLORREF edge = isPlaying ? look::HoverEdge : GetSysColor(COLOR_BTNSHADOW);
    const COLORREF ground = isPlaying ? look::Done : GetSysColor(COLOR_BTNFACE);
    Painter painter(dc);
    if (speaker % 2) {
        painter.Fill(place, 2, ground);
        painter.Edge(place, 2, edge);
        return;
    }
    const auto shape = CornerShape(place, speaker == 0 || speaker == 4);
    painter.FillShape(shape, ground);
    painter.Stroke({shape[0], shape[1], shape[2], shape[3], shape[0]}, edge, 1);
}

void tQVPAN::Draw(HDC dc) const {
    if (images_.picture) {
        const BITMAPINFOHEADER& header = images_.picture->bmiHeader;
        SetStretchBltMode(dc, COLORONCOLOR);
        StretchDIBits(dc, area_.left, area_.top, area_.right - area_.left, area_.bottom - area_.top, 0, 0,
                      header.biWidth, header.biHeight, images_.bits, images_.picture, DIB_RGB_COLORS, SRCCOPY);
    } else {
        FillRect(dc, &area_, QvGetUIBrush(COLOR_BTNFACE));
    }
    if (!images_.picture || images_.railsOverPicture & 1) DrawRails(dc);
    if (layout_.hasBorder && (!images_.picture || images_.frameOverPicture & 1))
        FrameRect(dc, &area_, QvGetUIBrush(COLOR_BTNSHADOW));

    const DWORD silent = Silent();
    for (int i = 0; i < QVPAN_SPEAKERS; ++i)
        if (HasSpeaker(speakers_, i)) DrawSpeaker(dc, i, !HasSpeaker(silent, i));
    const RECT puck = layout_.PuckAt(place_);
    if (HasOwnPictures()) {
        ImageList_Draw(images_.images, PuckImage, dc, puck.left, puck.top, ILD_TRANSPARENT);
        return;
    }
    const double radius = (puck.right - puck.left) / 2.0;
    const PointF middle{puck.left + radius, puck.top + radius};
    Painter painter(dc);
    painter.Disc(middle, radius, GetSysColor(COLOR_WINDOW));
    painter.Ring(middle, radius, GetSysColor(COLOR_HIGHLIGHT), 2);
}

void tQVPAN::PlaceCaret() {
    if (!hasFocus_) return;
    caret_.Place(window_, layout_.field, !IsHeld(), [this](HDC dc, HBRUSH mark) {
        const RECT place = focused_ < 0 ? layout_.PuckAt(place_) : layout_.places[static_cast<std::size_t>(focused_)];
        const HGDIOBJ brush = SelectObject(dc, mark), pen = SelectObject(dc, GetStockObject(NULL_PEN));
        if (HasOwnPictures()) {
            const int image = focused_ < 0 ? PuckFocusImage : FirstSpeakerImage + 2 * focused_;
            int width = 0, height = 0;
            ImageList_GetIconSize(images_.images, &width, &height);
            ImageList_Draw(images_.images, image, dc, place.left, place.top, ILD_MASK);
            PatBlt(dc, place.left, place.top, width, height, MarkWhereBlack);
        } else if (focused_ < 0) {
            Ellipse(dc, place.left + 3, place.top + 3, place.right - 3, place.bottom - 3);
        } else {
            FillRect(dc, &place, mark);
        }
        SelectObject(dc, pen);
        SelectObject(dc, brush);
    });
}
