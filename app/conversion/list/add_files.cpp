#include "app/conversion/list/add_files.h"

#include <algorithm>
#include <atomic>
#include <deque>
#include <optional>

#include "app/background.h"
#include "app/conversion/errors.h"
#include "app/conversion/job/file_stamp.h"
#include "app/conversion/job/finished_films.h"
#include "app/conversion/list/media_names.h"
#include "app/conversion/list/open_list.h"
#include "app/conversion/list/pool_items.h"
#include "app/conversion/list/queue.h"
#include "app/conversion/script/script_file.h"
#include "app/preferences.h"
#include "app/program_texts.h"
#include "kernel/runtime/errors.h"
#include "kernel/runtime/path.h"
#include "platform/base/clock.h"
#include "platform/base/fault.h"
#include "platform/base/file.h"
#include "platform/base/text.h"

namespace {

/// How long the worker goes on before the window gets what is ready.
constexpr DWORD SliceTime = 250;
constexpr DWORD OpeningOperation = 4;

/// The folders on the way down to a file: a link back to one of them isn't followed.
struct Trail {
    FileIdentity folder;
    std::shared_ptr<const Trail> above;

    static bool Holds(const Trail* trail, const FileIdentity& folder) {
        for (; trail; trail = trail->above.get())
            if (trail->folder == folder) return true;
        return false;
    }
};

/// Windows games and programs keep a link "z:" in the home folder that leads up to the whole system.
std::shared_ptr<const Trail> TrailAbove(const std::string& path, const FileIdentity& named) {
    std::shared_ptr<const Trail> trail;
    FileIdentity folder;
    for (std::size_t end = path.find('\\'); end != std::string::npos; end = path.find('\\', end + 1)) {
        if (!GetFileIdentity(path.substr(0, end + 1).c_str(), &folder)) continue;
        if (folder == named) break;  // a link up is named itself: the folders around it are meant, too
        trail = std::make_shared<const Trail>(Trail{folder, trail});
    }
    return trail;
}

struct PendingPath {
    std::string path;
    std::shared_ptr<const Trail> trail;  ///< NULL for what the user named himself
    bool isBehindLink = false;
};

using Record = std::unique_ptr<MediaFileRecord>;

/// Those of files that nobody reads don't matter.
HRESULT CheckLength(const std::string& path) {
    if (!IsPathTooLong(path)) return S_OK;
    return IsNamedForReader(path) ? CONVERT_E_PATHTOOLONG : QV_E_UNSUPPORTED;
}

/// Desktops give the files of FTP servers and archives from start to end only.
bool IsReadForwardOnly(const std::string& path) {
    const UniqueFile file(
        CreateFile(path.c_str(), GENERIC_READ, FILE_SHARE_READ | FILE_SHARE_WRITE, nullptr, OPEN_EXISTING, 0, nullptr));
    return file && SeekFile(file.get(), 0, FILE_BEGIN) < 0;
}

/// Copies and recordings are written to all the time.
bool IsJustWritten(const std::string& path) {
    constexpr ULONGLONG Minute = 600'000'000;
    FILETIME time{};
    GetSystemTimeAsFileTime(&time);
    const ULONGLONG now = FileTimeValue(time), written = FileState::At(path).written.value;
    return std::max(now, written) - std::min(now, written) < Minute;  // servers have a clock of their own
}

HRESULT ScanFile(const std::string& path, Record* record) {
    if (IsAddress(path)) return CONVERT_E_READFORWARD;
    const std::string spelled = MediaCache_Spelling(path);
    if (const HRESULT hr = CheckLength(spelled); FAILED(hr)) return hr;
    HRESULT hr = MediaFile_Create(spelled, 0, 0, record);
    const bool isUnknown = hr == QV_E_UNSUPPORTED && IsNamedForReader(spelled);
    // While a server is away for a moment, no reader knows its films.
    if (isUnknown) hr = MediaFile_Create(spelled, 0, 0, record);
    if (SUCCEEDED(hr)) (*record)->details = Item_Describe(**record);
    if (FAILED(hr) && IsReadForwardOnly(spelled) && IsNamedForReader(spelled)) return CONVERT_E_READFORWARD;
    // The format is one that is read: more often a copy or a recording has broken off, or still goes on.
    if (isUnknown && hr == QV_E_UNSUPPORTED) hr = QV_E_FORMAT;
    return hr == QV_E_FORMAT && IsJustWritten(spelled) ? CONVERT_E_UNFINISHED : hr;
}

/// Whether only a film or song fails so. Disks of Windows and home folders have many other files that can't be opened.
bool IsOfFilm(HRESULT failure) {
    constexpr HRESULT OfAny[] = {QV_E_UNSUPPORTED, QV_E_FILETYPE, QV_E_OPEN, QV_E_NOTFOUND};
    return std::ranges::find(OfAny, failure) == std::end(OfAny);
}

/// Saved web pages, programs and albums are full of pictures that open as films. Only who names one himself means it.
bool IsPicture(MediaFileRecord& record) {
    const ItemDetails& details = *record.details;
    return details.hasVideo && !details.hasAudio && details.frameRate == 0 &&
           MediaFile_FindStream(record, MEDIASTREAM_VIDEO)->frameCount <= 1;
}

struct Failure {
    std::string path;
    HRESULT result;
};

std::atomic<int> openings = 0;

struct Opening {
    Opening() { ++openings; }
    ~Opening() { --openings; }
    Opening(const Opening&) = delete;
    Opening& operator=(const Opening&) = delete;
};

class AddFilesOperation final : public BgOp {
public:
    explicit AddFilesOperation(std::vector<std::string> paths) {
        flags = BGOP_COUNTED;
        statusText = TEXT_OPENING;
        errorContext = OpeningOperation;
        for (std::string& name : paths) pending_.push_back({std::move(name), nullptr});
    }

