#pragma once

#include <string>
#include <vector>

#include "app/program.h"

// Whatever the user hands the program as paths, what each of them is, and how it is opened.

enum class PathKind {
    Unclassified = 0,
    Unknown = 1,
    Media = 2,  ///< with neither sound nor pictures
    Audio = 3,
    Video = 4,
    AudioVideo = 5,
    Script = 6,
    SelfRegistering = 7,
    DraggedPlugIn = 8,
    DraggedPackage = 9,
    SecondScript = 10,
    Folder = 15,
    EditorProject = 17,
    PeakFile = 18,
    SideFile = 19,
    AudioProxy = 20,
};
constexpr bool IsMedia(PathKind kind) { return kind >= PathKind::Media && kind <= PathKind::AudioVideo; }

struct OpenEntry {
    std::string path;
    PathKind kind = PathKind::Unclassified;
    DWORD_PTR cookie = 0;
    HRESULT result = S_OK;  ///< of the classification; 0x8004E00C for what must not be opened
    DWORD flags = 0;
    DWORD streams = 0;
    LONGLONG start = 0;
    LONGLONG length = -1;
    LONG streamCount = 0;
    DWORD streamKinds = 0;
};
using OpenList = std::vector<OpenEntry>;

HRESULT OpenList_AddPath(OpenList& list, const std::string& path, DWORD flags = 0, DWORD_PTR cookie = 0,
                         PathKind kind = PathKind::Unclassified);
/// Drops what nobody opens; the mask has a bit for each kind that was met.
void OpenList_FilterByKind(OpenList& list, bool allowScripts, DWORD* kinds, bool allowUnknown);
/// Media files go to the background worker, which opens and scans each of them once.
HRESULT OpenList_OpenAll(OpenList& list, bool background, bool addMedia);
HRESULT OpenList_OpenPath(const std::string& path, DWORD flags = 0, DWORD_PTR cookie = 0);
void OpenList_RegisterPlugInDlls(OpenList& list, HWND owner);

bool TempDir_IsWritable(const std::string& folder);
/// The folder itself, the program's own or the system's for temporary files.
std::string TempDir_FindWritable(const std::string& folder);
