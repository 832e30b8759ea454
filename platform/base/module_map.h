#pragma once

#include "platform/base/types.h"

/// Where a module lies in memory. For crash reports: listing them needs no heap.
struct LoadedModule {
    const BYTE* begin;
    const BYTE* end;
    char path[MAX_PATH];  ///< native; cut when longer
    bool isOurs;          ///< it lies in the program's own folder
};

/// The modules of the process, the program first; the number written.
int ListLoadedModules(LoadedModule* modules, int room);
