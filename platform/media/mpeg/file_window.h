#pragma once

#include <memory>
#include <span>

#include "platform/base/types.h"

/// A file seen through a buffer that moves along with its reader. The handle belongs to somebody else.
class FileWindow {
public:
    explicit FileWindow(HANDLE file) : file_(file) {}

    /// The bytes from there on: `wanted` at least, unless the file ends before. They stay until the next call.
    /// Throws a MediaFailure when the file can't be read.
    std::span<const BYTE> At(std::int64_t position, std::size_t wanted);

private:
    HANDLE file_;
    std::unique_ptr<BYTE[]> buffer_;
    std::int64_t position_ = 0;  ///< of the buffer's first byte
    std::size_t filled_ = 0;
};
