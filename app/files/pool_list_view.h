#pragma once

#include <functional>
#include <vector>

#include "app/conversion/pool_items.h"
#include "platform/window/window.h"

// The other view of the files: their names alone, in columns.

constexpr UINT POOLLIST_MENU = 391;

HWND PoolList_Create(HWND parent, int id);
void PoolList_Fill(HWND list);
std::vector<ConversionItem*> PoolList_Selection(HWND list);
void PoolList_Select(HWND list, const std::vector<ConversionItem*>& items);
ConversionItem* PoolList_Focused(HWND list);
LRESULT PoolList_OnNotify(const NMHDR* header, const std::function<void(UINT command)>& run,
                          const std::function<void(POINT screen)>& showMenu,
                          const std::function<bool(bool leftButton)>& beginDrag);
