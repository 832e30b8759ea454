#include "platform/window/backends/sdl/x11.h"

#include <X11/Xlib.h>
#include <X11/Xutil.h>
#include <X11/extensions/shape.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <memory>

namespace x11 {

namespace {

::Display* Real(Display display) { return static_cast<::Display*>(display); }

struct CloseDisplay {
    void operator()(::Display* display) const { XCloseDisplay(display); }
};
using OwnConnection = std::unique_ptr<::Display, CloseDisplay>;

struct FreeHints {
    void operator()(XSizeHints* hints) const { XFree(hints); }
};

struct PointerState {
    POINT place{};
    unsigned mask = 0;  ///< buttons and modifiers
};
PointerState QueryPointer(::Display* display) {
    PointerState state;
    ::Window root = 0, child = 0;
    int x = 0, y = 0;
    XQueryPointer(display, DefaultRootWindow(display), &root, &child, &state.place.x, &state.place.y, &x, &y,
                  &state.mask);
    return state;
}

}  // namespace

/// Xlib would call exit(), which frees what a running conversion uses.
void EndWithoutServer() {
    XSetIOErrorHandler([](::Display*) -> int {
        std::fputs("The display is gone.\n", stderr);
        _exit(1);
    });
}

int Descriptor(Display display) { return ConnectionNumber(Real(display)); }

void PositionByClientArea(Display display, WindowId window) {
    const std::unique_ptr<XSizeHints, FreeHints> hints(XAllocSizeHints());
    long supplied = 0;
    XGetWMNormalHints(Real(display), window, hints.get(), &supplied);
    hints->flags |= PWinGravity;
    hints->win_gravity = StaticGravity;
    XSetWMNormalHints(Real(display), window, hints.get());
}

void Place(Display display, WindowId window, const RECT& area) {
    XMoveResizeWindow(Real(display), window, area.left, area.top, static_cast<unsigned>(area.right - area.left),
                      static_cast<unsigned>(area.bottom - area.top));
    XFlush(Real(display));
}

void SetShape(Display display, WindowId window, const std::vector<RECT>* shape) {
    if (!shape) {
        XShapeCombineMask(Real(display), window, ShapeBounding, 0, 0, None, ShapeSet);
        return;
    }
    std::vector<XRectangle> rectangles;
    for (const RECT& r : *shape)
        rectangles.push_back({static_cast<short>(r.left), static_cast<short>(r.top),
                              static_cast<unsigned short>(r.right - r.left),
                              static_cast<unsigned short>(r.bottom - r.top)});
    XShapeCombineRectangles(Real(display), window, ShapeBounding, 0, 0, rectangles.data(),
                            static_cast<int>(rectangles.size()), ShapeSet, Unsorted);
}

void SetOwner(Display display, WindowId window, WindowId owner) { XSetTransientForHint(Real(display), window, owner); }

POINT PointerPosition(Display display) { return QueryPointer(Real(display)).place; }

std::optional<Modifiers> ModifiersNow() {
    const OwnConnection display(XOpenDisplay(nullptr));
    if (!display) return std::nullopt;
    const unsigned mask = QueryPointer(display.get()).mask;
    return Modifiers{(mask & ShiftMask) != 0, (mask & ControlMask) != 0, (mask & Mod1Mask) != 0};
}

int TextResolution() {
    constexpr int Usual = 96;
    const OwnConnection display(XOpenDisplay(nullptr));
    const char* chosen = display ? XGetDefault(display.get(), "Xft", "dpi") : nullptr;
    const int resolution = chosen ? std::atoi(chosen) : 0;
    return resolution > 0 ? resolution : Usual;
}

}  // namespace x11
