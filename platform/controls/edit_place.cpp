/*
 * Turns places in the text into pixels and back, breaks and scrolls the lines, and paints them
 * with the edge. The measuring starts from TextArea, the client less its margins, and from lines_,
 * which BreakLines has to bring up to date with the text before any line is looked up. ScrollTo
 * sets firstLine_ and offset_, which LeftOf and CornerOf subtract, so pointer, caret and picture
 * agree on one scroll position. Reveal and Turn choose a target and leave the limits to ScrollTo.
 */
#include <algorithm>
#include <utility>

#include "platform/controls/edit_window.h"
#include "platform/screen/control_faces.h"
#include "platform/window/core.h"
#include "platform/window/frame.h"

// Where the edit's text lies, and how it is painted.

namespace {

constexpr int MarginX = 5, MarginY = 2;
constexpr int ClipMargin = 2;  ///< text that runs on ends this near to the edge
constexpr int CaretWidth = 1;

}  // namespace

// ---- Place

RECT Edit::TextArea() const {
    RECT area = Client();
    InflateRect(&area, -MarginX, 0);
    // A caret behind the last character needs a column of its own. A client 100 wide gives 5 to
    // 94. One 6 wide would give 5 to 0, so max pulls the right edge back to 5 and the width is
    // never negative.
    area.right = std::max(area.right - CaretWidth, area.left);
    const int height = LineHeight();
    // A single line is centred: in a client 24 high, a line of 16 starts at 4. When the line is
    // higher than the client, it starts at the top and loses its lower part.
    if (IsMultiline())
        area.top += MarginY;
    else
        area.top += std::max<LONG>((area.bottom - height) / 2, 0);
    return area;
}

// Counts whole lines, and at least one even in a window too low for it. Reveal relies on that:
// with 0 the lower bound of its clamp would lie above the upper one.
int Edit::LinesInView() const {
    const RECT area = TextArea();
    return std::max<int>((area.bottom - area.top) / std::max(LineHeight(), 1), 1);
}

void Edit::BreakLines(std::size_t changed) {
    if (!IsMultiline()) {
        lines_.Join(text_.Text());
        return;
    }
    const RECT area = TextArea();
    // A width of 0 means that lines aren't wrapped, so a wrapping edit without any room passes 1
    // instead.
    const int width = Wraps() ? std::max<int>(area.right - area.left, 1) : 0;
    lines_.Break(text_.Text(), width, LineRuler(FontContext(window_, font_)), changed);
    // The bar takes its place from the text, which is then broken anew.
    const SCROLLINFO information{.cbSize = sizeof information,
                                 .fMask = SIF_RANGE | SIF_PAGE,
                                 .nMax = lines_.Count() - 1,
                                 .nPage = static_cast<UINT>(LinesInView())};
    // The range includes both ends, so 10 lines run from 0 to 9.
    if (hasBar_) SetScrollInfo(window_, SB_VERT, &information, TRUE);
}

int Edit::LeftOf(const EditLine& line, const LineRuler& ruler) const {
    const RECT area = TextArea();
    const int rest = area.right - area.left - ruler.WidthOf(Line(line));
    if (rest <= 0) return area.left - offset_;
    const DWORD style = Style();
    return area.left + (style & ES_RIGHT ? rest : style & ES_CENTER ? rest / 2 : 0) - offset_;
}

// The view points into text_ and is void once the text changes. A line left over from a longer
// text could start beyond the end, where substr throws.
std::string_view Edit::Line(const EditLine& line) const {
    return std::string_view(text_.Text()).substr(line.start, line.end - line.start);
}

POINT Edit::CornerOf(std::size_t place, const LineRuler& ruler) const {
    const int index = lines_.LineOf(place);
    const EditLine& line = lines_[index];
    const int x = LeftOf(line, ruler) + ruler.CaretAt(Line(line), place - line.start);
    // Lines above the first visible one get a y above the text area.
    return {x, TextArea().top + (index - firstLine_) * ruler.Height()};
}

std::size_t Edit::PlaceAt(POINT point) const {
    const FontContext dc(window_, font_);
    const LineRuler ruler(dc);
    const LONG down = point.y - TextArea().top;
    // Division rounds towards zero, so a point 3 pixels above the text would land in row 0. The
    // fixed -1 makes it the line above, which lets a drag out of the top reach hidden lines.
    const int row = static_cast<int>(down >= 0 ? down / ruler.Height() : -1);
    // A single line takes the point whatever its height. Otherwise points above or below the text
    // go to the first or last line.
    const int index = std::clamp(IsMultiline() ? firstLine_ + row : 0, 0, lines_.Count() - 1);
    const EditLine& line = lines_[index];
    const std::size_t place = line.start + ruler.Nearest(Line(line), point.x - LeftOf(line, ruler));
    return std::min(place, EndOfLine(index));
}

