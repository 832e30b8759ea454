#include <algorithm>
#include <span>

#include "kernel/controls/meter_record.h"
#include "kernel/ui/ui_resources.h"
#include "platform/base/clock.h"

namespace {

constexpr DWORD HoldMilliseconds = 700;
constexpr UINT MeterFont = QVFONT_SMALL;
constexpr LONG LampLength = 6;

// From full scale down: each colour lasts until its threshold.
constexpr QVMETERCOLOUR Plain[] = {{0.70794576f, RGB(255, 0, 0), RGB(128, 0, 0)},
                                   {0.5f, RGB(255, 255, 0), RGB(128, 128, 0)},
                                   {0, RGB(0, 255, 0), RGB(0, 128, 0)}};
// The same, blended from one into the next.
constexpr QVMETERCOLOUR Blended[] = {{0.5f, RGB(255, 35, 0), RGB(111, 93, 91)},
                                     {0.1f, RGB(254, 252, 0), RGB(169, 170, 152)},
                                     {0, RGB(0, 255, 85), RGB(118, 140, 128)},
                                     {0, RGB(0, 255, 85), RGB(118, 140, 128)}};

void FillColour(HDC dc, const RECT& area, COLORREF colour) {
    const HBRUSH brush = CreateSolidBrush(colour);
    FillRect(dc, &area, brush);
    DeleteObject(brush);
}

COLORREF Mix(COLORREF from, COLORREF to, LONG at, LONG length) {
    const auto channel = [=](int a, int b) { return static_cast<DWORD>(a + (b - a) * at / length); };
    return RGB(channel(GetRValue(from), GetRValue(to)), channel(GetGValue(from), GetGValue(to)),
               channel(GetBValue(from), GetBValue(to)));
}

SIZE TextSize(const std::string& text) {
    SIZE size{};
    QvGetTextExtent(QvGetUIFont(MeterFont), text.c_str(), static_cast<int>(text.size()), &size);
    return size;
}

}  // namespace

// ---- Places

void tQVMETER::Measure() {
    digit_ = TextSize("0");
    const SIZE widest = TextSize(" -00.0");
    const SIZE label = TextSize(scale_.shown <= 32768 ? "90" : "138");
    labelWidth_ = (isVertical_ ? label.cx : label.cy) + 9;
    const LONG along = isVertical_ ? area_.bottom - area_.top : area_.right - area_.left;
    boxLength_ = 0;
    if (style_ & QVMES_PEAKBOX) {
        const LONG wanted = !(style_ & QVMES_PEAKTEXT) ? LampLength : (isVertical_ ? widest.cy : widest.cx) + 2;
        const bool mayTakeMost = isVertical_ && style_ & QVMES_WHOLEBOX;
        if (mayTakeMost || wanted <= along / 2) boxLength_ = std::min(wanted, along);
    }
    scale_.isLogarithmic = (style_ & QVMES_DECIBELS) != 0;
    scale_.Fit(along - boxLength_ - 2 * Frame());
}

LONG tQVMETER::SizeAcross() const {
    const SIZE widest = TextSize(WidestText());
    const LONG margin = style_ & QVMES_WIDEGAPS ? 5 : 2;
    const auto count = static_cast<LONG>(count_);
    const LONG box = (isVertical_ ? widest.cx : widest.cy) + margin;
    if (!(style_ & QVMES_LABELSBETWEEN)) return (widest.cx + margin) * count;
    const LONG bar = (isVertical_ ? 9 * digit_.cx / 5 : 9 * digit_.cy / 11) + 2 * Frame();
    return std::max(box, bar) + (labelWidth_ + bar) * std::max<LONG>(count - 1, 0);
}

std::vector<MeterBar> tQVMETER::Bars() const {
    std::vector<MeterBar> bars;
    const auto count = static_cast<LONG>(count_);
    const LONG gap = count < 2                      ? 0
                     : style_ & QVMES_LABELSBETWEEN ? labelWidth_
                     : !(style_ & QVMES_GAPS)       ? 0
                     : style_ & QVMES_WIDEGAPS      ? 5
                                                    : 2;
    const LONG room = Across() - gap * (count - 1);
    for (LONG i = 0; i < count; ++i) {
        const LONG from = room * i / count + gap * i;
        bars.push_back({from, std::max(room * (i + 1) / count + gap * i, from + 1)});
    }
    return bars;
}

RECT tQVMETER::Slice(const MeterBar& bar, LONG from, LONG to) const {
    if (isVertical_) {
        const LONG top = area_.top + boxLength_ + Frame();
        return {area_.left + bar.from + Frame(), top + from, area_.left + bar.to - Frame(), top + to};
    }
    const LONG right = area_.right - boxLength_ - Frame();
    return {right - to, area_.top + bar.from + Frame(), right - from, area_.top + bar.to - Frame()};
}

