#include "platform/media/ffmpeg/deinterlacer.h"

extern "C" {
#include <libavutil/pixdesc.h>
}

#include <algorithm>
#include <array>
#include <utility>

#include "platform/base/vector_clones.h"
#include "platform/media/ffmpeg/releases.h"

namespace {

constexpr int SmallestSide = 16;
constexpr int RowAlignment = 64;
constexpr int Noise = 10;  ///< what differs by no more between two pictures hasn't moved
constexpr int LinesBetweenLooks = 16;
/// A cut to another scene looks like a whole picture, too.
constexpr int CertainlyWhole = 8;

/// Forms with a plane of bytes for each kind of samples.
constexpr AVPixelFormat BytePlanes[]{AV_PIX_FMT_YUV420P,  AV_PIX_FMT_YUV422P, AV_PIX_FMT_YUV444P,  AV_PIX_FMT_YUV440P,
                                     AV_PIX_FMT_YUV411P,  AV_PIX_FMT_YUV410P, AV_PIX_FMT_YUVA420P, AV_PIX_FMT_YUVA422P,
                                     AV_PIX_FMT_YUVA444P, AV_PIX_FMT_GBRP,    AV_PIX_FMT_GBRAP,    AV_PIX_FMT_GRAY8,
                                     AV_PIX_FMT_NONE};

// All sums stay within bytes, and nothing goes by reference: so processors count many samples at once.
constexpr BYTE Least(BYTE a, BYTE b) { return a < b ? a : b; }
constexpr BYTE Most(BYTE a, BYTE b) { return a > b ? a : b; }
constexpr BYTE Mean(BYTE a, BYTE b) { return static_cast<BYTE>((a + b + 1) / 2); }
/// By how much the first is larger, if it is.
constexpr BYTE Excess(BYTE a, BYTE b) { return static_cast<BYTE>(Most(a, b) - b); }
constexpr BYTE Distance(BYTE a, BYTE b) { return static_cast<BYTE>(Most(a, b) - Least(a, b)); }

/// A line with the two above and the two below.
using Lines = std::array<const BYTE*, 5>;
constexpr int Up2 = 0, Up = 1, Here = 2, Down = 3, Down2 = 4;

/// Beyond the edges of the picture come the last lines of the same field.
Lines LinesAround(const AVFrame& frame, int plane, int y, int height) {
    Lines lines;
    for (int i = 0; i < 5; ++i) {
        int line = y + i - Here;
        if (line < 0) line += 2;
        if (line >= height) line -= 2;
        lines[i] = frame.data[plane] + std::ptrdiff_t{line} * frame.linesize[plane];
    }
    return lines;
}

/// Processors take many samples at once, and those that are left one by one, which would last longer than all others.
/// So the last ones are done together with some that are done already, and `fill` makes the same of them again.
template <typename Fill>
void FillLine(int begin, int end, const Fill& fill) {
    constexpr int together = 64;
    fill(begin, begin + (end - begin) / together * together);
    if ((end - begin) % together != 0) fill(std::max(begin, end - together), end);
}

/// What lies between two lines of a field, along the edge that crosses them there.
QV_VECTOR_CLONES void FillBetween(const BYTE* __restrict up, const BYTE* __restrict down, int width,
                                  BYTE* __restrict out) {
    constexpr int reach = 2;
    for (const int x : {0, 1, width - 2, width - 1}) out[x] = Mean(up[x], down[x]);
    FillLine(reach, width - reach, [&](int begin, int end) {
        for (int x = begin; x < end; ++x) {
            // One sample further to the left above, and to the right below, when `slant` is 1.
            const auto difference = [&](int slant) {
                const BYTE left = Distance(up[x - 1 - slant], down[x - 1 + slant]);
                const BYTE right = Distance(up[x + 1 - slant], down[x + 1 + slant]);
                return Mean(Mean(left, right), Distance(up[x - slant], down[x + slant]));
            };
            const BYTE straight = difference(0), falling = difference(1), rising = difference(-1);
            const BYTE onFalling = Mean(up[x - 1], down[x + 1]), onRising = Mean(up[x + 1], down[x - 1]);
            const BYTE slanted = falling < rising ? onFalling : onRising;
            out[x] = Least(falling, rising) < straight ? slanted : Mean(up[x], down[x]);
        }
    });
}

/// The line that is there was taken half a picture later, and that of the picture before half a picture earlier. What
/// was made stays as near to them as motion allows, so that all that holds still is sharp.
QV_VECTOR_CLONES void KeepStill(const Lines& before, const Lines& now, int width, BYTE* __restrict out) {
    const BYTE *const earlier = before[Here], *const later = now[Here], *const up = now[Up], *const down = now[Down];
    const BYTE *const upBefore = before[Up], *const downBefore = before[Down];
    const BYTE *const earlierUp = before[Up2], *const earlierDown = before[Down2];
    const BYTE *const laterUp = now[Up2], *const laterDown = now[Down2];
    for (int x = 0; x < width; ++x) {
        const BYTE there = Mean(earlier[x], later[x]);
        const BYTE motionHere = Distance(earlier[x], later[x]) / 2;
        const BYTE motionAround = Mean(Distance(upBefore[x], up[x]), Distance(downBefore[x], down[x]));
        // Stripes are motion, too: lines of one field that are all brighter than those between them, or darker.
        const BYTE farUp = Mean(earlierUp[x], laterUp[x]), farDown = Mean(earlierDown[x], laterDown[x]);
        const BYTE brighter = Least(Least(Excess(there, up[x]), Excess(there, down[x])),
                                    Most(Excess(farUp, up[x]), Excess(farDown, down[x])));
        const BYTE darker = Least(Least(Excess(up[x], there), Excess(down[x], there)),
                                  Most(Excess(up[x], farUp), Excess(down[x], farDown)));
        const BYTE room = Most(Most(motionHere, motionAround), Most(brighter, darker));
        const BYTE least = Excess(there, room);
        const BYTE most = static_cast<BYTE>(there + Least(room, static_cast<BYTE>(255 - there)));
        out[x] = Least(Most(out[x], least), most);
    }
}

/// How far the samples of a field that have moved are from the other field of this picture.
struct Misfit {
    int now = 0;
    int before = 0;  ///< as they were in the picture before
};
QV_VECTOR_CLONES void AddMisfit(const Lines& before, const Lines& now, int width, Misfit& misfit) {
    const BYTE *const earlier = before[Here], *const later = now[Here], *const up = now[Up], *const down = now[Down];
    int sumNow = 0, sumBefore = 0;
    for (int x = 0; x < width; ++x) {
        const BYTE between = Mean(up[x], down[x]);
        const bool hasMoved = Distance(earlier[x], later[x]) > Noise;
        const BYTE misfitNow = Distance(later[x], between), misfitBefore = Distance(earlier[x], between);
        sumNow += hasMoved ? misfitNow : 0;
        sumBefore += hasMoved ? misfitBefore : 0;
    }
    misfit.now += sumNow;
    misfit.before += sumBefore;
}

/// Whether one was taken right after the other. Films that get fewer pictures leave some out.
bool AreNeighbours(const AVFrame& before, const AVFrame& now) {
    const std::int64_t length = DurationOf(before);
    if (length <= 0 || before.pts == AV_NOPTS_VALUE || now.pts == AV_NOPTS_VALUE) return true;
    return 2 * (now.pts - before.pts) < 3 * length;
}

/// Without room for its samples.
FramePtr FrameLike(const AVFrame& picture, int format) {
    FramePtr frame = NewFrame();
    CheckMedia(av_frame_copy_props(frame.get(), &picture));
    frame->format = format;
    frame->width = picture.width;
    frame->height = picture.height;
    return frame;
}

}  // namespace

