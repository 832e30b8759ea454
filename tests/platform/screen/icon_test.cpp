#include <cstring>

#include "platform/base/module.h"
#include "platform/screen/draw_dib.h"
#include "platform/screen/icon_objects.h"
#include "platform/screen/image_list.h"
#include "tests/platform/screen/canvas.h"

namespace {

constexpr COLORREF Magenta = RGB(255, 0, 255);

/// Two images of 3 x 2 with magenta around a red and a blue pixel.
HBITMAP Strip(HDC reference) {
    const HDC memory = CreateCompatibleDC(reference);
    const HBITMAP bitmap = CreateCompatibleBitmap(reference, 6, 2);
    const HGDIOBJ old = SelectObject(memory, bitmap);
    const HBRUSH brush = CreateSolidBrush(Magenta);
    const RECT all{0, 0, 6, 2};
    FillRect(memory, &all, brush);
    SetPixel(memory, 1, 0, RGB(255, 0, 0));
    SetPixel(memory, 4, 1, RGB(0, 0, 255));
    SelectObject(memory, old);
    DeleteObject(brush);
    DeleteDC(memory);
    return bitmap;
}

TEST(ImageLists, MagentaIsClearAndPartsAndMasksCanBeDrawn) {
    const std::vector<std::pair<char, std::uint32_t>> names = {{'r', 0xFF0000}, {'b', 0x0000FF}};
    for (const int scale : {1, 2}) {
        Canvas canvas(4, 3, scale);
        const HIMAGELIST list = ImageList_Create(3, 2, ILC_MASK | ILC_COLORDDB, 2, 1);
        const HBITMAP strip = Strip(canvas.dc);
        EXPECT_EQ(ImageList_AddMasked(list, strip, Magenta), 0);
        DeleteObject(strip);
        EXPECT_EQ(ImageList_GetImageCount(list), 2);

        EXPECT_TRUE(ImageList_Draw(list, 0, canvas.dc, 1, 1, ILD_TRANSPARENT));
        EXPECT_EQ(canvas.Rows(names), (Rows{"....", "..r.", "...."}));
        canvas.Clear();
        ImageList_Draw(list, 1, canvas.dc, 0, 0, ILD_MASK);
        EXPECT_EQ(canvas.Rows(names), (Rows{"....", ".#..", "...."}));
        canvas.Clear();
        ImageList_DrawEx(list, 1, canvas.dc, 0, 0, 3, 1, CLR_NONE, CLR_NONE, ILD_NORMAL);
        EXPECT_EQ(canvas.CountOf(0xFFFFFF), 12) << "only the upper row was asked for";
        ImageList_DrawEx(list, 0, canvas.dc, 0, 0, 0, 0, CLR_NONE, RGB(0, 0, 255), ILD_BLEND50);
        EXPECT_EQ(canvas.At(1, 0), 0x7F007Fu);
        EXPECT_FALSE(ImageList_Draw(list, 2, canvas.dc, 0, 0, ILD_NORMAL));

        const HIMAGELIST copy = ImageList_Duplicate(list);
        EXPECT_EQ(ImageList_GetImageCount(copy), 2);
        EXPECT_TRUE(ImageList_Destroy(list));
        EXPECT_FALSE(ImageList_Destroy(list));
        ImageList_Destroy(copy);
    }
}

TEST(ImageLists, GiveTheirImagesAsIconsAndAreCopiedByName) {
    Canvas canvas(4, 3);
    const HIMAGELIST list = ImageList_Create(3, 2, ILC_MASK | ILC_COLORDDB, 2, 1);
    const HBITMAP strip = Strip(canvas.dc);
    ImageList_AddMasked(list, strip, Magenta);
    DeleteObject(strip);
    const HMODULE library = LoadLibrary("COMCTL32.DLL");
    const auto duplicate = reinterpret_cast<HIMAGELIST (*)(HIMAGELIST)>(GetProcAddress(library, "ImageList_Duplicate"));
    ASSERT_TRUE(duplicate);
    const HIMAGELIST copy = duplicate(list);
    EXPECT_TRUE(FreeLibrary(library));

    const HICON icon = ImageList_GetIcon(list, 0, ILD_NORMAL);
    EXPECT_FALSE(ImageList_GetIcon(list, 2, ILD_NORMAL));
    ImageList_Destroy(list);
    EXPECT_EQ(ImageList_AddIcon(copy, icon), 2);
    EXPECT_TRUE(DestroyIcon(icon));
    ImageList_Draw(copy, 2, canvas.dc, 1, 1, ILD_TRANSPARENT);
    EXPECT_EQ(canvas.Rows({{'r', 0xFF0000}}), (Rows{"....", "..r.", "...."}));
    ImageList_Destroy(copy);
}

TEST(Icons, InvertWhereTheyAreClearButNotBlack) {
    const auto object = std::make_shared<IconObject>();
    object->size = {3, 1};
    object->images.push_back({object->size, 1, {}, {0xFF00FF00, 0, 0x00FFFFFF}});
    const auto icon = NewObjectHandle<HICON>(object);
    Canvas canvas(3, 1);
    canvas.Clear(RGB(0x10, 0x20, 0x30));
    EXPECT_TRUE(DrawIcon(canvas.dc, 0, 0, icon));
    EXPECT_EQ(canvas.At(0, 0), 0x00FF00u);
    EXPECT_EQ(canvas.At(1, 0), 0x102030u);
    EXPECT_EQ(canvas.At(2, 0), 0xEFDFCFu);
    EXPECT_TRUE(DestroyIcon(icon));
    EXPECT_FALSE(DrawIcon(canvas.dc, 0, 0, icon));
}

TEST(Icons, SystemsOwnLiveForever) {
    const HCURSOR arrow = LoadCursor(nullptr, MAKEINTRESOURCE(IDC_ARROW));
    ASSERT_NE(arrow, nullptr);
    EXPECT_EQ(LoadCursor(nullptr, MAKEINTRESOURCE(IDC_ARROW)), arrow);
    EXPECT_TRUE(DestroyCursor(arrow));
    EXPECT_EQ(SystemCursorId(arrow), IDC_ARROW);
    const auto image = ImageOfIcon(arrow, {}, 2);
    EXPECT_EQ(image->size.cx, 32);
    EXPECT_EQ(image->pixels.size(), 64u * 64u);
}

TEST(Icons, Pictures) {
    for (const int scale : {1, 2}) {
        Canvas canvas(520, 130, scale);
        canvas.Clear(GetSysColor(COLOR_BTNFACE));
        int x = 10;
        for (int id = IDI_APPLICATION; id <= IDI_ASTERISK; ++id) {
            const HICON icon = LoadIcon(nullptr, MAKEINTRESOURCE(id));
            DrawIcon(canvas.dc, x, 8, icon);
            DrawIconEx(canvas.dc, x + 40, 16, icon, 16, 16, 0, nullptr, DI_NORMAL);
            x += 70;
        }
        const RECT dark{0, 90, 520, 130};
        FillRect(canvas.dc, &dark, GetSysColorBrush(COLOR_INFOBK));
        x = 8;
        for (const int id : {IDC_ARROW, IDC_IBEAM, IDC_WAIT, IDC_CROSS, IDC_UPARROW, IDC_SIZENWSE, IDC_SIZENESW,
                             IDC_SIZEWE, IDC_SIZENS, IDC_SIZEALL, IDC_NO, IDC_HAND, IDC_APPSTARTING, IDC_HELP}) {
            DrawIcon(canvas.dc, x, 54, LoadCursor(nullptr, MAKEINTRESOURCE(id)));
            DrawIcon(canvas.dc, x, 94, LoadCursor(nullptr, MAKEINTRESOURCE(id)));
            x += 36;
        }
        canvas.Save("icons at scale " + std::to_string(scale));
    }
}

}  // namespace
