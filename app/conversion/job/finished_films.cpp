#include "app/conversion/job/finished_films.h"

#include <algorithm>
#include <mutex>

#include "platform/base/sync.h"

namespace {

struct Finished {
    std::string path;
    FileStamp file;
    ULONGLONG created = 0;  ///< the disk gives the number of a deleted film to the next one
    FilmSource source;
    std::int64_t moment = MonotonicNanoseconds();
};
struct FinishedFilms {
    Lock lock;
    std::vector<Finished> all;
};
FinishedFilms& Films() {
    static FinishedFilms films;
    return films;
}

ULONGLONG CreationTime(const std::string& path) {
    const UniqueFile file(
        CreateFile(path.c_str(), GENERIC_READ, FILE_SHARE_READ | FILE_SHARE_WRITE, nullptr, OPEN_EXISTING, 0, nullptr));
    FILETIME created{};
    return file && GetFileTime(file.get(), &created, nullptr, nullptr) ? FileTimeValue(created) : 0;
}

template <typename Condition>
bool HasAny(Condition condition) {
    FinishedFilms& films = Films();
    std::lock_guard guard(films.lock);
    return std::ranges::any_of(films.all, condition);
}

}  // namespace

void NoteFinished(const std::string& folder, const std::string& name, const FilmSource& source) {
    const std::optional<FileStamp> file = FileAt(folder, name);
    if (!file) return;
    Finished film{folder + name, *file, CreationTime(folder + name), source};
    FinishedFilms& films = Films();
    std::lock_guard guard(films.lock);
    std::erase_if(films.all, [&](const Finished& old) {
        return old.path == film.path || (old.file.identity == film.file.identity && old.created == film.created);
    });
    films.all.push_back(std::move(film));
}

bool IsFinishedFrom(const FilmSource& source, const FileStamp& file, const std::string& path) {
    const ULONGLONG created = CreationTime(path);
    return HasAny([&](const Finished& film) {
        // Disks formatted with exFAT give all files other numbers whenever they are plugged in.
        const bool isIt = film.file == file || (film.path == path && film.file.state == file.state);
        return isIt && film.created == created && film.source == source;
    });
}

std::vector<std::string> FinishedPaths(const FilmSource& source) {
    FinishedFilms& films = Films();
    std::lock_guard guard(films.lock);
    std::vector<std::string> paths;
    for (const Finished& film : films.all)
        if (film.source == source) paths.push_back(film.path);
    return paths;
}

bool IsFinishedSince(std::int64_t moment, const std::string& path) {
    return HasAny([&](const Finished& film) { return film.moment >= moment && film.path == path; });
}
