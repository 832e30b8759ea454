#include "kernel/ui/ui_resources.h"

#include <algorithm>
#include <array>
#include <iterator>
#include <utility>

#include "kernel/runtime/kernel_state.h"
#include "platform/base/clock.h"
#include "platform/base/text.h"
#include "platform/window/window.h"

namespace {

constexpr int SystemColours = 25;
constexpr int UiColours = QVCOLOR_LAST - QVCOLOR_FIRST + 1;
constexpr int Patterns = 16;
constexpr UINT LastStockFont = DEFAULT_GUI_FONT;
constexpr UINT FirstMetricsFont = QVFONT_CAPTION;
constexpr UINT LastMetricsFont = QVFONT_ICONTITLEBOLD;
constexpr UINT PatternBitmap = 101;

bool IsStockFont(UINT id) { return (id >= 10 && id <= 14) || id == 16 || id == 17; }
bool IsMetricsFont(UINT id) { return id >= FirstMetricsFont && id <= LastMetricsFont; }

class ScreenDC {
public:
    ScreenDC() : dc_(GetDC(nullptr)) {}
    ~ScreenDC() { ReleaseDC(nullptr, dc_); }
    ScreenDC(const ScreenDC&) = delete;
    ScreenDC& operator=(const ScreenDC&) = delete;
    operator HDC() const { return dc_; }

private:
    HDC dc_;
};

// ---- Fonts

struct CachedFont {
    HFONT font = nullptr;
    bool isStock = false;
    SIZE size{};  ///< of the digit 0; not measured while its height is 0
};

struct FaceFont {
    UINT id;
    const char* face;
    int points;
    const char* largeFace;  ///< above 9 pixels
    int weight;
    int orientation;
    int fallback;
};
constexpr FaceFont FaceFonts[] = {
    {100, "Helv", 8, nullptr, 0, 0, ANSI_VAR_FONT},          {104, "Helv", 8, nullptr, 700, 0, ANSI_VAR_FONT},
    {102, "Courier New", 9, nullptr, 0, 0, ANSI_FIXED_FONT}, {110, "Small Fonts", 7, "Helv", 0, 0, ANSI_VAR_FONT},
    {112, "Small Fonts", 7, "Helv", 700, 0, ANSI_VAR_FONT},  {120, "Courier New", 8, nullptr, 0, 0, ANSI_FIXED_FONT},
    {101, "Helv", 8, nullptr, 0, 900, ANSI_VAR_FONT},        {103, "Courier New", 9, nullptr, 0, 900, ANSI_FIXED_FONT},
    {111, "Small Fonts", 7, "Helv", 0, 900, ANSI_VAR_FONT},  {121, "Courier New", 8, nullptr, 0, 900, ANSI_FIXED_FONT},
    {129, "Tahoma", 11, nullptr, 700, 0, ANSI_VAR_FONT},     {130, "Arial", 12, nullptr, 0, 0, ANSI_VAR_FONT},
    {134, "Arial", 12, nullptr, 700, 0, ANSI_VAR_FONT},
};

/// The desktop's own typeface, changed a little.
struct DesktopFont {
    UINT id;
    int numerator, denominator;
    int weight;
    int orientation;
    BYTE precision;
};
constexpr DesktopFont DesktopFonts[] = {
    {100, 1, 1, 0, 0, 0},    {104, 1, 1, 700, 0, 0},  {102, 1, 1, 0, 0, 0},    {110, 9, 10, 0, 0, 7},
    {112, 9, 10, 700, 0, 7}, {120, 9, 10, 0, 0, 7},   {113, 9, 10, 0, 0, 7},   {101, 1, 1, 0, 900, 0},
    {103, 1, 1, 0, 900, 0},  {111, 9, 10, 0, 900, 7}, {121, 9, 10, 0, 900, 7}, {130, 3, 2, 0, 0, 0},
    {134, 3, 2, 700, 0, 0},
};

std::array<CachedFont, std::size(FaceFonts)> faceFonts;
std::array<CachedFont, std::size(DesktopFonts)> desktopFonts;
std::array<CachedFont, LastMetricsFont - FirstMetricsFont + 1> metricsFonts;
std::array<SIZE, LastStockFont + 1> stockFontSizes;

HFONT StockFont(int index) { return static_cast<HFONT>(GetStockObject(index)); }

HFONT Keep(CachedFont& cached, HFONT font, int fallback) {
    cached.isStock = !font;
    cached.font = font ? font : StockFont(fallback);
    return cached.font;
}

LOGFONT MetricsFontDescription(UINT id) {
    if (id >= QVFONT_ICONTITLE) {
        LOGFONT font{};
        SystemParametersInfo(SPI_GETICONTITLELOGFONT, sizeof font, &font, 0);
        if (id == QVFONT_ICONTITLEBOLD) {
            font.lfWidth = 0;
            font.lfWeight = font.lfWeight >= FW_BOLD ? 800 : FW_BOLD;
        }
        return font;
    }
    NONCLIENTMETRICS metrics{};
    metrics.cbSize = sizeof metrics;
    SystemParametersInfo(SPI_GETNONCLIENTMETRICS, sizeof metrics, &metrics, 0);
    const LOGFONT* fonts[] = {&metrics.lfCaptionFont, &metrics.lfSmCaptionFont, &metrics.lfMenuFont,
                              &metrics.lfStatusFont, &metrics.lfMessageFont};
    return *fonts[id - FirstMetricsFont];
}

HFONT MetricsFont(UINT id) {
    CachedFont& cached = metricsFonts[id - FirstMetricsFont];
    if (cached.font) return cached.font;
    const LOGFONT description = MetricsFontDescription(id);
    return Keep(cached, CreateFontIndirect(&description), DEFAULT_GUI_FONT);
}

HFONT MakeFaceFont(const FaceFont& row) {
    const int height = -MulDiv(row.points, GetDeviceCaps(ScreenDC(), LOGPIXELSY), 72);
    return CreateFont(height, 0, 0, row.orientation, row.weight, FALSE, FALSE, FALSE, QvGetUIFontCharset(),
                      OUT_TT_PRECIS, CLIP_DEFAULT_PRECIS, PROOF_QUALITY, FF_SWISS | VARIABLE_PITCH,
                      height < -9 && row.largeFace ? row.largeFace : row.face);
}

HFONT MakeDesktopFont(const DesktopFont& row) {
    LOGFONT font{};
    if (!SystemParametersInfo(SPI_GETICONTITLELOGFONT, sizeof font, &font, 0)) return nullptr;
    font.lfOrientation = row.orientation;
    font.lfWeight = row.weight;
    font.lfOutPrecision = row.precision;
    font.lfCharSet = static_cast<BYTE>(QvGetUIFontCharset());
    font.lfHeight = row.numerator * font.lfHeight / row.denominator;
    font.lfWidth = row.numerator * font.lfWidth / row.denominator;
    return CreateFontIndirect(&font);
}

template <typename Rows>
std::size_t RowOf(const Rows& rows, UINT id) {
    const auto found = std::find_if(std::begin(rows), std::end(rows), [id](const auto& row) { return row.id == id; });
    return static_cast<std::size_t>(found - std::begin(rows));
}

SIZE* Measure(HFONT font, SIZE& size) {
    if (size.cy == 0 && font) QvGetFontSize(font, &size);
    return size.cy ? &size : nullptr;
}

// ---- Colours

constexpr BYTE SystemEntry = 0x04;
constexpr BYTE DerivedEntry = 0x05;

constexpr COLORREF DefaultColours[UiColours] = {
    RGB(0, 0, 100),     RGB(0, 0, 200),     RGB(0, 0, 100),     RGB(0, 0, 200),   RGB(255, 255, 255),
    RGB(0, 0, 0),       RGB(0, 0, 240),     RGB(192, 192, 192), RGB(128, 128, 0), RGB(255, 0, 255),
    RGB(100, 0, 0),     RGB(200, 0, 0),     RGB(100, 0, 0),     RGB(200, 0, 0),   RGB(255, 255, 255),
    RGB(0, 0, 0),       RGB(0, 0, 240),     RGB(192, 192, 192), RGB(128, 128, 0), RGB(255, 0, 255),
    RGB(0, 72, 0),      RGB(0, 193, 0),     RGB(0, 72, 0),      RGB(0, 193, 0),   RGB(255, 255, 255),
    RGB(0, 0, 0),       RGB(0, 0, 240),     RGB(192, 192, 192), RGB(128, 128, 0), RGB(255, 0, 255),
    RGB(219, 142, 87),  RGB(84, 158, 101),  RGB(0, 128, 128),   RGB(0, 128, 0),   RGB(0, 128, 0),
    RGB(0, 128, 128),   RGB(255, 0, 0),     RGB(0, 0, 255),     RGB(0, 128, 128), RGB(0, 255, 255),
    RGB(92, 92, 92),    RGB(255, 0, 0),     RGB(0, 0, 255),     RGB(0, 128, 255), RGB(255, 255, 255),
    RGB(192, 192, 192), RGB(255, 0, 0),     RGB(56, 95, 125),   RGB(56, 95, 125), RGB(0, 128, 0),
    RGB(128, 128, 0),   RGB(0, 0, 128),     RGB(249, 244, 0),   RGB(33, 97, 255), RGB(253, 210, 181),
    RGB(146, 0, 114),   RGB(255, 255, 255), RGB(230, 230, 230), RGB(33, 97, 255)};

std::array<COLORREF, UiColours> colours;

bool IsSystemColour(int id) { return id >= 0 && id < SystemColours; }
bool IsUiColour(int id) { return id >= QVCOLOR_FIRST && id <= QVCOLOR_LAST; }

/// A middle grey gets more distance from the texts drawn on it; the colour keeps its saturation.
COLORREF DerivedSystemColour(int index) {
    const COLORREF colour = GetSysColor(index);
    const DWORD hsl = QvRGBtoHSL(colour);
    const int saturation = HIBYTE(hsl), luminance = LOBYTE(hsl >> 16);
    if (saturation >= 20 || luminance <= 90 || luminance >= 150) return colour;
    const DWORD moved = luminance > 120 ? 150 : 90;
    return QvHSLtoRGB(moved << 16 | (hsl & 0xFFFF));
}

COLORREF Resolve(COLORREF entry) {
    const int index = static_cast<int>(entry & 0xFFFFFF);
    switch (entry >> 24) {
        case SystemEntry:
            return GetSysColor(index);
        case DerivedEntry:
            return DerivedSystemColour(index);
        default:
            return entry;
    }
}

// ---- Brushes and pens

constexpr BYTE PatternRows[Patterns][8] = {
    {0xAA, 0x55, 0xAA, 0x55, 0xAA, 0x55, 0xAA, 0x55}, {0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF},
    {0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00}, {0xFF, 0x00, 0xFF, 0x00, 0xFF, 0x00, 0xFF, 0x00},
    {0xFF, 0xFF, 0x00, 0x00, 0xFF, 0xFF, 0x00, 0x00}, {0xFF, 0xFF, 0xFF, 0x00, 0xFF, 0xFF, 0xFF, 0x00},
    {0xFF, 0x00, 0x00, 0x00, 0xFF, 0x00, 0x00, 0x00}, {0xFF, 0xFF, 0xFF, 0xFF, 0x00, 0x00, 0x00, 0x00},
    {0xAA, 0xAA, 0xAA, 0xAA, 0xAA, 0xAA, 0xAA, 0xAA}, {0xCC, 0xCC, 0xCC, 0xCC, 0xCC, 0xCC, 0xCC, 0xCC},
    {0xEE, 0xEE, 0xEE, 0xEE, 0xEE, 0xEE, 0xEE, 0xEE}, {0x88, 0x88, 0x88, 0x88, 0x88, 0x88, 0x88, 0x88},
    {0xF0, 0xF0, 0xF0, 0xF0, 0xF0, 0xF0, 0xF0, 0xF0}, {0xCC, 0xCC, 0x33, 0x33, 0xCC, 0xCC, 0x33, 0x33},
    {0xF0, 0xF0, 0xF0, 0xF0, 0x0F, 0x0F, 0x0F, 0x0F}, {0xF8, 0x7C, 0x3E, 0x1F, 0x8F, 0xC7, 0xE3, 0xF1}};

std::array<HBRUSH, SystemColours + UiColours + 1 + Patterns> brushes;
std::array<HPEN, (SystemColours + UiColours) * 3> pens;

/// The place of an id in the brush cache, -1 for ids that have none. Colours come first, as for pens.
int BrushSlot(int id) {
    if (IsSystemColour(id)) return id;
    if (IsUiColour(id)) return SystemColours + id - QVCOLOR_FIRST;
    if (id >= QVBRUSH_PATTERN && id <= QVBRUSH_PATTERN + Patterns)
        return SystemColours + UiColours + id - QVBRUSH_PATTERN;
    return -1;
}

HBRUSH MakeBrushFrom(HBITMAP pattern) {
    const HBRUSH brush = pattern ? CreatePatternBrush(pattern) : nullptr;
    if (pattern) DeleteObject(pattern);
    return brush;
}

HBRUSH MakeBrush(int id) {
    if (id < QVBRUSH_PATTERN) return CreateSolidBrush(QvGetUIColorAbsolute(id));
    if (id == QVBRUSH_PATTERN) return MakeBrushFrom(LoadBitmap(KernelModule(), MAKEINTRESOURCE(PatternBitmap)));
    BYTE bits[16];
    for (int row = 0; row < 8; ++row) bits[row * 2] = bits[row * 2 + 1] = PatternRows[id - QVBRUSH_PATTERN - 1][row];
    return MakeBrushFrom(CreateBitmap(16, 8, 1, 1, bits));
}

COLORREF Lighten(COLORREF colour) {
    const int grey = (GetRValue(colour) + GetGValue(colour) + GetBValue(colour)) / 3;
    const auto lighten = [grey](int channel) { return static_cast<DWORD>((channel + grey + 192) / 3); };
    return RGB(lighten(GetRValue(colour)), lighten(GetGValue(colour)), lighten(GetBValue(colour)));
}

template <typename Objects>
void DeleteAll(Objects& objects) {
    for (auto& object : objects)
        if (auto old = std::exchange(object, nullptr)) DeleteObject(old);
}

template <typename Fonts>
void DeleteFonts(Fonts& fonts) {
    for (CachedFont& cached : fonts)
        if (cached.font && !cached.isStock) DeleteObject(cached.font);
}

int ChannelOfHue(int m1, int m2, int hue) {
    if (hue >= 240) hue -= 240;
    if (hue < 0) hue += 240;
    if (hue < 40) return m1 + ((m2 - m1) * hue + 20) / 40;
    if (hue < 120) return m2;
    if (hue < 160) return m1 + ((m2 - m1) * (160 - hue) + 20) / 40;
    return m1;
}

}  // namespace

