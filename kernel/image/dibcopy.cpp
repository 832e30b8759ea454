#include "kernel/image/dibcopy.h"

#include <algorithm>
#include <climits>
#include <cstring>
#include <vector>

#include "kernel/image/dibcopy_subpixel.h"
#include "kernel/image/fixed.h"
#include "kernel/image/palette.h"
#include "kernel/image/pixel_rows.h"
#include "kernel/image/scale.h"
#include "kernel/image/xchg_blend.h"
#include "kernel/image/xchg_pixels.h"
#include "platform/screen/gdi.h"

namespace {

constexpr bool Is32Bit(QVPIXELTYPE type) { return type == QVPIXEL_RGB32 || type == QVPIXEL_RGBA32; }

LONG ToLong(LONGLONG value) { return static_cast<LONG>(std::clamp<LONGLONG>(value, INT_MIN, INT_MAX)); }

LONG Width(const RECT& rectangle) { return ToLong(LONGLONG{rectangle.right} - rectangle.left); }
LONG Height(const RECT& rectangle) { return ToLong(LONGLONG{rectangle.bottom} - rectangle.top); }

/// One side of a copy, clipped.
template <class Rows>
struct Picture {
    QVPIXELTYPE type;
    Rows rows;
    RECT area;
    DibPalette colours;

    /// In the order of memory: row 0 is the lowest one of the area.
    auto* Row(LONG index) const { return rows[area.bottom - 1 - index]; }
};

struct CopyJob {
    CopyJob(const BITMAPINFOHEADER* destinationDib, void* destinationPixels, LONG destinationStride,
            const BITMAPINFOHEADER* sourceDib, const void* sourcePixels, LONG sourceStride, DWORD options)
        : destination{QvGetPixelType(destinationDib),
                      RowsOfDib(destinationDib, destinationPixels, destinationStride),
                      {},
                      DibPalette(destinationDib)},
          source{
              QvGetPixelType(sourceDib), RowsOfDib(sourceDib, sourcePixels, sourceStride), {}, DibPalette(sourceDib)},
          flags(options) {}

    Picture<DibRows> destination;
    Picture<ConstDibRows> source;
    RECT trims;
    DWORD flags;
    InverseMap inverseMap;
    QVXCHGFUNCS exchange;

