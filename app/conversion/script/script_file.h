#pragma once

#include "app/conversion/script/script_document.h"

// Scripts in files: the output settings, the effects with their own settings, those of the format, and the metadata.

/// QV_E_FILENAME for texts that the file has no room for. The destination folder gets a backslash at its end, and a
/// template that is gone gives way to the first one.
HRESULT Script_Write(ScriptDocument* script, IStream* stream, BOOL writePlugins);
/// Into a new document. Effects that aren't installed are skipped, and named in the error handler's details. The
/// script's template is kept among the user's own where there is none of that name, or only that of an earlier script.
/// Nothing outside the document changes unless all has been read. S_FALSE for a file without settings.
HRESULT Script_Read(ScriptDocument* script, IStream* stream, BOOL readPlugins);
/// By its content.
BOOL Script_IsScriptFile(LPCSTR path);

/// Replaces the file in one step: the old one stays whole until then, and when anything fails.
HRESULT Script_WriteFile(ScriptDocument* script, const std::string& path);
HRESULT Script_ReadFile(ScriptDocument* script, const std::string& path);
