#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "platform/screen/gdi.h"

// The lines in which an edit shows its text.

/// Measures and draws single lines in the font of a device context. Tabs lead to the next stop.
class LineRuler {
public:
    explicit LineRuler(HDC dc);

    int Height() const { return height_; }
    int WidthOf(std::string_view line) const;
    /// How many bytes of whole characters fit.
    std::size_t Fitting(std::string_view line, int width) const;
    /// Where the caret stands at a place: behind the letter before it, whichever side that is.
    int CaretAt(std::string_view line, std::size_t place) const;
    /// The place between two characters that is nearest to `x`.
    std::size_t Nearest(std::string_view line, int x) const;
    /// The next place to the left or right of another one. Nothing for lines that run from left to right alone: there
    /// places stand as they follow each other.
    std::optional<std::size_t> Beside(std::string_view line, std::size_t place, bool isLeft) const;
    /// From where to where a part of the line is seen. Words from right to left can stand apart from the others.
    std::vector<std::pair<int, int>> Stretches(std::string_view line, std::size_t first, std::size_t last) const;
    void Draw(int x, int y, std::string_view line) const;

private:
    struct Piece {
        std::string_view text;
        std::size_t start;
        int left, right;
    };
    /// Calls `use` with what lies between the tabs, until it answers false.
    template <typename Use>
    void ForEachPiece(std::string_view line, Use&& use) const;

    /// Of each byte, tabs included.
    std::vector<LetterEdges> Letters(std::string_view line) const;

    HDC dc_;
    int height_ = 0, tabWidth_ = 1;
};

struct EditLine {
    std::size_t start = 0, end = 0;  ///< without what ends the line
    std::size_t next = 0;            ///< where the next one starts
};

class EditLines {
public:
    /// `width` 0: lines end only where the text says so. What lies before `changed` stays as it is.
    void Break(const std::string& text, int width, const LineRuler& ruler, std::size_t changed = 0);
    /// All in one line, whatever it holds.
    void Join(const std::string& text) { lines_ = {{0, text.size(), text.size()}}; }

    int Count() const { return static_cast<int>(lines_.size()); }
    const EditLine& operator[](int index) const { return lines_[static_cast<std::size_t>(index)]; }
    int LineOf(std::size_t place) const;

private:
    std::size_t WrapParagraph(const std::string& text, std::size_t start, std::size_t end, int width,
                              const LineRuler& ruler);

    std::vector<EditLine> lines_{{}};
};
