#include "platform/media/mpeg/picture_track.h"

#include <algorithm>
#include <cstring>

namespace {

constexpr BYTE PictureCode = 0x00;
constexpr BYTE LastSliceCode = 0xAF;
constexpr BYTE SequenceCode = 0xB3;
constexpr BYTE GroupCode = 0xB8;
constexpr std::size_t MostHeaderBytes = 1 << 14;

/// Stamps in the order of decoding are less than this away from the times of showing.
constexpr std::int64_t LooseFields = 10;

/// Goes on to just behind the next start code, which `last` then holds, or to the end.
const BYTE* FindStartCode(const BYTE* at, const BYTE* end, DWORD& last) {
    // The first bytes may complete a code that began in the data before.
    for (int i = 0; i < 3 && at < end; ++i) {
        const bool isCode = (last & 0xFFFFFF) == 1;
        last = last << 8 | *at++;
        if (isCode) return at;
    }
    if (at == end) return end;
    // The third byte of a code is rarer than the first two, above all in what fills streams up.
    for (const BYTE* one = at - 1; one + 1 < end; ++one) {
        one = static_cast<const BYTE*>(std::memchr(one, 1, static_cast<std::size_t>(end - 1 - one)));
        if (!one) break;
        if (one[-1] != 0 || one[-2] != 0) continue;
        last = 0x100u | one[1];
        return one + 2;
    }
    last = static_cast<DWORD>(end[-4]) << 24 | end[-3] << 16 | end[-2] << 8 | end[-1];
    return end;
}

/// By which the times of groups count.
int WholeRate(const Fraction& rate) {
    return static_cast<int>((rate.numerator + rate.denominator - 1) / rate.denominator);
}

}  // namespace

void PictureTrack::Add(std::span<const BYTE> data, std::int64_t packet, std::int64_t stamp) {
    trail_.Add(offset_, packet, stamp);
    const BYTE* at = data.data();
    const BYTE* const end = at + data.size();
    while (at < end) {
        const BYTE* next = FindStartCode(at, end, lastBytes_);
        if (isInHeaders_ && headers_.size() < MostHeaderBytes) headers_.insert(headers_.end(), at, next);
        offset_ += next - at;
        at = next;
        if (lastBytes_ >> 8 != 1) continue;
        const BYTE code = static_cast<BYTE>(lastBytes_);
        if (code == PictureCode || code == SequenceCode || code == GroupCode)
            BeginHeaders(offset_ - 4, code);
        else if (code <= LastSliceCode && isInHeaders_)
            EndHeaders();
    }
    trail_.Forget(isInHeaders_ ? headersBegin_ : offset_ - 4);
    Settle();
}

void PictureTrack::BeginHeaders(std::int64_t offset, BYTE code) {
    if (!isInHeaders_) {
        isInHeaders_ = true;
        headersBegin_ = offset;
        headersStamp_ = NoStamp;
        headers_ = {0, 0, 1, code};
    }
    if (code == PictureCode) headersStamp_ = trail_.TakeStamp(offset);
}

void PictureTrack::EndHeaders() {
    isInHeaders_ = false;
    const std::optional<PictureHeaders> headers = ReadPictureHeaders(headers_);
    if (!headers) return;
    const bool isSecondField = current_ && current_->structure + headers->structure == 3 && !headers->sequence;
    if (isSecondField) {
        current_->structure = 3;
        return;
    }
    CloseUnit(headersBegin_);
    if (headers->sequence) {
        sequence_ = *headers->sequence;
        sequenceBytes_.assign(headers_.begin(), headers_.begin() + static_cast<std::ptrdiff_t>(headers->sequenceBytes));
        if (format_.width == 0) format_ = sequence_;
    }
    if (sequence_.width == 0) {
        axis_.SetCut();
        return;
    }
    Count(*headers);

    const std::int64_t fieldTicks = TicksPerSecond * sequence_.rate.denominator / sequence_.rate.numerator / 2;
    current_ = Picture{static_cast<std::uint32_t>(table_.units.size()),
                       headers->type,
                       headers->structure,
                       headers->isClosedGroup,
                       headers->isBrokenGroup,
                       headersStamp_,
                       axis_.Agrees(headersStamp_),
                       FieldsOf(*headers, sequence_.isProgressive) * fieldTicks,
                       fieldTicks,
                       true};
    if (headers->type == PictureType::Intra) AddEntry(*headers);
    if (!firstNumber_ && headers->type == PictureType::Intra && headers->groupTime) {
        firstNumber_ = headers->groupTime->Number(WholeRate(sequence_.rate)) + headers->orderInGroup;
    }
    table_.units.emplace_back(0, UnitUse::Hidden, 0);
}

