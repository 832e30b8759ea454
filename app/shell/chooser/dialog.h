#pragma once

#include "kernel/fxchain/audio_graph.h"
#include "platform/window/window.h"

// The plug-in chooser: a window where users put together the effects of a chain.

struct ChooserRequest {
    HWND owner = nullptr;
    IQvAudioGraph* graph = nullptr;
    int* selected = nullptr;  ///< the effect that is selected, before and afterwards
};

/// For the graph's SaveToMemCallback, with a ChooserRequest. S_OK when the user has changed the chain, S_FALSE when it
/// is as it was.
HRESULT PlugInChooser_RunForGraph(void* request, ChooserChain* chain);
