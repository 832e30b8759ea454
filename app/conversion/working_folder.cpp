#include "app/conversion/working_folder.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <optional>
#include <random>
#include <vector>

#include "app/conversion/errors.h"
#include "app/conversion/media_cache.h"
#include "kernel/runtime/path.h"
#include "kernel/runtime/results.h"
#include "platform/base/clock.h"
#include "platform/base/followed_folder.h"
#include "platform/base/text.h"
#include "platform/base/volume.h"

namespace {

constexpr char SideFileExtension[] = ".qvl";
constexpr char NoteExtension[] = ".job";
constexpr int MostJobs = 10000;

/// What a file is known by again.
struct Stamp {
    std::string name;
    FileIdentity identity;
    ULONGLONG size = 0;
    WriteTime written;
    bool operator==(const Stamp&) const = default;
};

std::vector<Stamp> FilesLike(const std::string& folder, const std::string& pattern) {
    std::vector<Stamp> files;
    WIN32_FIND_DATA data;
    const HANDLE find = FindFirstFile((folder + pattern).c_str(), &data);
    if (find == INVALID_HANDLE_VALUE) return files;
    do {
        if (data.dwFileAttributes & FILE_ATTRIBUTE_DIRECTORY) continue;
        Stamp stamp{data.cFileName,
                    {},
                    static_cast<ULONGLONG>(data.nFileSizeHigh) << 32 | data.nFileSizeLow,
                    {FileTimeValue(data.ftLastWriteTime)}};
        if (GetFileIdentity((folder + stamp.name).c_str(), &stamp.identity)) files.push_back(std::move(stamp));
    } while (FindNextFile(find, &data));
    FindClose(find);
    return files;
}

std::vector<std::string> FoldersIn(const std::string& parent) {
    std::vector<std::string> folders;
    WIN32_FIND_DATA data;
    const HANDLE find = FindFirstFile((parent + "*.*").c_str(), &data);
    if (find == INVALID_HANDLE_VALUE) return folders;
    do {
        if (data.dwFileAttributes & FILE_ATTRIBUTE_DIRECTORY) folders.push_back(parent + data.cFileName + '\\');
    } while (FindNextFile(find, &data));
    FindClose(find);
    return folders;
}

std::size_t LastNameStart(const std::string& folder) { return folder.find_last_of("\\/", folder.size() - 2) + 1; }

std::optional<Stamp> FileAt(const std::string& folder, const std::string& name) {
    for (Stamp& file : FilesLike(folder, name))
        if (file.name == name) return std::move(file);
    return std::nullopt;
}

/// What a step that has just failed answers. Only a full disk is worth telling apart.
HRESULT ResultOfFailure(HRESULT usual) { return GetLastError() == ERROR_DISK_FULL ? QV_E_DISKFULL : usual; }

bool Exists(const std::string& path) { return GetFileAttributes(path.c_str()) != INVALID_FILE_ATTRIBUTES; }

/// The superuser may open a protected file, but not replace it.
bool IsWritable(const std::string& path) {
    return !(GetFileAttributes(path.c_str()) & FILE_ATTRIBUTE_READONLY) &&
           UniqueFile(CreateFile(path.c_str(), GENERIC_WRITE, FILE_SHARE_READ | FILE_SHARE_WRITE, nullptr,
                                 OPEN_EXISTING, 0, nullptr));
}

/// Mounted cloud folders take a file from its start to its end only. Any other trouble shows when the film is written.
bool CanWriteFromStartAgain(HANDLE file) {
    DWORD written = 0;
    return !WriteFile(file, "film", 4, &written, nullptr) ||
           (SeekFile(file, 0, FILE_BEGIN) == 0 && WriteFile(file, "film", 4, &written, nullptr));
}

/// Network places of desktops replace a file, though they let nobody write to it.
bool IsReplaceable(const std::string& path) {
    return !(GetFileAttributes(path.c_str()) & FILE_ATTRIBUTE_READONLY) &&
           (IsWritable(path) || GetLastError() == ERROR_INVALID_FUNCTION);
}

/// Memory cards have films of the same path one after the other.
struct Source {
    std::string path;
    ULONGLONG size = 0;
    WriteTime written;
    bool operator==(const Source&) const = default;
};

/// The films of this run, so that two sources of one name never end in one file.
struct Output {
    std::string path;
    Stamp file;             ///< what somebody has changed since isn't ours any more
    ULONGLONG created = 0;  ///< the disk gives the number of a deleted film to the next one
    Source source;
    std::int64_t finished = MonotonicNanoseconds();
};
struct Outputs {
    Lock lock;
    std::vector<Output> made;
};
Outputs& AllOutputs() {
    static Outputs outputs;
    return outputs;
}

UniqueFile OpenToRead(const std::string& path) {
    return UniqueFile(
        CreateFile(path.c_str(), GENERIC_READ, FILE_SHARE_READ | FILE_SHARE_WRITE, nullptr, OPEN_EXISTING, 0, nullptr));
}

Source SourceAt(const std::string& path) {
    const UniqueFile file = OpenToRead(path);
    FILETIME written{};
    if (!file || !GetFileTime(file.get(), nullptr, nullptr, &written)) return {path};
    return {path, static_cast<ULONGLONG>(GetFileSize64(file.get())), {FileTimeValue(written)}};
}

ULONGLONG CreationTime(const std::string& path) {
    const UniqueFile file = OpenToRead(path);
    FILETIME created{};
    return file && GetFileTime(file.get(), &created, nullptr, nullptr) ? FileTimeValue(created) : 0;
}

void NoteOutput(const std::string& folder, const std::string& name, const Source& source) {
    const std::optional<Stamp> file = FileAt(folder, name);
    if (!file) return;
    Output output{folder + name, *file, CreationTime(folder + name), source};
    Outputs& outputs = AllOutputs();
    std::lock_guard guard(outputs.lock);
    std::erase_if(outputs.made, [&](const Output& old) {
        return old.path == output.path || old.file.identity == output.file.identity;
    });
    outputs.made.push_back(std::move(output));
}

bool IsFilmOf(const Source& source, const Stamp& file, const std::string& path) {
    const ULONGLONG created = CreationTime(path);
    Outputs& outputs = AllOutputs();
    std::lock_guard guard(outputs.lock);
    return std::any_of(outputs.made.begin(), outputs.made.end(), [&](const Output& output) {
        return output.file == file && output.created == created && output.source == source;
    });
}

std::string NumberedStem(const std::string& stem, int number) {
    return number == 1 ? stem : stem + " (" + std::to_string(number) + ")";
}

std::string NotesFolder() {
    const std::string folder = FromNativePath(DataFolder() + "/conversions") + '\\';
    QvCreateDirectory(folder.c_str(), nullptr);
    return folder;
}

}  // namespace

