#include "plugins/quicktime/two_pass_dialog.h"

#include <algorithm>
#include <cmath>

#include "kernel/controls/trackbar.h"
#include "kernel/runtime/lang_windows.h"
#include "kernel/runtime/printf.h"
#include "platform/screen/gdi.h"
#include "plugins/framework/server.h"
#include "plugins/quicktime/page_ids.h"

namespace {

constexpr LONG PicturesPerZoom = 20;
constexpr LONG EccentricitySteps = 1000;
constexpr LONG HighestEccentricity = 2000;
constexpr LONG SmallStep = 1;
constexpr LONG LargeStep = 10;

constexpr COLORREF GraphColour = 0x460C0C;
constexpr COLORREF BarColour = 0x00FFFF;
constexpr COLORREF EmptyColour = 0x0000FF;
constexpr double RoomAbove = 1.1;

void Fill(HDC dc, const RECT& area, COLORREF colour) {
    const HBRUSH brush = CreateSolidBrush(colour);
    FillRect(dc, &area, brush);
    DeleteObject(brush);
}

}  // namespace

bool TwoPassDialog::Run() {
    if (sizes_.empty()) return false;
    Allocate();
    if (!HasDesktop()) return true;
    return QvDialogBoxParam(PlugInLanguage(), MAKEINTRESOURCE(TwoPassBox), nullptr, DialogProcedure,
                            reinterpret_cast<LPARAM>(this)) == IDOK;
}

void TwoPassDialog::Allocate() { allocated_ = QtTwoPass_AllocateSizes(sizes_, target_, eccentricity_, frameRate_); }

INT_PTR TwoPassDialog::DialogProcedure(HWND dialog, UINT message, WPARAM wParam, LPARAM lParam) {
    if (message == WM_INITDIALOG) {
        SetWindowLong(dialog, DWL_USER, lParam);
        reinterpret_cast<TwoPassDialog*>(lParam)->Open(dialog);
        return TRUE;
    }
    auto* const self = reinterpret_cast<TwoPassDialog*>(GetWindowLong(dialog, DWL_USER));
    if (!self) return FALSE;
    switch (message) {
        case WM_HSCROLL:
            self->TakeTrackbar(reinterpret_cast<HWND>(lParam), message, wParam);
            return TRUE;
        case WM_PAINT:
            self->Paint();
            return TRUE;
        case WM_COMMAND:
            if (LOWORD(wParam) != IDOK && LOWORD(wParam) != IDCANCEL) return FALSE;
            EndDialog(dialog, LOWORD(wParam));
            return TRUE;
        default:
            return FALSE;
    }
}

void TwoPassDialog::Open(HWND dialog) {
    dialog_ = dialog;
    // They only keep the places of what is painted.
    for (const int graph : {SourceGraph, ResultGraph, IntegralGraph, DerivativeGraph})
        ShowWindow(GetDlgItem(dialog, graph), SW_HIDE);
    const auto count = static_cast<LONG>(sizes_.size());
    zoom_ = std::max<LONG>(count / PicturesPerZoom, 1);
    const auto prepare = [&](int trackbar, LONG lowest, LONG highest, LONG value) {
        SendDlgItemMessage(dialog, trackbar, QVTBM_SETMINIMUM, 0, lowest);
        SendDlgItemMessage(dialog, trackbar, QVTBM_SETMAXIMUM, 0, highest);
        SendDlgItemMessage(dialog, trackbar, QVTBM_SETPOSITION, TRUE, value);
    };
    prepare(ZoomBar, 1, zoom_, zoom_);
    prepare(PositionBar, 0, count - 1, 0);
    prepare(EccentricityBar, 0, HighestEccentricity, std::lround(eccentricity_ * EccentricitySteps));
    ShowNumbers();
}

