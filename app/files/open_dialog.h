#pragma once

#include "platform/window/window.h"

struct QVFILE_DLG_PARAMS {
    LPCSTR title;
    DWORD kinds;       ///< not read
    DWORD flags;       ///< bit 0: several files
    DWORD room;        ///< of the path buffer, when several may come; else MAX_PATH
    DWORD fileOffset;  ///< out: of the first file's name
    DWORD reserved[2];
    void* contextHelp;    ///< not read
    LPCSTR extension;     ///< whose filter comes first; NULL for the last one used
    DWORD showsAllMedia;  ///< when there is no extension
};

/// What the caller keeps about the file type; the dialog doesn't read it.
struct QVFILETYPEINFO;

constexpr DWORD QVFILEDLG_SEVERAL = 1;

/// 0 when the user has chosen: one path, or the folder and the names, each ended by NUL, and an empty text.
extern "C" LONG Project_FileOpenDlg(HWND owner, LPSTR paths, QVFILE_DLG_PARAMS* parameters, QVFILETYPEINFO* type);

/// From 1; 0 when no filter has the extension.
DWORD FilterIndexForExtension(LPCSTR extension, LPCSTR filter);
