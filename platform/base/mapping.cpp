#include <sys/mman.h>
#include <unistd.h>

#include <map>
#include <mutex>

#include "platform/base/open_file.h"
#include "platform/base/sync.h"

namespace {

struct Mapping : KernelObject {
    std::shared_ptr<OpenFile> file;
    ULONGLONG size = 0;
};

/// How long each view is, by its address.
struct ViewTable {
    Lock lock;
    std::map<const void*, std::size_t> views;
};
ViewTable& Views() {
    static ViewTable& table = *new ViewTable;
    return table;
}

void* NoView(DWORD error) {
    SetLastError(error);
    return nullptr;
}

}  // namespace

HANDLE CreateFileMapping(HANDLE handle, SECURITY_ATTRIBUTES*, DWORD, DWORD sizeHigh, DWORD sizeLow, LPCSTR) {
    auto mapping = std::make_shared<Mapping>();
    mapping->file = ObjectFromHandle<OpenFile>(handle);
    if (!mapping->file) return NoView(ERROR_INVALID_HANDLE);
    const LONGLONG fileSize = GetFileSize64(handle);
    if (fileSize < 0) return nullptr;
    mapping->size = ULONGLONG{sizeHigh} << 32 | sizeLow;
    if (mapping->size == 0) mapping->size = static_cast<ULONGLONG>(fileSize);
    if (mapping->size == 0) return NoView(ERROR_FILE_INVALID);
    if (mapping->size > static_cast<ULONGLONG>(fileSize)) return NoView(ERROR_INVALID_PARAMETER);
    return NewHandle(std::move(mapping));
}

void* MapViewOfFile(HANDLE handle, DWORD access, DWORD offsetHigh, DWORD offsetLow, std::size_t bytes) {
    const auto mapping = ObjectFromHandle<Mapping>(handle);
    if (!mapping) return NoView(ERROR_INVALID_HANDLE);
    const ULONGLONG offset = ULONGLONG{offsetHigh} << 32 | offsetLow;
    if (offset >= mapping->size || bytes > mapping->size - offset) return NoView(ERROR_INVALID_PARAMETER);
    const std::size_t length = bytes ? bytes : mapping->size - offset;
    const int protection = access & FILE_MAP_COPY ? PROT_READ | PROT_WRITE : PROT_READ;
    void* address =
        mmap(nullptr, length, protection, MAP_PRIVATE, mapping->file->descriptor.Get(), static_cast<off_t>(offset));
    if (address == MAP_FAILED) return NoView(ErrorFromErrno(errno));
    ViewTable& table = Views();
    std::lock_guard guard(table.lock);
    table.views[address] = length;
    return address;
}

BOOL UnmapViewOfFile(const void* address) {
    ViewTable& table = Views();
    std::lock_guard guard(table.lock);
    const auto view = table.views.find(address);
    if (view == table.views.end()) return Fail(ERROR_INVALID_PARAMETER);
    munmap(const_cast<void*>(address), view->second);
    table.views.erase(view);
    return TRUE;
}
