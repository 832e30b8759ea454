#include "app/conversion/job/working_folder.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <random>
#include <string_view>
#include <vector>

#include "app/conversion/errors.h"
#include "app/conversion/job/destination.h"
#include "app/conversion/job/job_note.h"
#include "kernel/runtime/path.h"
#include "kernel/runtime/results.h"
#include "platform/base/followed_folder.h"
#include "platform/base/volume.h"

namespace {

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

/// Mounted cloud folders take a file from its start to its end only. Any other trouble shows when the film is written.
bool CanWriteFromStartAgain(HANDLE file) {
    DWORD written = 0;
    return !WriteFile(file, "film", 4, &written, nullptr) ||
           (SeekFile(file, 0, FILE_BEGIN) == 0 && WriteFile(file, "film", 4, &written, nullptr));
}

bool FlushFile(const std::string& path, DWORD access) {
    const UniqueFile file(
        CreateFile(path.c_str(), access, FILE_SHARE_READ | FILE_SHARE_WRITE, nullptr, OPEN_EXISTING, 0, nullptr));
    return file && FlushFileBuffers(file.get());
}

/// Folders of other names are never emptied, whatever a damaged note says.
constexpr std::string_view FolderEnding = ".TMP\\";

/// What the records of a note tell, by their letters.
enum class Fact : char {
    Source = 's',
    Destination = 'd',
    WantedStem = 'w',
    Extension = 'x',
    FileBefore = 'b',
    Folder = 'f',
    FolderIsMade = 'm',
    WrittenStem = 'n',
    IsComplete = 'c',
    SettledStem = 't',
};

std::string TextOf(const FileStamp& file) {
    return std::to_string(file.identity.device) + ' ' + std::to_string(file.identity.inode) + ' ' +
           std::to_string(file.state.size) + ' ' + std::to_string(file.state.written.value) + ' ' + file.name;
}

void AddStamp(std::vector<FileStamp>& files, const std::string& text) {
    unsigned long device = 0, inode = 0, written = 0;
    long size = 0;
    int length = 0;
    if (std::sscanf(text.c_str(), "%lu %lu %ld %lu%*c%n", &device, &inode, &size, &written, &length) == 4)
        files.push_back({text.substr(static_cast<std::size_t>(length)), {device, inode}, {size, {written}}});
}

}  // namespace

/// What this run does for a film, and the next one goes on with after a kill: all of it stands in the note.
struct WorkingFolder::Job {
    Destination destination;
    FollowedFolder place;       ///< the destination's folder, whatever it is called by now
    std::string folder;         ///< the working folder, with a backslash
    std::string writtenStem;    ///< under which the writer makes the film
    bool isMade = false;        ///< the folder is ours
    ULONGLONG folderInode = 0;  ///< it is known by that after a renaming
    bool isComplete = false;
    JobNote note;

    // ---- The note

    void Tell(Fact fact, const std::string& text) { note.Write(static_cast<char>(fact), text); }

    void BeginNote() {
        note.Create();
        Tell(Fact::Source, destination.source.path);
        Tell(Fact::Destination, destination.folder);
        Tell(Fact::WantedStem, destination.wantedStem);
        Tell(Fact::Extension, destination.extension);
        for (const FileStamp& file : destination.before) Tell(Fact::FileBefore, TextOf(file));
    }

    void Learn(Fact fact, const std::string& text) {
        switch (fact) {
            case Fact::Source:
                destination.source.path = text;
                break;
            case Fact::Destination:
                destination.folder = text;
                break;
            case Fact::WantedStem:
                destination.wantedStem = text;
                break;
            case Fact::Extension:
                destination.extension = text;
                break;
            case Fact::FileBefore:
                AddStamp(destination.before, text);
                break;
            case Fact::Folder:
                folder = text;
                break;
            case Fact::FolderIsMade:
                isMade = true;
                folderInode = std::strtoull(text.c_str(), nullptr, 10);
                break;
            case Fact::WrittenStem:
                writtenStem = destination.stem = text;
                break;
            case Fact::IsComplete:
                isComplete = true;
                break;
            case Fact::SettledStem:
                destination.stem = text;
                destination.isSettled = true;
                break;
        }
    }

