#pragma once

#include <memory>

#include "platform/screen/drawing_objects.h"

// Internal to the drawing side: the fonts that stand behind the names.

std::shared_ptr<FontObject> NewFontObject(const LOGFONT& description);