void TwoPassDialog::TakeTrackbar(HWND trackbar, UINT message, WPARAM wParam) {
    const LONG value = Trackbar_DefScrollProc(message, wParam, trackbar, SmallStep, LargeStep);
    switch (GetDlgCtrlID(trackbar)) {
        case ZoomBar:
            zoom_ = std::max<LONG>(value, 1);
            break;
        case PositionBar:
            position_ = std::clamp<LONG>(value, 0, static_cast<LONG>(sizes_.size()) - 1);
            break;
        default:
            eccentricity_ = static_cast<double>(value) / EccentricitySteps;
            Allocate();
            break;
    }
    ShowNumbers();
    InvalidateRect(dialog_, nullptr, FALSE);
}

void TwoPassDialog::ShowNumbers() const {
    const auto show = [&](int control, const char* format, auto number) {
        SetDlgItemText(dialog_, control, Formatted(format, number).c_str());
    };
    const auto showValues = [&](const std::vector<float>& values, int now, int highest, int lowest) {
        show(now, "%.3f", double{values[static_cast<std::size_t>(position_)]});
        show(highest, "%.3f", double{*std::ranges::max_element(values)});
        show(lowest, "%.3f", double{*std::ranges::min_element(values)});
    };
    show(ZoomText, "%d", zoom_);
    show(PositionText, "%d", position_);
    show(EccentricityText, "%.3f", eccentricity_);
    showValues(sizes_, SourceNow, SourceHighest, SourceLowest);
    showValues(allocated_, ResultNow, ResultHighest, ResultLowest);
}

void TwoPassDialog::Paint() const {
    PAINTSTRUCT paint;
    const HDC dc = BeginPaint(dialog_, &paint);
    PaintGraph(dc, SourceGraph, sizes_);
    PaintGraph(dc, ResultGraph, allocated_);
    PaintGraph(dc, IntegralGraph, {});
    PaintGraph(dc, DerivativeGraph, {});
    EndPaint(dialog_, &paint);
}

/// Bars around the position, which stands in the middle.
void TwoPassDialog::PaintGraph(HDC target, int control, const std::vector<float>& values) const {
    RECT place;
    GetWindowRect(GetDlgItem(dialog_, control), &place);
    MapWindowPoints(nullptr, dialog_, reinterpret_cast<POINT*>(&place), 2);
    const int width = place.right - place.left, height = place.bottom - place.top;
    const HDC dc = CreateCompatibleDC(target);
    const HBITMAP bitmap = CreateCompatibleBitmap(target, width, height);
    const HGDIOBJ old = SelectObject(dc, bitmap);
    RECT all{0, 0, width, height};
    Fill(dc, all, values.empty() ? EmptyColour : GraphColour);
    if (!values.empty()) {
        const auto [lowest, highest] = std::ranges::minmax(values);
        const double top = std::max(RoomAbove * highest, 1e-6), bottom = lowest < 0 ? RoomAbove * lowest : 0;
        const auto heightOf = [&](double value) {
            return static_cast<int>(std::lround((top - value) / (top - bottom) * height));
        };
        const auto count = static_cast<LONG>(values.size());
        const auto bar = static_cast<int>(width * 0.5 / (static_cast<double>(count) / zoom_ + 0.5));
        const int step = std::max(bar, 1);
        for (LONG i = -std::min(position_, width / (2 * step) + 1); position_ + i < count; ++i) {
            const int left = i * step - step / 2 + width / 2;
            if (left >= width) break;
            if (left < 0) continue;
            const RECT area{left, heightOf(values[static_cast<std::size_t>(position_ + i)]),
                            left + std::max(step - 1, 1), heightOf(0)};
            Fill(dc, area, BarColour);
        }
        const RECT column{width / 2 - step / 2, 0, width / 2 - step / 2 + step, height};
        InvertRect(dc, &column);
    }
    DrawEdge(dc, &all, EDGE_SUNKEN, BF_RECT);
    BitBlt(target, place.left, place.top, width, height, dc, 0, 0, SRCCOPY);
    SelectObject(dc, old);
    DeleteObject(bitmap);
    DeleteDC(dc);
}
