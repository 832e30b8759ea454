#pragma once

#include <vector>

#include "platform/base/types.h"

/// What a file says of its version, without being loaded.
class FileVersion {
public:
    explicit FileVersion(LPCSTR path);

    const std::vector<BYTE>& Data() const { return data_; }  ///< empty when the file has none
    const char* Text(const char* name) const;                ///< in the first translation; NULL when it isn't there

private:
    std::vector<BYTE> data_;
};
