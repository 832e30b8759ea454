#pragma once

#include "app/shell/commands/command_table.h"

// The menu "Help".

HRESULT Cmd_ShowHelp(const CommandCall& call);
HRESULT Cmd_ShowKeyboardHelp(const CommandCall& call);
HRESULT Cmd_ShowAbout(const CommandCall& call);
HRESULT Cmd_OpenWebPage(const CommandCall& call);

bool HasWebSite(UINT command);
