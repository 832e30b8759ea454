#pragma once

#include "platform/window/core.h"

// Internal to the core.

/// Takes the picture of a window along when its place changes, and has painted what that can't give.
class MovedPicture {
public:
    explicit MovedPicture(Window& window);  ///< before the change
    void Settle(UINT positionFlags);        ///< after it, with the SWP_ flags that tell what to keep

private:
    /// The coordinates are those of the surface: a top-level window takes that with it.
    struct Look {
        Region visible;      ///< with everything in the window
        Region undisturbed;  ///< the same without what siblings may have drawn over
        RECT frame{}, client{};
        POINT surfaceOrigin{};
    };
    static Look LookOf(const Window& window);
    Region KeepPixels(const Look& now, UINT positionFlags);

    Window& window_;
    Look before_;
};

/// Moves pixels of a surface by (x, y); `target` is where they go.
void MovePixels(Surface& surface, const Region& target, int x, int y);
