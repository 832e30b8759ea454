#include "platform/window/menu_loop.h"

#include <algorithm>
#include <memory>
#include <utility>

#include "platform/base/text.h"
#include "platform/window/floating.h"
#include "platform/window/frame.h"
#include "platform/window/input.h"
#include "platform/window/monitors.h"
#include "platform/window/opening_press.h"
#include "platform/window/painting.h"

namespace {

constexpr UINT OpenDelay = 250;  ///< milliseconds over an item until its popup opens
constexpr UINT ScrollDelay = 60;
constexpr WORD MenuClosed = 0xFFFF;

/// The bar, or one popup.
struct Level {
    HMENU handle = nullptr;
    std::shared_ptr<Menu> menu;
    HWND popup = nullptr;  ///< null for the bar
    PopupLayout layout;
    RECT place{};   ///< on the screen
    int first = 0;  ///< the topmost row of a popup that is taller than the screen
    int selected = -1;

    MenuItem* Selected() const {
        const bool isItem = selected >= 0 && static_cast<std::size_t>(selected) < menu->items.size();
        return isItem ? &menu->items[static_cast<std::size_t>(selected)] : nullptr;
    }
};

class MenuLoop;
MenuLoop* running = nullptr;

class MenuLoop {
public:
    explicit MenuLoop(const MenuRequest& request) : request_(request), owner_(*request.owner) {}

    UINT Run();
    void Cancel();

    bool HasBar() const { return !levels_.empty() && !levels_.front()->popup; }
    const Window& Owner() const { return owner_; }
    bool IsOpen() const { return !levels_.empty(); }
    const Level& Bar() const { return *levels_.front(); }
    bool ShowsMnemonics() const { return showsMnemonics_; }
    void OpenHovered();
    bool ScrollHovered(HWND popup);

private:
    void Begin();
    void End();
    void Follow(const MSG& message);

    void AddBar();
    void OpenPopup(HMENU menu, int position, POINT at, const RECT* leaveFree, UINT flags);
    void OpenSelected(bool selectFirst);
    void CloseAbove(std::size_t level);
    void Select(std::size_t level, int item);
    void ScrollTo(Level& level, int item) const;
    bool ScrollBy(Level& level, int rows) const;
    void Repaint(const Level& level) const;
    void FollowChanges();
    void Tell(const Level& level) const;
    int Step(const Level& level, int from, int by) const;

    void OnPointer(POINT screen);
    void OnPress(POINT screen);
    void OnRelease(POINT screen);
    void OnKey(int key);
    bool OnCharacter(char32_t character);
    void Choose(std::size_t level);
    void MoveInBar(int by);

    /// The topmost level under the point, with the item there.
    struct Hit {
        std::size_t level = 0;
        int item = -1;
        bool isInside = false;
    };
    Hit HitTest(POINT screen) const;
    bool EndsByPress(const MSG& message) const;

