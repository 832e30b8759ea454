#include "app/files/open_info.h"

#include <algorithm>

#include "app/conversion/list/media_file.h"
#include "app/conversion/script/script_file.h"
#include "app/program_texts.h"
#include "kernel/audio/format_text.h"
#include "kernel/image/pixeltype.h"
#include "kernel/runtime/errors.h"
#include "kernel/runtime/path.h"
#include "platform/base/text.h"
#include "platform/shell/file_info.h"
#include "platform/window/dialog.h"

namespace {

/// With an ellipsis where there is no room for all of it.
void Put(HWND panel, int control, std::string text) {
    const HWND field = GetDlgItem(panel, control);
    RECT area{};
    GetClientRect(field, &area);
    const HDC dc = GetDC(field);
    const HGDIOBJ font = SelectObject(dc, reinterpret_cast<HGDIOBJ>(SendMessage(field, WM_GETFONT, 0, 0)));
    QvCalcStringEllipsis(dc, text.data(), static_cast<LONG>(text.size()) + 1, area.right);
    SelectObject(dc, font);
    ReleaseDC(field, dc);
    SetWindowText(field, text.c_str());
}

/// As its reader calls it, or else as the list of files will.
std::string TypeText(MediaFileRecord& record) {
    ComPtr<IQvReadFile> reader;
    WCHAR text[MAX_PATH]{};
    if (SUCCEEDED(MediaFile_GetReader(record, &reader))) reader->GetInfoText(text, MAX_PATH, QVINFO_FORMATNAME);
    if (*text) return FromWide(text);
    SHFILEINFO facts{};
    SHGetFileInfo(record.path.c_str(), 0, &facts, sizeof facts, SHGFI_TYPENAME);
    return facts.szTypeName;
}

/// Of streams that their reader has no words for.
std::string FormatText(const MediaStreamEntry& stream, DWORD kind) {
    char text[128]{};
    if (kind == MEDIASTREAM_AUDIO)
        QvAudio_GetAttribsText(&stream.audioFormat, text, sizeof text);
    else
        QvVideo_GetAttribsText(&stream.VideoHeader(), text, sizeof text);
    return text;
}

/// The first stream of a kind, and how long it is.
void ShowStream(HWND panel, MediaFileRecord& record, DWORD kind, int formatText, int lengthText) {
    const MediaStreamEntry* const stream = MediaFile_FindStream(record, kind);
    if (!stream) return;
    if (stream->flags & MEDIASTREAM_FAILED) {
        Put(panel, formatText, ProgramText(TEXT_NOATTRIBUTES));
        return;
    }
    std::string format = MediaStream_GetAttributesText(record, *stream);
    if (format.empty()) format = FormatText(*stream, kind);
    std::string length = LengthText(stream->duration);
    if (kind == MEDIASTREAM_VIDEO) {
        const double rate = stream->videoExtra.frameRate;
        if (rate == 0)
            length = ProgramText(TEXT_STILL);
        else
            format += FormatProgramText("$, $.3f fps", rate);
    }
    Put(panel, formatText, format);
    Put(panel, lengthText, length);
}

/// Only what is called like a script is looked into: there may be thousands of names.
bool HoldsScript(const std::string& folder, const std::vector<std::string>& names) {
    return std::ranges::any_of(names, [&](const std::string& name) {
        return EqualNoCase(name.substr(ExtensionStart(name)), ".tvs") && Script_IsScriptFile((folder + name).c_str());
    });
}

}  // namespace

std::vector<std::string> MultiSel_GetNames(const std::string& text) {
    if (!text.starts_with('"')) return {text};
    std::vector<std::string> names;
    for (std::size_t start = 0; start != std::string::npos;) {
        const std::size_t end = text.find('"', start + 1);
        names.push_back(text.substr(start + 1, end - start - 1));
        start = end == std::string::npos ? end : text.find('"', end + 1);
    }
    return names;
}

UINT PathKind_DescriptionId(PathKind kind) {
    switch (kind) {
        case PathKind::Script:
            return TEXT_SCRIPTFILE;
        case PathKind::DraggedPlugIn:
        case PathKind::DraggedPackage:
            return TEXT_SELFREGISTERING;
        case PathKind::SecondScript:
            return TEXT_EDITLIST;
        case PathKind::EditorProject:
            return TEXT_EDITORPROJECT;
        case PathKind::PeakFile:
            return TEXT_PEAKFILE;
        case PathKind::SideFile:
            return TEXT_SIDEFILE;
        case PathKind::AudioProxy:
            return TEXT_AUDIOPROXY;
        default:
            return TEXT_UNKNOWNFILE;
    }
}

void OpenInfo_Clear(HWND panel) {
    for (const int control : {OPENINFO_FILETYPE, OPENINFO_STREAMS, OPENINFO_AUDIO, OPENINFO_AUDIOLENGTH, OPENINFO_VIDEO,
                              OPENINFO_VIDEOLENGTH})
        Put(panel, control, "");
}

void OpenInfo_Show(HWND panel, const std::string& folder, const std::string& text) {
    const std::vector<std::string> names = MultiSel_GetNames(text);
    if (folder.empty() || names.front().empty()) return;
    const std::string prefix = folder + (folder.ends_with('\\') ? "" : "\\"), path = prefix + names.front();
    PathKind kind = OpenList_ClassifyPath(path);
    std::unique_ptr<MediaFileRecord> record;
    if (kind == PathKind::Unclassified && SUCCEEDED(MediaFile_Create(path, 0, 0, &record))) {
        Put(panel, OPENINFO_FILETYPE, TypeText(*record));
        Put(panel, OPENINFO_STREAMS, std::to_string(record->streams.size()));
        ShowStream(panel, *record, MEDIASTREAM_AUDIO, OPENINFO_AUDIO, OPENINFO_AUDIOLENGTH);
        ShowStream(panel, *record, MEDIASTREAM_VIDEO, OPENINFO_VIDEO, OPENINFO_VIDEOLENGTH);
    } else {
        if (kind == PathKind::Unclassified && Script_IsScriptFile(path.c_str())) kind = PathKind::Script;
        Put(panel, OPENINFO_FILETYPE, ProgramText(PathKind_DescriptionId(kind)));
    }
    if (const HWND control = GetDlgItem(panel, OPENINFO_SCRIPT))
        EnableWindow(control, kind == PathKind::Script || HoldsScript(prefix, names));
    QvErrorHandler_DetailsInit();
}