    LONG Columns() const { return Width(destination.area); }
    LONG Rows() const { return Height(destination.area); }
    LONG SourceColumns() const { return Width(source.area); }
    LONG SourceRows() const { return Height(source.area); }
    bool IsScaled() const { return Columns() != SourceColumns() || Rows() != SourceRows(); }
    bool IsSmooth() const { return (flags & QVDIB_QUALITY) >= QVDIB_QUALITY_SMOOTH; }
};

// ---- Same size

void FloatsToBytes(const BYTE* from, LONG count, BYTE* to) {
    for (LONG i = 0; i < count * 4; ++i) {
        float value;
        std::memcpy(&value, from + i * sizeof value, sizeof value);
        value *= 255;
        to[i] = static_cast<BYTE>(value > 0 ? std::min(value, 255.0f) : 0.0f);
    }
}

void ExchangeRow(QVXCHGFUNCS& exchange, LONG count) {
    for (LONG i = 0; i < count / 4; ++i) {
        exchange.readFour(&exchange);
        exchange.writeFour(&exchange);
    }
    for (LONG i = 0; i < count % 4; ++i) {
        exchange.readOne(&exchange);
        exchange.writeOne(&exchange);
    }
}

void CopyRow(CopyJob& job, const BYTE* from, BYTE* to, std::vector<QVRGBA>& line) {
    const QVPIXELTYPE fromType = job.source.type, toType = job.destination.type;
    const LONG count = job.Columns(), fromX = job.source.area.left, toX = job.destination.area.left;
    const LONG fromBits = BitsPerPixel(fromType), toBits = BitsPerPixel(toType);
    const BYTE* firstFrom = from + LONGLONG{fromX} * fromBits / 8;
    BYTE* firstTo = to + LONGLONG{toX} * toBits / 8;

    if (fromType == toType && fromBits > 8) {
        std::memcpy(firstTo, firstFrom, std::size_t(count) * fromBits / 8);
    } else if (fromType == QVPIXEL_RGBAFLOAT && Is32Bit(toType)) {
        FloatsToBytes(firstFrom, count, firstTo);
    } else if (HasNarrowKernels(fromType) && Is32Bit(toType)) {
        ReadPixelRow(fromType, job.source.colours.colours, firstFrom, count, reinterpret_cast<QVRGBA*>(firstTo));
    } else if (HasNarrowKernels(fromType) && HasNarrowKernels(toType)) {
        line.resize(count);
        ReadPixelRow(fromType, job.source.colours.colours, firstFrom, count, line.data());
        WritePixelRow(toType, job.inverseMap.get(), line.data(), count, firstTo);
    } else {
        SetSource(job.exchange, from, fromX);
        SetDestination(job.exchange, to, toX);
        ExchangeRow(job.exchange, count);
    }
}

void CopyUnscaled(CopyJob& job) {
    std::vector<QVRGBA> line;
    for (LONG y = 0; y < job.Rows(); ++y) CopyRow(job, job.source.Row(y), job.destination.Row(y), line);
}

// ---- Another size

LONGLONG EndAlignedStep(LONG from, LONG to) { return LONGLONG{from - 1} * FixedOne / std::max(to - 1, 1); }

/// Where the destination's pixels along one axis lie in the source. The last one always takes the last pixel.
std::vector<PixelPair> PairsAlong(LONG from, LONG to, LONGLONG step) {
    std::vector<PixelPair> pairs;
    for (LONG i = 0; i < to; ++i) {
        const LONGLONG position = i * step;
        const LONG first = i == to - 1 ? from - 1 : static_cast<LONG>(std::min<LONGLONG>(position >> 14, from - 1));
        pairs.push_back({first, std::min(first + 1, from - 1), static_cast<LONG>(position & FixedFraction)});
    }
    return pairs;
}

/// Columns without a right neighbour are mixed with the row below only.
std::vector<PixelPair> ColumnPairs(LONG from, LONG to, LONGLONG step) {
    std::vector<PixelPair> pairs = PairsAlong(from, to, step);
    for (PixelPair& pair : pairs)
        if (!pair.HasNeighbour()) pair.fraction = 0;
    return pairs;
}

/// Points the readers at a source row and the one that counts as the row below.
const BYTE* SelectRows(CopyJob& job, const PixelPair& rows) {
    job.exchange.rowOffset = rows.HasNeighbour() ? static_cast<LONG>(job.source.rows.stride) : 0;
    job.exchange.fractionY = rows.fraction;
    return job.source.Row(rows.first);
}

void ReadSample(CopyJob& job, const BYTE* row, const PixelPair& columns) {
    QVXCHGFUNCS& exchange = job.exchange;
    SetSource(exchange, row, job.source.area.left + columns.first);
    exchange.fractionX = columns.fraction;
    (columns.HasNeighbour() ? exchange.readInterpolated : exchange.readVertical)(&exchange);
}

void ScaleThroughKernels(CopyJob& job, const std::vector<PixelPair>& columns, const std::vector<PixelPair>& rows) {
    QVXCHGFUNCS& exchange = job.exchange;
    const LONG count = job.Columns(), inFours = (count - 2) / 4 * 4;
    for (LONG y = 0; y < job.Rows(); ++y) {
        const BYTE* from = SelectRows(job, rows[y]);
        SetDestination(exchange, job.destination.Row(y), job.destination.area.left);
        LONG x = 0;
        for (; x < inFours; x += 4) {
            for (LONG i = 3; i >= 0; --i) {
                ReadSample(job, from, columns[x + i]);
                exchange.pixels[i] = exchange.pixels[0];
            }
            exchange.writeFour(&exchange);
        }
        for (; x < count; ++x) {
            ReadSample(job, from, columns[x]);
            exchange.writeOne(&exchange);
        }
    }
}

/// Source rows in the 8-bit working form. Neighbours are kept, since the next destination row often needs them again.
class SourceLines {
public:
    explicit SourceLines(const CopyJob& job) : job_(job) {}

