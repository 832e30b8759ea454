#include <algorithm>
#include <cstdlib>
#include <utility>

#include "kernel/controls/envelope_record.h"
#include "kernel/controls/register_control.h"
#include "kernel/ui/ui_cursors.h"
#include "platform/window/dialog.h"

namespace {

constexpr int MaximumCapacity = 4095;
constexpr LONG Reach = 5;  // from a point or the line to the pointer that hits it
constexpr LONG MarkerReach = 2;
constexpr UINT HandCursor = 4, AddCursor = 5;

/// Upwards is more.
POINT DirectionOf(WPARAM key) {
    return {key == VK_LEFT ? -1 : key == VK_RIGHT ? 1 : 0, key == VK_DOWN ? -1 : key == VK_UP ? 1 : 0};
}

}  // namespace

// ---- Places

POINT Envelope::PixelOf(const QVENVELOPEPOINT& point) const {
    const RECT client = Client();
    return {curve_.x.PixelOf(point.x, client.right), client.bottom - curve_.y.PixelOf(point.y, client.bottom)};
}

QVENVELOPEPOINT Envelope::ValueAt(POINT pixel) const {
    const RECT client = Client();
    return {curve_.x.ValueAt(pixel.x, client.right), curve_.y.ValueAt(client.bottom - pixel.y, client.bottom)};
}

RECT Envelope::SquareOf(const QVENVELOPEPOINT& point) const {
    const POINT at = PixelOf(point);
    return {at.x - Reach, at.y - Reach, at.x + Reach, at.y + Reach};
}

LONG Envelope::MarkerPixel() const { return curve_.x.PixelOf(curve_.marker, Client().right - 1); }

int Envelope::PointAt(POINT pixel) const {
    for (int i = 0; i < curve_.Count(); ++i) {
        const RECT square = SquareOf(curve_.points[i]);
        if (PtInRect(&square, pixel)) return i;
    }
    return None;
}

int Envelope::SegmentAt(POINT pixel) const {
    for (int i = 1; i < curve_.Count(); ++i) {
        const POINT to = PixelOf(curve_.points[i]);
        if (to.x <= pixel.x) continue;
        const POINT from = PixelOf(curve_.points[i - 1]);
        const double slope = static_cast<double>(to.y - from.y) / std::max<LONG>(to.x - from.x, 1);
        const LONG y = from.y + static_cast<LONG>(slope * (pixel.x - from.x));
        return std::abs(pixel.y - y) <= Reach ? i - 1 : None;
    }
    return None;
}

bool Envelope::IsOnMarker(POINT pixel) const {
    const LONG x = MarkerPixel();
    return curve_.hasMarker && pixel.x >= x - MarkerReach && pixel.x < x + MarkerReach;
}

// ---- Messages

void Envelope::Reset() {
    ForgetDrag();
    curve_.Reset();
}

LRESULT Envelope::SetPoints(int count, const QVENVELOPEPOINT* points) {
    if (!curve_.Set(count, points)) return 0;
    ForgetDrag();
    Select(None, None);
    UpdateWindow(window_);
    return curve_.Count();
}

void Envelope::EndAtMarker() {
    ForgetDrag();
    curve_.EndAtMarker();
}

LRESULT Envelope::SetLimit(UINT message, WPARAM index, LONG value) {
    if (index >= curve_.points.size()) return FALSE;
    const bool isX = message == QVENM_SETLEASTX || message == QVENM_SETMOSTX;
    std::optional<EnvelopeRange>& limits = isX ? curve_.points[index].xLimits : curve_.points[index].yLimits;
    if (!limits) limits = isX ? curve_.x : curve_.y;
    (message == QVENM_SETLEASTX || message == QVENM_SETLEASTY ? limits->least : limits->most) = value;
    return TRUE;
}

