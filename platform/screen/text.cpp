#include <algorithm>
#include <mutex>
#include <numeric>

#include "platform/screen/text_run.h"
#include "platform/screen/typeface.h"

namespace {

std::string_view TextOf(LPCSTR text, int length) {
    return text && length > 0 ? std::string_view(text, static_cast<std::size_t>(length)) : std::string_view();
}

const std::vector<TextPiece>& Compose(const DeviceContext& dc, std::string_view text) {
    thread_local std::vector<TextPiece> pieces;
    pieces.clear();
    dc.state.font.object->typeface->Compose(text, dc.Scale(), !dc.IsOneBit(), pieces);
    return pieces;
}

std::uint32_t Blend(std::uint32_t below, std::uint32_t above, std::uint32_t weight) {
    // Red and blue at once: they have room between them.
    const std::uint32_t redBlue = below & 0xFF00FF, green = below & 0x00FF00;
    const std::uint32_t mixedRedBlue = redBlue + (((above & 0xFF00FF) - redBlue) * weight >> 8);
    const std::uint32_t mixedGreen = green + (((above & 0x00FF00) - green) * weight >> 8);
    return (mixedRedBlue & 0xFF00FF) | (mixedGreen & 0x00FF00);
}

/// Where a text goes: from its pen along its baseline. Fonts may be turned by quarters.
struct Direction {
    int x, y;
};
Direction DirectionOf(int quarterTurns) {
    constexpr Direction directions[] = {{1, 0}, {0, -1}, {-1, 0}, {0, 1}};
    return directions[quarterTurns];
}

// A box beside the pen, given as if the text ran to the right.
RECT Turned(const RECT& box, POINT pen, int quarterTurns) {
    RECT turned = box;
    for (int i = 0; i < quarterTurns; ++i) turned = {turned.top, -turned.right, turned.bottom, -turned.left};
    return Moved(turned, pen.x, pen.y);
}

template <typename Dots, typename PixelOf>
void DrawDots(Surface& surface, const Dots& dots, const RECT& box, POINT pen, const RECT& clip, PixelOf&& pixelOf) {
    std::uint32_t* const pixels = surface.Pixels();
    const std::ptrdiff_t stride = surface.Stride();
    if (Covers(clip, box)) {
        std::uint32_t* const origin = pixels + pen.y * stride + pen.x;
        for (const auto& dot : dots) {
            std::uint32_t& target = origin[dot.y * stride + dot.x];
            target = Blend(target, pixelOf(dot), dot.weight);
        }
    } else if (!IsEmpty(Common(clip, box))) {
        for (const auto& dot : dots) {
            const int x = pen.x + dot.x, y = pen.y + dot.y;
            if (x < clip.left || x >= clip.right || y < clip.top || y >= clip.bottom) continue;
            pixels[y * stride + x] = Blend(pixels[y * stride + x], pixelOf(dot), dot.weight);
        }
    }
}

void DrawGlyph(Surface& surface, const Glyph& glyph, POINT pen, const RECT& clip, std::uint32_t pixel) {
    const RECT box = Moved(glyph.box, pen.x, pen.y);
    DrawDots(surface, glyph.dots, box, pen, clip, [pixel](const Glyph::Dot&) { return pixel; });
    DrawDots(surface, glyph.coloured, box, pen, clip, [](const Glyph::ColouredDot& dot) { return dot.pixel; });
}

/// Draws with the left end of the baseline at `pen`. With `advances` each byte takes that width in place of its own.
void DrawGlyphs(Drawing& drawing, POINT pen, const RECT& bounds, std::string_view text, const int* advances) {
    DeviceContext& dc = *drawing;
    const FontObject& font = *dc.state.font.object;
    const Typeface& typeface = *font.typeface;
    const Direction direction = DirectionOf(typeface.QuarterTurns());
    const int scale = dc.Scale();
    const std::uint32_t pixel = dc.PixelFor(dc.state.textColour);

    std::lock_guard guard(Typeface::GlyphLock());
    const std::vector<TextPiece>& pieces = Compose(dc, text);
    thread_local std::vector<int> places;  // of each piece, from the pen
    places.clear();
    int width = 0;
    RECT inked{};  // in pixels, from the pen
    for (const TextPiece& piece : pieces) {
        places.push_back(width);
        if (advances) {
            for (int i = 0; i < piece.bytes; ++i) width += *advances++;
        } else {
            width += piece.advance;
        }
        const int along = places.back() * scale;
        inked = CommonBox(inked, Moved(piece.glyph->box, along * direction.x, along * direction.y));
    }
    const auto down = [scale](int pixels) { return pixels / scale - (pixels % scale < 0); };
    const RECT area{down(inked.left), down(inked.top), -down(-inked.right), -down(-inked.bottom)};
    drawing.ForEachVisible(Common(bounds, Moved(area, pen.x, pen.y)), [&](const RECT& part) {
        const RECT clip = Scaled(part, scale);
        for (std::size_t i = 0; i < pieces.size(); ++i) {
            const POINT at{(pen.x + places[i] * direction.x) * scale, (pen.y + places[i] * direction.y) * scale};
            DrawGlyph(*dc.surface, *pieces[i].glyph, at, clip, pixel);
        }
    });

    const int thickness = std::max(1, typeface.Metrics().emHeight / 14);
    const auto rule = [&](int y) {
        const RECT line = Turned({0, y, width, y + thickness}, pen, typeface.QuarterTurns());
        drawing.Fill(Common(bounds, line), Ink::Plain(pixel));
    };
    if (font.description.lfUnderline) rule(1);
    if (font.description.lfStrikeOut) rule(-typeface.Metrics().emHeight / 3);
}

/// From the pen to the top left corner of a line, and back.
POINT Beside(POINT pen, int along, int down, int quarterTurns) {
    const Direction direction = DirectionOf(quarterTurns);
    return {pen.x + along * direction.x - down * direction.y, pen.y + along * direction.y + down * direction.x};
}

void DrawOnBackground(Drawing& drawing, POINT pen, const RECT& bounds, std::string_view text, int width,
                      const int* advances) {
    const DeviceContext& dc = *drawing;
    const Typeface& typeface = *dc.state.font.object->typeface;
    if (dc.state.backMode == OPAQUE) {
        const RECT line{0, -typeface.Metrics().ascent, width, typeface.Metrics().descent};
        drawing.Fill(Common(bounds, Turned(line, pen, typeface.QuarterTurns())),
                     Ink::Plain(dc.PixelFor(dc.state.backColour)));
    }
    DrawGlyphs(drawing, pen, bounds, text, advances);
}

}  // namespace

