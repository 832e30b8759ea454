#include "kernel/controls/envelope_curve.h"

#include <algorithm>

void EnvelopeCurve::Reset() {
    points = {{{x.least, y.most}}, {{End(), y.most}}};
    start = end = None;
}

bool EnvelopeCurve::Set(int count, const QVENVELOPEPOINT* from) {
    count = std::min(count, capacity);
    if (count < 2) return false;
    points.resize(static_cast<std::size_t>(count));
    for (int i = 0; i < count; ++i) static_cast<QVENVELOPEPOINT&>(points[i]) = from[i];
    points.front().x = x.least;
    if (hasMarker)
        EndAtMarker();
    else
        points.back().x = x.most;
    return true;
}

void EnvelopeCurve::EndAtMarker() {
    const LONG height = points.back().y;
    while (Count() > 2 && points[Last()].x > marker && points[Last() - 1].x >= marker) points.pop_back();
    points.back().x = marker;
    points.back().y = height;
    if (!HasSelection()) start = end = None;
}

void EnvelopeCurve::Resize(int count) {
    const EnvelopePoint last = points.back();
    points.resize(static_cast<std::size_t>(std::clamp(count, leastCount, capacity)), last);
}

void EnvelopeCurve::Normalise() {
    Resize(Count());
    points.front().x = x.least;
    points.back().x = x.most;
    for (std::size_t i = 0; i < points.size(); ++i) {
        const LONG place = points[i].x = x.Clamp(points[i].x);
        points.erase(std::remove_if(points.begin() + static_cast<std::ptrdiff_t>(i) + 1, points.end(),
                                    [place](const EnvelopePoint& point) { return point.x <= place; }),
                     points.end());
    }
    Resize(Count());
    points.front().x = x.least;
    points.back().x = x.most;
}

bool EnvelopeCurve::Insert(int index, const QVENVELOPEPOINT& point) {
    if (Count() >= capacity || index <= 0 || index >= Count()) return false;
    if (point.x <= points[index - 1].x || point.x >= points[index].x) return false;
    points.insert(points.begin() + index, EnvelopePoint{point});
    if (start >= index) ++start;
    if (end >= index) ++end;
    return true;
}

bool EnvelopeCurve::Delete(int index) {
    if (index <= 0 || index >= Last() || points[index].isLocked || Count() <= leastCount) return false;
    points.erase(points.begin() + index);
    if (start > index) --start;
    if (end >= index) --end;
    if (end < start) start = end = None;
    return true;
}

void EnvelopeCurve::MovePoint(int index, QVENVELOPEPOINT to) {
    EnvelopePoint& point = points[index];
    if (point.yLimits) to.y = point.yLimits->Clamp(to.y);
    if (point.xLimits) to.x = point.xLimits->Clamp(to.x);
    const bool isEnd = index == 0 || index == Last();
    if (!isEnd) point.x = EnvelopeRange{points[index - 1].x + 1, points[index + 1].x - 1}.Clamp(to.x);
    point.y = to.y;
}

bool EnvelopeCurve::MoveSelection(LONG dx, LONG dy) {
    if (!HasSelection()) return false;
    const auto first = points.begin() + start, behind = points.begin() + end + 1;
    if (std::any_of(first, behind, [](const EnvelopePoint& point) { return point.isLocked; })) return false;
    if (start == 0 || end == Last()) dx = 0;
    for (auto point = first; point != behind; ++point) {
        dy = y.Clamp(std::int64_t{point->y} + dy) - point->y;
        if (dx) dx = EnvelopeRange{x.least + 1, End() - 1}.Clamp(std::int64_t{point->x} + dx) - point->x;
    }
    // It stops beside what stays.
    const auto stays = [this](const EnvelopePoint& point) {
        return point.isLocked || HasFixedCount() || Count() <= leastCount;
    };
    for (auto point = points.begin(); point != first; ++point)
        if (stays(*point)) dx = std::max(dx, point->x + 1 - first->x);
    for (auto point = behind; point != points.end(); ++point)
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
    return true;
}

void EnvelopeCurve::RemovePassed(LONG dx) {
    while (dx < 0 && start > 1 && points[start - 1].x >= points[start].x) {
        points.erase(points.begin() + start - 1);
        --start;
        --end;
    }
    while (dx > 0 && end + 1 < Last() && points[end + 1].x <= points[end].x) points.erase(points.begin() + end + 1);
}
