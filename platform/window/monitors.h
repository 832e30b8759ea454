#pragma once

/// Internal to the core: reads the monitors of the desktop anew.
void RefreshMonitors();
