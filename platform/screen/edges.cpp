#include "platform/screen/device_context.h"

namespace {

struct EdgeColours {
    int topLeft, bottomRight;  ///< system colour indexes
};

constexpr EdgeColours OuterEdge(UINT edge) {
    return edge & BDR_RAISEDOUTER ? EdgeColours{COLOR_3DLIGHT, COLOR_3DDKSHADOW}
                                  : EdgeColours{COLOR_BTNSHADOW, COLOR_BTNHIGHLIGHT};
}
constexpr EdgeColours InnerEdge(UINT edge) {
    return edge & BDR_RAISEDINNER ? EdgeColours{COLOR_BTNHIGHLIGHT, COLOR_BTNSHADOW}
                                  : EdgeColours{COLOR_3DDKSHADOW, COLOR_3DLIGHT};
}

// Draws the wanted sides one pixel wide and takes them off the rectangle.
void DrawSides(Drawing& drawing, RECT& r, UINT sides, EdgeColours colours) {
    const Ink first = Ink::Plain(drawing->PixelFor(GetSysColor(colours.topLeft)));
    const Ink second = Ink::Plain(drawing->PixelFor(GetSysColor(colours.bottomRight)));
    if (sides & BF_TOP) drawing.Fill({r.left, r.top, r.right, r.top + 1}, first);
    if (sides & BF_LEFT) drawing.Fill({r.left, r.top, r.left + 1, r.bottom}, first);
    if (sides & BF_BOTTOM) drawing.Fill({r.left, r.bottom - 1, r.right, r.bottom}, second);
    if (sides & BF_RIGHT) drawing.Fill({r.right - 1, r.top, r.right, r.bottom}, second);
    if (sides & BF_TOP) ++r.top;
    if (sides & BF_LEFT) ++r.left;
    if (sides & BF_BOTTOM) --r.bottom;
    if (sides & BF_RIGHT) --r.right;
}

}  // namespace

BOOL DrawEdge(HDC handle, RECT* rectangle, UINT edge, UINT flags) {
    Drawing drawing(handle);
    if (!drawing) return FALSE;
    RECT inside = drawing->ToSurface(*rectangle);
    if (edge & (BDR_RAISEDOUTER | BDR_SUNKENOUTER)) DrawSides(drawing, inside, flags, OuterEdge(edge));
    if (edge & (BDR_RAISEDINNER | BDR_SUNKENINNER)) DrawSides(drawing, inside, flags, InnerEdge(edge));
    if (flags & BF_MIDDLE) drawing.Fill(inside, Ink::Plain(drawing->PixelFor(GetSysColor(COLOR_BTNFACE))));
    if (flags & BF_ADJUST) {
        const POINT zero = drawing->ToSurface(0, 0);
        *rectangle = Moved(inside, -zero.x, -zero.y);
    }
    return TRUE;
}
