#include <algorithm>
#include <cstring>
#include <string>
#include <utility>

#include "platform/base/text.h"
#include "platform/base/utf8.h"
#include "platform/screen/text_run.h"
#include "platform/screen/typeface.h"

namespace {

constexpr int CharactersPerTab = 8;
constexpr std::string_view Ellipsis = "...";
constexpr char32_t FirstIdeograph = 0x2E80;  // from here on lines may break after every character

struct Line {
    std::string text;
    int mnemonic = -1;  ///< where the underlined character begins
};

/// How a text call measures and breaks its lines.
class Layout {
public:
    Layout(const DeviceContext& dc, UINT format) : dc_(dc), format_(format) {
        const FontMetrics& metrics = dc.state.font.object->typeface->Metrics();
        tabWidth_ = std::max(1, metrics.averageWidth * CharactersPerTab);
    }

    bool ExpandsTabs() const { return format_ & DT_EXPANDTABS; }
    int NextTab(int x) const { return (x / tabWidth_ + 1) * tabWidth_; }

    int WidthOf(std::string_view text) const {
        if (!ExpandsTabs()) return MeasureText(dc_, text).cx;
        int width = 0;
        for (;;) {
            const std::size_t tab = text.find('\t');
            width += MeasureText(dc_, text.substr(0, tab)).cx;
            if (tab == std::string_view::npos) return width;
            width = NextTab(width);
            text.remove_prefix(tab + 1);
        }
    }

    std::vector<Line> LinesOf(std::string_view text, int width) const {
        std::vector<Line> lines;
        if (format_ & DT_SINGLELINE) {
            lines.push_back(WithoutPrefixes(text));
            std::replace_if(
                lines[0].text.begin(), lines[0].text.end(), [](char c) { return c == '\r' || c == '\n'; }, ' ');
            return lines;
        }
        while (!text.empty()) {
            const std::size_t end = std::min(text.find_first_of("\r\n"), text.size());
            const Line paragraph = WithoutPrefixes(text.substr(0, end));
            if (format_ & DT_WORDBREAK)
                Break(paragraph, width, lines);
            else
                lines.push_back(paragraph);
            text.remove_prefix(end);
            if (text.starts_with("\r\n"))
                text.remove_prefix(2);
            else if (!text.empty())
                text.remove_prefix(1);
        }
        return lines;
    }

    /// Cuts the end, or of a path the middle, so that the text fits with an ellipsis.
    std::string Shortened(const std::string& text, int width) const {
        if (WidthOf(text) <= width) return text;
        if (format_ & DT_PATH_ELLIPSIS) {
            const std::size_t lastPart = text.find_last_of("\\/");
            if (lastPart != std::string::npos && lastPart > 0) {
                const std::string tail = std::string(Ellipsis) + text.substr(lastPart);
                const int room = width - WidthOf(tail);
                if (room >= 0) return text.substr(0, Fitting(text.substr(0, lastPart), room)) + tail;
            }
        }
        if (!(format_ & (DT_END_ELLIPSIS | DT_PATH_ELLIPSIS))) return text;
        return text.substr(0, Fitting(text, width - WidthOf(Ellipsis))) + std::string(Ellipsis);
    }

private:
    Line WithoutPrefixes(std::string_view text) const {
        if (format_ & DT_NOPREFIX) return {std::string(text)};
        Line line;
        for (std::size_t i = 0; i < text.size(); ++i) {
            if (text[i] == '&') {
                if (++i == text.size()) break;
                if (text[i] != '&' && !(format_ & DT_HIDEPREFIX)) line.mnemonic = static_cast<int>(line.text.size());
            }
            line.text += text[i];
        }
        return line;
    }

    std::size_t Fitting(std::string_view text, int width) const {
        return static_cast<std::size_t>(FittingBytes(dc_, text, width));
    }

    void Break(const Line& paragraph, int width, std::vector<Line>& lines) const {
        const std::string_view text = paragraph.text;
        std::size_t start = 0;
        const auto add = [&](std::size_t end) {
            Line line{std::string(text.substr(start, end - start))};
            const int mnemonic = paragraph.mnemonic - static_cast<int>(start);
            if (paragraph.mnemonic >= 0 && mnemonic >= 0 && mnemonic < static_cast<int>(line.text.size()))
                line.mnemonic = mnemonic;
            lines.push_back(std::move(line));
        };
        for (;;) {
            const std::string_view rest = text.substr(start);
            if (WidthOf(rest) <= width) break;
            const std::size_t end = start + BreakPoint(rest, width);
            if (end >= text.size()) break;
            add(end);
            start = end;
            while (start < text.size() && text[start] == ' ') ++start;
            if (start == text.size()) return;
        }
        add(text.size());
    }

