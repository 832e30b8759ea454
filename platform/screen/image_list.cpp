#include "platform/screen/image_list.h"

#include <algorithm>
#include <mutex>

#include "platform/base/module.h"
#include "platform/base/sync.h"
#include "platform/screen/device_context.h"
#include "platform/screen/icon_objects.h"

namespace {

/// Cut from a strip it has the strip's scale; an icon draws itself for each.
struct ListImage {
    IconImage picture;
    std::shared_ptr<IconObject> icon;
};

struct ImageListObject : KernelObject {
    Lock lock;  // the shell's list is shared by threads
    SIZE size{};
    UINT flags = 0;
    std::vector<ListImage> images;
};

std::shared_ptr<ImageListObject> FindList(HIMAGELIST list) { return FindObject<ImageListObject>(list); }

constexpr std::uint32_t Opaque = 0xFF000000;

/// Cuts a strip into images. `isVisible` tells by unit and pixel what can be seen.
template <typename IsVisible>
int AddStrip(ImageListObject& list, const Surface& strip, IsVisible&& isVisible) {
    const int first = static_cast<int>(list.images.size());
    const int scale = strip.Scale(), width = list.size.cx * scale;
    const int height = std::min<int>(list.size.cy, strip.Height()) * scale;
    for (int left = 0; left + width <= strip.Stride(); left += width) {
        IconImage picture{list.size, scale, {}, std::vector<std::uint32_t>(std::size_t(width) * list.size.cy * scale)};
        for (int y = 0; y < height; ++y) {
            for (int x = 0; x < width; ++x) {
                const std::uint32_t pixel = strip.Row(y)[left + x];
                if (isVisible((left + x) / scale, y / scale, pixel)) picture.pixels[y * width + x] = Opaque | pixel;
            }
        }
        list.images.push_back({std::move(picture), nullptr});
    }
    return static_cast<int>(list.images.size()) > first ? first : -1;
}

/// With every pixel repeated or dropped for another scale: smoothing would blur the edge that the mask made.
IconImage AtScale(const IconImage& image, int scale) {
    IconImage scaled{image.size, scale, image.hotspot, {}};
    scaled.pixels.reserve(static_cast<std::size_t>(scaled.Stride()) * image.size.cy * scale);
    for (int y = 0; y < image.size.cy * scale; ++y)
        for (int x = 0; x < scaled.Stride(); ++x)
            scaled.pixels.push_back(image.pixels[y * image.scale / scale * image.Stride() + x * image.scale / scale]);
    return scaled;
}

IconImage PictureFor(const ListImage& image, SIZE size, int scale) {
    if (image.icon) return *image.icon->ImageFor(size, scale);
    return image.picture.scale == scale ? image.picture : AtScale(image.picture, scale);
}

void BlendWith(IconImage& image, std::uint32_t pixel, int percent) {
    for (std::uint32_t& below : image.pixels) {
        const std::uint32_t opacity = below >> 24;
        if (opacity == 0) continue;
        std::uint32_t mixed = opacity << 24;
        for (const int shift : {0, 8, 16}) {
            const std::uint32_t own = below >> shift & 0xFF, other = (pixel >> shift & 0xFF) * opacity / 255;
            mixed |= (own * (100 - percent) + other * percent) / 100 << shift;
        }
        below = mixed;
    }
}

// The mask is black where the image can be seen, white elsewhere.
void TurnIntoMask(IconImage& image) {
    for (std::uint32_t& pixel : image.pixels) pixel = Opaque | (pixel >> 24 >= 0x80 ? BlackPixel : WhitePixel);
}

void MakeOpaque(IconImage& image, std::uint32_t ground) {
    for (std::uint32_t& pixel : image.pixels)
        if (pixel >> 24 == 0) pixel = Opaque | ground;
}

/// The kernel looks this one up by name.
[[maybe_unused]] const bool isRegistered = [] {
    RegisterSystemCall("COMCTL32", "ImageList_Duplicate", reinterpret_cast<FARPROC>(ImageList_Duplicate));
    return true;
}();

}  // namespace

HIMAGELIST ImageList_Create(int width, int height, UINT flags, int initial, int) {
    if (width <= 0 || height <= 0) return nullptr;
    const auto list = std::make_shared<ImageListObject>();
    list->size = {width, height};
    list->flags = flags;
    list->images.reserve(std::clamp(initial, 0, 1024));
    return NewObjectHandle<HIMAGELIST>(list);
}

BOOL ImageList_Destroy(HIMAGELIST list) {
    if (!FindList(list)) return FALSE;
    TakeHandle(list);
    return TRUE;
}

HIMAGELIST ImageList_Duplicate(HIMAGELIST handle) {
    const auto list = FindList(handle);
    if (!list) return nullptr;
    std::lock_guard guard(list->lock);
    const auto copy = std::make_shared<ImageListObject>();
    copy->size = list->size;
    copy->flags = list->flags;
    copy->images = list->images;
    return NewObjectHandle<HIMAGELIST>(copy);
}

int ImageList_GetImageCount(HIMAGELIST handle) {
    const auto list = FindList(handle);
    if (!list) return 0;
    std::lock_guard guard(list->lock);
    return static_cast<int>(list->images.size());
}

