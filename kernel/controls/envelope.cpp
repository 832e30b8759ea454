#include "kernel/controls/envelope.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <memory>
#include <optional>
#include <utility>
#include <vector>

#include "kernel/controls/register_control.h"
#include "kernel/ui/ui_cursors.h"
#include "kernel/ui/ui_resources.h"
#include "platform/controls/control.h"
#include "platform/screen/painter.h"
#include "platform/window/dialog.h"

namespace {

constexpr int MaximumCapacity = 4095;
constexpr LONG Reach = 5;  // from a point or the line to the pointer that hits it
constexpr LONG MarkerReach = 2;
constexpr UINT HandCursor = 4, AddCursor = 5;

struct Interval {
    LONG least = 0, most = 0;
    LONG Clamp(std::int64_t value) const {
        return static_cast<LONG>(std::max<std::int64_t>(std::min<std::int64_t>(value, most), least));
    }
    bool Contains(LONG value) const { return value >= least && value <= most; }
};

struct Point : QVENVELOPEPOINT {
    bool isLocked = false;
    std::optional<Interval> xLimits, yLimits;
};

/// From `from` to `to` as `value` is from 0 to `range`.
LONG Scale(std::int64_t value, std::int64_t to, std::int64_t range) {
    return range > 0 ? static_cast<LONG>(value * to / range) : 0;
}

class Envelope : public Control {
public:
    using Control::Control;
    ~Envelope() { DeleteObject(background_); }
    LRESULT Handle(UINT message, WPARAM wParam, LPARAM lParam);

private:
    enum class Drag { None, Point, Group, Marker, Band };
    static constexpr int None = -1;

    // Points.
    int Count() const { return static_cast<int>(points_.size()); }
    int Last() const { return Count() - 1; }
    bool HasSelection() const { return start_ >= 0 && end_ >= start_ && end_ < Count(); }
    bool IsSelected(int index) const { return HasSelection() && index >= start_ && index <= end_; }
    bool HasFixedCount() const { return leastCount_ >= capacity_; }
    LONG End() const { return hasMarker_ ? marker_ : x_.most; }
    void Select(int start, int end);
    void Reset();
    LRESULT SetPoints(int count, const QVENVELOPEPOINT* points);
    void EndAtMarker();
    void Normalise();
    void Resize(int count);
    int Insert(POINT pixel);
    bool Delete(int index);
    bool MoveSelection(LONG dx, LONG dy);
    void RemovePassed(LONG dx);
    LRESULT SetLimit(UINT message, WPARAM index, LONG value);
    LRESULT HandlePrivate(UINT message, WPARAM wParam, LPARAM lParam);

    // Places.
    POINT PixelOf(const QVENVELOPEPOINT& point) const;
    QVENVELOPEPOINT ValueAt(POINT pixel) const;
    LONG MarkerPixel() const;
    int PointAt(POINT pixel) const;
    int SegmentAt(POINT pixel) const;
    bool IsOnMarker(POINT pixel) const;

    // User.
    void Press(POINT pixel, bool isDouble);
    void TakeHold(int index, POINT pixel);
    void OnMouseMove(POINT pixel);
    void DragPoint(POINT pixel);
    void Release(POINT pixel);
    void SelectBand(POINT pixel);
    void PressRight(POINT pixel, bool isDouble);
    void Cancel();
    void ForgetDrag();
    void OnKeyDown(WPARAM key);
    void DragByKey(WPARAM key) const;
    void MoveByKey(WPARAM key);
    void ExtendByKey(bool isRight);
    void DeleteSelection();
    bool Refuses() const;
    void TellSelection(LPARAM selection) const;
    void TellSelection() const;
    void TellPosition(POINT pixel) const;
    bool ShowCursor() const;

    void Paint();
    void DrawGrid(HDC dc) const;
    void DrawCurve(HDC dc) const;

    std::vector<Point> points_;
    int capacity_ = 2;
    int leastCount_ = 2;
    Interval x_{0, 100}, y_{0, 100};
    int start_ = None, end_ = None;
    bool movesStart_ = false;  ///< by Shift and the arrows
    bool hasMarker_ = false;
    LONG marker_ = 100;

    bool isReadOnly_ = false;
    bool needsControl_ = false;
    bool isQuiet_ = false;
    HWND selectionWindow_ = nullptr, positionWindow_ = nullptr, markerWindow_ = nullptr;

