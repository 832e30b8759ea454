#pragma once

#include <vector>

#include "platform/window/window.h"

// A light row of buttons, without windows of their own. The window that draws it passes on its mouse messages, and
// hears of the buttons by WM_COMMAND and of right clicks by WM_CONTEXTMENU.

constexpr UINT STRIPNOTICE_PRESSED = 2;  ///< only from buttons that tell it
constexpr UINT STRIPNOTICE_CLICKED = 3;

// What lies under a point.
constexpr int STRIPHIT_NONE = 0;
constexpr int STRIPHIT_ITEM = 127;         ///< that is no button
constexpr int STRIPHIT_FIRSTBUTTON = 128;  ///< the others follow in the order of the items

struct ButtonStripItem {
    RECT place{};
    WORD command = 0;
    bool isButton = true;
    bool isIgnored = false;  ///< the mouse finds what lies below it
    bool tellsPress = false;
};

enum class StripTracking { Idle, Pressed, ButtonPressed, Dragging };

struct ButtonStrip {
    HWND window = nullptr;
    RECT place{};
    SIZE dragLimits{};  ///< a press that moves farther is a drag
    std::vector<ButtonStripItem> items;
    bool hasChanged = true;  ///< the items are others than when the mouse came last

    // To be read by who draws the strip.
    int under = STRIPHIT_NONE;    ///< the pointer
    int hot = STRIPHIT_NONE;      ///< the button that is marked
    int pressed = STRIPHIT_NONE;  ///< while the pointer is over it
    StripTracking tracking = StripTracking::Idle;
    bool isDoubleClick = false;  ///< the last press

    POINT point{};  ///< of the last look
    POINT press{};
    RECT hotPlace{};
    RECT hitPlace{};  ///< of the item that was found last, which is the pressed one during a press
};

LRESULT ButtonStrip_OnMouse(ButtonStrip& strip, UINT message, WPARAM wParam, LPARAM lParam);
int ButtonStrip_HitTest(ButtonStrip& strip, POINT point);
void ButtonStrip_UpdateHit(ButtonStrip& strip, POINT point);
/// Marks the button at the place, or none.
void ButtonStrip_SetHot(ButtonStrip& strip, const RECT* place, int item);
