#pragma once

#include <string_view>

#include "platform/screen/device_context.h"

// Internal to the drawing side: one line of text, as all text calls draw and measure it.

SIZE MeasureText(const DeviceContext& dc, std::string_view text);
/// Draws with the left end of the baseline at `pen`, both in surface coordinates, inside `bounds`. With `advances`
/// each character takes that width in place of its own.
void DrawTextRun(Drawing& drawing, POINT pen, const RECT& bounds, std::string_view text, const int* advances = nullptr);
