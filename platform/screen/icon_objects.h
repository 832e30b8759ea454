#pragma once

#include <map>
#include <utility>

#include "platform/base/sync.h"
#include "platform/screen/drawing_objects.h"
#include "platform/screen/icon_image.h"

// Internal to the drawing side: where the pictures of icons come from.

/// Pictures of one icon in several sizes, or code that draws any size.
struct IconObject : KernelObject {
    using Drawer = IconImage (*)(SIZE size, int scale);

    bool permanent = false;
    bool isCursor = false;
    int systemId = 0;
    SIZE size{};
    std::vector<IconImage> images;  ///< of scale 1
    Drawer draw = nullptr;

    std::shared_ptr<const IconImage> ImageFor(SIZE wanted, int scale);

private:
    Lock lock_;
    std::map<std::pair<std::pair<int, int>, int>, std::shared_ptr<const IconImage>> made_;
};

/// The system's own icons and cursors, which live as long as the process. NULL for unknown numbers.
HICON SystemIcon(int id);
HCURSOR SystemCursor(int id);

class Drawing;

/// Blends the picture over a place, as far as it lies inside `part`; both in surface coordinates.
void DrawIconImage(Drawing& drawing, POINT at, const IconImage& image, const RECT& part);
