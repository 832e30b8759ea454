#pragma once

#include "platform/screen/gdi.h"

// The fonts, colours, brushes and pens of the whole interface, by number. They belong to the cache: nobody
// deletes them. The caches are filled and reset on the window's thread.

constexpr UINT QVFONT_UI = 100;
constexpr UINT QVFONT_FIXED = 102;
constexpr UINT QVFONT_UIBOLD = 104;
constexpr UINT QVFONT_SMALL = 110;
constexpr UINT QVFONT_SMALLBOLD = 112;
constexpr UINT QVFONT_HEADING = 134;
constexpr UINT QVFONT_CAPTION = 140;
constexpr UINT QVFONT_SMALLCAPTION = 141;
constexpr UINT QVFONT_MENU = 142;
constexpr UINT QVFONT_STATUS = 143;
constexpr UINT QVFONT_MESSAGE = 144;
constexpr UINT QVFONT_ICONTITLE = 145;
constexpr UINT QVFONT_ICONTITLEBOLD = 146;

constexpr int QVCOLOR_FIRST = 100;
constexpr int QVCOLOR_LAST = 158;
constexpr int QVBRUSH_PATTERN = 10000;  ///< and the 16 patterns behind it

constexpr int QVPEN_SOLID = 0;
constexpr int QVPEN_DOTTED = 1;
constexpr int QVPEN_LIGHT = 2;

extern "C" {
HFONT QvGetUIFont(UINT id);
HFONT QvGetUIFontEx(UINT id);
int QvGetUIFontCharset();
void QvGetFontSize(HFONT font, SIZE* size);
void QvGetTextExtent(HFONT font, LPCSTR text, int length, SIZE* size);
SIZE* QvGetUIFontSize(int id);
SIZE* QvGetUIFontSizeEx(int id);
COLORREF QvGetUIColorAbsolute(int id);
COLORREF QvGetUIColor(int id);
BOOL QvSetUIColor(UINT id, COLORREF value);
HBRUSH QvGetUIBrush(int id);
HPEN QvGetUIPenWithStyle(int id, int style);
DWORD QvRGBtoHSL(COLORREF colour);
COLORREF QvHSLtoRGB(DWORD hsl);
}
inline HPEN QvGetUIPen(int id) { return QvGetUIPenWithStyle(id, QVPEN_SOLID); }

/// TRUE loads the default colours; FALSE lets go of what was made from the old system colours.
BOOL QvUI_ResetColorCache(BOOL load);
BOOL QvUI_FreeGdiCache();
