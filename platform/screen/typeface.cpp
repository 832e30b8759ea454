#include "platform/screen/typeface.h"

#include <cairo-ft.h>
#include <fontconfig/fontconfig.h>
#include <pango/pangocairo.h>

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <mutex>

#include "platform/base/text.h"
#include "platform/base/utf8.h"
#include "platform/base/whole_characters.h"
#include "platform/screen/letters.h"
#include "platform/screen/pixels.h"

namespace {

// Names by which the program asks for the interface typeface, and for the fixed one.
constexpr std::string_view InterfaceNames[] = {"Helv",   "Small Fonts", "MS Sans Serif", "MS Shell Dlg",
                                               "Tahoma", "Arial",       "System",        ""};
constexpr std::string_view FixedNames[] = {"Courier New", "Courier", "Fixedsys", "Terminal"};
constexpr const char* InterfaceFamily = "Inter";
constexpr const char* FixedFamily = "JetBrains Mono";

constexpr int DefaultEmHeight = 11;
constexpr int MaximumEmHeight = 1000;
// Thin strokes of small letters look pale when their coverage is taken as it is.
constexpr double ThinStrokeExponent = 0.8;
constexpr std::size_t MaximumRuns = 4096;

template <std::size_t Count>
bool IsOneOf(std::string_view name, const std::string_view (&names)[Count]) {
    return std::any_of(names, names + Count, [&](std::string_view other) { return EqualNoCase(name, other); });
}

struct PatternDeleter {
    void operator()(FcPattern* pattern) const { FcPatternDestroy(pattern); }
};
using Pattern = std::unique_ptr<FcPattern, PatternDeleter>;

void AddFamily(FcPattern* pattern, const char* family) {
    FcPatternAddString(pattern, FC_FAMILY, reinterpret_cast<const FcChar8*>(family));
}

bool HasFamily(FcPattern* pattern, std::string_view wanted) {
    FcChar8* family = nullptr;
    for (int i = 0; FcPatternGetString(pattern, FC_FAMILY, i, &family) == FcResultMatch; ++i)
        if (EqualNoCase(reinterpret_cast<const char*>(family), wanted)) return true;
    return false;
}

std::string FirstFamily(FcPattern* pattern) {
    FcChar8* family = nullptr;
    return FcPatternGetString(pattern, FC_FAMILY, 0, &family) == FcResultMatch ? reinterpret_cast<char*>(family) : "";
}

Pattern MatchFont(const std::string& family, const char* standIn, const char* generic, int weight, bool italic) {
    const Pattern wanted(FcPatternCreate());
    if (!family.empty()) AddFamily(wanted.get(), family.c_str());
    AddFamily(wanted.get(), standIn);
    AddFamily(wanted.get(), generic);
    FcPatternAddInteger(wanted.get(), FC_WEIGHT, FcWeightFromOpenType(weight));
    FcPatternAddInteger(wanted.get(), FC_SLANT, italic ? FC_SLANT_ITALIC : FC_SLANT_ROMAN);
    FcConfigSubstitute(nullptr, wanted.get(), FcMatchPattern);
    FcDefaultSubstitute(wanted.get());
    FcResult result;
    return Pattern(FcFontMatch(nullptr, wanted.get(), &result));
}

/// A picture to draw a glyph into: of what it covers alone, or with its colours.
template <typename Pixel>
class GlyphPicture {
public:
    GlyphPicture(int width, int height)
        : surface_(cairo_image_surface_create(Format, width, height)), context_(cairo_create(surface_)) {}
    ~GlyphPicture() {
        cairo_destroy(context_);
        cairo_surface_destroy(surface_);
    }
    GlyphPicture(const GlyphPicture&) = delete;
    GlyphPicture& operator=(const GlyphPicture&) = delete;

    cairo_t* Context() const { return context_; }
    int Width() const { return cairo_image_surface_get_width(surface_); }
    int Height() const { return cairo_image_surface_get_height(surface_); }
    const Pixel* Row(int y) const {
        cairo_surface_flush(surface_);
        const BYTE* const data = cairo_image_surface_get_data(surface_);
        return reinterpret_cast<const Pixel*>(data + y * cairo_image_surface_get_stride(surface_));
    }

private:
    static constexpr cairo_format_t Format = sizeof(Pixel) == 1 ? CAIRO_FORMAT_A8 : CAIRO_FORMAT_ARGB32;

