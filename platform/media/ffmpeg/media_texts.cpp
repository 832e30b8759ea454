#include "platform/media/media_texts.h"

#include <cstring>
#include <span>
#include <utility>

#include "platform/base/text.h"
#include "platform/media/ffmpeg/media_file.h"
#include "platform/media/ffmpeg/old_text.h"

namespace {

std::vector<BYTE> ReadBytes(HANDLE file, std::int64_t place, std::size_t count) {
    std::vector<BYTE> bytes(count);
    DWORD read = 0;
    SeekFile(file, place, FILE_BEGIN);
    if (!ReadFile(file, bytes.data(), static_cast<DWORD>(count), &read, nullptr)) read = 0;
    bytes.resize(read);
    return bytes;
}

std::int64_t Number(std::span<const BYTE> bytes, int bits) {
    std::int64_t number = 0;
    for (const BYTE byte : bytes) number = number << bits | byte;
    return number;
}

/// Some programs leave out the mark that tells the order of bytes in a song's texts, and FFmpeg leaves out such texts.
/// It gets them in the order that needs no mark.
FilePatches TextsWithoutMark(LPCSTR path) {
    constexpr std::size_t headBytes = 10;
    constexpr std::int64_t longest = 1 << 12;
    constexpr int mostFrames = 1000;
    constexpr BYTE marked = 1, highFirst = 2, notPlain = 0xC0;
    const UniqueFile file(CreateFile(path, GENERIC_READ, FILE_SHARE_READ | FILE_SHARE_WRITE | FILE_SHARE_DELETE,
                                     nullptr, OPEN_EXISTING, 0, nullptr));
    if (!file) return {};
    const std::vector<BYTE> tag = ReadBytes(file.get(), 0, headBytes);
    if (tag.size() < headBytes || std::memcmp(tag.data(), "ID3", 3) != 0 || tag[3] < 3 || (tag[5] & notPlain))
        return {};
    const std::int64_t end = headBytes + Number(std::span(tag).subspan(6), 7);
    FilePatches patches;
    std::int64_t place = headBytes;
    for (int i = 0; i < mostFrames && place < end; ++i) {
        const std::vector<BYTE> head = ReadBytes(file.get(), place, headBytes);
        if (head.size() < headBytes || head[0] == 0) break;
        const std::int64_t size = Number(std::span(head).subspan(4, 4), tag[3] == 3 ? 8 : 7);
        place += headBytes;
        if (head[0] == 'T' && size > 2 && size <= longest) {
            std::vector<BYTE> text = ReadBytes(file.get(), place, static_cast<std::size_t>(size));
            const bool hasMark = text.size() > 2 && (text[1] ^ text[2]) == 1 && (text[1] & text[2]) == 0xFE;
            if (text.size() > 2 && text[0] == marked && !hasMark) {
                text[0] = highFirst;
                for (std::size_t at = 2; at < text.size(); at += 2) std::swap(text[at - 1], text[at]);
                patches.push_back({place, std::move(text)});
            }
        }
        place += size;
    }
    return patches;
}

}  // namespace

std::vector<MediaText> MediaContainer::Texts() const {
    const bool isSong = format_->iformat->name == std::string_view("mp3");
    std::vector<MediaText> texts;
    const AVDictionaryEntry* entry = nullptr;
    while ((entry = av_dict_get(format_->metadata, "", entry, AV_DICT_IGNORE_SUFFIX)))
        texts.push_back({entry->key, isSong ? TextOfOldSong(entry->value) : TextFromOutside(entry->value)});
    return texts;
}

std::vector<MediaText> ReadMediaTexts(LPCSTR path, const char* readers) try {
    return MediaContainer(path, readers, TextsWithoutMark(path)).Texts();
} catch (const MediaFailure&) {
    return {};
}