    HRESULT Run(int phase) override { return phase == 0 ? Scan() : Enter(); }
    std::string Subject() const override {
        return failed_.size() > 1 ? FormatProgramText("$u files", static_cast<DWORD>(failed_.size())) : BgOp::Subject();
    }

private:
    HRESULT Scan() {
        const DWORD start = GetTickCount();
        while (!pending_.empty() && GetTickCount() - start < SliceTime) {
            if (IsCancelled()) return QV_E_CANCELLED;
            const PendingPath next = std::move(pending_.front());
            pending_.pop_front();
            ComeTo(next.path);
            const DWORD attributes = GetFileAttributes(next.path.c_str());
            if (attributes == INVALID_FILE_ATTRIBUTES && next.trail && GetLastError() != ERROR_FILE_NOT_FOUND)
                FailToAsk(next.path);
            else if (attributes != INVALID_FILE_ATTRIBUTES && attributes & FILE_ATTRIBUTE_DIRECTORY)
                ScanFolder(next);
            else
                Open(next);
        }
        return pending_.empty() ? S_OK : BGOP_AGAIN;
    }

    void Open(const PendingPath& file) {
        Record record;
        // A plug-in that crashes over one file leaves the others alone.
        const HRESULT hr = guarded("Open file", [&] { return ScanFile(file.path, &record); });
        // The folder for results may lie in the one that is still being read while its first films are converted.
        if (SUCCEEDED(hr) && file.trail && (IsPicture(*record) || IsFinishedSince(start_, record->path))) return;
        if (SUCCEEDED(hr))
            ready_.push_back(std::move(record));
        else if (!file.trail && Script_IsScriptFile(file.path.c_str()))
            scripts_.push_back(file.path);
        else if (!file.trail || IsOfFilm(hr) || IsNamedLikeMedia(file.path))
            Fail(file.path, hr);
    }

    /// Neither missing rights nor a disk that fails have a code of their own.
    void Fail(const std::string& path, HRESULT hr) {
        if (hr == E_FAIL) hr = QV_E_READ;
        if (hr == QV_E_OPEN) hr = Convert_OpenFailure(path);
        failed_.push_back({path, hr});
    }

    /// A disk that is gone for a moment gives no answer about what it has just listed. Anything but a film may be a
    /// folder full of them: the one around is named in place of all that was in it.
    void FailToAsk(const std::string& path) {
        const DWORD error = GetLastError();
        const std::string around = path.substr(0, path.rfind('\\'));
        const bool isNamed = IsNamedLikeMedia(path) || Exists(around);
        const std::string& failed = isNamed ? path : around;
        if (std::ranges::find(failed_, failed, &Failure::path) == failed_.end())
            Fail(failed, QvErrorHandler_TranslateWin32Error(error));
    }