    COLORREF gridColour_ = look::GridLine;
    COLORREF ground_ = GetSysColor(COLOR_WINDOW);
    HBITMAP background_ = nullptr;
    bool hasDiagonal_ = false;
    int columns_ = -1, rows_ = -1;

    Drag drag_ = Drag::None;
    int dragged_ = None;
    bool isSegment_ = false;  ///< selected by a click on its line, for the drag
    POINT anchor_{}, corner_{};
    std::vector<Point> before_;  ///< the press
};

// ---- Places

POINT Envelope::PixelOf(const QVENVELOPEPOINT& point) const {
    const RECT client = Client();
    return {Scale(std::int64_t{point.x} - x_.least, client.right, std::int64_t{x_.most} - x_.least),
            client.bottom - Scale(std::int64_t{point.y} - y_.least, client.bottom, std::int64_t{y_.most} - y_.least)};
}

QVENVELOPEPOINT Envelope::ValueAt(POINT pixel) const {
    const RECT client = Client();
    return {x_.least + Scale(pixel.x, std::int64_t{x_.most} - x_.least, client.right),
            y_.least + Scale(client.bottom - pixel.y, std::int64_t{y_.most} - y_.least, client.bottom)};
}

LONG Envelope::MarkerPixel() const {
    return Scale(std::int64_t{marker_} - x_.least, Client().right - 1, std::int64_t{x_.most} - x_.least);
}

int Envelope::PointAt(POINT pixel) const {
    for (int i = 0; i < Count(); ++i) {
        const POINT at = PixelOf(points_[i]);
        const RECT square{at.x - Reach, at.y - Reach, at.x + Reach, at.y + Reach};
        if (PtInRect(&square, pixel)) return i;
    }
    return None;
}

int Envelope::SegmentAt(POINT pixel) const {
    for (int i = 1; i < Count(); ++i) {
        const POINT to = PixelOf(points_[i]);
        if (to.x <= pixel.x) continue;
        const POINT from = PixelOf(points_[i - 1]);
        const double slope = static_cast<double>(to.y - from.y) / std::max<LONG>(to.x - from.x, 1);
        const LONG y = from.y + static_cast<LONG>(slope * (pixel.x - from.x));
        return std::abs(pixel.y - y) <= Reach ? i - 1 : None;
    }
    return None;
}

bool Envelope::IsOnMarker(POINT pixel) const {
    const LONG x = MarkerPixel();
    return hasMarker_ && pixel.x >= x - MarkerReach && pixel.x < x + MarkerReach;
}

// ---- Points

void Envelope::Select(int start, int end) {
    start_ = start;
    end_ = end;
    Redraw();
}

void Envelope::Reset() {
    ForgetDrag();
    points_ = {{{x_.least, y_.most}}, {{End(), y_.most}}};
    start_ = end_ = None;
}

LRESULT Envelope::SetPoints(int count, const QVENVELOPEPOINT* points) {
    count = std::min(count, capacity_);
    if (count < 2) return 0;
    ForgetDrag();
    points_.resize(static_cast<std::size_t>(count));
    for (int i = 0; i < count; ++i) static_cast<QVENVELOPEPOINT&>(points_[i]) = points[i];
    points_.front().x = x_.least;
    if (hasMarker_)
        EndAtMarker();
    else
        points_.back().x = x_.most;
    Select(None, None);
    UpdateWindow(window_);
    return Count();
}

/// Points behind the marker go; the last one stands on it, as high as before.
void Envelope::EndAtMarker() {
    ForgetDrag();
    const LONG height = points_.back().y;
    while (Count() > 2 && points_[Last()].x > marker_ && points_[Last() - 1].x >= marker_) points_.pop_back();
    points_.back().x = marker_;
    points_.back().y = height;
    if (!HasSelection()) start_ = end_ = None;
}

void Envelope::Resize(int count) {
    const Point last = points_.back();
    points_.resize(static_cast<std::size_t>(std::clamp(count, leastCount_, capacity_)), last);
}

void Envelope::Normalise() {
    ForgetDrag();
    Resize(Count());
    points_.front().x = x_.least;
    points_.back().x = x_.most;
    for (std::size_t i = 0; i < points_.size(); ++i) {
        const LONG x = points_[i].x = x_.Clamp(points_[i].x);
        points_.erase(std::remove_if(points_.begin() + static_cast<std::ptrdiff_t>(i) + 1, points_.end(),
                                     [x](const Point& point) { return point.x <= x; }),
                      points_.end());
    }
    Resize(Count());
    points_.front().x = x_.least;
    points_.back().x = x_.most;
}

int Envelope::Insert(POINT pixel) {
    const auto next =
        std::find_if(points_.begin(), points_.end(), [&](const Point& point) { return PixelOf(point).x >= pixel.x; });
    if (Count() >= capacity_ || next == points_.end() || next == points_.begin() || PixelOf(*next).x == pixel.x) {
        MessageBeep(MB_OK);
        return None;
    }
    const int index = static_cast<int>(next - points_.begin());
    const QVENVELOPEPOINT point = ValueAt(pixel);
    if (point.x <= (next - 1)->x || point.x >= next->x) {  // more pixels than values
        MessageBeep(MB_OK);
        return None;
    }
    points_.insert(next, Point{point});
    if (start_ >= index) ++start_;
    if (end_ >= index) ++end_;
    Redraw();
    return index;
}

bool Envelope::Delete(int index) {
    if (index <= 0 || index >= Last() || points_[index].isLocked || Count() <= leastCount_) {
        MessageBeep(MB_OK);
        return false;
    }
    points_.erase(points_.begin() + index);
    if (start_ > index) --start_;
    if (end_ >= index) --end_;
    if (end_ < start_) start_ = end_ = None;
    Redraw();
    return true;
}

/// As far as range, limits and locked points let all of it go.
bool Envelope::MoveSelection(LONG dx, LONG dy) {
    if (!HasSelection()) return false;
    const auto first = points_.begin() + start_, behind = points_.begin() + end_ + 1;
    if (std::any_of(first, behind, [](const Point& point) { return point.isLocked; })) return false;
    if (start_ == 0 || end_ == Last() || (needsControl_ && GetKeyState(VK_CONTROL) >= 0)) dx = 0;
    for (auto point = first; point != behind; ++point) {
        dy = y_.Clamp(std::int64_t{point->y} + dy) - point->y;
        if (dx) dx = Interval{x_.least + 1, End() - 1}.Clamp(std::int64_t{point->x} + dx) - point->x;
    }
    // It stops beside what stays.
    const auto stays = [&](const Point& point) { return point.isLocked || HasFixedCount() || Count() <= leastCount_; };
    for (auto point = points_.begin(); point != first; ++point)
        if (stays(*point)) dx = std::max(dx, point->x + 1 - first->x);
    for (auto point = behind; point != points_.end(); ++point)
        if (stays(*point)) dx = std::min(dx, point->x - 1 - (behind - 1)->x);
    for (auto point = first; point != behind; ++point) {
        if (point->yLimits && !point->yLimits->Contains(point->y + dy)) dy = 0;
        if (point->xLimits && !point->xLimits->Contains(point->x + dx)) dx = 0;
    }
    if (dx == 0 && dy == 0) return false;
    for (auto point = first; point != behind; ++point) {
        point->x += dx;
        point->y += dy;
    }
    RemovePassed(dx);
    Redraw();
    return true;
}

void Envelope::RemovePassed(LONG dx) {
    while (dx < 0 && start_ > 1 && points_[start_ - 1].x >= points_[start_].x) {
        points_.erase(points_.begin() + start_ - 1);
        --start_;
        --end_;
    }
    while (dx > 0 && end_ + 1 < Last() && points_[end_ + 1].x <= points_[end_].x)
        points_.erase(points_.begin() + end_ + 1);
}

// ---- Messages

LRESULT Envelope::SetLimit(UINT message, WPARAM index, LONG value) {
    if (index >= points_.size()) return FALSE;
    const bool isX = message == QVENM_SETLEASTX || message == QVENM_SETMOSTX;
    std::optional<Interval>& limits = isX ? points_[index].xLimits : points_[index].yLimits;
    if (!limits) limits = isX ? x_ : y_;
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
            capacity_ = value;
            leastCount_ = std::min(leastCount_, capacity_);
            Reset();
            return show(capacity_);
        case QVENM_GETCAPACITY:
            return capacity_;
        case QVENM_GETPOINTS: {
            const std::size_t count = std::min<std::size_t>(wParam, points_.size());
            std::copy_n(points_.begin(), count, reinterpret_cast<QVENVELOPEPOINT*>(lParam));
            return static_cast<LRESULT>(count);
        }
        case QVENM_SETPOINTS:
            return SetPoints(static_cast<int>(std::min<WPARAM>(wParam, MaximumCapacity)),
                             reinterpret_cast<const QVENVELOPEPOINT*>(lParam));
        case QVENM_GETMINIMUMY:
            return y_.least;
        case QVENM_SETMINIMUMY:
            return show(y_.least = value);
        case QVENM_GETMAXIMUMY:
            return y_.most;
        case QVENM_SETMAXIMUMY:
            return show(y_.most = value);
        case QVENM_GETMINIMUMX:
            return x_.least;
        case QVENM_SETMINIMUMX:
            return show(x_.least = value);
        case QVENM_GETMAXIMUMX:
            return x_.most;
        case QVENM_SETMAXIMUMX:
            return show(x_.most = value);
        case QVENM_SETBACKGROUND:
            DeleteObject(std::exchange(background_, reinterpret_cast<HBITMAP>(lParam)));
            Redraw();
            return 0;
        case QVENM_SETLEASTCOUNT:
            if (value < 2 || value > capacity_) return 0;
            return show(leastCount_ = value);
        case QVENM_GETLEASTCOUNT:
            return leastCount_;
        case QVENM_LOCKPOINT:
            if (lParam < 0 || lParam >= Count()) return FALSE;
            points_[static_cast<std::size_t>(lParam)].isLocked = wParam != 0;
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
            if (wParam >= points_.size()) return FALSE;
            Point& point = points_[wParam];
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
            Normalise();
            Select(None, None);
            return TRUE;
        case QVENM_SHOWMARKER:
            if (std::exchange(hasMarker_, wParam != 0) != (wParam != 0)) {
                marker_ = x_.most;
                Redraw();
            }
            return 0;
        case QVENM_SETMARKER:
            marker_ = value;
            if (hasMarker_) EndAtMarker();
            Redraw();
            return 0;
        case QVENM_SETMARKERWINDOW:
            markerWindow_ = reinterpret_cast<HWND>(lParam);
            return TRUE;
        case QVENM_GETMARKER:
            if (lParam) *reinterpret_cast<LONG*>(lParam) = marker_;
            return 0;
        default:
            return 0;
    }
}

