#pragma once

#include "platform/base/types.h"

/// What the conversion engine tells turns into changes of the rows, and the engine waits meanwhile. Takes over the
/// records of codes 7, 10 and 11.
LRESULT MediaPool_OnEngineNotify(WPARAM wParam, LPARAM lParam);
