#pragma once

#include <vector>

#include "kernel/runtime/lang.h"
#include "platform/base/types.h"

// Where pictures come from: a disk file as a whole, or a resource of a language module.

constexpr DWORD QVPICTURE_FILE = 1;  ///< the name is a path

class PictureBytes {
public:
    /// A resource is looked for under the type of its format, then under "BINARY".
    HRESULT Load(HQVLANG lang, LPCSTR name, DWORD flags, WORD resourceType);

    const BYTE* Data() const { return data_; }
    std::size_t Size() const { return size_; }
    /// Whether a picture of this size can come from so few bytes, given how much a format compresses at most.
    bool CanHold(ULONGLONG pictureSize, ULONGLONG ratio) const { return pictureSize / ratio <= size_; }

private:
    HRESULT LoadFile(LPCSTR path);

    std::vector<BYTE> file_;
    const BYTE* data_ = nullptr;
    std::size_t size_ = 0;
};
