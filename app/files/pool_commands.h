#pragma once

#include <unordered_set>
#include <vector>

#include "app/conversion/list/pool_items.h"

// What the pane's commands do with files.

/// The files that a command is for, by their cookies: while a menu is open, some may leave the list and others take
/// their places.
struct PoolChoice {
    PoolChoice(const std::vector<ConversionItem*>& items, const ConversionItem* currentItem);

    std::unordered_set<DWORD> selected;
    DWORD current = 0;  ///< 0 for none
};

/// The paths of files for other programs: a line for each.
std::string PathLines(const std::vector<ConversionItem*>& items);
/// False when the command isn't about files.
bool PoolCommand_Run(UINT command, const PoolChoice& choice);
/// Greys what makes no sense for the current file.
void PoolCommand_PrepareMenu(HMENU menu, const ConversionItem* current);
