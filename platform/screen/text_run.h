#pragma once

#include <limits>
#include <string_view>

#include "platform/screen/device_context.h"

// Internal to the drawing side: one line of text, as all text calls draw and measure it.

inline constexpr RECT Everywhere{std::numeric_limits<LONG>::min() / 4, std::numeric_limits<LONG>::min() / 4,
                                 std::numeric_limits<LONG>::max() / 4, std::numeric_limits<LONG>::max() / 4};

SIZE MeasureText(const DeviceContext& dc, std::string_view text);
/// How many bytes of the text fit into a width, up to the end of a character.
int FittingBytes(const DeviceContext& dc, std::string_view text, int width);
/// Draws a text with its top left corner at a point, on its background where the mode is opaque. Places are in
/// surface coordinates; nothing outside `bounds` is touched.
void DrawTextLine(Drawing& drawing, POINT topLeft, const RECT& bounds, std::string_view text);
