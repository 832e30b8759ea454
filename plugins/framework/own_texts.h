#pragma once

#include <vector>

#include "kernel/fileio/contract/row_reader.h"
#include "platform/media/media_texts.h"

/// The texts that a song or a film carries itself, as the program exchanges them.
std::vector<TextRow> RowsOfOwnTexts(const std::vector<MediaText>& texts);
