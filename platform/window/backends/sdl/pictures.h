#pragma once

#include <chrono>
#include <deque>
#include <optional>

#include "platform/window/backends/sdl/sdl_window.h"

// Internal to the SDL backend.

/// Brings what was drawn to the screen.
class SdlPictures {
public:
    SdlPictures(x11::Display* display, int scale) : display_(display), scale_(scale) {}

    /// What the window shows as soon as it has its next place.
    void Prepare(SdlWindow& window, const Surface& surface) const;
    /// False while the window doesn't have that place yet: the picture has to come again.
    bool Present(SdlWindow& window, const Surface& surface, const Region& damage);

    /// What is drawn while older versions of GNOME still put the picture before it on the screen stays unseen, until
    /// the same part is reported once more.
    void ReportAgain();
    /// Nothing when there is no such part.
    std::optional<std::chrono::milliseconds> TimeToNextReport() const;

private:
    bool AwaitsSize(SdlWindow& window, const Surface& surface, const SDL_Surface& target) const;

    struct DrawnPart {
        Uint32 window = 0;  ///< its number
        RECT area{};        ///< in pixels
        Uint32 reportAt = 0;
    };

    x11::Display* const display_;
    const int scale_;
    std::deque<DrawnPart> drawnParts_;  ///< the oldest first
};
