#pragma once

#include <deque>
#include <string>
#include <vector>

#include "platform/base/file.h"

/// The sound between two passes; deleted with its object. It lies in parts: three hours take more than the 4 GB that
/// disks formatted with FAT hold in one file.
class PassFile {
public:
    static constexpr LONGLONG UsualPart = 1 << 30;  ///< bytes
    explicit PassFile(std::string folder, LONGLONG partSize = UsualPart)
        : folder_(std::move(folder)), partSize_(partSize) {}

    HRESULT Write(const std::vector<BYTE>& data);
    /// Fewer bytes at the end.
    HRESULT Read(LONGLONG offset, void* buffer, DWORD bytes, DWORD* read) const;

private:
    struct Part {
        ~Part();
        UniqueFile file;
        std::string path;
    };

    HRESULT AddPart();

    const std::string folder_;
    const LONGLONG partSize_;
    std::deque<Part> parts_;
    LONGLONG size_ = 0;
};
