#include "app/shell/panes/layout.h"

#include <algorithm>

#include "app/program.h"
#include "app/shell/panes/pane.h"

namespace {

constexpr LONG LayoutsId = 101;
constexpr DWORD Floating = 1, Docked = 3, ModeBits = 3;
constexpr int LeastOpened = 60;  ///< narrower columns would hide what the user looks for
constexpr int LargestSide = 16384;

// The dock word.
constexpr DWORD IsRecorded = 0x1, InDockBar = 0xC, SharesColumn = 0x10, IsFront = 0x20;
constexpr int ColumnShift = 8, TabShift = 12, LeftShift = 16;
constexpr DWORD LastPlace = 15;

/// As it is stored: 64 bytes, whatever the records in memory look like.
struct StoredLayout {
    DWORD command, state, dock;
    LONG floatingWidth, floatingHeight;
    DWORD length, flags, showCommand;
    LONG minimizedX, minimizedY, maximizedX, maximizedY;
    LONG left, top, right, bottom;
};
static_assert(sizeof(StoredLayout) == 64);
constexpr DWORD StoredPlacementLength = 44;

DWORD Pack(const DockPlace& place) {
    const auto number = [](int value) { return std::min(static_cast<DWORD>(std::max(value, 0)), LastPlace); };
    const auto left = static_cast<DWORD>(std::clamp(place.left, 0, 0x7FFF));
    return IsRecorded | InDockBar | (place.isTab ? SharesColumn : 0) | (place.isFront ? IsFront : 0) |
           number(place.column) << ColumnShift | number(place.tab) << TabShift | left << LeftShift;
}

DockPlace Unpack(const StoredLayout& stored) {
    const DWORD word = stored.dock;
    const long long width = static_cast<long long>(stored.right) - stored.left;
    return {.column = static_cast<int>(word >> ColumnShift & LastPlace),
            .tab = static_cast<int>(word >> TabShift & LastPlace),
            .left = std::max<int>(static_cast<short>(word >> LeftShift), 0),
            .least = width > 0 ? static_cast<int>(std::clamp<long long>(width, LeastOpened, DOCK_USABLEWIDTH))
                               : DOCK_USABLEWIDTH,
            .isTab = (word & SharesColumn) != 0,
            .isFront = (word & IsFront) != 0};
}

StoredLayout Pack(const PaneLayout& layout, DWORD command) {
    const WINDOWPLACEMENT& place = layout.placement;
    const RECT& normal = place.rcNormalPosition;
    return {.command = command,
            .state = layout.isDocked ? Docked : Floating,
            .dock = Pack(layout.dock),
            .floatingWidth = layout.floating.cx,
            .floatingHeight = layout.floating.cy,
            .length = StoredPlacementLength,
            .showCommand = place.showCmd,
            .minimizedX = -1,
            .minimizedY = -1,
            .maximizedX = -1,
            .maximizedY = -1,
            .left = normal.left,
            .top = normal.top,
            .right = normal.right,
            .bottom = normal.bottom};
}

bool IsSound(const StoredLayout& stored) {
    const auto isSide = [](long long side) { return side > 0 && side <= LargestSide; };
    const DWORD mode = stored.state & ModeBits;
    const bool hasPlace = isSide(static_cast<long long>(stored.right) - stored.left) &&
                          isSide(static_cast<long long>(stored.bottom) - stored.top);
    return (mode == Docked || (mode == Floating && hasPlace)) && isSide(stored.floatingWidth) &&
           isSide(stored.floatingHeight);
}

PaneLayout Unpack(const StoredLayout& stored, bool isOpen) {
    PaneLayout layout{.isOpen = isOpen,
                      .isDocked = (stored.state & ModeBits) == Docked,
                      .dock = Unpack(stored),
                      .floating = {stored.floatingWidth, stored.floatingHeight}};
    layout.placement.rcNormalPosition = {stored.left, stored.top, stored.right, stored.bottom};
    return layout;
}

bool IsKnown(UINT slot) { return slot == PANE_SCRIPT || slot == PANE_FILES; }

}  // namespace

PaneLayout PaneLayout_Usual(UINT slot) {
    return {.isOpen = IsKnown(slot), .dock = {.tab = slot == PANE_FILES, .isTab = true, .isFront = true}};
}

PaneLayouts PaneLayouts_Load() {
    std::array<StoredLayout, PANE_SLOTS> stored{};
    const bool isThere = QvGetMetricBinary(program.settings, LayoutsId, stored.data(), sizeof stored) == sizeof stored;
    PaneLayouts layouts;
    for (UINT slot = 0; slot < PANE_SLOTS; ++slot) {
        const StoredLayout& own = stored[slot];
        const bool isOpen = own.command == COMMAND_FIRSTPANE + slot;
        const bool isUsable = isThere && IsKnown(slot) && (isOpen || own.command == 0) && IsSound(own);
        layouts[slot] = isUsable ? Unpack(own, isOpen) : PaneLayout_Usual(slot);
    }
    return layouts;
}

void PaneLayouts_Save(const PaneLayouts& layouts) {
    std::array<StoredLayout, PANE_SLOTS> stored{};
    for (UINT slot = 0; slot < PANE_SLOTS; ++slot)
        if (IsKnown(slot)) stored[slot] = Pack(layouts[slot], layouts[slot].isOpen ? COMMAND_FIRSTPANE + slot : 0);
    QvSetMetricBinary(program.settings, LayoutsId, stored.data(), sizeof stored);
}

std::optional<PaneLayout> PaneLayout_Load(LONG settingsId) {
    StoredLayout stored{};
    if (QvGetMetricBinary(program.settings, settingsId, &stored, sizeof stored) != sizeof stored || !IsSound(stored))
        return std::nullopt;
    return Unpack(stored, false);
}

void PaneLayout_Save(LONG settingsId, const PaneLayout& layout) {
    const StoredLayout stored = Pack(layout, 0);
    QvSetMetricBinary(program.settings, settingsId, &stored, sizeof stored);
}