/// What the note holds: records of a letter, a text and a NUL, each of which replaces an earlier one. One that was cut
/// by a power failure has no NUL and doesn't count.
struct WorkingFolder::Job {
    Source source;
    std::string destination;  ///< the folder, with a backslash
    FollowedFolder place;     ///< the same, whatever it is called by now
    std::string folder;       ///< the working folder, with a backslash
    std::string wantedStem;
    std::string writtenStem;  ///< under which the writer makes the film
    std::string stem;         ///< that it is to have
    std::string extension;
    std::vector<Stamp> before;  ///< files of the film's name that lay there when the job began
    bool isMade = false;        ///< the folder is ours
    ULONGLONG folderInode = 0;  ///< it is known by that after a renaming
    bool isComplete = false;
    bool hasName = false;  ///< settled by the run that made the film, which knew whose files it replaces

    int noteNumber = 0;
    std::string notePath;
    UniqueFile note;  ///< nobody else opens it while the job lives

    /// Of the working folder, for writers: they open more files long after the first one.
    std::string LastingFolder() const {
        return IsBesideNotes() ? folder : place.LastingPath() + folder.substr(destination.size());
    }

    /// Where the destination's disk lets nobody write to a file a second time, as network places of desktops do, or
    /// only from start to end.
    bool IsBesideNotes() const { return folder.starts_with(NotesFolder()); }

    /// Somebody may have renamed the destination since the job began.
    void FollowDestination() {
        const std::string now = place.Path();
        if (!now.empty() && now != destination) SetDestination(now);
    }

    /// The same for a job of an earlier run: it is looked for beside its old place.
    void FindDestination() {
        const std::size_t parentEnd = LastNameStart(destination);
        if (!folderInode || !parentEnd || Exists(folder)) return;
        const std::string name = folder.substr(LastNameStart(folder));
        for (const std::string& sibling : FoldersIn(destination.substr(0, parentEnd))) {
            FileIdentity found;
            if (GetFileIdentity((sibling + name).c_str(), &found) && found.inode == folderInode)
                return SetDestination(sibling);
        }
    }

