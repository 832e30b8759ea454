#pragma once

#include "kernel/fxchain/chain_graph.h"

// What a chain shows of itself.

void ShowPlugInChooser(HWND parent, ChainGraph& graph);   ///< for chains of one effect
void ShowChainOrganizer(HWND parent, ChainGraph& graph);  ///< for longer ones
/// The pages of all effects, until the user is done.
void RunChainDialog(HWND parent, ChainGraph& graph);
/// The same beside other windows. The chain hears of its end.
HWND CreateChainDialog(HWND parent, ChainGraph& graph);
/// The pages of one effect as a child of `parent`.
HWND CreateEmbeddedPages(HWND parent, IQvFilterWrapper& effect);

// For all of these.
std::vector<ComPtr<IQvFilterWrapper>> EffectsOf(ChainGraph& graph);
std::string NameOf(IQvFilterWrapper& effect);
/// Shows an effect's presets, or none, without changing its settings.
void FillPresets(HWND combo, IQvFilterWrapper* effect);
