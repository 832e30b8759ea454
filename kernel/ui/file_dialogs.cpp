#include "kernel/ui/file_dialogs.h"

#include <cstring>
#include <string>

#include "kernel/runtime/kernel_state.h"
#include "kernel/runtime/path.h"
#include "kernel/runtime/printf.h"
#include "kernel/runtime/results.h"
#include "kernel/runtime/strings.h"
#include "kernel/ui/help_files.h"
#include "kernel/ui/msgbox.h"
#include "kernel/ui/window_tools.h"
#include "platform/base/module.h"
#include "platform/base/text.h"
#include "platform/shell/file_dialog.h"
#include "platform/shell/folder_dialog.h"

namespace {

constexpr UINT InvalidPathText = 4257;
constexpr UINT UnknownSpaceText = 4258;
constexpr UINT SpaceText = 4259;
constexpr DWORD TenthOfMegabyte = 102'400;
constexpr LONG TextRoom = 64;

constexpr unsigned long OpenFlags =
    OFN_ENABLESIZING | OFN_EXPLORER | OFN_FILEMUSTEXIST | OFN_ENABLEHOOK | OFN_HIDEREADONLY;
constexpr unsigned long WriteFlags = OFN_EXPLORER | OFN_ENABLEHOOK | OFN_HIDEREADONLY | OFN_OVERWRITEPROMPT;
constexpr int TypeLabel = 1089, TypeList = 1136;

/// What the side panel of a file dialog knows.
struct FileDialogContext {
    unsigned long helpId;
    LPCSTR helpFile;
    bool showsTypes;
};

INT_PTR FileDialogHook(HWND panel, UINT message, WPARAM, LPARAM lParam) {
    const HWND dialog = GetParent(panel);
    if (message == WM_INITDIALOG) {
        constexpr int TypeRow[] = {TypeLabel, TypeList};
        const LPARAM given = reinterpret_cast<const OPENFILENAME*>(lParam)->lCustData;
        SetWindowLong(panel, DWL_USER, given);
        if (!reinterpret_cast<const FileDialogContext*>(given)->showsTypes)
            QvDlgShowControls(dialog, TypeRow, 2, FALSE);
        return 1;
    }
    const auto* const context = reinterpret_cast<const FileDialogContext*>(GetWindowLong(panel, DWL_USER));
    if (!context) return 0;
    const UINT notice = message == WM_NOTIFY ? reinterpret_cast<const OFNOTIFY*>(lParam)->hdr.code : 0;
    if (notice == CDN_INITDONE) QvWndCenter(dialog, nullptr, nullptr, QVCENTER_PARENT | QVCENTER_ONETHIRD);
    if (notice == CDN_HELP) QvHelp_ContextHelp(QVHELP_WINHELP, panel, context->helpId, HELP_CONTEXT, context->helpFile);
    if (message == WM_DESTROY) QvHelp_ContextHelp(QVHELP_WINHELP, panel, 0, HELP_QUIT, context->helpFile);
    return 0;
}

void RefusePath(HWND dialog, LPCSTR path) {
    QvMsgBox(dialog, MB_ICONSTOP, KernelText(InvalidPathText), ReadablePath(path).c_str());
}

int WidthOf(HDC dc, const std::string& text) {
    SIZE size{};
    return GetTextExtentPoint32(dc, text.c_str(), static_cast<int>(text.size()), &size) ? size.cx : -1;
}

std::size_t NextSeparator(const std::string& path, std::size_t from) { return path.find_first_of("\\/", from); }

bool IsWanted(IQvFioInstallWizard& wizard, _FioWizardContext_ context) {
    switch (context) {
        case FIOWIZARD_FIRSTTIME:
            return wizard.IsFirstTime();
        case FIOWIZARD_ONCE:
            return wizard.NotShownThisProcess();
        case FIOWIZARD_ENABLED:
            return wizard.IsEnabled();
        case FIOWIZARD_ONCEIFENABLED:
            return wizard.NotShownThisProcess() && wizard.IsEnabled();
        default:
            return true;
    }
}

}  // namespace

// ---- Files

