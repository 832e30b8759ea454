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
    labelWidth_ = (isVertical_ ? label.cx : label.cy) + (count_ > 1 && style_ & QVMES_SCALEEACH ? 9 : 7);
    const SIZE text = TextSize(WidestText());
    boxWidth_ = (isVertical_ ? text.cx : text.cy) + (style_ & QVMES_WIDEGAPS ? 5 : 2);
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
    const auto count = static_cast<LONG>(count_);
    if (!(style_ & QVMES_LABELSBETWEEN)) return (TextSize(WidestText()).cx + (style_ & QVMES_WIDEGAPS ? 5 : 2)) * count;
    const LONG bar = (isVertical_ ? 9 * digit_.cx / 5 : 9 * digit_.cy / 11) + 2 * Frame();
    return std::max(boxWidth_, bar) + (labelWidth_ + bar) * std::max<LONG>(count - 1, 0);
}

LONG tQVMETER::Gap() const {
    if (count_ < 2) return 0;
    if (style_ & QVMES_LABELSBETWEEN) return labelWidth_;
    if (!(style_ & QVMES_GAPS)) return 0;
    return style_ & QVMES_WIDEGAPS ? 5 : 2;
}

/// Texts one above the other need their height.
bool tQVMETER::SharesBox() const {
    if (style_ & QVMES_SHAREDBOX) return true;
    const bool isStacked = !isVertical_ && !(style_ & QVMES_LABELSBETWEEN) && style_ & QVMES_PEAKTEXT;
    return isStacked && Across() < digit_.cy * static_cast<LONG>(count_);
}

std::vector<MeterBar> tQVMETER::Bars() const {
    std::vector<MeterBar> bars;
    const auto count = static_cast<LONG>(count_);
    const LONG gap = Gap(), room = Across() - gap * (count - 1);
    if (style_ & QVMES_LABELSBETWEEN && count > 1 && room <= boxWidth_ * count) {
        // The boxes are wider than their bars, and reach over the labels.
        const LONG width = std::max<LONG>((room - boxWidth_) / (count - 1), 1);
        LONG from = std::max<LONG>((Across() - (width + gap) * (count - 1) - width) / 2, 0);
        for (LONG i = 0; i < count; ++i, from += width + gap) bars.push_back({from, from + width});
        return bars;
    }
    for (LONG i = 0; i < count; ++i) {
        const LONG from = room * i / count + gap * i;
        bars.push_back({from, std::max(room * (i + 1) / count + gap * i, from + 1)});
    }
    return bars;
}

MeterBar tQVMETER::PictureOf(const MeterBar& bar) const {
    return style_ & (QVMES_SCALEEACH | QVMES_LABELSBETWEEN) ? bar : MeterBar{0, Across()};
}

RECT tQVMETER::AreaOf(const MeterBar& bar) const {
    if (isVertical_) return {area_.left + bar.from, area_.top + boxLength_, area_.left + bar.to, area_.bottom};
    return {area_.left, area_.top + bar.from, area_.right - boxLength_, area_.top + bar.to};
}

RECT tQVMETER::Slice(const MeterBar& picture, LONG from, LONG to) const {
    RECT slice = AreaOf(picture);
    InflateRect(&slice, -Frame(), -Frame());
    if (isVertical_) return {slice.left, slice.top + from, slice.right, slice.top + to};
    return {slice.right - to, slice.top, slice.right - from, slice.bottom};
}

