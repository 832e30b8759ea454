#pragma once

#include "app/conversion/script/script_document.h"

// The template of a script. Jobs find it by its name alone, among the user's own: so what a script brings is kept
// there. As long as nobody has saved it here, it isn't the user's own, and the next script brings it anew.

/// The renderer has the settings that came with a script, and loses them. `name` gets that of the template.
HRESULT Script_KeepTemplate(IQvRenderFileClass& renderer, std::string* name);
/// Another window may have deleted the template, or opened a script that brought another one of that name: it comes
/// back, as it does when the script is opened.
void Script_RestoreTemplate(const ScriptDocument& script);