void PictureTrack::Count(const PictureHeaders& headers) {
    lastOrder_ = headers.orderInGroup;
    if (headers.type == PictureType::Bidirectional) {
        nextOrder_ = lastOrder_ + 1;
        return;
    }
    if (headers.groupTime) groupTime_ = headers.groupTime;
    nextOrder_ = headers.groupTime ? 0 : anchorOrder_ + 1;
    anchorOrder_ = lastOrder_;
}

bool PictureTrack::IsFollowedBy(const PictureHeaders& next) const {
    constexpr int mostBetweenAnchors = 8;
    if (!current_) return false;
    const int order = next.orderInGroup;
    const bool isGroupWhole = nextOrder_ == anchorOrder_;
    if (next.groupTime) {
        const int rate = WholeRate(sequence_.rate);
        return isGroupWhole && groupTime_ &&
               next.groupTime->Number(rate) == groupTime_->Number(rate) + anchorOrder_ + 1;
    }
    if (order == lastOrder_) return current_->structure != 3;
    if (next.type == PictureType::Bidirectional) return order == nextOrder_ && !isGroupWhole;
    return isGroupWhole && order > anchorOrder_ && order <= anchorOrder_ + 1 + mostBetweenAnchors;
}

void PictureTrack::BeginCount() {
    trail_.ForgetStamps();
    headersStamp_ = NoStamp;
    if (current_) current_->stamp = NoStamp;
    if (waiting_) waiting_->stamp = NoStamp;
}

void PictureTrack::CloseUnit(std::int64_t end) {
    const auto bytes = static_cast<std::uint64_t>(end - unitBegin_);
    unitBegin_ = end;
    if (!current_) return table_.AddWaste(bytes);
    table_.units.back().size = std::min(bytes, LargestUnit);
    const Picture picture = *std::exchange(current_, std::nullopt);
    if (bytes > LargestUnit) table_.AddWaste(bytes - LargestUnit);
    Arrange(picture);
}

void PictureTrack::AddEntry(const PictureHeaders& headers) {
    UnitEntry entry{NoStart, 0, 0, static_cast<std::uint32_t>(table_.units.size()), -1};
    if (!trail_.Locate(headersBegin_, entry)) return;
    if (!headers.sequence) {
        if (table_.sequences.empty() || table_.sequences.back() != sequenceBytes_)
            table_.sequences.push_back(sequenceBytes_);
        entry.sequence = static_cast<std::int32_t>(table_.sequences.size() - 1);
    }
    table_.entries.push_back(entry);
}

/// Pictures that others refer to come before those that show earlier.
void PictureTrack::Arrange(Picture picture) {
    Unit& unit = table_.units[picture.unit];
    if (anchors_ == 0 && picture.type != PictureType::Intra) {
        unit.use = UnitUse::None;
        axis_.SetCut();
        return;
    }
    if (picture.type == PictureType::Bidirectional) {
        CheckOrder(picture);
        picture.isWhole = areLeadingWhole_ && !hasLostAnchor_;
        return Show(picture);
    }
    const bool isIntra = picture.type == PictureType::Intra;
    picture.isWhole = isIntra || !hasLostAnchor_;
    if (waiting_) Show(*waiting_);
    if (anchors_ == 0 && axis_.FilmNumber() > 0) unit.use = UnitUse::First;
    areLeadingWhole_ = !isIntra || picture.isClosedGroup || (anchors_ > 0 && !picture.isBrokenGroup && !hasLostAnchor_);
    if (isIntra) hasLostAnchor_ = false;
    waiting_ = picture;
    ++anchors_;
}