HFONT QvGetUIFont(UINT id) {
    if (IsStockFont(id)) return StockFont(static_cast<int>(id));
    if (IsMetricsFont(id)) return MetricsFont(id);
    const std::size_t row = RowOf(FaceFonts, id);
    if (row == faceFonts.size()) return StockFont(SYSTEM_FONT);
    CachedFont& cached = faceFonts[row];
    return cached.font ? cached.font : Keep(cached, MakeFaceFont(FaceFonts[row]), FaceFonts[row].fallback);
}

HFONT QvGetUIFontEx(UINT id) {
    if (IsStockFont(id)) return StockFont(static_cast<int>(id));
    if (IsMetricsFont(id)) return MetricsFont(id);
    const std::size_t row = RowOf(DesktopFonts, id);
    if (row == desktopFonts.size()) return StockFont(DEFAULT_GUI_FONT);
    CachedFont& cached = desktopFonts[row];
    return cached.font ? cached.font : Keep(cached, MakeDesktopFont(DesktopFonts[row]), DEFAULT_GUI_FONT);
}

int QvGetUIFontCharset() { return GetTextCharset(ScreenDC()); }

void QvGetFontSize(HFONT font, SIZE* size) { QvGetTextExtent(font, "0", 1, size); }

void QvGetTextExtent(HFONT font, LPCSTR text, int length, SIZE* size) {
    const ScreenDC screen;
    const HGDIOBJ old = SelectObject(screen, font);
    GetTextExtentPoint32(screen, text, length > 0 ? length : lstrlen(text), size);
    SelectObject(screen, old);
}

