#pragma once

#include "kernel/controls/slider_record.h"
#include "kernel/controls/spinner.h"

struct SpinnerLayout {
    bool hasDragArea = false;
    RECT first{};  ///< the upper or the left button
    RECT second{};
    RECT dragArea{};  ///< between them
};
SpinnerLayout LayOutSpinner(const RECT& area, DWORD style);

inline SliderStepping SpinnerStepping(DWORD style) {
    return style & QVSPINS_VERTICAL ? SliderStepping::UpwardWithZero : SliderStepping::Rightward;
}

struct tQVSPINNER final : Slider {
    explicit tQVSPINNER(const SliderSetup& setup, QVSPINNERSCROLL scroll = nullptr);

    std::optional<LRESULT> Handle(UINT message, WPARAM wParam, LPARAM lParam) override;
    LRESULT DialogCode() const override;
    void Draw(HDC dc) const override;
    void CallScrollProcedure(int code) override;
    void SetBuddy(HWND edit, WORD textLimit);
    void SetHost(HWND host) { window_ = isWindowless_ ? host : window_; }
    void SetScrollProcedure(QVSPINNERSCROLL scroll, void* userData) {
        scroll_ = scroll;
        userData_ = userData;
    }

private:
    void LayOut() override { layout_ = LayOutSpinner(area_, style_); }
    int HitTest(POINT point) const override;
    RECT GripOf(std::size_t) const override { return layout_.dragArea; }
    SliderLine Line() const override;
    SliderStepping Stepping() const override { return SpinnerStepping(style_); }
    int CodeOfArrow(WPARAM key) const override;
    LRESULT HandlePrivate(UINT message, WPARAM wParam, LPARAM lParam) override;
    bool IsSlow(POINT pointer, DWORD elapsed, DWORD pause) const override;
    void AcceptPress() override;
    void FinishPress() override;
    void Cancel() override;
    void GoHome() override;
    void BeginKey(LPARAM data) override;
    void TakeOtherKey(WPARAM, LPARAM) override {}

    bool HasOwnFocus() const { return layout_.hasDragArea && !(style_ & QVSPINS_NOFOCUS); }
    DWORD WindowStyle() const { return static_cast<DWORD>(GetWindowLong(window_, GWL_STYLE)); }
    void FitIntoDialog() const;
    void SetStyle(DWORD style, bool paints);
    void DrawDragArea(HDC dc) const;
    static void DrawLens(HDC dc, RECT place, bool isSmall, UINT state);

    QVSPINNERSCROLL scroll_;
    SpinnerLayout layout_;
    LONG jogLength_;
    HWND buddy_ = nullptr;
    HWND focusBefore_ = nullptr;  ///< gets it back after a press
};
