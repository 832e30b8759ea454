#include <algorithm>
#include <cstring>

#include "platform/base/resource.h"
#include "platform/window/core.h"
#include "platform/window/input.h"
#include "platform/window/menu_items.h"

namespace {

struct AcceleratorTable : KernelObject {
    std::vector<ACCEL> rows;
};

std::shared_ptr<AcceleratorTable> TableOf(HACCEL table) {
    return ObjectFromHandle<AcceleratorTable>(reinterpret_cast<HANDLE>(table));
}

bool Matches(const ACCEL& row, const MSG& message) {
    const bool isCharacter = message.message == WM_CHAR || message.message == WM_SYSCHAR;
    if (isCharacter == ((row.fVirt & FVIRTKEY) != 0) || row.key != message.wParam) return false;
    const auto agrees = [&](BYTE flag, int key) { return ((row.fVirt & flag) != 0) == (GetKeyState(key) < 0); };
    if (isCharacter) return ((row.fVirt & FALT) != 0) == (message.message == WM_SYSCHAR);
    return agrees(FSHIFT, VK_SHIFT) && agrees(FCONTROL, VK_CONTROL) && agrees(FALT, VK_MENU);
}

/// Lets the program bring the greying of the item up to date, as if its popup opened.
void AskForState(Window& window, const MenuPlace& place) {
    if (!window.IsEnabled() || CaptureWindow()) return;
    const std::shared_ptr<Menu> bar = MenuRecord(window.menu);
    Send(window, WM_INITMENU, reinterpret_cast<WPARAM>(window.menu));
    const auto popup = std::ranges::find(bar->items, place.handle, &MenuItem::popup);
    const auto position = static_cast<DWORD>(popup == bar->items.end() ? 0 : popup - bar->items.begin());
    Send(window, WM_INITMENUPOPUP, reinterpret_cast<WPARAM>(place.handle), MAKELPARAM(position, 0));
}

int Run(Window& window, WORD command) {
    const auto find = [&] { return window.menu ? FindMenuItem(window.menu, command, MF_BYCOMMAND) : MenuPlace(); };
    if (const MenuPlace place = find()) {
        AskForState(window, place);
        const MenuPlace now = find();
        if (window.isDestroyed || !window.IsEnabled() || (now && now.Item().IsGrey())) return 1;
    }
    Send(window, WM_COMMAND, MAKEWPARAM(command, 1));
    return 1;
}

}  // namespace

HACCEL LoadAccelerators(HRSRC resource) {
    constexpr WORD LastRow = 0x80;
    if (!resource) return nullptr;
    const auto* next = static_cast<const BYTE*>(LockResource(LoadResource(nullptr, resource)));
    const DWORD count = SizeofResource(nullptr, resource) / (4 * sizeof(WORD));
    std::vector<ACCEL> rows;
    for (DWORD i = 0; i < count; ++i, next += 4 * sizeof(WORD)) {
        WORD words[4];
        std::memcpy(words, next, sizeof words);
        rows.push_back({static_cast<BYTE>(words[0] & ~LastRow), words[1], words[2]});
        if (words[0] & LastRow) break;
    }
    return CreateAcceleratorTable(rows.data(), static_cast<int>(rows.size()));
}

HACCEL CreateAcceleratorTable(const ACCEL* rows, int count) {
    if (count <= 0) return nullptr;
    const auto table = std::make_shared<AcceleratorTable>();
    table->rows.assign(rows, rows + count);
    return reinterpret_cast<HACCEL>(NewHandle(table));
}

BOOL DestroyAcceleratorTable(HACCEL table) {
    return TableOf(table) && TakeHandle(reinterpret_cast<HANDLE>(table)) ? TRUE : FALSE;
}

int TranslateAccelerator(HWND window, HACCEL handle, MSG* message) {
    if (message->message < WM_KEYFIRST || message->message > WM_KEYLAST || message->message == WM_KEYUP ||
        message->message == WM_SYSKEYUP)
        return 0;
    const std::shared_ptr<AcceleratorTable> table = TableOf(handle);
    if (!table) return 0;
    const auto row = std::ranges::find_if(table->rows, [&](const ACCEL& entry) { return Matches(entry, *message); });
    if (row == table->rows.end()) return 0;
    return WithWindow(window, [&](Window& record) { return Run(record, row->cmd); });
}
