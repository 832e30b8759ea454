#include "kernel/image/scale_area.h"

#include <algorithm>
#include <array>

namespace {

// From these scales on the cubic filters round the share of each pixel towards zero instead of down.
constexpr LONG StrongRowReduction = 2072609;     // 126.5 pixels become one
constexpr LONG StrongColumnReduction = 1019921;  // 62.25 pixels become one

/// The stretch of the source that one destination pixel covers along an averaged axis.
struct Span {
    LONG start, length;

    LONG First() const { return start >> 14; }
    LONG Last() const { return std::max(First(), FixedCeil(LONGLONG{start} + length) - 1); }
    /// The part of a source pixel that lies inside.
    LONG Overlap(LONG pixel) const {
        const LONGLONG low = std::max<LONGLONG>(LONGLONG{pixel} * FixedOne, start);
        const LONGLONG high = std::min<LONGLONG>((LONGLONG{pixel} + 1) * FixedOne, LONGLONG{start} + length);
        return static_cast<LONG>(high - low);
    }
};

std::vector<Span> SpansOf(const CoveredPixels& covered, LONG start, LONG scale) {
    std::vector<Span> spans;
    for (LONG i = 0; i < covered.count; ++i) {
        spans.push_back({start, FixedMultiply(covered.Coverage(i), scale)});
        start += spans.back().length;
    }
    return spans;
}

/// Overlaps and weights of 16384, in whole numbers.
struct ByteRules {
    using Channel = BYTE;
    using Number = LONGLONG;
    static Number Share(LONGLONG fixed) { return fixed; }
    static Number Reduce(Number sum) { return sum >> 14; }
    static Number ReduceTap(Number sum, bool strong) { return strong ? sum / FixedOne : sum >> 14; }
    static Number CubicWeight(LONG position, LONG tap) { return GetCubicWeights().fixed[CubicPhase(position)][tap]; }
    static Number Finish(Number sum, LONGLONG area) {
        return std::clamp<Number>(sum / std::max<LONGLONG>(area, 1), 0, 255);
    }
    static BYTE Mix(BYTE old, Number value, LONG coverage) {
        return MixCovered(old, static_cast<LONG>(value), coverage);
    }
    static constexpr Number CubicRounding = FixedOne / 2;
};

struct FloatRules {
    using Channel = float;
    using Number = double;
    static Number Share(LONGLONG fixed) { return static_cast<Number>(fixed) / FixedOne; }
    static Number Reduce(Number sum) { return sum; }
    static Number ReduceTap(Number sum, bool) { return sum; }
    static Number CubicWeight(LONG position, LONG tap) { return GetCubicWeights().real[CubicPhase(position)][tap]; }
    static Number Finish(Number sum, LONGLONG area) { return sum * (1 / Share(area)); }
    static float Mix(float old, Number value, LONG coverage) {
        return MixCovered(old, static_cast<float>(value), static_cast<float>(Share(coverage)));
    }
    static constexpr Number CubicRounding = 0;
};

/// Pictures have four channels, or three when nobody asks for opacity.
template <class Rules, LONG Channels>
class Averager {
    using Channel = typename Rules::Channel;
    using Number = typename Rules::Number;
    using Pixel = std::array<Number, Channels>;

public:
    Averager(const ScaleJob& job, ScaleFilter filter)
        : job_(job),
          geometry_(job.geometry),
          columns_(geometry_.clippedDestination.left, geometry_.clippedDestination.right),
          rows_(geometry_.clippedDestination.top, geometry_.clippedDestination.bottom),
          cubic_(filter == ScaleFilter::Cubic && !(ColumnsShrink() && RowsShrink())) {}

    void Draw() {
        if (ColumnsShrink() && RowsShrink()) return AverageBoth();
        if (RowsShrink()) return AverageRows();
        AverageColumns();
    }

private:
    bool ColumnsShrink() const { return geometry_.scaleX > FixedOne; }
    bool RowsShrink() const { return geometry_.scaleY > FixedOne; }

