#include "app/shell/effects/help.h"

#include "app/program.h"
#include "app/program_texts.h"
#include "kernel/runtime/lang_windows.h"
#include "kernel/runtime/path.h"
#include "kernel/runtime/registry.h"
#include "kernel/ui/help_files.h"
#include "kernel/ui/msgbox.h"
#include "platform/base/text.h"
#include "platform/com/com.h"

namespace {

std::string ClassKey(REFCLSID clsid) {
    WCHAR text[40]{};
    StringFromGUID2(clsid, text, std::size(text));
    return "CLSID\\" + FromWide(text);
}

bool HasFolder(const std::string& path) { return path.find_first_of("\\/:") != std::string::npos; }

}  // namespace

std::string FxHelp_Folder(REFCLSID clsid) {
    const std::string key = ClassKey(clsid);
    std::string folder = LoadText(HKEY_CLASSES_ROOT, key + "\\HelpDir", "");
    if (folder.empty()) folder = FolderPart(LoadText(HKEY_CLASSES_ROOT, key + "\\InprocServer32", ""));
    if (!folder.empty() && !folder.ends_with('\\')) folder += '\\';
    return folder;
}

void FxHelp_Show(HWND owner, const FxPages& pages) {
    const FxPageInfo* const page = pages.Shown();
    if (!page) return;
    const std::string folder = FxHelp_Folder(page->classId);
    if (SUCCEEDED(pages.ShowHelp(ToWide(folder).c_str()))) return;
    if (!page->information.pszHelpFile) {
        const std::string title = page->information.pszTitle ? FromWide(page->information.pszTitle) : "";
        QvMsgBoxId(program.language, owner, MB_ICONEXCLAMATION, TEXT_NOPLUGINHELP, title.c_str());
        return;
    }
    std::string file = FromWide(page->information.pszHelpFile);
    if (!HasFolder(file)) file = folder + file;
    if (file.ends_with(".chm"))
        QvHelp_ContextHelp(QVHELP_HTMLHELP, program.frame, 0, HH_DISPLAY_TOPIC, file.c_str());
    else
        QvHelp_ContextHelp(QVHELP_WINHELP, program.frame, page->information.dwHelpContext, HELP_CONTEXT, file.c_str());
}
