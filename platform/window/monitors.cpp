/*
 * Keeps the list of monitors and answers the Win32 monitor calls from it. RefreshMonitors takes
 * the list from the backend and fits the desktop window and the screen size to it. Lookups by
 * place share FindMonitor, and a handle is resolved by RecordOf. The other public calls do their
 * work on the window thread; RefreshMonitors does not switch to it itself.
 */
#include "platform/window/monitors.h"

#include <algorithm>
#include <utility>

#include "platform/base/module.h"
#include "platform/base/text.h"
#include "platform/screen/pixels.h"
#include "platform/window/backend.h"
#include "platform/window/core.h"
#include "platform/window/screen_picture.h"

namespace {

std::vector<MonitorRecord> monitorRecords;

/// Programs ask for the screen before they have a window, so this may be what starts the desktop.
const std::vector<MonitorRecord>& Monitors() {
    Backend();
    return monitorRecords;
}

// A handle is the number of the monitor, counted from 1.
HMONITOR HandleOf(std::size_t index) { return reinterpret_cast<HMONITOR>(index + 1); }
const MonitorRecord* RecordOf(HMONITOR handle) {
    // A null handle wraps round to the largest index and fails the test below, as does a number
    // past the end of the list.
    const std::size_t index = reinterpret_cast<std::size_t>(handle) - 1;
    return index < Monitors().size() ? &Monitors()[index] : nullptr;
}

std::int64_t SharedArea(const RECT& a, const RECT& b) {
    const RECT common = Common(a, b);
    return IsEmpty(common) ? 0 : std::int64_t{common.right - common.left} * (common.bottom - common.top);
}

// On each axis the gap counts, or 0 where the two overlap. From 0..1920 to 2000..2100 the gap is
// 80, and with overlapping rows the result is 6400. Squares are enough for comparing.
std::int64_t DistanceSquared(const RECT& a, const RECT& b) {
    const std::int64_t x = std::max({b.left - a.right, a.left - b.right, 0});
    const std::int64_t y = std::max({b.top - a.bottom, a.top - b.bottom, 0});
    return x * x + y * y;
}

// The largest shared area wins whatever the flags say, the first monitor on a tie. The flags count
// only if the area shares nothing with a monitor, as an empty one does.
HMONITOR FindMonitor(const RECT& area, DWORD flags) {
    const std::vector<MonitorRecord>& monitors = Monitors();
    if (monitors.empty()) return nullptr;
    const auto indexOf = [&](auto found) { return HandleOf(static_cast<std::size_t>(found - monitors.begin())); };
    const auto most =
        std::ranges::max_element(monitors, {}, [&](const MonitorRecord& m) { return SharedArea(m.area, area); });
    if (SharedArea(most->area, area) > 0) return indexOf(most);
    if (flags == MONITOR_DEFAULTTONEAREST)
        return indexOf(std::ranges::min_element(monitors, {},
                                                [&](const MonitorRecord& m) { return DistanceSquared(m.area, area); }));
    // RefreshMonitors sees to it that a list with monitors has a primary one, so the search finds
    // it.
    if (flags == MONITOR_DEFAULTTOPRIMARY) return indexOf(std::ranges::find_if(monitors, &MonitorRecord::primary));
    return nullptr;
}

template <typename Call>
void RegisterByName(LPCSTR name, Call call) {
    RegisterSystemCall("USER32", name, reinterpret_cast<FARPROC>(call));
}

/// The program looks these up by name, before it has a window.
[[maybe_unused]] const bool areRegistered = [] {
    RegisterByName("EnumDisplayMonitors", EnumDisplayMonitors);
    RegisterByName("MonitorFromPoint", MonitorFromPoint);
    RegisterByName("MonitorFromRect", MonitorFromRect);
    RegisterByName("MonitorFromWindow", MonitorFromWindow);
    RegisterByName("GetMonitorInfoA", GetMonitorInfo);
    return true;
}();

}  // namespace

bool RefreshMonitors() {
    const std::vector<MonitorRecord> before = std::exchange(monitorRecords, Backend().Monitors());
    if (!monitorRecords.empty() && std::ranges::none_of(monitorRecords, &MonitorRecord::primary))
        monitorRecords[0].primary = true;
    // Areas of -1280..0 and 0..1920 make a desktop that begins at -1280 and is 3200 wide.
    RECT all{};
    for (const MonitorRecord& monitor : monitorRecords)
        all = IsEmpty(all) ? monitor.area : CommonBox(all, monitor.area);
    Desktop().frame = Desktop().client = all;
    SetScreen({all.right - all.left, all.bottom - all.top}, Backend().Scale());
    SetScreenReader(PictureOfScreen);
    const auto liesAlike = [](const RECT& a, const RECT& b) { return EqualRect(&a, &b) != FALSE; };
    // Only the areas and their order count: a new name, work area or primary mark alone gives
    // false.
    return !std::ranges::equal(before, monitorRecords, liesAlike, &MonitorRecord::area, &MonitorRecord::area);
}

RECT VirtualScreen() {
    return OnWindowThread([] {
        Backend();
        return Desktop().frame;
    });
}

BOOL EnumDisplayMonitors(HDC dc, const RECT* clip, MONITORENUMPROC callback, LPARAM data) {
    return OnWindowThread([&]() -> BOOL {
        // The list is read again by index in each round and the callback gets a copy of the area,
        // so no reference into the list is held across the callback.
        for (std::size_t i = 0; i < Monitors().size(); ++i) {
            RECT area = Monitors()[i].area;
            if (clip) area = Common(area, *clip);
            if (!IsEmpty(area) && !callback(HandleOf(i), dc, &area, data)) return FALSE;
        }
        return TRUE;
    });
}

HMONITOR MonitorFromPoint(POINT point, DWORD flags) {
    // Right and bottom are exclusive, so a single pixel needs the + 1; an empty rectangle would
    // share no area with its monitor.
    const RECT area{point.x, point.y, point.x + 1, point.y + 1};
    return MonitorFromRect(&area, flags);
}

HMONITOR MonitorFromRect(const RECT* rectangle, DWORD flags) {
    return OnWindowThread([&] { return FindMonitor(*rectangle, flags); });
}

HMONITOR MonitorFromWindow(HWND window, DWORD flags) {
    return OnWindowThread([&] {
        // An unknown window counts as an empty area at 0, 0, which leaves the choice to the flags.
        const Window* record = FindWindowRecord(window);
        return FindMonitor(record ? FrameOnScreen(*record) : RECT{}, flags);
    });
}

BOOL GetMonitorInfo(HMONITOR monitor, MONITORINFO* information) {
    return OnWindowThread([&]() -> BOOL {
        const MonitorRecord* record = RecordOf(monitor);
        // The caller must set cbSize. If it covers MONITORINFOEX, the name is filled in too, cut
        // to fit szDevice.
        if (!record || information->cbSize < sizeof(MONITORINFO)) return FALSE;
        information->rcMonitor = record->area;
        information->rcWork = record->work;
        information->dwFlags = record->primary ? MONITORINFOF_PRIMARY : 0;
        if (information->cbSize >= sizeof(MONITORINFOEX)) {
            auto& named = static_cast<MONITORINFOEX&>(*information);
            lstrcpyn(named.szDevice, record->name.c_str(), sizeof named.szDevice);
        }
        return TRUE;
    });
}