    /// The source pixels that an interpolated position mixes, each with its weight.
    struct Taps {
        LONG count;
        LONG index[4];
        Number weight[4];
    };

    static Taps LinearTaps(LONG position, LONG low, LONG high) {
        const LONG last = std::max(low >> 14, FixedCeil(high) - 1), index = position >> 14;
        if (index >= last) return {1, {last}, {Rules::Share(FixedOne)}};
        const LONG fraction = position & FixedFraction;
        return {2, {index, index + 1}, {Rules::Share(FixedOne - fraction), Rules::Share(fraction)}};
    }

    static Taps CubicTaps(LONG position, LONG size) {
        Taps taps{4, {}, {}};
        for (LONG t = 0; t < taps.count; ++t) {
            taps.index[t] = std::clamp(FirstCubicTap(position) + t, 0, size - 1);
            taps.weight[t] = Rules::CubicWeight(position, t);
        }
        return taps;
    }

    void AverageBoth() {
        const auto across = SpansOf(columns_, geometry_.sample.left, geometry_.scaleX);
        const auto down = SpansOf(rows_, geometry_.sample.top, geometry_.scaleY);
        const LONGLONG whole = LONGLONG{geometry_.scaleX} * geometry_.scaleY >> 14;
        for (LONG y = 0; y < rows_.count; ++y) {
            for (LONG x = 0; x < columns_.count; ++x) {
                Pixel sum{};
                for (LONG row = down[y].First(); row <= down[y].Last(); ++row) {
                    const Number overlapY = Rules::Share(down[y].Overlap(row));
                    for (LONG column = across[x].First(); column <= across[x].Last(); ++column) {
                        const Number overlap = Rules::Reduce(Rules::Share(across[x].Overlap(column)) * overlapY);
                        Add(sum, overlap, row, column);
                    }
                }
                Store(x, y, sum, whole, LONGLONG{across[x].length} * down[y].length >> 14);
            }
        }
    }

    void AverageRows() {
        const auto down = SpansOf(rows_, geometry_.sample.top, geometry_.scaleY);
        const bool strong = geometry_.scaleY >= StrongRowReduction;
        const LONG step = cubic_ ? geometry_.scaleX : geometry_.edgeStepX;
        const LONG start = geometry_.sample.left + (cubic_ ? step / 2 + FixedOne / 2 : 0);
        const auto positions = WalkSource(columns_.count, start, step, [&](LONG i) { return columns_.Coverage(i); });
        for (LONG x = 0; x < columns_.count; ++x) {
            const Taps taps = cubic_ ? CubicTaps(positions[x], job_.sourceSize.cx)
                                     : LinearTaps(positions[x], geometry_.sample.left, geometry_.sample.right);
            for (LONG y = 0; y < rows_.count; ++y) {
                const Pixel sum = cubic_
                                      ? SumCubic(taps, strong, [&](LONG column) { return SumColumn(down[y], column); })
                                      : SumLinearColumns(taps, down[y]);
                Store(x, y, sum, geometry_.scaleY, down[y].length);
            }
        }
    }

    void AverageColumns() {
        const auto across = SpansOf(columns_, geometry_.sample.left, geometry_.scaleX);
        const bool strong = geometry_.scaleX >= StrongColumnReduction;
        const LONG step = cubic_ ? geometry_.scaleY : geometry_.edgeStepY;
        const LONG start = geometry_.sample.top + (cubic_ ? step / 2 + FixedOne / 2 : 0);
        const auto positions = WalkSource(
            rows_.count, start, step, [&](LONG i) { return i + 1 == rows_.count - 1 ? rows_.Coverage(i) : FixedOne; });
        for (LONG y = 0; y < rows_.count; ++y) {
            const Taps taps = cubic_ ? CubicTaps(positions[y], job_.sourceSize.cy)
                                     : LinearTaps(positions[y], geometry_.sample.top, geometry_.sample.bottom);
            for (LONG x = 0; x < columns_.count; ++x) {
                const auto sumRow = [&](LONG row) { return SumRow(across[x], row); };
                Pixel sum{};
                if (cubic_) {
                    sum = SumCubic(taps, strong, sumRow);
                } else if (taps.count == 1 || y == rows_.count - 1) {
                    sum = sumRow(taps.index[0]);
                } else {
                    const Pixel upper = sumRow(taps.index[0]), lower = sumRow(taps.index[1]);
                    for (LONG c = 0; c < Channels; ++c)
                        sum[c] = Rules::Reduce(upper[c] * taps.weight[0] + lower[c] * taps.weight[1]);
                }
                Store(x, y, sum, geometry_.scaleX, across[x].length);
            }
        }
    }

