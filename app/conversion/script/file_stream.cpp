#include "app/conversion/script/file_stream.h"

#include <new>
#include <utility>

#include "platform/base/file.h"

FileStream::~FileStream() { Close(); }

void FileStream::Close() {
    if (file_ != INVALID_HANDLE_VALUE) CloseHandle(std::exchange(file_, INVALID_HANDLE_VALUE));
}

HRESULT FileStream::Open(const std::string& path, bool readOnly) {
    Close();
    file_ = readOnly ? CreateFile(path.c_str(), GENERIC_READ, FILE_SHARE_READ, nullptr, OPEN_EXISTING, 0, nullptr)
                     : CreateFile(path.c_str(), GENERIC_READ | GENERIC_WRITE, 0, nullptr, CREATE_ALWAYS, 0, nullptr);
    return file_ == INVALID_HANDLE_VALUE ? E_INVALIDARG : S_OK;
}

HRESULT FileStream::QueryInterface(REFIID, void** object) {
    if (object) *object = nullptr;
    return E_NOTIMPL;
}

HRESULT FileStream::Read(void* data, ULONG bytes, ULONG* read) {
    if (file_ == INVALID_HANDLE_VALUE) return STG_E_READFAULT;
    if (!data) return STG_E_INVALIDPOINTER;
    DWORD got = 0;
    const BOOL isRead = ReadFile(file_, data, bytes, &got, nullptr);
    if (read) *read = got;
    return isRead && got == bytes ? S_OK : S_FALSE;
}

HRESULT FileStream::Write(const void* data, ULONG bytes, ULONG* written) {
    if (file_ == INVALID_HANDLE_VALUE) return STG_E_WRITEFAULT;
    if (!data) return STG_E_INVALIDPOINTER;
    DWORD done = 0;
    const BOOL isWritten = WriteFile(file_, data, bytes, &done, nullptr);
    if (written) *written = done;
    return isWritten ? S_OK : STG_E_WRITEFAULT;
}

HRESULT FileStream::Seek(LONGLONG distance, DWORD origin, ULONGLONG* position) {
    const LONGLONG result = SeekFile(file_, distance, origin);
    if (result < 0) return E_FAIL;
    if (position) *position = static_cast<ULONGLONG>(result);
    return S_OK;
}

FileStream* FileStream_Create() { return new (std::nothrow) FileStream; }
HRESULT FileStream_Open(FileStream* stream, LPCSTR path, BOOL readOnly) {
    return stream->Open(path, readOnly != FALSE);
}
