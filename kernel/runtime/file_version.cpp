#include "kernel/runtime/file_version.h"

#include <cstring>

#include "platform/base/module.h"
#include "platform/base/text.h"

FileVersion::FileVersion(LPCSTR path) : data_(GetFileVersionInfoSize(path, nullptr)) {
    if (!data_.empty() && !GetFileVersionInfo(path, 0, static_cast<DWORD>(data_.size()), data_.data())) data_.clear();
}

const char* FileVersion::Text(const char* name) const {
    void* value = nullptr;
    UINT length = 0;
    WORD translation[2];
    if (data_.empty() || !VerQueryValue(data_.data(), "\\VarFileInfo\\Translation", &value, &length) ||
        length < sizeof translation)
        return nullptr;
    std::memcpy(translation, value, sizeof translation);
    char path[80];
    FormatBounded(path, sizeof path, "\\StringFileInfo\\%04X%04X\\%s", translation[0], translation[1], name);
    return VerQueryValue(data_.data(), path, &value, &length) ? static_cast<const char*>(value) : nullptr;
}
