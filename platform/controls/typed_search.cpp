#include "platform/controls/typed_search.h"

#include <algorithm>

#include "platform/base/clock.h"
#include "platform/base/text.h"
#include "platform/base/whole_characters.h"

namespace {

constexpr DWORD PauseMilliseconds = 1000;  ///< a later character begins a new search

}  // namespace

bool TypedSearch::IsRunning() const { return !typed_.empty() && GetTickCount() - lastTime_ < PauseMilliseconds; }

int TypedSearch::Type(char32_t character, int current, int count, const std::function<std::string(int)>& textOf) {
    if (character < ' ' || character == 0x7F || (character == ' ' && !IsRunning())) return -1;
    if (!IsRunning()) typed_.clear();
    lastTime_ = GetTickCount();
    char encoded[4];
    const std::string last(encoded, EncodeCharacter(character, encoded));
    typed_ += last;
    const int found = FindItemByStart(typed_, typed_ == last ? current + 1 : std::max(current, 0), count, textOf);
    if (found >= 0 || typed_ != last + last) return found;
    typed_ = last;
    return FindItemByStart(last, current + 1, count, textOf);
}

int FindItemByStart(const std::string& text, int start, int count, const std::function<std::string(int)>& textOf) {
    const std::string folded = FoldCase(Composed(text));
    for (int i = 0; i < count; ++i) {
        const int index = (start + i) % count;
        if (FoldCase(Composed(textOf(index))).starts_with(folded)) return index;
    }
    return -1;
}