FramePtr Deinterlacer::FirstMoment(const AVFrame& picture) {
    FramePtr moment(CheckMedia(av_frame_clone(&picture)));
    if (std::min(picture.width, picture.height) >= SmallestSide) {
        const FramePtr before = std::exchange(before_, InPlanes(picture));
        const AVFrame& now = *before_;
        const bool follows =
            before && before->format == now.format && before->width == now.width && before->height == now.height;
        if (!follows) buffers_.reset();
        if (!follows || !IsWhole(*before, now)) moment = WithoutSecondField(follows ? *before : now, now);
    }
    SetFields(*moment, false);
    return moment;
}

FramePtr Deinterlacer::WithoutSecondField(const AVFrame& before, const AVFrame& now) {
    const AVPixelFormat layout = LayoutOf(now.format);
    if (!buffers_) {
        const int bytes = CheckMedia(av_image_get_buffer_size(layout, now.width, now.height, RowAlignment));
        buffers_.reset(CheckMedia(av_buffer_pool_init(bytes + RowAlignment, nullptr)));
    }
    FramePtr made = FrameLike(now, now.format);
    made->buf[0] = CheckMedia(av_buffer_pool_get(buffers_.get()));
    CheckMedia(av_image_fill_arrays(made->data, made->linesize, made->buf[0]->data, layout, now.width, now.height,
                                    RowAlignment));
    const AVPixFmtDescriptor& form = *CheckMedia(av_pix_fmt_desc_get(layout));
    const int kept = IsUpperFirst(now) ? 0 : 1;
    for (int plane = 0; plane < 4 && now.data[plane]; ++plane) {
        const bool isColour = plane == 1 || plane == 2;
        const int width = isColour ? AV_CEIL_RSHIFT(now.width, form.log2_chroma_w) : now.width;
        const int height = isColour ? AV_CEIL_RSHIFT(now.height, form.log2_chroma_h) : now.height;
        for (int y = 0; y < height; ++y) {
            BYTE* const out = made->data[plane] + std::ptrdiff_t{y} * made->linesize[plane];
            const Lines lines = LinesAround(now, plane, y, height);
            if (y % 2 == kept) {
                std::copy_n(lines[Here], width, out);
                continue;
            }
            FillBetween(lines[Up], lines[Down], width, out);
            KeepStill(LinesAround(before, plane, y, height), lines, width, out);
        }
    }
    return made;
}

