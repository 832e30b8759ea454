#pragma once

#include <algorithm>
#include <cstring>
#include <string>
#include <vector>

#include "kernel/fileio/contract/records.h"
#include "platform/com/stream.h"

// Reading the rows of metadata that the other side of the contract hands out.

/// Goes forward only: what a stream answers to a seek is its maker's own count. Sizes are the other side's word, so
/// room is made only for what is there.
class RowReader {
public:
    /// Without rows for a stream of another kind.
    explicit RowReader(IStream* stream) : stream_(stream) {
        QVROWS_HEADER header{0, 0, 0};
        if (stream_ && SUCCEEDED(stream_->Seek(0, STREAM_SEEK_SET, nullptr)) && ReadHeader(&header) &&
            header.version <= QVROWS_HEADER{}.version)
            rows = header.rows;
    }

    /// A header that begins with its own size, which may be that of a later and longer form.
    template <typename Header>
    bool ReadHeader(Header* header) {
        constexpr DWORD SizeBytes = sizeof header->size;
        if (!Read(&header->size, SizeBytes) || header->size < SizeBytes || header->size > LongestHeader) return false;
        const DWORD known = std::min<DWORD>(header->size, sizeof *header);
        if (!Read(reinterpret_cast<BYTE*>(header) + SizeBytes, known - SizeBytes)) return false;
        BYTE later[LongestHeader];
        return Read(later, header->size - known);
    }

    bool ReadText(DWORD bytes, std::u16string* text) {
        std::vector<BYTE> buffer;
        while (buffer.size() < bytes) {
            const auto piece = static_cast<DWORD>(std::min<std::size_t>(bytes - buffer.size(), 4096));
            buffer.resize(buffer.size() + piece);
            if (!Read(buffer.data() + buffer.size() - piece, piece)) return false;
        }
        text->resize(bytes / sizeof(WCHAR));
        std::memcpy(text->data(), buffer.data(), text->size() * sizeof(WCHAR));
        text->resize(std::min(text->find(u'\0'), text->size()));
        return true;
    }

    /// For rows without a header.
    bool Read(void* out, DWORD bytes) {
        auto* position = static_cast<BYTE*>(out);
        while (bytes) {
            ULONG read = 0;
            if (FAILED(stream_->Read(position, bytes, &read)) || read == 0) return false;
            position += read;
            bytes -= read;
        }
        return true;
    }

    DWORD rows = 0;

private:
    static constexpr DWORD LongestHeader = 256;

    IStream* stream_;
};

struct TextRow {
    DWORD id = 0;  ///< a RIFF INFO code
    std::u16string text;
};

inline std::vector<TextRow> ReadTextRows(IStream* stream) {
    RowReader reader(stream);
    std::vector<TextRow> texts;
    QVTEXT_ITEM item{};
    TextRow row;
    while (reader.rows-- && reader.ReadHeader(&item) && reader.ReadText(item.textBytes, &row.text)) {
        row.id = item.id;
        texts.push_back(row);
    }
    return texts;
}
