#include "platform/controls/edit_lines.h"

#include <algorithm>
#include <cstdlib>

#include "platform/base/utf8.h"
#include "platform/controls/control.h"

namespace {

constexpr int CharactersPerTab = 8;

std::size_t FittingBytes(HDC dc, std::string_view text, int width) {
    int fits = 0;
    SIZE size{};
    GetTextExtentExPoint(dc, text.data(), static_cast<int>(text.size()), std::max(width, 0), &fits, nullptr, &size);
    return static_cast<std::size_t>(fits);
}

std::size_t FirstCharacter(std::string_view text) {
    std::size_t end = 0;
    if (!text.empty()) NextCharacter(text, end);
    return end;
}

/// Where the first line of a text that is too wide ends: behind its last space, else where the room does.
std::size_t BreakPoint(std::string_view text, std::size_t fitting) {
    if (fitting < text.size() && text[fitting] == ' ')
        return std::min(text.find_first_not_of(' ', fitting), text.size());
    const std::size_t space = text.find_last_of(" \t", fitting ? fitting - 1 : 0);
    return space != std::string_view::npos && space < fitting ? space + 1 : std::max(fitting, FirstCharacter(text));
}

bool IsBetweenCharacters(std::string_view text, std::size_t place) {
    return place == text.size() || (text[place] & 0xC0) != 0x80;
}

int CaretBehind(const std::vector<LetterEdges>& letters, std::size_t place) {
    if (letters.empty()) return 0;
    return place == 0 ? letters.front().begin : letters[place - 1].end;
}

}  // namespace

LineRuler::LineRuler(HDC dc) : dc_(dc) {
    TEXTMETRIC metrics{};
    GetTextMetrics(dc, &metrics);
    height_ = metrics.tmHeight;
    tabWidth_ = std::max<int>(metrics.tmAveCharWidth * CharactersPerTab, 1);
}

template <typename Use>
void LineRuler::ForEachPiece(std::string_view line, Use&& use) const {
    int left = 0;
    for (std::size_t start = 0;;) {
        const std::size_t tab = std::min(line.find('\t', start), line.size());
        const std::string_view text = line.substr(start, tab - start);
        const int right = left + TextWidth(dc_, text);
        if (!use(Piece{text, start, left, right}) || tab == line.size()) return;
        left = (right / tabWidth_ + 1) * tabWidth_;
        start = tab + 1;
    }
}

int LineRuler::WidthOf(std::string_view line) const {
    int width = 0;
    ForEachPiece(line, [&](const Piece& piece) {
        width = piece.right;
        return true;
    });
    return width;
}

std::size_t LineRuler::Fitting(std::string_view line, int width) const {
    std::size_t fits = 0;
    ForEachPiece(line, [&](const Piece& piece) {
        if (piece.left > width) return false;
        fits = piece.start + FittingBytes(dc_, piece.text, width - piece.left);
        return piece.right <= width;
    });
    return fits;
}

std::vector<LetterEdges> LineRuler::Letters(std::string_view line) const {
    std::vector<LetterEdges> letters;
    int right = 0;
    ForEachPiece(line, [&](const Piece& piece) {
        if (piece.start > 0) letters.push_back({right, piece.left});
        for (const LetterEdges& letter : EdgesOfLetters(dc_, piece.text))
            letters.push_back({piece.left + letter.begin, piece.left + letter.end});
        right = piece.right;
        return true;
    });
    return letters;
}

int LineRuler::CaretAt(std::string_view line, std::size_t place) const { return CaretBehind(Letters(line), place); }

std::size_t LineRuler::Nearest(std::string_view line, int x) const {
    const std::vector<LetterEdges> letters = Letters(line);
    std::size_t nearest = 0;
    for (std::size_t place = 0; place <= line.size(); ++place)
        if (IsBetweenCharacters(line, place) &&
            std::abs(CaretBehind(letters, place) - x) <= std::abs(CaretBehind(letters, nearest) - x))
            nearest = place;
    return nearest;
}

std::optional<std::size_t> LineRuler::Beside(std::string_view line, std::size_t place, bool isLeft) const {
    const std::vector<LetterEdges> letters = Letters(line);
    if (std::ranges::none_of(letters, [](LetterEdges letter) { return letter.end < letter.begin; }))
        return std::nullopt;
    const auto distance = [&](std::size_t other) {
        const int toRight = CaretBehind(letters, other) - CaretBehind(letters, place);
        return isLeft ? -toRight : toRight;
    };
    std::size_t next = place;
    for (std::size_t other = 0; other <= line.size(); ++other)
        if (IsBetweenCharacters(line, other) && distance(other) > 0 &&
            (next == place || distance(other) <= distance(next)))
            next = other;
    return next;
}

std::vector<std::pair<int, int>> LineRuler::Stretches(std::string_view line, std::size_t first,
                                                      std::size_t last) const {
    std::vector<std::pair<int, int>> stretches;
    const std::vector<LetterEdges> letters = Letters(line);
    for (std::size_t i = first; i < last; ++i) {
        const auto [left, right] = std::minmax(letters[i].begin, letters[i].end);
        if (stretches.empty() || left > stretches.back().second || right < stretches.back().first) {
            stretches.emplace_back(left, right);
        } else {
            stretches.back().first = std::min(stretches.back().first, left);
            stretches.back().second = std::max(stretches.back().second, right);
        }
    }
    return stretches;
}

void LineRuler::Draw(int x, int y, std::string_view line) const {
    ForEachPiece(line, [&](const Piece& piece) {
        TextOut(dc_, x + piece.left, y, piece.text.data(), static_cast<int>(piece.text.size()));
        return true;
    });
}

void EditLines::Break(const std::string& text, int width, const LineRuler& ruler, std::size_t changed) {
    // A shorter word may fit into the line before, so that is broken anew, too.
    const auto kept = static_cast<std::size_t>(std::max(LineOf(changed) - 1, 0));
    std::size_t start = lines_[kept].start;
    lines_.resize(kept);
    for (;;) {
        const std::size_t end = std::min(text.find_first_of("\r\n", start), text.size());
        if (width) start = WrapParagraph(text, start, end, width, ruler);
        const std::size_t next = end + (text.compare(end, 2, "\r\n") == 0 ? 2 : end < text.size() ? 1 : 0);
        lines_.push_back({start, end, next});
        if (next == end) return;
        start = next;
    }
}

/// Adds all lines but the last, and answers where that one starts.
std::size_t EditLines::WrapParagraph(const std::string& text, std::size_t start, std::size_t end, int width,
                                     const LineRuler& ruler) {
    // No character has more bytes than this, so the rest of a long paragraph needn't be measured for each line.
    constexpr std::size_t BytesPerPixel = 4;
    for (;;) {
        const std::string_view rest(text.data() + start, end - start);
        const std::size_t fitting =
            ruler.Fitting(rest.substr(0, static_cast<std::size_t>(width) * BytesPerPixel), width);
        const std::size_t next = start + (fitting < rest.size() ? BreakPoint(rest, fitting) : rest.size());
        if (next >= end) return start;
        lines_.push_back({start, next, next});
        start = next;
    }
}

int EditLines::LineOf(std::size_t place) const {
    const auto after = std::ranges::upper_bound(lines_, place, {}, &EditLine::start);
    return std::max(static_cast<int>(after - lines_.begin()) - 1, 0);
}