    // ---- The folder

    /// Of the working folder, for writers: they open more files long after the first one.
    std::string LastingFolder() const {
        return IsBesideNotes() ? folder : place.LastingPath() + folder.substr(destination.folder.size());
    }

    /// The lasting path of the film, or the other one where only that has room.
    std::string WritePath() const {
        const std::string name = writtenStem + destination.extension, lasting = LastingFolder() + name;
        return IsPathTooLong(lasting) ? folder + name : lasting;
    }

    /// Where the destination's disk lets nobody write to a file a second time, as network places of desktops do, or
    /// only from start to end.
    bool IsBesideNotes() const { return folder.starts_with(JobNote::Folder()); }

    /// No two notes name the same folder: that of an earlier run may wait for a disk, or for a folder that was renamed.
    HRESULT MakeFolder(const std::string& parent) {
        for (int number = note.Number(); number < 100 * JobNote::MostJobs; number += JobNote::MostJobs) {
            folder = (parent + '.' + std::to_string(number)).append(FolderEnding);
            if (IsPathTooLong(WritePath())) return CONVERT_E_PATHTOOLONG;
            if (Exists(folder)) continue;
            Tell(Fact::Folder, folder);
            if (CreateDirectory(folder.c_str(), nullptr)) {
                isMade = true;
                FileIdentity made;
                if (GetFileIdentity(folder.c_str(), &made)) folderInode = made.inode;
                Tell(Fact::FolderIsMade, std::to_string(folderInode));
                note.Flush();
                return S_OK;
            }
            if (GetLastError() != ERROR_ALREADY_EXISTS) return FileFailure(QV_E_WRITE);
        }
        return QV_E_CREATE;
    }

    /// Volumes have rules of their own for names, and some change the letters: the film is found by those it gets.
    /// S_FALSE where a file can't be written to a second time, or not from its start.
    HRESULT TryName() {
        const std::string path = folder + writtenStem + destination.extension;
        UniqueFile made(CreateFile(path.c_str(), GENERIC_WRITE, 0, nullptr, CREATE_NEW, 0, nullptr));
        if (!made) return GetLastError() == ERROR_INVALID_NAME ? CONVERT_E_PATHTOOLONG : FileFailure(QV_E_CREATE);
        const bool goesBack = CanWriteFromStartAgain(made.get());
        made.reset();
        for (const FileStamp& file : FilesLike(folder, "*.*"))
            writtenStem = file.name.substr(0, ExtensionStart(file.name));
        Tell(Fact::WrittenStem, writtenStem);
        const std::string found = folder + writtenStem + destination.extension;
        const bool isWritable = goesBack && IsWritable(found);
        if (!DeleteFile(found.c_str())) return QV_E_CREATE;
        return isWritable ? S_OK : S_FALSE;
    }

    /// Whether it has gone, by whomever. A disk that gives no answer may still have it, and come back.
    bool EndFolder() const { return RemoveDirectory(folder.c_str()) || GetLastError() == ERROR_FILE_NOT_FOUND; }

    /// What can't be removed now is for the next start.
    void RemoveFolder() {
        FollowDestination();
        if (isMade && IsBesideNotes()) {
            const std::string film = writtenStem + destination.extension;
            DiscardHalfMoved((folder + film).c_str(), (destination.folder + film).c_str());
        }
        if (isMade)
            for (const FileStamp& file : FilesLike(folder, "*.*")) DiscardFile((folder + file.name).c_str());
        // Once it is gone, another job may make one of that name at once. A disk that was pulled may seem to remove it.
        const bool isGone = folder.empty() || (EndFolder() && (!isMade || place.Flush()));
        if (isMade && !isGone)
            note.Leave();
        else
            note.Drop();
    }

    // ---- A destination that was renamed

