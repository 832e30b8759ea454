#include "platform/media/mpeg/file_window.h"

#include <cstring>

#include "platform/base/file.h"
#include "platform/media/ffmpeg/ffmpeg.h"

namespace {
constexpr std::size_t BufferBytes = 1 << 18;
}

std::span<const BYTE> FileWindow::At(std::int64_t position, std::size_t wanted) {
    const std::int64_t end = position_ + static_cast<std::int64_t>(filled_);
    const bool isInside = position >= position_ && position <= end;
    if (isInside && position + static_cast<std::int64_t>(wanted) <= end)
        return {buffer_.get() + (position - position_), static_cast<std::size_t>(end - position)};

    if (!buffer_) buffer_ = std::make_unique_for_overwrite<BYTE[]>(BufferBytes);
    const std::size_t kept = isInside ? static_cast<std::size_t>(end - position) : 0;
    std::memmove(buffer_.get(), buffer_.get() + filled_ - kept, kept);
    position_ = position;
    filled_ = kept;
    DWORD read = 0;
    if (SeekFile(file_, position + static_cast<std::int64_t>(kept), FILE_BEGIN) < 0 ||
        !ReadFile(file_, buffer_.get() + kept, static_cast<DWORD>(BufferBytes - kept), &read, nullptr))
        throw MediaFailure{AVERROR(EIO)};
    filled_ += read;
    return {buffer_.get(), filled_};
}