    /// Where the first line of a text that is too wide ends: behind the last word that fits, else behind the first.
    std::size_t BreakPoint(std::string_view text, int width) const {
        std::size_t best = 0;
        for (std::size_t at = 0; at < text.size();) {
            const std::size_t start = at;
            const char32_t character = NextCharacter(text, at);
            const bool isSpace = character == ' ' && start > 0;
            const std::size_t end = isSpace ? start : at;
            if (!isSpace && character < FirstIdeograph) continue;
            if (best != 0 && WidthOf(text.substr(0, end)) > width) break;
            best = end;
        }
        if (best != 0 && WidthOf(text.substr(0, best)) <= width) return best;
        if (format_ & DT_EDITCONTROL) {
            std::size_t first = 0;
            NextCharacter(text, first);
            return std::max(Fitting(text, width), first);
        }
        return best != 0 ? best : text.size();
    }

    const DeviceContext& dc_;
    UINT format_;
    int tabWidth_;
};

void DrawLine(Drawing& drawing, const Layout& layout, const Line& line, POINT topLeft, const RECT& bounds) {
    const FontMetrics& metrics = drawing->state.font.object->typeface->Metrics();
    std::string_view rest = line.text;
    int x = 0;
    for (;;) {
        const std::size_t tab = layout.ExpandsTabs() ? rest.find('\t') : std::string_view::npos;
        const std::string_view part = rest.substr(0, tab);
        DrawTextLine(drawing, {topLeft.x + x, topLeft.y}, bounds, part);
        if (tab == std::string_view::npos) break;
        x = layout.NextTab(x + layout.WidthOf(part));
        rest.remove_prefix(tab + 1);
    }
    if (line.mnemonic < 0 || line.mnemonic >= static_cast<int>(line.text.size())) return;
    const std::string_view text = line.text;
    std::size_t end = line.mnemonic;
    NextCharacter(text, end);
    const int left = topLeft.x + layout.WidthOf(text.substr(0, line.mnemonic));
    const int right = topLeft.x + layout.WidthOf(text.substr(0, end));
    const int y = topLeft.y + metrics.ascent + 1;
    drawing.Fill(Common(bounds, {left, y, right, y + 1}), Ink::Plain(drawing->PixelFor(drawing->state.textColour)));
}

}  // namespace

int DrawText(HDC handle, LPCSTR text, int length, RECT* rectangle, UINT format) {
    Drawing drawing(handle);
    if (!drawing || !text) return 0;
    const std::string_view whole(text, length < 0 ? std::strlen(text) : static_cast<std::size_t>(length));
    const Layout layout(*drawing, format);
    const int width = rectangle->right - rectangle->left, height = rectangle->bottom - rectangle->top;
    std::vector<Line> lines = layout.LinesOf(whole, width);
    const FontMetrics& metrics = drawing->state.font.object->typeface->Metrics();
    const int lineHeight = metrics.ascent + metrics.descent;
    const int textHeight = lineHeight * static_cast<int>(lines.size());

    int top = rectangle->top;
    if (format & DT_SINGLELINE && format & DT_VCENTER)
        top += (height - textHeight) / 2;
    else if (format & DT_SINGLELINE && format & DT_BOTTOM)
        top += height - textHeight;

    if (format & DT_CALCRECT) {
        int widest = 0;
        for (const Line& line : lines) widest = std::max(widest, layout.WidthOf(line.text));
        rectangle->right = rectangle->left + widest;
        rectangle->bottom = rectangle->top + textHeight;
        return textHeight;
    }

    const RECT area = drawing->ToSurface(*rectangle);
    const RECT bounds = format & DT_NOCLIP ? Everywhere : area;
    const POINT zero = drawing->ToSurface(0, 0);
    for (std::size_t i = 0; i < lines.size(); ++i) {
        Line& line = lines[i];
        const int y = top + static_cast<int>(i) * lineHeight;
        if (format & DT_EDITCONTROL && y + lineHeight > rectangle->bottom) break;
        if (format & (DT_END_ELLIPSIS | DT_PATH_ELLIPSIS)) line.text = layout.Shortened(line.text, width);
        int x = rectangle->left;
        if (format & DT_CENTER)
            x += (width - layout.WidthOf(line.text)) / 2;
        else if (format & DT_RIGHT)
            x += width - layout.WidthOf(line.text);
        DrawLine(drawing, layout, line, {x + zero.x, y + zero.y}, bounds);
    }
    return top - rectangle->top + textHeight;
}
