#include "platform/window/backends/headless/headless_backend.h"
#include "tests/platform/window/window_test.h"

// Two screens side by side, the second one lower, smaller and with a panel.

using testing::ElementsAre;

namespace {

struct TwoScreens : HeadlessBackend {
    TwoScreens() : HeadlessBackend(true, {1000, 800}) {}
    std::vector<MonitorRecord> Monitors() override {
        return {{.area = {0, 0, 1000, 800}, .work = {0, 0, 1000, 800}, .primary = true, .name = "left"},
                {.area = {1000, 200, 1600, 700}, .work = {1000, 230, 1600, 700}, .name = "right"}};
    }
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

}  // namespace
