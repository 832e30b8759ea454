#include "plugins/effects/logo_control.h"

#include <optional>
#include <string>
#include <vector>

#include "kernel/controls/register_control.h"
#include "kernel/runtime/lang.h"
#include "kernel/runtime/registry.h"
#include "kernel/ui/ui_cursors.h"
#include "kernel/ui/ui_resources.h"
#include "kernel/ui/web_links.h"
#include "platform/base/resource.h"
#include "platform/base/text.h"
#include "platform/controls/control.h"
#include "platform/screen/draw_dib.h"
#include "plugins/framework/server.h"

namespace {

constexpr UINT Picture = 5, HotPicture = 6, LonePicture = 7;
constexpr int HandCursor = 4;
constexpr UINT_PTR HoverTimer = 51;
constexpr UINT HoverInterval = 130;
constexpr int ButtonPadding = 8;
constexpr int TextIndent = 4;
constexpr std::size_t MostButtonText = 63;

constexpr int NoItem = -1, TextItem = 0;

class Logo : public Control {
public:
    using Control::Control;
    LRESULT Handle(UINT message, WPARAM wParam, LPARAM lParam);

private:
    struct Button {
        int command;
        std::string text;
        RECT place;
    };

    BITMAPINFOHEADER* PictureNow() const;
    int OwnId() const { return static_cast<int>(GetWindowLong(window_, GWL_ID)); }
    void LayOut();
    int HitTest(POINT point) const;
    POINT Pointer() const;
    void SetHot(int item);

    void Paint();
    void Draw(HDC dc) const;
    BOOL SetPointer();
    void Release(POINT point);
    void ClickPicture();
    LRESULT AddButton(WPARAM wParam, LPCSTR text);