LRESULT Envelope::HandlePrivate(UINT message, WPARAM wParam, LPARAM lParam) {
    const auto value = static_cast<LONG>(lParam);
    const auto show = [&](LRESULT answer) {
        if (wParam) {
            Redraw();
            UpdateWindow(window_);
        }
        return answer;
    };
    const auto change = [&](auto& setting, auto wanted) {
        if (std::exchange(setting, wanted) != wanted) Redraw();
        return 0;
    };
    switch (message) {
        case QVENM_RESET:
            Reset();
            return show(TRUE);
        case QVENM_SETCAPACITY:
            if (value < 2 || value > MaximumCapacity) return 0;
            curve_.capacity = value;
            curve_.leastCount = std::min(curve_.leastCount, curve_.capacity);
            Reset();
            return show(curve_.capacity);
        case QVENM_GETCAPACITY:
            return curve_.capacity;
        case QVENM_GETPOINTS: {
            const std::size_t count = std::min<std::size_t>(wParam, curve_.points.size());
            std::copy_n(curve_.points.begin(), count, reinterpret_cast<QVENVELOPEPOINT*>(lParam));
            return static_cast<LRESULT>(count);
        }
        case QVENM_SETPOINTS:
            return SetPoints(static_cast<int>(std::min<WPARAM>(wParam, MaximumCapacity)),
                             reinterpret_cast<const QVENVELOPEPOINT*>(lParam));
        case QVENM_GETMINIMUMY:
            return curve_.y.least;
        case QVENM_SETMINIMUMY:
            return show(curve_.y.least = value);
        case QVENM_GETMAXIMUMY:
            return curve_.y.most;
        case QVENM_SETMAXIMUMY:
            return show(curve_.y.most = value);
        case QVENM_GETMINIMUMX:
            return curve_.x.least;
        case QVENM_SETMINIMUMX:
            return show(curve_.x.least = value);
        case QVENM_GETMAXIMUMX:
            return curve_.x.most;
        case QVENM_SETMAXIMUMX:
            return show(curve_.x.most = value);
        case QVENM_SETBACKGROUND:
            DeleteObject(std::exchange(background_, reinterpret_cast<HBITMAP>(lParam)));
            Redraw();
            return 0;
        case QVENM_SETLEASTCOUNT:
            if (value < 2 || value > curve_.capacity) return 0;
            return show(curve_.leastCount = value);
        case QVENM_GETLEASTCOUNT:
            return curve_.leastCount;
        case QVENM_LOCKPOINT:
            if (lParam < 0 || lParam >= curve_.Count()) return FALSE;
            curve_.points[static_cast<std::size_t>(lParam)].isLocked = wParam != 0;
            return TRUE;
        case QVENM_SETNOTIFYWINDOW:
            isQuiet_ = wParam != 0;
            selectionWindow_ = reinterpret_cast<HWND>(lParam);
            return TRUE;
        case QVENM_SETLEASTY:
        case QVENM_SETMOSTY:
        case QVENM_SETLEASTX:
        case QVENM_SETMOSTX:
            return SetLimit(message, wParam, value);
        case QVENM_FREEPOINT: {
            if (wParam >= curve_.points.size()) return FALSE;
            EnvelopePoint& point = curve_.points[wParam];
            const bool hadLimits = point.xLimits || point.yLimits;
            point.xLimits = point.yLimits = std::nullopt;
            return hadLimits;
        }
        case QVENM_SETPOSITIONWINDOW:
            positionWindow_ = reinterpret_cast<HWND>(lParam);
            return TRUE;
        case QVENM_SHOWDIAGONAL:
            return change(hasDiagonal_, wParam != 0);
        case QVENM_SETLINECOLOUR:
            return change(gridColour_, static_cast<COLORREF>(lParam));
        case QVENM_SETGROUNDCOLOUR:
            return change(ground_, static_cast<COLORREF>(lParam));
        case QVENM_SETCOLUMNS:
            return change(columns_, value);
        case QVENM_SETROWS:
            return change(rows_, value);
        case QVENM_CONTROLFORX:
            return change(needsControl_, wParam != 0);
        case QVENM_SETREADONLY:
            isReadOnly_ = wParam != 0;
            return TRUE;
        case QVENM_NORMALISE:
            ForgetDrag();
            curve_.Normalise();
            Select(None, None);
            return TRUE;
        case QVENM_SHOWMARKER:
            if (std::exchange(curve_.hasMarker, wParam != 0) != (wParam != 0)) {
                curve_.marker = curve_.x.most;
                Redraw();
            }
            return 0;
        case QVENM_SETMARKER:
            curve_.marker = value;
            if (curve_.hasMarker) EndAtMarker();
            Redraw();
            return 0;
        case QVENM_SETMARKERWINDOW:
            markerWindow_ = reinterpret_cast<HWND>(lParam);
            return TRUE;
        case QVENM_GETMARKER:
            if (lParam) *reinterpret_cast<LONG*>(lParam) = curve_.marker;
            return 0;
        default:
            return 0;
    }
}

