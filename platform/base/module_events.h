#pragma once

// Internal to the layer: what the modules' DllMain hears of. One call at a time.

/// The libraries that the program is linked against, and then the program itself. False when one refuses.
bool AttachLinkedModules();
void NotifyThreadAttach();
void NotifyThreadDetach();
/// Before static destructors run. The second call does nothing.
void NotifyProcessEnd();
