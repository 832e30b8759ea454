#include "kernel/runtime/path.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <string>
#include <string_view>

#include "kernel/runtime/errors.h"
#include "kernel/runtime/printf.h"
#include "platform/base/clock.h"
#include "platform/base/memory.h"
#include "platform/base/module.h"
#include "platform/base/system.h"
#include "platform/base/text.h"
#include "platform/window/window.h"

namespace {

// Separators are ASCII, and in UTF-8 no byte of a longer character looks like one: bytes can be searched.

bool IsSeparator(char c) { return c == '\\' || c == ':'; }

/// Copies a text only when it fits; its length in any case.
LONG CopyWhole(std::string_view text, LPSTR out, LONG size) {
    if (size > 0 && text.size() < static_cast<std::size_t>(size)) {
        std::copy(text.begin(), text.end(), out);
        out[text.size()] = 0;
    }
    return static_cast<LONG>(text.size());
}

/// E_FAIL when the text had to be cut.
HRESULT CopyCut(const std::string& text, LPSTR out, LONG size) {
    lstrcpyn(out, text.c_str(), size);
    return text.size() < static_cast<std::size_t>(std::max<LONG>(size, 0)) ? S_OK : E_FAIL;
}

bool IsSpaceAt(const char* text, int* length) { return *text && IsSpaceCharacter(DecodeCharacter(text, length)); }

bool HasSpace(const char* text) {
    for (int length = 0; *text; text += length)
        if (IsSpaceAt(text, &length)) return true;
    return false;
}

std::size_t LengthWithoutTrailingSpace(const char* text) {
    std::size_t end = 0;
    int length = 0;
    for (std::size_t i = 0; text[i]; i += static_cast<std::size_t>(length))
        if (!IsSpaceAt(text + i, &length)) end = i + static_cast<std::size_t>(length);
    return end;
}

template <typename Character, typename IsSpace>
const Character* FindExtension(const Character* text, IsSpace isSpace) {
    const Character* dot = nullptr;
    const Character* p = text;
    for (; *p; ++p)
        if (*p == '.') dot = p;
    return dot && !isSpace(dot) ? dot : p;
}

std::string_view RootOf(std::string_view path) {
    std::size_t end = path.find('\\');
    if (end == std::string_view::npos) return {};
    if (path.starts_with("\\\\")) {
        const std::size_t server = path.find('\\', 2);
        end = server == std::string_view::npos ? server : path.find('\\', server + 1);
        if (end == std::string_view::npos) return {};
    }
    return path.substr(0, end + 1);
}

HRESULT DeleteContents(const std::string& folder, LPCSTR pattern, BOOL recurse) {
    HRESULT result = S_OK;
    WIN32_FIND_DATA entry;
    const HANDLE find = FindFirstFile((folder + '\\' + pattern).c_str(), &entry);
    if (find == INVALID_HANDLE_VALUE) return S_OK;
    do {
        const std::string_view name = entry.cFileName;
        if (name == "." || name == "..") continue;
        const std::string path = folder + '\\' + entry.cFileName;
        const bool isLink = entry.dwFileAttributes & FILE_ATTRIBUTE_REPARSE_POINT;
        const bool isFolder = entry.dwFileAttributes & FILE_ATTRIBUTE_DIRECTORY;
        if (isFolder && !recurse) continue;
        if (isFolder && !isLink) {
            if (FAILED(DeleteContents(path, pattern, recurse))) result = E_FAIL;
        }
        if (!isLink) SetFileAttributes(path.c_str(), FILE_ATTRIBUTE_NORMAL);
        // A link to a folder goes, what it leads to stays.
        if (!(isFolder ? RemoveDirectory(path.c_str()) : DeleteFile(path.c_str()))) result = E_FAIL;
    } while (FindNextFile(find, &entry));
    FindClose(find);
    return result;
}

DWORD SpaceInUnits(LPCSTR path, DWORD unit, bool total) {
    if (RootOf(path).empty()) return 0;
    const std::string folder(path, static_cast<std::size_t>(QvGetFileNamePtrA(path) - path));
    ULONGLONG freeBytes = 0, totalBytes = 0;
    if (!GetDiskFreeSpaceEx(folder.c_str(), &freeBytes, &totalBytes, nullptr))
        return std::string_view(path).starts_with("\\\\") ? 0xFFFFFFFF : 0;
    ULONGLONG value = total ? totalBytes : freeBytes;
    if (unit) value /= unit;
    return static_cast<DWORD>(std::min<ULONGLONG>(value, 0xFFFFFFFF));
}

/// `units` are the texts behind bytes, KB, MB and GB. A megabyte has 1,024,000 bytes here.
LONG PutByteSize(LONGLONG size, LPSTR out, const char* const (&formats)[4]) {
    constexpr LONG Room = 64;
    if (size < 1024) return FormatText(out, Room, formats[0], static_cast<LONG>(size));
    if (size < 1024000) return FormatText(out, Room, formats[1], static_cast<double>(size) / 1024);
    if (size < 1024000000) return FormatText(out, Room, formats[2], static_cast<double>(size) / 1024000);
    return FormatText(out, Room, formats[3], static_cast<double>(size) / 1024000000);
}

LONG TextWidth(HDC dc, std::string_view text) {
    SIZE size{};
    GetTextExtentPoint32(dc, text.data(), static_cast<int>(text.size()), &size);
    return size.cx;
}

constexpr std::string_view Ellipsis = "...";

/// Keeps one end of the text and puts the ellipsis at the other.
BOOL Shorten(HDC dc, LPSTR text, LONG size, LONG width, bool keepStart) {
    width -= 2;
    std::string_view kept = text;
    if (TextWidth(dc, kept) <= width) return TRUE;
    const LONG dots = TextWidth(dc, Ellipsis);
    while (!kept.empty()) {
        if (keepStart) {
            kept = kept.substr(0, CutAtCharacter(kept, kept.size() - 1));
        } else {
            int length = 0;
            DecodeCharacter(kept.data(), &length);
            kept.remove_prefix(static_cast<std::size_t>(length));
        }
        if (TextWidth(dc, kept) + dots > width || static_cast<LONG>(kept.size() + Ellipsis.size()) >= size) continue;
        const std::string result = keepStart ? std::string(kept).append(Ellipsis) : std::string(Ellipsis).append(kept);
        lstrcpy(text, result.c_str());
        return TRUE;
    }
    return FALSE;
}

void SetChildFonts(HWND dialog, HFONT font, bool onlyFields) {
    for (HWND child = GetWindow(dialog, GW_CHILD); child; child = GetWindow(child, GW_HWNDNEXT)) {
        char className[50] = "";
        GetClassName(child, className, sizeof className);
        if (onlyFields && !EqualNoCase(className, "Edit") && !EqualNoCase(className, "ComboBox")) continue;
        SendMessage(child, WM_SETFONT, reinterpret_cast<WPARAM>(font), TRUE);
    }
}

}  // namespace