    cairo_surface_t* surface_;
    cairo_t* context_;
};
using CoveragePicture = GlyphPicture<BYTE>;
using ColourPicture = GlyphPicture<std::uint32_t>;

Glyph::Dot DotAt(int x, int y, double coverage) {
    return {static_cast<std::int16_t>(x), static_cast<std::int16_t>(y),
            static_cast<std::uint16_t>(std::lround(256 * coverage))};
}

/// What was drawn with its pen at (originX, originY), each pixel's coverage raised to an exponent.
Glyph Taken(const CoveragePicture& picture, int originX, int originY, double exponent) {
    Glyph glyph;
    for (int y = 0; y < picture.Height(); ++y) {
        const BYTE* const row = picture.Row(y);
        for (int x = 0; x < picture.Width(); ++x)
            if (row[x]) glyph.dots.push_back(DotAt(x - originX, y - originY, std::pow(row[x] / 255.0, exponent)));
    }
    return glyph;
}

/// What was drawn once in black and once in white. Pixels that are the same in both have colours of their own.
Glyph Taken(const ColourPicture& black, const ColourPicture& white, int originX, int originY) {
    Glyph glyph;
    for (int y = 0; y < black.Height(); ++y) {
        const std::uint32_t *const blackRow = black.Row(y), *const whiteRow = white.Row(y);
        for (int x = 0; x < black.Width(); ++x) {
            const std::uint32_t pixel = blackRow[x], alpha = pixel >> 24;
            if (alpha == 0) continue;
            const Glyph::Dot dot = DotAt(x - originX, y - originY, alpha / 255.0);
            if (pixel != whiteRow[x]) {
                glyph.dots.push_back(dot);
                continue;
            }
            const auto part = [&](int shift) { return ((pixel >> shift & 0xFF) * 255 / alpha) << shift; };
            glyph.coloured.push_back({dot, part(16) | part(8) | part(0)});
        }
    }
    return glyph;
}

constexpr BYTE FirstWesternLetter = 0xA0;

struct Caches {
    Lock lock;
    Lock glyphLock;
    std::map<std::string, std::shared_ptr<Typeface>> typefaces;
};

Caches& TheCaches() {
    static Caches& caches = *new Caches;
    return caches;
}

}  // namespace

Lock& Typeface::GlyphLock() { return TheCaches().glyphLock; }

std::shared_ptr<Typeface> Typeface::Find(const LOGFONT& description) {
    char key[128];
    const int turns = description.lfOrientation ? description.lfOrientation : description.lfEscapement;
    FormatBounded(key, sizeof(key), "%d %d %d %d %d %s", description.lfHeight, description.lfWeight,
                  description.lfItalic != 0, turns, description.lfPitchAndFamily & 3, description.lfFaceName);
    Caches& caches = TheCaches();
    std::lock_guard guard(caches.lock);
    std::shared_ptr<Typeface>& typeface = caches.typefaces[key];
    if (!typeface) typeface = std::make_shared<Typeface>(description);
    return typeface;
}

void Typeface::ForgetAll() {
    Caches& caches = TheCaches();
    std::lock_guard guard(caches.lock);
    caches.typefaces.clear();
}

