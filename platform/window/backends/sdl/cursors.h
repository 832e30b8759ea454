#pragma once

#include <SDL.h>

#include <map>
#include <memory>

#include "platform/screen/gdi.h"

// Internal to the SDL backend: icons and cursors in its terms.

struct FreeSurface {
    void operator()(SDL_Surface* surface) const { SDL_FreeSurface(surface); }
};
using SurfaceHandle = std::unique_ptr<SDL_Surface, FreeSurface>;

SurfaceHandle PictureOfIcon(HICON icon, int scale);

/// Standard cursors are those of the desktop; others are made once from their pictures.
class CursorSet {
public:
    void Show(HCURSOR cursor, int scale);  ///< null hides the pointer

private:
    struct FreeCursor {
        void operator()(SDL_Cursor* cursor) const { SDL_FreeCursor(cursor); }
    };
    using CursorHandle = std::unique_ptr<SDL_Cursor, FreeCursor>;

    static CursorHandle Make(HCURSOR cursor, int scale);
    std::map<HCURSOR, CursorHandle> made_;
};
