#include "platform/media/ffmpeg/old_text.h"

#include <gtest/gtest.h>
#include <unicode/uloc.h>

#include "platform/base/text.h"
#include "platform/media/media_texts.h"
#include "tests/support/gray_film.h"

namespace {

/// The user's language as long as it lives.
class Language {
public:
    explicit Language(const char* name) : before_(uloc_getDefault()) { Set(name); }
    ~Language() { Set(before_.c_str()); }

private:
    static void Set(const char* name) {
        UErrorCode status = U_ZERO_ERROR;
        uloc_setDefault(name, &status);
    }
    const std::string before_;
};

TEST(OldSongs, AreReadByTheOldPageOfTheUsersLanguage) {
    const struct {
        const char *language, *bytes, *text;
    } cases[] = {
        {"ru_RU", "\xC3\xF0\xF3\xEF\xEF\xE0 \xEA\xF0\xEE\xE2\xE8", "Группа крови"},
        {"ru_RU", "\xCC\xE0\xEC\xE0", "Мама"},
        {"el_GR", "\xD4\xE1 \xF0\xE1\xE9\xE4\xE9\xDC", "Τα παιδιά"},
        {"ja_JP", "\x91\xA1\x82\xE9\x8C\xBE\x97\x74", "贈る言葉"},
        {"ja_JP", "\x8A\x43\x89\x87\x91\xE0", "海援隊"},
        {"zh_CN", "\xD4\xC2\xC1\xC1\xB4\xFA\xB1\xED", "月亮代表"},
        {"zh_CN", "\xD4\xC2\xC1\xC1\xB4", "月亮"},  // the tag had no more room
        {"pl_PL", "Ma\xB3go\x9Cka", "Małgośka"},
        {"tr_TR", "I\xFE\xFD\xF0\xFDm", "Işığım"},
        {"de_DE", "\xC3\xF0\xF3\xEF\xEF\xE0", "Ãðóïïà"},
        {"ru_RU", "Gr\xFC\xDF", "Grüß"},
        {"ru_RU", "Gr\xC3\xBC\xC3\x9F", "Grüß"},
        {"ja_JP", "\xC9l\xE9phant", "Éléphant"},
        {"zh_CN",
         "Can\xE7\xF5"
         "es",
         "Canções"},
        {"ru_RU", "Don\xB4t", "Don´t"},
        {"ru_RU", "Eivør Pálsdóttir", "Eivør Pálsdóttir"},
        {"pl_PL", "Se\xF1orita", "Señorita"},
        {"ru_RU", "Кино", "Кино"},
    };
    for (const auto& [language, bytes, text] : cases) {
        const Language user(language);
        EXPECT_EQ(TextOfOldSong(bytes), text) << language;
    }
}

TEST(OldSongs, ComeFromWhereTheFormatsAreWhenTheDesktopIsEnglish) {
    const Language user("en_US");
    setenv("LC_TIME", "cs_CZ.UTF-8", 1);
    EXPECT_EQ(TextOfOldSong("P\xF8\xEDli\x9A"), "Příliš");
    unsetenv("LC_TIME");
}

TEST(OldSongs, NameThemselvesSoInTheirTags) {
    const Language user("ru_RU");
    const TestFolder folder;
    MakeGrayFilm(folder.Native("song.mp3"), "25", 1, "-vn -c:a libmp3lame -metadata title='Ãðóïïà êðîâè'");
    const std::vector<MediaText> texts = ReadSongTexts(folder.Path("song.mp3").c_str());
    ASSERT_FALSE(texts.empty());
    EXPECT_EQ(texts.front().text, "Группа крови");
}

TEST(OldSongs, NeedNoMarkInFrontOfTheirTexts) {
    const TestFolder folder;
    MakeGrayFilm(folder.Native("song.mp3"), "25", 1, "-vn -c:a libmp3lame -id3v2_version 0");
    const std::string title("TIT2\0\0\0\5\0\0\1\x1A\4\x38\4", 15);  // "Ки", the low bytes first
    folder.Write("song.mp3", std::string("ID3\3\0\0\0\0\0\x0F", 10) + title + folder.Read("song.mp3"));
    const std::vector<MediaText> texts = ReadSongTexts(folder.Path("song.mp3").c_str());
    ASSERT_FALSE(texts.empty());
    EXPECT_EQ(texts.front().text, "Ки");
}

}  // namespace
