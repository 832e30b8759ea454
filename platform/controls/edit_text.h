#pragma once

#include <algorithm>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

// A text under somebody's hands: the selection, and what can be undone. It knows no window. Places count bytes and lie
// between characters as readers see them; a line's end counts as one.

class EditText {
public:
    const std::string& Text() const { return text_; }
    std::size_t Caret() const { return caret_; }
    std::size_t Anchor() const { return anchor_; }  ///< the other end of the selection
    std::size_t SelectionStart() const { return std::min(caret_, anchor_); }
    std::size_t SelectionEnd() const { return std::max(caret_, anchor_); }
    bool HasSelection() const { return caret_ != anchor_; }
    std::string_view Selected() const { return std::string_view(text_).substr(SelectionStart(), SelectedBytes()); }
    std::size_t SelectedBytes() const { return SelectionEnd() - SelectionStart(); }

    /// Forgets what was before.
    void Reset(std::string text);
    /// Beyond the text is its end.
    void Select(std::size_t anchor, std::size_t caret);

    /// Characters that are typed one after the other are undone together.
    void Type(std::string_view character) { Replace(SelectionStart(), SelectionEnd(), character, Kind::Typing); }
    void Insert(std::string_view text) { Replace(SelectionStart(), SelectionEnd(), text, Kind::Whole); }
    /// The selection, or what lies between the caret and a place.
    void Erase(std::size_t place);

    bool CanUndo() const { return done_ > 0; }
    bool Undo();  ///< false when there is nothing
    bool Redo();
    void ForgetChanges();

    std::size_t Before(std::size_t place) const;
    std::size_t After(std::size_t place) const;
    std::size_t WordBefore(std::size_t place) const;
    std::size_t WordAfter(std::size_t place) const;
    std::pair<std::size_t, std::size_t> WordAt(std::size_t place) const;
    std::pair<std::size_t, std::size_t> LineAt(std::size_t place) const;

private:
    enum class Kind { Typing, Erasing, Whole };
    struct Change {
        Kind kind;
        std::size_t place;
        std::string removed, inserted;
        std::size_t anchor, caret;  ///< before it
    };

    void Replace(std::size_t start, std::size_t end, std::string_view with, Kind kind);
    bool JoinsLast(const Change& change);
    std::size_t Nearest(std::size_t place) const;

    std::string text_;
    std::size_t caret_ = 0, anchor_ = 0;
    std::vector<Change> changes_;
    std::size_t done_ = 0;    ///< the later ones have been undone
    bool isRunning_ = false;  ///< the next character may join the last change
};
