#include "platform/screen/device_context.h"

#include <utility>

namespace {

constexpr int RasterDisplay = 1;
constexpr int CopiesAndStretches = 0x2001 | 0x0080 | 0x0100 | 0x0800 | 0x1000;
constexpr int PixelsPerInch = 96;  // at every scale: the program's pixels are units

template <typename T>
Selection<T> StockSelection(int index) {
    const HGDIOBJ handle = GetStockObject(index);
    return {handle, FindObject<T>(handle)};
}

DrawingState FreshState() {
    DrawingState state;
    state.pen = StockSelection<PenObject>(BLACK_PEN);
    state.brush = StockSelection<BrushObject>(WHITE_BRUSH);
    state.font = StockSelection<FontObject>(SYSTEM_FONT);
    return state;
}

std::shared_ptr<DeviceContext> FreshDeviceContext() {
    static const DrawingState& fresh = *new DrawingState(FreshState());
    const auto dc = std::make_shared<DeviceContext>();
    dc->state = fresh;
    return dc;
}

// A fresh memory device context holds one black pixel of one bit.
const Selection<BitmapObject>& EmptyBitmap() {
    static const Selection<BitmapObject>& selection = *[] {
        const auto bitmap = std::make_shared<BitmapObject>();
        bitmap->permanent = true;
        bitmap->isOneBit = true;
        bitmap->surface = std::make_shared<Surface>(1, 1);
        return new Selection<BitmapObject>{NewHandle(bitmap), bitmap};
    }();
    return selection;
}

template <typename T>
T Change(HDC handle, T DrawingState::*member, T value, T onFailure = T()) {
    const auto dc = FindDeviceContext(handle);
    return dc ? std::exchange(dc->state.*member, value) : onFailure;
}

template <typename T>
T Read(HDC handle, T DrawingState::*member, T onFailure = T()) {
    const auto dc = FindDeviceContext(handle);
    return dc ? dc->state.*member : onFailure;
}

}  // namespace

std::shared_ptr<DeviceContext> FindDeviceContext(HDC dc) { return FindObject<DeviceContext>(dc); }

Region DeviceContext::Clip() const {
    Region clip = systemClip;
    if (state.programClip) clip.Intersect(Region(*state.programClip).Offset(origin.x, origin.y));
    return clip;
}

const std::vector<RECT>& DeviceContext::ClipBoxes() {
    const SIZE size = surface ? SIZE{surface->Width(), surface->Height()} : SIZE{};
    if (size.cx == clippedFor_.cx && size.cy == clippedFor_.cy) return clipBoxes_;
    clippedFor_ = size;
    clipBoxes_ = Clip().Intersect(Region(RECT{0, 0, size.cx, size.cy})).Rectangles();
    return clipBoxes_;
}

HDC CreateSurfaceDC(std::shared_ptr<Surface> surface, POINT origin, const Region& clip, POINT screenOrigin) {
    const auto dc = FreshDeviceContext();
    dc->surface = std::move(surface);
    dc->origin = origin;
    dc->systemClip = clip;
    dc->screenOrigin = screenOrigin;
    return NewObjectHandle<HDC>(dc);
}

void UpdateSurfaceDC(HDC handle, POINT origin, const Region& clip, POINT screenOrigin) {
    const auto dc = FindDeviceContext(handle);
    if (!dc) return;
    dc->origin = origin;
    dc->systemClip = clip;
    dc->screenOrigin = screenOrigin;
    dc->ClipChanged();
}

HDC CreateCompatibleDC(HDC) {
    const auto dc = FreshDeviceContext();
    dc->bitmap = EmptyBitmap();
    dc->surface = dc->bitmap.object->surface;
    dc->systemClip = Region(RECT{0, 0, 1, 1});
    return NewObjectHandle<HDC>(dc);
}

HDC CreateDC(LPCSTR, LPCSTR, LPCSTR, const void*) {
    const SIZE screen = ScreenSize();
    return CreateSurfaceDC(nullptr, {}, Region(RECT{0, 0, screen.cx, screen.cy}), {});
}

BOOL DeleteDC(HDC dc) {
    if (!FindDeviceContext(dc)) return FALSE;
    TakeHandle(dc);
    return TRUE;
}

int SaveDC(HDC handle) {
    const auto dc = FindDeviceContext(handle);
    if (!dc) return 0;
    dc->saved.push_back(dc->state);
    return static_cast<int>(dc->saved.size());
}

BOOL RestoreDC(HDC handle, int saved) {
    const auto dc = FindDeviceContext(handle);
    if (!dc) return FALSE;
    const int count = static_cast<int>(dc->saved.size());
    const int index = saved < 0 ? count + saved : saved - 1;  // negative numbers count from the latest
    if (index < 0 || index >= count) return FALSE;
    dc->state = std::move(dc->saved[index]);
    dc->saved.resize(index);
    dc->ClipChanged();
    return TRUE;
}

int GetDeviceCaps(HDC, int index) {
    switch (index) {
        case TECHNOLOGY:
            return RasterDisplay;
        case HORZRES:
            return ScreenSize().cx;
        case VERTRES:
            return ScreenSize().cy;
        case BITSPIXEL:
            return 32;
        case PLANES:
            return 1;
        case NUMCOLORS:
            return -1;
        case RASTERCAPS:
            return CopiesAndStretches;
        case LOGPIXELSX:
        case LOGPIXELSY:
            return PixelsPerInch;
        default:
            return 0;
    }
}

int SetBkMode(HDC dc, int mode) { return Change(dc, &DrawingState::backMode, mode); }
int SetStretchBltMode(HDC dc, int mode) { return Change(dc, &DrawingState::stretchMode, mode); }
UINT SetTextAlign(HDC dc, UINT align) { return Change(dc, &DrawingState::textAlign, align, CLR_INVALID); }
COLORREF SetTextColor(HDC dc, COLORREF colour) {
    return Change(dc, &DrawingState::textColour, colour & 0xFFFFFF, CLR_INVALID);
}
COLORREF GetTextColor(HDC dc) { return Read(dc, &DrawingState::textColour, CLR_INVALID); }
COLORREF SetBkColor(HDC dc, COLORREF colour) {
    return Change(dc, &DrawingState::backColour, colour & 0xFFFFFF, CLR_INVALID);
}
COLORREF GetBkColor(HDC dc) { return Read(dc, &DrawingState::backColour, CLR_INVALID); }

BOOL SetViewportOrgEx(HDC handle, int x, int y, POINT* previous) {
    const auto dc = FindDeviceContext(handle);
    if (!dc) return FALSE;
    const POINT old = std::exchange(dc->state.viewport, POINT{x, y});
    if (previous) *previous = old;
    return TRUE;
}

BOOL GetViewportOrgEx(HDC handle, POINT* origin) {
    const auto dc = FindDeviceContext(handle);
    if (!dc) return FALSE;
    *origin = dc->state.viewport;
    return TRUE;
}

BOOL GetDCOrgEx(HDC handle, POINT* origin) {
    const auto dc = FindDeviceContext(handle);
    if (!dc) return FALSE;
    *origin = dc->screenOrigin;
    return TRUE;
}
