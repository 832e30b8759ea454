#include "platform/media/ffmpeg/tape_frames.h"

extern "C" {
#include <libavcodec/dv_profile.h>
}

#include <algorithm>

TapeFrames::TapeFrames(HANDLE file) : file_(file) {
    if (!file || !ReadBlocks(0, first_) || first_[0] != 0x1F) return;
    const AVDVProfile* const profile = av_dv_frame_profile(nullptr, first_.data(), first_.size());
    if (!profile) return;
    frameBytes_ = profile->frame_size;
    fileBytes_ = GetFileSize64(file);
}

/// False where there are none. The file stays where it was.
bool TapeFrames::ReadBlocks(std::int64_t place, Blocks& blocks) const {
    const LONGLONG before = SeekFile(file_, 0, FILE_CURRENT);
    DWORD read = 0;
    const bool isRead = SeekFile(file_, place, FILE_BEGIN) >= 0 &&
                        ReadFile(file_, blocks.data(), static_cast<DWORD>(blocks.size()), &read, nullptr);
    if (SeekFile(file_, before, FILE_BEGIN) < 0 || !isRead || read < blocks.size()) return false;
    for (std::size_t block = 0; block < blocks.size(); block += BlockBytes)
        if ((blocks[block + 1] & 3) != 3) return false;
    return true;
}

/// A hole can also begin inside of a frame.
bool TapeFrames::IsFrame(std::int64_t place) const {
    Blocks blocks;
    const std::int64_t end = place + frameBytes_;
    return ReadBlocks(place, blocks) && (ReadBlocks(end - std::ssize(blocks), blocks) || ReadBlocks(end, blocks));
}

bool TapeFrames::IsBlank(std::span<const BYTE> frame) {
    return frame.size() > Blocks().size() &&
           std::ranges::all_of(frame.subspan(Blocks().size()), [](BYTE byte) { return byte == 0; });
}

void TapeFrames::Mend(std::int64_t place, std::span<BYTE> data) const {
    if (frameBytes_ == 0) return;
    const std::int64_t end = place + std::ssize(data);
    for (std::int64_t frame = place / frameBytes_ * frameBytes_; frame < end; frame += frameBytes_) {
        const bool isCut = frame + frameBytes_ > fileBytes_;  // FFmpeg completes it by the one before
        if (isCut || IsFrame(frame)) continue;
        const std::int64_t from = std::max(frame, place), to = std::min(frame + frameBytes_, end);
        std::fill(data.begin() + (from - place), data.begin() + (to - place), BYTE{0});
        // These tell the size.
        for (const std::int64_t byte : {std::int64_t{3}, std::int64_t{4}, 5 * BlockBytes + 51})
            if (frame + byte >= from && frame + byte < to)
                data[static_cast<std::size_t>(frame + byte - place)] = first_[static_cast<std::size_t>(byte)];
    }
}
