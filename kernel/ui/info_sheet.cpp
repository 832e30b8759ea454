#include "kernel/ui/info_sheet.h"

#include <algorithm>
#include <utility>

#include "kernel/runtime/kernel_state.h"
#include "kernel/ui/window_tools.h"
#include "platform/controls/property_sheet.h"

namespace {

struct Sheet {
    const std::vector<InfoPage>& pages;
    HWND owner;
    UINT shown;
    bool isPlaced = false;
};

struct PageContext {
    Sheet* sheet;
    const InfoPage* page;
};

void LeaveOnlyOk(HWND sheet) {
    const HWND ok = GetDlgItem(sheet, IDOK), cancel = GetDlgItem(sheet, IDCANCEL);
    if (!IsWindowVisible(cancel) && IsWindowVisible(sheet)) return;
    RECT place{};
    if (!QvGetWindowRectInParent(cancel, &place)) return;
    ShowWindow(cancel, SW_HIDE);
    SetWindowPos(ok, nullptr, place.left, place.top, 0, 0, SWP_NOSIZE | SWP_NOZORDER | SWP_NOACTIVATE);
}

void Begin(HWND page, const PageContext& context) {
    const HWND sheet = GetParent(page);
    if (!std::exchange(context.sheet->isPlaced, true))
        QvWndCenter(sheet, context.sheet->owner, nullptr, QVCENTER_PARENT | QVCENTER_ONETHIRD);
    if (!context.page->keepsCancel) LeaveOnlyOk(sheet);
    if (context.page->fill) context.page->fill(page);
}

INT_PTR PageProcedure(HWND page, UINT message, WPARAM wParam, LPARAM lParam) {
    if (message == WM_INITDIALOG) {
        const auto* const context =
            reinterpret_cast<const PageContext*>(reinterpret_cast<const PROPSHEETPAGE*>(lParam)->lParam);
        SetWindowLong(page, DWL_USER, reinterpret_cast<LONG_PTR>(context));
        Begin(page, *context);
        return TRUE;
    }
    const auto* const context = reinterpret_cast<const PageContext*>(GetWindowLong(page, DWL_USER));
    if (!context) return FALSE;
    if (message == WM_NOTIFY && reinterpret_cast<const NMHDR*>(lParam)->code == PSN_SETACTIVE) {
        context->sheet->shown = context->page->dialog;
        return TRUE;
    }
    return context->page->handle && context->page->handle(page, message, wParam, lParam);
}

}  // namespace

UINT RunInfoSheet(HWND owner, const std::string& title, const std::vector<InfoPage>& pages, UINT start) {
    Sheet sheet{pages, owner, start};
    std::vector<PageContext> contexts;
    std::vector<PROPSHEETPAGE> records;
    for (const InfoPage& page : pages) contexts.push_back({&sheet, &page});
    for (const PageContext& context : contexts)
        records.push_back({.dwSize = sizeof(PROPSHEETPAGE),
                           .hInstance = KernelModule(),
                           .pszTemplate = MAKEINTRESOURCE(context.page->dialog),
                           .pfnDlgProc = PageProcedure,
                           .lParam = reinterpret_cast<LPARAM>(&context)});
    const auto first = std::ranges::find(pages, start, &InfoPage::dialog);
    const PROPSHEETHEADER header{.dwSize = sizeof header,
                                 .dwFlags = PSH_PROPSHEETPAGE | PSH_NOAPPLYNOW,
                                 .hwndParent = owner,
                                 .hInstance = KernelModule(),
                                 .pszCaption = title.c_str(),
                                 .nPages = static_cast<UINT>(records.size()),
                                 .nStartPage = first == pages.end() ? 0 : static_cast<UINT>(first - pages.begin()),
                                 .ppsp = records.data()};
    PropertySheet(&header);
    return sheet.shown;
}
