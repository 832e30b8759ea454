#include <algorithm>
#include <cstring>
#include <span>
#include <utility>

#include "platform/base/text.h"
#include "platform/media/ffmpeg/media_file.h"
#include "platform/media/media_texts.h"

namespace {

using Bytes = std::span<BYTE>;

constexpr std::size_t HeadBytes = 10;

/// Larger ones hold pictures beyond all use.
constexpr std::int64_t MostTagBytes = 1 << 26;

// How a text is stored
constexpr BYTE Marked = 1, HighFirst = 2, LastEncoding = 3;

/// None where the file doesn't have them all.
std::vector<BYTE> ReadBytes(HANDLE file, std::int64_t place, std::int64_t count) {
    if (place < 0 || count <= 0 || count > std::min(MostTagBytes, GetFileSize64(file) - place)) return {};
    std::vector<BYTE> bytes(static_cast<std::size_t>(count));
    DWORD read = 0;
    SeekFile(file, place, FILE_BEGIN);
    const bool isRead = ReadFile(file, bytes.data(), static_cast<DWORD>(count), &read, nullptr) && read == count;
    return isRead ? bytes : std::vector<BYTE>();
}

std::size_t Number(std::span<const BYTE> bytes, int bits) {
    std::size_t number = 0;
    for (const BYTE byte : bytes) number = number << bits | byte;
    return number;
}

/// The tag in front of a song, with its head; as much of it as there is.
std::vector<BYTE> ReadTag(HANDLE file) {
    const std::vector<BYTE> head = ReadBytes(file, 0, HeadBytes);
    if (head.empty() || std::memcmp(head.data(), "ID3", 3) != 0 || head[3] < 2 || head[3] > 4) return {};
    const auto size = static_cast<std::int64_t>(HeadBytes + Number(std::span(head).subspan(6), 7));
    return ReadBytes(file, 0, std::min(size, GetFileSize64(file)));
}

/// Old players took 0xFF with what follows for sound, unless that was a zero. FFmpeg takes these out of each frame
/// alone, but before the fourth version sizes don't count them.
void TakeOutZeros(Bytes tag) {
    auto out = tag.begin();
    bool isAdded = false;
    for (const BYTE byte : tag) {
        if (!isAdded || byte != 0) *out++ = byte;
        isAdded = byte == 0xFF;
    }
    std::fill(out, tag.end(), BYTE{0});
}

/// The characters of a text, or its bytes where it has these. Some programs leave out the mark of their order.
std::u16string UnitsOf(std::span<const BYTE> text, BYTE encoding) {
    if (encoding != Marked && encoding != HighFirst) return {text.begin(), text.end()};
    constexpr char16_t mark = 0xFEFF, turnedMark = 0xFFFE;
    bool isLowFirst = encoding == Marked;
    std::u16string units;
    for (std::size_t at = 0; at + 1 < text.size(); at += 2) {
        const auto unit = static_cast<char16_t>(text[at + isLowFirst] << 8 | text[at + !isLowFirst]);
        if (unit == turnedMark)
            isLowFirst = !isLowFirst;
        else if (unit != mark)
            units += unit;
    }
    return units;
}

/// Into the place where they were, and in the order that needs no mark.
void Store(const std::u16string& units, Bytes text, BYTE* encoding) {
    const bool isWide = *encoding == Marked || *encoding == HighFirst;
    auto out = text.begin();
    for (const char16_t unit : units) {
        if (isWide) *out++ = static_cast<BYTE>(unit >> 8);
        *out++ = static_cast<BYTE>(unit);
    }
    std::fill(out, text.end(), BYTE{0});
    if (isWide) *encoding = HighFirst;
}

/// Several artists in one text. Numbers behind the first one are genres that a name stands for as well.
std::u16string Joined(std::u16string_view values) {
    std::u16string joined;
    while (!values.empty()) {
        const std::u16string_view value = values.substr(0, values.find(u'\0'));
        values.remove_prefix(std::min(value.size() + 1, values.size()));
        if (joined.empty())
            joined = value;
        else if (value.find_first_not_of(u"0123456789") != std::u16string_view::npos)
            joined.append(u"/").append(value);
    }
    return joined;
}

void MendText(Bytes frame) {
    const Bytes text = frame.subspan(1);
    Store(Joined(UnitsOf(text, frame[0])), text, &frame[0]);
}

/// A comment can have a heading, and FFmpeg takes only those without for the song's.
class Comments {
public:
    void Mend(Bytes frame) {
        constexpr std::size_t languageEnd = 4;
        if (frame.size() <= languageEnd) return;
        const Bytes text = frame.subspan(languageEnd);
        const std::u16string units = UnitsOf(text, frame[0]);
        Store(units, text, &frame[0]);
        const std::size_t headingEnd = std::min(units.find(u'\0'), units.size());
        if (headingEnd == 0) hasPlain_ = true;
        // Programs keep numbers of their own under such headings.
        const std::u16string_view heading(units.data(), headingEnd);
        const bool isForPeople = !heading.starts_with(u"iTun") && heading.find(u'_') == std::u16string_view::npos;
        if (first_.empty() && isForPeople) {
            first_ = frame;
            firstText_ = units.substr(headingEnd);
        }
    }