/// On its farther half, the nearest place lies behind it already.
std::size_t Edit::CharacterAt(POINT point) const {
    const std::size_t place = PlaceAt(point);
    const FontContext dc(window_, font_);
    const LineRuler ruler(dc);
    const EditLine& line = lines_[lines_.LineOf(place)];
    // At the start of a line the character before belongs to the line above. The bound makes the
    // range empty there, and the place itself is returned.
    const std::size_t before = std::max(text_.Before(place), line.start);
    const LONG x = point.x - LeftOf(line, ruler);
    // With characters 10 wide, x = 7 is nearest to place 1, but lies in the stretch from 0 to 10,
    // so the answer is 0. At x = 13 the nearest place is 1 as well, and 1 is right.
    const auto stretches = ruler.Stretches(Line(line), before - line.start, place - line.start);
    const bool isOnIt =
        std::ranges::any_of(stretches, [&](auto edges) { return x >= edges.first && x < edges.second; });
    return isOnIt ? before : place;
}

std::optional<std::size_t> Edit::PlaceBeside(bool isLeft) const {
    const FontContext dc(window_, font_);
    const EditLine& line = lines_[lines_.LineOf(text_.Caret())];
    // The ruler counts from the start of the line, hence the subtraction here and the addition
    // below.
    const auto place = LineRuler(dc).Beside(Line(line), text_.Caret() - line.start, isLeft);
    return place ? std::optional(line.start + *place) : std::nullopt;
}

/// Keeps to the column in which the first of these steps began. Nothing in a text of one line.
std::optional<std::size_t> Edit::PlaceLinesAway(int lines) {
    if (!IsMultiline()) return std::nullopt;
    const FontContext dc(window_, font_);
    const LineRuler ruler(dc);
    // Set by the first step and kept by the later ones: from x = 200 through a short line, the
    // caret comes back to 200 in the next long one. Nothing here clears it, so whatever else moves
    // the caret has to.
    if (!columnX_) columnX_ = CornerOf(text_.Caret(), ruler).x;
    // A step beyond the first or last line stops at that line.
    const int index = std::clamp(lines_.LineOf(text_.Caret()) + lines, 0, lines_.Count() - 1);
    const EditLine& line = lines_[index];
    return std::min(line.start + ruler.Nearest(Line(line), *columnX_ - LeftOf(line, ruler)), EndOfLine(index));
}

int Edit::HiddenWidth() const {
    const FontContext dc(window_, font_);
    const RECT area = TextArea();
    const int width = LineRuler(dc).WidthOf(Line(lines_[lines_.LineOf(text_.Caret())]));
    return std::max<int>(width - (area.right - area.left), 0);
}

/// No room is left empty.
void Edit::ScrollTo(int firstLine, int offset) {
    // With 20 lines and room for 6, the first line is 14 at most. When they all fit, it is 0.
    firstLine = std::clamp(firstLine, 0, std::max(lines_.Count() - LinesInView(), 0));
    // The limit depends on the line with the caret, so the caret must have been moved before this
    // is called.
    offset = std::clamp(offset, 0, HiddenWidth());
    if (firstLine != firstLine_ || offset != offset_) Redraw();
    firstLine_ = firstLine;
    offset_ = offset;
    if (hasBar_) SetScrollPos(window_, SB_VERT, firstLine_, TRUE);
    // Comes last because the caret's position is worked out from the two values just stored.
    PlaceCaret();
}

/// A little of what stands before the caret comes into view with it.
void Edit::Reveal() {
    const FontContext dc(window_, font_);
    const LineRuler ruler(dc);
    const std::size_t caret = text_.Caret();
    const int index = lines_.LineOf(caret);
    const int firstLine = std::clamp(firstLine_, index - LinesInView() + 1, index);
    if (Wraps()) {
        ScrollTo(firstLine, 0);
        return;
    }
    const RECT area = TextArea();
    const int room = area.right - area.left;
    const EditLine& line = lines_[index];
    // Counted from the start of the line, like offset_, and not from the window's edge.
    const int x = ruler.CaretAt(Line(line), caret - line.start);
    int offset = offset_;
    // With x = 100, offset 150 and room 80, the offset becomes 80, so 20 pixels before the caret
    // show. A result below 0 is put right in ScrollTo.
    if (x < offset) offset = x - room / 4;
    // The caret comes to the right edge: x = 300 in a room of 89 gives 211.
    if (x > offset + room) offset = x - room;
    ScrollTo(firstLine, offset);
}

bool Edit::Turn(int wheelDelta) {
    const int page = LinesInView();
    if (lines_.Count() <= page) return false;
    // Subtracted, since a positive turn leads towards the first line.
    ScrollTo(firstLine_ - wheel_.Take(wheelDelta) * LinesPerNotch(page), offset_);
    return true;
}

