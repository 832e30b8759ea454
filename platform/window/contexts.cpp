#include "platform/window/monitors.h"
#include "platform/window/painting.h"
#include "platform/window/top_level.h"

// Device contexts of windows.

namespace {

struct WindowContext {
    HDC dc = nullptr;
    HWND window = nullptr;
    WindowPart part = WindowPart::Client;
    std::optional<Region> limits;  ///< from the corner of the part
};

std::vector<WindowContext>& Contexts() {
    static std::vector<WindowContext> contexts;
    return contexts;
}

RECT PartOnScreen(const Window& window, WindowPart part) {
    return part == WindowPart::Client ? ClientOnScreen(window) : FrameOnScreen(window);
}

struct ContextPlace {
    POINT origin{};
    Region clip;
    POINT screenOrigin{};
};

ContextPlace PlaceOf(const Window& window, WindowPart part, const std::optional<Region>& limits) {
    const RECT area = PartOnScreen(window, part);
    const RECT surface = SurfaceArea(TopLevelOf(window));
    ContextPlace place{
        {area.left - surface.left, area.top - surface.top}, VisibleRegion(window, part), {area.left, area.top}};
    if (limits) place.clip.Intersect(Region(*limits).Offset(area.left, area.top));
    place.clip.Offset(-surface.left, -surface.top);
    return place;
}

HDC OpenScreenContext() {
    const HDC dc = CreateSurfaceDC(nullptr, {}, Region(VirtualScreen()), {});
    Contexts().push_back({.dc = dc});
    return dc;
}

int paintingDepth = 0;

}  // namespace

PaintingGoesOn::PaintingGoesOn() { ++paintingDepth; }

PaintingGoesOn::~PaintingGoesOn() { --paintingDepth; }

void ShowDrawing() {
    if (paintingDepth == 0) PresentDrawn();
}

HDC OpenContext(Window& window, WindowPart part, const Region* limits) {
    WindowContext context{.window = window.handle, .part = part};
    if (limits) {
        const RECT area = PartOnScreen(window, part);
        context.limits = Region(*limits).Offset(-area.left, -area.top);
    }
    const ContextPlace place = PlaceOf(window, part, context.limits);
    context.dc = CreateSurfaceDC(TopLevelOf(window).surface, place.origin, place.clip, place.screenOrigin);
    Contexts().push_back(context);
    return context.dc;
}

void CloseContext(HDC dc) {
    if (!std::erase_if(Contexts(), [&](const WindowContext& context) { return context.dc == dc; })) return;
    DeleteDC(dc);
    ShowDrawing();
}

void RefreshContexts() {
    for (const WindowContext& context : Contexts()) {
        const Window* window = FindWindowRecord(context.window);
        if (!window) continue;
        const ContextPlace place = PlaceOf(*window, context.part, context.limits);
        UpdateSurfaceDC(context.dc, place.origin, place.clip, place.screenOrigin);
    }
}

HDC GetDC(HWND window) {
    if (!window) return OnWindowThread(OpenScreenContext);
    return WithWindow(window, [](Window& record) { return OpenContext(record, WindowPart::Client); });
}

HDC GetWindowDC(HWND window) { return GetDCEx(window, nullptr, DCX_WINDOW); }

HDC GetDCEx(HWND window, HRGN region, DWORD flags) {
    return WithWindow(window, [&](Window& record) {
        const WindowPart part = flags & DCX_WINDOW ? WindowPart::Frame : WindowPart::Client;
        // 1 stands for the whole window, as in WM_NCPAINT.
        const bool isLimited = region && region != reinterpret_cast<HRGN>(INT_PTR{1});
        if (!isLimited || !(flags & (DCX_INTERSECTRGN | DCX_EXCLUDERGN))) return OpenContext(record, part);
        if (flags & DCX_INTERSECTRGN) return OpenContext(record, part, &RegionFromHandle(region));
        Region rest(PartOnScreen(record, part));
        rest.Subtract(RegionFromHandle(region));
        return OpenContext(record, part, &rest);
    });
}

int ReleaseDC(HWND, HDC dc) {
    return OnWindowThread([&] {
        CloseContext(dc);
        return 1;
    });
}
