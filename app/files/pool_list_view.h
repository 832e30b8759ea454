#pragma once

#include <vector>

#include "app/conversion/list/pool_items.h"
#include "app/files/pool_view.h"

// The other view of the files: their names alone, in columns.

constexpr UINT POOLLIST_MENU = 391;

HWND PoolList_Create(HWND parent, int id);
void PoolList_Fill(HWND list);
std::vector<ConversionItem*> PoolList_Selection(HWND list);
void PoolList_Select(HWND list, const std::vector<ConversionItem*>& items, const ConversionItem* current);
ConversionItem* PoolList_Focused(HWND list);
LRESULT PoolList_OnNotify(const NMHDR* header, const PoolViewEvents& events);
