/*
 * Changes a text and its selection, and keeps what is needed to take each change back. Typing,
 * inserting and erasing end in Replace, which records a Change with the old bytes, the new bytes
 * and the old selection. The first done_ entries of changes_ are in the text and the rest have
 * been undone; Undo and Redo move that border by one. The word functions sort characters into
 * blanks, letters and signs and walk along runs of one sort.
 */
#include "platform/controls/edit_text.h"

#include <unicode/uchar.h>

#include <algorithm>

#include "platform/base/text.h"
#include "platform/base/utf8.h"
#include "platform/base/whole_characters.h"

namespace {

/// The parts of paths and names are words of their own.
enum class Sort { Space, Letter, Sign };

Sort SortOf(char32_t character) {
    const auto code = static_cast<UChar32>(character);
    if (IsSpaceCharacter(character)) return Sort::Space;
    // Combining marks count as letters, or a word would end at an accent that is stored as a
    // character of its own.
    const bool isLetter = u_isalnum(code) || character == '_' || (U_GET_GC_MASK(code) & U_GC_M_MASK) != 0;
    return isLetter ? Sort::Letter : Sort::Sign;
}

/// A point, comma or blank that doesn't break lines belongs to the number around it: who presses "29.97" twice means
/// all of it.
Sort SortAt(const std::string& text, std::size_t place) {
    // Looking at single bytes is enough: in UTF-8 no byte of a longer character has the value of a
    // digit.
    const auto isDigitAt = [&](std::size_t at) { return at < text.size() && text[at] >= '0' && text[at] <= '9'; };
    std::size_t end = place;
    const char32_t character = NextCharacter(text, end);
    const bool isSeparator = character == '.' || character == ',' || character == 0xA0;
    // The point in "29.97" has digits on both sides and counts as a letter; the one in "29. " is a
    // sign. The test uses end rather than place + 1 because the blank 0xA0 takes two bytes.
    return isSeparator && place > 0 && isDigitAt(place - 1) && isDigitAt(end) ? Sort::Letter : SortOf(character);
}

}  // namespace

void EditText::Reset(std::string text) {
    text_ = std::move(text);
    caret_ = anchor_ = 0;
    // Recorded places refer to the old text and would cut into the new one.
    ForgetChanges();
}

void EditText::ForgetChanges() {
    changes_.clear();
    done_ = 0;
    isRunning_ = false;
}

// A place within a character goes back to its start: in a text that begins with a letter of two
// bytes, 1 becomes 0.
std::size_t EditText::Nearest(std::size_t place) const {
    if (place >= text_.size()) return text_.size();
    const CharacterStops stops(text_);
    return stops.IsStop(place) ? place : stops.Before(place);
}

void EditText::Select(std::size_t anchor, std::size_t caret) {
    anchor_ = Nearest(anchor);
    caret_ = Nearest(caret);
    // Typing after the caret was set is a step of its own for Undo, even if the caret is where it
    // was.
    isRunning_ = false;
}

void EditText::Erase(std::size_t place) {
    if (HasSelection()) {
        Replace(SelectionStart(), SelectionEnd(), {}, Kind::Whole);
        return;
    }
    // The place may lie on either side of the caret. The list form of minmax returns values; the
    // one with two arguments would return a reference to the result of Nearest, which is gone
    // after this line.
    const auto [start, end] = std::minmax({caret_, Nearest(place)});
    // Erasing at either end of the text leaves no empty step to undo.
    if (start != end) Replace(start, end, {}, Kind::Erasing);
}

void EditText::Replace(std::size_t start, std::size_t end, std::string_view with, Kind kind) {
    // Built before the text is touched, as it keeps the bytes that go and the selection as it was.
    Change change{kind, start, text_.substr(start, end - start), std::string(with), anchor_, caret_};
    text_.replace(start, end - start, with);
    caret_ = anchor_ = start + with.size();
    // A new change makes the undone ones meaningless. They must go before JoinsLast, which takes
    // the last entry for the latest change in the text.
    changes_.erase(changes_.begin() + static_cast<std::ptrdiff_t>(done_), changes_.end());
    if (!JoinsLast(change)) changes_.push_back(std::move(change));
    done_ = changes_.size();
    isRunning_ = kind != Kind::Whole;
}

