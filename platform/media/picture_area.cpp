#include "platform/media/picture_area.h"

#include <algorithm>
#include <cmath>

namespace {

/// DV and the old standards come as near as this to 4:3 and 16:9.
constexpr double Tolerance = 0.03;

double ShapeOnScreen(const PictureShape& shape) {
    const bool isKnown = std::isfinite(shape.pixelAspect) && shape.pixelAspect > 0;
    return shape.width * (isKnown ? shape.pixelAspect : 1) / shape.height;
}

/// On each side, when a part of the picture is used.
int BorderFor(int side, double part, int step) {
    return std::min(static_cast<int>(std::lround(side * (1 - part) / 2 / step)), (side - 1) / 2 / step) * step;
}

}  // namespace

PictureArea AreaForFilm(const PictureShape& film, const PictureShape& picture, int columns, int lines) {
    const double wider = ShapeOnScreen(film) / ShapeOnScreen(picture);
    PictureArea area{0, 0, picture.width, picture.height};
    if (wider > 1 + Tolerance)
        area.top = BorderFor(picture.height, 1 / wider, lines);
    else if (wider < 1 / (1 + Tolerance))
        area.left = BorderFor(picture.width, wider, columns);
    area.width -= 2 * area.left;
    area.height -= 2 * area.top;
    return area;
}
