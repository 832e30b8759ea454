#pragma once

#include "platform/screen/painter.h"

// How the standard parts of controls look in every state: one picture for DrawFrameControl and for the controls.

struct ControlState {
    bool isDisabled = false;
    bool isHot = false;
    bool isPressed = false;
    bool isChecked = false;
    bool isDefault = false;
    bool hasFocus = false;
};

constexpr int CheckBoxSize = 13;

void PaintButton(HDC dc, const RECT& area, const ControlState& state);
/// In the middle of the area, never larger than CheckBoxSize.
void PaintCheckBox(HDC dc, const RECT& area, const ControlState& state);
void PaintRadioButton(HDC dc, const RECT& area, const ControlState& state);
/// The ground and edge of edits, combo boxes and lists. `ground` is the colour inside.
void PaintField(HDC dc, const RECT& area, COLORREF ground, const ControlState& state);
/// A small flat button with an arrow or a cross: of scroll bars, spinners, captions.
void PaintArrowButton(HDC dc, const RECT& area, Side pointsTo, const ControlState& state);
void PaintCloseButton(HDC dc, const RECT& area, const ControlState& state);
/// The slim thumb of a scroll bar; `area` is the whole width of the bar.
void PaintScrollThumb(HDC dc, const RECT& area, bool isVertical, const ControlState& state);
