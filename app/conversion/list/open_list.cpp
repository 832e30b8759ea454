#include "app/conversion/list/open_list.h"

#include <algorithm>

#include "app/conversion/list/add_files.h"
#include "app/conversion/script/installed_effects.h"
#include "app/conversion/script/script_file.h"
#include "app/program_texts.h"
#include "kernel/runtime/path.h"
#include "kernel/runtime/registry.h"
#include "kernel/ui/msgbox.h"
#include "platform/base/file.h"
#include "platform/base/text.h"
#include "platform/window/dialog.h"

namespace {

/// Whatever letters follow.
struct KnownExtension {
    std::string_view begin;
    PathKind kind;
};
constexpr KnownExtension KnownExtensions[] = {
    {".qvk", PathKind::PeakFile},
    {".qvl", PathKind::SideFile},
    {".qvap", PathKind::AudioProxy},
    {".crd", PathKind::EditorProject},
};
std::string foundScript;

constexpr const char* ModuleExtensions[] = {".so", ".dll", ".ax", ".ocx"};

/// What lies beside films and belongs to them: whoever names all files of a folder doesn't mean these.
bool IsCompanion(PathKind kind) {
    return kind == PathKind::PeakFile || kind == PathKind::SideFile || kind == PathKind::AudioProxy;
}

/// Whatever else has such a name is a file like any other.
bool IsModule(const std::string& path) {
    const std::string extension = path.substr(ExtensionStart(path));
    return std::any_of(std::begin(ModuleExtensions), std::end(ModuleExtensions),
                       [&](const char* known) { return EqualNoCase(extension, known); }) &&
           QvSelfRegister_IsSupported(path.c_str()) != E_FAIL;
}

/// What is registered now is there at once, also for the files that are added with it.
void FollowRegistration(HWND owner) {
    PlugInList_Free();
    const HRESULT hr = program.fileIO->Initialize(0);
    NoteChange(0, SCRIPTCHANGE_FORMATS | SCRIPTCHANGE_NAMES);
    if (hr == S_FALSE)
        QvMsgBox(owner, MB_OK | MB_ICONINFORMATION,
                 "Formats that were replaced or removed stay as they are until you start %s again.", PROGRAM_NAME);
}

void OfferRegistration(const std::string& path, HWND owner) {
    const HRESULT supported = QvSelfRegister_IsSupported(path.c_str());
    const std::string name = ReadablePath(path);
    if (supported == E_NOTIMPL) QvMsgBox(owner, MB_OK | MB_ICONINFORMATION, ProgramText(TEXT_NOPLUGIN), name.c_str());
    if (FAILED(supported)) return;
    const LONG answer = QvMsgBox(owner, MB_YESNOCANCEL | MB_ICONQUESTION, ProgramText(TEXT_OFFERREGISTRATION),
                                 name.c_str(), PROGRAM_NAME);
    if (answer == IDCANCEL) return;
    const bool unregister = answer == IDNO;
    const HRESULT hr = QvSelfRegister_Register(path.c_str(), unregister);
    if (FAILED(hr))
        QvMsgBox(owner, MB_OK | MB_ICONINFORMATION,
                 ProgramText(unregister ? TEXT_UNREGISTERFAILED : TEXT_REGISTERFAILED), name.c_str(), hr);
    else
        FollowRegistration(owner);
}

}  // namespace

PathKind OpenList_ClassifyPath(const std::string& path) {
    if (IsFolder(path)) return PathKind::Folder;
    const std::string extension = path.substr(ExtensionStart(path));
    for (const KnownExtension& known : KnownExtensions)
        if (EqualNoCase(extension.substr(0, known.begin.size()), known.begin)) return known.kind;
    // Others are known by their content once no plug-in could open them.
    if (EqualNoCase(extension, ".tvs") && Script_IsScriptFile(path.c_str())) return PathKind::Script;
    return IsModule(path) ? PathKind::SelfRegistering : PathKind::Unclassified;
}

void OpenList_AddPath(OpenList& list, const std::string& path, DWORD flags, DWORD_PTR cookie, PathKind kind) {
    if (kind == PathKind::Unclassified) kind = OpenList_ClassifyPath(path);
    const OpenEntry entry{path, kind, cookie, flags};
    if (kind != PathKind::Script)
        list.push_back(entry);
    else if (list.empty() || list.front().kind != PathKind::Script)
        list.insert(list.begin(), entry);
}

void OpenList_FilterByKind(OpenList& list, bool allowScripts, DWORD* kinds, bool allowUnknown) {
    *kinds = 0;
    std::erase_if(list, [&](const OpenEntry& entry) {
        const PathKind kind = entry.kind == PathKind::Unclassified ? PathKind::Media : entry.kind;
        *kinds |= 1u << (static_cast<int>(kind) - 1);
        if (kind == PathKind::Unknown) return !allowUnknown;
        return (kind == PathKind::Script || kind == PathKind::SecondScript) && !allowScripts;
    });
}

bool OpenList_HasMore(const OpenList& list) {
    return std::ranges::any_of(list, [](const OpenEntry& entry) { return entry.kind != PathKind::Script; });
}

HRESULT OpenList_OpenAll(const OpenList& list) {
    if (list.empty()) return S_FALSE;
    const bool hasMore = !std::ranges::all_of(list, IsCompanion, &OpenEntry::kind);
    std::vector<std::string> paths;
    for (const OpenEntry& entry : list) {
        if (entry.kind == PathKind::Script)
            OpenList_OfferScript(entry.path);
        else if (!hasMore || !IsCompanion(entry.kind))
            paths.push_back(entry.path);
    }
    if (!paths.empty()) AddFilesInBackground(std::move(paths));
    return S_OK;
}

void OpenList_OfferScript(const std::string& path) {
    if (foundScript.empty()) foundScript = path;
    NoteChange(CHANGE_SCRIPTFOUND);
}

std::string OpenList_TakeScript() { return std::exchange(foundScript, {}); }

HRESULT OpenList_OpenPath(const std::string& path) {
    OpenList list;
    OpenList_AddPath(list, path);
    return OpenList_OpenAll(list);
}

void OpenList_RegisterPlugInDlls(OpenList& list, HWND owner) {
    std::erase_if(list, [&](const OpenEntry& entry) {
        if (entry.kind != PathKind::SelfRegistering) return false;
        OfferRegistration(entry.path, owner);
        return true;
    });
}
