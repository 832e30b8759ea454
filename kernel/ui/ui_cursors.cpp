#include "kernel/ui/ui_cursors.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <memory>
#include <utility>

#include "kernel/runtime/kernel_state.h"
#include "kernel/runtime/lang_windows.h"
#include "platform/window/window.h"

namespace {

constexpr UINT KernelCursors = 56;
constexpr UINT ApplicationCursors = 50;
constexpr UINT FirstSystemCursor = 32512;
constexpr UINT FirstSizingCursor = 32642;
constexpr UINT LastSizingCursor = 32651;

std::array<HCURSOR, KernelCursors> kernelCursors;
std::array<HCURSOR, ApplicationCursors> applicationCursors;

HCURSOR Cached(HCURSOR& slot, HINSTANCE module, UINT id) {
    if (!slot) slot = LoadCursor(module, MAKEINTRESOURCE(id));
    return slot;
}

HCURSOR Arrow() { return LoadCursor(nullptr, MAKEINTRESOURCE(IDC_ARROW)); }

bool IsSystemCursor(UINT id) {
    return (id >= FirstSystemCursor && id < FirstSystemCursor + 5) ||
           (id >= FirstSizingCursor && id <= LastSizingCursor);
}

/// A memory device context that holds a bitmap for the life of this object.
class BitmapDC {
public:
    BitmapDC(HDC reference, HBITMAP bitmap) : dc_(CreateCompatibleDC(reference)), old_(SelectObject(dc_, bitmap)) {}
    ~BitmapDC() {
        SelectObject(dc_, old_);
        DeleteDC(dc_);
    }
    BitmapDC(const BitmapDC&) = delete;
    BitmapDC& operator=(const BitmapDC&) = delete;
    operator HDC() const { return dc_; }

private:
    HDC dc_;
    HGDIOBJ old_;
};

struct ObjectDeleter {
    void operator()(void* object) const { DeleteObject(object); }
};
using UniqueObject = std::unique_ptr<void, ObjectDeleter>;

UniqueObject OneBitBitmap(int width, int height) { return UniqueObject(CreateBitmap(width, height, 1, 1, nullptr)); }
HBITMAP AsBitmap(const UniqueObject& object) { return static_cast<HBITMAP>(object.get()); }

DWORD PaletteEntry(COLORREF colour) { return GetBValue(colour) | GetGValue(colour) << 8 | GetRValue(colour) << 16; }

/// Two thirds of the colour, and one of white or black.
COLORREF MixChannels(COLORREF colour, int other) {
    const auto mix = [other](int channel) { return static_cast<DWORD>((2 * channel + other) / 3); };
    return RGB(mix(GetRValue(colour)), mix(GetGValue(colour)), mix(GetBValue(colour)));
}

}  // namespace

HCURSOR QvGetUICursor(UINT id) {
    HCURSOR cursor = nullptr;
    if (id < KernelCursors)
        cursor = Cached(kernelCursors[id], KernelModule(), id);
    else if (id >= QVKERNEL_FIRSTAPPCURSOR && id < QVKERNEL_FIRSTAPPCURSOR + ApplicationCursors)
        cursor = Cached(applicationCursors[id - QVKERNEL_FIRSTAPPCURSOR], ApplicationModule(), id);
    else if (IsSystemCursor(id))
        cursor = LoadCursor(nullptr, MAKEINTRESOURCE(id));  // the system keeps these itself
    return cursor ? cursor : Arrow();
}

BOOL QvUICursor_FreeCache() {
    SetCursor(Arrow());
    const auto release = [](auto& cursors) {
        for (HCURSOR& cursor : cursors)
            if (const HCURSOR old = std::exchange(cursor, nullptr)) DestroyCursor(old);
    };
    release(kernelCursors);
    release(applicationCursors);
    return TRUE;
}

BOOL QvBitmapColorTranslate(HDC dc, const BITMAP* bitmap, COLORREF colour) {
    const COLORREF background = GetPixel(dc, 0, 0);
    if (bitmap->bmPlanes * bitmap->bmBitsPixel == 1 || background == colour) return TRUE;
    const int width = bitmap->bmWidth, height = bitmap->bmHeight;
    const UniqueObject mask = OneBitBitmap(width, height);
    if (!mask) return FALSE;
    const BitmapDC maskDC(dc, AsBitmap(mask));
    SetBkColor(dc, background);
    BitBlt(maskDC, 0, 0, width, height, dc, 0, 0, SRCCOPY);

    const UniqueObject brush(CreateSolidBrush(colour));
    const HGDIOBJ oldBrush = SelectObject(dc, brush.get());
    SetBkColor(dc, RGB(255, 255, 255));
    SetTextColor(dc, RGB(0, 0, 0));
    BitBlt(dc, 0, 0, width, height, maskDC, 0, 0, ROP_PAINTWHERE1);
    SelectObject(dc, oldBrush);
    return TRUE;
}

