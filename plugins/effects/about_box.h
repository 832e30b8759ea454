#pragma once

#include "platform/base/types.h"

/// What the pack says of itself. TRUE when it was closed with OK.
BOOL ShowPackAbout(HWND owner);
