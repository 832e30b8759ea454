#include "kernel/ui/file_properties.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "kernel/fileio/contract/row_reader.h"
#include "kernel/runtime/lang.h"
#include "kernel/runtime/path.h"
#include "kernel/runtime/postext.h"
#include "kernel/runtime/printf.h"
#include "kernel/ui/info_sheet.h"
#include "kernel/ui/ui_resources.h"
#include "platform/base/clock.h"
#include "platform/base/locale.h"
#include "platform/base/text.h"
#include "platform/controls/edit.h"
#include "platform/shell/file_info.h"

namespace {

constexpr int TextField = 1184;
constexpr DWORD PageBit = 1;
constexpr DWORD AudioStream = 1, VideoStream = 2, MidiStream = 4, SilentStream = 8;

/// How a file that was made to be repeated says so.
struct LoopRecord {
    DWORD flags;
    WORD rootNote;
    WORD reserved1;
    DWORD reserved2;
    DWORD beats;
    DWORD reserved3;
    float tempo;
};
static_assert(sizeof(LoopRecord) == 24);
constexpr DWORD LoopOneShot = 0x01, LoopHasRoot = 0x02, LoopMapped = 0x04, LoopOnDisk = 0x08, LoopMappedToo = 0x10;

std::string RootNote(const LoopRecord& loop) {
    constexpr const char* Names[] = {"C", "C#", "D", "D#", "E", "F", "F#", "G", "G#", "A", "A#", "B"};
    const int note = loop.rootNote & 0xFF;
    if (!(loop.flags & LoopHasRoot) || note == 0) return "None";
    if (note >= 128) return "Error";
    const bool isGermanB = note % 12 == 11 && EqualNoCase(Internationals().languageTag, "deu");
    return (isGermanB ? "H" : Names[note % 12]) + std::to_string(note / 12 - 1);
}

/// Files may say a rate of 0: then nobody knows how long they last.
std::string Duration(LONGLONG count, double rate, DWORD style) {
    if (!(rate > 0)) return {};
    char text[64]{};
    constexpr double PerSecond = 1e7;
    const _qvposfmt format{.type = 1};
    QvNanoTimeToTextEx(text, &format, std::llround(static_cast<double>(count) / rate * PerSecond), style);
    return text;
}

double TempoOf(const LoopRecord& loop, LONGLONG count, double rate) {
    return count > 0 && rate > 0 ? loop.beats / (static_cast<double>(count) / rate) * 60 : 0;
}

class Description {
public:
    explicit Description(const tPQVFILEPROPINFO& info);
    std::string Text() const { return text_; }

private:
    /// A label with its value, or a further value below it.
    void Line(const std::string& label, const std::string& value) { text_ += "\r\n" + label + value; }
    void More(const std::string& value) { Line("\t\t", value); }

    void AddFacts(const std::string& path);
    void AddDates(const std::string& path, bool isFolder);
    void AddAttributes(DWORD attributes);
    void AddStreams();
    void AddStream(LONG stream);
    void AddAudio(const std::string& title, LONGLONG count, double rate);
    void AddMidi(const std::string& title, LONGLONG count, double rate);
    void AddVideo(const std::string& title, LONGLONG count, double rate);
    void AddLoop(const std::string& title, LONGLONG count, double rate);
    void AddSummary();
    void AddPlugIn();

