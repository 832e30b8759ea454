#pragma once

#include "app/conversion/fx_chain.h"

// A script's effects in the hands of those who edit whole chains: as a graph, and back.

/// S_OK when the user has changed something. After a failure the chain is as it was.
HRESULT FxChain_EditAll(HWND owner, FxChain& chain);
/// The settings of one effect. S_OK when they are others now.
HRESULT FxChain_EditEntry(HWND owner, FxChain& chain, int index);
