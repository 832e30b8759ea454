#include "kernel/kernel.h"
#include "kernel/ui/ui_cursors.h"
#include "platform/screen/icon_image.h"
#include "tests/platform/screen/canvas.h"

namespace {

TEST(KernelPictures, EveryPointerIsThereForBothKindsOfScreens) {
    constexpr int Cell = 40, InRow = 8;
    Canvas sheet(Cell * InRow * 3, Cell * 7, 2);
    const COLORREF grounds[] = {RGB(255, 255, 255), RGB(43, 49, 56), RGB(44, 107, 214)};
    const HCURSOR arrow = QvGetUICursor(IDC_ARROW);
    for (int ground = 0; ground < 3; ++ground) {
        const RECT part{ground * Cell * InRow, 0, (ground + 1) * Cell * InRow, Cell * 7};
        const HBRUSH brush = CreateSolidBrush(grounds[ground]);
        FillRect(sheet.dc, &part, brush);
        DeleteObject(brush);
        for (int id = 0; id < 56; ++id) {
            const bool isAbsent = id == 0 || id == 3 || (id > 28 && id < 39) || id > 52;
            const HCURSOR cursor = QvGetUICursor(static_cast<UINT>(id));
            EXPECT_EQ(cursor == arrow, isAbsent) << id;
            if (isAbsent) continue;
            EXPECT_EQ(ImageOfIcon(cursor, {}, 1)->size.cx, 32) << id;
            DrawIcon(sheet.dc, part.left + id % InRow * Cell + 4, id / InRow * Cell + 4, cursor);
        }
    }
    sheet.Save("pointers");
}

TEST(KernelPictures, BitmapsAreThere) {
    Canvas sheet(360, 100);
    int left = 0;
    for (const DWORD id : {2, 106, 380}) {
        const HBITMAP bitmap = LoadBitmap(KernelModule(), MAKEINTRESOURCE(id));
        BITMAP description{};
        ASSERT_TRUE(GetObject(bitmap, sizeof description, &description)) << id;
        const HDC memory = CreateCompatibleDC(sheet.dc);
        const HGDIOBJ old = SelectObject(memory, bitmap);
        BitBlt(sheet.dc, left, 0, description.bmWidth, description.bmHeight, memory, 0, 0, SRCCOPY);
        SelectObject(memory, old);
        DeleteDC(memory);
        DeleteObject(bitmap);
        left += description.bmWidth + 8;
    }
    sheet.Save("kernel_bitmaps");
}

}  // namespace
