#include "kernel/controls/static_control.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <utility>
#include <vector>

#include "platform/window/headless.h"

namespace {

int clicks = 0;

LRESULT ParentProcedure(HWND window, UINT message, WPARAM wParam, LPARAM lParam) {
    if (message == WM_NOTIFY && reinterpret_cast<const NMHDR*>(lParam)->code == static_cast<UINT>(QVSTN_CLICK))
        ++clicks;
    return DefWindowProc(window, message, wParam, lParam);
}

class StaticControl : public testing::Test {
protected:
    void SetUp() override {
        user::StartHeadless();
        const WNDCLASS description{.lpfnWndProc = ParentProcedure,
                                   .hbrBackground = reinterpret_cast<HBRUSH>(COLOR_WINDOW + 1),
                                   .lpszClassName = "StaticParent"};
        RegisterClass(&description);
        parent = CreateWindow("StaticParent", "", WS_POPUP | WS_VISIBLE, 100, 100, 100, 100, nullptr, nullptr, nullptr,
                              nullptr);
    }
    void TearDown() override {
        DestroyWindow(parent);
        UnregisterClass("StaticParent", nullptr);
    }
    HWND Make(DWORD style) const {
        return CreateWindow(QVSTATIC_CLASS, "", WS_CHILD | WS_VISIBLE | style, 0, 0, 100, 100, parent, ChildId(3),
                            nullptr, nullptr);
    }
    /// Where something else than the ground shows.
    static RECT Drawn(HWND control) {
        user::ServeMessages();
        RECT drawn{100, 100, 0, 0};
        for (int x = 0; x < 100; ++x)
            for (int y = 0; y < 100; ++y) {
                if (user::PixelAt(control, x, y) != 0x0000FF) continue;
                drawn = {std::min<LONG>(drawn.left, x), std::min<LONG>(drawn.top, y),
                         std::max<LONG>(drawn.right, x + 1), std::max<LONG>(drawn.bottom, y + 1)};
            }
        return drawn;
    }

    HWND parent = nullptr;
};

/// A blue picture in one piece. With 16 bits it has colour masks.
std::vector<DWORD> BluePicture(LONG width, LONG height, WORD bits) {
    const BITMAPINFOHEADER header{.biSize = sizeof header,
                                  .biWidth = width,
                                  .biHeight = height,
                                  .biPlanes = 1,
                                  .biBitCount = bits,
                                  .biCompression = bits == 16 ? BI_BITFIELDS : BI_RGB};
    std::vector<DWORD> picture(sizeof header / 4);
    memcpy(picture.data(), &header, sizeof header);
    if (bits == 16) picture.insert(picture.end(), {0xF800, 0x07E0, 0x001F});
    if (bits == 4) picture.resize(picture.size() + 16, 0x0000FF);
    const DWORD pixels = bits == 16 ? 0x001F001F : bits == 4 ? 0 : 0x0000FF;
    picture.resize(picture.size() + static_cast<std::size_t>((width * bits + 31) / 32 * height), pixels);
    return picture;
}

}  // namespace

TEST_F(StaticControl, PlacesPictures) {
    const struct {
        LONG width, height;
        DWORD style;
        WORD bits;
        RECT place;
    } rows[] = {{200, 100, QVSTS_STRETCH, 32, {0, 25, 100, 75}},  {200, 100, QVSTS_ZOOM, 32, {0, 25, 100, 75}},
                {40, 20, QVSTS_ZOOM, 16, {10, 30, 90, 70}},       {40, 20, 0, 4, {30, 40, 70, 60}},
                {40, 20, QVSTS_NATURALSIZE, 4, {30, 40, 70, 60}}, {200, 100, QVSTS_NATURALSIZE, 16, {0, 25, 100, 75}}};
    for (const auto& row : rows) {
        SCOPED_TRACE(testing::Message() << row.width << " " << row.style);
        const HWND control = Make(row.style);
        std::vector<DWORD> picture = BluePicture(row.width, row.height, row.bits);
        EXPECT_TRUE(SendMessage(control, QVSTM_SETDIB, 0, picture.data()));
        const RECT drawn = Drawn(control);
        EXPECT_TRUE(EqualRect(&drawn, &row.place))
            << drawn.left << " " << drawn.top << " " << drawn.right << " " << drawn.bottom;
        DestroyWindow(control);
    }
}

TEST_F(StaticControl, RefusesHeadersThatDescribeNothing) {
    const HWND control = Make(0);
    for (const auto& [width, height] :
         {std::pair<LONG, LONG>{0, 10}, {10, 0}, {-10, 10}, {10, -10}, {1 << 30, 1 << 30}}) {
        std::vector<DWORD> picture = BluePicture(1, 1, 32);
        auto* const header = reinterpret_cast<BITMAPINFOHEADER*>(picture.data());
        header->biWidth = width;
        header->biHeight = height;
        EXPECT_FALSE(SendMessage(control, QVSTM_SETDIB, 0, header)) << width << " " << height;
    }
}

TEST_F(StaticControl, OnlyLinksThatTakeTheMouseAreClicked) {
    clicks = 0;
    for (const DWORD style : {QVSTS_MOUSE, QVSTS_LINK, QVSTS_LINK | QVSTS_MOUSE}) {
        const HWND control = Make(style);
        user::Click(control, 10, 10);
        user::ServeMessages();
        DestroyWindow(control);
    }
    EXPECT_EQ(clicks, 1);
}
