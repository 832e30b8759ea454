#include "app/files/pool_icons.h"

#include "platform/screen/image_list.h"
#include "platform/shell/file_info.h"
#include "platform/window/window.h"

namespace {

constexpr std::size_t MostStrips = 127;

HBITMAP MakeStrip(int icon) {
    constexpr int Size = PoolIcons::Size;
    const HDC screen = GetDC(nullptr);
    const HBITMAP strip = CreateCompatibleBitmap(screen, Size, Size * 3);
    const HDC dc = CreateCompatibleDC(screen);
    ReleaseDC(nullptr, screen);
    const HGDIOBJ old = SelectObject(dc, strip);
    const struct {
        int background;
        UINT style;
    } states[] = {{COLOR_WINDOW, ILD_TRANSPARENT},
                  {COLOR_HIGHLIGHT, ILD_TRANSPARENT | ILD_BLEND25},
                  {COLOR_BTNFACE, ILD_TRANSPARENT}};
    int top = 0;
    for (const auto& state : states) {
        const RECT place{0, top, Size, top + Size};
        FillRect(dc, &place, GetSysColorBrush(state.background));
        ImageList_Draw(SystemImageList(), icon, dc, 0, top, state.style);
        top += Size;
    }
    SelectObject(dc, old);
    DeleteDC(dc);
    return strip;
}

}  // namespace

HBITMAP PoolIcons::Strip(int systemIcon) {
    if (systemIcon < 0) return nullptr;
    const auto found = strips_.find(systemIcon);
    if (found != strips_.end()) return found->second.get();
    if (strips_.size() >= MostStrips) return nullptr;
    return (strips_[systemIcon] = std::unique_ptr<void, DeleteBitmap>(MakeStrip(systemIcon))).get();
}