int ImageList_Add(HIMAGELIST handle, HBITMAP image, HBITMAP maskHandle) {
    const auto list = FindList(handle);
    const auto bitmap = FindObject<BitmapObject>(image), mask = FindObject<BitmapObject>(maskHandle);
    if (!list || !bitmap) return -1;
    std::lock_guard guard(list->lock);
    const bool isMasked = mask && list->flags & ILC_MASK;
    return AddStrip(*list, *bitmap->surface, [&](int x, int y, std::uint32_t) {
        if (!isMasked || x >= mask->surface->Width() || y >= mask->surface->Height()) return true;
        return mask->surface->PixelAt(x, y) == BlackPixel;
    });
}

int ImageList_AddMasked(HIMAGELIST handle, HBITMAP image, COLORREF clear) {
    const auto list = FindList(handle);
    const auto bitmap = FindObject<BitmapObject>(image);
    if (!list || !bitmap) return -1;
    std::lock_guard guard(list->lock);
    const std::uint32_t clearPixel = clear == CLR_DEFAULT ? bitmap->surface->PixelAt(0, 0) : PixelOf(clear);
    const bool isMasked = clear != CLR_NONE && list->flags & ILC_MASK;
    return AddStrip(*list, *bitmap->surface,
                    [&](int, int, std::uint32_t pixel) { return !isMasked || pixel != clearPixel; });
}

int ImageList_ReplaceIcon(HIMAGELIST handle, int index, HICON icon) {
    const auto list = FindList(handle);
    const auto object = FindObject<IconObject>(icon);
    if (!list || !object) return -1;
    std::lock_guard guard(list->lock);
    const int count = static_cast<int>(list->images.size());
    if (index < -1 || index >= count) return -1;
    if (index == -1) list->images.emplace_back();
    const int place = index == -1 ? count : index;
    list->images[place] = {{}, object};
    return place;
}

int ImageList_AddIcon(HIMAGELIST list, HICON icon) { return ImageList_ReplaceIcon(list, -1, icon); }

HICON ImageList_GetIcon(HIMAGELIST handle, int index, UINT) {
    const auto list = FindList(handle);
    if (!list) return nullptr;
    std::lock_guard guard(list->lock);
    if (index < 0 || index >= static_cast<int>(list->images.size())) return nullptr;
    const ListImage& image = list->images[index];
    const auto icon = std::make_shared<IconObject>();
    icon->size = list->size;
    if (image.icon) {
        icon->images = image.icon->images;
        icon->draw = image.icon->draw;
    } else {
        icon->images.push_back(AtScale(image.picture, 1));
    }
    return NewObjectHandle<HICON>(icon);
}

HIMAGELIST ImageList_LoadImage(HINSTANCE module, LPCSTR name, int width, int grow, COLORREF clear, UINT type, UINT) {
    if (type != IMAGE_BITMAP) return nullptr;
    const HBITMAP strip = LoadBitmap(module, name);
    BITMAP description{};
    GetObject(strip, sizeof(description), &description);
    const HIMAGELIST list = ImageList_Create(width != 0 ? width : description.bmHeight, description.bmHeight,
                                             ILC_COLOR32 | (clear == CLR_NONE ? 0 : ILC_MASK), 0, grow);
    if (list) ImageList_AddMasked(list, strip, clear);
    DeleteObject(strip);
    return list;
}

BOOL ImageList_Draw(HIMAGELIST list, int index, HDC dc, int x, int y, UINT style) {
    return ImageList_DrawEx(list, index, dc, x, y, 0, 0, CLR_DEFAULT, CLR_DEFAULT, style);
}

BOOL ImageList_DrawEx(HIMAGELIST handle, int index, HDC dc, int x, int y, int width, int height, COLORREF background,
                      COLORREF foreground, UINT style) {
    const auto list = FindList(handle);
    Drawing drawing(dc);
    if (!list || !drawing) return FALSE;
    std::lock_guard guard(list->lock);
    if (index < 0 || index >= static_cast<int>(list->images.size())) return FALSE;
    IconImage picture = PictureFor(list->images[index], list->size, drawing->Scale());

    if (background == CLR_DEFAULT) background = CLR_NONE;
    if (foreground == CLR_DEFAULT) foreground = GetSysColor(COLOR_HIGHLIGHT);
    if (style & (ILD_BLEND25 | ILD_BLEND50) && foreground != CLR_NONE)
        BlendWith(picture, PixelOf(foreground), style & ILD_BLEND50 ? 50 : 25);
    if (style & ILD_MASK)
        TurnIntoMask(picture);
    else if (style & ILD_IMAGE)
        MakeOpaque(picture, BlackPixel);
    else if (!(style & ILD_TRANSPARENT) && background != CLR_NONE)
        MakeOpaque(picture, PixelOf(background));

    const POINT at = drawing->ToSurface(x, y);
    const RECT part{at.x, at.y, at.x + (width > 0 ? width : list->size.cx),
                    at.y + (height > 0 ? height : list->size.cy)};
    DrawIconImage(drawing, at, picture, part);
    return TRUE;
}

BOOL ImageList_GetIconSize(HIMAGELIST handle, int* width, int* height) {
    const auto list = FindList(handle);
    if (!list) return FALSE;
    std::lock_guard guard(list->lock);
    *width = list->size.cx;
    *height = list->size.cy;
    return TRUE;
}
