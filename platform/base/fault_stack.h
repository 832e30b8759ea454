#pragma once

// Internal to the layer: the alternate signal stack of the calling thread. Without one, a thread that overflows
// its stack takes the process with it.

void AddFaultStack();
void RemoveFaultStack();