    void TakeFirst() {
        if (!hasPlain_ && !first_.empty()) Store(firstText_, first_.subspan(4), &first_[0]);
    }

private:
    bool hasPlain_ = false;
    Bytes first_;
    std::u16string firstText_;  ///< with the end of its heading
};

bool IsName(std::span<const BYTE> bytes) {
    return std::ranges::all_of(bytes, [](BYTE letter) { return letter >= '0' && letter <= 'Z'; });
}

/// Of the frame that begins there. The fourth version counts by seven bits, but many programs went on with eight: the
/// right size leads to another frame, or to the zeros behind the last one.
std::size_t SizeOfFrame(std::span<const BYTE> tag, std::size_t at, int version) {
    if (version == 2) return Number(tag.subspan(at + 3, 3), 8);
    const std::span<const BYTE> bytes = tag.subspan(at + 4, 4);
    const std::size_t plain = Number(bytes, 8), size = Number(bytes, version == 4 ? 7 : 8);
    const auto leadsOn = [rest = tag.subspan(at + 10)](std::size_t count) {
        if (count > rest.size()) return false;
        const auto next = rest.subspan(count, std::min<std::size_t>(4, rest.size() - count));
        return IsName(next) || std::ranges::count(next, 0) == std::ssize(next);
    };
    return !leadsOn(size) && leadsOn(plain) ? plain : size;
}

void MendFrames(std::vector<BYTE>& tag) {
    const int version = tag[3];
    const std::size_t nameBytes = version == 2 ? 3 : 4;
    const std::size_t frameHeadBytes = version == 2 ? 6 : 10;
    Comments comments;
    for (std::size_t at = HeadBytes; at + frameHeadBytes < tag.size();) {
        const std::string_view name(reinterpret_cast<const char*>(&tag[at]), nameBytes);
        if (!IsName(std::span(tag).subspan(at, nameBytes))) break;
        const std::size_t size = SizeOfFrame(tag, at, version);
        const bool isPlain = version == 2 || tag[at + frameHeadBytes - 1] == 0;
        at += frameHeadBytes;
        if (size > tag.size() - at) break;
        const Bytes frame = std::span(tag).subspan(at, size);
        at += size;
        if (!isPlain || size < 2 || frame[0] > LastEncoding) continue;
        if (name.starts_with("COM"))
            comments.Mend(frame);
        else if (name.starts_with('T') && !name.starts_with("TXX"))
            MendText(frame);
    }
    comments.TakeFirst();
}

/// The tag in front, in the form in which FFmpeg reads all of it.
void Mend(std::vector<BYTE>& tag) {
    constexpr BYTE hasZeros = 0x80, hasMoreHead = 0x40;
    BYTE& flags = tag[5];
    if (tag[3] < 4 && (flags & hasZeros)) {
        TakeOutZeros(std::span(tag).subspan(HeadBytes));
        flags &= static_cast<BYTE>(~hasZeros);
    }
    if (!(flags & (hasZeros | hasMoreHead))) MendFrames(tag);
}

/// Texts as another format's songs have them (APE). They end at this place, with a note of their size.
std::vector<MediaText> ReadApeTexts(HANDLE file, std::int64_t end) {
    constexpr std::int64_t footBytes = 32;
    constexpr std::size_t itemHeadBytes = 8;
    constexpr BYTE isNoText = 6;
    const auto sizeAt = [](const std::vector<BYTE>& bytes, std::size_t at) {
        return std::size_t{bytes[at]} | std::size_t{bytes[at + 1]} << 8 | std::size_t{bytes[at + 2]} << 16 |
               std::size_t{bytes[at + 3]} << 24;
    };
    const std::vector<BYTE> foot = ReadBytes(file, end - footBytes, footBytes);
    if (foot.empty() || std::memcmp(foot.data(), "APETAGEX", 8) != 0) return {};
    const auto bytes = static_cast<std::int64_t>(sizeAt(foot, 12));
    const std::vector<BYTE> items = ReadBytes(file, end - bytes, bytes - footBytes);
    std::vector<MediaText> texts;
    for (std::size_t at = 0; at + itemHeadBytes < items.size();) {
        const std::size_t size = sizeAt(items, at);
        const bool isText = (items[at + 4] & isNoText) == 0;
        at += itemHeadBytes;
        const auto nameEnd = std::find(items.begin() + static_cast<std::ptrdiff_t>(at), items.end(), BYTE{0});
        const std::string name(items.begin() + static_cast<std::ptrdiff_t>(at), nameEnd);
        at += name.size() + 1;
        if (at > items.size() || size > items.size() - at) break;
        std::string text(reinterpret_cast<const char*>(items.data()) + at, size);
        at += size;
        std::ranges::replace(text, '\0', '/');
        const std::string field = FoldCase(name);
        if (isText) texts.push_back({field == "year" ? "date" : field, TextFromOutside(text)});
    }
    return texts;
}

/// From another tag. Its comment can be numbers of a program, and its genre the first of the list as nobody chose one.
void AddMissing(std::vector<MediaText>& texts, std::vector<MediaText> others) {
    const bool isFirst = texts.empty();
    for (MediaText& other : others) {
        const bool isSure = isFirst || (other.name != "comment" && other.name != "genre");
        const bool isMissing = std::ranges::find(texts, other.name, &MediaText::name) == texts.end();
        if (isSure && isMissing) texts.push_back(std::move(other));
    }
}

}  // namespace

