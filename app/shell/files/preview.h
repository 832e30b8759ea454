#pragma once

#include "app/conversion/list/pool_items.h"

// A few seconds of a waiting file, converted as the script says and shown by the desktop's player.

/// Asks where it begins and how long it is.
void Preview_Start(const ConversionItem& item);
/// Settles the name of the preview's file, and deletes what a program that crashed has left under it. Programs that run
/// at the same time have names of their own.
void Preview_Open();
void Preview_Close();
