#include <algorithm>
#include <cstring>

#include "kernel/ui/explorer/window.h"

// The state of an explorer window as hosts store it: numbers of 32 and 16 bits, one after the other.

namespace {

constexpr std::size_t ViewsAt = 24, DirectionsAt = 312, SortColumnAt = 344, WidthsAt = 348, PathAt = 380;
constexpr std::size_t BytesOfView = 36;
constexpr LONG WidestColumn = 4000;

template <typename Number>
void Put(std::vector<BYTE>& bytes, std::size_t at, Number value) {
    std::memcpy(bytes.data() + at, &value, sizeof value);
}

template <typename Number>
Number Get(const BYTE* bytes, std::size_t at) {
    Number value;
    std::memcpy(&value, bytes + at, sizeof value);
    return value;
}

}  // namespace

std::vector<BYTE> ExplorerState_Pack(const _initexpwindow& state) {
    std::vector<BYTE> bytes(EXPLORER_STOREDBYTES);
    Put(bytes, 0, state.flags);
    Put(bytes, 8, state.focusPane);
    Put(bytes, 12, state.treeWidth);
    Put(bytes, 16, state.regionTop);
    Put(bytes, 20, state.previewDelay);
    for (std::size_t view = 0; view < EXPLORER_VIEWS; ++view) {
        const std::size_t at = ViewsAt + view * BytesOfView;
        std::memcpy(bytes.data() + at, state.views[view].widths, sizeof state.views[view].widths);
        Put(bytes, at + sizeof state.views[view].widths, state.views[view].sortKey);
    }
    std::memcpy(bytes.data() + DirectionsAt, state.regionDirections, sizeof state.regionDirections);
    Put(bytes, SortColumnAt, state.regionSortColumn);
    std::memcpy(bytes.data() + WidthsAt, state.regionWidths, sizeof state.regionWidths);
    std::memcpy(bytes.data() + PathAt, state.path, sizeof state.path);
    return bytes;
}

bool ExplorerState_Read(const void* data, std::size_t size, _initexpwindow* state) {
    if (size != EXPLORER_STOREDBYTES) return false;
    const BYTE* const bytes = static_cast<const BYTE*>(data);
    state->flags = Get<DWORD>(bytes, 0) & 0xFF;
    state->focusPane = Get<DWORD>(bytes, 8);
    state->treeWidth = std::clamp<LONG>(Get<LONG>(bytes, 12), 0, 0x7FFF);
    state->regionTop = std::clamp<LONG>(Get<LONG>(bytes, 16), 0, 0x7FFF);
    state->previewDelay = std::min<DWORD>(Get<DWORD>(bytes, 20), 60'000);
    for (std::size_t view = 0; view < EXPLORER_VIEWS; ++view) {
        EXPVIEW& read = state->views[view];
        const std::size_t at = ViewsAt + view * BytesOfView;
        std::memcpy(read.widths, bytes + at, sizeof read.widths);
        for (SHORT& width : read.widths)
            if (width < 0 || width > WidestColumn) width = 0;
        read.sortKey = Get<LONG>(bytes, at + sizeof read.widths);
        if (read.sortKey < -EXPLORER_COLUMNS || read.sortKey > EXPLORER_COLUMNS) read.sortKey = 0;
    }
    for (std::size_t i = 0; i < std::size(state->regionDirections); ++i)
        state->regionDirections[i] = Get<LONG>(bytes, DirectionsAt + i * 4) < 0 ? -1 : 1;
    state->regionSortColumn = std::clamp<LONG>(Get<LONG>(bytes, SortColumnAt), 0, 4);
    for (std::size_t i = 0; i < std::size(state->regionWidths); ++i) {
        const LONG width = Get<LONG>(bytes, WidthsAt + i * 4);
        state->regionWidths[i] = width < 0 || width > WidestColumn ? 0 : width;
    }
    std::memcpy(state->path, bytes + PathAt, sizeof state->path);
    state->path[sizeof state->path - 1] = 0;
    return true;
}
