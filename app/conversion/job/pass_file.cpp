#include "app/conversion/job/pass_file.h"

#include <algorithm>

#include "kernel/runtime/path.h"
#include "kernel/runtime/results.h"

PassFile::Part::~Part() {
    file.reset();
    if (!path.empty()) DeleteFile(path.c_str());
}

HRESULT PassFile::AddPart() {
    char path[MAX_PATH_UTF8];
    const HRESULT hr = QvCreateTempFileAndName(folder_.c_str(), ".TMP", path, sizeof path);
    if (FAILED(hr)) return hr;
    Part& part = parts_.emplace_back();
    part.path = path;
    part.file.reset(
        CreateFile(path, GENERIC_READ | GENERIC_WRITE, 0, nullptr, CREATE_ALWAYS, FILE_ATTRIBUTE_TEMPORARY, nullptr));
    return part.file ? S_OK : FileFailure(QV_E_CREATE);
}

HRESULT PassFile::Write(const std::vector<BYTE>& data) {
    for (std::size_t done = 0; done < data.size();) {
        const LONGLONG inPart = size_ % partSize_;
        if (inPart == 0)
            if (const HRESULT hr = AddPart(); FAILED(hr)) return hr;
        const auto bytes = static_cast<DWORD>(std::min<LONGLONG>(data.size() - done, partSize_ - inPart));
        DWORD written = 0;
        const bool isWritten = WriteFile(parts_.back().file.get(), data.data() + done, bytes, &written, nullptr);
        if (!isWritten || written != bytes) return FileFailure(QV_E_WRITE);
        done += bytes;
        size_ += bytes;
    }
    return S_OK;
}

HRESULT PassFile::Read(LONGLONG offset, void* buffer, DWORD bytes, DWORD* read) const {
    const auto end = std::min(offset + bytes, size_);
    for (*read = 0; offset < end;) {
        const HANDLE file = parts_[offset / partSize_].file.get();
        const LONGLONG inPart = offset % partSize_;
        const auto wanted = static_cast<DWORD>(std::min(end - offset, partSize_ - inPart));
        DWORD got = 0;
        const bool isRead = SeekFile(file, inPart, FILE_BEGIN) >= 0 &&
                            ReadFile(file, static_cast<BYTE*>(buffer) + *read, wanted, &got, nullptr);
        if (!isRead || got != wanted) return QV_E_READ;
        *read += got;
        offset += got;
    }
    return S_OK;
}
