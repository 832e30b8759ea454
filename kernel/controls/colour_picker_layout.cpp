#include "kernel/controls/colour_picker_layout.h"

#include <algorithm>

#include "kernel/controls/colour_picker.h"

PickerLayout LayOutPicker(SIZE client, DWORD style, const std::array<SIZE, 3>& letters) {
    const auto& [small, medium, large] = letters;
    const LONG width = client.cx, height = client.cy;
    PickerLayout layout;
    LONG bottom = height;
    const LONG unit = width / (style & QVCPS_ALPHA ? 12 : 9);
    LONG row = small.cy + 14;
    if (style & QVCPS_EDITS && 4 * row < height && 2 * unit >= 3 * small.cx + 4) {
        layout.hasEdits = true;
        layout.editFont = PickerFonts[0];
        if (16 * medium.cy < height && 2 * unit >= 3 * medium.cx + 4) {
            layout.editFont = PickerFonts[1];
            row = medium.cy + 14;
        }
        bottom = height - 5 - row;
        for (int i = 0; i < (style & QVCPS_ALPHA ? 4 : 3); ++i) {
            layout.editLabels[i] = {3 * unit * i, bottom, 3 * unit * i + unit, height - 5};
            layout.edits[i] = {3 * unit * i + unit, bottom, 3 * unit * (i + 1), height - 5};
        }
    }

    const LONG d = std::max<LONG>((bottom / 3 - 28) / 2, 0);
    const LONG c = std::min(std::max<LONG>((width / 9 - 14) / 2, 0), d);
    layout.screenButton = {2, bottom - d - 19, c + 16, bottom - d + c - 5};
    layout.spaceButton = {2, bottom - d - c - 35, c + 16, bottom - d - 21};
    layout.swatch = {2, 5, c + 16, bottom - 2 * d - 46};
    const LONG column = layout.swatch.bottom;

    SIZE letter{};
    LONG labelWidth = 0;
    for (int i = 0; i < 3; ++i) {
        if (column - 5 < 6 * letters[i].cy) break;
        letter = letters[i];
        layout.labelFont = PickerFonts[i];
        labelWidth = letter.cx + 2 + i;
    }
    const LONG barHeight = column > 25 ? (column - 25) / 3 : column - 25;
    const LONG left = c + 21;
    const bool hasCheck = (style & QVCPS_BROADCASTCHECK) != 0;
    if (hasCheck) {
        layout.correction = {left, layout.screenButton.top, left + c + 14, layout.screenButton.bottom};
        layout.warning = {c + 22, layout.spaceButton.top + 1, 2 * c + 34, layout.spaceButton.bottom - 1};
        if (c > 4) InflateRect(&layout.warning, -(c - 4) / 2, -(c - 4) / 2);
    }
    const LONG fieldLeft = left + 5 + (hasCheck ? c + 14 : 0);
    const LONG barLeft = hasCheck ? std::max(fieldLeft, left + labelWidth + 5) : left + labelWidth + 5;
    layout.field = {fieldLeft, layout.spaceButton.top - (d - c), width - 5, bottom - 5};
    const LONG tops[] = {5, 5 + (column - 5) / 2 - barHeight / 2, column - barHeight};
    for (int i = 0; i < 3; ++i) {
        layout.bars[i] = {barLeft, tops[i], width - 5, tops[i] + barHeight};
        const LONG above = (barHeight - letter.cy) / 2;
        if (layout.labelFont)
            layout.labels[i] = {barLeft - 5 - letter.cx, tops[i] + above - 2, barLeft - 5, tops[i] + barHeight + 5};
    }
    return layout;
}

RECT PickerLayout::RectOf(int part) const {
    if (part >= PickerBar && part < PickerSwatch) return bars[part - PickerBar];
    if (part >= PickerEdit) return edits[part - PickerEdit];
    switch (part) {
        case PickerSpace:
            return spaceButton;
        case PickerScreen:
            return screenButton;
        case PickerSwatch:
            return swatch;
        case PickerCorrection:
            return correction;
        case PickerField:
            return field;
        default:
            return {};
    }
}

int PickerLayout::PartAt(POINT point) const {
    for (int part = PickerSpace; part < PickerParts; ++part) {
        const RECT place = RectOf(part);
        if (PtInRect(&place, point)) return part;
        if (part >= PickerEdit && PtInRect(&editLabels[part - PickerEdit], point)) return part;
    }
    return PtInRect(&warning, point) ? static_cast<int>(PickerCorrection) : static_cast<int>(PickerNone);
}
