#include <utility>

#include "platform/base/text.h"
#include "platform/window/frame.h"
#include "platform/window/input.h"
#include "platform/window/menu_loop.h"
#include "platform/window/system_texts.h"

// The menus that belong to a window: its bar, and the system menu.

namespace {

/// The title under the pointer while no menu is in use.
struct HotTitle {
    HWND window = nullptr;
    int title = -1;
};
HotTitle hot;

int TitleAt(const Window& window, POINT screen) {
    const std::shared_ptr<Menu> menu = MenuRecord(window.menu);
    const RECT bar = LayOutFrame(window).menu;
    if (!menu || IsEmpty(bar)) return -1;
    const RECT frame = FrameOnScreen(window);
    return ItemAt(LayOutBar(*menu, bar.right - bar.left).titles,
                  {screen.x - frame.left - bar.left, screen.y - frame.top - bar.top});
}

void SetHot(Window& window, int title) {
    if (hot.window == window.handle && hot.title == title) return;
    hot = {window.handle, title};
    RepaintMenuBar(window);
}

/// A menu bar's commands come posted, when all of the menu is gone.
void RunBar(Window& window, int title, bool opens, bool isByKey) {
    SetHot(window, -1);
    const UINT command = RunMenu({.owner = &window, .title = title, .opensTitle = opens, .isByKey = isByKey});
    if (command) PostMessage(window.handle, WM_COMMAND, MAKEWPARAM(command, 0), 0);
}

HMENU NewSystemMenu() {
    const HMENU menu = CreatePopupMenu();
    const auto add = [menu](WPARAM command, SystemText text) { AppendMenu(menu, 0, command, TextOf(text)); };
    add(SC_RESTORE, SystemText::Restore);
    add(SC_MOVE, SystemText::Move);
    add(SC_SIZE, SystemText::Size);
    add(SC_MINIMIZE, SystemText::Minimise);
    add(SC_MAXIMIZE, SystemText::Maximise);
    AppendMenu(menu, MF_SEPARATOR, 0, nullptr);
    AppendMenu(menu, 0, SC_CLOSE, (std::string(TextOf(SystemText::Close)) + "\bAlt+F4").c_str());
    return menu;
}

/// What the window can't do now is grey. Closing is the program's own affair.
void GreyForState(const Window& window) {
    const bool isNormal = !(window.style & (WS_MINIMIZE | WS_MAXIMIZE));
    const auto enable = [&](WPARAM command, bool isPossible) {
        EnableMenuItem(window.systemMenu, static_cast<UINT>(command), isPossible ? MF_ENABLED : MF_GRAYED);
    };
    enable(SC_RESTORE, !isNormal);
    enable(SC_MOVE, isNormal);
    enable(SC_SIZE, isNormal && window.style & WS_THICKFRAME);
    enable(SC_MINIMIZE, window.style & WS_MINIMIZEBOX && !(window.style & WS_MINIMIZE));
    enable(SC_MAXIMIZE, window.style & WS_MAXIMIZEBOX && !(window.style & WS_MAXIMIZE));
}

}  // namespace

int MenuBarHeight(const Window& window, int width) {
    const std::shared_ptr<Menu> menu = MenuRecord(window.menu);
    return menu ? LayOutBar(*menu, width).height : 0;
}

void PaintMenuBar(Window& window, HDC dc, const RECT& bar) {
    const std::shared_ptr<Menu> menu = MenuRecord(window.menu);
    if (!menu) return;
    const int hotTitle = hot.window == window.handle ? hot.title : -1;
    PaintBar(dc, bar, *menu, hotTitle, OpenTitleOf(window), ShowsBarMnemonics(window));
}

void HoverOverMenuBar(Window& window, POINT screen) {
    SetHot(window, TitleAt(window, screen));
    TellWhenPointerLeaves(window, [](Window& left) { SetHot(left, -1); });
}

void TrackMenuBarByMouse(Window& window, POINT screen) {
    const int title = TitleAt(window, screen);
    if (title >= 0) RunBar(window, title, true, false);
}

void TrackMenuBarByKey(Window& window, char32_t mnemonic) {
    const std::shared_ptr<Menu> menu = MenuRecord(window.menu);
    if (!menu || menu->items.empty()) return;
    if (!mnemonic) {
        RunBar(window, 0, false, true);
        return;
    }
    for (std::size_t i = 0; i < menu->items.size(); ++i)
        if (menu->items[i].Mnemonic() == LowerCaseCharacter(mnemonic)) {
            RunBar(window, static_cast<int>(i), true, true);
            return;
        }
}

void TrackSystemMenu(Window& window, POINT screen) {
    if (!window.systemMenu) window.systemMenu = NewSystemMenu();
    GreyForState(window);
    const UINT command = RunMenu({.owner = &window, .popup = window.systemMenu, .point = screen, .isSystemMenu = true});
    if (command) PostMessage(window.handle, WM_SYSCOMMAND, command, 0);
}

HMENU GetMenu(HWND window) {
    return WithWindow(window, [](Window& record) { return record.menu; });
}

BOOL SetMenu(HWND window, HMENU menu) {
    return WithWindow(window, [&](Window& record) {
        record.menu = menu;
        return DrawMenuBar(record.handle);
    });
}

BOOL DrawMenuBar(HWND window) {
    return SetWindowPos(window, nullptr, 0, 0, 0, 0,
                        SWP_NOMOVE | SWP_NOSIZE | SWP_NOZORDER | SWP_NOACTIVATE | SWP_FRAMECHANGED);
}

HMENU GetSystemMenu(HWND window, BOOL revert) {
    return WithWindow(window, [&](Window& record) -> HMENU {
        if (revert) {
            if (record.systemMenu) DestroyMenu(std::exchange(record.systemMenu, nullptr));
            return nullptr;
        }
        if (!record.systemMenu && record.style & WS_SYSMENU) record.systemMenu = NewSystemMenu();
        return record.systemMenu;
    });
}

int TrackPopupMenu(HMENU menu, UINT flags, int x, int y, int, HWND owner, const RECT*) {
    return TrackPopupMenuEx(menu, flags, x, y, owner, nullptr);
}

int TrackPopupMenuEx(HMENU menu, UINT flags, int x, int y, HWND owner, TPMPARAMS* parameters) {
    return WithWindow(owner, [&](Window& record) -> int {
        const UINT command = RunMenu({.owner = &record,
                                      .popup = menu,
                                      .point = {x, y},
                                      .flags = flags,
                                      .leaveFree = parameters ? &parameters->rcExclude : nullptr});
        if (flags & TPM_RETURNCMD) return static_cast<int>(command);
        if (command && !(flags & TPM_NONOTIFY)) PostMessage(record.handle, WM_COMMAND, MAKEWPARAM(command, 0), 0);
        return TRUE;
    });
}
