#include "kernel/controls/static_control.h"

#include <algorithm>
#include <memory>
#include <string>
#include <utility>

#include "kernel/controls/register_control.h"
#include "kernel/runtime/path.h"
#include "kernel/ui/ui_cursors.h"
#include "kernel/ui/ui_resources.h"
#include "platform/controls/control.h"

namespace {

constexpr DWORD KindMask = 0x000F;
constexpr DWORD FirstFramed = 4, LastFramed = 9;
constexpr DWORD SingleLineMask = 0x0F00;
constexpr UINT LinkCursor = 4;
constexpr LONG TextMargin = 2;
constexpr LONG MaximumSide = 1 << 15;  // of a picture

struct Deleter {
    void operator()(HGDIOBJ object) const { DeleteObject(object); }
};
using OwnBitmap = std::unique_ptr<BitmapHandle, Deleter>;
using OwnFont = std::unique_ptr<FontHandle, Deleter>;

LONG Width(const RECT& r) { return r.right - r.left; }
LONG Height(const RECT& r) { return r.bottom - r.top; }

RECT Centred(const RECT& area, SIZE size) {
    const LONG left = area.left + (Width(area) - size.cx) / 2, top = area.top + (Height(area) - size.cy) / 2;
    return {left, top, left + size.cx, top + size.cy};
}

/// As large as the area lets it, at most twice its size.
SIZE Zoomed(SIZE picture, SIZE room) {
    const LONG height = std::min(room.cy, 2 * picture.cy), width = std::min(room.cx, 2 * picture.cx);
    const LONG widthThen = (picture.cx * height + picture.cy / 2) / picture.cy;
    if (widthThen <= width) return {widthThen, height};
    return {width, (picture.cy * width + picture.cx / 2) / picture.cx};
}

/// Bytes from the header on, or 0 for what can't be a picture. Writes what the header left open.
std::size_t MeasureDib(BITMAPINFOHEADER& header) {
    const auto isSide = [](LONG side) { return side > 0 && side <= MaximumSide; };
    if (header.biSize < sizeof header || header.biSize > 1024 || !isSide(header.biWidth) || !isSide(header.biHeight))
        return 0;
    if (header.biBitCount == 0 || header.biBitCount > 32) return 0;
    const bool hasTable = header.biBitCount <= 8;
    if (hasTable && header.biClrUsed == 0) header.biClrUsed = 1u << header.biBitCount;
    if (header.biClrUsed > 256) return 0;
    const std::size_t stride = (std::size_t{header.biBitCount} * header.biWidth + 31) / 32 * 4;
    const std::size_t plain = stride * header.biHeight;
    if (header.biSizeImage == 0) header.biSizeImage = static_cast<DWORD>(plain);
    const bool isCoded = header.biCompression == BI_RLE8 || header.biCompression == BI_RLE4;
    const std::size_t masks = header.biCompression == BI_BITFIELDS && header.biSize == sizeof header ? 12 : 0;
    return header.biSize + masks + header.biClrUsed * sizeof(RGBQUAD) + (isCoded ? header.biSizeImage : plain);
}

class Static : public Control {
public:
    using Control::Control;
    LRESULT Handle(UINT message, WPARAM wParam, LPARAM lParam);

private:
    bool IsLink() const { return (Style() & QVSTS_LINK) != 0; }
    void SetFont(HFONT font);
    void SetText(LPCSTR text);
    LRESULT SetBitmap(HBITMAP bitmap);
    LRESULT SetDib(BITMAPINFOHEADER* header);
    void Click() const;

    void Paint();
    RECT PlaceOfDib(const RECT& area, SIZE picture) const;
    void DrawBitmap(HDC dc, const RECT& area) const;
    void DrawCaption(HDC dc, const RECT& area) const;

