#include <algorithm>

#include "platform/screen/device_context.h"

// Palettes can be made, selected and read. Since the display shows every colour, they change nothing on it.

namespace {

constexpr int CubeSteps = 6;  // of each channel; the rest of the 256 entries are greys

HPALETTE NewPalette(std::vector<PALETTEENTRY> entries) {
    const auto palette = std::make_shared<PaletteObject>();
    palette->entries = std::move(entries);
    return NewObjectHandle<HPALETTE>(palette);
}

}  // namespace

HPALETTE CreatePalette(const LOGPALETTE* description) {
    if (description->palNumEntries == 0) return nullptr;
    const PALETTEENTRY* first = description->palPalEntry;
    return NewPalette({first, first + description->palNumEntries});
}

HPALETTE CreateHalftonePalette(HDC) {
    std::vector<PALETTEENTRY> entries;
    const auto step = [](int i) { return static_cast<BYTE>(i * 255 / (CubeSteps - 1)); };
    for (int red = 0; red < CubeSteps; ++red)
        for (int green = 0; green < CubeSteps; ++green)
            for (int blue = 0; blue < CubeSteps; ++blue) entries.push_back({step(red), step(green), step(blue), 0});
    const int greys = 256 - static_cast<int>(entries.size());
    for (int i = 1; i <= greys; ++i) {
        const auto grey = static_cast<BYTE>(i * 255 / (greys + 1));
        entries.push_back({grey, grey, grey, 0});
    }
    return NewPalette(std::move(entries));
}

HPALETTE SelectPalette(HDC handle, HPALETTE palette, BOOL) {
    const auto dc = FindDeviceContext(handle);
    auto object = FindObject<PaletteObject>(palette);
    if (!dc || !object) return nullptr;
    const HGDIOBJ previous = dc->state.palette.handle;
    dc->state.palette = {palette, std::move(object)};
    return static_cast<HPALETTE>(previous);
}

UINT RealizePalette(HDC) { return 0; }

UINT GetPaletteEntries(HPALETTE handle, UINT start, UINT count, PALETTEENTRY* entries) {
    const auto palette = FindObject<PaletteObject>(handle);
    if (!palette) return 0;
    const UINT size = static_cast<UINT>(palette->entries.size());
    if (!entries) return size;
    if (start >= size) return 0;
    const UINT copied = std::min(count, size - start);
    std::copy_n(palette->entries.begin() + start, copied, entries);
    return copied;
}
