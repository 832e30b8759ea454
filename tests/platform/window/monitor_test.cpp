#include "platform/base/clock.h"
#include "platform/window/backends/headless/headless_backend.h"
#include "platform/window/input.h"
#include "tests/platform/window/window_test.h"

// Two screens side by side, the second one lower, smaller and with a panel.

using testing::ElementsAre;

namespace {

struct TwoScreens : HeadlessBackend {
    TwoScreens() : HeadlessBackend(true, {1000, 800}) {}
    std::vector<MonitorRecord> Monitors() override { return monitors; }
    std::vector<MonitorRecord> monitors{
        {.area = {0, 0, 1000, 800}, .work = {0, 0, 1000, 800}, .primary = true, .name = "left"},
        {.area = {1000, 200, 1600, 700}, .work = {1000, 230, 1600, 700}, .name = "right"}};
};

std::string NameOf(HMONITOR monitor) {
    MONITORINFOEX information{};
    information.cbSize = sizeof information;
    return GetMonitorInfo(monitor, &information) ? information.szDevice : "none";
}

TEST(Monitors, AreFoundByPlaceAndEnumeratedWithinARectangle) {
    UseBackend(std::make_unique<TwoScreens>());
    EXPECT_EQ(NameOf(MonitorFromPoint({1000, 300}, MONITOR_DEFAULTTONULL)), "right");
    EXPECT_EQ(NameOf(MonitorFromPoint({1500, 0}, MONITOR_DEFAULTTONULL)), "none");
    EXPECT_EQ(NameOf(MonitorFromPoint({1500, 0}, MONITOR_DEFAULTTONEAREST)), "right");
    EXPECT_EQ(NameOf(MonitorFromPoint({1500, 0}, MONITOR_DEFAULTTOPRIMARY)), "left");
    const RECT mostlyRight{900, 200, 1300, 300};
    EXPECT_EQ(NameOf(MonitorFromRect(&mostlyRight, MONITOR_DEFAULTTONULL)), "right");

    std::vector<LONG> lefts;
    EnumDisplayMonitors(
        nullptr, &mostlyRight,
        [](HMONITOR, HDC, RECT* area, LPARAM data) -> BOOL {
            reinterpret_cast<std::vector<LONG>*>(data)->push_back(area->left);
            return TRUE;
        },
        reinterpret_cast<LPARAM>(&lefts));
    EXPECT_THAT(lefts, ElementsAre(900, 1000));
    EXPECT_EQ(GetSystemMetrics(SM_CXVIRTUALSCREEN), 1600);
    EXPECT_EQ(GetSystemMetrics(SM_CMONITORS), 2);
}

class UnpluggedMonitor : public WindowTest {
protected:
    static void FollowChange() {
        FollowDesktopEvent({.kind = DesktopEvent::Kind::MonitorsChanged});
        AdvanceClock(5000);
        for (MSG message; PeekMessage(&message, nullptr, 0, 0, PM_REMOVE);) DispatchMessage(&message);
    }
};

TEST_F(UnpluggedMonitor, GivesBackTheWindowsThatTheDesktopLeavesThere) {
    auto backend = std::make_unique<TwoScreens>();
    TwoScreens& screens = *backend;
    UseBackend(std::move(backend));
    const struct {
        DWORD style;
        RECT place, expected;
    } cases[] = {
        {WS_POPUP, {1100, 300, 1400, 500}, {700, 300, 1000, 500}},
        {WS_POPUP, {980, 650, 1480, 850}, {500, 600, 1000, 800}},  // its edge can still be seen
        {WS_POPUP, {700, 700, 1200, 900}, {700, 700, 1200, 900}},  // the user may have put it there
        {WS_POPUP | WS_THICKFRAME, {100, 50, 1500, 650}, {0, 50, 1000, 650}},
        {WS_POPUP | WS_MINIMIZE, {1100, 300, 1400, 500}, {700, 300, 1000, 500}},
    };
    std::vector<HWND> windows;
    for (const auto& [style, place, expected] : cases) windows.push_back(Create(style | WS_VISIBLE, place));
    screens.monitors.pop_back();
    FollowChange();
    ShowWindow(windows.back(), SW_RESTORE);
    FollowChange();
    for (std::size_t i = 0; i < windows.size(); ++i) {
        RECT place{};
        GetWindowRect(windows[i], &place);
        EXPECT_TRUE(EqualRect(&place, &cases[i].expected)) << i << ": " << place.left << ", " << place.top;
    }
}

TEST_F(UnpluggedMonitor, IsToldFromAPanelThatComes) {
    auto backend = std::make_unique<TwoScreens>();
    TwoScreens& screens = *backend;
    UseBackend(std::move(backend));
    const HWND window = Create(WS_POPUP | WS_VISIBLE, {1500, 300, 1900, 500});
    screens.monitors.back().work.top += 30;
    FollowChange();
    RECT place{};
    GetWindowRect(window, &place);
    EXPECT_EQ(place.left, 1500);
}

}  // namespace