SIZE MeasureText(const DeviceContext& dc, std::string_view text) {
    const Typeface& typeface = *dc.state.font.object->typeface;
    std::lock_guard guard(Typeface::GlyphLock());
    int width = 0;
    for (const TextPiece& piece : Compose(dc, text)) width += piece.advance;
    return {width, typeface.Metrics().ascent + typeface.Metrics().descent};
}

int FittingBytes(const DeviceContext& dc, std::string_view text, int width) {
    std::lock_guard guard(Typeface::GlyphLock());
    int bytes = 0;
    for (const TextPiece& piece : Compose(dc, text)) {
        if (piece.advance > width) {
            const auto start = static_cast<std::size_t>(bytes), length = static_cast<std::size_t>(piece.bytes);
            Typeface& typeface = *dc.state.font.object->typeface;
            return bytes + typeface.FittingPart(text.substr(start, length), width, dc.Scale(), !dc.IsOneBit());
        }
        width -= piece.advance;
        bytes += piece.bytes;
    }
    return bytes;
}

void DrawTextLine(Drawing& drawing, POINT topLeft, const RECT& bounds, std::string_view text) {
    const Typeface& typeface = *drawing->state.font.object->typeface;
    const POINT pen = Beside(topLeft, 0, typeface.Metrics().ascent, typeface.QuarterTurns());
    const int width = drawing->state.backMode == OPAQUE ? MeasureText(*drawing, text).cx : 0;
    DrawOnBackground(drawing, pen, bounds, text, width, nullptr);
}

