/*
 * Answers GetSystemMetrics and SystemParametersInfo. Figures about the screen are asked of the
 * monitor calls anew each time, while frames, captions, menus and scroll bars come from the
 * constants below. Both functions draw on the same constants, so a caption button is 18 pixels
 * whichever way a program asks. An index or action without a case gives 0 or FALSE.
 */
#include "platform/base/text.h"
#include "platform/window/monitors.h"
#include "platform/window/place.h"
#include "platform/window/window.h"

// Metrics and parameters of the system. Sizes are fixed, so that layouts repeat on every desktop.

namespace {

constexpr int BorderWidth = 1;
constexpr int DialogFrameWidth = 3;
constexpr int FrameWidth = 4;
// SM_CYCAPTION reports the full 19, while SM_CYSIZE and NONCLIENTMETRICS leave one pixel out and
// say 18. The small caption follows the same rule with 16 and 15.
constexpr int CaptionSize = 19;
constexpr int SmallCaptionSize = 16;
constexpr int MenuHeight = 22;
constexpr int ScrollBarWidth = 16;
constexpr UINT WheelLines = 3;

// A monitor that covers the point 0, 0 is taken, and the flag decides only if none does.
// GetMonitorInfo needs cbSize to be set. Without any monitor it fails and the rectangles stay
// zero, so the sizes come out as 0.
MONITORINFO PrimaryMonitor() {
    MONITORINFO monitor{.cbSize = sizeof(MONITORINFO)};
    GetMonitorInfo(MonitorFromPoint({0, 0}, MONITOR_DEFAULTTOPRIMARY), &monitor);
    return monitor;
}

int CountMonitors() {
    // The callback returns the new count, which is at least 1 and so also tells the enumeration to
    // go on.
    int count = 0;
    EnumDisplayMonitors(
        nullptr, nullptr, [](HMONITOR, HDC, RECT*, LPARAM data) -> BOOL { return ++*reinterpret_cast<int*>(data); },
        reinterpret_cast<LPARAM>(&count));
    return count;
}

// Replaces the whole structure, cbSize included, so the caller must have room for a full
// NONCLIENTMETRICS. Members not named here become zero.
void FillNonClientMetrics(NONCLIENTMETRICS& metrics) {
    metrics = {.cbSize = sizeof(NONCLIENTMETRICS),
               .iBorderWidth = BorderWidth,
               .iScrollWidth = ScrollBarWidth,
               .iScrollHeight = ScrollBarWidth,
               .iCaptionWidth = CaptionSize - 1,
               .iCaptionHeight = CaptionSize - 1,
               .lfCaptionFont = InterfaceFont(FW_BOLD),
               .iSmCaptionWidth = SmallCaptionSize - 1,
               .iSmCaptionHeight = SmallCaptionSize - 1,
               .lfSmCaptionFont = InterfaceFont(),
               .iMenuWidth = MenuHeight - 1,
               .iMenuHeight = MenuHeight - 1,
               .lfMenuFont = InterfaceFont(),
               .lfStatusFont = InterfaceFont(),
               .lfMessageFont = InterfaceFont()};
}

}  // namespace

int GetSystemMetrics(int index) {
    switch (index) {
        case SM_CXSCREEN:
            return SizeOf(PrimaryMonitor().rcMonitor).cx;
        case SM_CYSCREEN:
            return SizeOf(PrimaryMonitor().rcMonitor).cy;
        case SM_CXFULLSCREEN:
            return SizeOf(PrimaryMonitor().rcWork).cx;
        // Leaves room for a caption: a work area 1040 high gives 1040 - 19 = 1021.
        case SM_CYFULLSCREEN:
            return SizeOf(PrimaryMonitor().rcWork).cy - CaptionSize;
        case SM_XVIRTUALSCREEN:
            return VirtualScreen().left;
        case SM_YVIRTUALSCREEN:
            return VirtualScreen().top;
        // The left edge can be negative: a desktop from -1280 to 1920 is 3200 wide.
        case SM_CXVIRTUALSCREEN:
            return VirtualScreen().right - VirtualScreen().left;
        case SM_CYVIRTUALSCREEN:
            return VirtualScreen().bottom - VirtualScreen().top;
        case SM_CMONITORS:
            return CountMonitors();
        case SM_SAMEDISPLAYFORMAT:
            return 1;

        case SM_CXBORDER:
        case SM_CYBORDER:
            return BorderWidth;
        case SM_CXDLGFRAME:
        case SM_CYDLGFRAME:
            return DialogFrameWidth;
        case SM_CXFRAME:
        case SM_CYFRAME:
            return FrameWidth;
        case SM_CXEDGE:
        case SM_CYEDGE:
            return 2;
        case SM_CYCAPTION:
            return CaptionSize;
        case SM_CYSMCAPTION:
            return SmallCaptionSize;
        case SM_CXSIZE:
        case SM_CYSIZE:
            return CaptionSize - 1;
        case SM_CXSMSIZE:
        case SM_CYSMSIZE:
            return SmallCaptionSize - 1;
        case SM_CYMENU:
            return MenuHeight;
        case SM_CXVSCROLL:
        case SM_CYHSCROLL:
        case SM_CYVSCROLL:
        case SM_CXHSCROLL:
            return ScrollBarWidth;

        case SM_CXICON:
        case SM_CYICON:
        case SM_CXCURSOR:
        case SM_CYCURSOR:
            return 32;
        case SM_CXSMICON:
        case SM_CYSMICON:
            return 16;

        case SM_CXMIN:
        case SM_CXMINTRACK:
            return 112;
        case SM_CYMIN:
        // 19 + 2 * 4 = 27 is a caption between two frames, with no height left for a client area.
        case SM_CYMINTRACK:
            return CaptionSize + 2 * FrameWidth;
        case SM_CXDOUBLECLK:
        case SM_CYDOUBLECLK:
        case SM_CXDRAG:
        case SM_CYDRAG:
            return 4;
        case SM_MOUSEWHEELPRESENT:
            return 1;
        default:
            return 0;  // no network, no swapped buttons, no double-byte characters
    }
}

// The size and the flags are not used, so data must point to the type that the action implies. An
// unknown action leaves data untouched.
BOOL SystemParametersInfo(UINT action, UINT, void* data, UINT) {
    switch (action) {
        case SPI_GETICONTITLELOGFONT:
            *static_cast<LOGFONT*>(data) = InterfaceFont();
            return TRUE;
        case SPI_GETNONCLIENTMETRICS:
            FillNonClientMetrics(*static_cast<NONCLIENTMETRICS*>(data));
            return TRUE;
        case SPI_GETWORKAREA:
            *static_cast<RECT*>(data) = PrimaryMonitor().rcWork;
            return TRUE;
        case SPI_GETWHEELSCROLLLINES:
            *static_cast<UINT*>(data) = WheelLines;
            return TRUE;
        case SPI_GETGRADIENTCAPTIONS:
            *static_cast<BOOL*>(data) = FALSE;
            return TRUE;
        default:
            return FALSE;
    }
}
