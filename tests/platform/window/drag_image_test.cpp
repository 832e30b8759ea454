#include "platform/screen/image_list.h"
#include "tests/platform/window/window_test.h"

namespace {

using DragImages = WindowTest;

HIMAGELIST BlackSquare(HWND window) {
    const HDC dc = GetDC(window);
    const HBITMAP bitmap = CreateCompatibleBitmap(dc, 10, 10);  // fresh bitmaps are black
    const HIMAGELIST list = ImageList_Create(10, 10, ILC_MASK | ILC_COLOR32, 1, 1);
    ImageList_Add(list, bitmap, nullptr);
    DeleteObject(bitmap);
    ReleaseDC(window, dc);
    return list;
}

TEST_F(DragImages, FollowsAndLeavesNoTrace) {
    Register("White", 0, static_cast<HBRUSH>(GetStockObject(WHITE_BRUSH)));
    const HWND top = CreateTop(200, 100, "White");
    const HWND child = CreateChild(top, {50, 0, 200, 100}, 0, 0, "White");
    user::ServeMessages();
    const HIMAGELIST list = BlackSquare(top);
    ASSERT_TRUE(ImageList_BeginDrag(list, 0, 5, 5));
    ImageList_Destroy(list);
    EXPECT_EQ(user::PixelAt(top, 20, 20), 0xFFFFFFu);

    ImageList_DragEnter(top, 20, 20);
    EXPECT_EQ(user::PixelAt(top, 20, 20), 0u);
    ImageList_DragMove(100, 50);
    EXPECT_EQ(user::PixelAt(top, 20, 20), 0xFFFFFFu);
    EXPECT_EQ(user::PixelAt(child, 50, 50), 0u) << "it lies over the children too";

    // The window repaints below it: what comes back later is the new picture.
    SetClassLong(child, GCL_HBRBACKGROUND, COLOR_HIGHLIGHT + 1);
    InvalidateRect(child, nullptr, TRUE);
    user::ServeMessages();
    EXPECT_EQ(user::PixelAt(child, 50, 50), 0u);
    ImageList_DragShowNolock(FALSE);
    EXPECT_EQ(user::PixelAt(child, 50, 50), 0x2C6BD6u);
    ImageList_DragShowNolock(TRUE);
    EXPECT_EQ(user::PixelAt(child, 50, 50), 0u);
    ImageList_DragLeave(top);
    ImageList_EndDrag();
    EXPECT_EQ(user::PixelAt(child, 50, 50), 0x2C6BD6u);
    EXPECT_FALSE(ImageList_DragMove(1, 1));
}

TEST_F(DragImages, LeaveNoTraceOnScrollBars) {
    const HWND top = CreateTop();
    const HWND child = CreateChild(top, {0, 0, 200, 100}, WS_VSCROLL);
    SCROLLINFO bar{.cbSize = sizeof bar, .fMask = SIF_ALL, .nMax = 99, .nPage = 50};
    SetScrollInfo(child, SB_VERT, &bar, TRUE);
    user::ServeMessages();
    const std::uint32_t thumb = user::PixelAt(top, 192, 30);
    const HIMAGELIST list = BlackSquare(top);
    ASSERT_TRUE(ImageList_BeginDrag(list, 0, 5, 5));
    ImageList_Destroy(list);
    ImageList_DragEnter(top, 192, 30);
    bar.nPos = 50;
    SetScrollInfo(child, SB_VERT, &bar, TRUE);  // the drag scrolls what lies below
    ImageList_DragLeave(top);
    ImageList_EndDrag();
    EXPECT_NE(user::PixelAt(top, 192, 30), thumb);
    EXPECT_EQ(user::PixelAt(top, 192, 70), thumb);
}

}  // namespace
