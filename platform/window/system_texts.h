#pragma once

#include <string>
#include <string_view>

#include "platform/base/types.h"

// Internal to the window side: what the layer itself says, in the language of the program.

enum class SystemText {
    Ok,
    Cancel,
    Abort,
    Retry,
    Ignore,
    Yes,
    No,
    Error,

    Restore,
    Move,
    Size,
    Minimise,
    Maximise,
    Close,

    Undo,  ///< these with their keys
    Cut,
    Copy,
    Paste,
    Delete,
    SelectAll,

    Apply,
    Back,
    Next,
    Finish,

    Open,
    Save,
    SaveAs,
    Folder,
    FolderUp,
    FileName,
    FileTypes,
    SaveAsType,
    ReplaceFile,  ///< "%s": its name
    NoSuchFile,
    NoSuchFolder,
    PathTooLong,
    MakeFolder,  ///< "%s": its path
    ChooseFolder,
    Help,

    TrashFile,   ///< "%s": its name, also in those that follow
    TrashFiles,  ///< "%s": how many
    DeleteForGood,
    CantDelete,
    CantCopy,
    CantMove,
    CantRename,
    Copying,

    Count
};

LPCSTR TextOf(SystemText text);
/// With a name or a path of the program in its place, as people read it.
std::string TextOf(SystemText text, std::string_view path);
