#pragma once

#include "app/shell/effects/pages.h"

/// The help of the effect whose page is shown: the page's own, else the file that it names.
void FxHelp_Show(HWND owner, const FxPages& pages);
/// Where the help of a class lies: in the folder that it has registered, else beside its module. Empty for none.
std::string FxHelp_Folder(REFCLSID clsid);
