#pragma once

#include "platform/screen/pixels.h"
#include "platform/window/core.h"

// Internal to the core: where windows show, and what of them is to be painted. Regions are on the screen.

enum class WindowPart { Client, Frame };

/// Where the window's own drawing shows.
Region VisibleRegion(const Window& window, WindowPart part);
/// Where the window shows with everything that lies in it, whatever it draws there.
Region VisibleWithChildren(const Window& window);

/// A device context for a part of the window, within `limits` when given.
HDC OpenContext(Window& window, WindowPart part, const Region* limits = nullptr);
void CloseContext(HDC dc);
/// Device contexts that are kept move along with their windows.
void RefreshContexts();

/// Takes the flags of RedrawWindow.
void Invalidate(Window& window, const Region& area, UINT flags);
void PaintNow(Window& window, UINT flags);
/// The next window that waits for WM_PAINT.
Window* FindWindowToPaint(HWND within);

/// While one lives, drawing isn't shown piece by piece.
class PaintingGoesOn {
public:
    PaintingGoesOn();
    ~PaintingGoesOn();
    PaintingGoesOn(const PaintingGoesOn&) = delete;
    PaintingGoesOn& operator=(const PaintingGoesOn&) = delete;
};
/// Drawing reaches the screen without a message loop, unless more of it follows at once.
void ShowDrawing();

void SuspendCaret();
void ResumeCaret();
void SuspendDragImage();
void ResumeDragImage();
/// The caret and the drag image are off the surface while pixels under them are painted or moved.
inline void LiftMarks() {
    SuspendDragImage();
    SuspendCaret();
}
inline void PutMarksBack() {
    ResumeCaret();
    ResumeDragImage();
}
class MarksAreAway {
public:
    MarksAreAway() { LiftMarks(); }
    ~MarksAreAway() { PutMarksBack(); }
    MarksAreAway(const MarksAreAway&) = delete;
    MarksAreAway& operator=(const MarksAreAway&) = delete;
};
void ForgetCaretOf(const Window& window);
