#include "kernel/runtime/lang_windows.h"

#include "kernel/runtime/kernel_state.h"
#include "kernel/runtime/lang_record.h"

namespace {

constexpr UINT FirstSystemCursor = 32512;

/// The resource of the language module, while it is in use and has one.
void* FindTranslated(HQVLANG lang, LPCSTR name, LPCSTR type) {
    const HINSTANCE module = lang->ModuleInUse();
    const HRSRC resource = module ? FindResourceEx(module, type, name, lang->language) : nullptr;
    return resource ? LockResource(LoadResource(module, resource)) : nullptr;
}

const DLGTEMPLATE* FindTranslatedDialog(HQVLANG lang, LPCSTR name) {
    return static_cast<const DLGTEMPLATE*>(FindTranslated(lang, name, RT_DIALOG));
}

HINSTANCE BaseModule(HQVLANG lang) { return lang ? lang->module : nullptr; }

}  // namespace

HWND QvCreateDialogParam(HQVLANG lang, LPCSTR name, HWND parent, DLGPROC procedure, LPARAM parameter) {
    if (const DLGTEMPLATE* dialog = FindTranslatedDialog(lang, name)) {
        if (const HWND window = CreateDialogIndirectParam(lang->languageModule, dialog, parent, procedure, parameter))
            return window;
    }
    return CreateDialogParam(lang->module, name, parent, procedure, parameter);
}

HWND QvCreateDialogIndirectParam(HQVLANG lang, const DLGTEMPLATE* dialog, HWND parent, DLGPROC procedure,
                                 LPARAM parameter) {
    if (const HINSTANCE module = lang->ModuleInUse()) {
        if (const HWND window = CreateDialogIndirectParam(module, dialog, parent, procedure, parameter)) return window;
    }
    return CreateDialogIndirectParam(lang->module, dialog, parent, procedure, parameter);
}

INT_PTR QvDialogBoxParam(HQVLANG lang, LPCSTR name, HWND parent, DLGPROC procedure, LPARAM parameter) {
    if (const DLGTEMPLATE* dialog = FindTranslatedDialog(lang, name)) {
        // -1 may be the dialog's own answer: only one that couldn't be made sets the last error.
        SetLastError(ERROR_SUCCESS);
        const INT_PTR result = DialogBoxIndirectParam(lang->languageModule, dialog, parent, procedure, parameter);
        if (result != -1 || GetLastError() == ERROR_SUCCESS) return result;
    }
    return DialogBoxParam(lang->module, name, parent, procedure, parameter);
}

INT_PTR QvDialogBoxIndirectParam(HQVLANG lang, const DLGTEMPLATE* dialog, HWND parent, DLGPROC procedure,
                                 LPARAM parameter) {
    return DialogBoxIndirectParam(lang->module, dialog, parent, procedure, parameter);
}

HACCEL QvLoadAccelerators(HQVLANG lang, LPCSTR name) {
    return LoadAccelerators(QvFindResource(lang, name, RT_ACCELERATOR));
}

HBITMAP QvLoadBitmap(HQVLANG lang, LPCSTR name) { return LoadBitmap(BaseModule(lang), name); }
HICON QvLoadIcon(HQVLANG lang, LPCSTR name) { return LoadIcon(BaseModule(lang), name); }

HCURSOR QvLoadCursor(HQVLANG lang, LPCSTR name) {
    if (lang) return LoadCursor(lang->module, name);
    const bool isSystem = IS_INTRESOURCE(name) && reinterpret_cast<UINT_PTR>(name) >= FirstSystemCursor;
    return LoadCursor(isSystem ? nullptr : KernelModule(), name);
}

HANDLE QvLoadImage(HQVLANG lang, LPCSTR name, UINT type, int width, int height, UINT flags) {
    return LoadImage(BaseModule(lang), name, type, width, height, flags);
}

HIMAGELIST QvImageList_LoadImage(HQVLANG lang, LPCSTR name, int width, int grow, COLORREF mask, UINT type, UINT flags) {
    return ImageList_LoadImage(BaseModule(lang), name, width, grow, mask, type, flags);
}
