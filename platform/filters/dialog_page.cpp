/*
 * Puts a dialog resource behind the property page interface. The order is SetObjects, Activate,
 * Show or Move, Deactivate; Activate refuses to work without an object. Procedure ties the window
 * to its page and passes the messages on to OnMessage, and window_ tells the other methods whether
 * the page is active.
 */
#include "platform/filters/dialog_page.h"

#include "platform/base/resource.h"
#include "platform/base/text.h"
#include "platform/filters/filter.h"

namespace {

// The dialog is made for a moment just to be measured, frame included; if that fails, the size is
// 0 by 0.
SIZE SizeOfDialog(HINSTANCE module, int id) {
    RECT frame{};
    const HWND dialog = CreateDialogParam(
        module, MAKEINTRESOURCE(id), GetDesktopWindow(), [](HWND, UINT, WPARAM, LPARAM) -> INT_PTR { return FALSE; },
        0);
    if (dialog) GetWindowRect(dialog, &frame);
    if (dialog) DestroyWindow(dialog);
    return {frame.right - frame.left, frame.bottom - frame.top};
}

}  // namespace

DialogPage::~DialogPage() {
    // The derived part is gone by now, so the messages that this sends reach DialogPage's own
    // OnMessage.
    if (window_) DestroyWindow(window_);
}

HRESULT DialogPage::SetPageSite(IPropertyPageSite* site) {
    // One site can't replace another directly: NULL has to come in between.
    if (site && site_) return E_UNEXPECTED;
    site_ = ComPtr(site);
    return S_OK;
}

HRESULT DialogPage::GetPageInfo(PROPPAGEINFO* information) {
    if (!information) return E_POINTER;
    char title[256] = "";
    LoadString(module_, titleId_, title, sizeof title);
    *information = {.cb = sizeof(PROPPAGEINFO),
                    .pszTitle = CopiedText(ToWide(title)),
                    .size = SizeOfDialog(module_, dialogId_),
                    .pszDocString = nullptr,
                    .pszHelpFile = nullptr,
                    .dwHelpContext = 0};
    return information->pszTitle ? S_OK : E_OUTOFMEMORY;
}

HRESULT DialogPage::SetObjects(ULONG count, IUnknown** objects) {
    if (count > 1) return E_UNEXPECTED;
    if (count == 1 && (!objects || !objects[0])) return E_POINTER;
    if (count == 0) {
        if (!object_) return S_OK;
        const HRESULT hr = OnDisconnect();
        // Let go even if OnDisconnect fails, whose result is still returned.
        object_.Reset();
        return hr;
    }
    const HRESULT hr = OnConnect(*objects[0]);
    // When OnConnect refuses the new object, the page keeps what it had.
    if (SUCCEEDED(hr)) object_ = ComPtr(objects[0]);
    return hr;
}

HRESULT DialogPage::Activate(HWND parent, const RECT* rectangle, BOOL) {
    if (!rectangle) return E_POINTER;
    if (!object_ || window_) return E_UNEXPECTED;
    CreateDialogParam(module_, MAKEINTRESOURCE(dialogId_), parent, Procedure, reinterpret_cast<LPARAM>(this));
    // Procedure sets window_ during WM_INITDIALOG, so it is already there when the call returns.
    if (!window_) return E_OUTOFMEMORY;
    OnActivate();
    return Move(rectangle);
}

HRESULT DialogPage::Deactivate() {
    if (!window_) return E_UNEXPECTED;
    // Called while the window still exists, so that derived pages can read their controls.
    // Procedure clears window_ on WM_DESTROY.
    OnDeactivate();
    DestroyWindow(window_);
    return S_OK;
}

HRESULT DialogPage::Show(UINT command) {
    if (!window_) return E_UNEXPECTED;
    if (command != SW_SHOW && command != SW_SHOWNORMAL && command != SW_HIDE) return E_INVALIDARG;
    ShowWindow(window_, static_cast<int>(command));
    return S_OK;
}

HRESULT DialogPage::Move(const RECT* rectangle) {
    if (!rectangle) return E_POINTER;
    if (!window_) return E_UNEXPECTED;
    MoveWindow(window_, rectangle->left, rectangle->top, rectangle->right - rectangle->left,
               rectangle->bottom - rectangle->top, TRUE);
    return S_OK;
}

INT_PTR DialogPage::Procedure(HWND dialog, UINT message, WPARAM wParam, LPARAM lParam) {
    if (message == WM_INITDIALOG) {
        SetWindowLong(dialog, DWL_USER, lParam);
        reinterpret_cast<DialogPage*>(lParam)->window_ = dialog;
    }
    auto* page = reinterpret_cast<DialogPage*>(GetWindowLong(dialog, DWL_USER));
    // Messages that come before WM_INITDIALOG or after WM_DESTROY find no page.
    if (!page) return FALSE;
    const INT_PTR answer = page->OnMessage(dialog, message, wParam, lParam);
    // Only after OnMessage, which may still need the window while it handles WM_DESTROY.
    if (message == WM_DESTROY) {
        SetWindowLong(dialog, DWL_USER, 0);
        page->window_ = nullptr;
    }
    return answer;
}