LPSTR QvGetFileNamePtrA(LPCSTR path) {
    LPCSTR name = path;
    for (; *path; ++path)
        if (IsSeparator(*path)) name = path + 1;
    return const_cast<LPSTR>(name);
}

LPWSTR QvGetFileNamePtrW(LPCWSTR path) {
    LPCWSTR name = path;
    for (; *path; ++path)
        if (*path == u'\\' || *path == u':') name = path + 1;
    return const_cast<LPWSTR>(name);
}

LPSTR QvGetFileNameExtensionPtrA(LPCSTR name) { return const_cast<LPSTR>(FindExtension(name, HasSpace)); }

LPWSTR QvGetFileNameExtensionPtrW(LPCWSTR name) {
    const auto hasSpace = [](LPCWSTR text) {
        for (; *text; ++text)
            if (IsSpaceCharacter(*text)) return true;
        return false;
    };
    return const_cast<LPWSTR>(FindExtension(name, hasSpace));
}

LONG QvGetPathNameFromFilePath(LPCSTR path, LPSTR out, LONG size) {
    if (!*path) return 0;
    const auto length = static_cast<std::size_t>(QvGetFileNamePtrA(path) - path);
    if (length == 0 && size > 0) *out = 0;
    return length == 0 ? 0 : CopyWhole({path, length}, out, size);
}

