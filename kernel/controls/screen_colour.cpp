#include <algorithm>
#include <vector>

#include "kernel/controls/colour_picker_record.h"
#include "kernel/runtime/kernel_state.h"
#include "kernel/ui/ui_cursors.h"

// Picking a colour from the screen: a window over all of it shows what was there, and takes the mouse.

namespace {

constexpr char PickClass[] = "GetColorFromScreen";
constexpr UINT PickCursor = 53;

struct ScreenPick {
    RECT screen{};
    HBITMAP picture = nullptr;
    POINT start{}, end{};
    bool isPressed = false;
    bool isOver = false;
    bool isChosen = false;
};

RECT Between(POINT a, POINT b) {
    return {std::min(a.x, b.x), std::min(a.y, b.y), std::max(a.x, b.x) + 1, std::max(a.y, b.y) + 1};
}

template <typename Work>
void WithPicture(HDC reference, HBITMAP picture, Work&& work) {
    const HDC dc = CreateCompatibleDC(reference);
    const HGDIOBJ old = SelectObject(dc, picture);
    work(dc);
    SelectObject(dc, old);
    DeleteDC(dc);
}

void Paint(HWND window, const ScreenPick& pick) {
    PAINTSTRUCT paint;
    const HDC dc = BeginPaint(window, &paint);
    WithPicture(dc, pick.picture, [&](HDC source) {
        BitBlt(dc, 0, 0, pick.screen.right - pick.screen.left, pick.screen.bottom - pick.screen.top, source, 0, 0,
               SRCCOPY);
    });
    const RECT band = Between(pick.start, pick.end);
    if (pick.isPressed) DrawFocusRect(dc, &band);
    EndPaint(window, &paint);
}

LRESULT PickProcedure(HWND window, UINT message, WPARAM wParam, LPARAM lParam) {
    auto* const pick = reinterpret_cast<ScreenPick*>(GetWindowLong(window, 0));
    if (!pick) return DefWindowProc(window, message, wParam, lParam);
    const POINT point{GET_X_LPARAM(lParam), GET_Y_LPARAM(lParam)};
    switch (message) {
        case WM_PAINT:
            Paint(window, *pick);
            return 0;
        case WM_ERASEBKGND:
            return TRUE;
        case WM_SETCURSOR:
            SetCursor(QvGetUICursor(PickCursor));
            return TRUE;
        case WM_LBUTTONDOWN:
            pick->isPressed = true;
            pick->start = pick->end = point;
            return 0;
        case WM_MOUSEMOVE:
            pick->end = point;
            if (pick->isPressed) InvalidateRect(window, nullptr, FALSE);
            return 0;
        case WM_LBUTTONUP:
            if (!pick->isPressed) return 0;
            pick->end = point;
            pick->isChosen = pick->isOver = true;
            return 0;
        case WM_KEYDOWN:
        case WM_KILLFOCUS:
        case WM_DESTROY:
            pick->isOver = true;
            return 0;
        default:
            return DefWindowProc(window, message, wParam, lParam);
    }
}

QVDIBPIXEL MeanOf(const ScreenPick& pick) {
    const LONG width = pick.screen.right - pick.screen.left, height = pick.screen.bottom - pick.screen.top;
    const BITMAPINFO info{
        {.biSize = sizeof(BITMAPINFOHEADER), .biWidth = width, .biHeight = -height, .biPlanes = 1, .biBitCount = 32},
        {}};
    std::vector<RGBQUAD> pixels(static_cast<std::size_t>(width) * height);
    const HDC dc = GetDC(nullptr);
    BITMAPINFO asked = info;
    GetDIBits(dc, pick.picture, 0, static_cast<UINT>(height), pixels.data(), &asked, DIB_RGB_COLORS);
    ReleaseDC(nullptr, dc);

    const RECT whole{0, 0, width, height}, wanted = Between(pick.start, pick.end);
    RECT area{};
    if (!IntersectRect(&area, &whole, &wanted)) return {};
    std::uint64_t blue = 0, green = 0, red = 0;
    for (LONG y = area.top; y < area.bottom; ++y)
        for (LONG x = area.left; x < area.right; ++x) {
            const RGBQUAD& pixel = pixels[static_cast<std::size_t>(y) * width + x];
            blue += pixel.rgbBlue;
            green += pixel.rgbGreen;
            red += pixel.rgbRed;
        }
    const auto count = static_cast<std::uint64_t>(area.right - area.left) * (area.bottom - area.top);
    const auto mean = [count](std::uint64_t sum) { return static_cast<float>(sum / count) / 255; };
    return {mean(blue), mean(green), mean(red), 1};
}

}  // namespace

std::optional<QVDIBPIXEL> PickColourFromScreen(HWND owner) {
    ScreenPick pick;
    const int left = GetSystemMetrics(SM_XVIRTUALSCREEN), top = GetSystemMetrics(SM_YVIRTUALSCREEN);
    const int width = GetSystemMetrics(SM_CXVIRTUALSCREEN), height = GetSystemMetrics(SM_CYVIRTUALSCREEN);
    if (width <= 0 || height <= 0) return std::nullopt;
    pick.screen = {left, top, left + width, top + height};
    const HDC screen = GetDC(nullptr);
    pick.picture = CreateCompatibleBitmap(screen, width, height);
    WithPicture(screen, pick.picture, [&](HDC dc) { BitBlt(dc, 0, 0, width, height, screen, left, top, SRCCOPY); });
    ReleaseDC(nullptr, screen);

    const WNDCLASS description{.lpfnWndProc = PickProcedure,
                               .cbWndExtra = sizeof(void*),
                               .hInstance = KernelModule(),
                               .lpszClassName = PickClass};
    RegisterClass(&description);
    const HWND window = CreateWindowEx(WS_EX_TOPMOST | WS_EX_NOPARENTNOTIFY, PickClass, "", WS_POPUP, left, top, width,
                                       height, owner, nullptr, KernelModule(), nullptr);
    SetWindowLong(window, 0, reinterpret_cast<LONG_PTR>(&pick));
    ShowWindow(window, SW_SHOW);
    SetFocus(window);
    SetCapture(window);
    MSG message;
    while (window && !pick.isOver && GetMessage(&message, nullptr, 0, 0) > 0) DispatchMessage(&message);
    if (window && !pick.isOver) PostQuitMessage(static_cast<int>(message.wParam));  // the program ends
    if (GetCapture() == window) ReleaseCapture();
    DestroyWindow(window);
    UnregisterClass(PickClass, KernelModule());
    std::optional<QVDIBPIXEL> colour;
    if (pick.isChosen) colour = MeanOf(pick);
    DeleteObject(pick.picture);
    return colour;
}
