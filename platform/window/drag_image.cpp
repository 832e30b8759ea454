#include <algorithm>

#include "platform/screen/image_list.h"
#include "platform/window/painting.h"
#include "platform/window/top_level.h"

// The picture that follows the pointer while something is dragged. It lies on the surface of a window, over all
// that the window holds, and remembers what it covers.

namespace {

struct DragImage {
    HIMAGELIST list = nullptr;
    int index = 0;
    SIZE size{};
    POINT hotspot{};
    HWND window = nullptr;  ///< where it has entered
    POINT place{};          ///< of the pointer, from the window's corner
    bool isWanted = false;
    int suspendCount = 0;

    std::shared_ptr<Surface> surface;  ///< while it is drawn
    RECT covered{};
    std::vector<std::uint32_t> below;
};

DragImage drag;

/// Exchanges the covered pixels with the remembered ones.
void SwapBelow() {
    const RECT pixels = Scaled(drag.covered, drag.surface->Scale());
    auto remembered = drag.below.begin();
    for (int y = pixels.top; y < pixels.bottom; ++y) {
        std::uint32_t* row = drag.surface->Row(y);
        remembered = std::swap_ranges(row + pixels.left, row + pixels.right, remembered);
    }
    drag.surface->AddDamage(drag.covered);
}

void Draw(Window& window) {
    const Window& top = TopLevelOf(window);
    const RECT area = SurfaceArea(top), frame = FrameOnScreen(window);
    const POINT corner{frame.left - area.left + drag.place.x - drag.hotspot.x,
                       frame.top - area.top + drag.place.y - drag.hotspot.y};
    const RECT whole{0, 0, top.surface->Width(), top.surface->Height()};
    drag.covered = Common({corner.x, corner.y, corner.x + drag.size.cx, corner.y + drag.size.cy}, whole);
    if (IsEmpty(drag.covered)) return;

    drag.surface = top.surface;
    const RECT pixels = Scaled(drag.covered, drag.surface->Scale());
    drag.below.clear();
    for (int y = pixels.top; y < pixels.bottom; ++y) {
        const std::uint32_t* row = drag.surface->Row(y);
        drag.below.insert(drag.below.end(), row + pixels.left, row + pixels.right);
    }
    const Region clip = VisibleWithChildren(window).Offset(-area.left, -area.top);
    const HDC dc = CreateSurfaceDC(drag.surface, {}, clip, {});
    ImageList_Draw(drag.list, drag.index, dc, corner.x, corner.y, ILD_TRANSPARENT);
    DeleteDC(dc);
}

/// Brings the surface in line with the state.
void Refresh() {
    Window* window = FindWindowRecord(drag.window);
    const bool isDue = drag.isWanted && drag.suspendCount == 0 && window && TopLevelOf(*window).surface;
    if (drag.surface && !isDue) {
        SwapBelow();
        drag.surface.reset();
    } else if (!drag.surface && isDue) {
        Draw(*window);
    }
}

/// Changes the state while the picture is off the surface.
template <typename Change>
BOOL ChangeDrag(Change&& change) {
    return OnWindowThread([&]() -> BOOL {
        if (!drag.list) return FALSE;
        SuspendDragImage();
        change();
        ResumeDragImage();
        ShowDrawing();
        return TRUE;
    });
}

}  // namespace

void SuspendDragImage() {
    ++drag.suspendCount;
    Refresh();
}

void ResumeDragImage() {
    --drag.suspendCount;
    Refresh();
}

BOOL ImageList_BeginDrag(HIMAGELIST list, int index, int hotX, int hotY) {
    return OnWindowThread([&]() -> BOOL {
        if (drag.list || index < 0 || index >= ImageList_GetImageCount(list)) return FALSE;
        int width = 0, height = 0;
        ImageList_GetIconSize(list, &width, &height);
        // A copy: the caller may destroy its list while the drag goes on.
        drag = {.list = ImageList_Duplicate(list),
                .index = index,
                .size = {width, height},
                .hotspot = {hotX, hotY},
                .suspendCount = drag.suspendCount};
        return TRUE;
    });
}

void ImageList_EndDrag() {
    ChangeDrag([] {
        ImageList_Destroy(drag.list);
        drag = {.suspendCount = drag.suspendCount};
    });
}

BOOL ImageList_DragEnter(HWND window, int x, int y) {
    return ChangeDrag([&] {
        drag.window = window;
        drag.place = {x, y};
        drag.isWanted = true;
    });
}

BOOL ImageList_DragLeave(HWND) {
    return ChangeDrag([] { drag.isWanted = false; });
}

BOOL ImageList_DragMove(int x, int y) {
    return ChangeDrag([&] { drag.place = {x, y}; });
}

BOOL ImageList_DragShowNolock(BOOL show) {
    return ChangeDrag([&] { drag.isWanted = show != FALSE; });
}