std::vector<MediaText> ReadSongTexts(LPCSTR path) try {
    constexpr const char* reader = "mp3";
    constexpr std::int64_t shortTagBytes = 128;
    const UniqueFile file(CreateFile(path, GENERIC_READ, FILE_SHARE_READ | FILE_SHARE_WRITE | FILE_SHARE_DELETE,
                                     nullptr, OPEN_EXISTING, 0, nullptr));
    if (!file) return {};
    std::vector<BYTE> tag = ReadTag(file.get());
    const std::int64_t size = GetFileSize64(file.get());
    const std::vector<BYTE> last = ReadBytes(file.get(), size - shortTagBytes, shortTagBytes);
    const bool hasShortTag = !last.empty() && std::memcmp(last.data(), "TAG", 3) == 0;
    const std::int64_t end = hasShortTag ? size - shortTagBytes : size;

    // FFmpeg reads the short one only where no other is. Each tag is read alone.
    FilePatches patches;
    if (hasShortTag) patches.push_back({end, {0}});
    if (!tag.empty()) {
        Mend(tag);
        patches.push_back({0, tag});
    }
    std::vector<MediaText> texts = MediaContainer(path, reader, patches).Texts();
    AddMissing(texts, ReadApeTexts(file.get(), end));
    if (!hasShortTag) return texts;
    if (!tag.empty()) std::fill(tag.begin() + HeadBytes, tag.end(), BYTE{0});
    AddMissing(texts, MediaContainer(path, reader, {{0, tag}}).Texts());
    return texts;
} catch (const MediaFailure&) {
    return {};
}
