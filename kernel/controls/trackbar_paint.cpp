#include "kernel/controls/trackbar_record.h"
#include "kernel/ui/ui_resources.h"

namespace {

constexpr LONG LineWidth = 3;

void Fill(HDC dc, const RECT& area, int colour) { FillRect(dc, &area, QvGetUIBrush(colour)); }

}  // namespace

void tQVTRACKBAR::Draw(HDC dc) const {
    if (!layout_.hasRoom) return;
    if (layout_.hasTicks) DrawTicks(dc);
    DrawTrack(dc);
    if (DrawThumb(dc)) DrawFocus(dc);
    if (layout_.hasArrows) DrawArrows(dc);
}

void tQVTRACKBAR::DrawTicks(HDC dc) const {
    const RECT& track = layout_.track;
    const SliderRange& range = scale_.range;
    const LONG from = (IsVertical() ? track.top : track.left) + layout_.margin - 1;
    const LONG to = (IsVertical() ? track.bottom : track.right) - layout_.margin - 1;
    const bool spansZero = range.minimum < 0 && range.maximum > 0;
    const LONG middle = spansZero ? Line().PixelOf(scale_, 0) : (from + to + 1) / 2;
    for (const LONG at : {from, middle, to}) {
        if (IsVertical()) {
            Fill(dc, {area_.left, at, track.left - 1, at + 1}, COLOR_BTNSHADOW);
            Fill(dc, {track.right + 1, at, area_.right, at + 1}, COLOR_BTNSHADOW);
        } else {
            Fill(dc, {at, area_.top, at + 1, track.top - 1}, COLOR_BTNSHADOW);
            Fill(dc, {at, track.bottom + 1, at + 1, area_.bottom}, COLOR_BTNSHADOW);
        }
    }
}

void tQVTRACKBAR::DrawTrack(HDC dc) const {
    RECT track = layout_.track;
    LONG& from = IsVertical() ? track.left : track.top;
    LONG& to = IsVertical() ? track.right : track.bottom;
    from += (to - from - LineWidth) / 2;
    to = from + LineWidth;
    Fill(dc, track, COLOR_BTNSHADOW);
    if (!isFilled_) return;
    const LONG at = Line().PixelOf(scale_, Active());
    if (IsVertical()) {
        track.top = at;
    } else if (isFilledFromHome_) {
        const LONG home = Line().PixelOf(scale_, home_);
        track.left = std::min(at, home);
        track.right = std::max(at, home);
    } else {
        track.right = at;
    }
    Fill(dc, track, isDisabled_ ? COLOR_3DDKSHADOW : COLOR_HIGHLIGHT);
}

bool tQVTRACKBAR::DrawThumb(HDC dc) const {
    if (!HasThumb()) return false;
    RECT place = Grip();
    if (!thumb_.image) return DrawFrameControl(dc, &place, DFC_BUTTON, DFCS_BUTTONPUSH) != FALSE;
    thumb_.Draw(dc, place);
    return true;
}

void tQVTRACKBAR::DrawArrows(HDC dc) const {
    const auto draw = [&](bool isFirst, int part, UINT direction) {
        RECT place = layout_.Arrow(isFirst);
        const UINT state = isDisabled_ ? DFCS_INACTIVE : ShowsPressed(part) ? DFCS_PUSHED : 0;
        DrawFrameControl(dc, &place, DFC_SCROLL, direction | state);
    };
    draw(true, SB_LINEUP, IsVertical() ? DFCS_SCROLLUP : DFCS_SCROLLLEFT);
    draw(false, SB_LINEDOWN, IsVertical() ? DFCS_SCROLLDOWN : DFCS_SCROLLRIGHT);
}
