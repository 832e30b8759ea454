#pragma once

#include <algorithm>
#include <cstdint>
#include <optional>
#include <vector>

#include "kernel/controls/envelope.h"

struct EnvelopeRange {
    LONG least, most;

    /// Owners may set a least value above the most, if only until their next message.
    LONG Clamp(std::int64_t value) const {
        return static_cast<LONG>(std::max<std::int64_t>(std::min<std::int64_t>(value, most), least));
    }
    bool Contains(LONG value) const { return value >= least && value <= most; }

    // Along so many pixels.
    LONG PixelOf(LONG value, LONG length) const { return Share(std::int64_t{value} - least, length, Span()); }
    LONG ValueAt(LONG pixel, LONG length) const { return least + Share(pixel, Span(), length); }

private:
    std::int64_t Span() const { return std::int64_t{most} - least; }
    static LONG Share(std::int64_t part, std::int64_t of, std::int64_t whole) {
        return whole > 0 ? static_cast<LONG>(part * of / whole) : 0;
    }
};

struct EnvelopePoint : QVENVELOPEPOINT {
    bool isLocked = false;
    std::optional<EnvelopeRange> xLimits, yLimits;
};

/// The points of an Envelope, which of them are selected, and the rules by which they come, move and go. What is
/// refused changes nothing.
struct EnvelopeCurve {
    static constexpr int None = -1;

    std::vector<EnvelopePoint> points;
    int capacity = 2;
    int leastCount = 2;
    EnvelopeRange x{0, 100}, y{0, 100};
    bool hasMarker = false;  ///< which the curve ends at
    LONG marker = 100;
    int start = None, end = None;  ///< of the selection, both included

    int Count() const { return static_cast<int>(points.size()); }
    int Last() const { return Count() - 1; }
    bool HasFixedCount() const { return leastCount >= capacity; }
    bool HasSelection() const { return start >= 0 && end >= start && end < Count(); }
    bool IsSelected(int index) const { return HasSelection() && index >= start && index <= end; }

    /// A level line.
    void Reset();
    bool Set(int count, const QVENVELOPEPOINT* from);
    /// Points behind the marker go; the last one stands on it, as high as before.
    void EndAtMarker();
    /// Points that lie before the one on their left go.
    void Normalise();
    bool Insert(int index, const QVENVELOPEPOINT& point);
    bool Delete(int index);
    /// As far as limits and neighbours let it go. The ends of the curve keep their places.
    void MovePoint(int index, QVENVELOPEPOINT to);
    /// As far as range, limits and locked points let all of it go.
    bool MoveSelection(LONG dx, LONG dy);

private:
    LONG End() const { return hasMarker ? marker : x.most; }
    void Resize(int count);
    void RemovePassed(LONG dx);
};