void Envelope::TellSelection(LPARAM selection) const {
    if (selectionWindow_) PostMessage(selectionWindow_, QVENM_SETNOTIFYWINDOW, 0, selection);
}

void Envelope::TellSelection() const {
    TellSelection(curve_.start <= 0 && dragged_ >= 0 ? MAKELPARAM(dragged_, dragged_)
                                                     : MAKELPARAM(curve_.start, curve_.end));
}

void Envelope::TellPosition(POINT pixel) const {
    if (!positionWindow_) return;
    QVENVELOPEPOINT at = ValueAt(pixel);
    if (drag_ == Drag::Point || drag_ == Drag::Group) {
        at = curve_.points[static_cast<std::size_t>(dragged_)];
        if (!isQuiet_) TellSelection();
    }
    PostMessage(positionWindow_, QVENM_SETPOSITIONWINDOW, 0, MAKELPARAM(curve_.x.Clamp(at.x), curve_.y.Clamp(at.y)));
}

// ---- What the user does to the curve

bool Envelope::Refuses() const {
    if (isReadOnly_) MessageBeep(MB_OK);
    return isReadOnly_;
}

void Envelope::Select(int start, int end) {
    curve_.start = start;
    curve_.end = end;
    Redraw();
}

int Envelope::Insert(POINT pixel) {
    const auto next =
        std::ranges::find_if(curve_.points, [&](const auto& point) { return PixelOf(point).x >= pixel.x; });
    const auto index = static_cast<int>(next - curve_.points.begin());
    const bool isFree = next != curve_.points.end() && PixelOf(*next).x != pixel.x;
    if (!isFree || !curve_.Insert(index, ValueAt(pixel))) {
        MessageBeep(MB_OK);
        return None;
    }
    Redraw();
    return index;
}

bool Envelope::Delete(int index) {
    if (!curve_.Delete(index)) {
        MessageBeep(MB_OK);
        return false;
    }
    Redraw();
    return true;
}

bool Envelope::MoveSelection(LONG dx, LONG dy) {
    if (needsControl_ && GetKeyState(VK_CONTROL) >= 0) dx = 0;
    if (!curve_.MoveSelection(dx, dy)) return false;
    Redraw();
    return true;
}

void Envelope::DeleteSelection() {
    const int start = curve_.start, end = curve_.end;
    const bool leavesEnough = curve_.Count() - (end - start + 1) >= curve_.leastCount;
    if (!curve_.HasSelection() || start == 0 || end == curve_.Last() || !leavesEnough) {
        MessageBeep(MB_OK);
        return;
    }
    for (int i = end; i >= start && Delete(i); --i) continue;
    TellSelection();
}

// ---- Mouse

void Envelope::TakeHold(int index, POINT pixel) {
    if (!curve_.IsSelected(index) && curve_.points[index].isLocked) {
        MessageBeep(MB_OK);
        return;
    }
    drag_ = curve_.IsSelected(index) ? Drag::Group : Drag::Point;
    dragged_ = index;
    anchor_ = pixel;
    before_ = curve_.points;
    SetCursor(QvGetUICursor(drag_ == Drag::Group ? IDC_SIZEALL : HandCursor));
    SetCapture(window_);
}

void Envelope::Press(POINT pixel, bool isDouble) {
    if (Refuses()) return;
    SetFocus(window_);
    int index = PointAt(pixel);
    if (isDouble) {
        if (index >= 0 && Delete(index)) TellSelection(index);
        return;
    }
    if (index < 0 && IsOnMarker(pixel)) {
        drag_ = Drag::Marker;
        dragged_ = curve_.Last();
        before_ = curve_.points;
        corner_ = pixel;
        SetCapture(window_);
        return;
    }
    if (index < 0) {
        const int segment = SegmentAt(pixel);
        if (segment < 0) {
            drag_ = Drag::Band;
            anchor_ = corner_ = pixel;
            Select(None, None);
            SetCapture(window_);
            return;
        }
        isSegment_ = curve_.HasFixedCount();
        if (isSegment_) Select(segment, segment + 1);
        index = isSegment_ ? segment : Insert(pixel);
        if (index < 0) return;
    }
    TakeHold(index, pixel);
}

void Envelope::DragPoint(POINT pixel) {
    const RECT client = Client();
    pixel = {std::clamp<LONG>(pixel.x, 0, client.right), std::clamp<LONG>(pixel.y, 0, client.bottom)};
    curve_.MovePoint(dragged_, ValueAt(pixel));
    Redraw();
}

