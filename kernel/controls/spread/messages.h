#pragma once

#include "kernel/controls/spread/instance.h"

/// The grid's own messages.
LRESULT Spread_MessageHandler(Spread& spread, UINT message, WPARAM wParam, LPARAM lParam);