RECT tQVMETER::BoxOf(const MeterBar& bar) const {
    if (isVertical_) return {area_.left + bar.from, area_.top, area_.left + bar.to, area_.top + boxLength_ - 1};
    return {area_.right - boxLength_ + 1, area_.top + bar.from, area_.right, area_.top + bar.to};
}

// ---- Levels

/// Marks stay for a while where the level has been, and then fall to it.
void tQVMETER::Follow() {
    const DWORD now = GetTickCount();
    for (std::size_t i = 0; i < count_; ++i) {
        MeterChannel& channel = channels_[i];
        if (now - channel.peakTime > HoldMilliseconds || channel.level >= channel.peak) {
            channel.peak = channel.level;
            channel.peakTime = now;
            channel.peakMark = -1;
        }
        if (now - channel.valleyTime > HoldMilliseconds || channel.level <= channel.valley) {
            channel.valley = channel.level;
            channel.valleyTime = now;
            channel.valleyMark = scale_.length + 1;
        }
        const bool isLeast = !isFloat_ && channel.level == 1 && scale_.isLogarithmic;
        channel.position = isLeast ? 3 : scale_.PositionOf(AmplitudeOf(channel.level));
        if (style_ & QVMES_HOLDPEAKS) channel.peakMark = std::max(channel.peakMark, channel.position);
        if (style_ & QVMES_HOLDVALLEYS) channel.valleyMark = std::min(channel.valleyMark, channel.position);
    }
}

// ---- Painting

void tQVMETER::DrawZones(HDC dc, const MeterBar& bar, bool isLit) const {
    const bool isBlended = (style_ & QVMES_GRADIENT) != 0, isReverse = (style_ & QVMES_REVERSE) != 0;
    std::span<const QVMETERCOLOUR> colours = isBlended ? std::span<const QVMETERCOLOUR>(Blended) : Plain;
    if (colourCounts_[isBlended] > 1) colours = {colours_[isBlended], colourCounts_[isBlended]};
    const auto colourOf = [&](std::size_t i) { return isLit ? colours[i].lit : colours[i].unlit; };
    LONG from = 0;
    for (std::size_t i = 0; i + isBlended < colours.size() && from < scale_.visible; ++i) {
        const LONG boundary = scale_.length - scale_.PositionOf(colours[i].threshold);
        const LONG to = isReverse ? scale_.visible : std::clamp(boundary, from, scale_.visible);
        if (!isBlended) FillColour(dc, Slice(bar, from, to), colourOf(i));
        for (LONG at = from; isBlended && at < to; ++at)
            FillColour(dc, Slice(bar, at, at + 1), Mix(colourOf(i), colourOf(i + 1), at - from, to - from));
        from = to;
    }
}

void tQVMETER::DrawTicks(HDC dc, const MeterBar& bar, COLORREF colour) const {
    const bool isFirst = (style_ & QVMES_SCALEFIRST) != 0, isBetween = (style_ & QVMES_LABELSBETWEEN) != 0;
    const LONG width = bar.to - bar.from;
    const bool hasRoom = isVertical_ ? width > 2 * digit_.cx + 5 : width > digit_.cy + 4;
    const HGDIOBJ font = SelectObject(dc, QvGetUIFont(MeterFont));
    SetTextColor(dc, colour);
    SetBkMode(dc, TRANSPARENT);
    for (const MeterTick& tick : TicksOf(scale_, isVertical_ ? digit_.cy : 3 * digit_.cx)) {
        const LONG at = scale_.length - tick.position;
        if (at < 0 || at >= scale_.visible) continue;
        const RECT row = Slice(bar, at, at + 1);
        RECT mark = row;
        const LONG length = tick.hasLabel ? 3 : 2;
        if (isVertical_)
            (isFirst ? mark.right : mark.left) = isFirst ? mark.left + length : mark.right - length;
        else
            (isFirst ? mark.top : mark.bottom) = isFirst ? mark.bottom - length : mark.top + length;
        FillColour(dc, mark, colour);
        if (!tick.hasLabel || !hasRoom) continue;
        const std::string text = std::to_string(tick.decibels);
        const LONG half = isVertical_ ? digit_.cy / 2 : static_cast<LONG>(text.size()) * digit_.cx;
        if (at < half || at + half > scale_.visible) continue;
        if (isVertical_) {
            SetTextAlign(dc, (isBetween ? TA_CENTER : isFirst ? TA_LEFT : TA_RIGHT) | TA_TOP);
            const LONG x = isBetween ? (row.left + row.right) / 2 : isFirst ? row.left + 4 : row.right - 4;
            TextOut(dc, x, row.top - digit_.cy / 2, text.c_str(), static_cast<int>(text.size()));
        } else {
            SetTextAlign(dc, TA_CENTER | TA_TOP);
            TextOut(dc, row.left, isFirst ? row.bottom - digit_.cy - 2 : row.top + 3, text.c_str(),
                    static_cast<int>(text.size()));
        }
    }
    SetTextAlign(dc, TA_LEFT | TA_TOP);
    SelectObject(dc, font);
}

