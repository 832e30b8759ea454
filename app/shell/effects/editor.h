#pragma once

#include "app/conversion/script/fx_chain.h"
#include "platform/window/window.h"

// The chain editor: a window with the presets and the pages of one effect of a script.

/// `name` is the preset that the effect's row shows. However the user leaves, what was set on the pages stays, and the
/// row is called after it. False for Esc.
bool FxView_EditChainEntry(FxChain& chain, int index, std::string name);