HRESULT QvSelectFileDlgEx(HWND owner, LPCSTR title, LPSTR path, unsigned maxPath, LPCSTR filter, int* filterIndex,
                          HQVMETRIC, unsigned long helpId, LPSTR helpFile, unsigned long, int showFileTypes,
                          unsigned long flags) {
    const FileDialogContext context{helpId, helpFile, showFileTypes != 0};
    const std::string folder = FolderPart(path);
    std::string file(maxPath, '\0');
    lstrcpyn(file.data(), QvGetFileNamePtrA(path), static_cast<int>(maxPath));
    OPENFILENAME request{.lStructSize = sizeof request,
                         .hwndOwner = owner,
                         .hInstance = KernelModule(),
                         .lpstrFilter = filter,
                         .nFilterIndex = filterIndex ? static_cast<DWORD>(*filterIndex) : 1,
                         .lpstrFile = file.data(),
                         .nMaxFile = maxPath,
                         .lpstrInitialDir = folder.c_str(),
                         .lpstrTitle = title,
                         .Flags = static_cast<DWORD>(flags),
                         .lCustData = reinterpret_cast<LPARAM>(&context),
                         .lpfnHook = FileDialogHook};
    if (!GetOpenFileName(&request)) return E_FAIL;
    if (filterIndex) *filterIndex = static_cast<int>(request.nFilterIndex);
    lstrcpyn(path, file.c_str(), static_cast<int>(maxPath));
    return S_OK;
}

HRESULT QvSelectFileDlg(HWND owner, LPCSTR title, LPSTR path, unsigned maxPath, LPCSTR filter, int* filterIndex,
                        HQVMETRIC store, unsigned long helpId, LPSTR helpFile, unsigned long reserved,
                        int showFileTypes) {
    return QvSelectFileDlgEx(owner, title, path, maxPath, filter, filterIndex, store, helpId, helpFile, reserved,
                             showFileTypes, OpenFlags);
}

HRESULT QvGetFileNameForWriteDlg(HWND owner, LPCSTR title, LPSTR path, unsigned maxPath, LPCSTR filter,
                                 int* filterIndex, HQVMETRIC store, unsigned long helpId, LPSTR helpFile,
                                 unsigned long reserved, int showFileTypes) {
    return QvSelectFileDlgEx(owner, title, path, maxPath, filter, filterIndex, store, helpId, helpFile, reserved,
                             showFileTypes, WriteFlags);
}

// ---- Folders

HRESULT QvSelectDirectoryDlg(HWND owner, LPCSTR title, LPSTR path, unsigned len) {
    return QvSelectDirectoryDlgEx(owner, title, path, len, FALSE, FALSE);
}

HRESULT QvSelectDirectoryDlgEx(HWND owner, LPCSTR title, LPSTR path, unsigned len, int startAtPath, int) {
    if (len < MAX_PATH) return E_INVALIDARG;
    const std::string folder = ChooseFolder({.owner = owner,
                                             .title = title ? title : "",
                                             .start = startAtPath ? path : "",
                                             .root = "",
                                             .room = len - 1,  // a backslash follows
                                             .refuse = RefusePath});
    if (folder.empty()) return QV_E_CANCELLED;
    lstrcpyn(path, folder.c_str(), static_cast<int>(len));
    QvAddSlashToPathName(path, static_cast<LONG>(len));
    return S_OK;
}

// ---- What such dialogs show

unsigned long QvGetDllVersion(LPCSTR dll) {
    struct Version {
        DWORD size, major, minor, build, platform;
    } version{.size = sizeof version};
    const HMODULE module = LoadLibrary(dll);
    if (!module) return 0;
    const auto ask = reinterpret_cast<HRESULT (*)(Version*)>(GetProcAddress(module, "DllGetVersion"));
    const bool isKnown = ask && SUCCEEDED(ask(&version));
    FreeLibrary(module);
    return isKnown ? (version.major & 0xFFFF) | version.minor << 16 : 0;
}