LONG QvGetRootPathFromFilePath(LPCSTR path, LPSTR out, LONG size) {
    if (size > 0) *out = 0;
    return CopyWhole(RootOf(path), out, size);
}

LONG QvGetModulePath(HMODULE module, LPSTR out, LONG size) {
    return QvGetPathNameFromFilePath(ModulePath(module).c_str(), out, size);
}

BOOL QvQualifyPath(LPCSTR name, LPSTR out, LONG size) {
    if (size <= 0) return FALSE;
    const DWORD length = GetFullPathName(name, static_cast<DWORD>(size), out, nullptr);
    return length > 0 && length < static_cast<DWORD>(size);
}

LONG QvAddSlashToPathName(LPSTR path, LONG size) {
    const LONG length = lstrlen(path);
    if (length == 0 || length >= size) return 0;
    if (path[length - 1] == '\\') return length;
    if (length + 2 > size) return 0;
    path[length] = '\\';
    path[length + 1] = 0;
    return length + 1;
}

LONG QvAddExtensionToPathName(LPSTR path, LONG size, LPCSTR extension) {
    const std::string wanted = std::string(".") + (*extension == '.' ? extension + 1 : extension);
    LPSTR old = QvGetFileNameExtensionPtrA(QvGetFileNamePtrA(path));
    if (!EqualNoCase(old, wanted)) lstrcpyn(old, wanted.c_str(), size - static_cast<LONG>(old - path));
    return lstrlen(path);
}

BOOL QvValidateFileName(LPSTR name, BOOL fix) {
    BOOL isValid = TRUE;
    while ((name = std::strpbrk(name, "\"*/:<>?\\|"))) {
        isValid = FALSE;
        if (!fix) break;
        *name++ = '_';
    }
    return isValid;
}

BOOL QvIsMatchWildCard(LPCSTR pattern, LPCSTR name) {
    if (std::strcmp(pattern, "*") == 0) return TRUE;
    int patternLength = 0, nameLength = 0;
    while (*name) {
        const char32_t wanted = DecodeCharacter(pattern, &patternLength);
        const char32_t given = DecodeCharacter(name, &nameLength);
        if (!*pattern) return *name == '.' && !name[1];
        if (*pattern == '*') {
            const char32_t next = DecodeCharacter(++pattern);
            while (*name && *name != '.' && DecodeCharacter(name, &nameLength) != next) name += nameLength;
            continue;
        }
        if (*pattern != '?' && wanted != given) return FALSE;
        pattern += patternLength;
        name += nameLength;
    }
    return !*pattern || *pattern == '*' || (*pattern == '.' && !pattern[1]);
}

LPSTR QvGetFileNamePtrRelative(LPCSTR reference, LPCSTR path) {
    LPCSTR r = reference + std::strlen(reference);
    LPCSTR p = path + std::strlen(path);
    while (p > path && r > reference) {
        LPCSTR previousR = CharPrev(reference, r);
        LPCSTR previousP = CharPrev(path, p);
        if (UpperCaseCharacter(DecodeCharacter(previousR)) != UpperCaseCharacter(DecodeCharacter(previousP))) break;
        r = previousR;
        p = previousP;
    }
    if (p > path) {
        p += std::strcspn(p, "\\");
        p += std::strspn(p, "\\");
    }
    return const_cast<LPSTR>(p);
}

HRESULT QvGetBasePathRelative(LPCSTR reference, LPCSTR path, LPSTR out, LONG size) {
    std::string base(path, static_cast<std::size_t>(QvGetFileNamePtrRelative(reference, path) - path));
    if (!base.empty() && base.back() != '\\') base += '\\';
    return CopyCut(base, out, size);
}

