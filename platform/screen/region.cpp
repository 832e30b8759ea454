#include <pixman.h>

#include <new>

#include "platform/screen/pixels.h"
#include "platform/screen/surface.h"

namespace {

pixman_box32_t BoxOf(const RECT& rectangle) {
    return {rectangle.left, rectangle.top, rectangle.right, rectangle.bottom};
}

RECT RectangleOf(const pixman_box32_t& box) { return {box.x1, box.y1, box.x2, box.y2}; }

}  // namespace

pixman_region32* Region::Data() const {
    static_assert(sizeof(data_) == sizeof(pixman_region32) && alignof(pixman_region32) <= 8);
    return std::launder(reinterpret_cast<pixman_region32*>(data_));
}

Region::Region() { pixman_region32_init(new (data_) pixman_region32); }

Region::Region(const RECT& rectangle) : Region() {
    if (::IsEmpty(rectangle)) return;
    pixman_box32_t box = BoxOf(rectangle);
    pixman_region32_reset(Data(), &box);
}

Region::Region(const std::vector<RECT>& rectangles) : Region() {
    std::vector<pixman_box32_t> boxes;
    boxes.reserve(rectangles.size());
    for (const RECT& rectangle : rectangles)
        if (!::IsEmpty(rectangle)) boxes.push_back(BoxOf(rectangle));
    pixman_region32_fini(Data());
    pixman_region32_init_rects(Data(), boxes.data(), static_cast<int>(boxes.size()));
}

Region::Region(const Region& other) : Region() { pixman_region32_copy(Data(), other.Data()); }

Region::Region(Region&& other) noexcept : Region() { std::swap(*Data(), *other.Data()); }

Region::~Region() { pixman_region32_fini(Data()); }

Region& Region::operator=(const Region& other) {
    if (this != &other) pixman_region32_copy(Data(), other.Data());
    return *this;
}

Region& Region::operator=(Region&& other) noexcept {
    std::swap(*Data(), *other.Data());
    return *this;
}

Region& Region::Unite(const Region& other) {
    pixman_region32_union(Data(), Data(), other.Data());
    return *this;
}

Region& Region::Intersect(const Region& other) {
    pixman_region32_intersect(Data(), Data(), other.Data());
    return *this;
}

Region& Region::Subtract(const Region& other) {
    pixman_region32_subtract(Data(), Data(), other.Data());
    return *this;
}

Region& Region::Offset(int x, int y) {
    pixman_region32_translate(Data(), x, y);
    return *this;
}

bool Region::IsEmpty() const { return !pixman_region32_not_empty(Data()); }

RECT Region::Bounds() const { return IsEmpty() ? RECT{} : RectangleOf(*pixman_region32_extents(Data())); }

bool Region::Contains(POINT point) const { return pixman_region32_contains_point(Data(), point.x, point.y, nullptr); }

bool Region::Intersects(const RECT& rectangle) const {
    if (::IsEmpty(rectangle)) return false;
    pixman_box32_t box = BoxOf(rectangle);
    return pixman_region32_contains_rectangle(Data(), &box) != PIXMAN_REGION_OUT;
}

bool Region::Covers(const RECT& rectangle) const {
    if (::IsEmpty(rectangle)) return true;
    pixman_box32_t box = BoxOf(rectangle);
    return pixman_region32_contains_rectangle(Data(), &box) == PIXMAN_REGION_IN;
}

std::vector<RECT> Region::Rectangles() const {
    int count = 0;
    const pixman_box32_t* boxes = pixman_region32_rectangles(Data(), &count);
    std::vector<RECT> rectangles(static_cast<std::size_t>(count));
    for (int i = 0; i < count; ++i) rectangles[i] = RectangleOf(boxes[i]);
    return rectangles;
}

bool Region::operator==(const Region& other) const { return pixman_region32_equal(Data(), other.Data()); }