BOOL QvCalcPathEllipsis(HDC dc, LPSTR path, int width) {
    constexpr std::size_t ShortestRoot = 3;
    const std::string whole = path;
    int measured = WidthOf(dc, whole);
    if (measured < 0) return FALSE;
    if (measured <= width || whole.size() <= ShortestRoot) return TRUE;
    std::string shortened = whole;
    for (std::size_t end = NextSeparator(whole, ShortestRoot); end != std::string::npos && measured > width;
         end = NextSeparator(whole, end + 1)) {
        std::size_t kept = end - ShortestRoot;
        do {
            kept = CutAtCharacter(whole, kept);
            shortened = whole.substr(0, kept) + "..." + whole.substr(end);
            measured = WidthOf(dc, shortened);
            if (measured < 0) return FALSE;
        } while (measured > width && kept-- > 0);
    }
    // Three characters went for the dots, so it is never longer than it was.
    std::memcpy(path, shortened.c_str(), shortened.size() + 1);
    return TRUE;
}

void QvFormatDiskFreeSpace(LPCSTR path, LPSTR out) {
    constexpr ULONGLONG Thousand = 1000;  // mounted cloud folders have all the space that a DWORD can tell
    if (!path || !QvGetDiskTotalSpace(path, TenthOfMegabyte)) {
        lstrcpyn(out, KernelText(UnknownSpaceText), TextRoom);
        return;
    }
    const DWORD space = QvGetDiskFreeSpace(path, TenthOfMegabyte);
    const bool isLarge = space >= Thousand * 10;
    FormatText(out, TextRoom, KernelText(SpaceText),
               isLarge ? static_cast<DWORD>((space + Thousand / 2) / Thousand) : space, isLarge ? "GB" : "MB");
}

BOOL QvSetPosHookControl(HWND hookDlg, HWND dlg, UINT refId, UINT ctrlId, int extra) {
    const HWND reference = GetDlgItem(dlg ? dlg : GetParent(hookDlg), static_cast<int>(refId));
    const HWND control = GetDlgItem(hookDlg, static_cast<int>(ctrlId));
    RECT place{}, own{};
    if (!control || !GetWindowRect(reference, &place)) return FALSE;
    GetWindowRect(control, &own);
    MapWindowPoints(nullptr, hookDlg, reinterpret_cast<POINT*>(&place), 2);
    MapWindowPoints(nullptr, hookDlg, reinterpret_cast<POINT*>(&own), 2);
    return SetWindowPos(control, HWND_TOP, place.left - extra, own.top, place.right - place.left + 2 * extra,
                        own.bottom - own.top, 0);
}

// ---- Notices of format plug-ins

int QvShowFioInstallWizard(HWND parent, IQvFileIOManager* fio, unsigned long index, int isReader,
                           _FioWizardContext_ context, int offer) {
    if (!fio) return 1;
    ComPtr<IQvFioInstallWizard> wizard;
    if (isReader) {
        ComPtr<IQvReadFileClass> reader;
        if (SUCCEEDED(fio->GetReaderClass(reader.Out(), static_cast<LONG>(index))))
            wizard = reader.As<IQvFioInstallWizard>();
    } else {
        ComPtr<IQvRenderFileClass> renderer;
        if (SUCCEEDED(fio->GetRendererClass(renderer.Out(), static_cast<LONG>(index))))
            wizard = renderer.As<IQvFioInstallWizard>();
    }
    if (!wizard || !IsWanted(*wizard.Get(), context)) return 1;
    return wizard->Show(parent, offer);
}

int QvShowFioInstallWizard(HWND parent, IQvFileIOManager* fio, LPCSTR path, _FioWizardContext_ context, int offer) {
    if (!fio) return 1;
    const std::u16string widePath = ToWide(path);
    UniqueFile file(
        CreateFile(path, GENERIC_READ, FILE_SHARE_READ, nullptr, OPEN_EXISTING, FILE_FLAG_SEQUENTIAL_SCAN, nullptr));
    if (!file || widePath.size() >= MAX_PATH) return 1;
    LONG reader = 0;
    HRESULT hr = fio->FindReaderForFile(file.get(), widePath.c_str(), &reader);
    if (FAILED(hr) && hr != QV_E_FILETYPE) hr = fio->FindReaderForPath(widePath.c_str(), &reader);
    file.reset();
    return SUCCEEDED(hr) ? QvShowFioInstallWizard(parent, fio, static_cast<unsigned long>(reader), TRUE, context, offer)
                         : 1;
}