HRESULT QvReplaceBasePathRelative(LPCSTR path, LPCSTR oldBase, LPCSTR newBase, LPSTR out, LONG size) {
    if (size > 0) *out = 0;
    int pathLength = 0, baseLength = 0;
    for (; *oldBase; oldBase += baseLength, path += pathLength) {
        if (UpperCaseCharacter(DecodeCharacter(path, &pathLength)) !=
            UpperCaseCharacter(DecodeCharacter(oldBase, &baseLength)))
            return E_FAIL;
    }
    const std::string result = std::string(newBase) + path;
    return result.size() >= MAX_PATH ? E_FAIL : CopyCut(result, out, size);
}

LONG QvStringReplaceChars(LPSTR text, char from, char to) {
    const std::size_t length = std::strlen(text);
    std::replace(text, text + length, from, to);
    return static_cast<LONG>(length);
}

LONG QvStripWhiteSpace(LPSTR text) {
    const char* start = SkipSpace(text);
    const std::size_t length = LengthWithoutTrailingSpace(start);
    std::memmove(text, start, length);
    text[length] = 0;
    return static_cast<LONG>(length);
}

LPSTR QvPrepareName(LPCSTR text, LPSTR out, LONG size) {
    if (!text || size <= 0) return nullptr;
    lstrcpyn(out, SkipSpace(text), size);
    out[LengthWithoutTrailingSpace(out)] = 0;
    return *out ? out : nullptr;
}

BOOL QvDoesFileExist(LPCSTR path) {
    const UniqueFile file(CreateFile(path, GENERIC_READ, FILE_SHARE_READ | FILE_SHARE_WRITE, nullptr, OPEN_EXISTING,
                                     FILE_ATTRIBUTE_NORMAL, nullptr));
    return file || GetLastError() == ERROR_SHARING_VIOLATION;
}

DWORD QvDosGetDateTime(LPCSTR path) {
    const UniqueFile file(
        CreateFile(path, GENERIC_READ, FILE_SHARE_READ, nullptr, OPEN_EXISTING, FILE_ATTRIBUTE_NORMAL, nullptr));
    FILETIME written{}, local{};
    WORD date = 0, time = 0;
    if (!file || !GetFileTime(file.get(), nullptr, nullptr, &written) || !FileTimeToLocalFileTime(&written, &local) ||
        !FileTimeToDosDateTime(&local, &date, &time))
        return 0;
    return MAKELONG(date, time);
}

void QvGetDateTime(DWORD* out) {
    SYSTEMTIME now;
    GetLocalTime(&now);
    out[0] = now.wYear | static_cast<DWORD>(now.wDay) << 16 | static_cast<DWORD>(now.wMonth) << 24;
    out[1] = now.wMilliseconds / 10 | static_cast<DWORD>(now.wSecond) << 8 | static_cast<DWORD>(now.wMinute) << 16 |
             static_cast<DWORD>(now.wHour) << 24;
}

BOOL QvCreateDirectory(LPCSTR path, SECURITY_ATTRIBUTES* security) {
    const std::string_view whole = path;
    const std::string_view root = RootOf(whole);
    std::string made(root);
    if (root.size() <= 2 || !IsFolder(made)) return FALSE;
    for (std::size_t start = root.size(); start < whole.size();) {
        const std::size_t end = std::min(whole.find('\\', start), whole.size());
        made.append(whole, start, end - start);
        if (!IsFolder(made) && !CreateDirectory(made.c_str(), security)) return FALSE;
        made += '\\';
        start = end + 1;
    }
    return TRUE;
}

