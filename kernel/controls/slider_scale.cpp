#include "kernel/controls/slider_scale.h"

#include <algorithm>
#include <span>

namespace {

struct CurvePoint {
    LONG value, place;
};
constexpr CurvePoint AudioCurve[] = {{0, 0},     {30, 250},  {60, 400},  {120, 500},
                                     {250, 600}, {400, 800}, {700, 950}, {1000, 1000}};
/// Each doubling takes as much room as the last one.
constexpr CurvePoint LogarithmicCurve[] = {{0, 0},         {20, 1000},     {40, 2000},     {80, 3000},
                                           {160, 4000},    {320, 5000},    {640, 6000},    {1280, 7000},
                                           {2560, 8000},   {5120, 9000},   {10240, 10000}, {20480, 11000},
                                           {40960, 12000}, {81920, 13000}, {163840, 14000}};

std::span<const CurvePoint> PointsOf(SliderScale::Curve curve) {
    if (curve == SliderScale::Curve::Logarithmic) return LogarithmicCurve;
    return AudioCurve;
}

/// From one side of the curve to the other. Beyond its end both are the same.
std::int64_t Follow(std::span<const CurvePoint> curve, std::int64_t at, LONG CurvePoint::*from, LONG CurvePoint::*to) {
    if (at < 0) return -Follow(curve, -at, from, to);
    const auto next =
        std::find_if(curve.begin() + 1, curve.end(), [&](const auto& point) { return at <= point.*from; });
    if (next == curve.end()) return at;
    const CurvePoint& last = *(next - 1);
    return last.*to + (at - last.*from) * (*next.*to - last.*to) / (*next.*from - last.*from);
}

}  // namespace

LONG HomeOf(const SliderRange& range, LONG middle) {
    if (range.minimum >= 0 || range.maximum < 0) return middle;
    return range.maximum ? 0 : range.minimum;
}

LONG StepSlider(int code, LONG position, const SliderRange& range, LONG line, LONG page, SliderStepping stepping) {
    const bool isControlHeld = GetKeyState(VK_CONTROL) < 0;
    const bool isRightward = stepping == SliderStepping::Rightward;
    std::int64_t pages = page ? page : std::max<std::int64_t>((range.Span() + 5) / 10, 1);
    if (isControlHeld) pages *= 10;
    const int up = isRightward ? -1 : 1;
    switch (code) {
        case SB_LINEUP:
            return range.Clamp(position + std::int64_t{up} * line);
        case SB_LINEDOWN:
            return range.Clamp(position - std::int64_t{up} * line);
        case SB_PAGEUP:
            return range.Clamp(position + up * pages);
        case SB_PAGEDOWN:
            return range.Clamp(position - up * pages);
        case SB_TOP: {
            const bool spansZero = range.minimum < 0 && range.maximum > 0;
            if (stepping == SliderStepping::UpwardWithZero && spansZero && !isControlHeld) return 0;
            return isRightward ? range.minimum : range.maximum;
        }
        case SB_BOTTOM:
            return isRightward ? range.maximum : range.minimum;
        default:
            return range.Clamp(position);
    }
}

SliderScale::SliderScale(const SliderRange& values, Curve curve) : range(values), curve_(curve) {
    if (curve == Curve::Straight) return;
    const auto place = [&](LONG value) {
        return Follow(PointsOf(curve), value, &CurvePoint::value, &CurvePoint::place);
    };
    span_ = std::max<std::int64_t>(place(range.maximum) - place(range.minimum), 1);
    offset_ = range.maximum - place(range.maximum) * range.Span() / span_;
}

LONG SliderScale::PlaceOf(LONG value) const {
    if (curve_ == Curve::Straight) return value;
    const std::int64_t place = Follow(PointsOf(curve_), value, &CurvePoint::value, &CurvePoint::place);
    return static_cast<LONG>(place * range.Span() / span_ + offset_);
}

LONG SliderScale::ValueAt(LONG place) const {
    if (curve_ == Curve::Straight) return place;
    if (range.Span() == 0) return range.minimum;
    const std::int64_t at = (place - offset_) * span_ / range.Span();
    return static_cast<LONG>(Follow(PointsOf(curve_), at, &CurvePoint::place, &CurvePoint::value));
}

/// Owners of a Fader may give it values outside of its range; they lie at its ends.
LONG SliderLine::PixelOf(const SliderScale& scale, LONG value) const {
    const std::int64_t span = scale.range.Span();
    const std::int64_t from = std::int64_t{scale.PlaceOf(scale.range.Clamp(value))} - scale.range.minimum;
    const LONG pixels = span ? static_cast<LONG>(from * length / span) : 0;
    return isVertical ? begin - pixels : begin + pixels;
}

LONG SliderLine::ValueAt(const SliderScale& scale, LONG pixel) const {
    const LONG pixels = isVertical ? begin - pixel : pixel - begin;
    if (length < 2 || pixels < 0) return scale.range.minimum;
    if (pixels > length) return scale.range.maximum;
    return scale.ValueAt(static_cast<LONG>(scale.range.minimum + pixels * scale.range.Span() / length));
}
