#include "kernel/controls/spread/slider_cells.h"

#include <algorithm>

#include "kernel/controls/fader_record.h"
#include "kernel/controls/spinner_record.h"
#include "kernel/controls/spread/cell_painting.h"
#include "kernel/controls/spread/edit.h"
#include "kernel/controls/spread/press.h"
#include "kernel/controls/spread/selection.h"
#include "kernel/controls/trackbar_record.h"

struct SliderCell {
    SliderCell(Spread& grid, DWORD cellRow, DWORD cellColumn);
    void Place(const RECT& area, LONG value) const;
    void Store(int code, LONG value) const;

    Spread& spread;
    const DWORD row, column;
    const QVSPREADCONTROL description;
    std::unique_ptr<Slider> slider;
};

namespace {

constexpr LONG Inset = 1;
constexpr LONG TextMargin = 2;
constexpr LONG MoreTextWidth = 20;
constexpr LONG LineStep = 1, PageStep = 10;
constexpr int TextRoom = 260;
constexpr DWORD StoreFlags = 3;  // of SetText, as for a text that was typed

// Where the description of a Spinner keeps its values.
DWORD StyleOf(const QVSPREADCONTROL& spinner) { return static_cast<DWORD>(spinner.home); }
LONG WidthOf(const QVSPREADCONTROL& spinner) { return static_cast<LONG>(spinner.style); }
LONG LineStepOf(const QVSPREADCONTROL& spinner) { return spinner.textWidth; }
LONG PageStepOf(const QVSPREADCONTROL& spinner) { return spinner.step; }

LONG OnFader(tQVFADER* fader, int, void* cell, int code, LONG* values, DWORD) {
    const auto& owner = *static_cast<const SliderCell*>(cell);
    const bool hasMoved = owner.description.style & QVFDS_STEPS || code == SB_THUMBTRACK || code == SB_THUMBPOSITION;
    owner.Store(code, hasMoved ? values[0] : fader->StepTo(code, LineStep, PageStep));
    return 0;
}

LONG OnSpinner(tQVSPINNER* spinner, int, void* cell, int code, int value) {
    const auto& owner = *static_cast<const SliderCell*>(cell);
    const bool hasMoved = code == SB_THUMBTRACK || code == SB_THUMBPOSITION;
    owner.Store(code,
                hasMoved ? value : spinner->StepTo(code, LineStepOf(owner.description), PageStepOf(owner.description)));
    return 0;
}

LONG OnTrackbar(tQVTRACKBAR* trackbar, int, void* cell, int code, int value) {
    const bool hasMoved = code == SB_THUMBTRACK || code == SB_THUMBPOSITION;
    static_cast<const SliderCell*>(cell)->Store(code, hasMoved ? value : trackbar->StepTo(code, LineStep, PageStep));
    return 0;
}

std::unique_ptr<Slider> MakeSlider(const QVSPREADCONTROL& description, const SliderSetup& setup) {
    switch (description.kind) {
        case QVSPCONTROL_FADER:
            return std::make_unique<tQVFADER>(setup, OnFader);
        case QVSPCONTROL_SPINNER:
            return std::make_unique<tQVSPINNER>(setup, OnSpinner);
        default:
            return std::make_unique<tQVTRACKBAR>(setup, OnTrackbar);
    }
}

DWORD SliderStyle(const QVSPREADCONTROL& description) {
    if (description.kind == QVSPCONTROL_SPINNER) return StyleOf(description);
    return description.kind == QVSPCONTROL_TRACKBAR ? description.style | QVTBS_NOREPAINT : description.style;
}

bool IsCurrent(const Spread& spread, DWORD row, DWORD column) {
    return spread.hasFocus && row == spread.currentRow && column == spread.currentColumn;
}

/// The slider of a cell that is in view.
struct Found {
    RECT place;
    LONG value;
};
std::optional<Found> FindSlider(Spread& spread, DWORD row, DWORD column) {
    const QVSPREADCONTROL* const description = FindSliderCell(spread, column);
    if (!description || row >= spread.geometry.rowCount) return std::nullopt;
    const auto area = CellRect(spread.geometry, row, column);
    if (!area) return std::nullopt;
    const QVSPREADCELL& cell = *spread.source.GetCell(&spread.source, row, column, QVSPPURPOSE_PAINT);
    const bool isLeftAligned = AlignmentOf(spread.geometry.columns[column], cell) != QVSPCOL_RIGHT;
    const RECT place =
        PartsOfSliderCell(*description, WithoutLines(spread, *area), isLeftAligned, IsCurrent(spread, row, column))
            .slider;
    return Found{place, cell.value};
}

}  // namespace

SliderCell::SliderCell(Spread& grid, DWORD cellRow, DWORD cellColumn)
    : spread(grid), row(cellRow), column(cellColumn), description(*FindSliderCell(grid, cellColumn)) {
    slider = MakeSlider(description, {.style = SliderStyle(description),
                                      .window = grid.window,
                                      .owner = grid.window,
                                      .userData = this,
                                      .isWindowless = true});
    slider->Handle(QVSLIDERM_SETMINIMUM, FALSE, description.minimum);
    slider->Handle(QVSLIDERM_SETMAXIMUM, FALSE, description.maximum);
    if (description.kind != QVSPCONTROL_SPINNER) slider->Handle(QVSLIDERM_SETHOME, FALSE, description.home);
    if (description.kind == QVSPCONTROL_TRACKBAR) slider->Handle(QVTBM_FILLFROMHOME, FALSE, description.step);
}

