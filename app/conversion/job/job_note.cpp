#include "app/conversion/job/job_note.h"

#include "app/conversion/job/file_stamp.h"
#include "kernel/runtime/path.h"

namespace {

constexpr char Extension[] = ".job";
constexpr LONGLONG LongestNote = 1 << 20;

HANDLE Open(const std::string& path, DWORD disposition) {
    return CreateFile(path.c_str(), GENERIC_READ | GENERIC_WRITE, 0, nullptr, disposition, 0, nullptr);
}

}  // namespace

std::string JobNote::Folder() {
    const std::string folder = FromNativePath(DataFolder() + "/conversions") + '\\';
    QvCreateDirectory(folder.c_str(), nullptr);
    return folder;
}

std::vector<std::string> JobNote::Paths() {
    const std::string folder = Folder();
    std::vector<std::string> paths;
    for (const FileStamp& file : FilesLike(folder, std::string("*") + Extension)) paths.push_back(folder + file.name);
    return paths;
}

void JobNote::Create() {
    const std::string folder = Folder();
    while (number_ < MostJobs && !file_) {
        path_ = folder + std::to_string(++number_) + Extension;
        file_.reset(::Open(path_, CREATE_NEW));
        // One that is there may go at any moment: an earlier run's are looked through meanwhile.
        const DWORD error = file_ ? ERROR_SUCCESS : GetLastError();
        if (error && error != ERROR_FILE_EXISTS && error != ERROR_SHARING_VIOLATION) return;
    }
}

bool JobNote::Open(const std::string& path) {
    path_ = path;
    file_.reset(::Open(path, OPEN_EXISTING));
    FileIdentity own, named;
    return file_ && GetFileIdentity(file_.get(), &own) && GetFileIdentity(path.c_str(), &named) && own == named;
}

void JobNote::Write(char letter, const std::string& text) {
    if (!file_) return;
    const std::string record = letter + text + '\0';
    if (!WriteFile(file_.get(), record.data(), static_cast<DWORD>(record.size()), nullptr, nullptr)) Drop();
}

void JobNote::Flush() {
    if (file_ && !FlushFileBuffers(file_.get())) Drop();
}

std::vector<JobNote::Record> JobNote::Read() const {
    const LONGLONG size = GetFileSize64(file_.get());
    if (size < 0 || size > LongestNote) return {};
    std::string text(static_cast<std::size_t>(size), '\0');
    DWORD read = 0;
    if (!ReadFile(file_.get(), text.data(), static_cast<DWORD>(size), &read, nullptr)) return {};
    text.resize(read);
    std::vector<Record> records;
    std::size_t begin = 0, end = 0;
    while ((end = text.find('\0', begin)) != std::string::npos) {
        if (end > begin) records.push_back({text[begin], text.substr(begin + 1, end - begin - 1)});
        begin = end + 1;
    }
    return records;
}

/// It goes while it is ours: whoever opened it afterwards would clear away what the next job makes.
void JobNote::Drop() {
    if (!file_) return;
    DiscardFile(path_.c_str());
    file_.reset();
}