    void SetDestination(const std::string& now) {
        if (!folder.empty() && !IsBesideNotes()) folder.replace(0, LastNameStart(folder), now);
        destination = now;
        Write('d', destination);
        Write('f', folder);
    }

    /// The films may go to another disk than the notes: when that one is full, they come out all the same, and only
    /// what a kill leaves is left for good.
    void Write(char key, const std::string& text) {
        if (!note) return;
        const std::string record = key + text + '\0';
        DWORD written = 0;
        if (!WriteFile(note.get(), record.data(), static_cast<DWORD>(record.size()), &written, nullptr)) DropNote();
    }

    /// Brings it to its disk before what it tells of happens.
    void FlushNote() {
        if (note && !FlushFileBuffers(note.get())) DropNote();
    }

    void OpenNote() {
        const std::string notes = NotesFolder();
        for (noteNumber = 0; noteNumber < MostJobs && !note;) {
            notePath = notes + std::to_string(++noteNumber) + NoteExtension;
            note.reset(CreateFile(notePath.c_str(), GENERIC_READ | GENERIC_WRITE, 0, nullptr, CREATE_NEW, 0, nullptr));
            // One that is there may go at any moment: an earlier run's are looked through meanwhile.
            const DWORD error = note ? ERROR_SUCCESS : GetLastError();
            if (error && error != ERROR_FILE_EXISTS && error != ERROR_SHARING_VIOLATION) return;
        }
    }

    void WriteAll() {
        Write('s', source.path);
        Write('d', destination);
        Write('w', wantedStem);
        Write('x', extension);
        for (const Stamp& file : before) {
            Write('b', std::to_string(file.identity.device) + ' ' + std::to_string(file.identity.inode) + ' ' +
                           std::to_string(file.size) + ' ' + std::to_string(file.written.value) + ' ' + file.name);
        }
    }

    void ReadRecord(char key, std::string text) {
        Stamp file;
        int length = 0;
        unsigned long device = 0, inode = 0, size = 0, written = 0;
        switch (key) {
            case 's':
                source.path = std::move(text);
                break;
            case 'd':
                destination = std::move(text);
                break;
            case 'w':
                wantedStem = std::move(text);
                break;
            case 'n':
                writtenStem = stem = std::move(text);
                break;
            case 't':
                stem = std::move(text);
                hasName = true;
                break;
            case 'x':
                extension = std::move(text);
                break;
            case 'f':
                folder = std::move(text);
                break;
            case 'm':
                isMade = true;
                folderInode = std::strtoull(text.c_str(), nullptr, 10);
                break;
            case 'c':
                isComplete = true;
                break;
            case 'b':
                if (std::sscanf(text.c_str(), "%lu %lu %lu %lu %n", &device, &inode, &size, &written, &length) < 4)
                    break;
                before.push_back({text.substr(static_cast<std::size_t>(length)), {device, inode}, size, {written}});
                break;
            default:
                break;
        }
    }

    bool ReadAll() {
        const LONGLONG size = GetFileSize64(note.get());
        if (size < 0 || size > 1 << 20) return false;
        std::string text(static_cast<std::size_t>(size), '\0');
        DWORD read = 0;
        if (!ReadFile(note.get(), text.data(), static_cast<DWORD>(size), &read, nullptr)) return false;
        text.resize(read);
        std::size_t begin = 0, end = 0;
        while ((end = text.find('\0', begin)) != std::string::npos) {
            if (end > begin) ReadRecord(text[begin], text.substr(begin + 1, end - begin - 1));
            begin = end + 1;
        }
        return !folder.empty() && !destination.empty();
    }

    /// The side file of a film that somebody has deleted or moved away. The next one of that name would tell its texts.
    bool IsLeftBehind(const std::string& name) const {
        if (!name.ends_with(SideFileExtension)) return false;
        const std::string film = name.substr(0, ExtensionStart(name));
        return std::ranges::find(before, film, &Stamp::name) == before.end();
    }

    /// Whether a file of the job may have this name, by replacing what has it now.
    bool MayTake(const std::string& name) const {
        const std::string path = destination + name;
        if (!Exists(path)) return true;
        const std::vector<Stamp> now = FilesLike(destination, name);
        const auto file = std::find_if(now.begin(), now.end(), [&](const Stamp& stamp) { return stamp.name == name; });
        if (file == now.end() || std::find(before.begin(), before.end(), *file) == before.end()) return false;
        FileIdentity own;
        if (GetFileIdentity(source.path.c_str(), &own) && own == file->identity) return false;
        // The last one may ask the disks of other films.
        const bool isOurs = hasName || IsLeftBehind(name) || IsFilmOf(source, *file, path);
        return isOurs && IsReplaceable(path) && !MediaCache_HoldsFile(path, file->size);
    }

