#pragma once

#include "platform/screen/pixels.h"
#include "platform/window/core.h"

// Internal to the window side: the parts of a window around its client area.

/// Where they lie, from the corner of the frame. A part that the window doesn't have is empty.
struct FrameLayout {
    RECT inside{};  ///< within the border
    RECT caption{};
    RECT menu{};
    RECT edge{};  ///< what the sunken edge of one or two pixels encloses, with it
    RECT horizontalBar{};
    RECT verticalBar{};
    RECT client{};
};
int FrameBorder(DWORD style, DWORD exStyle);
int CaptionHeight(DWORD style, DWORD exStyle);
int EdgeWidth(DWORD exStyle);
FrameLayout LayOutFrame(SIZE size, DWORD style, DWORD exStyle, int menuHeight);
FrameLayout LayOutFrame(const Window& window, SIZE size);
FrameLayout LayOutFrame(const Window& window);
/// The button of a caption that gives this hit code; empty when the window has none.
RECT CaptionButton(const Window& window, const RECT& caption, int hit);

int HitTestFrame(const Window& window, POINT screen);
void PaintFrame(Window& window, HRGN region);
void RedrawCaption(Window& window);
/// The default handling of the mouse outside the client area.
void HoverOverFrame(Window& window, int hit, POINT screen);
void PressInFrame(Window& window, int hit, POINT screen);
void DoublePressInFrame(Window& window, int hit, POINT screen);

/// Moving and sizing by hand, from a press at `screen`; `hit` is HTCAPTION or the code of a border. The detail bits of
/// SC_MOVE and SC_SIZE carry it.
void RunMoveLoop(Window& window, int hit, POINT screen);
WPARAM CommandOfHit(int hit);
int HitOfCommand(WPARAM command);
