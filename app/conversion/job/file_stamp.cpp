#include "app/conversion/job/file_stamp.h"

FileState FileState::Of(HANDLE file) {
    FILETIME written{};
    GetFileTime(file, nullptr, nullptr, &written);
    return {GetFileSize64(file), {FileTimeValue(written)}};
}

FileState FileState::At(const std::string& path) {
    const UniqueFile file(
        CreateFile(path.c_str(), GENERIC_READ, FILE_SHARE_READ | FILE_SHARE_WRITE, nullptr, OPEN_EXISTING, 0, nullptr));
    return Of(file.get());
}

std::vector<FileStamp> FilesLike(const std::string& folder, const std::string& pattern) {
    std::vector<FileStamp> files;
    WIN32_FIND_DATA data;
    const HANDLE find = FindFirstFile((folder + pattern).c_str(), &data);
    if (find == INVALID_HANDLE_VALUE) return files;
    do {
        if (data.dwFileAttributes & FILE_ATTRIBUTE_DIRECTORY) continue;
        const auto size = static_cast<LONGLONG>(ULONGLONG{data.nFileSizeHigh} << 32 | data.nFileSizeLow);
        FileStamp file{data.cFileName, {}, {size, {FileTimeValue(data.ftLastWriteTime)}}};
        if (GetFileIdentity((folder + file.name).c_str(), &file.identity)) files.push_back(std::move(file));
    } while (FindNextFile(find, &data));
    FindClose(find);
    return files;
}

std::optional<FileStamp> FileAt(const std::string& folder, const std::string& name) {
    for (FileStamp& file : FilesLike(folder, name))
        if (file.name == name) return std::move(file);
    return std::nullopt;
}

bool Exists(const std::string& path) { return GetFileAttributes(path.c_str()) != INVALID_FILE_ATTRIBUTES; }

bool IsWritable(const std::string& path) {
    return !(GetFileAttributes(path.c_str()) & FILE_ATTRIBUTE_READONLY) &&
           UniqueFile(CreateFile(path.c_str(), GENERIC_WRITE, FILE_SHARE_READ | FILE_SHARE_WRITE, nullptr,
                                 OPEN_EXISTING, 0, nullptr));
}
