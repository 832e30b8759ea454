#pragma once

#include <string>

#include "kernel/runtime/results.h"
#include "platform/com/stream.h"

/// Reads fields one after the other and remembers the first that isn't there.
class ChainReader {
public:
    explicit ChainReader(IStream& stream);

    template <typename Field>
    Field Get() {
        Field field{};
        GetBytes(&field, sizeof field);
        return field;
    }
    void GetBytes(void* data, ULONG bytes);
    /// A text of `bytes` bytes, cut to `longest` characters.
    std::u16string GetText(DWORD bytes, std::size_t longest);
    void Skip(ULONGLONG bytes) { GoTo(Position() + bytes); }
    void GoTo(ULONGLONG position);
    ULONGLONG Position() const;
    ULONGLONG Left() const;
    HRESULT Result() const { return result_; }
    IStream& Stream() const { return stream_; }

private:
    IStream& stream_;
    ULONGLONG end_ = 0;
    HRESULT result_ = S_OK;
};