void Envelope::TellSelection(LPARAM selection) const {
    if (selectionWindow_) PostMessage(selectionWindow_, QVENM_SETNOTIFYWINDOW, 0, selection);
}

void Envelope::TellSelection() const {
    TellSelection(start_ <= 0 && dragged_ >= 0 ? MAKELPARAM(dragged_, dragged_) : MAKELPARAM(start_, end_));
}

void Envelope::TellPosition(POINT pixel) const {
    if (!positionWindow_) return;
    QVENVELOPEPOINT at = ValueAt(pixel);
    if (drag_ == Drag::Point || drag_ == Drag::Group) {
        at = points_[static_cast<std::size_t>(dragged_)];
        if (!isQuiet_) TellSelection();
    }
    PostMessage(positionWindow_, QVENM_SETPOSITIONWINDOW, 0, MAKELPARAM(x_.Clamp(at.x), y_.Clamp(at.y)));
}

// ---- Mouse

bool Envelope::Refuses() const {
    if (isReadOnly_) MessageBeep(MB_OK);
    return isReadOnly_;
}

void Envelope::TakeHold(int index, POINT pixel) {
    if (!IsSelected(index) && points_[index].isLocked) {
        MessageBeep(MB_OK);
        return;
    }
    drag_ = IsSelected(index) ? Drag::Group : Drag::Point;
    dragged_ = index;
    anchor_ = pixel;
    before_ = points_;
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
        dragged_ = Last();
        before_ = points_;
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
        isSegment_ = HasFixedCount();
        if (isSegment_) Select(segment, segment + 1);
        index = isSegment_ ? segment : Insert(pixel);
        if (index < 0) return;
    }
    TakeHold(index, pixel);
}

