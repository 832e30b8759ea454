#pragma once

/// Lets the format plug-ins that lie beside the program register themselves, where the registry doesn't name them.
/// False when the disk with the registry has no room for that.
bool RegisterDeliveredPlugIns();
/// An update may put newer ones in their place while the program runs, which wouldn't fit to it.
void KeepDeliveredPlugIns();
/// Tells our other products and the plug-ins where the help lies, and where our web site is.
void ShareInformation();
