#pragma once

#include "platform/window/core.h"

// Internal to the core: the one road on which windows are moved, sized, ordered, shown and hidden.

// Further flags that WM_WINDOWPOSCHANGED carries.
constexpr UINT SWP_NOCLIENTSIZE = 0x0800;
constexpr UINT SWP_NOCLIENTMOVE = 0x1000;
constexpr UINT SWP_ONLYSTATE = SWP_NOSIZE | SWP_NOMOVE | SWP_NOZORDER | SWP_NOACTIVATE;

bool ApplyPosition(Window& window, WINDOWPOS position);
/// Asks a new window for its client area.
void SetFirstFrame(Window& window, const RECT& frame);
void SendSize(Window& window);
void SendMove(Window& window);
/// The limits of its size that the window names, and where it lies maximised.
MINMAXINFO AskForLimits(Window& window);
/// A top-level window comes to the top of its kind, with the popups that it owns.
void RaiseInOrder(Window& topLevel);
/// The desktop has placed, minimised or maximised the window by itself.
void FollowDesktopPlace(Window& topLevel, const RECT& surfaceArea, DWORD stateStyle);