void Envelope::DragPoint(POINT pixel) {
    const RECT client = Client();
    pixel = {std::clamp<LONG>(pixel.x, 0, client.right), std::clamp<LONG>(pixel.y, 0, client.bottom)};
    Point& point = points_[dragged_];
    QVENVELOPEPOINT to = ValueAt(pixel);
    if (point.yLimits) to.y = point.yLimits->Clamp(to.y);
    if (point.xLimits) to.x = point.xLimits->Clamp(to.x);
    const bool isEnd = dragged_ == 0 || dragged_ == Last();
    if (!isEnd) point.x = Interval{points_[dragged_ - 1].x + 1, points_[dragged_ + 1].x - 1}.Clamp(to.x);
    point.y = to.y;
    Redraw();
}

void Envelope::OnMouseMove(POINT pixel) {
    TellPosition(pixel);
    switch (drag_) {
        case Drag::Point:
            DragPoint(pixel);
            break;
        case Drag::Group: {
            const QVENVELOPEPOINT to = ValueAt(pixel), from = ValueAt(anchor_);
            const POINT before = PixelOf(points_[start_]);
            MoveSelection(to.x - from.x, to.y - from.y);
            // Where the selection has stopped it waits for the pointer to come back.
            const POINT after = PixelOf(points_[start_]);
            anchor_ = {anchor_.x + after.x - before.x, anchor_.y + after.y - before.y};
            dragged_ = std::clamp(dragged_, start_, end_);
            break;
        }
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
    for (int i = 0; i < Count(); ++i) {
        const POINT at = PixelOf(points_[i]);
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
        marker_ = x_.Clamp(ValueAt(pixel).x);
        EndAtMarker();
        if (markerWindow_) PostMessage(markerWindow_, QVENM_SETMARKERWINDOW, 0, marker_);
    } else if (drag == Drag::Band) {
        SelectBand(pixel);
    } else {
        TellSelection();
    }
    dragged_ = None;
    if (std::exchange(isSegment_, false)) start_ = end_ = None;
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
    if (drag != Drag::Band) points_ = before_;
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
    TellSelection(MAKELPARAM(start_, index));
}

bool Envelope::ShowCursor() const {
    POINT pixel{};
    GetCursorPos(&pixel);
    ScreenToClient(window_, &pixel);
    const int index = PointAt(pixel);
    const UINT cursor = index >= 0              ? (points_[index].isLocked ? IDC_ARROW : HandCursor)
                        : SegmentAt(pixel) >= 0 ? AddCursor
                        : IsOnMarker(pixel)     ? static_cast<UINT>(IDC_SIZEWE)
                                                : static_cast<UINT>(IDC_ARROW);
    SetCursor(QvGetUICursor(cursor));
    return true;
}

// ---- Keyboard

/// Upwards is more.
POINT DirectionOf(WPARAM key) {
    return {key == VK_LEFT ? -1 : key == VK_RIGHT ? 1 : 0, key == VK_DOWN ? -1 : key == VK_UP ? 1 : 0};
}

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
    if (!HasSelection()) {
        const int end = isRight ? 0 : Last();
        return Select(end, end);
    }
    if (start_ == end_) movesStart_ = !isRight;
    int& end = movesStart_ ? start_ : end_;
    end = std::clamp(end + (isRight ? 1 : -1), 0, Last());
    Redraw();
}