// A new caret is hidden until ShowCaret, so it is put in its place first and doesn't flash up
// elsewhere.
void Edit::ShowOwnCaret() const {
    CreateCaret(window_, nullptr, CaretWidth, LineHeight());
    PlaceCaret();
    ShowCaret(window_);
}

void Edit::PlaceCaret() const {
    // Windows of a thread share one caret. Without the focus, this would move somebody else's.
    if (!HasFocus()) return;
    const FontContext dc(window_, font_);
    const POINT place = CornerOf(text_.Caret(), LineRuler(dc));
    SetCaretPos(place.x, place.y);
}

// ---- Painting

void Edit::RedrawAll() const { RedrawWindow(window_, nullptr, nullptr, RDW_INVALIDATE | RDW_FRAME); }

void Edit::Paint() const {
    PAINTSTRUCT paint;
    const HDC dc = BeginPaint(window_, &paint);
    RECT client = Client();
    // Asked before any text is drawn, since the answer to this message may set the colours in dc
    // as well as name the brush.
    FillRect(dc, &client, AskFieldColours(WM_CTLCOLOREDIT, dc, !IsReadOnly()));
    SetBkMode(dc, TRANSPARENT);
    const HGDIOBJ font = SelectObject(dc, font_);
    // Set after the fill, so that the margins get their background too. In a client 100 wide, text
    // shows in columns 2 to 97.
    IntersectClipRect(dc, ClipMargin, 0, client.right - ClipMargin, client.bottom);
    const LineRuler ruler(dc);
    // A line of which only a part has room isn't shown.
    const int end = std::min(lines_.Count(), firstLine_ + LinesInView());
    for (int i = firstLine_, y = TextArea().top; i < end; ++i, y += ruler.Height()) PaintLine(dc, ruler, lines_[i], y);
    // The font is not the dc's own and must not stay selected when painting ends.
    SelectObject(dc, font);
    EndPaint(window_, &paint);
}

void Edit::PaintLine(HDC dc, const LineRuler& ruler, const EditLine& line, int y) const {
    const std::string_view text = Line(line);
    const int left = LeftOf(line, ruler);
    ruler.Draw(left, y, text);
    // The part of the selection that lies in this line: 3 to 20 in a line from 10 to 30 gives 10
    // to 20. For a line outside the selection first isn't below last, and nothing is highlighted.
    const std::size_t first = std::max(text_.SelectionStart(), line.start),
                      last = std::min(text_.SelectionEnd(), line.end);
    if (first >= last || !HasFocus()) return;
    // Where writing directions mix, one run of bytes may cover several separate stretches.
    for (const auto& [from, to] : ruler.Stretches(text, first - line.start, last - line.start)) {
        // Brings back colour and clipping afterwards. Otherwise the next stretch would be cut to
        // this one and vanish.
        const int saved = SaveDC(dc);
        const RECT selected{left + from, y, left + to, y + ruler.Height()};
        FillRect(dc, &selected, GetSysColorBrush(COLOR_HIGHLIGHT));
        IntersectClipRect(dc, selected.left, selected.top, selected.right, selected.bottom);
        SetTextColor(dc, GetSysColor(COLOR_HIGHLIGHTTEXT));
        // The whole line is drawn again under the clip, not just the selected bytes, so the
        // letters keep their shape and position.
        ruler.Draw(left, y, text);
        RestoreDC(dc, saved);
    }
}

/// The soft edge of a field. An edit over a cell or a name has a plain one.
void Edit::PaintFrame(HRGN region) const {
    const Window& record = *FindWindowRecord(window_);
    // A window dc counts from the window's corner, so the frame is moved to 0, 0.
    const RECT frame{0, 0, record.frame.right - record.frame.left, record.frame.bottom - record.frame.top};
    RECT inside = LayOutFrame(record).edge;
    InflateRect(&inside, -EdgeWidth(record.exStyle), -EdgeWidth(record.exStyle));
    // The inside begins at the very edge: there is no border to paint.
    if (inside.left == 0) return;
    const HDC dc = GetDCEx(window_, region, DCX_WINDOW | DCX_INTERSECTRGN);
    // Keeps the fills below off everything within the border.
    ExcludeClipRect(dc, inside.left, inside.top, inside.right, inside.bottom);
    if (inside.left == 1) {
        FrameRect(dc, &frame, GetSysColorBrush(HasFocus() ? COLOR_HIGHLIGHT : COLOR_BTNSHADOW));
    } else {
        FillBehind(dc, frame);
        // Called for the background colour it leaves in dc, which GetBkColor reads in the next
        // line. The brush isn't needed.
        AskFieldColours(WM_CTLCOLOREDIT, dc, !IsReadOnly());
        PaintField(dc, frame, GetBkColor(dc), {.isDisabled = !IsEnabled(), .hasFocus = HasFocus()});
    }
    ReleaseDC(window_, dc);
}