    const MenuRequest& request_;
    Window& owner_;
    std::vector<std::unique_ptr<Level>> levels_;
    POINT lastPointer_{};
    bool hasJustOpened_ = false;  ///< a title's popup, by the last move
    bool hasMoved_ = false;       ///< a popup that opens under the pointer selects nothing yet
    POINT openedAt_{};            ///< where the pointer was then; the program may have been busy since
    bool showsMnemonics_ = false;
    bool isDone_ = false;
    OpeningPress openingPress_;
    UINT chosen_ = 0;
};

RECT WorkAreaAt(POINT point) {
    MONITORINFO monitor{.cbSize = sizeof monitor};
    GetMonitorInfo(MonitorFromPoint(point, MONITOR_DEFAULTTONEAREST), &monitor);
    return monitor.rcWork;
}

/// On its monitor, and beside what is to stay free.
POINT PlaceFor(SIZE size, POINT at, const RECT* leaveFree, UINT flags) {
    const RECT area = WorkAreaAt(at);
    LONG x = at.x, y = at.y;
    if (flags & TPM_CENTERALIGN) x -= size.cx / 2;
    if (flags & TPM_RIGHTALIGN) x -= size.cx;
    if (flags & TPM_BOTTOMALIGN) y -= size.cy;
    if (leaveFree && flags & TPM_VERTICAL && y + size.cy > area.bottom) y = leaveFree->top - size.cy;
    if (leaveFree && !(flags & TPM_VERTICAL) && x + size.cx > area.right) x = leaveFree->left - size.cx;
    if (!leaveFree && y + size.cy > area.bottom && at.y - size.cy >= area.top) y = at.y - size.cy;
    return {std::max(std::min(x, area.right - size.cx), area.left),
            std::max(std::min(y, area.bottom - size.cy), area.top)};
}

void OpenAfterDelay(Window& window) {
    StopLayerTimer(window, OpenAfterDelay);
    if (running) running->OpenHovered();
}

void ScrollAfterDelay(Window& window) {
    if (!running || !running->ScrollHovered(window.handle)) StopLayerTimer(window, ScrollAfterDelay);
}

LRESULT PopupProc(HWND window, UINT message, WPARAM wParam, LPARAM lParam) {
    const auto* const level = reinterpret_cast<const Level*>(GetWindowLong(window, GWL_USERDATA));
    switch (message) {
        case WM_MOUSEACTIVATE:
            return MA_NOACTIVATE;
        case WM_ERASEBKGND:
            return TRUE;
        case WM_PAINT: {
            PAINTSTRUCT paint;
            const HDC dc = BeginPaint(window, &paint);
            if (level && running)
                PaintPopup(dc, *level->menu, level->layout, level->selected, running->ShowsMnemonics());
            EndPaint(window, &paint);
            return 0;
        }
        default:
            return DefWindowProc(window, message, wParam, lParam);
    }
}

bool IsPress(UINT message) {
    return message == WM_LBUTTONDOWN || message == WM_RBUTTONDOWN || message == WM_MBUTTONDOWN ||
           message == WM_LBUTTONDBLCLK || message == WM_RBUTTONDBLCLK;
}

// ---- Levels

void MenuLoop::AddBar() {
    auto bar = std::make_unique<Level>();
    const RECT frame = FrameOnScreen(owner_);
    bar->handle = owner_.menu;
    bar->menu = MenuRecord(owner_.menu);
    bar->place = LayOutFrame(owner_).menu;
    bar->layout.rows = LayOutBar(*bar->menu, bar->place.right - bar->place.left).titles;
    OffsetRect(&bar->place, frame.left, frame.top);
    levels_.push_back(std::move(bar));
}

void MenuLoop::OpenPopup(HMENU menu, int position, POINT at, const RECT* leaveFree, UINT flags) {
    const DWORD isSystemMenu = request_.isSystemMenu;
    Send(owner_, WM_INITMENUPOPUP, reinterpret_cast<WPARAM>(menu),
         MAKELPARAM(static_cast<DWORD>(position), isSystemMenu));
    auto level = std::make_unique<Level>();
    level->handle = menu;
    level->menu = MenuRecord(menu);
    if (!level->menu || level->menu->items.empty() || owner_.isDestroyed) return;
    const RECT area = WorkAreaAt(at);
    level->layout = LayOutPopup(*level->menu, area.bottom - area.top);
    const SIZE size = level->layout.size;
    const POINT corner = PlaceFor(size, at, leaveFree, flags);
    level->place = {corner.x, corner.y, corner.x + size.cx, corner.y + size.cy};
    level->popup = CreateWindowEx(WS_EX_TOPMOST | WS_EX_TOOLWINDOW, "#32768", nullptr, WS_POPUP, corner.x, corner.y,
                                  size.cx, size.cy, TopLevelOf(owner_).handle, nullptr, nullptr, nullptr);
    SetWindowLong(level->popup, GWL_USERDATA, reinterpret_cast<LONG_PTR>(level.get()));
    RoundCorners(level->popup, size);
    ShowWindow(level->popup, SW_SHOWNA);
    UpdateWindow(level->popup);
    levels_.push_back(std::move(level));
}

void MenuLoop::OpenSelected(bool selectFirst) {
    const std::size_t index = levels_.size() - 1;
    const Level& level = *levels_.back();
    const MenuItem* const item = level.Selected();
    if (!item || !item->popup || item->IsGrey()) return;
    RECT row = level.layout.rows[static_cast<std::size_t>(level.selected)];
    OffsetRect(&row, level.place.left, level.place.top);
    if (level.popup)
        OpenPopup(item->popup, level.selected, {row.right, row.top - PopupMargin}, &row, 0);
    else
        OpenPopup(item->popup, level.selected, {row.left, row.bottom}, &row, TPM_VERTICAL);
    if (selectFirst && levels_.size() > index + 1) Select(index + 1, Step(*levels_.back(), -1, 1));
    Repaint(*levels_[index]);
}

void MenuLoop::CloseAbove(std::size_t level) {
    while (levels_.size() > level + 1) {
        const HWND popup = levels_.back()->popup;
        SetWindowLong(popup, GWL_USERDATA, 0);
        levels_.pop_back();
        DestroyWindow(popup);
    }
}

void MenuLoop::Select(std::size_t index, int item) {
    Level& level = *levels_[index];
    if (level.selected == item) return;
    CloseAbove(index);
    level.selected = item;
    if (level.popup && item >= 0) ScrollTo(level, item);
    Repaint(level);
    Tell(level);
}

/// As little as it takes to have the item in sight.
void MenuLoop::ScrollTo(Level& level, int item) const {
    while (!level.layout.Shows(item) && !IsEmpty(level.layout.up)) {
        level.first = item < level.first ? item : level.first + 1;
        level.layout = LayOutPopup(*level.menu, level.layout.size.cy, level.first);
    }
}

/// The program may add and remove items while the menu is open.
void MenuLoop::FollowChanges() {
    for (std::size_t index = 0; index < levels_.size(); ++index) {
        Level& level = *levels_[index];
        if (level.layout.rows.size() == level.menu->items.size()) continue;
        CloseAbove(index);
        level.selected = -1;
        if (!level.popup) {
            level.layout.rows = LayOutBar(*level.menu, level.place.right - level.place.left).titles;
            RepaintMenuBar(owner_);
            return;
        }
        const RECT area = WorkAreaAt({level.place.left, level.place.top});
        level.layout = LayOutPopup(*level.menu, area.bottom - area.top, level.first = 0);
        const SIZE size = level.layout.size;
        level.place.top = std::max(std::min(level.place.top, area.bottom - size.cy), area.top);
        level.place.right = level.place.left + size.cx;
        level.place.bottom = level.place.top + size.cy;
        SetWindowPos(level.popup, nullptr, level.place.left, level.place.top, size.cx, size.cy,
                     SWP_NOZORDER | SWP_NOACTIVATE);
        RoundCorners(level.popup, size);
        Repaint(level);
        return;
    }
}

void MenuLoop::Repaint(const Level& level) const {
    if (level.popup)
        InvalidateRect(level.popup, nullptr, FALSE);
    else
        RepaintMenuBar(owner_);
}

void MenuLoop::Tell(const Level& level) const {
    const MenuItem* const item = level.Selected();
    if (!item) return;
    const UINT flags = (item->state & ~MF_DISABLED) | (item->IsGrey() ? MF_DISABLED : 0) |
                       (request_.isSystemMenu ? MF_SYSMENU : 0) | MF_HILITE;
    const auto id = static_cast<DWORD>(item->popup ? static_cast<UINT_PTR>(level.selected) : item->id);
    Send(owner_, WM_MENUSELECT, MAKEWPARAM(id, flags), reinterpret_cast<LPARAM>(level.handle));
}

int MenuLoop::Step(const Level& level, int from, int by) const {
    const int count = static_cast<int>(level.menu->items.size());
    for (int tried = 0; tried < count; ++tried) {
        from = from < 0 && by < 0 ? count - 1 : (from + by + count) % count;
        if (!level.menu->items[static_cast<std::size_t>(from)].IsSeparator()) return from;
    }
    return -1;
}

// ---- The pointer

MenuLoop::Hit MenuLoop::HitTest(POINT screen) const {
    for (std::size_t index = levels_.size(); index-- > 0;) {
        const Level& level = *levels_[index];
        if (!PtInRect(&level.place, screen)) continue;
        int item = ItemAt(level.layout.rows, {screen.x - level.place.left, screen.y - level.place.top});
        if (item >= 0 && level.menu->items[static_cast<std::size_t>(item)].IsSeparator()) item = -1;
        return {index, item, true};
    }
    return {};
}

/// It closes the menu, and then goes where it was meant to.
bool MenuLoop::EndsByPress(const MSG& message) const {
    return IsPress(message.message) && !HitTest(message.pt).isInside;
}

void MenuLoop::OnPointer(POINT screen) {
    if (screen.x == lastPointer_.x && screen.y == lastPointer_.y) return;
    lastPointer_ = screen;
    hasMoved_ = true;
    hasJustOpened_ = false;
    const Hit hit = HitTest(screen);
    if (!hit.isInside) {
        // The way to an open popup may lead outside; the last one lets go of its item.
        if (levels_.back()->popup) Select(levels_.size() - 1, -1);
        return;
    }
    Level& level = *levels_[hit.level];
    if (level.popup && !IsEmpty(level.layout.up))
        if (Window* popup = FindWindowRecord(level.popup)) StartLayerTimer(*popup, ScrollAfterDelay, ScrollDelay);
    if (!level.popup) {
        // With a popup open, the next title opens its own at once.
        const bool wasOpen = levels_.size() > 1;
        if (hit.item < 0 || hit.item == level.selected) return;
        Select(hit.level, hit.item);
        if (wasOpen) OpenSelected(false);
        hasJustOpened_ = wasOpen;
        return;
    }
    if (hit.item == level.selected) return;
    Select(hit.level, hit.item);
    if (const MenuItem* item = level.Selected(); item && item->popup) {
        if (Window* popup = FindWindowRecord(level.popup)) StartLayerTimer(*popup, OpenAfterDelay, OpenDelay);
    }
}

void MenuLoop::OpenHovered() {
    if (levels_.back()->popup) OpenSelected(false);
}

/// While the pointer rests on a strip, the rows move on. False when there is no more to do.
bool MenuLoop::ScrollHovered(HWND popup) {
    const Hit hit = HitTest(lastPointer_);
    Level& level = *levels_[hit.level];
    if (!hit.isInside || level.popup != popup) return false;
    const POINT point{lastPointer_.x - level.place.left, lastPointer_.y - level.place.top};
    if (PtInRect(&level.layout.up, point)) return ScrollBy(level, -1);
    return PtInRect(&level.layout.down, point) && ScrollBy(level, 1);
}

/// False at either end.
bool MenuLoop::ScrollBy(Level& level, int rows) const {
    const int last = static_cast<int>(level.menu->items.size()) - 1;
    if (IsEmpty(level.layout.up) || (rows < 0 ? level.first == 0 : level.layout.Shows(last))) return false;
    level.first = std::max(level.first + rows, 0);
    level.layout = LayOutPopup(*level.menu, level.layout.size.cy, level.first);
    Repaint(level);
    return true;
}

void MenuLoop::OnPress(POINT screen) {
    openingPress_.Forget();
    const Hit hit = HitTest(screen);
    if (hit.item < 0) return;
    Level& level = *levels_[hit.level];
    if (!level.popup) openingPress_.Begin();
    if (!level.popup && levels_.size() > 1 && hit.item == level.selected) {
        // A press on the open title closes it. That of a finger has only just moved the pointer there.
        isDone_ = !std::exchange(hasJustOpened_, false);
        return;
    }
    Select(hit.level, hit.item);
    if (levels_.size() == hit.level + 1) OpenSelected(false);
}

void MenuLoop::OnRelease(POINT screen) {
    if (openingPress_.EndsAsClick()) return;
    const Hit hit = HitTest(screen);
    const bool hasMoved = hasMoved_ || screen.x != openedAt_.x || screen.y != openedAt_.y;
    if (!hit.isInside || hit.item < 0 || !levels_[hit.level]->popup || !hasMoved) return;
    Select(hit.level, hit.item);
    Choose(hit.level);
    if (isDone_) SpendPress();
}

void MenuLoop::Choose(std::size_t index) {
    const MenuItem* const item = levels_[index]->Selected();
    if (!item || item->IsGrey()) return;
    if (item->popup) {
        if (levels_.size() == index + 1) OpenSelected(true);
        return;
    }
    chosen_ = static_cast<UINT>(item->id);
    isDone_ = true;
}

// ---- Keys

void MenuLoop::MoveInBar(int by) {
    if (!HasBar()) return;
    const bool wasOpen = levels_.size() > 1;
    Select(0, Step(*levels_.front(), levels_.front()->selected, by));
    if (wasOpen) OpenSelected(true);
}

void MenuLoop::OnKey(int key) {
    if (!std::exchange(showsMnemonics_, true))
        for (const auto& shown : levels_) Repaint(*shown);
    const std::size_t top = levels_.size() - 1;
    Level& level = *levels_.back();
    const bool isBar = !level.popup;
    switch (key) {
        case VK_MENU:
        case VK_F10:
            isDone_ = true;
            break;
        case VK_ESCAPE:
            if (top == 0)
                isDone_ = true;
            else
                CloseAbove(top - 1);
            break;
        case VK_UP:
        case VK_DOWN:
            if (isBar)
                OpenSelected(true);
            else
                Select(top, Step(level, level.selected, key == VK_UP ? -1 : 1));
            break;
        case VK_HOME:
            Select(top, Step(level, -1, 1));
            break;
        case VK_END:
            Select(top, Step(level, -1, -1));
            break;
        case VK_RIGHT:
            if (const MenuItem* item = level.Selected(); !isBar && item && item->popup && !item->IsGrey())
                OpenSelected(true);
            else
                MoveInBar(1);
            break;
        case VK_LEFT:
            if (top > 0 && levels_[top - 1]->popup)
                CloseAbove(top - 1);
            else
                MoveInBar(-1);
            break;
        case VK_RETURN:
            Choose(top);
            break;
        default:
            break;
    }
}

/// One item with this mnemonic is chosen; of several the next one is selected.
bool MenuLoop::OnCharacter(char32_t character) {
    if (!character) return false;
    const std::size_t top = levels_.size() - 1;
    const Level& level = *levels_.back();
    const std::vector<MenuItem>& items = level.menu->items;
    const char32_t wanted = LowerCaseCharacter(character);
    const auto matches = [&](int index) { return items[static_cast<std::size_t>(index)].Mnemonic() == wanted; };
    const int count = static_cast<int>(items.size());
    int found = -1, hits = 0;
    for (int step = 1; step <= count; ++step) {
        const int index = (level.selected + step + count) % count;
        if (!matches(index)) continue;
        if (found < 0) found = index;
        ++hits;
    }
    if (found < 0) return false;
    Select(top, found);
    if (hits == 1) Choose(top);
    return true;
}

// ---- The loop

void MenuLoop::Begin() {
    CancelModes();
    Send(owner_, WM_ENTERMENULOOP, request_.popup != nullptr);
    SetCapture(TopLevelOf(owner_).handle);
    GetCursorPos(&lastPointer_);
    openingPress_.Begin();
    openedAt_ = PointFromLParam(GetMessagePos());
    showsMnemonics_ = request_.isByKey;
    SetCursor(LoadCursor(nullptr, MAKEINTRESOURCE(IDC_ARROW)));
    if (request_.popup) {
        OpenPopup(request_.popup, 0, request_.point, request_.leaveFree, request_.flags);
        return;
    }
    Send(owner_, WM_INITMENU, reinterpret_cast<WPARAM>(owner_.menu));
    AddBar();
    Select(0, request_.title);
    if (request_.opensTitle) OpenSelected(request_.isByKey);
}

void MenuLoop::End() {
    if (!levels_.empty()) {
        CloseAbove(0);
        const HWND popup = levels_.front()->popup;
        levels_.clear();
        if (popup)
            DestroyWindow(popup);
        else
            RepaintMenuBar(owner_);
    }
    if (CaptureWindow() == &TopLevelOf(owner_)) ReleaseCapture();
    Send(owner_, WM_MENUSELECT, MAKEWPARAM(0, MenuClosed), 0);
    Send(owner_, WM_EXITMENULOOP, request_.popup != nullptr);
}

/// The loop itself gets to its end only behind the box that comes up, which may have a menu of its own.
void MenuLoop::Cancel() {
    isDone_ = true;
    running = nullptr;
    for (const auto& level : levels_)
        if (level->popup)
            ShowWindow(level->popup, SW_HIDE);
        else
            RepaintMenuBar(owner_);
}

void MenuLoop::Follow(const MSG& message) {
    const bool usesRightButton = (request_.flags & TPM_RIGHTBUTTON) != 0;
    switch (message.message) {
        case WM_MOUSEMOVE:
            OnPointer(message.pt);
            break;
        case WM_RBUTTONDOWN:
        case WM_RBUTTONDBLCLK:
            if (!usesRightButton) break;
            [[fallthrough]];
        case WM_LBUTTONDOWN:
        case WM_LBUTTONDBLCLK:
            OnPress(message.pt);
            break;
        case WM_RBUTTONUP:
            if (!usesRightButton) break;
            [[fallthrough]];
        case WM_LBUTTONUP:
            OnRelease(message.pt);
            break;
        case WM_KEYDOWN:
        case WM_SYSKEYDOWN:
            TranslateMessage(&message);
            OnKey(static_cast<int>(message.wParam));
            break;
        case WM_CHAR:
        case WM_SYSCHAR:
            if (message.wParam > VK_SPACE && !OnCharacter(static_cast<char32_t>(message.wParam)))
                OnCharacter(PlainCharacterOfKey(message));
            break;
        case WM_KEYUP:
        case WM_SYSKEYUP:
            break;
        case WM_MOUSEWHEEL:
            ScrollBy(*levels_.back(), static_cast<SHORT>(HIWORD(static_cast<DWORD>(message.wParam))) > 0 ? -1 : 1);
            break;
        default:
            DispatchMessage(&message);
    }
}

UINT MenuLoop::Run() {
    running = this;
    Begin();
    const Window& holder = TopLevelOf(owner_);
    while (!isDone_ && !levels_.empty() && CaptureWindow() == &holder && !owner_.isDestroyed) {
        MSG message;
        if (!PeekMessage(&message, nullptr, 0, 0, PM_NOREMOVE)) {
            Send(owner_, WM_ENTERIDLE, MSGF_MENU, reinterpret_cast<LPARAM>(levels_.back()->popup));
            if (CaptureWindow() == &holder && !PeekMessage(&message, nullptr, 0, 0, PM_NOREMOVE)) WaitMessage();
            continue;
        }
        if (EndsByPress(message) || !GetModalMessage(&message)) break;
        Follow(message);
        FollowChanges();
    }
    End();
    running = nullptr;
    return chosen_;
}

bool UsesBarOf(const Window& window) { return running && running->HasBar() && &running->Owner() == &window; }

}  // namespace

WNDCLASS MenuWindowClass() {
    return {.style = CS_GLOBALCLASS, .lpfnWndProc = PopupProc, .cbWndExtra = sizeof(void*), .lpszClassName = "#32768"};
}

UINT RunMenu(const MenuRequest& request) {
    if (running) return 0;
    const RecordsStay stay;
    return MenuLoop(request).Run();
}

void CancelMenu(const Window& holder) {
    if (running && running->IsOpen() && &TopLevelOf(running->Owner()) == &holder) running->Cancel();
}

void RepaintMenuBar(Window& window) {
    const RECT bar = LayOutFrame(window).menu;
    if (IsEmpty(bar) || !IsShown(window)) return;
    const HDC dc = OpenContext(window, WindowPart::Frame);
    PaintMenuBar(window, dc, bar);
    CloseContext(dc);
}

int OpenTitleOf(const Window& window) { return UsesBarOf(window) ? running->Bar().selected : -1; }

bool ShowsBarMnemonics(const Window& window) { return UsesBarOf(window) && running->ShowsMnemonics(); }
