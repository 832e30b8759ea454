#pragma once

#include <string>
#include <vector>

#include "app/program.h"

// Whatever the user hands the program as paths: what each of them is, and how it is opened.

enum class PathKind {
    Unclassified = 0,  ///< a file that nobody has opened yet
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

struct OpenEntry {
    std::string path;
    PathKind kind = PathKind::Unclassified;
    DWORD_PTR cookie = 0;
    DWORD flags = 0;
};
using OpenList = std::vector<OpenEntry>;

/// A script goes to the front, and only one is taken.
void OpenList_AddPath(OpenList& list, const std::string& path, DWORD flags = 0, DWORD_PTR cookie = 0,
                      PathKind kind = PathKind::Unclassified);
/// What can be told of a path without opening it.
PathKind OpenList_ClassifyPath(const std::string& path);
/// Drops what nobody opens. `kinds` gets a bit for each kind that was met; files that nobody has opened yet may be
/// media.
void OpenList_FilterByKind(OpenList& list, bool allowScripts, DWORD* kinds, bool allowUnknown);
/// Than a script.
bool OpenList_HasMore(const OpenList& list);
/// A script is offered. All else goes to the background worker, which names what can't be opened. S_FALSE for an empty
/// list.
HRESULT OpenList_OpenAll(const OpenList& list);
HRESULT OpenList_OpenPath(const std::string& path);  ///< for whoever has only one
/// A script among the paths: whoever shows the current one hears of it by CHANGE_SCRIPTFOUND, takes it and opens it. Of
/// several the first is meant. For the window's thread.
void OpenList_OfferScript(const std::string& path);
std::string OpenList_TakeScript();
/// Offers to register modules that can do that themselves, and takes them out of the list.
void OpenList_RegisterPlugInDlls(OpenList& list, HWND owner);
