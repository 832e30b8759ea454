#include "platform/window/top_level.h"

#include <algorithm>

#include "platform/base/text.h"
#include "platform/screen/pixels.h"
#include "platform/window/backend.h"
#include "platform/window/frame.h"
#include "platform/window/place.h"

namespace {

constexpr LONG LargestWindow = 16000;  ///< larger than all monitors together

bool IsOfClass(const Window& window, std::string_view name) { return EqualNoCase(window.type->name, name); }

/// These live for moments and belong to no task of the desktop.
bool IsMenuOrTip(const Window& window) {
    return IsOfClass(window, "#32768") || IsOfClass(window, "tooltips_class32") || IsOfClass(window, "ComboLBox");
}

bool IsSame(const RECT& a, const RECT& b) { return Covers(a, b) && Covers(b, a); }

HICON IconOf(const Window& window) {
    for (HICON icon : {window.icons[1], window.icons[0]})
        if (icon) return icon;
    return window.type->description.hIcon;
}

RECT SurfaceWithin(const Window& topLevel, RECT frame) {
    if (!IsDecorated(topLevel)) return frame;
    const int border = FrameBorder(topLevel.style, topLevel.exStyle);
    InflateRect(&frame, -border, -border);
    frame.top += CaptionHeight(topLevel.style, topLevel.exStyle);
    frame.right = std::max(frame.left, frame.right);
    frame.bottom = std::max(frame.top, frame.bottom);
    return frame;
}

/// The desktop itself finds the place of a maximised window, and has to know the one that it returns to.
RECT NormalPlace(const Window& topLevel) {
    return SurfaceWithin(topLevel, topLevel.style & WS_MAXIMIZE ? topLevel.normalFrame : topLevel.frame);
}

void CreateOnDesktop(Window& topLevel) {
    const RECT area = SurfaceArea(topLevel);
    topLevel.desktopPlace = NormalPlace(topLevel);
    NativeWindow* owner = topLevel.owner ? TopLevelOf(*topLevel.owner).native.get() : nullptr;
    topLevel.native =
        Backend().CreateNativeWindow({.window = topLevel.handle,
                                      .client = topLevel.desktopPlace,
                                      .decorated = IsDecorated(topLevel),
                                      .resizable = (topLevel.style & WS_THICKFRAME) != 0,
                                      .topmost = (topLevel.exStyle & WS_EX_TOPMOST) != 0,
                                      .inTaskList = topLevel.exStyle & WS_EX_APPWINDOW ||
                                                    (!topLevel.owner && !(topLevel.exStyle & WS_EX_TOOLWINDOW)),
                                      .isMenuOrTip = IsMenuOrTip(topLevel),
                                      .isDialog = IsOfClass(topLevel, "#32770"),
                                      .owner = owner,
                                      .title = topLevel.text});
    if (!topLevel.native) return;
    topLevel.surface = std::make_shared<Surface>(area.right - area.left, area.bottom - area.top, Backend().Scale());
    topLevel.isNewlySized = true;
    FollowLookOnDesktop(topLevel);
}

void TellPlace(Window& topLevel, const RECT& area) {
    if (IsSame(area, topLevel.desktopPlace)) return;
    topLevel.desktopPlace = area;
    Backend().SetPlace(*topLevel.native, area);
}

bool AwaitsPainting(const Window& window) {
    if (!window.IsVisible() || window.isRedrawOff || window.style & WS_MINIMIZE) return false;
    return !window.update.IsEmpty() || !window.frameUpdate.IsEmpty() ||
           std::ranges::any_of(window.children, [](const Window* child) { return AwaitsPainting(*child); });
}

/// The desktop sizes decorated windows, so it has to know their limits.
void TellLimits(Window& topLevel) {
    if (!IsDecorated(topLevel) || !(topLevel.style & WS_THICKFRAME)) return;
    MINMAXINFO limits = AskForLimits(topLevel);
    if (topLevel.leastHeight) limits.ptMinTrackSize.y = 0;  // it scrolls
    // The size of the screen is no limit: a larger monitor may be plugged in while the window is open.
    POINT& most = limits.ptMaxTrackSize;
    if (most.x >= GetSystemMetrics(SM_CXVIRTUALSCREEN)) most.x = LargestWindow;
    if (most.y >= GetSystemMetrics(SM_CYVIRTUALSCREEN)) most.y = LargestWindow;
    const RECT area = SurfaceArea(topLevel);
    const LONG aroundX = topLevel.frame.right - topLevel.frame.left - (area.right - area.left);
    const LONG aroundY = topLevel.frame.bottom - topLevel.frame.top - (area.bottom - area.top);
    const auto inner = [&](POINT size) {
        return SIZE{std::max<LONG>(size.x - aroundX, 1), std::max<LONG>(size.y - aroundY, 1)};
    };
    Backend().SetLimits(*topLevel.native, inner(limits.ptMinTrackSize), inner(limits.ptMaxTrackSize));
}

}  // namespace

