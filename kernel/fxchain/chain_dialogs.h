#pragma once

#include "kernel/fxchain/audio_graph.h"

// What a chain shows of itself.

void ShowPlugInChooser(HWND parent, IQvAudioGraph& graph);   ///< for chains of one effect
void ShowChainOrganizer(HWND parent, IQvAudioGraph& graph);  ///< for longer ones
/// The pages of all effects, until the user is done.
void RunChainDialog(HWND parent, IQvAudioGraph& graph);
/// The same beside other windows; `closed` hears of its end.
HWND CreateChainDialog(HWND parent, IQvAudioGraph& graph, void (*closed)(void* context), void* context);
