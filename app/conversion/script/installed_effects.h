#pragma once

#include <string>

#include "kernel/fxchain/plugin_list.h"

// The list of the installed effects, for the window's thread. Looking for them can take seconds, and most starts need
// none: so it is made when somebody asks.

/// For those who can do without it for now. False while it is being made, the end of which SCRIPTCHANGE_NAMES tells.
bool PlugInList_IsReady();
tQVPLUGIN_LIST_NODE* PlugInList_Load();  ///< valid until it is freed; NULL when there are none
/// Whoever asks next looks again.
void PlugInList_Free();
/// For a program that ends: a search that takes long ends with it.
void PlugInList_EndSearch();
/// As the effect is called there; empty when it isn't installed.
std::string PlugInList_GetName(REFCLSID clsid);
HRESULT PlugInList_Rename(REFCLSID clsid, const std::string& name);
