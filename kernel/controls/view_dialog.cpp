#include <memory>

#include "kernel/controls/view_fields.h"
#include "kernel/runtime/kernel_state.h"
#include "kernel/ui/dialog_template.h"
#include "kernel/ui/window_tools.h"
#include "platform/base/memory.h"
#include "platform/controls/button.h"

// A dialog around the grid of a record's fields.

namespace {

constexpr WORD GridId = 1001, CaptionId = 1002;

struct FieldsDialog {
    const _qvviewfield* fields;
    LONG count;
    void* record;
    const void* defaults;
    LPCSTR caption;  ///< only while the dialog is made
    QVVIEWFIELDNOTIFY notify;
    void* userData;
    bool isOwnedByDialog = false;
};

void Prepare(HWND dialog, const FieldsDialog& data) {
    QvWndCenter(dialog, nullptr, nullptr, QVCENTER_PARENT | QVCENTER_ONETHIRD);
    SetDlgItemText(dialog, CaptionId, data.caption ? data.caption : "");
    const HWND placeholder = GetDlgItem(dialog, GridId);
    RECT place{};
    QvGetWindowRectInParent(placeholder, &place);
    DestroyWindow(placeholder);
    const HWND grid =
        QvViewField_CreateSpread(dialog, &place, GridId, data.record, data.defaults, data.fields, data.count);
    SendMessage(grid, QVSPM_SETCURRENTCELL, 0, 1);
    SetFocus(grid);
}

void Close(HWND dialog, const FieldsDialog& data, int result) {
    if (data.isOwnedByDialog)
        DestroyWindow(dialog);
    else
        EndDialog(dialog, result);
}

INT_PTR OnNotify(HWND dialog, const FieldsDialog& data, const NMHDR* notice) {
    if (notice->idFrom != GridId) return FALSE;
    const LONG answer = data.notify ? data.notify(notice, data.record, data.fields, data.count, data.userData) : 0;
    if (answer)
        SetWindowLong(dialog, DWL_MSGRESULT, answer);
    else if (notice->code == QVSPN_DBLCLK)
        SendMessage(notice->hwndFrom, QVSPM_BEGINEDIT, 0, 0);
    return answer != 0;
}

INT_PTR DialogProcedure(HWND dialog, UINT message, WPARAM wParam, LPARAM lParam) {
    if (message == WM_INITDIALOG) {
        SetWindowLong(dialog, DWL_USER, lParam);
        Prepare(dialog, *reinterpret_cast<const FieldsDialog*>(lParam));
        return FALSE;  // the grid has the focus
    }
    auto* const data = reinterpret_cast<FieldsDialog*>(GetWindowLong(dialog, DWL_USER));
    if (!data) return FALSE;
    switch (message) {
        case WM_NOTIFY:
            return OnNotify(dialog, *data, reinterpret_cast<const NMHDR*>(lParam));
        case WM_COMMAND:
            if (LOWORD(wParam) != IDOK && LOWORD(wParam) != IDCANCEL) return FALSE;
            if (LOWORD(wParam) == IDOK) SendDlgItemMessage(dialog, GridId, QVSPM_ENDEDIT, 0, 0);
            Close(dialog, *data, LOWORD(wParam));
            return TRUE;
        case WM_CLOSE:
            Close(dialog, *data, IDCANCEL);
            return TRUE;
        case WM_DESTROY:
            SetWindowLong(dialog, DWL_USER, 0);
            if (data->isOwnedByDialog) delete data;
            return TRUE;
        default:
            return FALSE;
    }
}

UniqueGlobal<DLGTEMPLATE> MakeTemplate() {
    constexpr DWORD Shown = WS_CHILD | WS_VISIBLE;
    const QVDLGTEMPLATEITEM items[] = {
        {Shown | WS_TABSTOP | BS_DEFPUSHBUTTON, WS_EX_NOPARENTNOTIFY, 190, 160, 50, 14, IDOK,
         MAKEINTRESOURCE(QVDLGCLASS_BUTTON), "&Apply"},
        {Shown | WS_TABSTOP | BS_PUSHBUTTON, WS_EX_NOPARENTNOTIFY, 244, 160, 50, 14, IDCANCEL,
         MAKEINTRESOURCE(QVDLGCLASS_BUTTON), "&Cancel"},
        {Shown, WS_EX_NOPARENTNOTIFY, 6, 6, 288, 8, CaptionId, MAKEINTRESOURCE(QVDLGCLASS_STATIC), ""},
        {Shown | BS_GROUPBOX, WS_EX_NOPARENTNOTIFY, 6, 15, 288, 140, GridId, MAKEINTRESOURCE(QVDLGCLASS_BUTTON), ""}};
    const QVDLGTEMPLATEHEADER header{
        .style = WS_POPUP | WS_VISIBLE | WS_CAPTION | WS_SYSMENU | DS_MODALFRAME | DS_3DLOOK | DS_SETFONT,
        .itemCount = std::size(items),
        .width = 300,
        .height = 180,
        .title = "Debug"};
    return UniqueGlobal<DLGTEMPLATE>(QvCreateDialogTemplate(KernelLanguage(), &header, items));
}

HINSTANCE ModuleOf(HWND parent) {
    return parent ? reinterpret_cast<HINSTANCE>(GetWindowLong(parent, GWL_HINSTANCE)) : KernelModule();
}

}  // namespace

INT_PTR QvViewField_DialogBoxEx(HWND parent, const _qvviewfield* fields, LONG count, void* record, const void* defaults,
                                LPCSTR caption, QVVIEWFIELDNOTIFY notify, void* userData) {
    const FieldsDialog data{fields, count, record, defaults, caption, notify, userData};
    const auto dialog = MakeTemplate();
    return dialog ? DialogBoxIndirectParam(ModuleOf(parent), dialog.get(), parent, DialogProcedure,
                                           reinterpret_cast<LPARAM>(&data))
                  : -1;
}

HWND QvViewField_ShowDialog(HWND parent, const _qvviewfield* fields, LONG count, void* record, const void* defaults,
                            LPCSTR caption, QVVIEWFIELDNOTIFY notify, void* userData) {
    const auto dialog = MakeTemplate();
    if (!dialog) return nullptr;
    auto data =
        std::make_unique<FieldsDialog>(FieldsDialog{fields, count, record, defaults, caption, notify, userData});
    const HWND window = CreateDialogIndirectParam(ModuleOf(parent), dialog.get(), parent, DialogProcedure,
                                                  reinterpret_cast<LPARAM>(data.get()));
    if (!window) return nullptr;
    data->caption = nullptr;
    data.release()->isOwnedByDialog = true;
    return window;
}
