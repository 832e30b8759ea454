#pragma once

#include "platform/base/types.h"

/// Milliseconds since the user last pressed a key or button here, also one that no message has told of yet.
DWORD TimeSincePress();