Typeface::Typeface(const LOGFONT& description)
    : weight_(description.lfWeight == FW_DONTCARE ? FW_NORMAL : std::clamp(description.lfWeight, 1, 1000)),
      isItalic_(description.lfItalic != 0) {
    const int turn = description.lfOrientation ? description.lfOrientation : description.lfEscapement;
    quarterTurns_ = ((turn + 450) / 900 % 4 + 4) % 4;

    const std::string name = description.lfFaceName;
    const bool isInterface = IsOneOf(name, InterfaceNames);
    isFixedPitch_ = IsOneOf(name, FixedNames) || (!isInterface && (description.lfPitchAndFamily & 3) == FIXED_PITCH);
    if (!isInterface && !IsOneOf(name, FixedNames)) wantedFamily_ = name;
    const Pattern font = MatchFont(wantedFamily_, isFixedPitch_ ? FixedFamily : InterfaceFamily,
                                   isFixedPitch_ ? "monospace" : "sans-serif", weight_, isItalic_);
    const bool isThere = wantedFamily_.empty() || (font && HasFamily(font.get(), wantedFamily_));
    family_ = isThere || !font ? name : FirstFamily(font.get());
    face_ = font ? cairo_ft_font_face_create_for_pattern(font.get())
                 : cairo_toy_font_face_create("sans-serif", CAIRO_FONT_SLANT_NORMAL, CAIRO_FONT_WEIGHT_NORMAL);

    // A positive height is that of the whole line, a negative one that of the characters.
    metrics_.emHeight = std::clamp(std::abs(description.lfHeight), 0, MaximumEmHeight);
    if (metrics_.emHeight == 0) metrics_.emHeight = DefaultEmHeight;
    unscaled_ = FontAt(1, true);
    cairo_font_extents_t extents;
    cairo_scaled_font_extents(unscaled_.get(), &extents);
    if (description.lfHeight > 0) {
        const double lineHeight = extents.ascent + extents.descent;
        metrics_.emHeight =
            std::max(1, static_cast<int>(std::lround(metrics_.emHeight * metrics_.emHeight / lineHeight)));
        unscaled_ = FontAt(1, true);
        cairo_scaled_font_extents(unscaled_.get(), &extents);
    }
    metrics_.ascent = static_cast<int>(std::lround(extents.ascent));
    metrics_.descent = static_cast<int>(std::lround(extents.ascent + extents.descent)) - metrics_.ascent;
    metrics_.maximumWidth = static_cast<int>(std::ceil(extents.max_x_advance));
    cairo_text_extents_t letter;
    cairo_scaled_font_text_extents(unscaled_.get(), "x", &letter);
    metrics_.averageWidth = static_cast<int>(std::lround(letter.x_advance));
}

Typeface::~Typeface() {
    sets_.clear();
    unscaled_.reset();
    cairo_font_face_destroy(face_);
}

std::shared_ptr<cairo_scaled_font_t> Typeface::FontAt(int scale, bool smooth) const {
    cairo_matrix_t size, identity;
    cairo_matrix_init_scale(&size, metrics_.emHeight * scale, metrics_.emHeight * scale);
    cairo_matrix_init_identity(&identity);
    cairo_font_options_t* options = cairo_font_options_create();
    cairo_font_options_set_antialias(options, smooth ? CAIRO_ANTIALIAS_GRAY : CAIRO_ANTIALIAS_NONE);
    cairo_font_options_set_hint_style(options, smooth ? CAIRO_HINT_STYLE_SLIGHT : CAIRO_HINT_STYLE_FULL);
    cairo_font_options_set_hint_metrics(options, CAIRO_HINT_METRICS_OFF);
    cairo_scaled_font_t* font = cairo_scaled_font_create(face_, &size, &identity, options);
    cairo_font_options_destroy(options);
    return {font, cairo_scaled_font_destroy};
}

Typeface::GlyphSet& Typeface::SetFor(int scale, bool smooth) {
    GlyphSet& set = sets_[{scale, smooth}];
    if (!set.font) {
        set.font = FontAt(scale, smooth);
        cairo_font_extents_t extents;
        cairo_scaled_font_extents(set.font.get(), &extents);
        set.rise = metrics_.ascent * scale - static_cast<int>(std::lround(extents.ascent));
        set.scale = scale;
        set.smooth = smooth;
    }
    return set;
}

Glyph Typeface::Turned(Glyph glyph) const {
    const auto turn = [&](Glyph::Dot& dot) {
        for (int i = 0; i < quarterTurns_; ++i) dot = {dot.y, static_cast<std::int16_t>(-1 - dot.x), dot.weight};
        const RECT pixel{dot.x, dot.y, dot.x + 1, dot.y + 1};
        glyph.box = IsEmpty(glyph.box) ? pixel : CommonBox(glyph.box, pixel);
    };
    std::ranges::for_each(glyph.dots, turn);
    std::ranges::for_each(glyph.coloured, turn);
    return glyph;
}

