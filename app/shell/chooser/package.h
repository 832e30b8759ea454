#pragma once

#include "app/shell/chooser/tree.h"
#include "kernel/fxchain/fx_packages.h"
#include "platform/window/window.h"

// Chains that are saved under a name, as the plug-in chooser loads and saves them.

enum class PackageAnswer { Loaded, Cancelled, Delete };
/// What can't be loaded whole is up to the user: without the missing effects, not at all, or away with it.
PackageAnswer Package_Load(HWND owner, IQvAudioGraph& graph, const ChooserNode& package);
/// Asks for a name, and before a package of the folder is replaced. S_OK when it was saved.
HRESULT Package_Save(HWND owner, IQvAudioGraph& graph, const ChooserNode& folder, const std::string& name,
                     tQVFXPACKAGEINFO* saved);
