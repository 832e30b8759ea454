#include "kernel/ui/help_files.h"

#include <array>
#include <string>

#include "kernel/runtime/kernel_state.h"
#include "kernel/runtime/path.h"
#include "kernel/runtime/registry.h"
#include "platform/base/module.h"
#include "platform/base/text.h"
#include "platform/controls/toolbar.h"

namespace {

constexpr std::array<const char*, 2> Extensions{".hlp", ".chm"};
std::array<std::string, Extensions.size()> usualFiles;

bool IsKind(int kind) { return kind == QVHELP_WINHELP || kind == QVHELP_HTMLHELP; }

std::string WithHelpExtension(std::string path, int kind) {
    if (!IsKind(kind)) return path;
    path.resize(ExtensionStart(path));
    return path + Extensions[static_cast<std::size_t>(kind)];
}

/// The book in the user's language, then one in a variety of it. Empty without one.
std::string FindTranslation(const std::string& path) {
    char abbreviation[16]{};
    QvLang_GetLangAbbrev(KernelLanguage(), abbreviation, sizeof abbreviation);
    if (!*abbreviation || EqualNoCase(abbreviation, "enu")) return {};
    const std::string base = path.substr(0, ExtensionStart(path)), extension = path.substr(base.size());
    if (const std::string exact = base + abbreviation + extension; !HelpBook(exact).empty()) return exact;

    const std::string pattern = base + std::string(abbreviation, 2) + '*';
    WIN32_FIND_DATA data;
    const HANDLE find = FindFirstFile(pattern.c_str(), &data);
    if (find == INVALID_HANDLE_VALUE) return {};
    std::string found;
    do {
        const std::string candidate = FolderPart(path) + data.cFileName + extension;
        if (!HelpBook(candidate).empty()) found = candidate;
    } while (found.empty() && FindNextFile(find, &data));
    FindClose(find);
    return found;
}

std::string FileOrUsual(int kind, LPCSTR file) {
    if (file) return file;
    return IsKind(kind) ? usualFiles[static_cast<std::size_t>(kind)] : std::string();
}

DWORD FindInTable(const DWORD* table, int controlId) {
    for (; table[0]; table += 2)
        if (table[0] == static_cast<DWORD>(controlId)) return table[1];
    return 0;
}

}  // namespace

BOOL QvHelp_CreateSharedHelpFilePath(int kind, HINSTANCE module, LPSTR out, int size) {
    const std::string folder = SharedInformation(SHARED_HELPFOLDER);
    if (folder.empty() || !IsFolder(folder)) return FALSE;
    const std::string path = WithHelpExtension(folder + '\\' + QvGetFileNamePtrA(ModulePath(module).c_str()), kind);
    const std::string translation = FindTranslation(path);
    lstrcpyn(out, (translation.empty() ? path : translation).c_str(), size);
    return TRUE;
}

int QvHelp_CreateHelpFilePath(int kind, HINSTANCE module, LPSTR out, int size) {
    const std::string path = WithHelpExtension(ModulePath(module), kind), translation = FindTranslation(path);
    lstrcpyn(out, (translation.empty() ? path : translation).c_str(), size);
    return !translation.empty();
}

int QvHelp_CreateHelpFilePathEX(int kind, HINSTANCE module, LPSTR out, int size) {
    return QvHelp_CreateSharedHelpFilePath(kind, module, out, size) ||
           QvHelp_CreateHelpFilePath(kind, module, out, size);
}

void QvHelp_SetHelpFilePath(int kind, LPCSTR path) {
    if (IsKind(kind)) usualFiles[static_cast<std::size_t>(kind)] = path ? path : "";
}

void QvHelp_GetHelpFilePath(int kind, LPSTR out, int max) {
    if (IsKind(kind)) lstrcpyn(out, usualFiles[static_cast<std::size_t>(kind)].c_str(), max);
}

LRESULT QvHelp_ContextHelp(int kind, HWND window, DWORD_PTR data, UINT command, LPCSTR file) {
    const std::string path = FileOrUsual(kind, file);
    if (path.empty()) return 0;
    if (kind == QVHELP_HTMLHELP) return HtmlHelp(GetDesktopWindow(), path.c_str(), command, data);
    if (kind != QVHELP_WINHELP || (command == HELP_QUIT && HelpBook(path).empty())) return 0;
    return WinHelp(window, path.c_str(), command, data);
}

LRESULT QvHelp_ContextPopupHelp(int kind, HWND window, DWORD helpId, int controlId, const DWORD* table, LPCSTR file) {
    const std::string path = FileOrUsual(kind, file);
    if (path.empty() || !IsKind(kind)) return 0;
    if (kind == QVHELP_WINHELP && !table) return WinHelp(window, path.c_str(), HELP_QUIT, 0);
    if (!table || controlId == 0 || controlId == -1) return 0;
    if (const DWORD found = FindInTable(table, controlId)) helpId = found;
    if (!helpId) return 0;
    if (kind == QVHELP_WINHELP) return WinHelp(window, path.c_str(), HELP_CONTEXTPOPUP, helpId);
    const HH_POPUP text{.cbStruct = sizeof text, .idString = helpId};
    const BOOL isShown = HtmlHelp(window, path.c_str(), HH_DISPLAY_TEXT_POPUP, reinterpret_cast<DWORD_PTR>(&text));
    SetFocus(window);
    return isShown;
}

BOOL QvHelp_HitTestToolbar(HWND toolbar, HELPINFO* help) {
    POINT point = help->MousePos;
    ScreenToClient(toolbar, &point);
    const auto count = static_cast<WPARAM>(SendMessage(toolbar, TB_BUTTONCOUNT, 0, 0));
    for (WPARAM index = 0; index < count; ++index) {
        RECT place{};
        SendMessage(toolbar, TB_GETITEMRECT, index, &place);
        if (!PtInRect(&place, point)) continue;
        TBBUTTON button{};
        SendMessage(toolbar, TB_GETBUTTON, index, &button);
        if (!button.idCommand) return FALSE;
        help->iCtrlId = button.idCommand;
        return TRUE;
    }
    return FALSE;
}
