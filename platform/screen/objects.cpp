#include <algorithm>
#include <array>
#include <cstring>

#include "platform/screen/device_context.h"
#include "platform/screen/fonts.h"

namespace {

template <typename T>
HGDIOBJ Permanent(std::shared_ptr<T> object) {
    object->permanent = true;
    return NewHandle(std::move(object));
}

HGDIOBJ StockBrush(UINT style, COLORREF colour) {
    const auto brush = std::make_shared<BrushObject>();
    brush->style = style;
    brush->colour = colour;
    return Permanent(brush);
}

HGDIOBJ StockPen(int style, COLORREF colour) {
    const auto pen = std::make_shared<PenObject>();
    pen->style = style;
    pen->colour = colour;
    return Permanent(pen);
}

HGDIOBJ StockFont(BYTE pitchAndFamily) {
    LOGFONT description = InterfaceFont();
    if (pitchAndFamily & FIXED_PITCH) {
        description.lfPitchAndFamily = pitchAndFamily;
        std::strcpy(description.lfFaceName, "Courier New");
    }
    return Permanent(NewFontObject(description));
}

std::array<HGDIOBJ, 18> MakeStockObjects() {
    constexpr BYTE Fixed = FIXED_PITCH | FF_MODERN, Variable = VARIABLE_PITCH | FF_SWISS;
    std::array<HGDIOBJ, 18> objects{};
    objects[WHITE_BRUSH] = StockBrush(BS_SOLID, RGB(255, 255, 255));
    objects[LTGRAY_BRUSH] = StockBrush(BS_SOLID, RGB(192, 192, 192));
    objects[GRAY_BRUSH] = StockBrush(BS_SOLID, RGB(128, 128, 128));
    objects[DKGRAY_BRUSH] = StockBrush(BS_SOLID, RGB(64, 64, 64));
    objects[BLACK_BRUSH] = StockBrush(BS_SOLID, RGB(0, 0, 0));
    objects[NULL_BRUSH] = StockBrush(BS_NULL, 0);
    objects[WHITE_PEN] = StockPen(PS_SOLID, RGB(255, 255, 255));
    objects[BLACK_PEN] = StockPen(PS_SOLID, RGB(0, 0, 0));
    objects[NULL_PEN] = StockPen(PS_NULL, 0);
    for (const int index : {OEM_FIXED_FONT, ANSI_FIXED_FONT, SYSTEM_FIXED_FONT}) objects[index] = StockFont(Fixed);
    for (const int index : {ANSI_VAR_FONT, SYSTEM_FONT, DEVICE_DEFAULT_FONT, DEFAULT_GUI_FONT})
        objects[index] = StockFont(Variable);
    return objects;
}

template <typename T>
HGDIOBJ Exchange(Selection<T>& selection, HGDIOBJ handle, std::shared_ptr<T> object) {
    const HGDIOBJ previous = selection.handle;
    selection = {handle, std::move(object)};
    return previous;
}

HGDIOBJ SelectBitmap(DeviceContext& dc, HGDIOBJ handle, std::shared_ptr<BitmapObject> bitmap) {
    if (!dc.bitmap.object) return nullptr;  // only memory device contexts draw into bitmaps
    dc.surface = bitmap->surface;
    dc.systemClip = Region(RECT{0, 0, bitmap->surface->Width(), bitmap->surface->Height()});
    dc.ClipChanged();
    return Exchange(dc.bitmap, handle, std::move(bitmap));
}

template <typename T>
int Describe(const T& description, int size, void* out) {
    if (!out) return sizeof(T);
    const int copied = std::clamp<int>(size, 0, sizeof(T));
    std::memcpy(out, &description, copied);
    return copied;
}

BITMAP DescriptionOf(const BitmapObject& bitmap) {
    BITMAP description{};
    description.bmWidth = bitmap.surface->Width();
    description.bmHeight = bitmap.surface->Height();
    description.bmPlanes = 1;
    description.bmBitsPixel = bitmap.isOneBit ? 1 : 32;
    description.bmWidthBytes = (description.bmWidth * description.bmBitsPixel + 15) / 16 * 2;
    return description;
}

}  // namespace

