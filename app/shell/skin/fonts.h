#pragma once

#include "platform/base/types.h"

// The program's own typefaces, "QvHandle" and "QvLogo". Any window can use them by name while the program runs.

/// 0 when they can be used.
HRESULT Fonts_Install();
void Fonts_Remove();