RECT tQVMETER::BoxOf(const MeterBar& bar) const {
    const LONG more = style_ & QVMES_LABELSBETWEEN ? std::max<LONG>((boxWidth_ - (bar.to - bar.from)) / 2, 0) : 0;
    const LONG from = std::max<LONG>(bar.from - more, 0), to = std::min(bar.to + more, Across());
    if (isVertical_) return {area_.left + from, area_.top, area_.left + to, area_.top + boxLength_ - 1};
    return {area_.right - boxLength_ + 1, area_.top + from, area_.right, area_.top + to};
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

void tQVMETER::DrawZones(HDC dc, const MeterBar& picture, bool isLit) const {
    const bool isBlended = (style_ & QVMES_GRADIENT) != 0, isReverse = (style_ & QVMES_REVERSE) != 0;
    std::span<const QVMETERCOLOUR> colours = isBlended ? std::span<const QVMETERCOLOUR>(Blended) : Plain;
    if (colourCounts_[isBlended] > 1) colours = {colours_[isBlended], colourCounts_[isBlended]};
    const auto colourOf = [&](std::size_t i) { return isLit ? colours[i].lit : colours[i].unlit; };
    LONG from = 0;
    for (std::size_t i = 0; i + isBlended < colours.size() && from < scale_.visible; ++i) {
        const LONG boundary = scale_.length - scale_.PositionOf(colours[i].threshold);
        const LONG to = isReverse ? scale_.visible : std::clamp(boundary, from, scale_.visible);
        if (!isBlended) FillColour(dc, Slice(picture, from, to), colourOf(i));
        for (LONG at = from; isBlended && at < to; ++at)
            FillColour(dc, Slice(picture, at, at + 1), Mix(colourOf(i), colourOf(i + 1), at - from, to - from));
        from = to;
    }
}

bool tQVMETER::HasTicksOnBothSides(LONG width) const {
    if (style_ & QVMES_LABELSBETWEEN) return (style_ & QVMES_SCALEEACH) != 0;
    if (!(style_ & QVMES_SCALEEACH) && Gap()) return true;
    return !isVertical_ && width >= digit_.cy + 2 * Frame() + 4;
}

void tQVMETER::DrawTicks(HDC dc, const MeterBar& picture, COLORREF colour) const {
    const bool isFirst = (style_ & QVMES_SCALEFIRST) != 0, isBetween = (style_ & QVMES_LABELSBETWEEN) != 0;
    const LONG width = picture.to - picture.from;
    const bool hasRoom = isVertical_ ? width > 2 * digit_.cx + 5 : width > digit_.cy + 4;
    const HGDIOBJ font = SelectObject(dc, QvGetUIFont(MeterFont));
    SetTextColor(dc, colour);
    SetBkMode(dc, TRANSPARENT);
    for (const MeterTick& tick : TicksOf(scale_, isVertical_ ? digit_.cy : 3 * digit_.cx)) {
        const LONG at = scale_.length - tick.position;
        if (at < 0 || at >= scale_.visible) continue;
        const RECT row = Slice(picture, at, at + 1);
        const LONG length = tick.hasLabel ? 3 : 2;
        const auto mark = [&](bool isNear) {  // to the left or the top
            RECT place = row;
            if (isVertical_)
                (isNear ? place.right : place.left) = isNear ? place.left + length : place.right - length;
            else
                (isNear ? place.bottom : place.top) = isNear ? place.top + length : place.bottom - length;
            FillColour(dc, place, colour);
        };
        mark(isFirst == isVertical_);
        if (HasTicksOnBothSides(width)) mark(isFirst != isVertical_);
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

void tQVMETER::DrawFrame(HDC dc, const MeterBar& picture) const {
    const RECT edge = AreaOf(picture);
    FrameRect(dc, &edge, QvGetUIBrush(COLOR_BTNSHADOW));
}

void tQVMETER::DrawBar(HDC dc, const MeterBar& bar, const MeterChannel& channel) const {
    const LONG level = std::clamp<LONG>(scale_.length - channel.position, 0, scale_.visible);
    const bool isReverse = (style_ & QVMES_REVERSE) != 0;
    const bool hasTicks = style_ & QVMES_LABELS && style_ & QVMES_DECIBELS && !(style_ & QVMES_LABELSBETWEEN);
    const MeterBar picture = PictureOf(bar);
    const int saved = SaveDC(dc);
    const RECT area = AreaOf(bar);
    IntersectClipRect(dc, area.left, area.top, area.right, area.bottom);
    const auto drawPart = [&](LONG from, LONG to, bool isLit) {
        if (from < 0 || from >= to) return;
        const RECT part = Slice(picture, from, std::min(to, scale_.visible));
        const int whole = SaveDC(dc);
        IntersectClipRect(dc, part.left, part.top, part.right, part.bottom);
        DrawZones(dc, picture, isLit);
        if (hasTicks) DrawTicks(dc, picture, isLit ? RGB(0, 0, 0) : RGB(255, 255, 255));
        RestoreDC(dc, whole);
    };
    drawPart(0, level, isReverse);
    drawPart(level, scale_.visible, !isReverse);
    if (level > 0 && level < scale_.visible) FillColour(dc, Slice(picture, level, level + 1), RGB(0, 0, 0));
    const LONG peak = scale_.length - channel.peakMark, valley = scale_.length - channel.valleyMark;
    if (channel.peakMark > channel.position) drawPart(peak, peak + 1, true);
    if (channel.valleyMark < channel.position) drawPart(valley, valley + 1, false);
    RestoreDC(dc, saved);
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
    const bool sharesBox = SharesBox() && style_ & QVMES_PEAKTEXT;  // each channel has a lamp of its own
    LONG maximum = 0;
    for (std::size_t i = 0; i < bars.size(); ++i) {
        const MeterChannel& channel = channels_[i];
        maximum = std::max(maximum, channel.maximum);
        if (isBlank_)
            DrawFrame(dc, bars[i]);
        else
            DrawBar(dc, bars[i], channel);
        if (Frame() && !isBlank_) DrawFrame(dc, PictureOf(bars[i]));
        if (boxLength_ && !sharesBox) DrawBox(dc, BoxOf(bars[i]), channel.maximum);
        if (style_ & QVMES_LABELSBETWEEN && style_ & QVMES_LABELS && style_ & QVMES_DECIBELS && i + 1 < bars.size())
            DrawTicks(dc, {bars[i].to, bars[i + 1].from}, GetSysColor(COLOR_BTNTEXT));
    }
    if (boxLength_ && sharesBox && !bars.empty()) DrawBox(dc, BoxOf({0, Across()}), maximum);
}