SIZE* QvGetUIFontSize(int id) {
    const auto font = static_cast<UINT>(id);
    if (const std::size_t row = RowOf(FaceFonts, font); row < faceFonts.size())
        return Measure(QvGetUIFont(font), faceFonts[row].size);
    if (font <= LastStockFont) return Measure(QvGetUIFont(font), stockFontSizes[font]);
    if (IsMetricsFont(font)) return Measure(MetricsFont(font), metricsFonts[font - FirstMetricsFont].size);
    return nullptr;
}

SIZE* QvGetUIFontSizeEx(int id) {
    const auto font = static_cast<UINT>(id);
    if (const std::size_t row = RowOf(DesktopFonts, font); row < desktopFonts.size())
        return Measure(QvGetUIFontEx(font), desktopFonts[row].size);
    if (font <= LastStockFont) return Measure(QvGetUIFontEx(font), stockFontSizes[font]);
    if (IsMetricsFont(font) && font <= QVFONT_MESSAGE)
        return Measure(MetricsFont(font), metricsFonts[font - FirstMetricsFont].size);
    return nullptr;
}

COLORREF QvGetUIColorAbsolute(int id) {
    if (id > -QVCOLOR_FIRST && id < QVCOLOR_FIRST) return GetSysColor(id < 0 ? -id : id);
    if (IsUiColour(id)) return Resolve(colours[static_cast<std::size_t>(id - QVCOLOR_FIRST)]);
    if (id >= -QVCOLOR_LAST && id <= -QVCOLOR_FIRST) return Resolve(DefaultColours[-id - QVCOLOR_FIRST]);
    return CLR_INVALID;
}