/// As most films have them.
FramePtr Deinterlacer::InPlanes(const AVFrame& picture) {
    const AVPixelFormat layout = LayoutOf(picture.format);
    const AVPixelFormat nearest = avcodec_find_best_pix_fmt_of_list(BytePlanes, layout, true, nullptr);
    if (nearest == layout) return FramePtr(CheckMedia(av_frame_clone(&picture)));
    FramePtr planes = FrameLike(picture, nearest);
    CheckMedia(av_frame_get_buffer(planes.get(), 0));
    toPlanes_.Scale(picture, *planes, CodeOf(picture), true);
    return planes;
}

/// The fields of a whole picture fit each other better than those of the picture before. Of two moments in turn, one of
/// them fits as well there, whichever the file says comes first, but only in the very next picture.
bool Deinterlacer::IsWhole(const AVFrame& before, const AVFrame& now) {
    if (!AreNeighbours(before, now)) return wholeOnes_ >= CertainlyWhole;
    bool looksWhole = true, hasMoved = false;
    for (int field = 0; field < 2; ++field) {
        Misfit misfit;
        for (int y = LinesBetweenLooks + field; y < now.height - 1; y += LinesBetweenLooks)
            AddMisfit(LinesAround(before, 0, y, now.height), LinesAround(now, 0, y, now.height), now.width, misfit);
        looksWhole &= misfit.now * 4LL < misfit.before * 3LL;
        hasMoved |= misfit.before > 0;
    }
    if (!hasMoved) return wholeOnes_ >= CertainlyWhole;
    wholeOnes_ = std::clamp(wholeOnes_ + (looksWhole ? 1 : -1), 0, 2 * CertainlyWhole);
    return looksWhole && wholeOnes_ >= CertainlyWhole;
}
