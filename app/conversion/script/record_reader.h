#pragma once

#include <cstring>

#include "platform/base/types.h"

/// Fields of a stored record, none of which reaches behind its end.
class RecordReader {
public:
    RecordReader(const BYTE* data, std::size_t size) : data_(data), left_(size) {}

    bool Get(void* out, std::size_t bytes) {
        if (bytes > left_) return false;
        std::memcpy(out, data_, bytes);
        data_ += bytes;
        left_ -= bytes;
        return true;
    }
    const BYTE* Rest() const { return data_; }
    std::size_t Left() const { return left_; }

private:
    const BYTE* data_;
    std::size_t left_;
};
