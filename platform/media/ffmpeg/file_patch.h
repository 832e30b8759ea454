#pragma once

#include <vector>

#include "platform/base/types.h"

/// Bytes that a reader shall see in place of those in the file.
struct FilePatch {
    std::int64_t place;
    std::vector<BYTE> bytes;
};
using FilePatches = std::vector<FilePatch>;
