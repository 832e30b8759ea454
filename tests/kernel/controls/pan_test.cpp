#include "kernel/controls/pan.h"

#include <gmock/gmock.h>

#include <string>
#include <vector>

#include "kernel/controls/pan_record.h"
#include "platform/screen/image_list.h"
#include "platform/window/headless.h"

namespace {

class Pan : public testing::Test {
protected:
    void SetUp() override {
        current_ = this;
        user::StartHeadless();
        const WNDCLASS description{.lpfnWndProc = Procedure, .lpszClassName = "PanParent"};
        RegisterClass(&description);
        parent_ = CreateWindow("PanParent", "", WS_POPUP | WS_VISIBLE, 100, 100, 300, 300, nullptr, nullptr, nullptr,
                               nullptr);
        Make(0);
    }
    void TearDown() override {
        DestroyWindow(parent_);
        UnregisterClass("PanParent", nullptr);
    }
    void Make(DWORD style) {
        if (pan) DestroyWindow(pan);
        pan = CreateWindow(QVPAN_CLASS, "", WS_CHILD | WS_VISIBLE | style, 0, 0, 300, 300, parent_, ChildId(1), nullptr,
                           nullptr);
        SetFocus(pan);
        user::ServeMessages();
        codes.clear();
    }
    std::vector<LONG> Levels() const {
        std::vector<LONG> levels(8, -1);
        SendMessage(pan, QVPANM_GETLEVELS, 0, levels.data());
        return levels;
    }
    QVPANPOSITION Position() const {
        QVPANPOSITION position{};
        SendMessage(pan, QVPANM_GETPOSITION, 0, &position);
        return position;
    }
    void Place(double x, double y, LONG zone) const {
        const QVPANPOSITION position{x, y, zone, 0xFF};
        SendMessage(pan, QVPANM_SETPOSITION, 0, &position);
    }
    std::string Text() const {
        char text[80];
        SendMessage(pan, QVPANM_GETTEXT, sizeof text, text);
        return text;
    }

    HWND pan = nullptr;
    std::vector<int> codes;

private:
    static LRESULT Procedure(HWND window, UINT message, WPARAM wParam, LPARAM lParam) {
        const auto* const notice = reinterpret_cast<const QVPANNOTIFY*>(lParam);
        if (message == WM_NOTIFY && notice->hdr.code == static_cast<UINT>(QVPANN_SCROLL))
            current_->codes.push_back(notice->code);
        return DefWindowProc(window, message, wParam, lParam);
    }
    inline static Pan* current_ = nullptr;
    HWND parent_ = nullptr;
};

}  // namespace

TEST_F(Pan, GivesEachSpeakerItsLevel) {
    EXPECT_THAT(Levels(), testing::ElementsAre(50, 55, 50, 55, 50, 55, 50, 55));
    EXPECT_EQ(Text(), "Center, Center");
    const QVPANSTATE corner{-1, -1, 9, 0, 0xFF, 0};
    SendMessage(pan, QVPANM_SETSTATE, FALSE, &corner);
    EXPECT_THAT(Levels(), testing::ElementsAre(100, 0, 0, 0, 0, 0, 0, 0));
    EXPECT_EQ(Text(), "Left: 100 %, Front: 100 %");
    SendMessage(pan, QVPANM_SETSPEAKERS, 0, 0x05);
    EXPECT_EQ(SendMessage(pan, QVPANM_GETLEVELS, MAKEWPARAM(0, 1), 0), 100);
    EXPECT_EQ(SendMessage(pan, QVPANM_GETLEVELS, MAKEWPARAM(0, 3), 0), 0);
    SendMessage(pan, QVPANM_SETSPEAKERS, 0, 0xFFFFFF00);
    Place(0, 0, 77);
    user::Key(VK_TAB);
    user::ServeMessages();
    EXPECT_EQ(Position().zone, 9) << "zones that don't exist change nothing";
}

TEST_F(Pan, GoesThroughBandsByKeys) {
    for (int i = 0; i < 14; ++i) user::Key(VK_PRIOR);
    user::ServeMessages();
    EXPECT_EQ(Position().zone, 5);
    EXPECT_EQ(Position().x, -1);
    for (int i = 0; i < 14; ++i) user::Key(VK_PRIOR, {VK_CONTROL});
    user::ServeMessages();
    EXPECT_EQ(Position().zone, 9);
    user::Key(VK_RIGHT);
    user::ServeMessages();
    EXPECT_EQ(Position().zone, 3);
    EXPECT_EQ(Position().x, -0.99);
}

TEST_F(Pan, IsDraggedAndSilenced) {
    user::SavePicture(pan, "pan");
    user::Drag(pan, {150, 150}, {295, 295});
    user::ServeMessages();
    EXPECT_EQ(Position().zone, 12);
    EXPECT_THAT(Levels(), testing::ElementsAre(0, 0, 0, 0, 100, 0, 0, 0));
    EXPECT_THAT(codes, testing::ElementsAre(9, 5, 4, 8));
    Place(0, 0, 0);
    user::Click(pan, 10, 10);
    user::ServeMessages();
    EXPECT_EQ(SendMessage(pan, QVPANM_GETMUTE, 0, 0), 1);

    codes.clear();
    user::MoveTo(pan, 150, 150);
    user::Press();
    user::MoveTo(pan, 150, 60);
    user::Key(VK_ESCAPE);
    user::Release();
    user::ServeMessages();
    EXPECT_EQ(Position().y, 0);
    EXPECT_THAT(codes, testing::ElementsAre(9, 5, 4, 8));
}

TEST_F(Pan, LooksAsItsClientWants) {
    Make(QVPANS_BORDER);
    const std::uint32_t ground = user::PixelAt(pan, 1, 150);
    // Of all pictures only that of the focus has a clear half.
    constexpr int Size = 20, FocusImage = 1;
    const HIMAGELIST images = ImageList_Create(Size, Size, ILC_COLOR24 | ILC_MASK, 18, 0);
    const HDC screen = GetDC(nullptr), dc = CreateCompatibleDC(screen);
    const HBITMAP bitmap = CreateCompatibleBitmap(screen, Size, Size);
    const HGDIOBJ old = SelectObject(dc, bitmap);
    for (int i = 0; i < 18; ++i) {
        PatBlt(dc, 0, 0, Size, Size, BLACKNESS);
        if (i == FocusImage) PatBlt(dc, Size / 2, 0, Size / 2, Size, WHITENESS);
        ImageList_AddMasked(images, bitmap, RGB(255, 255, 255));
    }
    SelectObject(dc, old);
    DeleteObject(bitmap);
    DeleteDC(dc);
    ReleaseDC(nullptr, screen);

    const BITMAPINFO red{{sizeof(BITMAPINFOHEADER), 1, 1, 1, 32}, {}};
    const DWORD pixel = 0xFF0000;
    const QVPANIMAGES given{&red, &pixel, images, 30, 40, Size, Size, FALSE, FALSE};
    SendMessage(pan, QVPANM_SETIMAGES, 0, &given);
    user::ServeMessages();
    EXPECT_EQ(user::PixelAt(pan, 1, 150), pixel);
    EXPECT_EQ(user::PixelAt(pan, 155, 150), 0u);
    EXPECT_NE(user::PixelAt(pan, 145, 150), 0u) << "marked by the focus";
    SendMessage(pan, QVPANM_SETIMAGES, 0, 0);
    user::ServeMessages();
    EXPECT_EQ(user::PixelAt(pan, 1, 150), ground);
    ImageList_Destroy(images);
}