    OwnBitmap bitmap_;
    OwnBitmap dib_;  ///< comes before the bitmap
    OwnFont underlined_;
};

UINT FormatOf(DWORD style) {
    UINT format = DT_EXPANDTABS;
    switch (style & KindMask) {
        case QVSTS_CENTER:
            format |= DT_CENTER | DT_WORDBREAK;
            break;
        case QVSTS_RIGHT:
            format |= DT_RIGHT;
            break;
        case QVSTS_LEFTNOWRAP:
            break;
        default:
            format |= DT_WORDBREAK;
    }
    if (style & QVSTS_NOPREFIX) format |= DT_NOPREFIX;
    if (style & SingleLineMask) format |= DT_SINGLELINE;
    return format;
}

// ---- Contents

void Static::SetFont(HFONT font) {
    underlined_.reset();
    font_ = font ? font : static_cast<HFONT>(GetStockObject(DEFAULT_GUI_FONT));
    LOGFONT description{};
    if (IsLink() && GetObject(font_, sizeof description, &description)) {
        description.lfUnderline = TRUE;
        underlined_.reset(CreateFontIndirect(&description));
        font_ = underlined_.get();
    }
    Redraw();
}

void Static::SetText(LPCSTR text) {
    const auto module = reinterpret_cast<HINSTANCE>(GetWindowLong(window_, GWL_HINSTANCE));
    SetBitmap(text && text[0] == '#' ? LoadBitmap(module, text + 1) : nullptr);
}

LRESULT Static::SetBitmap(HBITMAP bitmap) {
    if (bitmap != bitmap_.get()) bitmap_.reset(bitmap);
    Redraw();
    return bitmap != nullptr;
}

LRESULT Static::SetDib(BITMAPINFOHEADER* header) {
    const std::size_t size = header ? MeasureDib(*header) : 0;
    OwnBitmap picture(size ? BitmapFromPackedDib(header, size) : nullptr);
    if (!picture) return FALSE;
    dib_ = std::move(picture);
    SetBitmap(nullptr);
    return TRUE;
}

void Static::Click() const {
    const int id = GetDlgCtrlID(window_);
    NMHDR record{window_, static_cast<UINT_PTR>(id), static_cast<UINT>(QVSTN_CLICK)};
    SendMessage(GetParent(window_), WM_NOTIFY, static_cast<WPARAM>(id), &record);
}

// ---- Painting

void Static::Paint() {
    PAINTSTRUCT paint;
    const HDC dc = BeginPaint(window_, &paint);
    RECT area = Client();
    FillRect(dc, &area, AskColours(WM_CTLCOLORSTATIC, dc));
    const DWORD kind = Style() & KindMask;
    if (kind >= FirstFramed && kind <= LastFramed) {
        FrameRect(dc, &area, QvGetUIBrush(COLOR_WINDOWFRAME));
        InflateRect(&area, -1, -1);
    }
    IntersectClipRect(dc, area.left, area.top, area.right, area.bottom);
    if (dib_ || bitmap_)
        DrawBitmap(dc, area);
    else
        DrawCaption(dc, area);
    EndPaint(window_, &paint);
}

RECT Static::PlaceOfDib(const RECT& area, SIZE picture) const {
    const DWORD style = Style();
    const SIZE room{Width(area), Height(area)};
    const bool isTooLarge = picture.cx > room.cx || picture.cy > room.cy;
    if (style & QVSTS_STRETCH || (style & QVSTS_NATURALSIZE && isTooLarge)) {
        const LONG width = std::min(picture.cx, room.cx), height = width * picture.cy / picture.cx;
        RECT place = Centred(area, {width, height});
        // Of what is too high the upper part shows.
        if (height > room.cy) place = {place.left, area.top, place.right, area.top + height};
        return place;
    }
    return Centred(area, style & QVSTS_ZOOM ? Zoomed(picture, room) : picture);
}

void Static::DrawBitmap(HDC dc, const RECT& area) const {
    const HBITMAP shown = dib_ ? dib_.get() : bitmap_.get();
    BITMAP picture{};
    if (!GetObject(shown, sizeof picture, &picture)) return;
    const SIZE size{picture.bmWidth, picture.bmHeight};
    const DWORD style = Style();
    RECT place;
    if (dib_) {
        place = PlaceOfDib(Client(), size);
    } else {
        const bool isTooLarge = size.cx > Width(area) || size.cy > Height(area);
        const bool fills = style & QVSTS_STRETCH || (style & QVSTS_NATURALSIZE && isTooLarge);
        place = fills ? area : Centred(area, size);
    }

    const HDC memory = CreateCompatibleDC(dc);
    const HGDIOBJ old = SelectObject(memory, shown);
    if (!dib_ && !(style & QVSTS_OWNCOLOURS)) QvBitmapColorTranslate(memory, &picture, GetSysColor(COLOR_BTNFACE));
    const bool isOneBit = picture.bmPlanes * picture.bmBitsPixel == 1;
    SetStretchBltMode(dc, dib_ ? HALFTONE : isOneBit ? BLACKONWHITE : COLORONCOLOR);
    const bool isDotted = !dib_ && !IsEnabled();
    if (isDotted) {
        SetBkColor(dc, RGB(255, 255, 255));
        SetTextColor(dc, RGB(0, 0, 0));
        SelectObject(dc, QvGetUIBrush(QVBRUSH_PATTERN + 1));
    }
    StretchBlt(dc, place.left, place.top, Width(place), Height(place), memory, 0, 0, size.cx, size.cy,
               isDotted ? ROP_DIMPATTERN : SRCCOPY);
    SelectObject(memory, old);
    DeleteDC(memory);
}

void Static::DrawCaption(HDC dc, const RECT& area) const {
    const HGDIOBJ font = SelectObject(dc, font_);
    if (!IsEnabled())
        SetTextColor(dc, GetSysColor(COLOR_GRAYTEXT));
    else if (IsLink())
        SetTextColor(dc, GetSysColor(COLOR_HIGHLIGHT));
    std::string text = TextOf(window_);
    RECT place = area;
    InflateRect(&place, -TextMargin, 0);
    if (Style() & QVSTS_ELLIPSIS) {
        const std::size_t room = text.size() + 4;
        text.resize(room);
        QvCalcStringEllipsis(dc, text.data(), static_cast<LONG>(room), Width(place));
        text.resize(std::char_traits<char>::length(text.c_str()));
    }
    const UINT format = FormatOf(Style());
    RECT needed{0, 0, Width(place), 0};
    DrawText(dc, text.c_str(), -1, &needed, format | DT_CALCRECT);
    place.top += std::max<LONG>((Height(place) - needed.bottom) / 2, 0);
    SetBkMode(dc, TRANSPARENT);
    DrawText(dc, text.c_str(), -1, &place, format);
    SelectObject(dc, font);
}

LRESULT Static::Handle(UINT message, WPARAM wParam, LPARAM lParam) {
    switch (message) {
        case WM_CREATE:
            SetText(reinterpret_cast<const CREATESTRUCT*>(lParam)->lpszName);
            return 0;
        case WM_SETTEXT:
            SetText(reinterpret_cast<LPCSTR>(lParam));
            break;
        case WM_SETFONT:
            SetFont(reinterpret_cast<HFONT>(wParam));
            return 0;
        case WM_PAINT:
            Paint();
            return 0;
        case WM_ERASEBKGND:
            return 0;
        case WM_SETCURSOR:
            if (!IsLink()) break;
            SetCursor(QvGetUICursor(LinkCursor));
            return TRUE;
        case WM_NCHITTEST:
            return Style() & QVSTS_MOUSE ? HTCLIENT : HTTRANSPARENT;
        case WM_GETDLGCODE:
            return DLGC_STATIC;
        case WM_LBUTTONDOWN:
            if (IsLink()) Click();
            return 0;
        case QVSTM_LOADBITMAP: {
            const auto module = reinterpret_cast<HINSTANCE>(wParam ? wParam : GetWindowLong(window_, GWL_HINSTANCE));
            return SetBitmap(LoadBitmap(module, reinterpret_cast<LPCSTR>(lParam)));
        }
        case QVSTM_SETBITMAP:
            return SetBitmap(reinterpret_cast<HBITMAP>(lParam));
        case QVSTM_SETDIB:
            return SetDib(reinterpret_cast<BITMAPINFOHEADER*>(lParam));
        default:
            break;
    }
    return HandleByDefault(message, wParam, lParam);
}

}  // namespace

BOOL StaticInitialize(HINSTANCE module, LPCSTR className) {
    return RegisterControl<Static>(module, className, CS_DBLCLKS | CS_HREDRAW | CS_VREDRAW, COLOR_WINDOW);
}

BOOL StaticTerminate(HINSTANCE module, LPCSTR className) { return UnregisterClass(className, module); }