    /// Since the job began.
    void FollowDestination() {
        const std::string now = place.Path();
        if (!now.empty() && now != destination.folder) MoveTo(now);
    }

    /// Since an earlier run began the job: it is looked for beside its old place.
    void FindDestination() {
        const std::size_t parentEnd = LastNameStart(destination.folder);
        if (!folderInode || !parentEnd || Exists(folder)) return;
        const std::string name = folder.substr(LastNameStart(folder));
        for (const std::string& sibling : FoldersIn(destination.folder.substr(0, parentEnd))) {
            FileIdentity found;
            if (GetFileIdentity((sibling + name).c_str(), &found) && found.inode == folderInode) return MoveTo(sibling);
        }
    }

    void MoveTo(const std::string& now) {
        if (!folder.empty() && !IsBesideNotes()) folder.replace(0, LastNameStart(folder), now);
        destination.folder = now;
        Tell(Fact::Destination, now);
        Tell(Fact::Folder, folder);
    }

    // ---- The finished film

    HRESULT Flush() const {
        const std::string lasting = LastingFolder();
        const std::vector<FileStamp> files = FilesLike(lasting, "*.*");
        if (files.empty()) return QV_E_WRITE;
        for (const FileStamp& file : files)
            if (!FlushFile(lasting + file.name, GENERIC_READ | GENERIC_WRITE)) return FileFailure(QV_E_WRITE);
        return S_OK;
    }

    /// What the names of the finished files have behind the stem: that of the film first, then what lies beside it.
    std::vector<std::string> Endings() const {
        std::vector<std::string> endings;
        for (const FileStamp& file : FilesLike(folder, "*.*"))
            if (file.name.starts_with(writtenStem)) endings.push_back(file.name.substr(writtenStem.size()));
        std::ranges::stable_partition(endings, [&](const auto& ending) { return ending == destination.extension; });
        return endings;
    }

    /// FAT may name a film at both places when the power fails while it comes out. Whoever deleted one of them would
    /// free the other's contents, so the hidden one stays.
    bool IsOut() const {
        return std::ranges::any_of(Endings(), [&](const std::string& ending) {
            const std::optional<FileStamp> made = FileAt(folder, writtenStem + ending);
            const std::optional<FileStamp> out = FileAt(destination.folder, destination.stem + ending);
            return made && out && made->state == out->state;
        });
    }

    void SettleStem() {
        Tell(Fact::SettledStem, destination.stem);
        note.Flush();
    }

    /// False, with the last error set to the true reason.
    bool TakePlace(const std::string& ending) const {
        const std::string from = folder + writtenStem + ending, to = destination.Path(ending);
        if (MoveFile(from.c_str(), to.c_str())) return true;
        const DWORD error = GetLastError();
        if (Exists(to) && destination.MayTake(destination.stem + ending))
            return ReplaceFileWith(to.c_str(), from.c_str()) != FALSE;
        SetLastError(error);
        return false;
    }

    /// On a shared folder nobody can replace the old film while another computer plays it: then the new one, and what
    /// follows it, gets a number. A whole class may be after the same one.
    HRESULT TakePlaceOrNumber(const std::string& ending, const std::vector<std::string>& endings) {
        constexpr int MostRivals = 40;
        HRESULT failure = S_OK;
        for (int rivals = 0; rivals < MostRivals; ++rivals) {
            if (TakePlace(ending)) return S_OK;
            failure = FileFailure(QV_E_WRITE);
            const bool isTaken = failure != QV_E_DISKFULL && Exists(destination.Path(ending));
            if (ending != destination.extension || !isTaken) return failure;
            destination.TakeFreeNumber(endings);
            SettleStem();
        }
        return failure;
    }

