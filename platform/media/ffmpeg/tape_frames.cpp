#include "platform/media/ffmpeg/tape_frames.h"

extern "C" {
#include <libavcodec/dv_profile.h>
}

#include <algorithm>
#include <string_view>
#include <utility>

#include "platform/media/ffmpeg/ffmpeg.h"

namespace {

/// Whether a block has this kind and number. Frames and channels count their sequences of blocks, too.
bool IsBlock(const BYTE* block, int kind, int sequence, int number) {
    return block[0] >> 5 == kind && block[1] >> 4 == sequence && block[2] == number;
}

}  // namespace

TapeFrames::TapeFrames(HANDLE file, std::int64_t begin) : file_(file), begin_(begin), fileBytes_(GetFileSize64(file)) {
    if (!IsBegin(begin) || ReadAt(begin, first_) < first_.size()) return;
    const AVDVProfile* const profile = av_dv_frame_profile(nullptr, first_.data(), first_.size());
    if (!profile) return;
    frameBytes_ = profile->frame_size;
    sequences_ = profile->difseg_size;
}

/// How much there is. The file stays where it was.
std::size_t TapeFrames::ReadAt(std::int64_t place, std::span<BYTE> data) const {
    const LONGLONG before = SeekFile(file_, 0, FILE_CURRENT);
    DWORD read = 0;
    const bool isRead = SeekFile(file_, place, FILE_BEGIN) >= 0 &&
                        ReadFile(file_, data.data(), static_cast<DWORD>(data.size()), &read, nullptr);
    if (SeekFile(file_, before, FILE_BEGIN) < 0 || !isRead) throw MediaFailure{AVERROR(EIO)};
    return read;
}

/// Tapes have scratches: half of the blocks are enough.
bool TapeFrames::IsBegin(std::int64_t place) const {
    constexpr std::pair<int, int> kinds[]{{0, 0}, {1, 0}, {1, 1}, {2, 0}, {2, 1}, {2, 2}};
    constexpr BYTE firstChannel = 7;
    Blocks blocks;
    if (ReadAt(place, blocks) < blocks.size()) return false;
    int right = 0;
    const BYTE* block = blocks.data();
    for (const auto& [kind, number] : kinds) {
        right += IsBlock(block, kind, 0, number) && block[1] == firstChannel;
        block += BlockBytes;
    }
    return right * 2 >= std::ssize(kinds);
}

bool TapeFrames::IsEnd(std::int64_t place) const {
    constexpr int pictures = 4, lastBlock = 134;
    std::array<BYTE, BlockBytes> block;
    return ReadAt(place - BlockBytes, block) == block.size() &&
           IsBlock(block.data(), pictures, sequences_ - 1, lastBlock);
}

/// Holes and cuts can also begin inside of a frame. Of one that the end of the file cuts off, what there is shows.
bool TapeFrames::IsFrame(std::int64_t place) const {
    const std::int64_t end = place + frameBytes_;
    return IsBegin(place) && (end >= fileBytes_ || IsEnd(end) || IsBegin(end));
}

/// Each whole frame belongs to the place that it lies next to, so that nothing before it must be known.
std::optional<std::int64_t> TapeFrames::Find(std::int64_t frame) {
    using namespace std::string_view_literals;
    constexpr std::string_view mark = "\x1F\7\0"sv;
    if (IsFrame(frame)) return frame;
    if (IsFrame(frame + shift_)) return frame + shift_;
    const std::int64_t from = std::max(frame - frameBytes_ / 2, begin_);
    around_.resize(static_cast<std::size_t>(frame + frameBytes_ / 2 - from));
    const std::string_view around(reinterpret_cast<const char*>(around_.data()), ReadAt(from, around_));
    for (std::size_t at = around.find(mark); at != around.npos; at = around.find(mark, at + 1)) {
        const std::int64_t place = from + static_cast<std::int64_t>(at);
        if (!IsFrame(place)) continue;
        shift_ = place - frame;
        return place;
    }
    return {};
}

void TapeFrames::MakeBlank(std::int64_t offset, std::span<BYTE> data) const {
    std::ranges::fill(data, BYTE{0});
    // These tell the size.
    for (const std::int64_t byte : {std::int64_t{3}, std::int64_t{4}, 5 * BlockBytes + 51})
        if (byte >= offset && byte < offset + std::ssize(data))
            data[static_cast<std::size_t>(byte - offset)] = first_[static_cast<std::size_t>(byte)];
}

bool TapeFrames::IsBlank(std::span<const BYTE> frame) {
    return frame.size() > Blocks().size() &&
           std::ranges::all_of(frame.subspan(Blocks().size()), [](BYTE byte) { return byte == 0; });
}

std::size_t TapeFrames::Read(std::int64_t place, std::span<BYTE> data) {
    if (frameBytes_ == 0 || place < begin_) return ReadAt(place, data);
    const std::int64_t offset = (place - begin_) % frameBytes_, frame = place - offset;
    data = data.first(static_cast<std::size_t>(std::min(std::ssize(data), frameBytes_ - offset)));
    if (std::exchange(wanted_, frame) != frame) found_ = Find(frame);
    if (found_) return ReadAt(*found_ + offset, data);
    if (frame + frameBytes_ > fileBytes_) return 0;
    MakeBlank(offset, data);
    return data.size();
}