void Envelope::DeleteSelection() {
    if (!HasSelection() || start_ == 0 || end_ == Last() || Count() - (end_ - start_ + 1) < leastCount_) {
        MessageBeep(MB_OK);
        return;
    }
    const int start = start_;
    for (int i = end_; i >= start && Delete(i); --i) continue;
    TellSelection();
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
            const int next = HasSelection() ? start_ + (isShift ? -1 : 1) : isShift ? Last() : 0;
            const int wrapped = (next + Count()) % Count();
            return Select(wrapped, wrapped);
        }
        case VK_ESCAPE:
            return Cancel();
        case VK_HOME:
            if (isShift && HasSelection()) Select(0, end_);
            return;
        case VK_END:
            if (isShift && HasSelection()) Select(start_, Last());
            return;
        case VK_LEFT:
        case VK_RIGHT:
        case VK_UP:
        case VK_DOWN:
            return MoveByKey(key);
        case VK_INSERT: {
            if (!HasSelection()) return;
            const POINT from = PixelOf(points_[end_]);
            if (Insert({from.x + 2 * Reach, from.y - 1}) >= 0) ++end_;
            return TellSelection();
        }
        case VK_DELETE:
            return DeleteSelection();
        case 'A':
            if (isControl) Select(isShift ? None : 0, isShift ? None : Last());
            return;
        default:
            return;
    }
}

