#include "platform/media/ffmpeg/old_text.h"

#include <unicode/uchar.h>
#include <unicode/ucnv.h>
#include <unicode/uloc.h>

#include <algorithm>
#include <cstdlib>
#include <memory>
#include <optional>
#include <utility>

#include "platform/base/text.h"

namespace {

/// The page that the language's computers had before Unicode; NULL for Western languages.
const char* OldPageOf(std::string_view locale) {
    constexpr std::pair<std::string_view, const char*> Pages[] = {
        {"zh_TW", "windows-950"}, {"zh_HK", "windows-950"}, {"zh", "windows-936"},  {"ja", "windows-31j"},
        {"ko", "windows-949"},    {"th", "windows-874"},    {"ru", "windows-1251"}, {"uk", "windows-1251"},
        {"be", "windows-1251"},   {"bg", "windows-1251"},   {"mk", "windows-1251"}, {"sr", "windows-1251"},
        {"el", "windows-1253"},   {"he", "windows-1255"},   {"ar", "windows-1256"}, {"fa", "windows-1256"},
        {"pl", "windows-1250"},   {"cs", "windows-1250"},   {"sk", "windows-1250"}, {"hu", "windows-1250"},
        {"hr", "windows-1250"},   {"sl", "windows-1250"},   {"ro", "windows-1250"}, {"tr", "windows-1254"},
        {"lt", "windows-1257"},   {"lv", "windows-1257"}};
    for (const auto& [language, page] : Pages)
        if (locale.starts_with(language)) return page;
    return nullptr;
}

/// Many have their desktop in English and only its formats as at home, where their songs come from.
std::string_view LanguageOfSongs() {
    const std::string_view language = uloc_getDefault();
    if (OldPageOf(language)) return language;
    for (const char* variable : {"LC_TIME", "LC_NUMERIC", "LC_MONETARY"})
        if (const char* formats = std::getenv(variable); formats && OldPageOf(formats)) return formats;
    return language;
}

/// Nothing when the bytes aren't of that page. A last character that the tag had no room for is left out.
std::optional<std::string> Decode(const char* page, std::string_view bytes) {
    UErrorCode status = U_ZERO_ERROR;
    const std::unique_ptr<UConverter, decltype(&ucnv_close)> converter(ucnv_open(page, &status), ucnv_close);
    ucnv_setToUCallBack(converter.get(), UCNV_TO_U_CALLBACK_STOP, nullptr, nullptr, nullptr, &status);
    std::u16string text(bytes.size() * 2, u'\0');
    char16_t* end = text.data();
    const char* next = bytes.data();
    ucnv_toUnicode(converter.get(), &end, end + text.size(), &next, next + bytes.size(), nullptr, false, &status);
    if (U_FAILURE(status)) return std::nullopt;
    return FromWide({text.data(), end});
}

/// What stands for a letter on other pages. "Don´t" and "mc²" are Western words.
bool IsSign(char16_t character) {
    const int type = u_charType(character);
    return character >= 0x80 && character != u'´' && character != u'²' &&
           (type == U_OTHER_NUMBER || type == U_CURRENCY_SYMBOL || type == U_MODIFIER_SYMBOL);
}

/// Whether the page's own words have no plain letters, such as Russian ones. Polish and Japanese texts mix both.
bool HasOwnLetters(std::string_view page) {
    return page == "windows-1251" || page == "windows-1253" || page == "windows-1255" || page == "windows-1256";
}

/// Whether one Western language has all accents of the text, in words that have plain letters, too, and no signs.
bool CanBeWestern(std::u16string_view text, bool canBeIcelandic, bool hasOwnLetters) {
    constexpr std::u16string_view Icelandic = u"áæéíðóöúýþ";
    constexpr std::u16string_view Languages[] = {u"àâæçèéêëîïôœùûüÿ", u"äöüßàé",     u"áéíñóúüàçèïò", u"àáâãçéêíóôõúü",
                                                 u"àèéìíîòóùú",       u"åäöàáéüšžõ", u"åæøàéèêòóôäö", u"áèéêëíïóöúü"};
    // Quotes and dashes, the characters beyond Latin-1, are fewer than the letters that they stand beside.
    const auto letters =
        std::ranges::count_if(text, [](char16_t character) { return character < 0x80 && u_isalpha(character); });
    const auto quotes = std::ranges::count_if(text, [](char16_t character) { return character > 0xFF; });
    if (quotes > 1 && quotes > letters) return false;
    std::u16string accents;
    bool mixesLetters = false;
    int plain = 0, accented = 0, signs = 0;  // of the word so far
    for (const char16_t character : std::u16string(text) + u' ') {
        if (character < 0x80 && u_isalpha(character)) {
            ++plain;
        } else if (character >= 0x80 && u_isalpha(character)) {
            ++accented;
            if (character != u'ª' && character != u'º') accents += static_cast<char16_t>(u_tolower(character));
        } else if (IsSign(character) || (character == u'¿' && plain + accented > 0)) {
            ++signs;
        } else {
            if (accented + signs > 1 && plain == 0) return false;
            if (signs > 0 && plain + accented > 0) return false;
            mixesLetters = mixesLetters || (plain > 0 && accented > 0);
            plain = accented = signs = 0;
        }
    }
    if (mixesLetters && hasOwnLetters) return true;
    const auto hasAll = [&](std::u16string_view letters) {
        return accents.find_first_not_of(letters) == std::u16string::npos;
    };
    return std::ranges::any_of(Languages, hasAll) || (canBeIcelandic && hasAll(Icelandic));
}

/// The bytes of a text that was read as Latin-1; a text with other characters stays as it is.
std::string BytesOfLatin(std::string_view text) {
    if (!IsValidUtf8(text)) return std::string(text);
    std::string bytes;
    for (const char16_t character : ToWide(text)) {
        if (character > 0xFF) return std::string(text);
        bytes += static_cast<char>(character);
    }
    return bytes;
}

}  // namespace

std::string TextOfOldSong(std::string_view text) {
    const std::string bytes = BytesOfLatin(text);
    const std::string western = TextFromOutside(bytes);
    const std::string_view language = LanguageOfSongs();
    const char* const page = OldPageOf(language);
    // What is Icelandic on Western pages is Turkish on that of Turkey.
    if (!page || IsValidUtf8(bytes) || CanBeWestern(ToWide(western), !language.starts_with("tr"), HasOwnLetters(page)))
        return western;
    return Decode(page, bytes).value_or(western);
}