    std::string text_;
    std::vector<Button> buttons_;
    RECT picture_{};
    RECT textPlace_{};
    int hot_ = NoItem;
    bool isCommand_ = false;
};

BITMAPINFOHEADER* Logo::PictureNow() const {
    const UINT id = text_.empty() ? LonePicture : hot_ == OwnId() ? HotPicture : Picture;
    DWORD size = 0;
    return static_cast<BITMAPINFOHEADER*>(
        QvLoadResourceCustom(PlugInLanguage(), MAKEINTRESOURCE(id), RT_BITMAP, &size));
}

void Logo::LayOut() {
    const RECT client = Client();
    const BITMAPINFOHEADER* picture = PictureNow();
    picture_ = {0, 0, picture ? picture->biWidth : 0, picture ? picture->biHeight : 0};
    textPlace_ = {};
    if (text_.empty()) return;
    textPlace_ = {picture_.right, client.top, client.right, client.bottom};
    const FontContext dc(window_, QvGetUIFont(QVFONT_SMALL));
    for (auto button = buttons_.rbegin(); button != buttons_.rend(); ++button) {
        const LONG room = std::max<LONG>(textPlace_.right - textPlace_.left, 0);
        const LONG width = std::min<LONG>(TextWidth(dc, button->text) + ButtonPadding, room);
        button->place = {textPlace_.right - width, client.top, textPlace_.right, client.bottom};
        textPlace_.right -= width;
    }
}

int Logo::HitTest(POINT point) const {
    for (const Button& button : buttons_)
        if (!text_.empty() && PtInRect(&button.place, point)) return button.command;
    // The picture leads to our web site, and nobody may have told where that is.
    if (PtInRect(&picture_, point)) return isCommand_ || !SharedInformation(SHARED_WEBSITE).empty() ? OwnId() : NoItem;
    return PtInRect(&textPlace_, point) ? TextItem : NoItem;
}

POINT Logo::Pointer() const {
    POINT point;
    GetCursorPos(&point);
    ScreenToClient(window_, &point);
    return point;
}

void Logo::SetHot(int item) {
    if (std::exchange(hot_, item) != item) Redraw();
}

void Logo::Paint() {
    PAINTSTRUCT paint;
    const HDC dc = BeginPaint(window_, &paint);
    const RECT client = Client();
    const HDC memory = CreateCompatibleDC(dc);
    const HBITMAP bitmap = CreateCompatibleBitmap(dc, client.right, client.bottom);
    const HGDIOBJ previous = SelectObject(memory, bitmap);
    Draw(memory);
    BitBlt(dc, 0, 0, client.right, client.bottom, memory, 0, 0, SRCCOPY);
    SelectObject(memory, previous);
    DeleteObject(bitmap);
    DeleteDC(memory);
    EndPaint(window_, &paint);
}

void Logo::Draw(HDC dc) const {
    const RECT client = Client();
    FillRect(dc, &client, GetSysColorBrush(COLOR_BTNFACE));
    if (BITMAPINFOHEADER* picture = PictureNow()) {
        const HDRAWDIB context = DrawDibOpen();
        DrawDibDraw(context, dc, 0, 0, picture->biWidth, picture->biHeight, picture, nullptr, 0, 0, picture->biWidth,
                    picture->biHeight, 0);
        DrawDibClose(context);
    }
    if (text_.empty()) return;
    SetBkMode(dc, TRANSPARENT);
    const auto write = [dc](UINT font, int colour, const std::string& text, RECT place, UINT format) {
        SelectObject(dc, QvGetUIFont(font));
        SetTextColor(dc, GetSysColor(colour));
        DrawText(dc, text.c_str(), -1, &place, format | DT_VCENTER | DT_SINGLELINE | DT_NOPREFIX | DT_END_ELLIPSIS);
    };
    RECT name = textPlace_;
    name.left += TextIndent;
    write(QVFONT_UIBOLD, COLOR_BTNTEXT, text_, name, DT_LEFT);
    for (const Button& button : buttons_)
        write(QVFONT_SMALL, hot_ == button.command ? COLOR_HIGHLIGHT : COLOR_BTNTEXT, button.text, button.place,
              DT_CENTER);
    const RECT line{client.left, client.bottom - 1, client.right, client.bottom};
    FillRect(dc, &line, GetSysColorBrush(COLOR_BTNSHADOW));
}

/// While the pointer is over something that can be clicked, a timer sees when it leaves.
BOOL Logo::SetPointer() {
    const int item = HitTest(Pointer());
    const bool canClick = item != NoItem && item != TextItem;
    SetCursor(canClick ? QvGetUICursor(HandCursor) : LoadCursor(nullptr, MAKEINTRESOURCE(IDC_ARROW)));
    SetHot(canClick ? item : NoItem);
    if (canClick) SetTimer(window_, HoverTimer, HoverInterval, nullptr);
    return TRUE;
}

void Logo::Release(POINT point) {
    if (GetCapture() != window_) return;
    ReleaseCapture();
    const int item = HitTest(point);
    if (item == NoItem || item == TextItem || item != hot_) return;
    if (item == OwnId()) return ClickPicture();
    PostMessage(GetParent(window_), WM_COMMAND, MAKEWPARAM(item, 0), reinterpret_cast<LPARAM>(window_));
}

void Logo::ClickPicture() {
    if (text_.empty())
        PostMessage(GetParent(window_), QVLOGON_CLICK, 0, 0);
    else if (isCommand_)
        PostMessage(GetParent(window_), WM_COMMAND, MAKEWPARAM(OwnId(), 0), reinterpret_cast<LPARAM>(window_));
    else
        Internet_BrowseWebPage(window_, WEBPAGE_HOME);
}

LRESULT Logo::AddButton(WPARAM wParam, LPCSTR text) {
    if (!text) return 0;
    buttons_.push_back({LOWORD(wParam), std::string(text, CutAtCharacter(text, MostButtonText)), {}});
    LayOut();
    Redraw();
    if (HIWORD(wParam)) UpdateWindow(window_);
    return 1;
}

LRESULT Logo::Handle(UINT message, WPARAM wParam, LPARAM lParam) {
    const POINT point{static_cast<short>(LOWORD(lParam)), static_cast<short>(HIWORD(lParam))};
    switch (message) {
        case WM_SIZE:
            LayOut();
            return 0;
        case WM_SETTEXT: {
            const LRESULT result = HandleByDefault(message, wParam, lParam);
            text_ = TextOf(window_);
            LayOut();
            Redraw();
            return result;
        }
        case WM_PAINT:
            Paint();
            return 0;
        case WM_ERASEBKGND:
            return 0;
        case WM_SETCURSOR:
            return SetPointer();
        case WM_TIMER:
            if (HitTest(Pointer()) == hot_) return 0;
            KillTimer(window_, HoverTimer);
            SetHot(NoItem);
            return 0;
        case WM_LBUTTONDOWN:
        case WM_LBUTTONDBLCLK:
            SetCapture(window_);
            SetHot(HitTest(point));
            return 0;
        case WM_MOUSEMOVE:
            SetHot(HitTest(point));
            return 0;
        case WM_LBUTTONUP:
            Release(point);
            return 0;
        case QVLOGOM_CLEARBUTTONS:
            buttons_.clear();
            LayOut();
            Redraw();
            return 0;
        case QVLOGOM_ADDBUTTON:
            return AddButton(wParam, reinterpret_cast<LPCSTR>(lParam));
        case QVLOGOM_SETCOMMAND:
            isCommand_ = wParam != 0;
            return static_cast<LRESULT>(wParam);
        default:
            return HandleByDefault(message, wParam, lParam);
    }
}

}  // namespace

BOOL LogoInitialize(HINSTANCE module) {
    return RegisterControl<Logo>(module, QVLOGO_CLASS, CS_DBLCLKS | CS_HREDRAW | CS_VREDRAW, COLOR_BTNFACE);
}

BOOL LogoTerminate(HINSTANCE module) { return UnregisterClass(QVLOGO_CLASS, module); }
