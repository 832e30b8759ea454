#pragma once

#include "app/conversion/script/fx_chain.h"

/// Lets the user put the script's effects together in the plug-in chooser. S_OK when the chain is another one now; else
/// it is as it was, and the user knows of a failure. `selected` is the effect that is selected there, before and
/// afterwards.
HRESULT FxChain_EditAll(HWND owner, FxChain& chain, int* selected = nullptr);
