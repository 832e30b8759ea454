#pragma once

#include <array>
#include <optional>
#include <vector>

#include "kernel/controls/colour_picker.h"
#include "kernel/controls/colour_picker_layout.h"
#include "platform/controls/control.h"

/// Whose range of colours a colour leaves.
enum PickerGamut { PickerPal = 1, PickerNtsc = 2 };

/// The hue of a grey is undefined.
struct FieldPlace {
    std::optional<double> hue;
    double depth = 0;  ///< from white down to black
};

class ColourPicker : public Control {
public:
    using Control::Control;
    LRESULT Handle(UINT message, WPARAM wParam, LPARAM lParam);
    /// Where Tab leads from a part.
    int NextPart(int part, bool isBack) const;
    void LeaveBy(int part);
    bool IsOwn(HWND window) const;

private:
    using Channels = std::array<float, 4>;

    LRESULT Create(const CREATESTRUCT& create);
    bool MakeEdits(HINSTANCE module);
    void HandlePrivate(UINT message, WPARAM wParam, LPARAM lParam);

    QVHSL Hsl() const;
    void SetHsl(const QVHSL& colour);
    Channels Read() const;
    void Apply(const Channels& channels);
    FieldPlace PlaceInField() const;
    void PickInField(const FieldPlace& place);
    void Refresh();  ///< numbers, warning and picture
    void TellChanged() const;
    void Tell(WORD code) const;
    void SwitchSpace();
    void Correct();
    void PickFromScreen();

    bool HasAlpha() const { return hasAlpha_; }
    bool HasWarning() const { return gamut_ != 0; }
    POINT MarkerOf(int part) const;
    int MarkerAt(POINT point) const;

    void Press(POINT point);
    void DragTo(POINT point);
    void Release();
    void CancelDrag();
    void OnKeyDown(WPARAM key);
    void MoveByKey(WPARAM key);
    LRESULT DialogCode(const MSG* message);
    void OnEdit(int index, WORD code);
    void ShowTip(POINT point);
    std::string TipOf(int part) const;

    void Paint();
    void DrawBar(HDC dc, int channel) const;
    void DrawField(HDC dc);
    void DrawSwatch(HDC dc) const;
    void DrawWarning(HDC dc) const;
    void DrawButtons(HDC dc) const;
    void DrawMarkers(HDC dc) const;
    void DrawLabels(HDC dc) const;
    COLORREF Shown(const QVDIBPIXEL& colour) const;

    DWORD style_ = 0;
    PickerLayout layout_;
    std::vector<DWORD> fieldPixels_;  ///< all those hues take a while; empty when they have to be made anew
    std::array<HWND, 4> edits_{};
    HWND tip_ = nullptr;
    int tipPart_ = PickerNone;

    QVDIBPIXEL colour_{.blue = 0.1f, .green = 0.8f, .red = 1, .alpha = 1};
    QVDIBPIXEL before_{.blue = 0.5f, .green = 0.5f, .red = 0.5f, .alpha = 1};  ///< the drag
    double hue_ = 0, saturation_ = 0;  ///< the last ones chosen; grey colours have none of their own
    bool isHsl_ = false;
    bool canSwitch_ = true;
    bool hasAlpha_ = false;
    int gamut_ = 0;  ///< PickerGamut
    QVDIBPIXEL corrected_{};

    int focused_ = PickerNone;
    int dragged_ = PickerNone;
    bool dragsGrey_ = false;     ///< in the field, without a hue
    bool isAtLeftEdge_ = false;  ///< of the field, which begins and ends with red
    POINT grab_{};
    bool isPicking_ = false;  ///< from the screen
};

/// The mean colour of what the user points at. Nothing when a key or another window ends it.
std::optional<QVDIBPIXEL> PickColourFromScreen(HWND owner);
