#include "platform/screen/device_context.h"

namespace {

int KindOf(const Region& region) {
    if (region.IsEmpty()) return NULLREGION;
    return region.Covers(region.Bounds()) ? SIMPLEREGION : COMPLEXREGION;
}

std::shared_ptr<RegionObject> FindRegion(HRGN region) { return FindObject<RegionObject>(region); }

Region Combined(Region a, const Region& b, int mode) {
    switch (mode) {
        case RGN_AND:
            return a.Intersect(b);
        case RGN_OR:
            return a.Unite(b);
        case RGN_XOR: {
            const Region both = Region(a).Intersect(b);
            return a.Unite(b).Subtract(both);
        }
        case RGN_DIFF:
            return a.Subtract(b);
        default:
            return a;
    }
}

// A clip that isn't set yet is the system's.
Region ProgramClip(const DeviceContext& dc) {
    if (dc.state.programClip) return *dc.state.programClip;
    return Region(dc.systemClip).Offset(-dc.origin.x, -dc.origin.y);
}

int SetProgramClip(DeviceContext& dc, std::optional<Region> clip) {
    dc.state.programClip = std::move(clip);
    dc.ClipChanged();
    return KindOf(dc.Clip());
}

int ChangeProgramClip(HDC handle, const RECT& logical, int mode) {
    const auto dc = FindDeviceContext(handle);
    if (!dc) return ERROR_REGION;
    const Region area(Moved(logical, dc->state.viewport.x, dc->state.viewport.y));
    return SetProgramClip(*dc, Combined(ProgramClip(*dc), area, mode));
}

}  // namespace

const Region& RegionFromHandle(HRGN handle) {
    static const Region& nothing = *new Region;
    const auto region = FindRegion(handle);
    return region ? region->region : nothing;
}

HRGN NewRegionHandle(Region region) {
    const auto object = std::make_shared<RegionObject>();
    object->region = std::move(region);
    return NewObjectHandle<HRGN>(object);
}

HRGN CreateRectRgn(int left, int top, int right, int bottom) {
    return NewRegionHandle(Region(InOrder(left, top, right, bottom)));
}

int CombineRgn(HRGN result, HRGN a, HRGN b, int mode) {
    const auto out = FindRegion(result), first = FindRegion(a), second = FindRegion(b);
    if (!out || !first || (!second && mode != RGN_COPY)) return ERROR_REGION;
    out->region = mode == RGN_COPY ? first->region : Combined(first->region, second->region, mode);
    return KindOf(out->region);
}

int GetRgnBox(HRGN handle, RECT* box) {
    const auto region = FindRegion(handle);
    if (!region) return ERROR_REGION;
    *box = region->region.Bounds();
    return KindOf(region->region);
}

int SelectClipRgn(HDC dc, HRGN region) { return ExtSelectClipRgn(dc, region, RGN_COPY); }

int ExtSelectClipRgn(HDC handle, HRGN region, int mode) {
    const auto dc = FindDeviceContext(handle);
    if (!dc) return ERROR_REGION;
    if (!region) return mode == RGN_COPY ? SetProgramClip(*dc, std::nullopt) : ERROR_REGION;
    const auto other = FindRegion(region);
    if (!other) return ERROR_REGION;
    return SetProgramClip(*dc, mode == RGN_COPY ? other->region : Combined(ProgramClip(*dc), other->region, mode));
}

int IntersectClipRect(HDC dc, int left, int top, int right, int bottom) {
    return ChangeProgramClip(dc, InOrder(left, top, right, bottom), RGN_AND);
}

int ExcludeClipRect(HDC dc, int left, int top, int right, int bottom) {
    return ChangeProgramClip(dc, InOrder(left, top, right, bottom), RGN_DIFF);
}

int GetClipBox(HDC handle, RECT* box) {
    const auto dc = FindDeviceContext(handle);
    if (!dc) return ERROR_REGION;
    const Region clip = dc->Clip();
    const POINT zero = dc->ToSurface(0, 0);
    *box = clip.IsEmpty() ? RECT{} : Moved(clip.Bounds(), -zero.x, -zero.y);
    return KindOf(clip);
}

BOOL RectVisible(HDC handle, const RECT* rectangle) {
    const auto dc = FindDeviceContext(handle);
    return dc && dc->Clip().Intersects(dc->ToSurface(*rectangle));
}
