#include "platform/window/backends/sdl/x11_window.h"

#include <X11/Xatom.h>
#include <X11/Xlib.h>
#include <X11/Xutil.h>
#include <X11/extensions/shape.h>
#include <poll.h>

#include <algorithm>
#include <array>

namespace x11 {

namespace {

constexpr char State[] = "_NET_WM_STATE";
/// Both together: maximised.
constexpr char Across[] = "_NET_WM_STATE_MAXIMIZED_HORZ", Upright[] = "_NET_WM_STATE_MAXIMIZED_VERT";
constexpr char FullScreen[] = "_NET_WM_STATE_FULLSCREEN";

struct FreeHints {
    void operator()(XSizeHints* hints) const { XFree(hints); }
};
using SizeHints = std::unique_ptr<XSizeHints, FreeHints>;

struct DestroyImage {
    void operator()(XImage* image) const { XDestroyImage(image); }
};

SizeHints HintsOf(Display* display, WindowId window) {
    SizeHints hints(XAllocSizeHints());
    long supplied = 0;
    XGetWMNormalHints(display, window, hints.get(), &supplied);
    return hints;
}

XWindowAttributes AttributesOf(Display* display, WindowId window) {
    XWindowAttributes attributes{};
    XGetWindowAttributes(display, window, &attributes);
    return attributes;
}

/// Atoms, windows and numbers alike.
template <std::size_t Count>
void SetNumbers(Display* display, WindowId window, const char* property, Atom type,
                const std::array<unsigned long, Count>& numbers) {
    XChangeProperty(display, window, AtomOf(display, property), type, 32, PropModeReplace,
                    reinterpret_cast<const unsigned char*>(numbers.data()), static_cast<int>(Count));
}

}  // namespace

void KnowDecorations(Display* display) { AtomOf(display, "_MOTIF_WM_HINTS"); }

std::optional<unsigned long> VisualOfDeepScreen(Display* display) {
    constexpr int Deep = 30, WithTransparency = 32;
    if (DefaultDepth(display, DefaultScreen(display)) != Deep) return std::nullopt;
    XVisualInfo visual;
    if (!XMatchVisualInfo(display, DefaultScreen(display), WithTransparency, TrueColor, &visual)) return std::nullopt;
    return visual.visualid;
}

void SetTitle(Display* display, WindowId window, const std::string& title) {
    XStoreName(display, window, title.c_str());  // for window managers that know nothing else
    XChangeProperty(display, window, AtomOf(display, "_NET_WM_NAME"), AtomOf(display, "UTF8_STRING"), 8,
                    PropModeReplace, reinterpret_cast<const unsigned char*>(title.data()),
                    static_cast<int>(title.size()));
    XFlush(display);
}

void ShareColours(Display* display, WindowId window) {
    const XWindowAttributes attributes = AttributesOf(display, window);
    static const XWindowAttributes first = attributes;
    if (attributes.colormap == first.colormap || attributes.visual != first.visual) return;
    XSetWindowColormap(display, window, first.colormap);
    XFreeColormap(display, attributes.colormap);
}

void SetShape(Display* display, WindowId window, const std::vector<RECT>* shape) {
    if (!shape) {
        XShapeCombineMask(display, window, ShapeBounding, 0, 0, None, ShapeSet);
        return;
    }
    std::vector<XRectangle> rectangles;
    for (const RECT& r : *shape)
        rectangles.push_back({static_cast<short>(r.left), static_cast<short>(r.top),
                              static_cast<unsigned short>(r.right - r.left),
                              static_cast<unsigned short>(r.bottom - r.top)});
    XShapeCombineRectangles(display, window, ShapeBounding, 0, 0, rectangles.data(),
                            static_cast<int>(rectangles.size()), ShapeSet, Unsorted);
}

void SetOwner(Display* display, WindowId window, WindowId owner) { XSetTransientForHint(display, window, owner); }

void AnnounceMenu(Display* display, WindowId window) {
    SetNumbers(display, window, "_NET_WM_WINDOW_TYPE", XA_ATOM,
               std::array{AtomOf(display, "_NET_WM_WINDOW_TYPE_POPUP_MENU")});
}

void AnnounceDialog(Display* display, WindowId window, bool isResizable) {
    SetNumbers(display, window, "_NET_WM_WINDOW_TYPE", XA_ATOM,
               std::array{AtomOf(display, "_NET_WM_WINDOW_TYPE_DIALOG")});
    constexpr unsigned long Functions = 1, Decorations = 2;
    constexpr unsigned long Resize = 2, Move = 4, Maximise = 16, Close = 32;
    constexpr unsigned long Border = 2, Handles = 4, Title = 8, Menu = 16, MaximiseButton = 64;
    const std::array<unsigned long, 5> hints{
        Functions | Decorations, Move | Close | (isResizable ? Resize | Maximise : 0),
        Border | Title | Menu | (isResizable ? Handles | MaximiseButton : 0), 0, 0};
    SetNumbers(display, window, "_MOTIF_WM_HINTS", AtomOf(display, "_MOTIF_WM_HINTS"), hints);
}

void PositionByClientArea(Display* display, WindowId window) {
    const SizeHints hints = HintsOf(display, window);
    hints->flags |= PWinGravity;
    hints->win_gravity = StaticGravity;
    XSetWMNormalHints(display, window, hints.get());
}

void Place(Display* display, WindowId window, const RECT& area) {
    XMoveResizeWindow(display, window, area.left, area.top, static_cast<unsigned>(area.right - area.left),
                      static_cast<unsigned>(area.bottom - area.top));
    XFlush(display);
}

void SetLimits(Display* display, WindowId window, SIZE minimum, SIZE maximum) {
    const SizeHints hints = HintsOf(display, window);
    hints->flags |= PMinSize | PMaxSize;
    hints->min_width = minimum.cx;
    hints->min_height = minimum.cy;
    hints->max_width = maximum.cx;
    hints->max_height = maximum.cy;
    XSetWMNormalHints(display, window, hints.get());
}

bool Map(Display* display, WindowId window) {
    const auto isMapped = [&] { return AttributesOf(display, window).map_state != IsUnmapped; };
    // Window managers name it when they have taken a window, also one that they show only with its workspace.
    const auto hasWorkspace = [&] {
        return ReadProperty(display, window, AtomOf(display, "_NET_WM_DESKTOP")).type != None;
    };
    if (isMapped()) return true;

    constexpr int WaitMilliseconds = 10, WaitsPerRequest = 100, WaitsForManager = 30;
    for (int waits = 0; !isMapped(); ++waits) {
        if (waits >= WaitsForManager && hasWorkspace()) {
            XEvent event{};
            event.xmap = {.type = MapNotify, .display = display, .event = window, .window = window};
            XPutBackEvent(display, &event);  // SDL takes it for shown
            return false;
        }
        if (waits % WaitsPerRequest == 0) {
            XMapRaised(display, window);
            continue;
        }
        pollfd answer{ConnectionNumber(display), POLLIN, 0};
        poll(&answer, 1, WaitMilliseconds);
    }
    XEvent event;
    XCheckTypedWindowEvent(display, window, MapNotify, &event);  // to SDL it would mean a window that was minimised
    return true;
}

void AnnounceMaximised(Display* display, WindowId window) {
    const std::array states{AtomOf(display, Across), AtomOf(display, Upright)};
    XChangeProperty(display, window, AtomOf(display, State), XA_ATOM, 32, PropModeAppend,
                    reinterpret_cast<const unsigned char*>(states.data()), static_cast<int>(states.size()));
}

void AskForMaximised(Display* display, WindowId window, bool isMaximised) {
    constexpr long Remove = 0, Add = 1, FromProgram = 1;
    const auto ask = [&](const char* state, const char* other = nullptr) {
        XEvent request{};
        request.xclient = {
            .type = ClientMessage, .window = window, .message_type = AtomOf(display, State), .format = 32, .data = {}};
        long* const details = request.xclient.data.l;
        details[0] = isMaximised ? Add : Remove;
        details[1] = static_cast<long>(AtomOf(display, state));
        details[2] = other ? static_cast<long>(AtomOf(display, other)) : None;
        details[3] = FromProgram;
        XSendEvent(display, DefaultRootWindow(display), False, SubstructureNotifyMask | SubstructureRedirectMask,
                   &request);
    };
    if (!isMaximised) ask(FullScreen);  // first, or the others are ignored
    ask(Across, Upright);
    XFlush(display);
}

std::optional<WindowId> WindowWithNewState(const XEvent& event) {
    if (event.type != PropertyNotify || event.xproperty.atom != AtomOf(event.xproperty.display, State))
        return std::nullopt;
    return event.xproperty.window;
}

bool IsMaximised(Display* display, WindowId window) {
    const std::vector<long> states = ReadProperty(display, window, AtomOf(display, State)).numbers;
    const auto has = [&](const char* state) {
        return std::ranges::find(states, static_cast<long>(AtomOf(display, state))) != states.end();
    };
    return (has(Across) && has(Upright)) || has(FullScreen);
}

bool HasManager(Display* display) {
    return AttributesOf(display, DefaultRootWindow(display)).all_event_masks & SubstructureRedirectMask;
}

WindowId KeyboardHolder(Display* display) {
    WindowId holder = None;
    int revertTo = 0;
    XGetInputFocus(display, &holder, &revertTo);
    return holder;
}

void GiveKeyboard(Display* display, WindowId window) {
    if (!HasManager(display)) XSetInputFocus(display, window, RevertToPointerRoot, CurrentTime);
}

void HandKeyboardBack(Display* display, WindowId from, WindowId to) {
    if (from == to || KeyboardHolder(display) != from) return;
    XSetInputFocus(display, to, RevertToPointerRoot, CurrentTime);
    XSync(display, False);
    XEvent event;
    while (XCheckTypedWindowEvent(display, from, FocusIn, &event) ||
           XCheckTypedWindowEvent(display, from, FocusOut, &event)) {
    }
}

void LeaveKeyboard(Display* display, WindowId window) {
    const Property active = ReadProperty(display, DefaultRootWindow(display), AtomOf(display, "_NET_ACTIVE_WINDOW"));
    if (active.numbers.empty() || active.numbers.front() == None) return;
    SetNumbers(display, window, "_NET_WM_USER_TIME", XA_CARDINAL, std::array{0ul});
}

void SetBackground(Display* display, WindowId window, const std::uint32_t* pixels, int width, int height) {
    if (!pixels) {
        XSetWindowBackgroundPixmap(display, window, None);
        return;
    }
    const XWindowAttributes attributes = AttributesOf(display, window);
    const std::unique_ptr<XImage, DestroyImage> image(
        XCreateImage(display, attributes.visual, static_cast<unsigned>(attributes.depth), ZPixmap, 0,
                     reinterpret_cast<char*>(const_cast<std::uint32_t*>(pixels)), static_cast<unsigned>(width),
                     static_cast<unsigned>(height), 32, 0));
    if (!image) return;
    const bool isTransparent = attributes.depth == 32;  // where pixels without alpha show what is behind them
    if (image->bits_per_pixel == 32 && image->red_mask == 0xFF0000 && !isTransparent) {
        const Pixmap picture = XCreatePixmap(display, window, static_cast<unsigned>(width),
                                             static_cast<unsigned>(height), static_cast<unsigned>(attributes.depth));
        const GC context = XCreateGC(display, picture, 0, nullptr);
        XPutImage(display, picture, context, image.get(), 0, 0, 0, 0, static_cast<unsigned>(width),
                  static_cast<unsigned>(height));
        XSetWindowBackgroundPixmap(display, window, picture);
        XFreeGC(display, context);
        XFreePixmap(display, picture);  // the window keeps it
    }
    image->data = nullptr;  // the caller's
}

void ReportDrawn(Display* display, WindowId window, const RECT& area) {
    XGCValues values{};
    values.function = GXnoop;
    const GC context = XCreateGC(display, window, GCFunction, &values);
    // The server reports the rectangle around all points of a request.
    XPoint corners[] = {{static_cast<short>(area.left), static_cast<short>(area.top)},
                        {static_cast<short>(area.right - 1), static_cast<short>(area.bottom - 1)}};
    XDrawPoints(display, window, context, corners, 2, CoordModeOrigin);
    XFreeGC(display, context);
    XFlush(display);
}

}  // namespace x11
