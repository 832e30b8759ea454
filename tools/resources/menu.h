#pragma once

#include <cstdint>
#include <vector>

#include "tools/resources/source.h"

/// Reads the block of a menu statement and makes the template of it.
std::vector<std::uint8_t> ReadMenu(SourceReader* source);
std::vector<std::uint8_t> ReadAccelerators(SourceReader* source);
