#include <algorithm>

#include "platform/window/backend.h"
#include "platform/window/frame.h"
#include "platform/window/input.h"
#include "platform/window/painting.h"
#include "platform/window/place.h"
#include "platform/window/top_level.h"

// Moving and sizing a window by hand.

namespace {

constexpr WPARAM MoveByCaption = 2;

bool MovesLeft(int hit) { return hit == HTLEFT || hit == HTTOPLEFT || hit == HTBOTTOMLEFT; }
bool MovesRight(int hit) { return hit == HTRIGHT || hit == HTTOPRIGHT || hit == HTBOTTOMRIGHT; }
bool MovesTop(int hit) { return hit == HTTOP || hit == HTTOPLEFT || hit == HTTOPRIGHT; }
bool MovesBottom(int hit) { return hit == HTBOTTOM || hit == HTBOTTOMLEFT || hit == HTBOTTOMRIGHT; }

/// The opposite side stays where it is, also when a limit is reached.
RECT Sized(RECT frame, int hit, POINT motion, const MINMAXINFO& limits) {
    if (MovesLeft(hit)) frame.left += motion.x;
    if (MovesRight(hit)) frame.right += motion.x;
    if (MovesTop(hit)) frame.top += motion.y;
    if (MovesBottom(hit)) frame.bottom += motion.y;
    const auto within = [](LONG value, LONG least, LONG greatest) {
        return std::max(std::min(value, greatest), least);
    };
    const LONG width = within(frame.right - frame.left, limits.ptMinTrackSize.x, limits.ptMaxTrackSize.x);
    const LONG height = within(frame.bottom - frame.top, limits.ptMinTrackSize.y, limits.ptMaxTrackSize.y);
    (MovesLeft(hit) ? frame.left : frame.right) = MovesLeft(hit) ? frame.right - width : frame.left + width;
    (MovesTop(hit) ? frame.top : frame.bottom) = MovesTop(hit) ? frame.bottom - height : frame.top + height;
    return frame;
}

/// A window of another size is painted first. Else one would see its old picture in a corner of the new place.
void PlaceOnScreen(Window& window, const RECT& frame) {
    const POINT parent = ClientOrigin(*window.parent);
    const PaintingGoesOn painting;
    window.isPlaceHeld = IsTopLevel(window) && !IsDecorated(window) && !IsSameSize(frame, window.frame);
    ApplyPosition(window, {.x = frame.left - parent.x,
                           .y = frame.top - parent.y,
                           .cx = frame.right - frame.left,
                           .cy = frame.bottom - frame.top,
                           .flags = SWP_NOZORDER | SWP_NOACTIVATE});
    if (!window.isPlaceHeld) return;
    PaintNow(window, RDW_ALLCHILDREN);
    ShowPlaceWithPicture(window);
}

/// Ends with the button, with Esc, when another window takes the mouse, and when the window ends: the handlers of a
/// pane replace it by another one that goes on with the same press.
void FollowPointer(Window& window, int hit, POINT last) {
    const MINMAXINFO limits = AskForLimits(window);
    const RECT first = FrameOnScreen(window);
    RECT frame = first;
    MSG message;
    while (CaptureWindow() == &window && GetModalMessage(&message)) {
        if (message.message == WM_LBUTTONUP) return;
        if (message.message == WM_KEYDOWN && message.wParam == VK_ESCAPE) {
            PlaceOnScreen(window, first);
            return;
        }
        if (message.message != WM_MOUSEMOVE) {
            TranslateMessage(&message);
            DispatchMessage(&message);
            continue;
        }
        const POINT motion{message.pt.x - last.x, message.pt.y - last.y};
        last = message.pt;
        if (motion.x == 0 && motion.y == 0) continue;
        // What the handler makes of the rectangle is where the next motion starts from.
        frame = hit == HTCAPTION ? Moved(frame, motion.x, motion.y) : Sized(frame, hit, motion, limits);
        Send(window, hit == HTCAPTION ? WM_MOVING : WM_SIZING, CommandOfHit(hit), &frame);
        if (window.isDestroyed) return;
        PlaceOnScreen(window, frame);
    }
}

}  // namespace

WPARAM CommandOfHit(int hit) { return hit == HTCAPTION ? MoveByCaption : static_cast<WPARAM>(hit - HTLEFT + 1); }

int HitOfCommand(WPARAM command) {
    const int detail = static_cast<int>(command & 0xF);
    return (command & ~WPARAM{0xF}) == SC_MOVE ? HTCAPTION : detail + HTLEFT - 1;
}

void RunMoveLoop(Window& window, int hit, POINT screen) {
    Send(window, WM_ENTERSIZEMOVE);
    // The button may be up already when a window goes on with the press of another one.
    if (!window.isDestroyed && GetKeyState(VK_LBUTTON) < 0) {
        SetCapture(window.handle);
        FollowPointer(window, hit, screen);
        if (CaptureWindow() == &window) ReleaseCapture();
        if (window.native) Backend().ConfirmPlace(*window.native);
    }
    Send(window, WM_EXITSIZEMOVE);
}
