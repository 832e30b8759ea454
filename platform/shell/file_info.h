#pragma once

#include "platform/base/file.h"
#include "platform/screen/image_list.h"

// How the desktop names and shows files of each type. By the name alone: no file is touched.

constexpr UINT SHGFI_SMALLICON = 0x00001;
constexpr UINT SHGFI_OPENICON = 0x00002;  ///< of folders
constexpr UINT SHGFI_USEFILEATTRIBUTES = 0x00010;
constexpr UINT SHGFI_TYPENAME = 0x00400;
constexpr UINT SHGFI_SYSICONINDEX = 0x04000;

struct SHFILEINFO {
    HICON hIcon;
    int iIcon;
    DWORD dwAttributes;
    char szDisplayName[260];
    char szTypeName[80];  ///< empty for types that the desktop doesn't know
};

/// With SHGFI_SYSICONINDEX the answer is the system's image list, else whether it went well. Whether a path is a
/// folder is up to `attributes`.
DWORD_PTR SHGetFileInfo(LPCSTR path, DWORD attributes, SHFILEINFO* information, UINT size, UINT flags);

/// The small icons, shared by everybody and never destroyed. More come as further types are asked for.
HIMAGELIST SystemImageList();
