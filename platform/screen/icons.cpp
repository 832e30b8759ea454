#include <cairo.h>

#include <mutex>

#include "platform/screen/device_context.h"
#include "platform/screen/icon_objects.h"

namespace {

IconImage Resized(const IconImage& image, SIZE size, int scale) {
    IconImage resized{size, scale, {}, {}};
    resized.hotspot = {image.hotspot.x * size.cx / image.size.cx, image.hotspot.y * size.cy / image.size.cy};
    const int width = size.cx * scale, height = size.cy * scale;
    if (width == image.size.cx && height == image.size.cy) {
        resized.pixels = image.pixels;
        return resized;
    }
    resized.pixels.resize(static_cast<std::size_t>(width) * height);
    const auto over = [](const std::uint32_t* pixels, int w, int h) {
        return cairo_image_surface_create_for_data(reinterpret_cast<unsigned char*>(const_cast<std::uint32_t*>(pixels)),
                                                   CAIRO_FORMAT_ARGB32, w, h, w * 4);
    };
    cairo_surface_t* source = over(image.pixels.data(), image.size.cx, image.size.cy);
    cairo_surface_t* target = over(resized.pixels.data(), width, height);
    cairo_t* context = cairo_create(target);
    cairo_scale(context, double(width) / image.size.cx, double(height) / image.size.cy);
    cairo_set_source_surface(context, source, 0, 0);
    cairo_pattern_set_filter(cairo_get_source(context), CAIRO_FILTER_GOOD);
    cairo_pattern_set_extend(cairo_get_source(context), CAIRO_EXTEND_PAD);
    cairo_paint(context);
    cairo_destroy(context);
    cairo_surface_destroy(target);
    cairo_surface_destroy(source);
    return resized;
}

/// The picture of exactly this size, else the next larger one, else the largest.
const IconImage& BestImage(const std::vector<IconImage>& images, int width) {
    const IconImage* best = &images.front();
    for (const IconImage& image : images) {
        const bool isEnough = image.size.cx >= width, bestIsEnough = best->size.cx >= width;
        if (isEnough != bestIsEnough ? isEnough : isEnough == (image.size.cx < best->size.cx)) best = &image;
    }
    return *best;
}

std::uint32_t Over(std::uint32_t below, std::uint32_t above) {
    const std::uint32_t opacity = above >> 24;
    if (opacity == 0xFF) return above & 0xFFFFFF;
    if (opacity == 0) return below ^ (above & 0xFFFFFF);
    const std::uint32_t rest = 256 - (opacity + (opacity >> 7));
    const std::uint32_t redBlue = ((below & 0xFF00FF) * rest >> 8) & 0xFF00FF;
    const std::uint32_t green = ((below & 0x00FF00) * rest >> 8) & 0x00FF00;
    return (above & 0xFFFFFF) + (redBlue | green);
}

std::shared_ptr<IconObject> FindIcon(HICON icon) { return FindObject<IconObject>(icon); }

}  // namespace

std::shared_ptr<const IconImage> IconObject::ImageFor(SIZE wanted, int scale) {
    if (wanted.cx <= 0 || wanted.cy <= 0) wanted = size;
    std::lock_guard guard(lock_);
    std::shared_ptr<const IconImage>& image = made_[{{wanted.cx, wanted.cy}, scale}];
    if (!image)
        image = std::make_shared<IconImage>(draw ? draw(wanted, scale)
                                                 : Resized(BestImage(images, wanted.cx * scale), wanted, scale));
    return image;
}

std::shared_ptr<const IconImage> ImageOfIcon(HICON handle, SIZE size, int scale) {
    const auto icon = FindIcon(handle);
    return icon ? icon->ImageFor(size, scale) : nullptr;
}

int SystemCursorId(HCURSOR cursor) {
    const auto icon = FindIcon(cursor);
    return icon && icon->isCursor ? icon->systemId : 0;
}

void DrawIconImage(Drawing& drawing, POINT at, const IconImage& image, const RECT& part) {
    const RECT whole{at.x, at.y, at.x + image.size.cx, at.y + image.size.cy};
    drawing.ForEachVisible(Common(whole, part), [&](const RECT& visible) {
        const RECT pixels = Scaled(visible, image.scale);
        const bool isOneBit = drawing->IsOneBit();
        for (int y = pixels.top; y < pixels.bottom; ++y) {
            std::uint32_t* row = drawing->surface->Row(y);
            const std::uint32_t* source =
                image.pixels.data() + (y - at.y * image.scale) * image.Stride() - at.x * image.scale;
            for (int x = pixels.left; x < pixels.right; ++x) {
                row[x] = Over(row[x], source[x]);
                if (isOneBit) row[x] = BlackOrWhite(row[x]);
            }
        }
    });
}

BOOL DrawIcon(HDC dc, int x, int y, HICON icon) { return DrawIconEx(dc, x, y, icon, 0, 0, 0, nullptr, DI_NORMAL); }

BOOL DrawIconEx(HDC handle, int x, int y, HICON icon, int width, int height, UINT, HBRUSH ground, UINT) {
    Drawing drawing(handle);
    const auto image = drawing ? ImageOfIcon(icon, {width, height}, drawing->Scale()) : nullptr;
    if (!image) return FALSE;
    const POINT at = drawing->ToSurface(x, y);
    const RECT area{at.x, at.y, at.x + image->size.cx, at.y + image->size.cy};
    if (ground) drawing.Fill(area, drawing.InkOf(BrushFromHandle(ground).get()));
    DrawIconImage(drawing, at, *image, area);
    return TRUE;
}

BOOL DestroyIcon(HICON handle) {
    const auto icon = FindIcon(handle);
    if (!icon) return FALSE;
    if (!icon->permanent) TakeHandle(handle);
    return TRUE;
}

BOOL DestroyCursor(HCURSOR cursor) { return DestroyIcon(cursor); }
