/*
 * Holds the interface's palette and gives it out by system colour index, as a colour or as a
 * brush. The table is built at compile time from a few named shades, many of which serve several
 * indexes. The brushes are made from that table on the first request and shared by all callers
 * afterwards. An index outside the table gives 0 or a null brush.
 */
#include <array>
#include <cstddef>

#include "platform/screen/drawing_objects.h"

namespace {

constexpr COLORREF Face = RGB(238, 240, 243);
constexpr COLORREF Light = RGB(247, 248, 250);
constexpr COLORREF White = RGB(255, 255, 255);
constexpr COLORREF Shadow = RGB(195, 201, 209);
constexpr COLORREF DarkShadow = RGB(139, 147, 158);
// Serves the desktop background, window frames, greyed text and inactive caption text, so a change
// here shows in all four. The icon colours in sketch.h repeat this value, as they do those of
// White, Text and Selection.
constexpr COLORREF Frame = RGB(118, 126, 137);
constexpr COLORREF Text = RGB(27, 31, 36);
constexpr COLORREF ActiveCaption = RGB(214, 224, 241);
constexpr COLORREF InactiveCaption = RGB(214, 219, 226);
constexpr COLORREF Selection = RGB(44, 107, 214);
constexpr COLORREF Tip = RGB(43, 49, 56);

constexpr std::array<COLORREF, COLOR_INFOBK + 1> Colours = [] {
    // Starts out as zeros: an index without a line below would be black.
    std::array<COLORREF, COLOR_INFOBK + 1> colours{};
    colours[COLOR_SCROLLBAR] = Light;
    colours[COLOR_BACKGROUND] = Frame;
    colours[COLOR_ACTIVECAPTION] = ActiveCaption;
    colours[COLOR_INACTIVECAPTION] = InactiveCaption;
    colours[COLOR_MENU] = White;
    colours[COLOR_WINDOW] = White;
    colours[COLOR_WINDOWFRAME] = Frame;
    colours[COLOR_MENUTEXT] = Text;
    colours[COLOR_WINDOWTEXT] = Text;
    colours[COLOR_CAPTIONTEXT] = Text;
    colours[COLOR_ACTIVEBORDER] = Shadow;
    colours[COLOR_INACTIVEBORDER] = Shadow;
    colours[COLOR_APPWORKSPACE] = Shadow;
    colours[COLOR_HIGHLIGHT] = Selection;
    colours[COLOR_HIGHLIGHTTEXT] = White;
    colours[COLOR_BTNFACE] = Face;
    colours[COLOR_BTNSHADOW] = Shadow;
    colours[COLOR_GRAYTEXT] = Frame;
    colours[COLOR_BTNTEXT] = Text;
    colours[COLOR_INACTIVECAPTIONTEXT] = Frame;
    colours[COLOR_BTNHIGHLIGHT] = White;
    colours[COLOR_3DDKSHADOW] = DarkShadow;
    colours[COLOR_3DLIGHT] = Light;
    colours[COLOR_INFOTEXT] = White;
    colours[COLOR_INFOBK] = Tip;
    return colours;
}();

bool IsColourIndex(int index) { return index >= 0 && index < static_cast<int>(Colours.size()); }

}  // namespace

COLORREF GetSysColor(int index) { return IsColourIndex(index) ? Colours[index] : 0; }

HBRUSH GetSysColorBrush(int index) {
    // Initialised once, on the first call, even if several threads arrive together.
    static const std::array<HBRUSH, Colours.size()> brushes = [] {
        std::array<HBRUSH, Colours.size()> made{};
        for (std::size_t i = 0; i < made.size(); ++i) {
            const auto brush = std::make_shared<BrushObject>();
            // One brush serves every caller, so none of them owns it.
            brush->permanent = true;
            brush->colour = Colours[i];
            made[i] = NewObjectHandle<HBRUSH>(brush);
        }
        return made;
    }();
    return IsColourIndex(index) ? brushes[index] : nullptr;
}