    /// That of the source's film which this run has made here under a number. It is renewed, not followed by another.
    std::string NumberedBefore() const {
        Outputs& outputs = AllOutputs();
        std::lock_guard guard(outputs.lock);
        for (const Output& output : outputs.made) {
            if (output.source != source || !output.path.starts_with(destination + wantedStem + " (")) continue;
            const int number = std::atoi(output.path.c_str() + destination.size() + wantedStem.size() + 2);
            const std::string numbered = NumberedStem(wantedStem, number);
            if (output.path == destination + numbered + extension && Exists(output.path)) return numbered;
        }
        return {};
    }

    /// The film's stem, or the first numbered one that is free for each of the names.
    std::string ChooseStem(const std::vector<std::string>& endings) const {
        const auto fits = [&](const std::string& ending) { return MayTake(stem + ending); };
        return std::all_of(endings.begin(), endings.end(), fits) ? stem : FreeStem(endings);
    }

    std::string FreeStem(const std::vector<std::string>& endings) const {
        for (int number = 2;; ++number) {
            const std::string numbered = NumberedStem(wantedStem, number);
            const auto isTaken = [&](const std::string& ending) { return Exists(destination + numbered + ending); };
            if (std::none_of(endings.begin(), endings.end(), isTaken)) return numbered;
        }
    }

    /// No two notes name the same folder: that of an earlier run may wait for a disk, or for a folder that was renamed.
    HRESULT MakeFolder(const std::string& parent) {
        for (int number = noteNumber; number < 100 * MostJobs; number += MostJobs) {
            folder = parent + '.' + std::to_string(number) + ".TMP\\";
            if (folder.size() + stem.size() + extension.size() >= MAX_PATH) return CONVERT_E_PATHTOOLONG;
            if (Exists(folder)) continue;
            Write('f', folder);
            if (CreateDirectory(folder.c_str(), nullptr)) {
                isMade = true;
                FileIdentity made;
                if (GetFileIdentity(folder.c_str(), &made)) folderInode = made.inode;
                Write('m', std::to_string(folderInode));
                FlushNote();
                return S_OK;
            }
            if (GetLastError() != ERROR_ALREADY_EXISTS) return ResultOfFailure(QV_E_WRITE);
        }
        return QV_E_CREATE;
    }

    /// Volumes have rules of their own for names, and some change the letters: the film is found by those it gets.
    /// S_FALSE where a file can't be written to a second time, or not from its start.
    HRESULT TryName() {
        const std::string path = folder + writtenStem + extension;
        UniqueFile made(CreateFile(path.c_str(), GENERIC_WRITE, 0, nullptr, CREATE_NEW, 0, nullptr));
        if (!made) return GetLastError() == ERROR_INVALID_NAME ? CONVERT_E_PATHTOOLONG : ResultOfFailure(QV_E_CREATE);
        const bool goesBack = CanWriteFromStartAgain(made.get());
        made.reset();
        for (const Stamp& file : FilesLike(folder, "*.*")) writtenStem = file.name.substr(0, ExtensionStart(file.name));
        Write('n', writtenStem);
        const std::string found = folder + writtenStem + extension;
        const bool isWritable = goesBack && IsWritable(found);
        if (!DeleteFile(found.c_str())) return QV_E_CREATE;
        return isWritable ? S_OK : S_FALSE;
    }

    HRESULT Flush() const {
        const std::string lasting = LastingFolder();
        const std::vector<Stamp> files = FilesLike(lasting, "*.*");
        if (files.empty()) return QV_E_WRITE;
        for (const Stamp& file : files) {
            const UniqueFile handle(CreateFile((lasting + file.name).c_str(), GENERIC_READ | GENERIC_WRITE,
                                               FILE_SHARE_READ | FILE_SHARE_WRITE, nullptr, OPEN_EXISTING, 0, nullptr));
            if (!handle || !FlushFileBuffers(handle.get())) return ResultOfFailure(QV_E_WRITE);
        }
        return S_OK;
    }