BOOL GetTextExtentPoint32(HDC handle, LPCSTR text, int length, SIZE* size) {
    const auto dc = FindDeviceContext(handle);
    if (!dc) return FALSE;
    *size = MeasureText(*dc, TextOf(text, length));
    return TRUE;
}

BOOL GetTextExtentExPoint(HDC handle, LPCSTR text, int length, int maximum, int* fits, int* positions, SIZE* size) {
    const auto dc = FindDeviceContext(handle);
    if (!dc) return FALSE;
    const std::string_view whole = TextOf(text, length);
    *size = MeasureText(*dc, whole);
    if (fits) *fits = FittingBytes(*dc, whole, maximum);
    if (!positions) return TRUE;
    std::lock_guard guard(Typeface::GlyphLock());
    int width = 0;
    for (const TextPiece& piece : Compose(*dc, whole)) {
        width += piece.advance;
        positions = std::fill_n(positions, piece.bytes, width);
    }
    return TRUE;
}

std::vector<LetterEdges> EdgesOfLetters(HDC handle, std::string_view text) {
    const auto dc = FindDeviceContext(handle);
    std::vector<LetterEdges> edges;
    if (!dc) return edges;
    std::lock_guard guard(Typeface::GlyphLock());
    int left = 0;
    for (const TextPiece& piece : Compose(*dc, text)) {
        if (piece.letters)
            for (const LetterEdges& letter : *piece.letters) edges.push_back({left + letter.begin, left + letter.end});
        else
            edges.insert(edges.end(), static_cast<std::size_t>(piece.bytes), {left, left + piece.advance});
        left += piece.advance;
    }
    return edges;
}

BOOL TextOut(HDC dc, int x, int y, LPCSTR text, int length) {
    return ExtTextOut(dc, x, y, 0, nullptr, text, static_cast<UINT>(std::max(length, 0)), nullptr);
}

BOOL ExtTextOut(HDC handle, int x, int y, UINT options, const RECT* rectangle, LPCSTR text, UINT length,
                const int* advances) {
    Drawing drawing(handle);
    if (!drawing) return FALSE;
    DeviceContext& dc = *drawing;
    if (!rectangle) options = 0;
    const RECT area = options ? dc.ToSurface(*rectangle) : Everywhere;
    if (IsEmpty(area)) return TRUE;
    if (options & ETO_OPAQUE) drawing.Fill(area, Ink::Plain(dc.PixelFor(dc.state.backColour)));

    const std::string_view run = TextOf(text, static_cast<int>(length));
    if (run.empty()) return TRUE;
    const UINT align = dc.state.textAlign;
    const bool isFilledAlready = (options & ETO_OPAQUE) && (options & ETO_CLIPPED);
    int width = 0;
    if ((dc.state.backMode == OPAQUE && !isFilledAlready) || (align & TA_CENTER) != TA_LEFT)
        width = advances ? std::accumulate(advances, advances + run.size(), 0) : MeasureText(dc, run).cx;

    const Typeface& typeface = *dc.state.font.object->typeface;
    int along = 0, down = typeface.Metrics().ascent;
    if ((align & TA_CENTER) == TA_CENTER)
        along = -width / 2;
    else if (align & TA_RIGHT)
        along = -width;
    if ((align & TA_BASELINE) == TA_BASELINE)
        down = 0;
    else if (align & TA_BOTTOM)
        down = -typeface.Metrics().descent;

    const POINT pen = Beside(dc.ToSurface(x, y), along, down, typeface.QuarterTurns());
    const RECT bounds = options & ETO_CLIPPED ? area : Everywhere;
    if (isFilledAlready)
        DrawGlyphs(drawing, pen, bounds, run, advances);
    else
        DrawOnBackground(drawing, pen, bounds, run, width, advances);
    return TRUE;
}