    HRESULT MoveOut(std::string* output) {
        if (!Exists(folder)) return QV_E_WRITE;  // the next start looks for it
        const std::vector<std::string> endings = Endings();
        destination.ChooseStemFor(endings);
        const auto isThere = [&](const std::string& ending) { return Exists(destination.Path(ending)); };
        if (destination.stem != writtenStem || std::ranges::any_of(endings, isThere)) SettleStem();
        bool isOnDisk = true;
        for (const std::string& ending : endings) {
            if (const HRESULT hr = TakePlaceOrNumber(ending, endings); FAILED(hr)) return hr;
            // The note's disk may be quicker than this one, and without a note nobody finds a film that went back. On
            // FAT the folder must not go first: its end reaches the disk at once, and the film's new name much later.
            isOnDisk &= FlushFile(destination.Path(ending), GENERIC_READ);
            NoteFinished(destination.folder, destination.stem + ending, destination.source);
            if (output && output->empty()) *output = destination.Path(ending);
        }
        destination.RemoveOldTexts(endings);
        // A stick that is pulled now would keep the empty folder for good.
        if (EndFolder() && isOnDisk && place.Flush()) note.Drop();
        return endings.empty() ? QV_E_WRITE : S_OK;  // a disk that has just gone seems to hold no film
    }
};

WorkingFolder::WorkingFolder() = default;
WorkingFolder::~WorkingFolder() { Discard(); }

HRESULT WorkingFolder::Create(const std::string& destination, const std::string& source) {
    const HRESULT hr = CreateAt(destination, source);
    const std::string other = FAILED(hr) ? PathForAnyVolume(destination) : destination;
    return other == destination ? hr : CreateAt(other, source);
}

HRESULT WorkingFolder::CreateAt(const std::string& path, const std::string& source) {
    Discard();
    const auto nameStart = static_cast<std::size_t>(QvGetFileNamePtrA(path.c_str()) - path.c_str());
    const std::size_t stemEnd = ExtensionStart(path);

    auto job = std::make_unique<Job>();
    Destination& destination = job->destination;
    destination.source = {source, FileState::At(source)};
    destination.folder = path.substr(0, nameStart);
    destination.wantedStem = path.substr(nameStart, stemEnd - nameStart);
    destination.extension = path.substr(stemEnd);
    QvCreateDirectory(destination.folder.c_str(), nullptr);
    job->place = FollowedFolder(destination.folder);
    destination.ChooseStem();
    job->writtenStem = destination.stem;
    job->BeginNote();
    HRESULT hr = job->MakeFolder(destination.folder);
    if (SUCCEEDED(hr)) hr = job->TryName();
    // Writers need that, so the film is made elsewhere and copied when it is finished. Computers that were set up alike
    // would copy films of one path there at once, and one of them would get the other's.
    if (hr == S_FALSE && job->EndFolder())
        hr = job->MakeFolder(JobNote::Folder() + '.' + std::to_string(std::random_device()()));
    if (FAILED(hr)) {
        job->RemoveFolder();
        return hr;
    }
    job_ = std::move(job);
    return S_OK;
}

std::string WorkingFolder::Path() const { return job_->LastingFolder(); }

bool WorkingFolder::IsOnFatDisk() const { return job_ && IsFatDisk(job_->destination.folder); }

std::string WorkingFolder::WritePath() const { return job_->WritePath(); }

HRESULT WorkingFolder::Deliver(std::string* output) {
    output->clear();
    HRESULT hr = job_->Flush();
    if (FAILED(hr)) {
        Discard();
        return hr;
    }
    job_->Tell(Fact::IsComplete, "");
    job_->note.Flush();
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
    for (const std::string& path : JobNote::Paths()) {
        WorkingFolder::Job job;
        if (!job.note.Open(path)) continue;
        for (const auto& [letter, text] : job.note.Read()) job.Learn(static_cast<Fact>(letter), text);
        if (!job.folder.ends_with(FolderEnding) || job.destination.folder.empty()) {
            job.note.Drop();
            continue;
        }
        job.FindDestination();
        if (!Exists(job.destination.folder)) continue;  // an unmounted disk: it may come back
        if (!job.isComplete || !Exists(job.folder))
            job.RemoveFolder();
        else if (job.IsOut())
            job.note.Drop();
        else
            job.MoveOut(nullptr);
    }
}
