#include "platform/screen/control_faces.h"

namespace {

constexpr UINT ButtonKindMask = 0xFF;

Side ArrowOf(UINT state) {
    switch (state & ButtonKindMask) {
        case DFCS_SCROLLUP:
            return Side::Up;
        case DFCS_SCROLLLEFT:
            return Side::Left;
        case DFCS_SCROLLRIGHT:
            return Side::Right;
        default:
            return Side::Down;
    }
}

}  // namespace

BOOL DrawFrameControl(HDC dc, RECT* rectangle, UINT type, UINT flags) {
    const ControlState state{.isDisabled = (flags & DFCS_INACTIVE) != 0,
                             .isPressed = (flags & DFCS_PUSHED) != 0,
                             .isChecked = (flags & DFCS_CHECKED) != 0};
    switch (type) {
        case DFC_CAPTION:
            PaintCloseButton(dc, *rectangle, state);
            return TRUE;
        case DFC_SCROLL:
            PaintArrowButton(dc, *rectangle, ArrowOf(flags), state);
            return TRUE;
        case DFC_BUTTON:
            switch (flags & ButtonKindMask) {
                case DFCS_BUTTONCHECK:
                    PaintCheckBox(dc, *rectangle, state);
                    return TRUE;
                case DFCS_BUTTONRADIO:
                    PaintRadioButton(dc, *rectangle, state);
                    return TRUE;
                case DFCS_BUTTONPUSH:
                    PaintButton(dc, *rectangle, state);
                    return TRUE;
            }
            return FALSE;
        default:
            return FALSE;
    }
}
