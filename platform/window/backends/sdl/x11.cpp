#include "platform/window/backends/sdl/x11.h"

#include <X11/Xatom.h>
#include <X11/Xlib.h>
#include <X11/Xutil.h>
#include <X11/extensions/Xrandr.h>
#include <X11/extensions/shape.h>
#include <poll.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cstdint>
#include <cstdlib>
#include <memory>
#include <string_view>

namespace x11 {

namespace {

struct FreeHints {
    void operator()(XSizeHints* hints) const { XFree(hints); }
};

struct DestroyImage {
    void operator()(XImage* image) const { XDestroyImage(image); }
};

struct FreeMonitors {
    void operator()(XRRMonitorInfo* monitors) const { XRRFreeMonitors(monitors); }
};

struct FreeData {
    void operator()(void* data) const { XFree(data); }
};

constexpr char WorkAreaName[] = "_NET_WORKAREA";

/// Without the panels of the desktop; the whole screen where no window manager tells.
RECT WorkArea(Display* display) {
    const Property told = ReadProperty(display, DefaultRootWindow(display), AtomOf(display, WorkAreaName));
    if (told.numbers.size() < 4) return {0, 0, INT16_MAX, INT16_MAX};
    const auto number = [&](std::size_t index) { return static_cast<LONG>(told.numbers[index]); };
    return {number(0), number(1), number(0) + number(2), number(1) + number(3)};
}

Property Read(Display* display, WindowId window, Atom name, Bool isTaken) {
    constexpr long Whole = 0x1FFFFFFF;
    Property property;
    int bits = 0;
    unsigned long count = 0, rest = 0;
    unsigned char* data = nullptr;
    XGetWindowProperty(display, window, name, 0, Whole, isTaken, AnyPropertyType, &property.type, &bits, &count, &rest,
                       &data);
    if (!data) return property;
    if (bits == 8) property.bytes.assign(reinterpret_cast<const char*>(data), count);
    const long* const numbers = reinterpret_cast<const long*>(data);
    if (bits == 32) property.numbers.assign(numbers, numbers + count);
    XFree(data);
    return property;
}

/// A number among what the desktop tells its own programs; nothing where it doesn't.
std::optional<int> DesktopSetting(Display* display, std::string name) {
    constexpr std::size_t SerialSize = 4, ValueSize = 4;
    const WindowId manager = XGetSelectionOwner(display, AtomOf(display, "_XSETTINGS_S0"));
    if (!manager) return std::nullopt;
    const std::string settings = ReadProperty(display, manager, AtomOf(display, "_XSETTINGS_SETTINGS")).bytes;
    name.resize((name.size() + 3) / 4 * 4);
    const std::size_t found = settings.find(name), value = found + name.size() + SerialSize;
    if (found == std::string::npos || value + ValueSize > settings.size()) return std::nullopt;
    const bool isBigEndian = settings[0] != 0;
    std::uint32_t number = 0;
    for (std::size_t i = 0; i < ValueSize; ++i)
        number = number << 8 | static_cast<unsigned char>(settings[value + (isBigEndian ? i : ValueSize - 1 - i)]);
    return static_cast<int>(number);
}

/// Xfce tells the size of everything only here. 1 where nothing is told.
int WindowScaling(Display* display) {
    constexpr int Largest = 4;
    const int scaling = DesktopSetting(display, "Gdk/WindowScalingFactor").value_or(1);
    return scaling >= 1 && scaling <= Largest ? scaling : 1;
}

/// Window managers hide and reparent windows at any time, and a request that comes too late is refused.
int TakeRefusal(Display* display, XErrorEvent* error) {
    const XErrorHandler current = XSetErrorHandler(TakeRefusal);
    XSetErrorHandler(current);
    if (current == TakeRefusal || error->error_code != BadRequest) return 0;
    // SDL asks whether it may share its pictures with the server, and passes on what isn't a plain no. To programs of
    // another machine, as over ssh, servers say that there is no such request, and all windows would stay black.
    XErrorEvent refusal = *error;
    refusal.error_code = BadAccess;
    return current(display, &refusal);
}

}  // namespace

void CloseDisplay::operator()(Display* display) const { XCloseDisplay(display); }

OwnConnection Connect() { return OwnConnection(XOpenDisplay(nullptr)); }

Atom AtomOf(Display* display, const char* name) { return XInternAtom(display, name, False); }

Property ReadProperty(Display* display, WindowId window, Atom name) { return Read(display, window, name, False); }

Property TakeProperty(Display* display, WindowId window, Atom name) { return Read(display, window, name, True); }

PointerState QueryPointer(Display* display) {
    PointerState state;
    WindowId root = 0, child = 0;
    int x = 0, y = 0;
    XQueryPointer(display, DefaultRootWindow(display), &root, &child, &state.place.x, &state.place.y, &x, &y,
                  &state.mask);
    return state;
}

unsigned long SymbolOf(XEvent event) {
    KeySym symbol = NoSymbol;
    XLookupString(&event.xkey, nullptr, 0, &symbol, nullptr);
    return symbol;
}

/// Xlib would call exit() for either, which frees what a running conversion uses.
void HandleErrors(void (*end)()) {
    static void (*endProgram)() = end;
    XSetErrorHandler(TakeRefusal);
    XSetIOErrorHandler([](Display*) -> int {
        endProgram();
        return 0;
    });
}

void KnowDecorations() {
    if (const OwnConnection display = Connect()) AtomOf(display.get(), "_MOTIF_WM_HINTS");
}

std::optional<unsigned long> VisualOfDeepScreen() {
    constexpr int Deep = 30, WithTransparency = 32;
    const OwnConnection display = Connect();
    if (!display || DefaultDepth(display.get(), DefaultScreen(display.get())) != Deep) return std::nullopt;
    XVisualInfo visual;
    if (!XMatchVisualInfo(display.get(), DefaultScreen(display.get()), WithTransparency, TrueColor, &visual))
        return std::nullopt;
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
    XWindowAttributes attributes{};
    XGetWindowAttributes(display, window, &attributes);
    static const XWindowAttributes first = attributes;
    if (attributes.colormap == first.colormap || attributes.visual != first.visual) return;
    XSetWindowColormap(display, window, first.colormap);
    XFreeColormap(display, attributes.colormap);
}

void PositionByClientArea(Display* display, WindowId window) {
    const std::unique_ptr<XSizeHints, FreeHints> hints(XAllocSizeHints());
    long supplied = 0;
    XGetWMNormalHints(display, window, hints.get(), &supplied);
    hints->flags |= PWinGravity;
    hints->win_gravity = StaticGravity;
    XSetWMNormalHints(display, window, hints.get());
}

void Place(Display* display, WindowId window, const RECT& area) {
    XMoveResizeWindow(display, window, area.left, area.top, static_cast<unsigned>(area.right - area.left),
                      static_cast<unsigned>(area.bottom - area.top));
    XFlush(display);
}

void SetBackground(Display* display, WindowId window, const std::uint32_t* pixels, int width, int height) {
    if (!pixels) {
        XSetWindowBackgroundPixmap(display, window, None);
        return;
    }
    XWindowAttributes attributes{};
    XGetWindowAttributes(display, window, &attributes);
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

void SetLimits(Display* display, WindowId window, SIZE minimum, SIZE maximum) {
    const std::unique_ptr<XSizeHints, FreeHints> hints(XAllocSizeHints());
    long supplied = 0;
    XGetWMNormalHints(display, window, hints.get(), &supplied);
    hints->flags |= PMinSize | PMaxSize;
    hints->min_width = minimum.cx;
    hints->min_height = minimum.cy;
    hints->max_width = maximum.cx;
    hints->max_height = maximum.cy;
    XSetWMNormalHints(display, window, hints.get());
}

void AnnounceMenu(Display* display, WindowId window) {
    const Atom type = AtomOf(display, "_NET_WM_WINDOW_TYPE_POPUP_MENU");
    XChangeProperty(display, window, AtomOf(display, "_NET_WM_WINDOW_TYPE"), XA_ATOM, 32, PropModeReplace,
                    reinterpret_cast<const unsigned char*>(&type), 1);
}

void AnnounceDialog(Display* display, WindowId window, bool isResizable) {
    const auto set = [&](const char* property, Atom type, const auto& items) {
        XChangeProperty(display, window, AtomOf(display, property), type, 32, PropModeReplace,
                        reinterpret_cast<const unsigned char*>(items.data()), static_cast<int>(items.size()));
    };
    set("_NET_WM_WINDOW_TYPE", XA_ATOM, std::array{AtomOf(display, "_NET_WM_WINDOW_TYPE_DIALOG")});
    constexpr unsigned long Functions = 1, Decorations = 2;
    constexpr unsigned long Resize = 2, Move = 4, Maximise = 16, Close = 32;
    constexpr unsigned long Border = 2, Handles = 4, Title = 8, Menu = 16, MaximiseButton = 64;
    const std::array<unsigned long, 5> hints{
        Functions | Decorations, Move | Close | (isResizable ? Resize | Maximise : 0),
        Border | Title | Menu | (isResizable ? Handles | MaximiseButton : 0), 0, 0};
    set("_MOTIF_WM_HINTS", AtomOf(display, "_MOTIF_WM_HINTS"), hints);
}

void Map(Display* display, WindowId window) {
    const auto isMapped = [&] {
        XWindowAttributes attributes{};
        XGetWindowAttributes(display, window, &attributes);
        return attributes.map_state != IsUnmapped;
    };
    // Window managers name it when they have taken a window, also one that they show only with its workspace.
    const auto hasWorkspace = [&] {
        return ReadProperty(display, window, AtomOf(display, "_NET_WM_DESKTOP")).type != None;
    };
    if (isMapped()) return;

    constexpr int WaitMilliseconds = 10, WaitsPerRequest = 100, WaitsForManager = 30;
    for (int waits = 0; !isMapped(); ++waits) {
        if (waits >= WaitsForManager && hasWorkspace()) {
            XEvent event{};
            event.xmap = {.type = MapNotify, .display = display, .event = window, .window = window};
            XPutBackEvent(display, &event);  // SDL waits for it
            return;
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
}

void LeaveKeyboard(Display* display, WindowId window) {
    const Property active = ReadProperty(display, DefaultRootWindow(display), AtomOf(display, "_NET_ACTIVE_WINDOW"));
    if (active.numbers.empty() || active.numbers.front() == None) return;
    const unsigned long never = 0;
    XChangeProperty(display, window, AtomOf(display, "_NET_WM_USER_TIME"), XA_CARDINAL, 32, PropModeReplace,
                    reinterpret_cast<const unsigned char*>(&never), 1);
}

WindowId KeyboardHolder(Display* display) {
    WindowId holder = None;
    int revertTo = 0;
    XGetInputFocus(display, &holder, &revertTo);
    return holder;
}

void GiveKeyboard(Display* display, WindowId window) {
    XWindowAttributes screen{};
    XGetWindowAttributes(display, DefaultRootWindow(display), &screen);
    if (screen.all_event_masks & SubstructureRedirectMask) return;
    XSetInputFocus(display, window, RevertToPointerRoot, CurrentTime);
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

std::vector<std::uint32_t> ReadScreen(Display* display, const RECT& area) {
    const int width = area.right - area.left, height = area.bottom - area.top;
    const std::unique_ptr<XImage, DestroyImage> image(XGetImage(display, DefaultRootWindow(display), area.left,
                                                                area.top, static_cast<unsigned>(width),
                                                                static_cast<unsigned>(height), AllPlanes, ZPixmap));
    if (!image || image->red_mask != 0xFF0000 || image->green_mask != 0xFF00 || image->blue_mask != 0xFF) return {};
    std::vector<std::uint32_t> pixels;
    pixels.reserve(static_cast<std::size_t>(width) * height);
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x)
            pixels.push_back(static_cast<std::uint32_t>(XGetPixel(image.get(), x, y)) & 0xFFFFFF);
    return pixels;
}

std::string AnnounceProgram() {
    const OwnConnection connection = Connect();
    Display* const display = connection.get();
    if (!display) return {};
    const WindowId screen = DefaultRootWindow(display);
    const WindowId sender = XCreateSimpleWindow(display, screen, 0, 0, 1, 1, 0, 0, 0);
    const Atom begin = AtomOf(display, "_NET_STARTUP_INFO_BEGIN");

    // Desktops compare the server's time with that of the user's last click, and only events tell it.
    XSelectInput(display, sender, PropertyChangeMask);
    XChangeProperty(display, sender, begin, XA_STRING, 8, PropModeReplace, nullptr, 0);
    XEvent event;
    XWindowEvent(display, sender, PropertyChangeMask, &event);
    const std::string id = "tarvex-" + std::to_string(getpid()) + "_TIME" + std::to_string(event.xproperty.time);

    const std::string text = "new: ID=" + id + " NAME=Tarvex SCREEN=0";
    event = {};
    XClientMessageEvent& message = event.xclient;
    message.type = ClientMessage;
    message.window = sender;
    message.message_type = begin;
    message.format = 8;
    constexpr std::size_t PieceSize = sizeof message.data.b;
    for (std::size_t i = 0; i <= text.size(); i += PieceSize) {  // to the zero at its end
        std::ranges::fill(message.data.b, '\0');
        text.copy(message.data.b, PieceSize, i);
        XSendEvent(display, screen, False, PropertyChangeMask, &event);
        message.message_type = AtomOf(display, "_NET_STARTUP_INFO");
    }
    return id;
}

std::vector<Monitor> Monitors() {
    const OwnConnection display = Connect();
    if (!display) return {};
    int count = 0;
    const std::unique_ptr<XRRMonitorInfo, FreeMonitors> found(
        XRRGetMonitors(display.get(), DefaultRootWindow(display.get()), True, &count));
    const RECT work = WorkArea(display.get());
    std::vector<Monitor> monitors;
    for (int i = 0; found && i < count; ++i) {
        const XRRMonitorInfo& told = found.get()[i];
        const RECT area{told.x, told.y, told.x + told.width, told.y + told.height};
        const RECT free{std::max(area.left, work.left), std::max(area.top, work.top), std::min(area.right, work.right),
                        std::min(area.bottom, work.bottom)};
        const bool isFree = free.left < free.right && free.top < free.bottom;
        const std::unique_ptr<char, FreeData> name(XGetAtomName(display.get(), told.name));
        monitors.push_back({area, isFree ? free : area, told.primary != 0, name ? name.get() : ""});
    }
    return monitors;
}

void FollowMonitors(Display* display) {
    const WindowId screen = DefaultRootWindow(display);
    XWindowAttributes attributes{};
    XGetWindowAttributes(display, screen, &attributes);
    XSelectInput(display, screen, attributes.your_event_mask | PropertyChangeMask);
}

bool IsMonitorChange(const _XEvent& event) {
    return event.type == PropertyNotify && event.xproperty.atom == AtomOf(event.xproperty.display, WorkAreaName);
}

int TextResolution() {
    constexpr int Usual = 96;
    const OwnConnection display = Connect();
    if (!display) return Usual;
    const char* const chosen = XGetDefault(display.get(), "Xft", "dpi");
    const int told = chosen ? std::atoi(chosen) : 0, resolution = told > 0 ? told : Usual;
    const int scaling = WindowScaling(display.get());
    return scaling > 1 ? std::max(resolution, scaling * Usual) : resolution;
}

std::optional<int> DoubleClickTime() {
    const OwnConnection display = Connect();
    return display ? DesktopSetting(display.get(), "Net/DoubleClickTime") : std::nullopt;
}

}  // namespace x11