    /// FAT may name a film at both places when the power fails while it comes out. Whoever deleted one of them would
    /// free the other's contents, so the hidden one stays.
    bool IsOut() const {
        for (const Stamp& file : FilesLike(folder, "*.*")) {
            if (!file.name.starts_with(writtenStem)) continue;
            const std::optional<Stamp> out = FileAt(destination, stem + file.name.substr(writtenStem.size()));
            if (out && out->size == file.size && out->written == file.written) return true;
        }
        return false;
    }

    /// False, with the last error set to the true reason.
    bool TakePlace(const std::string& ending) const {
        const std::string from = folder + writtenStem + ending, to = destination + stem + ending;
        if (MoveFile(from.c_str(), to.c_str())) return true;
        const DWORD error = GetLastError();
        if (Exists(to) && MayTake(stem + ending)) return ReplaceFileWith(to.c_str(), from.c_str()) != FALSE;
        SetLastError(error);
        return false;
    }

    /// The film goes first, then what lies beside it.
    HRESULT MoveOut(std::string* output) {
        if (!Exists(folder)) return QV_E_WRITE;  // the next start looks for it
        std::vector<std::string> endings;
        for (const Stamp& file : FilesLike(folder, "*.*"))
            if (file.name.starts_with(writtenStem)) endings.push_back(file.name.substr(writtenStem.size()));
        std::stable_partition(endings.begin(), endings.end(), [&](const auto& ending) { return ending == extension; });

        stem = ChooseStem(endings);
        const auto isThere = [&](const std::string& ending) { return Exists(destination + stem + ending); };
        const bool mustNote = stem != writtenStem || std::any_of(endings.begin(), endings.end(), isThere);
        if (mustNote) {
            Write('t', stem);
            FlushNote();
        }
        bool hasFilm = false, hasSideFile = false, isSettled = true;
        for (const std::string& ending : endings) {
            if (!TakePlace(ending)) {
                const HRESULT failure = ResultOfFailure(QV_E_WRITE);
                const bool isTaken = failure != QV_E_DISKFULL && Exists(destination + stem + ending);
                if (ending != extension || !isTaken) return failure;
                // On a shared folder nobody can replace the old film while another computer plays it.
                stem = FreeStem(endings);
                Write('t', stem);
                FlushNote();
                if (!TakePlace(ending)) return failure;
            }
            const std::string to = destination + stem + ending;
            hasFilm |= ending == extension;
            hasSideFile |= ending == extension + SideFileExtension;
            // The note's disk may be quicker than this one, and without a note nobody finds a film that went back. On
            // FAT the folder must not go first: its end reaches the disk at once, and the film's new name much later.
            isSettled &= FlushFileBuffers(OpenToRead(to).get()) != FALSE;
            NoteOutput(destination, stem + ending, source);
            if (output && output->empty()) *output = to;
        }
        const std::string oldSideFile = stem + extension + SideFileExtension;
        if (hasFilm && !hasSideFile && Exists(destination + oldSideFile) && MayTake(oldSideFile))
            DeleteFile((destination + oldSideFile).c_str());
        // A stick that is pulled now would keep the empty folder for good.
        if (EndFolder() && isSettled && place.Flush()) DropNote();
        return endings.empty() ? QV_E_WRITE : S_OK;  // a disk that has just gone seems to hold no film
    }

    /// Whether it has gone, by whomever. A disk that gives no answer may still have it, and come back.
    bool EndFolder() const { return RemoveDirectory(folder.c_str()) || GetLastError() == ERROR_FILE_NOT_FOUND; }

    /// What can't be removed now is for the next start.
    void RemoveFolder() {
        FollowDestination();
        if (isMade && IsBesideNotes()) {
            const std::string film = writtenStem + extension;
            DiscardHalfMoved((folder + film).c_str(), (destination + film).c_str());
        }
        if (isMade)
            for (const Stamp& file : FilesLike(folder, "*.*")) DiscardFile((folder + file.name).c_str());
        // Once it is gone, another job may make one of that name at once. A disk that was pulled may seem to remove it.
        const bool isGone = folder.empty() || (EndFolder() && (!isMade || place.Flush()));
        if (isMade && !isGone)
            note.reset();
        else
            DropNote();
    }

    /// Goes while it is ours: whoever opened it afterwards would clear away what the next job makes.
    void DropNote() {
        if (!note) return;
        DiscardFile(notePath.c_str());
        note.reset();
    }

    /// False for a note whose job ended while it was being opened.
    bool IsNoteInPlace() const {
        FileIdentity own, named;
        return GetFileIdentity(note.get(), &own) && GetFileIdentity(notePath.c_str(), &named) && own == named;
    }
};