HBITMAP QvLoadUIBitmapEx(HQVLANG lang, LPCSTR name, COLORREF c0, COLORREF c7, COLORREF c8, COLORREF c15, COLORREF c11,
                         COLORREF c10) {
    constexpr DWORD BitsOffset = sizeof(BITMAPINFOHEADER) + 16 * sizeof(DWORD);
    DWORD size = 0;
    const void* resource = QvLoadResourceCustom(lang, name, RT_BITMAP, &size);
    if (!resource || size <= BitsOffset) return nullptr;
    const std::unique_ptr<BYTE[]> copy(new BYTE[size]);
    std::memcpy(copy.get(), resource, size);
    const auto* header = reinterpret_cast<const BITMAPINFOHEADER*>(copy.get());
    if (header->biSize != sizeof *header) return nullptr;

    auto* palette = reinterpret_cast<DWORD*>(copy.get() + sizeof *header);
    const std::pair<int, COLORREF> changes[] = {{0, c0}, {7, c7}, {8, c8}, {15, c15}, {11, c11}, {10, c10}};
    for (const auto& [index, colour] : changes) palette[index] = PaletteEntry(colour);
    const HDC screen = GetDC(nullptr);
    const HBITMAP bitmap = CreateDIBitmap(screen, header, CBM_INIT, copy.get() + BitsOffset,
                                          reinterpret_cast<const BITMAPINFO*>(header), DIB_RGB_COLORS);
    ReleaseDC(nullptr, screen);
    return bitmap;
}

HBITMAP QvCreateBitmapMask(HDC dc, HBITMAP bitmap, COLORREF transparent) {
    BITMAP size{};
    if (!GetObject(bitmap, sizeof size, &size)) return nullptr;
    const int width = size.bmWidth, height = size.bmHeight;
    UniqueObject mask = OneBitBitmap(width, height);
    if (!mask) return nullptr;
    const HDC screen = dc ? nullptr : GetDC(nullptr);
    {
        const BitmapDC pictureDC(dc ? dc : screen, bitmap);
        const BitmapDC maskDC(pictureDC, AsBitmap(mask));
        SetBkColor(pictureDC, transparent);
        BitBlt(maskDC, 0, 0, width, height, pictureDC, 0, 0, SRCCOPY);
        // Where the mask is 1 the picture turns black.
        SetBkColor(pictureDC, RGB(0, 0, 0));
        SetTextColor(pictureDC, RGB(255, 255, 255));
        BitBlt(pictureDC, 0, 0, width, height, maskDC, 0, 0, SRCAND);
    }
    if (screen) ReleaseDC(nullptr, screen);
    return static_cast<HBITMAP>(mask.release());
}

HRESULT QvMarker_Create(HDC dc, const RECT* rectangle, int type, COLORREF fill, COLORREF light, COLORREF dark) {
    if (dark == CLR_INVALID) dark = MixChannels(fill, 0);
    if (light == CLR_INVALID) light = MixChannels(fill, 255);
    const LONG left = rectangle->left, top = rectangle->top, width = rectangle->right - left;
    const LONG right = left + std::min(width, rectangle->bottom - top - 1) - 1;
    const LONG bottom = rectangle->bottom - 1, middle = rectangle->bottom - width, slope = top + width - 1;

    const POINT shapes[4][5] = {
        {{left, bottom}, {left, top}, {right, top}, {right, middle}, {left, bottom}},
        {{left, middle}, {left, top}, {right, top}, {right, bottom}, {left, middle}},
        {{left, bottom}, {left, top}, {right, slope}, {right, bottom}, {left, bottom}},
        {{left, bottom}, {left, slope}, {right, top}, {right, bottom}, {left, bottom}},
    };
    const POINT(&shape)[5] = shapes[type >= 1 && type <= 3 ? type : 0];
    const POINT edge[] = {shape[2], shape[1], shape[0]};

    const UniqueObject brush(CreateSolidBrush(fill)), outline(CreatePen(PS_SOLID, 1, dark)),
        highlight(CreatePen(PS_SOLID, 1, light));
    const HGDIOBJ oldBrush = SelectObject(dc, brush.get());
    const HGDIOBJ oldPen = SelectObject(dc, outline.get());
    Polygon(dc, shape, 5);
    SelectObject(dc, highlight.get());
    Polyline(dc, edge, 3);
    SelectObject(dc, oldPen);
    SelectObject(dc, oldBrush);
    return S_OK;
}

BOOL QvGetDialogSize(HQVLANG lang, UINT id, DLGPROC procedure, LPARAM parameter, SIZE* size) {
    const HWND dialog = QvCreateDialogParam(lang, MAKEINTRESOURCE(id), GetDesktopWindow(), procedure, parameter);
    if (!dialog) return FALSE;
    RECT rectangle{};
    GetWindowRect(dialog, &rectangle);
    *size = {rectangle.right - rectangle.left, rectangle.bottom - rectangle.top};
    DestroyWindow(dialog);
    return TRUE;
}
