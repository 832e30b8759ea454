#include "kernel/fxchain/chain_dialogs.h"

void ShowPlugInChooser(HWND, IQvAudioGraph&) {}
void ShowChainOrganizer(HWND, IQvAudioGraph&) {}
void RunChainDialog(HWND, IQvAudioGraph&) {}
HWND CreateChainDialog(HWND, IQvAudioGraph&, void (*)(void*), void*) { return nullptr; }
