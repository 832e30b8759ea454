#pragma once

#include "app/conversion/pool_items.h"

// A few seconds of a waiting file, converted as the script says and shown by the desktop's player.

/// Asks where it begins and how long it is.
void Preview_Start(const ConversionItem& item);
/// Those that are still there, with their companions.
void Preview_DeleteFiles();
