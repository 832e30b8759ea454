#pragma once

#include <string>

#include "platform/com/stream.h"

/// A file as a stream.
class FileStream final : public StreamBase {
public:
    ~FileStream() override;
    HRESULT Open(const std::string& path, bool readOnly);

    HRESULT QueryInterface(REFIID iid, void** object) override;
    HRESULT Read(void* data, ULONG bytes, ULONG* read) override;
    HRESULT Write(const void* data, ULONG bytes, ULONG* written) override;
    HRESULT Seek(LONGLONG distance, DWORD origin, ULONGLONG* position) override;

private:
    void Close();
    HANDLE file_ = INVALID_HANDLE_VALUE;
};
// The same as plain functions.
FileStream* FileStream_Create();
HRESULT FileStream_Open(FileStream* stream, LPCSTR path, BOOL readOnly);
