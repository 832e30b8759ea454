#pragma once

#include "platform/base/file.h"

// Paths, file names, folders and disks. The separators are '\' and ':'.

extern "C" {
LPSTR QvGetFileNamePtrA(LPCSTR path);
LPWSTR QvGetFileNamePtrW(LPCWSTR path);
/// The last '.' of the whole text. Give it the file-name part, or a folder's dot counts.
LPSTR QvGetFileNameExtensionPtrA(LPCSTR name);
LPWSTR QvGetFileNameExtensionPtrW(LPCWSTR name);
LONG QvGetPathNameFromFilePath(LPCSTR path, LPSTR out, LONG size);
LONG QvGetRootPathFromFilePath(LPCSTR path, LPSTR out, LONG size);
LONG QvGetModulePath(HMODULE module, LPSTR out, LONG size);
BOOL QvQualifyPath(LPCSTR name, LPSTR out, LONG size);
LONG QvAddSlashToPathName(LPSTR path, LONG size);
LONG QvAddExtensionToPathName(LPSTR path, LONG size, LPCSTR extension);
BOOL QvValidateFileName(LPSTR name, BOOL fix);
BOOL QvIsMatchWildCard(LPCSTR pattern, LPCSTR name);
LPSTR QvGetFileNamePtrRelative(LPCSTR reference, LPCSTR path);
HRESULT QvGetBasePathRelative(LPCSTR reference, LPCSTR path, LPSTR out, LONG size);
HRESULT QvReplaceBasePathRelative(LPCSTR path, LPCSTR oldBase, LPCSTR newBase, LPSTR out, LONG size);
LONG QvStringReplaceChars(LPSTR text, char from, char to);
LONG QvStripWhiteSpace(LPSTR text);
LPSTR QvPrepareName(LPCSTR text, LPSTR out, LONG size);

BOOL QvDoesFileExist(LPCSTR path);
DWORD QvDosGetDateTime(LPCSTR path);
void QvGetDateTime(DWORD* out);
BOOL QvCreateDirectory(LPCSTR path, SECURITY_ATTRIBUTES* security);
HRESULT QvDeleteDirectory(LPCSTR folder, LPCSTR pattern, BOOL recurse);
HRESULT QvCreateTempFileAndName(LPCSTR prefix, LPCSTR suffix, LPSTR out, LONG size);
DWORD QvGetDiskFreeSpace(LPCSTR path, DWORD unit);
DWORD QvGetDiskTotalSpace(LPCSTR path, DWORD unit);

LONG QvGetByteSizeText(LONGLONG size, LPSTR out);
LONG QvGetByteSizeText2(LONGLONG size, LPSTR out);
BOOL QvCalcStringEllipsis(HDC dc, LPSTR text, LONG size, LONG width);
BOOL QvCalcStringEllipsisFromEnd(HDC dc, LPSTR text, LONG size, LONG width);
BOOL QvBeep(LONG kind);
BOOL QvSetEditCtrlFont(HWND dialog, HFONT font);
BOOL QvSetDlgFont(HWND dialog, HFONT font);
}

/// With a backslash at its end; empty for a name alone.
inline std::string FolderPart(const std::string& path) {
    return path.substr(0, static_cast<std::size_t>(QvGetFileNamePtrA(path.c_str()) - path.c_str()));
}

/// Where the extension of a path begins, or its end.
inline std::size_t ExtensionStart(const std::string& path) {
    return static_cast<std::size_t>(QvGetFileNameExtensionPtrA(QvGetFileNamePtrA(path.c_str())) - path.c_str());
}
