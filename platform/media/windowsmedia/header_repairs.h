#pragma once

#include <vector>

#include "platform/base/types.h"

// Internal to this folder: one damaged byte of a header can cost a film its sound, its pictures or all of it, though
// the rest mostly tells what it was.

/// The header of a file and the beginning of its data, as they were before. Empty where there are none.
struct AsfHeaderBytes {
    std::vector<BYTE> bytes;
    std::size_t headerSize = 0;
    bool isRepaired = false;  ///< the file has them otherwise
};
constexpr std::size_t AsfFirstObject = 30;  ///< behind the header's id, size and count
AsfHeaderBytes ReadAsfHeader(HANDLE file);
