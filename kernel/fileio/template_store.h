#pragma once

#include <string>
#include <vector>

#include "kernel/fileio/contract/host.h"
#include "kernel/fileio/settings_store.h"

// The users' own render templates: small ones in the registry, larger ones in files that the registry names.

HRESULT ReadStoredTemplate(IQvRenderFileClass* rendererClass, const std::string& name, SavedSettings* settings);
HRESULT LoadStoredTemplate(IQvRenderFileClass* rendererClass, IStream* stream, const std::string& name);
HRESULT SaveStoredTemplate(IQvRenderFileClass* rendererClass, IStream* stream);
HRESULT DeleteStoredTemplate(IQvRenderFileClass* rendererClass, const std::string& name);

/// The names in the order of their creation; 0x8004E00A when the class has no templates yet.
HRESULT ListStoredTemplates(IQvRenderFileClass* rendererClass, std::vector<std::string>* names);

/// A text inside saved settings, as far as the data reaches.
std::u16string TextInSettings(const SavedSettings& settings, std::size_t offset);
