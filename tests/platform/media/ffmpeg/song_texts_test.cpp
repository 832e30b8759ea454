#include <gtest/gtest.h>

#include <algorithm>

#include "platform/media/media_texts.h"
#include "tests/support/gray_film.h"

namespace {

using namespace std::string_literals;

/// Sizes of tags have seven bits a byte; those of frames have eight until the fourth version.
std::string Size(std::size_t size, int bits) {
    std::string bytes;
    for (int i = 3; i >= 0; --i) bytes += static_cast<char>(size >> i * bits & ((1 << bits) - 1));
    return bytes;
}

std::string Tag(char version, char flags, const std::string& frames) {
    return "ID3"s + version + '\0' + flags + Size(frames.size(), 7) + frames;
}

std::string Frame(const std::string& name, const std::string& data, std::size_t added = 0) {
    return name + Size(data.size() - added, 8) + "\0\0"s + data;
}

std::string ShortTag(const std::string& title, const std::string& artist) {
    std::string tag = "TAG" + title;
    tag.resize(33);
    tag += artist;
    tag.resize(128);
    return tag;
}

TEST(SongTexts, AreReadInEveryFormThatPlayersKnow) {
    const std::string title = Frame("TIT2", "\3Lied"s);
    const std::string artist = Frame("TPE1", "\1\xFF\0\xFE\x1A\4"s, 1);  // with the zero that old players need
    std::string longWide;
    for (int i = 0; i < 200; ++i) longWide += "a\0"s;
    const struct {
        const char* name;
        std::string front, behind, field, text;
    } cases[] = {
        {"behind a zero for old players", Tag(3, '\x80', artist + title), "", "title", "Lied"},
        {"several values", Tag(4, 0, Frame("TPE1", "\3Ann\0Bob\0"s)), "", "artist", "Ann/Bob"},
        {"several values with marks", Tag(3, 0, Frame("TPE1", "\1\xFF\xFE\x41\0\0\0\xFF\xFE\x42\0"s)), "", "artist",
         "A/B"},
        {"a genre's number behind its name", Tag(4, 0, Frame("TCON", "\3Rock\0"s + "17")), "", "genre", "Rock"},
        {"a comment with a heading",
         Tag(3, 0, Frame("COMM", "\0engiTunNORM\0 0000"s) + Frame("COMM", "\0engNote\0Live"s)), "", "comment", "Live"},
        {"a comment without one is the song's",
         Tag(3, 0, Frame("COMM", "\0engNote\0Live"s) + Frame("COMM", "\0eng\0Loud"s)), "", "comment", "Loud"},
        {"a comment whose heading has no mark", Tag(3, 0, Frame("COMM", "\1eng\0\0\xFF\xFE\x1A\4"s)), "", "comment",
         "К"},
        {"a long one with the size of older tags", Tag(4, 0, Frame("TIT2", "\1\xFF\xFE"s + longWide) + artist), "",
         "title", std::string(200, 'a')},
        {"what the first tag lacks", Tag(3, 0, title), ShortTag("Song", "Ann"), "artist", "Ann"},
        {"a genre that nobody chose", Tag(3, 0, title), ShortTag("Song", "Ann"), "genre", ""},
        {"the first tag's are the best", Tag(3, 0, title), ShortTag("Song", "Ann"), "title", "Lied"},
        {"the other format's", "",
         "\3\0\0\0\0\0\0\0Artist\0Ann"s + "APETAGEX\xD0\7\0\0\x32\0\0\0\1\0\0\0"s + std::string(12, '\0'), "artist",
         "Ann"},
    };
    const TestFolder folder;
    MakeGrayFilm(folder.Native("plain.mp3"), "25", 1, "-vn -c:a libmp3lame -id3v2_version 0");
    for (const auto& [name, front, behind, field, text] : cases) {
        folder.Write("song.mp3", front + folder.Read("plain.mp3") + behind);
        const std::vector<MediaText> texts = ReadSongTexts(folder.Path("song.mp3").c_str());
        const auto found = std::ranges::find(texts, field, &MediaText::name);
        EXPECT_EQ(found == texts.end() ? "" : found->text, text) << name;
    }
}

}  // namespace