// ---- Painting

void Envelope::DrawGrid(HDC dc) const {
    const DWORD kind = Style() & QVENS_GRIDMASK;
    if (kind == QVENS_NOGRID) return;
    const RECT client = Client();
    const HBRUSH brush = CreateSolidBrush(gridColour_);
    const auto draw = [&](int divisions, LONG length, auto&& line) {
        const int count = divisions > 0 ? std::min(divisions, length) : kind == QVENS_CENTRELINES ? 2 : 4;
        const int first = divisions > 0 ? 0 : 1;
        for (int i = first; i <= count - first; ++i) {
            const RECT place = line(std::min(static_cast<LONG>(std::lround(double(length) * i / count)), length - 1));
            FillRect(dc, &place, brush);
        }
    };
    draw(rows_, client.bottom, [&](LONG y) { return RECT{0, y, client.right, y + 1}; });
    draw(columns_, client.right, [&](LONG x) { return RECT{x, 0, x + 1, client.bottom}; });
    DeleteObject(brush);
    if (hasDiagonal_) {
        const HPEN pen = CreatePen(PS_DOT, 1, gridColour_);
        const HGDIOBJ old = SelectObject(dc, pen);
        MoveToEx(dc, 0, client.bottom - 1, nullptr);
        LineTo(dc, client.right, -1);
        SelectObject(dc, old);
        DeleteObject(pen);
    }
}

void Envelope::DrawCurve(HDC dc) const {
    Painter painter(dc);
    const COLORREF line = GetSysColor(COLOR_HIGHLIGHT);
    for (int i = 1; i < Count(); ++i) {
        const POINT from = PixelOf(points_[i - 1]), to = PixelOf(points_[i]);
        painter.Stroke({{double(from.x), double(from.y)}, {double(to.x), double(to.y)}}, line);
    }
    for (int i = 0; i < Count(); ++i) {
        const POINT at = PixelOf(points_[i]);
        const RECT square{at.x - Reach, at.y - Reach, at.x + Reach, at.y + Reach};
        painter.Fill(square, 2, GetSysColor(IsSelected(i) ? COLOR_HIGHLIGHT : COLOR_WINDOW));
        painter.Edge(square, 2, IsSelected(i) ? line : GetSysColor(COLOR_3DDKSHADOW));
    }
}

void Envelope::Paint() {
    PAINTSTRUCT paint;
    const HDC dc = BeginPaint(window_, &paint);
    const RECT client = Client();
    BITMAP picture{};
    if (background_ && GetObject(background_, sizeof picture, &picture)) {
        const HDC memory = CreateCompatibleDC(dc);
        const HGDIOBJ old = SelectObject(memory, background_);
        StretchBlt(dc, 0, 0, client.right, client.bottom, memory, 0, 0, picture.bmWidth, picture.bmHeight, SRCCOPY);
        SelectObject(memory, old);
        DeleteDC(memory);
    } else {
        const HBRUSH brush = CreateSolidBrush(ground_);
        FillRect(dc, &client, brush);
        DeleteObject(brush);
    }
    DrawGrid(dc);
    if (IsEnabled()) {
        const LONG x = drag_ == Drag::Marker ? corner_.x : MarkerPixel();
        const RECT marker{x - 1, 0, x + 1, client.bottom};
        if (hasMarker_) FillRect(dc, &marker, QvGetUIBrush(COLOR_HIGHLIGHT));
        DrawCurve(dc);
    }
    if (drag_ == Drag::Band) {
        const RECT band{std::min(anchor_.x, corner_.x), std::min(anchor_.y, corner_.y), std::max(anchor_.x, corner_.x),
                        std::max(anchor_.y, corner_.y)};
        DrawFocusRect(dc, &band);
    }
    if (HasFocus()) Painter(dc).FocusRing(client, 0);
    EndPaint(window_, &paint);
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

}  // namespace

BOOL EnvelopeInitialize(HINSTANCE module, LPCSTR className) {
    return RegisterControl<Envelope>(module, className, CS_DBLCLKS | CS_HREDRAW | CS_VREDRAW, COLOR_WINDOW);
}

BOOL EnvelopeTerminate(HINSTANCE module, LPCSTR className) { return UnregisterClass(className, module); }
