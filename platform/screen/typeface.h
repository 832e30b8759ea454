#pragma once

#include <array>
#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <unordered_map>
#include <utility>
#include <vector>

#include "platform/base/sync.h"
#include "platform/screen/gdi.h"

// Internal to the drawing side: a typeface at one size, and the glyphs that it remembers.

using cairo_scaled_font_t = struct _cairo_scaled_font;
using cairo_font_face_t = struct _cairo_font_face;

/// The pixels that a glyph covers, counted from the pen's place at its scale.
struct Glyph {
    struct Dot {
        std::int16_t x, y;
        std::uint16_t weight;  ///< of 256
    };
    struct ColouredDot : Dot {
        std::uint32_t pixel;
    };
    RECT box{};
    std::vector<Dot> dots;
    std::vector<ColouredDot> coloured;  ///< of emoji, whatever colour the text has
};

/// One character, or several that must be set together.
struct TextPiece {
    const Glyph* glyph = nullptr;
    int advance = 0;  ///< whole units, the same at every scale
    int bytes = 0;
    const std::vector<LetterEdges>* letters = nullptr;  ///< of several that are set together, from its own left
};

struct FontMetrics {
    int ascent = 0;
    int descent = 0;
    int emHeight = 0;
    int averageWidth = 0;
    int maximumWidth = 0;
};

class Typeface {
public:
    /// The shared typeface for a description. There always is one: the desktop's own where the wanted one is missing.
    static std::shared_ptr<Typeface> Find(const LOGFONT& description);
    /// After fonts have come or gone.
    static void ForgetAll();
    /// Glyphs are made on demand by whichever thread draws first.
    static Lock& GlyphLock();

    explicit Typeface(const LOGFONT& description);
    ~Typeface();
    Typeface(const Typeface&) = delete;
    Typeface& operator=(const Typeface&) = delete;

    const FontMetrics& Metrics() const { return metrics_; }
    const std::string& Family() const { return family_; }
    bool IsFixedPitch() const { return isFixedPitch_; }
    int QuarterTurns() const { return quarterTurns_; }  ///< to the left; 1 writes upwards

    /// Cuts the text into pieces, which stay valid until the next call. Call it with the glyph lock held.
    void Compose(std::string_view text, int scale, bool smooth, std::vector<TextPiece>& pieces);
    /// Of a piece that is too long for a width, how many bytes fit when its other letters are left out.
    int FittingPart(std::string_view piece, int width, int scale, bool smooth);

private:
    struct KnownGlyph {
        Glyph glyph;
        int advance = 0;
        std::vector<LetterEdges> letters;
    };
    struct GlyphSet {
        std::shared_ptr<cairo_scaled_font_t> font;
        int scale = 1;
        int rise = 0;  ///< of its own baseline above the one that whole units give, in pixels
        bool smooth = true;
        std::array<std::unique_ptr<KnownGlyph>, 128> ascii;
        std::unordered_map<char32_t, KnownGlyph> others;
        std::unordered_map<std::string, KnownGlyph> runs;
    };

    std::shared_ptr<cairo_scaled_font_t> FontAt(int scale, bool smooth) const;
    GlyphSet& SetFor(int scale, bool smooth);
    const KnownGlyph& Run(GlyphSet& set, const std::string& letters) const;
    const KnownGlyph& FirstGlyph(GlyphSet& set, std::string_view text, std::size_t& bytes) const;
    KnownGlyph MakeGlyph(const GlyphSet& set, std::string_view character) const;
    KnownGlyph MakeForeignGlyph(const GlyphSet& set, std::string_view text) const;
    Glyph Turned(Glyph glyph) const;

    cairo_font_face_t* face_ = nullptr;
    std::string family_;
    std::string wantedFamily_;
    int weight_ = FW_NORMAL;
    bool isItalic_ = false;
    bool isFixedPitch_ = false;
    int quarterTurns_ = 0;
    FontMetrics metrics_;
    std::shared_ptr<cairo_scaled_font_t> unscaled_;
    std::map<std::pair<int, bool>, GlyphSet> sets_;
};