void SliderCell::Place(const RECT& area, LONG value) const {
    slider->Move(area);
    slider->Handle(QVSLIDERM_SETPOSITION, FALSE, value);
}

/// The client keeps the value, as a text. By now it may have fewer rows, or none.
void SliderCell::Store(int code, LONG value) const {
    if (code == SB_ENDSCROLL || code == QVSB_TRACKINGBEGINS) return;
    if (row >= spread.geometry.rowCount || column >= spread.geometry.columnCount) return;
    char text[TextRoom] = "";
    if (description.valueText) description.valueText(&spread.source, row, value, text, TextRoom);
    SetCellText(spread, row, column, text, StoreFlags);
}

const QVSPREADCONTROL* FindSliderCell(const Spread& spread, DWORD column) {
    if (column >= spread.geometry.columnCount) return nullptr;
    const QVSPREADCONTROL* const control = spread.geometry.columns[column].control;
    const bool isSlider = control && (control->kind == QVSPCONTROL_FADER || control->kind == QVSPCONTROL_SPINNER ||
                                      control->kind == QVSPCONTROL_TRACKBAR);
    return isSlider ? control : nullptr;
}

SliderCellParts PartsOfSliderCell(const QVSPREADCONTROL& description, const RECT& cell, bool isLeftAligned,
                                  bool isCurrent) {
    SliderCellParts parts{cell, {}};
    RECT slider{cell.left + 1, cell.top + 1, cell.right - 1, cell.bottom - 1};
    if (description.kind == QVSPCONTROL_SPINNER) {
        if (!isCurrent) return parts;
        slider.left = std::max(slider.left, slider.right - WidthOf(description));
        parts.text.right = slider.left;
    } else {
        const LONG width = description.textWidth > 0 ? description.textWidth + MoreTextWidth : 0;
        if (isLeftAligned) {
            parts.text.right = std::min(cell.left + Inset + width, cell.right);
            slider.left = parts.text.right + TextMargin;
        } else {
            parts.text.left = std::max(cell.right - width, cell.left);
            slider.right = parts.text.left;
        }
    }
    if (slider.left < slider.right) parts.slider = slider;
    return parts;
}

LONG LeastSliderWidth(const Spread& spread, DWORD column) {
    const QVSPREADCONTROL* const description = FindSliderCell(spread, column);
    if (!description) return 0;
    if (description->kind == QVSPCONTROL_SPINNER) return WidthOf(*description);
    if (description->kind == QVSPCONTROL_FADER) return LayOutFader({}, description->style, nullptr).leastSize.cx;
    SIZE least{};
    TrackbarInst_GetMinSize(nullptr, &least);
    return least.cx;
}

void DrawSliderCell(Spread& spread, HDC dc, DWORD row, DWORD column, const RECT& place, LONG value) {
    const auto& held = spread.heldSlider;
    if (held && held->row == row && held->column == column) {
        held->Place(place, value);
        held->slider->Draw(dc);
        return;
    }
    spread.sliders.resize(std::max<std::size_t>(spread.sliders.size(), column + 1));
    std::shared_ptr<SliderCell>& shared = spread.sliders[column];
    if (!shared) shared = std::make_shared<SliderCell>(spread, QVSPREAD_ALL, column);
    shared->Place(place, value);
    shared->slider->Draw(dc);
}

bool PressSliderCell(Spread& spread, UINT message, WPARAM keys, POINT point) {
    if (spread.area != SpreadArea::Cells || spread.options & QVSPO_LIST || GetCapture() == spread.window) return false;
    const DWORD row = RowAt(spread.geometry, point.y), column = ColumnAt(spread.geometry, point.x);
    const auto found = FindSlider(spread, row, column);
    if (!found || !PtInRect(&found->place, point)) return false;
    if (!TakeFocus(spread, VK_LBUTTON)) return true;
    SetCurrentCell(spread, row, column, true);
    // Whoever heard of the new cell may have taken it away.
    const auto pressed = FindSlider(spread, row, column);
    if (!pressed) return true;
    spread.heldSlider = std::make_shared<SliderCell>(spread, row, column);
    spread.heldSlider->Place(pressed->place, pressed->value);
    return PassToHeldSlider(spread, message, keys, MAKELPARAM(point.x, point.y));
}

bool PassToHeldSlider(Spread& spread, UINT message, WPARAM wParam, LPARAM lParam) {
    const std::shared_ptr<SliderCell> held = spread.heldSlider;
    if (!held) return false;
    // While a press ends, its last value is still on the way to the client.
    const auto found = held->slider->IsHeld() ? FindSlider(spread, held->row, held->column) : std::nullopt;
    if (found) held->Place(found->place, found->value);
    held->slider->Handle(message, wParam, lParam);
    if (held->slider->IsHeld() || spread.heldSlider != held) return true;
    spread.heldSlider = nullptr;
    InvalidateCell(spread, held->row, held->column, QVSPREDRAW_CELL);
    return true;
}