/// This picture shows before the one that waits. Where its stamp says otherwise, the one that it belongs to was lost,
/// or the stamps are in the order of decoding.
void PictureTrack::CheckOrder(const Picture& picture) {
    if (!waiting_ || picture.stamp == NoStamp || waiting_->stamp == NoStamp || !axis_.IsPlaced()) return;
    const std::int64_t distance = axis_.TimeOf(picture.stamp) - axis_.TimeOf(waiting_->stamp);
    if (distance > LooseFields * picture.fieldTicks) {
        Show(*std::exchange(waiting_, std::nullopt));
        hasLostAnchor_ = true;
    } else {
        areStampsLoose_ = distance > 0;
    }
}

void PictureTrack::Show(const Picture& picture) {
    Unit& unit = table_.units[picture.unit];
    if (!picture.isWhole) {
        // The last picture stays for its time.
        unit.use = UnitUse::None;
        if (hasShown_)
            axis_.MoveTo(std::max(axis_.Now(), PlaceOf(picture) + picture.ticks));
        else
            axis_.SetCut();
        return;
    }
    lastTicks_ = PlaceOf(picture);
    hasShown_ = true;
    unit.start = FrameAt(lastTicks_);
    if (unit.use == UnitUse::Hidden) unit.use = UnitUse::Shown;
    axis_.MoveTo(lastTicks_ + picture.ticks);
    table_.length = FrameAt(axis_.Now());

    const bool isLeading = picture.type == PictureType::Bidirectional;
    for (auto entry = table_.entries.rbegin(); entry != table_.entries.rend() && entry->start == NoStart; ++entry) {
        const bool isReached =
            isLeading ? entry->unit < picture.unit && waiting_ && waiting_->isClosedGroup : entry->unit == picture.unit;
        if (isReached) entry->start = unit.start;
    }
}

/// Where a picture follows the one before, unless its stamp tells of lost or surplus pictures.
std::int64_t PictureTrack::PlaceOf(const Picture& picture) {
    constexpr std::int64_t longestOverlap = TicksPerSecond / 2;
    const std::int64_t now = axis_.Now();
    if (picture.stamp == NoStamp) return now;
    const std::int64_t distance = axis_.TimeOf(picture.stamp) - now;
    const bool isOtherCount = distance > LongestGap || distance < -longestOverlap;
    if (!axis_.IsPlaced() || (isOtherCount && !axis_.HasGapBefore(picture.agrees))) {
        const std::int64_t begin = now + TimeBefore(picture);
        axis_.Place(picture.stamp, begin, picture.agrees);
        return begin;
    }
    const std::int64_t half = distance < 0 ? -picture.fieldTicks / 2 : picture.fieldTicks / 2;
    const std::int64_t fields = (distance + half) / picture.fieldTicks;
    const std::int64_t suspected = std::exchange(suspectedFields_, 0);
    if (std::abs(fields) < 2) return now;
    // A single stamp can be wrong: small distances count when the next picture has them, too.
    if (std::abs(fields) < LooseFields && (areStampsLoose_ || suspected == 0 || std::abs(fields - suspected) > 1)) {
        suspectedFields_ = fields;
        return now;
    }
    return std::max(now + fields * picture.fieldTicks, lastTicks_);
}

/// How long a film is only heard, in whole frames. Less than two come from the way in which it was written.
std::int64_t PictureTrack::TimeBefore(const Picture& first) const {
    if (hasShown_ || axis_.SoundBegin() == NoStamp) return 0;
    const std::int64_t frame = FrameTicks(), ticks = (first.stamp - axis_.SoundBegin()) * TicksPerStamp;
    return ticks < 2 * frame || ticks > LongestGap ? 0 : (ticks + frame - 1) / frame * frame;
}

/// The first frame at or behind this time.
std::int64_t PictureTrack::FrameAt(std::int64_t ticks) const {
    const std::int64_t frame = FrameTicks();
    return (ticks + frame - 1 - frame / 64) / frame;
}

void PictureTrack::BeginFilm() {
    End();
    anchors_ = 0;
    areLeadingWhole_ = hasShown_ = hasLostAnchor_ = false;
}

void PictureTrack::End() {
    isInHeaders_ = false;
    lastBytes_ = ~0u;
    CloseUnit(offset_);
    if (waiting_) Show(*std::exchange(waiting_, std::nullopt));
    Settle();
}

void PictureTrack::Settle() {
    table_.settled = waiting_   ? waiting_->unit
                     : current_ ? current_->unit
                                : static_cast<std::uint32_t>(table_.units.size());
}
