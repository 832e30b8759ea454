#pragma once

#include "platform/window/window.h"
#include "plugins/quicktime/size_allocation.h"

/// Lets the user shape how much room each picture gets in the second pass.
class TwoPassDialog {
public:
    TwoPassDialog(std::vector<float> sizes, double target, double frameRate)
        : sizes_(std::move(sizes)), target_(target), frameRate_(frameRate) {}

    /// True for "Compress", which is also the answer where there is nobody to ask. A film without pictures has none.
    bool Run();
    const std::vector<float>& Allocated() const { return allocated_; }

private:
    static INT_PTR DialogProcedure(HWND dialog, UINT message, WPARAM wParam, LPARAM lParam);
    void Open(HWND dialog);
    void Allocate();
    void TakeTrackbar(HWND trackbar, UINT message, WPARAM wParam);
    void ShowNumbers() const;
    void Paint() const;
    void PaintGraph(HDC dc, int control, const std::vector<float>& values) const;

    HWND dialog_ = nullptr;
    const std::vector<float> sizes_;
    const double target_;
    const double frameRate_;
    std::vector<float> allocated_;
    double eccentricity_ = UsualEccentricity;
    LONG zoom_ = 1;
    LONG position_ = 0;
};
