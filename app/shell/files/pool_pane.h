#pragma once

#include "app/conversion/list/pool_items.h"
#include "app/shell/frame/frame.h"

// The pane "Files to Convert".

BOOL MediaPool_RegisterClasses(HINSTANCE instance);
BOOL MediaPool_UnregisterClasses(HINSTANCE instance);
/// Opens the pane, or brings it forward.
HRESULT MediaPool_ShowPane(FrameState* frame, bool isByKey = false);
