#include <gtest/gtest.h>

#include <cstring>
#include <string>

#include "platform/base/memory.h"
#include "platform/shell/clipboard.h"
#include "platform/window/headless.h"
#include "platform/window/window.h"

namespace {

constexpr UINT Samples = 0x0301;

int destroyed = 0;

LRESULT OwnerProcedure(HWND window, UINT message, WPARAM wParam, LPARAM lParam) {
    if (message == WM_DESTROYCLIPBOARD) ++destroyed;
    return DefWindowProc(window, message, wParam, lParam);
}

HGLOBAL Block(const std::string& text) {
    const HGLOBAL block = GlobalAlloc(GMEM_MOVEABLE, text.size() + 1);
    std::memcpy(block, text.c_str(), text.size() + 1);
    return block;
}

std::string Pasted(HWND window, UINT format) {
    EXPECT_TRUE(OpenClipboard(window));
    const HANDLE block = GetClipboardData(format);
    const std::string text = block ? static_cast<const char*>(block) : "";
    CloseClipboard();
    return text;
}

}  // namespace

TEST(Clipboard, SharesTextsWithTheDesktopAndKeepsOtherFormats) {
    user::StartHeadless();
    const WNDCLASS description{.lpfnWndProc = OwnerProcedure, .lpszClassName = "ClipboardOwner"};
    RegisterClass(&description);
    const auto create = [] {
        return CreateWindow("ClipboardOwner", "", WS_POPUP, 0, 0, 9, 9, nullptr, nullptr, nullptr, nullptr);
    };
    const HWND owner = create(), other = create();

    ASSERT_TRUE(OpenClipboard(owner));
    EXPECT_FALSE(OpenClipboard(other));
    const HGLOBAL early = Block("not yet emptied");
    EXPECT_EQ(SetClipboardData(CF_TEXT, early), nullptr);
    GlobalFree(early);
    EmptyClipboard();
    EXPECT_NE(SetClipboardData(Samples, Block("sound")), nullptr);
    EXPECT_NE(SetClipboardData(CF_TEXT, Block("two\r\nlines")), nullptr);
    CloseClipboard();
    EXPECT_EQ(Pasted(other, Samples), "sound");
    EXPECT_EQ(Pasted(other, CF_TEXT), "two\r\nlines");
    EXPECT_EQ(destroyed, 0);

    user::CopyElsewhere("from\noutside");
    user::ServeMessages();
    EXPECT_FALSE(IsClipboardFormatAvailable(Samples));
    EXPECT_EQ(Pasted(other, CF_TEXT), "from\r\noutside");

    ASSERT_TRUE(OpenClipboard(other));
    EmptyClipboard();
    EXPECT_EQ(destroyed, 1);
    CloseClipboard();
    EXPECT_FALSE(IsClipboardFormatAvailable(CF_TEXT));
    UnregisterClass("ClipboardOwner", nullptr);
}
