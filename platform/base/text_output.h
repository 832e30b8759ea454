#pragma once

#include <algorithm>
#include <cstring>
#include <string_view>

#include "platform/base/types.h"
#include "platform/base/utf8.h"

/// Writes a text into a caller's buffer and counts on when the buffer is full.
class TextOutput {
public:
    TextOutput(char* out, std::size_t size) : out_(out), size_(size) {}

    void Append(std::string_view text) {
        if (length_ < size_) text.copy(out_ + length_, size_ - length_);
        length_ += text.size();
    }
    void Append(char character) {
        if (length_ < size_) out_[length_] = character;
        ++length_;
    }
    void Fill(std::size_t count, char character) {
        if (length_ < size_) std::memset(out_ + length_, character, std::min(count, size_ - length_));
        length_ += count;
    }

    /// Terminates the text, cut at a whole character. The length that it has uncut.
    std::size_t Finish() {
        if (size_ == 0) return length_;
        std::size_t kept = std::min(length_, size_ - 1);
        if (kept < length_) U8_TRUNCATE_IF_INCOMPLETE(out_, 0, kept);
        out_[kept] = '\0';
        return length_;
    }

    /// What the calls answer that give a count with the terminator, ask for the room with a size of 0, and fail
    /// rather than cut.
    int FinishWhole() {
        const std::size_t needed = Finish() + 1;
        if (size_ == 0 || needed <= size_) return static_cast<int>(needed);
        *out_ = '\0';
        SetLastError(ERROR_INSUFFICIENT_BUFFER);
        return 0;
    }

private:
    char* out_;
    std::size_t size_;
    std::size_t length_ = 0;
};
