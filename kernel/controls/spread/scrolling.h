#pragma once

#include "kernel/controls/spread/instance.h"

// Scrolling by bars, wheel and timers, and the steps that keys and timers take.

constexpr UINT_PTR SpreadScrollTimer = 1;  ///< while a header is dragged
constexpr UINT_PTR SpreadExtendTimer = 2;  ///< while a selection is
constexpr UINT SpreadScrollPeriod = 100;

void ShowScrollBars(Spread& spread);
/// QVSPREAD_ALL leaves a direction as it is.
void ScrollTo(Spread& spread, DWORD top, DWORD first);
void ScrollIntoView(Spread& spread, DWORD row, DWORD column);

void OnScroll(Spread& spread, int bar, WPARAM wParam);
LRESULT OnWheel(Spread& spread, WPARAM wParam, LPARAM lParam);
void BeginMiddleScroll(Spread& spread, POINT point);
void EndMiddleScroll();

/// Scrolls on while the pointer stays outside the boundary of the press.
void BeginAutoScroll(Spread& spread, UINT_PTR timer);
void Spread_AutoScrollStep(Spread& spread, UINT_PTR timer);

/// The position after a scroll bar's command, which is the wParam of WM_HSCROLL and WM_VSCROLL.
DWORD Spread_DecodeScroll(WPARAM command, const SpreadScroll& scroll);
/// From the first index it leads on to the header, where that is allowed.
DWORD Spread_StepBack(DWORD position, DWORD step, DWORD minimum, bool allowsHeader);
/// `allowsNext` lets it reach the line behind the last one.
DWORD Spread_StepForward(DWORD position, DWORD step, DWORD count, bool allowsNext);
