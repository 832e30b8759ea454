#include "kernel/controls/meter.h"

#include <gmock/gmock.h>

#include <bit>
#include <vector>

#include "kernel/controls/meter_record.h"
#include "platform/window/headless.h"

namespace {

int ranges = 0;

class Meter : public testing::Test {
protected:
    void SetUp() override {
        user::StartHeadless();
        const WNDCLASS description{.lpfnWndProc = Procedure,
                                   .hbrBackground = reinterpret_cast<HBRUSH>(COLOR_BTNFACE + 1),
                                   .lpszClassName = "MeterParent"};
        RegisterClass(&description);
        parent = CreateWindow("MeterParent", "", WS_POPUP | WS_VISIBLE, 100, 100, 520, 260, nullptr, nullptr, nullptr,
                              nullptr);
    }
    void TearDown() override {
        DestroyWindow(parent);
        UnregisterClass("MeterParent", nullptr);
    }
    HWND Make(DWORD style, RECT place, const std::vector<LONG>& levels) const {
        const HWND meter =
            CreateWindow(QVMETER_CLASS, "", WS_CHILD | WS_VISIBLE | style, place.left, place.top,
                         place.right - place.left, place.bottom - place.top, parent, ChildId(1), nullptr, nullptr);
        SendMessage(meter, QVMEM_SETCHANNELS, 0, static_cast<LPARAM>(levels.size()));
        SendMessage(meter, QVMEM_SETLEVELS, MAKEWPARAM(0, levels.size()), levels.data());
        return meter;
    }

    HWND parent = nullptr;

private:
    static LRESULT Procedure(HWND window, UINT message, WPARAM wParam, LPARAM lParam) {
        if (message == WM_NOTIFY && reinterpret_cast<const NMHDR*>(lParam)->code == static_cast<UINT>(QVMEN_RANGE))
            ++ranges;
        return DefWindowProc(window, message, wParam, lParam);
    }
};

constexpr DWORD Usual = QVMES_DECIBELS | QVMES_LABELS | QVMES_PEAKBOX | QVMES_PEAKTEXT | QVMES_GAPS;

}  // namespace

TEST_F(Meter, RemembersWhatClipped) {
    const HWND meter = Make(Usual | QVMES_VERTICAL, {0, 0, 80, 200}, {40000, 100});
    EXPECT_EQ(SendMessage(meter, QVMEM_GETLEVELS, 0, 0), 32767);
    EXPECT_EQ(SendMessage(meter, QVMEM_GETMAXIMA, 0, 0), 40000);
    SendMessage(meter, QVMEM_SETLEVELS, 0, 5);
    EXPECT_EQ(SendMessage(meter, QVMEM_GETMAXIMA, 0, 0), 40000);
    user::Click(meter, 10, 5);
    user::ServeMessages();
    EXPECT_EQ(SendMessage(meter, QVMEM_GETMAXIMA, 0, 0), 5);
    SendMessage(meter, QVMEM_SETLEVELS, 0, -1);
    EXPECT_EQ(SendMessage(meter, QVMEM_GETMAXIMA, 0, 0), 0);
    SendMessage(meter, QVMEM_SETRANGE, MAKEWPARAM(0, 1), 32768);
    SendMessage(meter, QVMEM_SETLEVELS, 0, std::bit_cast<LONG>(1.5f));
    EXPECT_EQ(SendMessage(meter, QVMEM_GETLEVELS, 0, 0), std::bit_cast<LONG>(1.0f));
}

TEST_F(Meter, ShowsEveryLevelWithoutTrouble) {
    int x = 8;
    for (const DWORD style :
         {Usual | QVMES_SCALEEACH, Usual | QVMES_GRADIENT, Usual | QVMES_REVERSE, Usual | QVMES_LABELSBETWEEN,
          QVMES_GAPS | QVMES_PEAKBOX, Usual | QVMES_SHAREDBOX | QVMES_SCALEFIRST}) {
        Make(style | QVMES_VERTICAL, {x, 8, x + 76, 180}, {2000, 20000});
        x += 84;
    }
    Make(Usual, {8, 190, 300, 218}, {9000});
    Make(Usual | QVMES_GRADIENT, {8, 222, 300, 250}, {40000});
    user::ServeMessages();
    user::SavePicture(parent, "meters");

    for (const LONG shown : {-5, 0, 1, 2, 32767, 32768, 1 << 30})
        for (const LONG range : {0, 1, 2, 32768})
            for (const LPARAM channels : {0, 1, 6, 99})
                for (const DWORD style : {Usual, Usual | QVMES_LABELSBETWEEN, QVMES_GRADIENT}) {
                    const HWND meter = Make(style, {310, 190, 510, 250}, {100});
                    SendMessage(meter, QVMEM_SETRANGE, 0, range);
                    SendMessage(meter, QVMEM_SETSHOWNRANGE, 0, shown);
                    SendMessage(meter, QVMEM_SETCHANNELS, 0, channels);
                    UpdateWindow(meter);
                    DestroyWindow(meter);
                }
}

TEST_F(Meter, ChangesItsRangeByMenu) {
    const HWND meter = Make(Usual | QVMES_VERTICAL | QVMES_MENU, {0, 0, 80, 200}, {100});
    ranges = 0;
    user::RightClick(meter, 20, 100);
    for (int i = 0; i < 3; ++i) user::Key(VK_DOWN);
    user::Key(VK_RETURN);
    user::ServeMessages();
    EXPECT_EQ(SendMessage(meter, QVMEM_GETSHOWNRANGE, 0, 0), 16);
    EXPECT_EQ(ranges, 1);
    SendMessage(meter, QVMEM_SETFORMAT, 0, "%s%n");
    char format[16] = "";
    SendMessage(meter, QVMEM_GETFORMAT, sizeof format, format);
    EXPECT_STREQ(format, "%.1f");
}
