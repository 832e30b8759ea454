#pragma once

#include <SDL.h>

#include <map>
#include <vector>

#include "platform/window/backend.h"
#include "platform/window/backends/sdl/x11.h"

// Internal to the SDL backend.

/// Some desktops don't give a window the size that it asks for.
constexpr Uint32 SizeAnswerMilliseconds = 200;

struct SdlWindow : NativeWindow {
    SdlWindow(SDL_Window* made, x11::WindowId idOnServer, HWND owner) : window(made), id(idOnServer), handle(owner) {
        SDL_SetWindowData(window, Record, this);
        onServer[id] = this;
    }
    ~SdlWindow() override {
        onServer.erase(id);
        SDL_DestroyWindow(window);
    }
    SdlWindow(const SdlWindow&) = delete;
    SdlWindow& operator=(const SdlWindow&) = delete;

    Uint32 Number() const { return SDL_GetWindowID(window); }  ///< SDL's, which no later window gets
    static SdlWindow* Of(SDL_Window* window) {
        return window ? static_cast<SdlWindow*>(SDL_GetWindowData(window, Record)) : nullptr;
    }
    static SdlWindow* Find(Uint32 number) { return Of(SDL_GetWindowFromID(number)); }
    static SdlWindow* OnServer(x11::WindowId id) {
        const auto found = onServer.find(id);
        return found == onServer.end() ? nullptr : found->second;
    }
    /// Null when the window has ended since.
    static HWND HandleOf(Uint32 number) {
        const SdlWindow* const found = Find(number);
        return found ? found->handle : nullptr;
    }

    SDL_Window* const window;
    const x11::WindowId id;
    const HWND handle;
    bool isResizable = false;
    bool isMenuOrTip = false;
    bool isHidden = true;               ///< by the program, and not only minimised
    bool isMaximised = false;           ///< also while it is minimised, when SDL forgets it
    std::vector<RECT> requestedPlaces;  ///< that the desktop hasn't confirmed yet
    bool isPrepared = false;            ///< the server has the picture for the next size
    Uint32 preparedUntil = 0;

private:
    static constexpr char Record[] = "record";
    static inline std::map<x11::WindowId, SdlWindow*> onServer;
};