    const QVRGBA* operator[](LONG row) {
        const Picture<ConstDibRows>& source = job_.source;
        const BYTE* from = source.Row(row) + LONGLONG{source.area.left} * BitsPerPixel(source.type) / 8;
        if (Is32Bit(source.type)) return reinterpret_cast<const QVRGBA*>(from);
        Line& line = lines_[row % 2];
        if (line.row != row) {
            line.pixels.resize(job_.SourceColumns());
            ReadPixelRow(source.type, source.colours.colours, from, job_.SourceColumns(), line.pixels.data());
            line.row = row;
        }
        return line.pixels.data();
    }

private:
    struct Line {
        LONG row = -1;
        std::vector<QVRGBA> pixels;
    };
    const CopyJob& job_;
    Line lines_[2];
};

/// The same as through the kernels, for the types with 8 bits a channel.
void ScaleLines(CopyJob& job, const std::vector<PixelPair>& columns, const std::vector<PixelPair>& rows) {
    const LONG count = job.Columns();
    const bool interpolate = job.exchange.flags & QVDIB_INTERPOLATE;
    const QVPIXELTYPE type = job.destination.type;
    SourceLines lines(job);
    std::vector<QVRGBA> mixed(count);
    for (LONG y = 0; y < job.Rows(); ++y) {
        const QVRGBA* upper = lines[rows[y].first];
        if (interpolate)
            MixPixelRows(columns.data(), count, upper, lines[rows[y].second], rows[y].fraction, mixed.data());
        else
            for (LONG x = 0; x < count; ++x) mixed[x] = upper[columns[x].first];
        if (Is32Bit(type) && !Is32Bit(job.source.type))
            for (QVRGBA& pixel : mixed) pixel.alpha = 255;  // mixing may lose a step
        BYTE* to = job.destination.Row(y) + LONGLONG{job.destination.area.left} * BitsPerPixel(type) / 8;
        WritePixelRow(type, job.inverseMap.get(), mixed.data(), count, to);
    }
}

void CopyScaled(CopyJob& job) {
    const auto step = [&](LONG from, LONG to) {
        return job.IsSmooth() ? EndAlignedStep(from, to) : LONGLONG{from} * FixedOne / to;
    };
    const auto columns = ColumnPairs(job.SourceColumns(), job.Columns(), step(job.SourceColumns(), job.Columns()));
    const auto rows = PairsAlong(job.SourceRows(), job.Rows(), step(job.SourceRows(), job.Rows()));
    if (job.exchange.flags & QVDIB_WIDE)
        ScaleThroughKernels(job, columns, rows);
    else
        ScaleLines(job, columns, rows);
}

// ---- Feathered edges

/// How far a source pixel lies inside the edges that fade into the destination.
class Feather {
public:
    Feather(const CopyJob& job, LONGLONG stepX, LONGLONG stepY)
        : flags_(job.flags),
          width_(job.exchange.flagByte),
          size_{job.SourceColumns(), job.SourceRows()},
          trims_(job.trims) {
        if (!job.IsScaled()) return;
        const auto scaled = [](LONG value, LONGLONG step) { return static_cast<LONG>(value * step / FixedOne); };
        width_ = scaled(width_, std::max(stepX, stepY));
        trims_ = {scaled(trims_.left, stepX), scaled(trims_.top, stepY), scaled(trims_.right, stepX),
                  scaled(trims_.bottom, stepY)};
    }