    ComPtr<IQvReadFile> file_;
    ComPtr<IQvSummaryInfo> summary_;
    LoopRecord loop_{};
    bool hasLoop_ = false;
    std::string text_;
};

Description::Description(const tPQVFILEPROPINFO& info) {
    std::string path = info.path ? info.path : "";
    file_ = ComPtr(info.file);
    if (!file_ && info.io && !path.empty()) info.io->OpenFile(ToWide(path).c_str(), file_.Out());
    if (file_) file_->GetSummary(summary_.Out());
    if (const auto loops = summary_.As<IQvZolvMetadata>()) hasLoop_ = loops->GetChunk(&loop_) == S_OK;
    if (path.empty() && file_) {
        WCHAR own[MAX_PATH]{};
        file_->GetPath(own, MAX_PATH);
        path = FromWide(own);
    }
    AddFacts(path);
    if (file_) {
        AddStreams();
        AddSummary();
        AddPlugIn();
    }
}

void Description::AddFacts(const std::string& path) {
    const std::string name = QvGetFileNamePtrA(path.c_str());
    text_ = "Name:\t\t" + ReadablePath(name);
    const DWORD attributes = GetFileAttributes(path.c_str());
    const bool isThere = attributes != INVALID_FILE_ATTRIBUTES;
    const bool isFolder = isThere && attributes & FILE_ATTRIBUTE_DIRECTORY;
    WCHAR type[MAX_PATH]{};
    SHFILEINFO shell{};
    if (file_) file_->GetInfoText(type, MAX_PATH, QVINFO_FORMATNAME);
    // Not every reader has a name for its format.
    if (!*type) SHGetFileInfo(path.c_str(), isThere ? attributes : 0, &shell, sizeof shell, SHGFI_TYPENAME);
    Line("Type:\t\t", *type ? FromWide(type) : shell.szTypeName);
    std::string folder = path.substr(0, path.size() - name.size());
    if (folder.ends_with('\\')) folder.pop_back();
    Line("Location:\t", ReadablePath(folder));
    if (!isThere) return;
    AddDates(path, isFolder);
    AddAttributes(attributes);
}

void Description::AddDates(const std::string& path, bool isFolder) {
    WIN32_FIND_DATA data{};
    const HANDLE find = FindFirstFile(path.c_str(), &data);
    if (find == INVALID_HANDLE_VALUE) return;
    FindClose(find);
    const auto add = [&](const char* label, const FILETIME& utc) {
        FILETIME local{};
        SYSTEMTIME time{};
        char date[80]{}, clock[80]{};
        FileTimeToLocalFileTime(&utc, &local);
        FileTimeToSystemTime(&local, &time);
        GetDateFormat(LOCALE_SYSTEM_DEFAULT, DATE_LONGDATE, &time, nullptr, date, sizeof date);
        GetTimeFormat(LOCALE_SYSTEM_DEFAULT, 0, &time, nullptr, clock, sizeof clock);
        Line(label, std::string(date) + ", " + clock);
    };
    if (!isFolder) {
        char size[64]{};
        QvGetByteSizeText(static_cast<LONGLONG>(data.nFileSizeHigh) << 32 | data.nFileSizeLow, size);
        Line("Size:\t\t", size);
    }
    add("Created:\t", data.ftCreationTime);
    if (isFolder) return;
    add("Modified:\t", data.ftLastWriteTime);
    add("Accessed:\t", data.ftLastAccessTime);
}

void Description::AddAttributes(DWORD attributes) {
    constexpr std::pair<DWORD, const char*> Names[] = {{FILE_ATTRIBUTE_READONLY, "\tRead-only"},
                                                       {FILE_ATTRIBUTE_HIDDEN, "\tHidden"},
                                                       {FILE_ATTRIBUTE_ARCHIVE, "\tArchive"},
                                                       {FILE_ATTRIBUTE_SYSTEM, "\tSystem"},
                                                       {FILE_ATTRIBUTE_DIRECTORY, "\tSubdirectory"}};
    std::string names = attributes ? "" : "\tNormal";
    for (const auto& [flag, name] : Names)
        if (attributes & flag) names += name;
    if (!names.empty()) Line("Attributes:", names);
}

void Description::AddStreams() {
    LONG count = 0;
    if (FAILED(file_->GetStreamCount(&count))) return;
    Line("Streams:\t", std::to_string(count));
    for (LONG stream = 0; stream < count; ++stream) AddStream(stream);
}

void Description::AddStream(LONG stream) {
    DWORD kind = 0;
    LONG number = 0;
    QVSTREAM_FORMAT_ENTRY entry{};
    if (FAILED(file_->GetStreamKind(stream, &kind, &number)) || FAILED(file_->GetStreamFormats(&entry, stream, 1)))
        return;
    // Plug-ins may write a whole record whatever they have said.
    std::vector<BYTE> format(std::max<std::size_t>(entry.formatBytes, sizeof(WAVEFORMATEX)));
    std::vector<BYTE> extra(std::max<std::size_t>(entry.extraBytes, sizeof(QVVIDEO_FORMAT_EXTRA)));
    entry.format = format.data();
    entry.formatCapacity = static_cast<DWORD>(format.size());
    entry.extra = extra.data();
    entry.extraCapacity = static_cast<DWORD>(extra.size());
    if (FAILED(file_->GetStreamFormats(&entry, stream, 1))) return;
    const double sampleRate = reinterpret_cast<const WAVEFORMATEX*>(format.data())->nSamplesPerSec;
    const double frameRate = reinterpret_cast<const QVVIDEO_FORMAT_EXTRA*>(extra.data())->frameRate;

    const std::string title = "Stream " + std::to_string(stream + 1) + ":\t";
    if (kind == AudioStream)
        AddAudio(title, entry.count, sampleRate);
    else if (kind == VideoStream)
        AddVideo(title, entry.count, frameRate);
    else if (kind == MidiStream)
        AddMidi(title, entry.count, sampleRate);
    else if (kind != SilentStream)
        Line(title, "Unknown or corrupt stream");

    for (const auto& [which, room] : {std::pair<LONG, LONG>{2, 128}, {1, 260}}) {
        WCHAR text[260]{};
        if (SUCCEEDED(file_->GetStreamText(text, room, stream, which)) && *text) More(FromWide(text));
    }
}

void Description::AddLoop(const std::string& title, LONGLONG count, double rate) {
    Line(title, "Loop");
    More(Formatted("%d beats at %.1f BPM", loop_.beats, TempoOf(loop_, count, rate)));
    More("Root note: " + RootNote(loop_));
}

void Description::AddAudio(const std::string& title, LONGLONG count, double rate) {
    const DWORD flags = loop_.flags;
    const std::string duration = Duration(count, rate, 3);
    const bool isMapped = flags & (LoopMapped | LoopMappedToo);
    const bool isOneShot = !hasLoop_ || (flags & LoopOneShot && !(flags & LoopMappedToo)) ||
                           (flags & LoopOnDisk && !(flags & LoopMapped)) || (!isMapped && loop_.beats == 0);
    if (isOneShot) {
        Line(title, hasLoop_ ? "Audio: One-Shot" : "Audio");
        if (!duration.empty()) More(duration + " at unknown BPM");
    } else if (isMapped) {
        Line(title, "Audio: Beatmapped");
        More(Formatted("%s at %.1f BPM", duration.c_str(), static_cast<double>(loop_.tempo)));
        More("Root note: " + RootNote(loop_));
    } else {
        AddLoop(title + "Audio: ", count, rate);
    }
}

void Description::AddMidi(const std::string& title, LONGLONG count, double rate) {
    const bool isLoop = hasLoop_ && (loop_.flags & LoopMapped || loop_.beats) && !(loop_.flags & LoopOneShot);
    if (!isLoop) {
        LONGLONG duration = 0;
        file_->GetDuration(&duration);
        Line(title, hasLoop_ && loop_.flags & LoopOneShot ? "MIDI: One-Shot" : "MIDI");
        More(Duration(duration, 1e7, 3) + " at unknown BPM");
    } else if (loop_.flags & LoopMapped && loop_.flags & LoopOnDisk) {
        Line(title, "MIDI: Beatmapped");
        More(Formatted("%s at %.1f BPM", Duration(count, rate, 3).c_str(), static_cast<double>(loop_.tempo)));
        More("Root note: " + RootNote(loop_));
    } else {
        AddLoop(title + "MIDI: ", count, rate);
    }
}

void Description::AddVideo(const std::string& title, LONGLONG count, double rate) {
    if (!(rate > 0)) {
        Line(title, "Still");
        return;
    }
    Line(title, "Video");
    More(Formatted("$.3f fps", rate));
    More(Duration(count, rate, 2));
}

void Description::AddSummary() {
    ComPtr<IStream> rows;
    if (!summary_ || FAILED(summary_->GetTextItems(rows.Out()))) return;
    bool isFirst = true;
    for (const TextRow& row : ReadTextRows(rows.Get())) {
        Line(isFirst ? "Summary:\t" : "\t\t", FromWide(row.text));
        isFirst = false;
    }
}

void Description::AddPlugIn() {
    ComPtr<IQvReadFileClass> reader;
    WCHAR name[MAX_PATH]{};
    if (SUCCEEDED(file_->GetClass(reader.Out())) && reader &&
        SUCCEEDED(reader->GetStrings(nullptr, 0, nullptr, 0, name, MAX_PATH)))
        Line("Plug-In:\t", FromWide(name));
}

UINT pageDialog = 0;

}  // namespace

std::string FilePropertiesText(const tPQVFILEPROPINFO& info) { return Description(info).Text(); }

int QvFileProperties(HWND owner, const tPQVFILEPROPINFO* given, unsigned long size) {
    if (!given) return 0;
    tPQVFILEPROPINFO info{};
    std::memcpy(&info, given, std::min<std::size_t>(size, sizeof info));
    if (!pageDialog) pageDialog = info.dialog ? info.dialog : QVFILEPROP_DIALOG;
    if (info.pages && !(info.pages & PageBit)) return 0;
    const auto fill = [&info](HWND page) {
        SendDlgItemMessage(page, TextField, WM_SETFONT, reinterpret_cast<WPARAM>(QvGetUIFont(QVFONT_FIXED)), FALSE);
        SetDlgItemText(page, TextField, FilePropertiesText(info).c_str());
        PostMessage(GetDlgItem(page, TextField), EM_SETSEL, 0, 0);  // the focus selects it all
    };
    RunInfoSheet(owner, info.title ? info.title : "", {{.dialog = pageDialog, .fill = fill}}, pageDialog);
    return 0;
}
