#pragma once

#include "app/conversion/fx_chain.h"
#include "platform/window/window.h"

// The chain editor: a window with the presets and the pages of one effect of a script.

/// `name` is the preset that the effect's row shows. False when the user left with Esc: then the row keeps its name.
/// What was set on the pages stays either way.
bool FxView_EditChainEntry(FxChain& chain, int index, std::string name);
