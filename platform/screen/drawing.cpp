#include <algorithm>
#include <vector>

#include "platform/screen/device_context.h"

std::uint32_t Ink::At(int x, int y) const {
    if (cells.empty()) return pixel;
    const auto wrap = [](int value, int size) { return (value % size + size) % size; };
    return cells[static_cast<std::size_t>(wrap(y - origin.y, height)) * width + wrap(x - origin.x, width)];
}

Drawing::Drawing(HDC dc) : Drawing(FindDeviceContext(dc)) {}

Drawing::Drawing(std::shared_ptr<DeviceContext> dc) : dc_(std::move(dc)) {}

Drawing::~Drawing() {
    if (!IsEmpty(drawn_) && !dc_->bitmap.object) dc_->surface->AddDamage(drawn_);
}

Ink Drawing::InkOf(const BrushObject* brush) const {
    if (!brush || brush->style == BS_NULL) return {.draws = false};
    if (!brush->pattern) return Ink::Plain(dc_->PixelFor(brush->colour));

    const Surface& pattern = *brush->pattern;
    Ink ink{.width = pattern.Width(), .height = pattern.Height(), .origin = dc_->origin};
    ink.cells.reserve(static_cast<std::size_t>(ink.width) * ink.height);
    const std::uint32_t textPixel = dc_->PixelFor(dc_->state.textColour);
    const std::uint32_t backPixel = dc_->PixelFor(dc_->state.backColour);
    for (int y = 0; y < ink.height; ++y) {
        for (int x = 0; x < ink.width; ++x) {
            const std::uint32_t cell = pattern.PixelAt(x, y);
            if (brush->isOneBitPattern)
                ink.cells.push_back(cell == BlackPixel ? textPixel : backPixel);
            else
                ink.cells.push_back(dc_->IsOneBit() ? BlackOrWhite(cell) : cell);
        }
    }
    return ink;
}

void Drawing::Fill(const RECT& area, const Ink& ink, RasterOperation operation) {
    if (!ink.draws && operation.UsesPattern()) return;
    thread_local std::vector<std::uint32_t> pattern;
    ForEachVisible(area, [&](const RECT& part) {
        Surface& surface = *dc_->surface;
        const int scale = surface.Scale();
        const RECT pixels = Scaled(part, scale);
        const int width = pixels.right - pixels.left;
        if (ink.cells.empty() && operation.CopiesPattern()) {
            for (int y = pixels.top; y < pixels.bottom; ++y)
                std::fill_n(surface.Row(y) + pixels.left, width, ink.pixel);
            return;
        }
        pattern.assign(width, ink.pixel);
        for (int y = pixels.top; y < pixels.bottom; ++y) {
            if (!ink.cells.empty() && (y == pixels.top || y % scale == 0))
                for (int x = 0; x < width; ++x) pattern[x] = ink.At((pixels.left + x) / scale, y / scale);
            operation.Apply(surface.Row(y) + pixels.left, nullptr, pattern.data(), width);
        }
    });
}
