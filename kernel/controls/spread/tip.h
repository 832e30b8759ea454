#pragma once

#include "kernel/controls/spread/instance.h"

constexpr UINT_PTR SpreadTipTimer = 3;

/// Shows the whole text of a clipped cell under the pointer, or takes the tip away.
void RefreshTip(Spread& spread);
void OnTipTimer(Spread& spread);
