#include "platform/window/backends/sdl/x11_screen.h"

#include <X11/Xlib.h>
#include <X11/Xutil.h>
#include <X11/extensions/Xrandr.h>

#include <algorithm>
#include <cstdlib>

namespace x11 {

namespace {

constexpr char WorkAreaName[] = "_NET_WORKAREA";

struct DestroyImage {
    void operator()(XImage* image) const { XDestroyImage(image); }
};

struct FreeMonitors {
    void operator()(XRRMonitorInfo* monitors) const { XRRFreeMonitors(monitors); }
};

struct FreeText {
    void operator()(char* text) const { XFree(text); }
};

/// Without the panels of the desktop; the whole screen where no window manager tells.
RECT WorkArea(Display* display) {
    const Property told = ReadProperty(display, DefaultRootWindow(display), AtomOf(display, WorkAreaName));
    if (told.numbers.size() < 4) return {0, 0, INT16_MAX, INT16_MAX};
    const auto place = [&](std::size_t index) { return static_cast<LONG>(told.numbers[index]); };
    return {place(0), place(1), place(0) + place(2), place(1) + place(3)};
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

}  // namespace

std::vector<Monitor> Monitors(Display* display) {
    int count = 0;
    const std::unique_ptr<XRRMonitorInfo, FreeMonitors> found(
        XRRGetMonitors(display, DefaultRootWindow(display), True, &count));
    const RECT work = WorkArea(display);
    std::vector<Monitor> monitors;
    for (int i = 0; found && i < count; ++i) {
        const XRRMonitorInfo& told = found.get()[i];
        const RECT area{told.x, told.y, told.x + told.width, told.y + told.height};
        const RECT free{std::max(area.left, work.left), std::max(area.top, work.top), std::min(area.right, work.right),
                        std::min(area.bottom, work.bottom)};
        const bool isFree = free.left < free.right && free.top < free.bottom;
        const std::unique_ptr<char, FreeText> name(XGetAtomName(display, told.name));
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

bool IsMonitorChange(const XEvent& event) {
    return event.type == PropertyNotify && event.xproperty.atom == AtomOf(event.xproperty.display, WorkAreaName);
}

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

int TextResolution(Display* display) {
    constexpr int Usual = 96;
    const char* const chosen = XGetDefault(display, "Xft", "dpi");
    const int told = chosen ? std::atoi(chosen) : 0, resolution = told > 0 ? told : Usual;
    const int scaling = WindowScaling(display);
    return scaling > 1 ? std::max(resolution, scaling * Usual) : resolution;
}

std::optional<int> DoubleClickTime(Display* display) { return DesktopSetting(display, "Net/DoubleClickTime"); }

}  // namespace x11
