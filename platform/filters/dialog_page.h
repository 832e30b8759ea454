#pragma once

#include "platform/com/property_page.h"
#include "platform/window/dialog.h"

/// A page of settings that is a dialog of its module. Derived classes fill it and write what is chosen.
class DialogPage : public ComObject<IPropertyPage> {
public:
    /// `title` is the id of a string of the module.
    DialogPage(HINSTANCE module, int dialog, UINT title) : module_(module), dialogId_(dialog), titleId_(title) {}

    HRESULT SetPageSite(IPropertyPageSite* site) override;
    HRESULT Activate(HWND parent, const RECT* rectangle, BOOL modal) override;
    HRESULT Deactivate() override;
    HRESULT GetPageInfo(PROPPAGEINFO* information) override;
    HRESULT SetObjects(ULONG count, IUnknown** objects) override;
    HRESULT Show(UINT command) override;
    HRESULT Move(const RECT* rectangle) override;
    HRESULT IsPageDirty() override { return S_FALSE; }  ///< pages change their object at once
    HRESULT Apply() override { return object_ && site_ ? S_OK : E_UNEXPECTED; }
    HRESULT Help(LPCWSTR) override { return E_NOTIMPL; }
    HRESULT TranslateAccelerator(MSG*) override { return E_NOTIMPL; }

protected:
    ~DialogPage() override;

    /// With the object that the page shows from now on; also when it is the same one again, whose values may be new.
    virtual HRESULT OnConnect(IUnknown&) { return S_OK; }
    virtual HRESULT OnDisconnect() { return S_OK; }
    virtual HRESULT OnActivate() { return S_OK; }  ///< the window is there and hidden
    virtual HRESULT OnDeactivate() { return S_OK; }
    /// The dialog's messages, from WM_INITDIALOG on; what a dialog procedure answers.
    virtual INT_PTR OnMessage(HWND, UINT, WPARAM, LPARAM) { return FALSE; }

    HWND Window() const { return window_; }  ///< NULL while the page isn't active
    HINSTANCE Module() const { return module_; }

private:
    static INT_PTR Procedure(HWND dialog, UINT message, WPARAM wParam, LPARAM lParam);

    const HINSTANCE module_;
    const int dialogId_;
    const UINT titleId_;
    HWND window_ = nullptr;
    ComPtr<IPropertyPageSite> site_;
    ComPtr<IUnknown> object_;
};
