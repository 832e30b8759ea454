/*
 * Finds where user-visible characters end in UTF-8 text by means of ICU, and composes accents by
 * means of GLib. The constructor points the thread's one break iterator at the text, and the
 * queries then move it, so a second object on the same thread would turn the first one's answers
 * to its own text. Places are byte offsets.
 */
#include "platform/base/whole_characters.h"

#include <glib.h>
#include <unicode/ubrk.h>

#include <algorithm>
#include <cstdint>
#include <memory>

CharacterStops::CharacterStops(std::string_view text) {
    thread_local const std::unique_ptr<UBreakIterator, void (*)(UBreakIterator*)> iterator(
        [] {
            UErrorCode status = U_ZERO_ERROR;
            return ubrk_open(UBRK_CHARACTER, "", nullptr, 0, &status);
        }(),
        ubrk_close);
    iterator_ = iterator.get();
    UErrorCode status = U_ZERO_ERROR;
    text_ = utext_openUTF8(nullptr, text.data(), static_cast<std::int64_t>(text.size()), &status);
    ubrk_setUText(iterator_, text_, &status);
}

CharacterStops::~CharacterStops() { utext_close(text_); }

std::size_t CharacterStops::Before(std::size_t place) const {
    // With no stop before the place ICU answers UBRK_DONE, which is -1; that becomes 0.
    return static_cast<std::size_t>(std::max(ubrk_preceding(iterator_, static_cast<std::int32_t>(place)), 0));
}

bool CharacterStops::IsStop(std::size_t place) const {
    return ubrk_isBoundary(iterator_, static_cast<std::int32_t>(place)) != 0;
}

std::size_t CharacterStops::After(std::size_t place) const {
    return static_cast<std::size_t>(std::max(ubrk_following(iterator_, static_cast<std::int32_t>(place)), 0));
}

std::string Composed(std::string_view text) {
    const std::unique_ptr<char, void (*)(gpointer)> composed(
        g_utf8_normalize(text.data(), static_cast<gssize>(text.size()), G_NORMALIZE_DEFAULT_COMPOSE), g_free);
    // GLib gives NULL for invalid UTF-8, which is then returned as it came.
    return composed ? composed.get() : std::string(text);
}