    /// Disks of Windows have links such as "My Music" to folders beside them, whose films would all be added twice.
    /// Links are followed last, and only to what hasn't been read.
    void ScanFolder(const PendingPath& folder) {
        if (folder.trail && !folder.isBehindLink &&
            GetFileAttributes(folder.path.c_str()) & FILE_ATTRIBUTE_REPARSE_POINT) {
            pending_.push_back({folder.path, folder.trail, true});
            return;
        }
        FileIdentity identity;
        if (!GetFileIdentity(folder.path.c_str(), &identity)) return FailToAsk(folder.path);
        if (Trail::Holds(folder.trail.get(), identity)) return;
        if (folder.isBehindLink && std::find(read_.begin(), read_.end(), identity) != read_.end()) return;
        read_.push_back(identity);
        const auto trail = std::make_shared<const Trail>(
            Trail{identity, folder.trail ? folder.trail : TrailAbove(folder.path, identity)});
        const auto names = NamesInFolder(folder.path);
        if (!names) {
            Fail(folder.path, QvErrorHandler_TranslateWin32Error(GetLastError()));
            return;
        }
        const std::string prefix = folder.path + (folder.path.ends_with('\\') ? "" : "\\");
        std::vector<PendingPath> found;
        for (const std::string& name : *names)
            if (!name.starts_with('.') && !IsKeptByDisk(name))
                found.push_back({prefix + name, trail, folder.isBehindLink});
        pending_.insert(pending_.begin(), found.begin(), found.end());
    }

    /// On the window's thread, which alone changes the list.
    HRESULT Enter() {
        HRESULT hr = S_OK;
        for (Record& record : ready_)
            if (SUCCEEDED(hr)) hr = EnterRecord(std::move(record));
        if (!ready_.empty()) NoteChange(CHANGE_FILES);
        ready_.clear();
        for (const std::string& script : std::exchange(scripts_, {})) OpenList_OfferScript(script);
        if (FAILED(hr) || result == BGOP_AGAIN) return hr;
        opening_.reset();  // the box about failures may stay for long
        if (result == QV_E_CANCELLED) return result;
        for (const Failure& failure : failed_) {
            const std::string line =
                FormatProgramText(ProgramText(TEXT_CANTOPENFILE), ReadablePath(failure.path).c_str()) + ' ' +
                Convert_ErrorText(failure.result);
            QvErrorHandler_DetailsAddString(failed_.size() > 1 ? CONVERT_E_SEVERALFILES : failure.result, "%s",
                                            line.c_str());
            details += line + "\r\n";
            ComeTo(failure.path);
        }
        return result;
    }

    static HRESULT EnterRecord(Record record) {
        std::lock_guard guard(ListLock());
        MediaCache& cache = MediaCache_Get();
        if (MediaFileRecord* const known = MediaCache_Find(record->path)) return RenewRecord(*known, std::move(record));
        if (preferences.maximumFiles != -1 && cache.size() >= static_cast<std::size_t>(preferences.maximumFiles))
            return QV_E_TOOMANYFILES;
        MediaFileRecord* added = nullptr;
        if (const HRESULT hr = MediaCache_AddFile(std::move(record), &added); FAILED(hr)) return hr;
        Queue_Join(*added);
        MediaCache_AddRefRecord(*added);
        return S_OK;
    }

    /// The next memory card has films of the same path: they aren't complete because the last ones were, though the row
    /// may show them already. And who adds a file again that failed wants it tried again.
    static HRESULT RenewRecord(MediaFileRecord& known, Record record) {
        const FileState found{record->details->size, {record->details->modified}};
        const HRESULT hr = MediaCache_RefreshFile(std::move(record));
        if (FAILED(hr)) return hr;
        ConversionItem* const item = MediaPool_FindItem(&known);
        if (item && (item->status != ItemStatus::Complete || item->convertedState != found)) Queue_ResetItem(*item);
        return S_OK;
    }

    const std::int64_t start_ = MonotonicNanoseconds();
    std::deque<PendingPath> pending_;
    std::vector<FileIdentity> read_;  ///< folders
    std::vector<Record> ready_;
    std::vector<std::string> scripts_;
    std::vector<Failure> failed_;
    std::optional<Opening> opening_{std::in_place};
};

}  // namespace

void AddFilesInBackground(std::vector<std::string> paths) { BgOp_Enqueue(new AddFilesOperation(std::move(paths))); }

bool AreFilesOpening() { return openings != 0; }
