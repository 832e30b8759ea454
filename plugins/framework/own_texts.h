#pragma once

#include <string>
#include <vector>

#include "kernel/fileio/contract/row_reader.h"

/// The texts that a song or a film carries itself, as the program exchanges them. `readers` are FFmpeg's.
std::vector<TextRow> ReadOwnTexts(const std::string& path, const char* readers);
