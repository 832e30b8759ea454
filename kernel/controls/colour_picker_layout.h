#pragma once

#include <array>

#include "platform/window/window.h"

// Where the parts of a colour picker lie.

/// What the focus, the pointer and tips tell apart, in the order of Tab.
enum PickerPart {
    PickerNone,
    PickerSpace,
    PickerScreen,
    PickerBar,  ///< and the two behind it
    PickerSwatch = PickerBar + 3,
    PickerCorrection,
    PickerField,
    PickerEdit,  ///< and the three behind it
    PickerParts = PickerEdit + 4
};

struct PickerLayout {
    std::array<RECT, 3> bars{};
    std::array<RECT, 3> labels{};  ///< beside the bars; empty without room
    RECT field{};
    RECT swatch{};
    RECT spaceButton{}, screenButton{};
    RECT correction{}, warning{};
    UINT labelFont = 0;
    bool hasEdits = false;
    UINT editFont = 0;
    std::array<RECT, 4> edits{};
    std::array<RECT, 4> editLabels{};

    RECT RectOf(int part) const;
    int PartAt(POINT point) const;
};

constexpr UINT PickerFonts[] = {110, 100, 130};
/// `letters`: the size of a capital in each of these fonts.
PickerLayout LayOutPicker(SIZE client, DWORD style, const std::array<SIZE, 3>& letters);
