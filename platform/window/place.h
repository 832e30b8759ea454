#pragma once

#include "platform/window/core.h"

// Internal to the core: the one road on which windows are moved, sized, ordered, shown and hidden.

// Further flags that WM_WINDOWPOSCHANGED carries.
constexpr UINT SWP_NOCLIENTSIZE = 0x0800;
constexpr UINT SWP_NOCLIENTMOVE = 0x1000;
constexpr UINT SWP_ONLYSTATE = SWP_NOSIZE | SWP_NOMOVE | SWP_NOZORDER | SWP_NOACTIVATE;

inline SIZE SizeOf(const RECT& r) { return {r.right - r.left, r.bottom - r.top}; }
inline bool IsSameSize(const RECT& a, const RECT& b) {
    return SizeOf(a).cx == SizeOf(b).cx && SizeOf(a).cy == SizeOf(b).cy;
}

bool ApplyPosition(Window& window, WINDOWPOS position);
/// Asks a new window for its client area.
void SetFirstFrame(Window& window, const RECT& frame);
void SendSize(Window& window);
void SendMove(Window& window);
/// The limits of its size that the window names, and where it lies maximised.
MINMAXINFO AskForLimits(Window& window);
/// `after` is a window, or HWND_TOP and the like.
void MoveInOrder(Window& window, HWND after);
/// A top-level window comes to the top of its kind, with the popups that it owns.
void RaiseInOrder(Window& topLevel);
/// They hide with their owner and come back with it.
void ShowOwnedPopups(Window& owner, bool show);
/// The desktop has placed, minimised or maximised the window by itself.
void FollowDesktopPlace(Window& topLevel, const RECT& surfaceArea, DWORD stateStyle);