    /// The destination's share of 65536 at a row (counted as in memory) and column of the source.
    LONG ShareAt(LONG row, LONG column) const {
        LONG depth = 0;
        const auto fromStart = [&](LONG index, LONG trim) { depth = std::max(depth, width_ - (trim + index)); };
        const auto fromEnd = [&](LONG index, LONG trim, LONG size) {
            depth = std::max(depth, index - trim - size + width_ + 1);
        };
        if (flags_ & QVDIB_FEATHERBOTTOM) fromStart(row, trims_.top);
        if (flags_ & QVDIB_FEATHERTOP) fromEnd(row, trims_.bottom, size_.cy);
        if (flags_ & QVDIB_FEATHERLEFT) fromStart(column, trims_.left);
        if (flags_ & QVDIB_FEATHERRIGHT) fromEnd(column, trims_.right, size_.cx);
        return depth * (0xFFFF / (width_ + 1));
    }

private:
    DWORD flags_;
    LONG width_;
    SIZE size_;
    RECT trims_;
};

void CopyFeathered(CopyJob& job) {
    QVXCHGFUNCS &exchange = job.exchange, old;
    const QVXCHGPARAMS parameters{.operation = BlendMix};
    QvXCHGGetFunctionPointers(job.source.type, job.destination.type, job.flags, &old, &parameters);
    old.sourcePalette = job.destination.colours.colours;

    const bool scaled = job.IsScaled();
    const LONGLONG stepX = scaled ? EndAlignedStep(job.SourceColumns(), job.Columns()) : FixedOne;
    const LONGLONG stepY = scaled ? EndAlignedStep(job.SourceRows(), job.Rows()) : FixedOne;
    const Feather feather(job, stepX, stepY);
    for (LONG y = 0; y < job.Rows(); ++y) {
        const auto sourceY = static_cast<LONG>(y * stepY >> 14);
        const LONG below = y == job.Rows() - 1 ? sourceY : std::min(sourceY + 1, job.SourceRows() - 1);
        const BYTE* from = SelectRows(job, {sourceY, below, static_cast<LONG>(y * stepY & FixedFraction)});
        SetDestination(exchange, job.destination.Row(y), job.destination.area.left);
        for (LONG x = 0; x < job.Columns(); ++x) {
            const auto sourceX = static_cast<LONG>(x * stepX >> 14);
            if (scaled) {
                const LONG right = x == job.Columns() - 1 ? sourceX : std::min(sourceX + 1, job.SourceColumns() - 1);
                ReadSample(job, from, {sourceX, right, static_cast<LONG>(x * stepX & FixedFraction)});
            } else {
                SetSource(exchange, from, job.source.area.left + x);
                exchange.readOne(&exchange);
            }
            if (const LONG share = feather.ShareAt(sourceY, sourceX); share > 0) {
                old.source = exchange.destination;
                old.sourceBit = exchange.destinationBit;
                old.readOne(&old);
                exchange.pixels[1] = old.pixels[0];
                exchange.parameters.factor = static_cast<WORD>(share);
                exchange.parameters.factor8 = static_cast<BYTE>(share / 256);
                old.blendOne(&exchange);
            }
            exchange.writeOne(&exchange);
        }
    }
}

// ---- Which way a copy goes

/// Cuts `cut` to its bounds; `other` loses the same part, measured against the size of the bounds.
void ClipPair(RECT& cut, RECT& other, const RECT& bounds) {
    if (IsRectEmpty(&bounds) || cut.left >= bounds.right || cut.right <= bounds.left || cut.top >= bounds.bottom ||
        cut.bottom <= bounds.top) {
        cut = other = {};
        return;
    }
    const auto clip = [](LONG& low, LONG& high, LONG& otherLow, LONG& otherHigh, LONG from, LONG to) {
        const LONGLONG cutLow = std::max<LONGLONG>(LONGLONG{from} - low, 0);
        const LONGLONG cutHigh = std::max<LONGLONG>(LONGLONG{high} - to, 0);
        const LONGLONG size = LONGLONG{otherHigh} - otherLow, bound = to - from;
        otherLow = ToLong(otherLow + size * cutLow / bound);
        otherHigh = ToLong(otherHigh - size * cutHigh / bound);
        low = ToLong(low + cutLow);
        high = ToLong(high - cutHigh);
    };
    clip(cut.left, cut.right, other.left, other.right, bounds.left, bounds.right);
    clip(cut.top, cut.bottom, other.top, other.bottom, bounds.top, bounds.bottom);
}

void CopyWholePixels(CopyJob& job, const BITMAPINFOHEADER* destinationDib, const RECT& destinationRect,
                     const BITMAPINFOHEADER* sourceDib, const RECT& sourceRect) {
    QvDibPrepareRects(destinationDib, &job.destination.area, &destinationRect, sourceDib, &job.source.area, &sourceRect,
                      &job.trims);
    if (job.SourceColumns() <= 0 || job.SourceRows() <= 0 || job.Columns() <= 0 || job.Rows() <= 0) return;
    if (FAILED(MakeInverseMap(destinationDib, &job.inverseMap))) return;
    QvXCHGGetFunctionPointers(job.destination.type, job.source.type, job.flags, &job.exchange, nullptr);
    job.exchange.sourcePalette = job.source.colours.colours;
    job.exchange.destinationPalette = job.destination.colours.colours;
    job.exchange.inverseMap = job.inverseMap.get();

    if (job.flags & QVDIB_FEATHER) return CopyFeathered(job);
    if (job.IsScaled()) return CopyScaled(job);
    CopyUnscaled(job);
}

/// Pictures of 24 bits only have one for areas.
bool HaveScaler(QVPIXELTYPE a, QVPIXELTYPE b, bool averagesAreas) {
    return (Is32Bit(a) && Is32Bit(b)) || (a == b && (a == QVPIXEL_RGBAFLOAT || (a == QVPIXEL_RGB24 && averagesAreas)));
}

/// Areas are averaged within one type only, so a source of another one is converted first.
HRESULT ConvertTo(QVPIXELTYPE type, const BITMAPINFOHEADER* dib, const void* pixels, LONG stride, UniqueDib* out) {
    BITMAPINFOHEADER* made;
    const HRESULT hr = QvDibAlloc(&made, type, dib->biWidth, dib->biHeight, nullptr, 0, 0);
    if (FAILED(hr)) return hr;
    out->reset(made);
    return QvDibCopy(made, nullptr, nullptr, 0, dib, pixels, nullptr, stride, QVDIB_QUALITY_SMOOTH);
}

/// The scalers count in 18.14 fixed point.
bool FitsFixedPoint(const RECT& rectangle) {
    const auto fits = [](LONG value) { return value >= INT_MIN / FixedOne && value <= INT_MAX / FixedOne; };
    return fits(rectangle.left) && fits(rectangle.top) && fits(rectangle.right) && fits(rectangle.bottom);
}

bool HasFraction(const RECT& rectangle) {
    return ((rectangle.left | rectangle.top | rectangle.right | rectangle.bottom) & FixedFraction) != 0;
}

}  // namespace