    void Add(Pixel& sum, Number share, LONG row, LONG column) const {
        const Channel* pixel = SourceRow<Channel>(geometry_, row) + std::ptrdiff_t{column} * Channels;
        for (LONG c = 0; c < Channels; ++c) sum[c] += share * pixel[c];
    }

    Pixel SumColumn(const Span& rows, LONG column) const {
        Pixel sum{};
        for (LONG row = rows.First(); row <= rows.Last(); ++row) Add(sum, Rules::Share(rows.Overlap(row)), row, column);
        return sum;
    }

    Pixel SumRow(const Span& columns, LONG row) const {
        Pixel sum{};
        for (LONG column = columns.First(); column <= columns.Last(); ++column)
            Add(sum, Rules::Share(columns.Overlap(column)), row, column);
        return sum;
    }

    Pixel SumLinearColumns(const Taps& columns, const Span& rows) const {
        Pixel sum{};
        for (LONG row = rows.First(); row <= rows.Last(); ++row) {
            Pixel mixed{};
            for (LONG t = 0; t < columns.count; ++t) Add(mixed, columns.weight[t], row, columns.index[t]);
            for (LONG c = 0; c < Channels; ++c) sum[c] += Rules::Share(rows.Overlap(row)) * Rules::Reduce(mixed[c]);
        }
        return sum;
    }

    template <class SumOf>
    static Pixel SumCubic(const Taps& taps, bool strong, SumOf sumOf) {
        Pixel sum;
        sum.fill(Rules::CubicRounding);
        for (LONG t = 0; t < taps.count; ++t) {
            const Pixel tap = sumOf(taps.index[t]);
            for (LONG c = 0; c < Channels; ++c) sum[c] += Rules::ReduceTap(tap[c] * taps.weight[t], strong);
        }
        return sum;
    }

    /// `whole` is the source area of a whole pixel, `own` that of this one.
    void Store(LONG x, LONG y, const Pixel& sum, LONGLONG whole, LONGLONG own) {
        Channel* out =
            DestinationRow<Channel>(geometry_, rows_.first + y) + std::ptrdiff_t{columns_.first + x} * Channels;
        const LONG coverage = FixedMultiply(columns_.Coverage(x), rows_.Coverage(y));
        const bool soft = coverage < FixedOne && !job_.hardEdges;
        if (soft && own == 0) return;
        for (LONG c = 0; c < Channels; ++c) {
            Number value = Rules::Finish(sum[c], soft ? own : whole);
            if (cubic_ && std::is_same_v<Channel, float>) value = value > 0 ? std::min<Number>(value, 1) : 0;
            out[c] = soft ? Rules::Mix(out[c], value, coverage) : static_cast<Channel>(value);
        }
    }

    const ScaleJob& job_;
    const QVSCALEPARAM& geometry_;
    const CoveredPixels columns_, rows_;
    const bool cubic_;  ///< along the axis that doesn't shrink
};

}  // namespace

void AverageBytes(const ScaleJob& job, ScaleFilter filter) { Averager<ByteRules, ChannelCount>(job, filter).Draw(); }
void AveragePlainBytes(const ScaleJob& job, ScaleFilter filter) { Averager<ByteRules, 3>(job, filter).Draw(); }
void AverageFloats(const ScaleJob& job, ScaleFilter filter) { Averager<FloatRules, ChannelCount>(job, filter).Draw(); }