HRESULT QvDeleteDirectory(LPCSTR folder, LPCSTR pattern, BOOL recurse) {
    std::string path = folder;
    if (!IsFolder(path)) return QV_E_FILENAME;
    if (path.ends_with('\\')) path.pop_back();
    const HRESULT contents = GetFileAttributes(path.c_str()) & FILE_ATTRIBUTE_REPARSE_POINT
                                 ? S_OK
                                 : DeleteContents(path, pattern ? pattern : "*.*", recurse);
    return RemoveDirectory(path.c_str()) ? contents : E_FAIL;
}

HRESULT QvCreateTempFileAndName(LPCSTR prefix, LPCSTR suffix, LPSTR out, LONG size) {
    if (!out || (!prefix && !suffix) || size <= 0 || IsBadWritePtr(out, static_cast<std::size_t>(size)))
        return E_INVALIDARG;
    *out = 0;
    for (DWORD number = 1;; ++number) {
        const std::string name = (prefix ? prefix : "") + std::to_string(number) + (suffix ? suffix : "");
        if (name.size() >= static_cast<std::size_t>(size)) return E_INVALIDARG;
        const UniqueFile file(
            CreateFile(name.c_str(), GENERIC_WRITE, 0, nullptr, CREATE_NEW, FILE_ATTRIBUTE_NORMAL, nullptr));
        if (file) {
            lstrcpy(out, name.c_str());
            return S_OK;
        }
        const DWORD error = GetLastError();
        if (error == ERROR_FILE_EXISTS || error == ERROR_SHARING_VIOLATION) continue;
        const HRESULT hr = QvErrorHandler_TranslateWin32Error(error);
        return FAILED(hr) ? hr : E_FAIL;
    }
}

DWORD QvGetDiskFreeSpace(LPCSTR path, DWORD unit) { return SpaceInUnits(path, unit, false); }
DWORD QvGetDiskTotalSpace(LPCSTR path, DWORD unit) { return SpaceInUnits(path, unit, true); }

LONG QvGetByteSizeText(LONGLONG size, LPSTR out) {
    return PutByteSize(size, out, {"%d", "$.2fKB", "$.2fMB", "$.2fGB"});
}

LONG QvGetByteSizeText2(LONGLONG size, LPSTR out) {
    return PutByteSize(size, out, {"%d bytes", "$.2f KB", "$.2f MB", "$.2f GB"});
}

BOOL QvCalcStringEllipsis(HDC dc, LPSTR text, LONG size, LONG width) { return Shorten(dc, text, size, width, true); }

BOOL QvCalcStringEllipsisFromEnd(HDC dc, LPSTR text, LONG size, LONG width) {
    return Shorten(dc, text, size, width, false);
}

BOOL QvBeep(LONG kind) {
    static constexpr const char* Sounds[] = {"SystemDefault", "SystemExclamation", "SystemAsterisk", "SystemQuestion",
                                             "Quorvane_DoneProcessing"};
    return sndPlaySound(Sounds[kind >= 1 && kind <= 4 ? kind : 0], SND_ASYNC | SND_ALIAS);
}

BOOL QvSetEditCtrlFont(HWND dialog, HFONT font) {
    if (GetACP() == 1252) return FALSE;
    if (!font) font = static_cast<HFONT>(GetStockObject(DEFAULT_GUI_FONT));
    SetChildFonts(dialog, font, true);
    return TRUE;
}

BOOL QvSetDlgFont(HWND dialog, HFONT font) {
    if (!font && GetSystemMetrics(SM_DBCSENABLED)) {
        LOGFONT description{};
        SystemParametersInfo(SPI_GETICONTITLELOGFONT, sizeof description, &description, 0);
        const HDC dc = GetDC(dialog);
        const int tenPoints = MulDiv(10, GetDeviceCaps(dc, LOGPIXELSY), 72);
        ReleaseDC(dialog, dc);
        if (std::abs(description.lfHeight) > tenPoints) description.lfHeight = -tenPoints;
        font = CreateFontIndirect(&description);
    }
    if (!font) font = static_cast<HFONT>(GetStockObject(DEFAULT_GUI_FONT));
    SetChildFonts(dialog, font, false);
    return TRUE;
}
