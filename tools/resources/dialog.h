#pragma once

#include <cstdint>
#include <vector>

#include "tools/resources/source.h"

/// Reads the rest of a dialog statement, behind its name, and makes the template of it.
std::vector<std::uint8_t> ReadDialog(SourceReader* source);