bool IsDecorated(const Window& window) {
    const bool hasCaption = (window.style & WS_CAPTION) == WS_CAPTION;
    return IsTopLevel(window) && hasCaption && (!(window.style & WS_POPUP) || IsOfClass(window, "#32770"));
}

RECT SurfaceArea(const Window& topLevel) { return SurfaceWithin(topLevel, topLevel.frame); }

void ShowOnDesktop(Window& topLevel, int command) {
    if (!topLevel.native && command != SW_HIDE) CreateOnDesktop(topLevel);
    if (!topLevel.native) return;
    if (command != SW_HIDE) TellLimits(topLevel);
    if (command == SW_SHOWNA && topLevel.style & WS_MAXIMIZE) {
        TellPlace(topLevel, NormalPlace(topLevel));
        command = SW_MAXIMIZE;
    }
    Backend().Show(*topLevel.native, command);
}

void FollowPlaceOnDesktop(Window& topLevel) {
    if (!topLevel.native) return;
    const RECT area = SurfaceArea(topLevel);
    const int width = area.right - area.left, height = area.bottom - area.top;
    if (width != topLevel.surface->Width() || height != topLevel.surface->Height()) {
        topLevel.surface->Resize(width, height);
        topLevel.isNewlySized = true;
    }
    if (!topLevel.isPlaceHeld) TellPlace(topLevel, area);
}

void ShowPlaceWithPicture(Window& topLevel) {
    topLevel.isPlaceHeld = false;
    if (!topLevel.native) return;
    Backend().PreparePicture(*topLevel.native, *topLevel.surface);
    FollowPlaceOnDesktop(topLevel);
}

void FollowLookOnDesktop(Window& topLevel) {
    if (!topLevel.native) return;
    Backend().SetTitle(*topLevel.native, topLevel.text);
    Backend().SetTopmost(*topLevel.native, (topLevel.exStyle & WS_EX_TOPMOST) != 0);
    if (const HICON icon = IconOf(topLevel)) Backend().SetIcon(*topLevel.native, icon);
    if (!topLevel.shape) {
        Backend().SetShape(*topLevel.native, nullptr);
        return;
    }
    const RECT area = SurfaceArea(topLevel);
    const Region shape = Region(*topLevel.shape).Offset(topLevel.frame.left - area.left, topLevel.frame.top - area.top);
    Backend().SetShape(*topLevel.native, &shape);
}

void RaiseOnDesktop(Window& topLevel, bool activate) {
    if (topLevel.native) Backend().Raise(*topLevel.native, activate);
}

void LeaveDesktop(Window& topLevel) {
    topLevel.native.reset();
    topLevel.surface.reset();
}

void PresentDrawn() {
    for (Window* window : Desktop().children) {
        if (!window->native || !window->IsVisible()) continue;
        // Whoever measures a text while the window is laid out ends up here.
        if (window->isNewlySized && AwaitsPainting(*window)) continue;
        window->isNewlySized = false;
        const Region damage = window->surface->TakeDamage();
        if (!damage.IsEmpty()) Backend().Present(*window->native, *window->surface, damage);
    }
}
