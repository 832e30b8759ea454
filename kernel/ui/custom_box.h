#pragma once

#include <string>

#include "kernel/ui/msgbox.h"

// The kernel's own message box: more buttons than the system's, a check box, and details on demand.

struct CustomBox {
    UINT style;
    std::string text;
    std::string details;
    std::string checkText;  ///< empty: the usual text
    BOOL* checked;

    bool HasDetails() const { return (style & QVMSGBOX_DETAILS) == QVMSGBOX_DETAILS; }
    bool HasCheckBox() const { return (style & 0x3000) == QVMSGBOX_CHECKBOX; }
};

/// The button that ended the box.
LONG RunCustomBox(HINSTANCE module, HWND owner, LPCSTR caption, CustomBox& box);

/// The id of a style's default button. An index beyond the set means the last one.
LONG DefaultAnswer(UINT style);