Typeface::KnownGlyph Typeface::MakeGlyph(const GlyphSet& set, std::string_view character) const {
    cairo_glyph_t* glyphs = nullptr;
    int count = 0;
    if (static_cast<BYTE>(character[0]) >= 0x20 && character[0] != 0x7F)
        cairo_scaled_font_text_to_glyphs(set.font.get(), 0, 0, character.data(), static_cast<int>(character.size()),
                                         &glyphs, &count, nullptr, nullptr, nullptr);
    const std::unique_ptr<cairo_glyph_t, void (*)(cairo_glyph_t*)> owner(glyphs, cairo_glyph_free);
    if (count == 0) return {};
    if (glyphs[0].index == 0) return MakeForeignGlyph(set, character);

    cairo_text_extents_t natural, scaled;
    cairo_scaled_font_glyph_extents(unscaled_.get(), glyphs, 1, &natural);
    cairo_scaled_font_glyph_extents(set.font.get(), glyphs, 1, &scaled);
    const int advance = static_cast<int>(std::lround(natural.x_advance));

    constexpr int Margin = 2;
    const int originX = Margin + static_cast<int>(std::ceil(std::max(0.0, -scaled.x_bearing)));
    const int originY = Margin + static_cast<int>(std::ceil(std::max(0.0, -scaled.y_bearing)));
    const CoveragePicture picture(originX + static_cast<int>(std::ceil(scaled.x_bearing + scaled.width)) + 2 * Margin,
                                  originY + static_cast<int>(std::ceil(scaled.y_bearing + scaled.height)) + 2 * Margin);
    cairo_set_scaled_font(picture.Context(), set.font.get());
    glyphs[0].x = originX;
    glyphs[0].y = originY;
    if (!set.smooth) {
        cairo_show_glyphs(picture.Context(), glyphs, 1);
        return {Turned(Taken(picture, originX, originY + set.rise, 1)), advance};
    }
    // The whole-pixel advance gives or takes a little room: half of it on each side keeps words even.
    glyphs[0].x += (advance * set.scale - scaled.x_advance) / 2;
    cairo_glyph_path(picture.Context(), glyphs, 1);
    cairo_fill(picture.Context());
    return {Turned(Taken(picture, originX, originY + set.rise, weight_ < FW_BOLD ? ThinStrokeExponent : 1)), advance};
}

Typeface::KnownGlyph Typeface::MakeForeignGlyph(const GlyphSet& set, std::string_view text) const {
    static PangoFontMap* const fonts = pango_cairo_font_map_new();
    const std::unique_ptr<PangoContext, void (*)(gpointer)> context(pango_font_map_create_context(fonts),
                                                                    g_object_unref);
    const std::unique_ptr<PangoLayout, void (*)(gpointer)> layout(pango_layout_new(context.get()), g_object_unref);
    const std::unique_ptr<PangoFontDescription, void (*)(PangoFontDescription*)> description(
        pango_font_description_new(), pango_font_description_free);
    pango_font_description_set_family(description.get(), isFixedPitch_ ? "monospace" : "sans-serif");
    pango_font_description_set_weight(description.get(), static_cast<PangoWeight>(weight_));
    if (isItalic_) pango_font_description_set_style(description.get(), PANGO_STYLE_ITALIC);
    pango_layout_set_single_paragraph_mode(layout.get(), TRUE);
    pango_layout_set_text(layout.get(), text.data(), static_cast<int>(text.size()));

    const auto setSize = [&](int scale) {
        pango_font_description_set_absolute_size(description.get(), metrics_.emHeight * scale * PANGO_SCALE);
        pango_layout_set_font_description(layout.get(), description.get());
    };
    PangoRectangle ink, logical;
    setSize(1);
    pango_layout_get_pixel_extents(layout.get(), nullptr, &logical);
    const int advance = logical.width;
    std::vector<LetterEdges> letters;
    for (std::size_t at = 0; at < text.size();) {
        PangoRectangle letter;
        pango_layout_index_to_pos(layout.get(), static_cast<int>(at), &letter);
        NextCharacter(text, at);
        letters.resize(at, {PANGO_PIXELS(letter.x), PANGO_PIXELS(letter.x + letter.width)});
    }
    setSize(set.scale);
    pango_layout_get_pixel_extents(layout.get(), &ink, nullptr);

    constexpr int Margin = 2;
    const int baseline = pango_layout_get_baseline(layout.get()) / PANGO_SCALE;
    const int originX = Margin - std::min(ink.x, 0), originY = Margin - std::min(ink.y, 0);
    const int width = originX + ink.x + ink.width + Margin, height = originY + ink.y + ink.height + Margin;
    const auto draw = [&](cairo_t* picture, double brightness) {
        cairo_set_source_rgb(picture, brightness, brightness, brightness);
        cairo_move_to(picture, originX, originY);
        pango_cairo_show_layout(picture, layout.get());
    };
    if (!set.smooth) {
        cairo_font_options_t* options = cairo_font_options_create();
        cairo_font_options_set_antialias(options, CAIRO_ANTIALIAS_NONE);
        pango_cairo_context_set_font_options(context.get(), options);
        cairo_font_options_destroy(options);
        pango_layout_context_changed(layout.get());
        const CoveragePicture picture(width, height);
        draw(picture.Context(), 0);
        return {Turned(Taken(picture, originX, originY + baseline + set.rise, 1)), advance, std::move(letters)};
    }
    const ColourPicture black(width, height), white(width, height);
    draw(black.Context(), 0);
    draw(white.Context(), 1);
    return {Turned(Taken(black, white, originX, originY + baseline + set.rise)), advance, std::move(letters)};
}