WorkingFolder::WorkingFolder() = default;
WorkingFolder::~WorkingFolder() { Discard(); }

HRESULT WorkingFolder::Create(const std::string& destination, const std::string& source) {
    const HRESULT hr = CreateAt(destination, source);
    const std::string other = FAILED(hr) ? PathForAnyVolume(destination) : destination;
    return other == destination ? hr : CreateAt(other, source);
}

HRESULT WorkingFolder::CreateAt(const std::string& destination, const std::string& source) {
    Discard();
    const std::size_t nameStart =
        static_cast<std::size_t>(QvGetFileNamePtrA(destination.c_str()) - destination.c_str());
    const std::size_t stemEnd = ExtensionStart(destination);

    auto job = std::make_unique<Job>();
    job->source = SourceAt(source);
    job->destination = destination.substr(0, nameStart);
    QvCreateDirectory(job->destination.c_str(), nullptr);
    job->place = FollowedFolder(job->destination);
    job->wantedStem = job->stem = destination.substr(nameStart, stemEnd - nameStart);
    job->extension = destination.substr(stemEnd);
    job->before = FilesLike(job->destination, job->stem + ".*");
    if (const std::string numbered = job->NumberedBefore();
        !numbered.empty() && !job->MayTake(job->stem + job->extension)) {
        job->stem = numbered;
        job->before = FilesLike(job->destination, job->stem + ".*");
    }
    job->writtenStem = job->stem = job->ChooseStem({job->extension});
    job->before = FilesLike(job->destination, job->stem + ".*");
    job->OpenNote();
    job->WriteAll();
    HRESULT hr = job->MakeFolder(job->destination);
    if (SUCCEEDED(hr)) hr = job->TryName();
    // Writers need that, so the film is made elsewhere and copied when it is finished. Computers that were set up alike
    // would copy films of one path there at once, and one of them would get the other's.
    if (hr == S_FALSE && job->EndFolder())
        hr = job->MakeFolder(NotesFolder() + '.' + std::to_string(std::random_device()()));
    if (FAILED(hr)) {
        job->RemoveFolder();
        return hr;
    }
    job_ = std::move(job);
    return S_OK;
}

std::string WorkingFolder::Path() const { return job_->LastingFolder(); }

bool WorkingFolder::IsOnFatDisk() const { return job_ && IsFatDisk(job_->destination); }

std::string WorkingFolder::WritePath() const {
    const std::string name = job_->writtenStem + job_->extension, lasting = Path() + name;
    return lasting.size() < MAX_PATH ? lasting : job_->folder + name;  // which has room, as MakeFolder has seen
}

HRESULT WorkingFolder::Deliver(std::string* output) {
    output->clear();
    HRESULT hr = job_->Flush();
    if (FAILED(hr)) {
        Discard();
        return hr;
    }
    job_->Write('c', "");
    job_->FlushNote();
    job_->FollowDestination();  // only now: a slow disk takes a while for a film
    hr = job_->MoveOut(output);
    // Where it couldn't be copied to, there may never be room: hidden films would fill the home disk.
    if (FAILED(hr) && job_->IsBesideNotes()) job_->RemoveFolder();
    job_.reset();
    return hr;
}

void WorkingFolder::Discard() {
    if (job_) job_->RemoveFolder();
    job_.reset();
}

void RecoverWorkingFolders() {
    const std::string notes = NotesFolder();
    for (const Stamp& file : FilesLike(notes, std::string("*") + NoteExtension)) {
        WorkingFolder::Job job;
        job.notePath = notes + file.name;
        job.note.reset(
            CreateFile(job.notePath.c_str(), GENERIC_READ | GENERIC_WRITE, 0, nullptr, OPEN_EXISTING, 0, nullptr));
        if (!job.note || !job.IsNoteInPlace()) continue;
        if (!job.ReadAll()) {
            job.DropNote();
            continue;
        }
        job.FindDestination();
        if (!Exists(job.destination)) continue;  // an unmounted disk: it may come back
        if (job.isComplete && Exists(job.folder)) {
            if (job.IsOut())
                job.DropNote();
            else
                job.MoveOut(nullptr);
        } else {
            job.RemoveFolder();
        }
    }
}

bool IsFilmSince(std::int64_t moment, const std::string& path) {
    Outputs& outputs = AllOutputs();
    std::lock_guard guard(outputs.lock);
    return std::any_of(outputs.made.begin(), outputs.made.end(),
                       [&](const Output& output) { return output.finished >= moment && output.path == path; });
}
