#pragma once

/// Lets the format plug-ins that lie beside the program register themselves, where the registry doesn't name them.
void RegisterDeliveredPlugIns();