const Typeface::KnownGlyph& Typeface::Run(GlyphSet& set, const std::string& letters) const {
    const auto [place, isNew] = set.runs.try_emplace(letters);
    if (isNew) place->second = MakeForeignGlyph(set, letters);
    return place->second;
}

const Typeface::KnownGlyph& Typeface::FirstGlyph(GlyphSet& set, std::string_view text, std::size_t& bytes) const {
    bytes = 0;
    bool isValid = false;
    char32_t character = NextCharacter(text, bytes, &isValid);
    // Names of files from before UTF-8 stay readable.
    if (const auto byte = static_cast<BYTE>(text[0]); !isValid && byte >= FirstWesternLetter) character = byte;
    if (NeedsRun(character)) {
        bytes = RunLength(text);
        return Run(set, std::string(text.substr(0, bytes)));
    }
    if (const std::size_t all = LetterLength(text); isValid && all > bytes) {
        bytes = all;
        const std::string letter = Composed(text.substr(0, all));
        std::size_t first = 0;
        character = NextCharacter(letter, first);
        if (first < letter.size()) return Run(set, letter);
    }
    const auto [place, isNew] = set.others.try_emplace(character);
    if (isNew) {
        char encoded[5] = {};
        place->second = MakeGlyph(set, {encoded, EncodeCharacter(character, encoded)});
    }
    return place->second;
}

void Typeface::Compose(std::string_view text, int scale, bool smooth, std::vector<TextPiece>& pieces) {
    GlyphSet& set = SetFor(scale, smooth);
    if (set.runs.size() >= MaximumRuns) set.runs.clear();
    const auto add = [&](const KnownGlyph& known, std::size_t bytes) {
        // A letter whose accents were apart is one, whatever it was made of.
        const bool isRun = known.letters.size() == bytes;
        pieces.push_back({&known.glyph, known.advance, static_cast<int>(bytes), isRun ? &known.letters : nullptr});
    };
    std::size_t at = 0;
    const auto addUpTo = [&](std::size_t end) {
        while (at < end) {
            const std::string_view rest = text.substr(at, end - at);
            const auto first = static_cast<BYTE>(rest[0]);
            std::size_t bytes = 1;
            const bool mayBeJoined = rest.size() > 1 && static_cast<BYTE>(rest[1]) >= FirstJoiningByte;
            if (first < set.ascii.size() && !mayBeJoined) {
                std::unique_ptr<KnownGlyph>& glyph = set.ascii[first];
                if (!glyph) glyph = std::make_unique<KnownGlyph>(MakeGlyph(set, rest.substr(0, 1)));
                add(*glyph, bytes);
            } else {
                const KnownGlyph& known = FirstGlyph(set, rest, bytes);
                add(known, bytes);
            }
            at += bytes;
        }
    };
    for (const TextPart& part : PartsFromRightToLeft(text)) {
        addUpTo(part.begin);
        add(Run(set, std::string(text.substr(part.begin, part.end - part.begin))), part.end - part.begin);
        at = part.end;
    }
    addUpTo(text.size());
}

int Typeface::FittingPart(std::string_view piece, int width, int scale, bool smooth) {
    std::vector<std::size_t> ends{0};
    while (ends.back() < piece.size()) ends.push_back(ends.back() + LetterLength(piece.substr(ends.back())));
    ends.pop_back();  // the whole piece doesn't fit
    std::vector<TextPiece> pieces;
    const auto fits = [&](std::size_t end) {
        pieces.clear();
        Compose(piece.substr(0, end), scale, smooth, pieces);
        int room = width;
        for (const TextPiece& part : pieces) room -= part.advance;
        return room >= 0;
    };
    const auto firstTooLong = std::partition_point(ends.begin() + 1, ends.end(), fits);
    return static_cast<int>(firstTooLong[-1]);
}
