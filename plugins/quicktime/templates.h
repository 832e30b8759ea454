#pragma once

#include "platform/media/quicktime/settings_atoms.h"

// The templates that come with the plug-in. The first one follows its source.

constexpr LONG QTTemplates = 8;

SettingsAtoms TemplateAtoms(LONG index);
double TemplateFrameRate(LONG index);  ///< 0 keeps that of the source
