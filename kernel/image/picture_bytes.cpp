#include "kernel/image/picture_bytes.h"

#include <climits>

#include "kernel/runtime/results.h"
#include "platform/base/file.h"

HRESULT PictureBytes::Load(HQVLANG lang, LPCSTR name, DWORD flags, WORD resourceType) {
    if (flags & QVPICTURE_FILE) return LoadFile(name);
    DWORD size = 0;
    const void* resource = QvLoadResourceCustom(lang, name, MAKEINTRESOURCE(resourceType), &size);
    if (!resource) resource = QvLoadResourceCustom(lang, name, "BINARY", &size);
    if (!resource || size == 0) return QV_E_NORESOURCE;
    data_ = static_cast<const BYTE*>(resource);
    size_ = size;
    return S_OK;
}

HRESULT PictureBytes::LoadFile(LPCSTR path) {
    const UniqueFile file(CreateFile(path, GENERIC_READ, FILE_SHARE_READ, nullptr, OPEN_EXISTING, 0, nullptr));
    if (!file) return QV_E_OPEN;
    const LONGLONG size = GetFileSize64(file.get());
    if (size < 0 || size > INT_MAX) return QV_E_FORMAT;
    file_.resize(static_cast<std::size_t>(size));
    DWORD read = 0;
    if (!ReadFile(file.get(), file_.data(), static_cast<DWORD>(size), &read, nullptr)) return QV_E_FORMAT;
    data_ = file_.data();
    size_ = read;
    return S_OK;
}