void tQVMETER::DrawBar(HDC dc, const MeterBar& bar, const MeterChannel& channel) const {
    const LONG level = std::clamp<LONG>(scale_.length - channel.position, 0, scale_.visible);
    const bool isReverse = (style_ & QVMES_REVERSE) != 0;
    const bool hasTicks = style_ & QVMES_LABELS && style_ & QVMES_DECIBELS && !(style_ & QVMES_LABELSBETWEEN);
    const auto drawPart = [&](LONG from, LONG to, bool isLit) {
        if (from < 0 || from >= to) return;
        const RECT part = Slice(bar, from, std::min(to, scale_.visible));
        const int saved = SaveDC(dc);
        IntersectClipRect(dc, part.left, part.top, part.right, part.bottom);
        DrawZones(dc, bar, isLit);
        if (hasTicks) DrawTicks(dc, bar, isLit ? RGB(0, 0, 0) : RGB(255, 255, 255));
        RestoreDC(dc, saved);
    };
    drawPart(0, level, isReverse);
    drawPart(level, scale_.visible, !isReverse);
    if (level > 0 && level < scale_.visible) FillColour(dc, Slice(bar, level, level + 1), RGB(0, 0, 0));
    const LONG peak = scale_.length - channel.peakMark, valley = scale_.length - channel.valleyMark;
    if (channel.peakMark > channel.position) drawPart(peak, peak + 1, true);
    if (channel.valleyMark < channel.position) drawPart(valley, valley + 1, false);
}

void tQVMETER::DrawBox(HDC dc, const RECT& box, LONG maximum) const {
    const bool isClip = !(style_ & QVMES_REVERSE) && IsClip(maximum);
    if (!(style_ & QVMES_PEAKTEXT)) {
        FillColour(dc, box, isClip ? Plain[0].lit : Plain[0].unlit);
        return;
    }
    if (isClip) FillColour(dc, box, RGB(255, 0, 0));
    const std::string text = PeakText(maximum, box.right - box.left);
    const HGDIOBJ font = SelectObject(dc, QvGetUIFont(MeterFont));
    SetTextColor(dc, isClip ? RGB(255, 255, 255) : GetSysColor(COLOR_WINDOWTEXT));
    SetBkMode(dc, TRANSPARENT);
    RECT place = box;
    DrawText(dc, text.c_str(), static_cast<int>(text.size()), &place, DT_SINGLELINE | DT_CENTER | DT_VCENTER);
    SelectObject(dc, font);
}

void tQVMETER::Draw(HDC dc, QVMETERGROUND ground, void* userData) {
    if (IsRectEmpty(&area_)) return;
    if (ground)
        ground(this, dc, &area_, 1, userData);
    else
        FillRect(dc, &area_, QvGetUIBrush(COLOR_BTNFACE));
    Follow();
    const std::vector<MeterBar> bars = Bars();
    LONG maximum = 0;
    for (std::size_t i = 0; i < bars.size(); ++i) {
        const MeterChannel& channel = channels_[i];
        maximum = std::max(maximum, channel.maximum);
        RECT edge = Slice(bars[i], 0, scale_.visible);
        InflateRect(&edge, 1, 1);
        if (Frame() || isBlank_) FrameRect(dc, &edge, QvGetUIBrush(COLOR_BTNSHADOW));
        if (!isBlank_) DrawBar(dc, bars[i], channel);
        if (boxLength_ && !(style_ & QVMES_SHAREDBOX)) DrawBox(dc, BoxOf(bars[i]), channel.maximum);
        if (style_ & QVMES_LABELSBETWEEN && style_ & QVMES_LABELS && style_ & QVMES_DECIBELS && i + 1 < bars.size())
            DrawTicks(dc, {bars[i].to, bars[i + 1].from}, GetSysColor(COLOR_BTNTEXT));
    }
    if (boxLength_ && style_ & QVMES_SHAREDBOX && !bars.empty()) DrawBox(dc, BoxOf({0, Across()}), maximum);
}