/// Where the selection has stopped it waits for the pointer to come back.
void Envelope::DragSelection(POINT pixel) {
    const QVENVELOPEPOINT to = ValueAt(pixel), from = ValueAt(anchor_);
    const POINT before = PixelOf(curve_.points[curve_.start]);
    MoveSelection(to.x - from.x, to.y - from.y);
    const POINT after = PixelOf(curve_.points[curve_.start]);
    anchor_ = {anchor_.x + after.x - before.x, anchor_.y + after.y - before.y};
    dragged_ = std::clamp(dragged_, curve_.start, curve_.end);
}

void Envelope::OnMouseMove(POINT pixel) {
    TellPosition(pixel);
    switch (drag_) {
        case Drag::Point:
            DragPoint(pixel);
            break;
        case Drag::Group:
            DragSelection(pixel);
            break;
        case Drag::Marker:
        case Drag::Band:
            corner_ = pixel;
            Redraw();
            break;
        case Drag::None:
            break;
    }
}

void Envelope::SelectBand(POINT pixel) {
    const RECT band{std::min(anchor_.x, pixel.x), std::min(anchor_.y, pixel.y), std::max(anchor_.x, pixel.x) + 1,
                    std::max(anchor_.y, pixel.y) + 1};
    int start = None, end = None;
    for (int i = 0; i < curve_.Count(); ++i) {
        const POINT at = PixelOf(curve_.points[i]);
        if (!PtInRect(&band, at)) continue;
        if (start < 0) start = i;
        end = i;
    }
    Select(start, end);
}

void Envelope::Release(POINT pixel) {
    const Drag drag = std::exchange(drag_, Drag::None);
    if (drag == Drag::None) return;
    if (GetCapture() == window_) ReleaseCapture();
    before_.clear();
    if (drag == Drag::Marker) {
        curve_.marker = curve_.x.Clamp(ValueAt(pixel).x);
        EndAtMarker();
        if (markerWindow_) PostMessage(markerWindow_, QVENM_SETMARKERWINDOW, 0, curve_.marker);
    } else if (drag == Drag::Band) {
        SelectBand(pixel);
    } else {
        TellSelection();
    }
    dragged_ = None;
    if (std::exchange(isSegment_, false)) curve_.start = curve_.end = None;
    Redraw();
}

/// The points that it was about are gone.
void Envelope::ForgetDrag() {
    drag_ = Drag::None;
    dragged_ = None;
    isSegment_ = false;
    before_.clear();
    if (GetCapture() == window_) ReleaseCapture();
}

void Envelope::Cancel() {
    const Drag drag = drag_;
    if (drag == Drag::None) return;
    if (drag != Drag::Band) curve_.points = before_;
    ForgetDrag();
    if (drag == Drag::Point || drag == Drag::Group) TellSelection(-1);
    Select(None, None);
}

void Envelope::PressRight(POINT pixel, bool isDouble) {
    if (Refuses()) return;
    if (drag_ != Drag::None) return Cancel();
    const int index = PointAt(pixel);
    if (index < 0) MessageBeep(MB_OK);
    if (index < 0 || isDouble || !Delete(index)) return;
    TellSelection(MAKELPARAM(curve_.start, index));
}

bool Envelope::ShowCursor() const {
    POINT pixel{};
    GetCursorPos(&pixel);
    ScreenToClient(window_, &pixel);
    const int index = PointAt(pixel);
    const UINT cursor = index >= 0              ? (curve_.points[index].isLocked ? IDC_ARROW : HandCursor)
                        : SegmentAt(pixel) >= 0 ? AddCursor
                        : IsOnMarker(pixel)     ? static_cast<UINT>(IDC_SIZEWE)
                                                : static_cast<UINT>(IDC_ARROW);
    SetCursor(QvGetUICursor(cursor));
    return true;
}

// ---- Keyboard

/// The pointer takes along what it holds.
void Envelope::DragByKey(WPARAM key) const {
    if (drag_ != Drag::Point) return;
    const auto [dx, dy] = DirectionOf(key);
    POINT pointer{};
    GetCursorPos(&pointer);
    SetCursorPos(pointer.x + dx, pointer.y - dy);
}

void Envelope::MoveByKey(WPARAM key) {
    const auto [dx, dy] = DirectionOf(key);
    if (GetKeyState(VK_CONTROL) < 0) {
        if (MoveSelection(dx, dy)) TellSelection();
    } else if (dx && GetKeyState(VK_SHIFT) < 0) {
        ExtendByKey(dx > 0);
    }
}