COLORREF QvGetUIColor(int id) { return GetNearestColor(ScreenDC(), QvGetUIColorAbsolute(id)); }

BOOL QvSetUIColor(UINT id, COLORREF value) {
    if (!IsUiColour(static_cast<int>(id))) return FALSE;
    colours[id - QVCOLOR_FIRST] = value;
    return TRUE;
}

HBRUSH QvGetUIBrush(int id) {
    const int slot = BrushSlot(id);
    if (slot < 0) return static_cast<HBRUSH>(GetStockObject(BLACK_BRUSH));
    HBRUSH& brush = brushes[static_cast<std::size_t>(slot)];
    if (!brush) brush = MakeBrush(id);
    return brush ? brush : static_cast<HBRUSH>(GetStockObject(BLACK_BRUSH));
}

HPEN QvGetUIPenWithStyle(int id, int style) {
    const int slot = id < QVBRUSH_PATTERN ? BrushSlot(id) : -1;
    if (slot < 0 || style < 0 || style > QVPEN_LIGHT) return static_cast<HPEN>(GetStockObject(BLACK_PEN));
    HPEN& pen = pens[static_cast<std::size_t>(slot * 3 + style)];
    if (!pen) {
        const COLORREF colour = QvGetUIColorAbsolute(id);
        pen = CreatePen(style == QVPEN_DOTTED ? PS_DOT : PS_SOLID, 1, style == QVPEN_LIGHT ? Lighten(colour) : colour);
    }
    return pen ? pen : static_cast<HPEN>(GetStockObject(BLACK_PEN));
}

