#include "platform/screen/gdi.h"
#include "platform/screen/pixels.h"

BOOL IsRectEmpty(const RECT* rectangle) { return IsEmpty(*rectangle); }

BOOL EqualRect(const RECT* a, const RECT* b) {
    return a->left == b->left && a->top == b->top && a->right == b->right && a->bottom == b->bottom;
}

BOOL InflateRect(RECT* rectangle, int x, int y) {
    *rectangle = {rectangle->left - x, rectangle->top - y, rectangle->right + x, rectangle->bottom + y};
    return TRUE;
}

BOOL OffsetRect(RECT* rectangle, int x, int y) {
    *rectangle = Moved(*rectangle, x, y);
    return TRUE;
}

BOOL IntersectRect(RECT* out, const RECT* a, const RECT* b) {
    const RECT common = Common(*a, *b);
    *out = IsEmpty(common) || IsEmpty(*a) || IsEmpty(*b) ? RECT{} : common;
    return !IsEmpty(*out);
}

BOOL UnionRect(RECT* out, const RECT* a, const RECT* b) {
    if (IsEmpty(*a))
        *out = IsEmpty(*b) ? RECT{} : *b;
    else
        *out = IsEmpty(*b) ? *a : CommonBox(*a, *b);
    return !IsEmpty(*out);
}

// Only a part over the whole width or height can be taken away: what remains is a rectangle.

BOOL PtInRect(const RECT* r, POINT point) {
    return point.x >= r->left && point.x < r->right && point.y >= r->top && point.y < r->bottom;
}