void Envelope::ExtendByKey(bool isRight) {
    if (!curve_.HasSelection()) {
        const int end = isRight ? 0 : curve_.Last();
        return Select(end, end);
    }
    if (curve_.start == curve_.end) movesStart_ = !isRight;
    int& end = movesStart_ ? curve_.start : curve_.end;
    end = std::clamp(end + (isRight ? 1 : -1), 0, curve_.Last());
    Redraw();
}

void Envelope::OnKeyDown(WPARAM key) {
    const bool isShift = GetKeyState(VK_SHIFT) < 0, isControl = GetKeyState(VK_CONTROL) < 0;
    if (key == VK_TAB && !isControl) {
        PostMessage(GetParent(window_), WM_NEXTDLGCTL, isShift, 0);
        return;
    }
    if (key == VK_ESCAPE && drag_ == Drag::None) {
        PostMessage(GetParent(window_), WM_KEYDOWN, key, 0);
        return;
    }
    if (Refuses()) return;
    if (drag_ != Drag::None && key != VK_ESCAPE) return DragByKey(key);
    switch (key) {
        case VK_TAB: {
            const int next = curve_.HasSelection() ? curve_.start + (isShift ? -1 : 1) : isShift ? curve_.Last() : 0;
            const int wrapped = (next + curve_.Count()) % curve_.Count();
            return Select(wrapped, wrapped);
        }
        case VK_ESCAPE:
            return Cancel();
        case VK_HOME:
            if (isShift && curve_.HasSelection()) Select(0, curve_.end);
            return;
        case VK_END:
            if (isShift && curve_.HasSelection()) Select(curve_.start, curve_.Last());
            return;
        case VK_LEFT:
        case VK_RIGHT:
        case VK_UP:
        case VK_DOWN:
            return MoveByKey(key);
        case VK_INSERT: {
            if (!curve_.HasSelection()) return;
            const POINT from = PixelOf(curve_.points[curve_.end]);
            if (Insert({from.x + 2 * Reach, from.y - 1}) >= 0) ++curve_.end;
            return TellSelection();
        }
        case VK_DELETE:
            return DeleteSelection();
        case 'A':
            if (isControl) Select(isShift ? None : 0, isShift ? None : curve_.Last());
            return;
        default:
            return;
    }
}

LRESULT Envelope::Handle(UINT message, WPARAM wParam, LPARAM lParam) {
    const POINT pixel{GET_X_LPARAM(lParam), GET_Y_LPARAM(lParam)};
    switch (message) {
        case WM_CREATE:
            Reset();
            return 0;
        case WM_PAINT:
            Paint();
            return 0;
        case WM_SETFOCUS:
        case WM_KILLFOCUS:
            Redraw();
            return 0;
        case WM_SETCURSOR:
            return ShowCursor();
        case WM_GETDLGCODE:
            return HasFocus() ? DLGC_WANTARROWS | DLGC_WANTTAB | DLGC_WANTALLKEYS : DLGC_WANTTAB;
        case WM_KEYDOWN:
            if (wParam == VK_F1) return HandleByDefault(message, wParam, lParam);
            OnKeyDown(wParam);
            return 0;
        case WM_MOUSEMOVE:
            OnMouseMove(pixel);
            return 0;
        case WM_LBUTTONDOWN:
        case WM_LBUTTONDBLCLK:
            Press(pixel, message == WM_LBUTTONDBLCLK);
            return 0;
        case WM_LBUTTONUP:
            Release(pixel);
            return 0;
        case WM_RBUTTONDOWN:
        case WM_RBUTTONDBLCLK:
            PressRight(pixel, message == WM_RBUTTONDBLCLK);
            return 0;
        case WM_RBUTTONUP:
            return 1;
        case WM_CANCELMODE:
        case WM_CAPTURECHANGED:
            Cancel();
            return 0;
        default:
            if (message >= QVENM_RESET && message <= QVENM_GETMARKER) return HandlePrivate(message, wParam, lParam);
            return HandleByDefault(message, wParam, lParam);
    }
}

BOOL EnvelopeInitialize(HINSTANCE module, LPCSTR className) {
    return RegisterControl<Envelope>(module, className, CS_DBLCLKS | CS_HREDRAW | CS_VREDRAW, COLOR_WINDOW);
}

BOOL EnvelopeTerminate(HINSTANCE module, LPCSTR className) { return UnregisterClass(className, module); }
