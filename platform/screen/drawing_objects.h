#pragma once

#include <memory>
#include <vector>

#include "platform/base/handle.h"
#include "platform/screen/dib_format.h"
#include "platform/screen/surface.h"

// Internal to the drawing side: what the handles of pens, brushes, bitmaps, fonts and regions stand for.

struct DrawingObject : KernelObject {
    bool permanent = false;  ///< stock and system objects, which deleting leaves alone
};

struct PenObject : DrawingObject {
    int style = PS_SOLID;
    int width = 1;
    COLORREF colour = 0;
};

struct BrushObject : DrawingObject {
    UINT style = BS_SOLID;
    COLORREF colour = 0;
    std::shared_ptr<const Surface> pattern;
    bool isOneBitPattern = false;
};

struct BitmapObject : DrawingObject {
    std::shared_ptr<Surface> surface;  ///< a one-bit picture holds black and white pixels
    bool isOneBit = false;
};

struct RegionObject : DrawingObject {
    Region region;
};

class Typeface;

struct FontObject : DrawingObject {
    LOGFONT description{};
    std::shared_ptr<Typeface> typeface;
};

template <typename T>
std::shared_ptr<T> FindObject(const void* handle) {
    return ObjectFromHandle<T>(const_cast<void*>(handle));
}

template <typename Handle, typename T>
Handle NewObjectHandle(std::shared_ptr<T> object) {
    return static_cast<Handle>(NewHandle(std::move(object)));
}

/// A brush, or a system colour index + 1 in its place.
std::shared_ptr<BrushObject> BrushFromHandle(HBRUSH brush);
