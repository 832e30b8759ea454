#include "platform/controls/rebar.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "platform/controls/control.h"
#include "platform/controls/control_classes.h"

namespace {

constexpr int GripWidth = 15, GripLeft = 6, GripInset = 4;
constexpr int PlainLeft = 4;  ///< of bands without a grip
constexpr int RowPadding = 3;

class Rebar : public Control {
public:
    using Control::Control;
    LRESULT Handle(UINT message, WPARAM wParam, LPARAM lParam);

private:
    struct Band {
        UINT style = 0;
        HWND child = nullptr;
        SIZE least{};  ///< of the child
        int width = 0;
        UINT id = 0;
        RECT place{};

        bool IsHidden() const { return (style & RBBS_HIDDEN) != 0; }
    };

    bool Has(int band) const { return band >= 0 && band < std::ssize(bands_); }
    Band& At(int band) { return bands_[static_cast<std::size_t>(band)]; }
    void Change(Band& band, const REBARBANDINFO& given);
    bool Get(int band, REBARBANDINFO& out);
    void Show(int band, bool shows);
    bool HasGrip(const Band& band) const;

    void LayOut();
    void PlaceChildren() const;
    void Paint() const;
    void PaintFrame() const;

    std::vector<Band> bands_;
    int height_ = 0;
};

void Rebar::Change(Band& band, const REBARBANDINFO& given) {
    if (given.fMask & RBBIM_STYLE) band.style = given.fStyle;
    if (given.fMask & RBBIM_CHILDSIZE)
        band.least = {static_cast<LONG>(given.cxMinChild), static_cast<LONG>(given.cyMinChild)};
    if (given.fMask & RBBIM_SIZE) band.width = static_cast<int>(given.cx);
    if (given.fMask & RBBIM_ID) band.id = given.wID;
    if (given.fMask & RBBIM_CHILD && given.hwndChild != band.child) {
        if (IsWindow(band.child)) ShowWindow(band.child, SW_HIDE);
        band.child = given.hwndChild;
        if (band.child && GetParent(band.child) != window_) SetParent(band.child, window_);
    }
}

bool Rebar::Get(int band, REBARBANDINFO& out) {
    if (!Has(band)) return false;
    const Band& found = At(band);
    if (out.fMask & RBBIM_STYLE) out.fStyle = found.style;
    if (out.fMask & RBBIM_CHILD) out.hwndChild = found.child;
    if (out.fMask & RBBIM_CHILDSIZE) {
        out.cxMinChild = static_cast<UINT>(found.least.cx);
        out.cyMinChild = static_cast<UINT>(found.least.cy);
    }
    if (out.fMask & RBBIM_SIZE) out.cx = static_cast<UINT>(found.width);
    if (out.fMask & RBBIM_ID) out.wID = found.id;
    return true;
}

void Rebar::Show(int band, bool shows) {
    if (!Has(band)) return;
    At(band).style = shows ? At(band).style & ~RBBS_HIDDEN : At(band).style | RBBS_HIDDEN;
    LayOut();
}

/// A single band can't be moved, so it has one only when asked for.
bool Rebar::HasGrip(const Band& band) const {
    return !(band.style & RBBS_NOGRIPPER) && (bands_.size() > 1 || band.style & RBBS_GRIPPERALWAYS);
}

/// Row after row. The last band of a row takes what is left of it.
void Rebar::LayOut() {
    const LONG width = Client().right;
    LONG left = 0, top = 0, rowHeight = 0;
    Band* last = nullptr;
    for (Band& band : bands_) {
        if (band.IsHidden()) continue;
        const LONG needed = std::max<LONG>(band.width, band.least.cx) + (HasGrip(band) ? GripWidth : PlainLeft);
        if (last && (band.style & RBBS_BREAK || left + needed > width)) {
            last->place.right = std::max(last->place.right, width);
            top += std::exchange(rowHeight, 0);
            left = 0;
        }
        rowHeight = std::max<LONG>(rowHeight, band.least.cy + 2 * RowPadding);
        band.place = {left, top, left + needed, top + rowHeight};
        left += needed;
        last = &band;
    }
    if (last) last->place.right = width;
    const bool hasChanged = std::exchange(height_, top + rowHeight) != top + rowHeight;
    PlaceChildren();
    Redraw();
    // The parent gives the bar its height, also when it has put it aside for a moment.
    if (hasChanged || (!bands_.empty() && Client().bottom != height_)) NotifyParent(window_, RBN_HEIGHTCHANGE);
}

void Rebar::PlaceChildren() const {
    // Moving a child may change the bands.
    const std::vector<Band> bands = bands_;
    for (const Band& band : bands) {
        if (!IsWindow(band.child)) continue;
        const LONG left = band.place.left + (HasGrip(band) ? GripWidth : PlainLeft);
        const LONG width = std::max<LONG>(band.place.right - left, 0);
        SetWindowPos(band.child, nullptr, left, band.place.top + RowPadding, width, band.least.cy,
                     SWP_NOZORDER | SWP_NOACTIVATE | (band.IsHidden() ? SWP_HIDEWINDOW : SWP_SHOWWINDOW));
    }
}

void Rebar::Paint() const {
    PAINTSTRUCT paint;
    const HDC dc = BeginPaint(window_, &paint);
    FillRect(dc, &paint.rcPaint, GetSysColorBrush(COLOR_3DLIGHT));
    for (const Band& band : bands_) {
        if (band.IsHidden() || !HasGrip(band)) continue;
        for (const LONG x : {band.place.left + GripLeft, band.place.left + GripLeft + 2}) {
            const RECT line{x, band.place.top + RowPadding + GripInset, x + 1,
                            band.place.bottom - RowPadding - GripInset};
            FillRect(dc, &line, GetSysColorBrush(COLOR_BTNSHADOW));
        }
    }
    EndPaint(window_, &paint);
}

/// Of the border only the line to what lies below is drawn.
void Rebar::PaintFrame() const {
    if (!(Style() & WS_BORDER)) return;
    RECT frame{};
    GetWindowRect(window_, &frame);
    OffsetRect(&frame, -frame.left, -frame.top);
    const HDC dc = GetWindowDC(window_);
    FrameRect(dc, &frame, GetSysColorBrush(COLOR_3DLIGHT));
    frame.top = frame.bottom - 1;
    FillRect(dc, &frame, GetSysColorBrush(COLOR_BTNSHADOW));
    ReleaseDC(window_, dc);
}

LRESULT Rebar::Handle(UINT message, WPARAM wParam, LPARAM lParam) {
    const int band = static_cast<int>(wParam);
    auto* const given = reinterpret_cast<REBARBANDINFO*>(lParam);
    switch (message) {
        case WM_PAINT:
            Paint();
            return 0;
        case WM_NCPAINT:
            PaintFrame();
            return 0;
        case WM_SIZE:
            LayOut();
            return 0;
        case WM_SETREDRAW:
            DefWindowProc(window_, message, wParam, lParam);
            if (wParam) RedrawWindow(window_, nullptr, nullptr, RDW_INVALIDATE | RDW_ALLCHILDREN);
            return 0;
        case WM_CTLCOLORBTN:
        case WM_CTLCOLORSTATIC:
            return reinterpret_cast<LRESULT>(GetSysColorBrush(COLOR_3DLIGHT));
        case WM_COMMAND:
        case WM_NOTIFY:
            return SendMessage(GetParent(window_), message, wParam, lParam);

        case RB_INSERTBAND: {
            Band added;
            Change(added, *given);
            bands_.insert(Has(band) ? bands_.begin() + band : bands_.end(), added);
            LayOut();
            return TRUE;
        }
        case RB_DELETEBAND:
            if (!Has(band)) return FALSE;
            if (IsWindow(At(band).child)) ShowWindow(At(band).child, SW_HIDE);
            bands_.erase(bands_.begin() + band);
            LayOut();
            return TRUE;
        case RB_SETBANDINFO:
            if (!Has(band)) return FALSE;
            Change(At(band), *given);
            LayOut();
            return TRUE;
        case RB_GETBANDINFO:
            return Get(band, *given);
        case RB_GETBANDCOUNT:
            return std::ssize(bands_);
        case RB_IDTOINDEX: {
            const auto found = std::ranges::find(bands_, static_cast<UINT>(wParam), &Band::id);
            return found == bands_.end() ? -1 : found - bands_.begin();
        }
        case RB_GETBARHEIGHT:
            return height_;
        case RB_SHOWBAND:
            Show(band, lParam != 0);
            return Has(band);
        default:
            break;
    }
    return HandleByDefault(message, wParam, lParam);
}

}  // namespace

WNDCLASS RebarClass() {
    return {.style = CS_GLOBALCLASS,
            .lpfnWndProc = ControlProcedure<Rebar>,
            .cbWndExtra = sizeof(void*),
            .hCursor = LoadCursor(nullptr, MAKEINTRESOURCE(IDC_ARROW)),
            .lpszClassName = REBARCLASSNAME};
}