HRESULT QvDibCopy(const BITMAPINFOHEADER* destinationDib, void* destinationPixels, const RECT* destinationRect,
                  LONG destinationStride, const BITMAPINFOHEADER* sourceDib, const void* sourcePixels,
                  const RECT* sourceRect, LONG sourceStride, DWORD flags) {
    CopyJob job(destinationDib, destinationPixels, destinationStride, sourceDib, sourcePixels, sourceStride, flags);
    if (!IsPixelType(job.destination.type) || !IsPixelType(job.source.type)) return S_OK;

    const bool inFixedPoint = flags & QVDIB_FIXEDPOINT;
    const bool subPixel =
        inFixedPoint && job.IsSmooth() &&
        ((destinationRect && HasFraction(*destinationRect)) || (sourceRect && HasFraction(*sourceRect)));
    const auto take = [&](const RECT* given, const BITMAPINFOHEADER* dib) {
        if (!given) return subPixel ? ToFixed(WholeRect(dib)) : WholeRect(dib);
        return inFixedPoint && !subPixel ? ToWholePixels(*given) : *given;
    };
    const RECT to = take(destinationRect, destinationDib), from = take(sourceRect, sourceDib);

    const bool averagesAreas = flags & QVDIB_AREA && (Width(from) > Width(to) || Height(from) > Height(to));
    const bool fits = FitsFixedPoint(WholeRect(destinationDib)) && FitsFixedPoint(WholeRect(sourceDib)) &&
                      (subPixel || (FitsFixedPoint(to) && FitsFixedPoint(from)));
    const bool mayScale = job.IsSmooth() && fits;
    if (mayScale && HaveScaler(job.destination.type, job.source.type, averagesAreas)) {
        const bool cubic = flags & QVDIB_BICUBIC;
        const QVDIBSCALE whole = cubic ? QvDibScale_BiCubic : QvDibScale_Bilinear;
        const QVDIBSCALE parts = cubic ? QvDibScale_BiCubicSubPixel : QvDibScale_BilinearSubPixel;
        const SIZE toSize{destinationDib->biWidth, destinationDib->biHeight};
        const SIZE fromSize{sourceDib->biWidth, sourceDib->biHeight};
        return (subPixel ? parts : whole)(
            job.destination.rows[0], &toSize, static_cast<LONG>(-job.destination.rows.stride),
            destinationRect ? &to : nullptr, job.source.rows[0], &fromSize, static_cast<LONG>(-job.source.rows.stride),
            sourceRect ? &from : nullptr, BitsPerPixel(job.source.type) / 8, averagesAreas,
            (flags & QVDIB_HARDEDGES) != 0);
    }
    if (mayScale && averagesAreas && !(flags & QVDIB_FEATHER) &&
        HaveScaler(job.destination.type, job.destination.type, true)) {
        UniqueDib alike;
        const HRESULT hr = ConvertTo(job.destination.type, sourceDib, sourcePixels, sourceStride, &alike);
        return FAILED(hr) ? hr
                          : QvDibCopy(destinationDib, destinationPixels, destinationRect, destinationStride,
                                      alike.get(), nullptr, sourceRect, 0, flags);
    }
    if (!subPixel) {
        CopyWholePixels(job, destinationDib, to, sourceDib, from);
        return S_OK;
    }
    QVDIBSUBPIXELPARAM parameters;
    if (DibPrepareSubpixelParam(&parameters, destinationDib, destinationPixels, destinationRect, destinationStride,
                                sourceDib, sourcePixels, sourceRect, sourceStride, flags))
        CopySubPixel(parameters);
    DibCleanupSubpixelParam(&parameters);
    return S_OK;
}

void QvDibPrepareRects(const BITMAPINFOHEADER* destinationDib, RECT* destinationOut, const RECT* destinationRect,
                       const BITMAPINFOHEADER* sourceDib, RECT* sourceOut, const RECT* sourceRect, RECT* trims) {
    const RECT wholeDestination = WholeRect(destinationDib), wholeSource = WholeRect(sourceDib);
    RECT to = destinationRect ? *destinationRect : wholeDestination;
    RECT from = sourceRect ? *sourceRect : wholeSource;
    const RECT before = from;
    ClipPair(from, to, wholeSource);
    ClipPair(to, from, wholeDestination);
    *destinationOut = destinationRect ? to : wholeDestination;
    *sourceOut = sourceRect ? from : wholeSource;
    if (!trims) return;
    *trims = {};
    if (!sourceRect) return;
    const auto lost = [](LONG larger, LONG smaller) { return ToLong(LONGLONG{larger} - smaller); };
    *trims = {lost(from.left, before.left), lost(from.top, before.top), lost(before.right, from.right),
              lost(before.bottom, from.bottom)};
}