// Merges a change into the last one if it carries on directly, and otherwise leaves both as they
// are. The merged entry keeps its first anchor and caret, so Undo returns to where the run began.
bool EditText::JoinsLast(const Change& change) {
    if (!isRunning_ || changes_.empty() || changes_.back().kind != change.kind) return false;
    Change& last = changes_.back();
    if (change.kind == Kind::Typing) {
        // "a" typed at 4 and "b" at 5 fit, as 4 + 1 = 5, and become "ab". Typing over a selection
        // starts a new step.
        if (!change.removed.empty() || change.place != last.place + last.inserted.size()) return false;
        last.inserted += change.inserted;
        return true;
    }
    if (change.place == last.place) {  // the Delete key
        last.removed += change.removed;
        return true;
    }
    // Backspace moves to the left: in "abc", "c" goes at 2 and then "b" at 1. As 1 + 1 = 2, the
    // entry becomes "bc" at 1.
    if (change.place + change.removed.size() != last.place) return false;
    last.removed.insert(0, change.removed);
    last.place = change.place;
    return true;
}

bool EditText::Undo() {
    if (!CanUndo()) return false;
    // The entry stays in the list for Redo until another change is made.
    const Change& change = changes_[--done_];
    text_.replace(change.place, change.inserted.size(), change.removed);
    anchor_ = change.anchor;
    caret_ = change.caret;
    isRunning_ = false;
    return true;
}

bool EditText::Redo() {
    if (done_ == changes_.size()) return false;
    const Change& change = changes_[done_++];
    text_.replace(change.place, change.removed.size(), change.inserted);
    // The caret ends behind the inserted text, as it did after the change itself.
    anchor_ = caret_ = change.place + change.inserted.size();
    isRunning_ = false;
    return true;
}

std::size_t EditText::Before(std::size_t place) const { return place == 0 ? 0 : CharacterStops(text_).Before(place); }

std::size_t EditText::After(std::size_t place) const {
    return place >= text_.size() ? text_.size() : CharacterStops(text_).After(place);
}

// Leads to the start of the next word: from 0 in "foo bar" to 4. This goes by SortOf, without the
// neighbours, so "29.97" takes three steps: 2, 3, 5.
std::size_t EditText::WordAfter(std::size_t place) const {
    if (place >= text_.size()) return text_.size();
    const auto skip = [&](Sort sort) {
        // The place moves only past characters of the wanted sort, so it stops in front of the
        // first other one.
        for (std::size_t next = place; place < text_.size(); place = next)
            if (SortOf(NextCharacter(text_, next)) != sort) return;
    };
    std::size_t first = place;
    const Sort sort = SortOf(NextCharacter(text_, first));
    if (sort != Sort::Space) skip(sort);
    skip(Sort::Space);
    return place;
}

// Passes blanks first and then one run: from the end of "foo bar " to 4.
std::size_t EditText::WordBefore(std::size_t place) const {
    const auto previous = [&] {
        return static_cast<std::size_t>(CharPrev(text_.c_str(), text_.c_str() + place) - text_.c_str());
    };
    const auto sortBefore = [&] { return SortOf(DecodeCharacter(text_.c_str() + previous())); };
    while (place > 0 && sortBefore() == Sort::Space) place = previous();
    // Nothing but blanks came before, so there is no character left to take the sort from.
    if (place == 0) return 0;
    const Sort sort = sortBefore();
    while (place > 0 && sortBefore() == sort) place = previous();
    return place;
}

std::pair<std::size_t, std::size_t> EditText::WordAt(std::size_t place) const {
    if (text_.empty()) return {0, 0};
    // Behind the last character, the word before counts: 3 in "foo" gives 0 to 3.
    if (place >= text_.size()) place = Before(text_.size());
    // Grows to both sides while the sort stays the same. In "cost 29.97", place 7 gives 5 to 10.
    // On a blank, the result is the run of blanks.
    const Sort sort = SortAt(text_, place);
    std::size_t end = place;
    while (end < text_.size() && SortAt(text_, end) == sort) NextCharacter(text_, end);
    std::size_t start = place;
    while (start > 0) {
        const auto before = static_cast<std::size_t>(CharPrev(text_.c_str(), text_.c_str() + start) - text_.c_str());
        if (SortAt(text_, before) != sort) break;
        start = before;
    }
    return {start, end};
}

std::pair<std::size_t, std::size_t> EditText::LineAt(std::size_t place) const {
    // The search starts one byte before the place, so that a line break right at it counts as the
    // end of this line. In "ab\r\ncd", 2 gives 0 to 2 and 5 gives 4 to 6.
    const std::size_t before = place > 0 ? text_.find_last_of("\r\n", place - 1) : std::string::npos;
    const std::size_t start = before == std::string::npos ? 0 : before + 1;
    return {start, std::min(text_.find_first_of("\r\n", start), text_.size())};
}
