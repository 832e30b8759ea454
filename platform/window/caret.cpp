#include "platform/window/backend.h"
#include "platform/window/painting.h"
#include "platform/window/top_level.h"

// The caret: a blinking, inverting mark that one window shows at a time.

namespace {

constexpr UINT BlinkMilliseconds = 530;

/// What CreateCaret takes in place of a bitmap.
const HBITMAP GreyCaret = reinterpret_cast<HBITMAP>(INT_PTR{1});

struct Caret {
    HWND window = nullptr;
    HBITMAP bitmap = nullptr;
    SIZE size{};
    POINT place{};
    int hideCount = 1;
    bool isLit = false;    ///< in its blinking
    bool isDrawn = false;  ///< on the surface
    int suspendCount = 0;
};

Caret caret;

void InvertGrey(HDC dc, const RECT& area) {
    for (int y = area.top; y < area.bottom; ++y) {
        for (int x = area.left; x < area.right; ++x) {
            const RECT dot{x, y, x + 1, y + 1};
            if ((x + y) % 2 == 0) InvertRect(dc, &dot);
        }
    }
}

/// Twice gives back what was there.
void Invert(Window& window) {
    const HDC dc = OpenContext(window, WindowPart::Client);
    const RECT area{caret.place.x, caret.place.y, caret.place.x + caret.size.cx, caret.place.y + caret.size.cy};
    if (!caret.bitmap) {
        InvertRect(dc, &area);
    } else if (caret.bitmap == GreyCaret) {
        InvertGrey(dc, area);
    } else {
        const HDC source = CreateCompatibleDC(dc);
        const HGDIOBJ old = SelectObject(source, caret.bitmap);
        BitBlt(dc, area.left, area.top, caret.size.cx, caret.size.cy, source, 0, 0, SRCINVERT);
        SelectObject(source, old);
        DeleteDC(source);
    }
    CloseContext(dc);
}

/// Brings the surface in line with the state.
void Refresh() {
    const bool isDue = caret.isLit && caret.hideCount == 0 && caret.suspendCount == 0;
    if (isDue == caret.isDrawn) return;
    Window* window = FindWindowRecord(caret.window);
    caret.isDrawn = isDue;
    if (!window) return;
    SuspendDragImage();
    Invert(*window);
    ResumeDragImage();
}

void Blink(Window&) {
    caret.isLit = !caret.isLit;
    Refresh();
}

/// Input methods open beside it.
void TellPlace(const Window& window) {
    const POINT client = ClientOrigin(window);
    const RECT surface = SurfaceArea(TopLevelOf(window));
    const LONG left = client.x - surface.left + caret.place.x, top = client.y - surface.top + caret.place.y;
    Backend().SetTextPlace({left, top, left + caret.size.cx, top + caret.size.cy});
}

void BlinkAnew() {
    Window* window = FindWindowRecord(caret.window);
    if (!window) return;
    TellPlace(*window);
    caret.isLit = true;
    Refresh();
    if (caret.hideCount == 0)
        StartLayerTimer(*window, Blink, BlinkMilliseconds);
    else
        StopLayerTimer(*window, Blink);
}

void End() {
    if (Window* window = FindWindowRecord(caret.window)) {
        caret.isLit = false;
        Refresh();
        StopLayerTimer(*window, Blink);
    }
    caret = {.suspendCount = caret.suspendCount};
}

bool IsCaretOf(HWND window) { return caret.window && (!window || window == caret.window); }

}  // namespace

void SuspendCaret() {
    ++caret.suspendCount;
    Refresh();
}

void ResumeCaret() {
    --caret.suspendCount;
    Refresh();
}

void ForgetCaretOf(const Window& window) {
    if (window.handle == caret.window) End();
}

BOOL CreateCaret(HWND window, HBITMAP bitmap, int width, int height) {
    return WithWindow(window, [&](Window&) {
        End();
        caret.window = window;
        caret.bitmap = bitmap;
        caret.size = {width ? width : 1, height ? height : 1};
        BITMAP picture;
        if (bitmap && bitmap != GreyCaret && GetObject(bitmap, sizeof picture, &picture))
            caret.size = {picture.bmWidth, picture.bmHeight};
        return TRUE;
    });
}

BOOL DestroyCaret() {
    return OnWindowThread([]() -> BOOL {
        const bool existed = caret.window != nullptr;
        if (existed) Backend().EndComposing();
        End();
        return existed;
    });
}

BOOL ShowCaret(HWND window) {
    return OnWindowThread([&]() -> BOOL {
        if (!IsCaretOf(window) || caret.hideCount == 0) return FALSE;
        if (--caret.hideCount == 0) BlinkAnew();
        return TRUE;
    });
}

BOOL HideCaret(HWND window) {
    return OnWindowThread([&]() -> BOOL {
        if (!IsCaretOf(window)) return FALSE;
        if (++caret.hideCount == 1) BlinkAnew();
        return TRUE;
    });
}

BOOL SetCaretPos(int x, int y) {
    return OnWindowThread([&]() -> BOOL {
        if (!caret.window) return FALSE;
        if (x == caret.place.x && y == caret.place.y) return TRUE;
        {
            const MarksAreAway away;
            caret.place = {x, y};
        }
        BlinkAnew();
        return TRUE;
    });
}

BOOL GetCaretPos(POINT* point) {
    return OnWindowThread([&] {
        *point = caret.place;
        return TRUE;
    });
}