DWORD QvRGBtoHSL(COLORREF colour) {
    const int red = GetRValue(colour), green = GetGValue(colour), blue = GetBValue(colour);
    const int most = std::max({red, green, blue}), least = std::min({red, green, blue});
    const int range = most - least;
    const int luminance = ((most + least) * 240 + 256) >> 9;
    if (range == 0) return static_cast<DWORD>(luminance << 16 | 160);
    const int divisor = luminance <= 120 ? most + least : 512 - (most + least);
    const int saturation = (range * 240 + divisor / 2) / divisor;
    const auto distance = [=](int channel) { return ((most - channel) * 40 + range / 2) / range; };
    int hue = most == red     ? distance(blue) - distance(green)
              : most == green ? 80 + distance(red) - distance(blue)
                              : 160 + distance(green) - distance(red);
    if (hue < 0) hue += 240;
    if (hue > 240) hue -= 240;
    return static_cast<DWORD>(luminance << 16 | saturation << 8 | hue);
}

COLORREF QvHSLtoRGB(DWORD hsl) {
    const int hue = LOBYTE(hsl), saturation = HIBYTE(hsl), luminance = LOBYTE(hsl >> 16);
    if (saturation == 0) {
        const auto grey = static_cast<DWORD>(luminance * 255 / 240);
        return RGB(grey, grey, grey);
    }
    const int m2 = luminance <= 120 ? (luminance * (240 + saturation) + 120) / 240
                                    : luminance + saturation - (luminance * saturation + 120) / 240;
    const int m1 = 2 * luminance - m2;
    const auto channel = [=](int at) { return static_cast<DWORD>((ChannelOfHue(m1, m2, at) * 255 + 120) / 240); };
    return RGB(channel(hue + 80), channel(hue), channel(hue - 80));
}

BOOL QvUI_ResetColorCache(BOOL load) {
    if (load) {
        std::copy(std::begin(DefaultColours), std::end(DefaultColours), colours.begin());
        return TRUE;
    }
    DeleteAll(brushes);
    DeleteAll(pens);
    // Fonts are only forgotten: windows still draw with them.
    faceFonts = {};
    desktopFonts = {};
    metricsFonts = {};
    stockFontSizes = {};
    return TRUE;
}

BOOL QvUI_FreeGdiCache() {
    DeleteFonts(faceFonts);
    DeleteFonts(desktopFonts);
    DeleteFonts(metricsFonts);
    return QvUI_ResetColorCache(FALSE);
}