HGDIOBJ GetStockObject(int index) {
    static const std::array<HGDIOBJ, 18> objects = MakeStockObjects();
    return index >= 0 && index < static_cast<int>(objects.size()) ? objects[index] : nullptr;
}

HPEN CreatePen(int style, int width, COLORREF colour) {
    const auto pen = std::make_shared<PenObject>();
    pen->style = style;
    pen->width = std::max(width, 1);
    pen->colour = colour;
    return NewObjectHandle<HPEN>(pen);
}

HBRUSH CreateSolidBrush(COLORREF colour) {
    const auto brush = std::make_shared<BrushObject>();
    brush->colour = colour;
    return NewObjectHandle<HBRUSH>(brush);
}

HBRUSH CreatePatternBrush(HBITMAP pattern) {
    const auto bitmap = FindObject<BitmapObject>(pattern);
    if (!bitmap) return nullptr;
    const auto brush = std::make_shared<BrushObject>();
    brush->style = BS_PATTERN;
    brush->pattern = std::make_shared<Surface>(*bitmap->surface);
    brush->isOneBitPattern = bitmap->isOneBit;
    return NewObjectHandle<HBRUSH>(brush);
}

std::shared_ptr<BrushObject> BrushFromHandle(HBRUSH brush) {
    const auto value = reinterpret_cast<UINT_PTR>(brush);
    if (value != 0 && value <= COLOR_INFOBK + 1) brush = GetSysColorBrush(static_cast<int>(value) - 1);
    return FindObject<BrushObject>(brush);
}

HGDIOBJ SelectObject(HDC handle, HGDIOBJ object) {
    const auto dc = FindDeviceContext(handle);
    const auto any = dc ? FindObject<DrawingObject>(object) : nullptr;
    if (!any) return nullptr;
    DrawingState& state = dc->state;
    if (auto pen = std::dynamic_pointer_cast<PenObject>(any)) return Exchange(state.pen, object, std::move(pen));
    if (auto brush = std::dynamic_pointer_cast<BrushObject>(any))
        return Exchange(state.brush, object, std::move(brush));
    if (auto font = std::dynamic_pointer_cast<FontObject>(any)) return Exchange(state.font, object, std::move(font));
    if (auto bitmap = std::dynamic_pointer_cast<BitmapObject>(any)) return SelectBitmap(*dc, object, std::move(bitmap));
    if (std::dynamic_pointer_cast<RegionObject>(any))
        return reinterpret_cast<HGDIOBJ>(static_cast<INT_PTR>(SelectClipRgn(handle, static_cast<HRGN>(object))));
    return nullptr;
}

BOOL DeleteObject(HGDIOBJ handle) {
    const auto object = FindObject<DrawingObject>(handle);
    if (!object || std::dynamic_pointer_cast<DeviceContext>(object)) return FALSE;
    if (!object->permanent) TakeHandle(handle);
    return TRUE;
}

int GetObject(HGDIOBJ handle, int size, void* description) {
    const auto any = FindObject<DrawingObject>(handle);
    if (const auto bitmap = std::dynamic_pointer_cast<BitmapObject>(any))
        return Describe(DescriptionOf(*bitmap), size, description);
    if (const auto font = std::dynamic_pointer_cast<FontObject>(any))
        return Describe(font->description, size, description);
    if (const auto pen = std::dynamic_pointer_cast<PenObject>(any))
        return Describe(LOGPEN{static_cast<UINT>(pen->style), {pen->width, 0}, pen->colour}, size, description);
    if (const auto brush = std::dynamic_pointer_cast<BrushObject>(any))
        return Describe(LOGBRUSH{brush->style, brush->colour, 0}, size, description);
    return 0;
}
