#pragma once

#include "kernel/fileio/contract/host.h"
#include "kernel/fileio/plugin_registry.h"

/// A new, empty list over the plug-ins of a manager, which it keeps alive.
IQvFileTypeList* NewFileTypeList(IQvFileIOManager* manager, const PlugInRecords& records);
