#pragma once

#include "kernel/fileio/contract/host.h"

/// Tells the user that movies can't be read here, and where help is.
class CQTInstallNotice final : public ComObject<IQvFioInstallWizard> {
public:
    explicit CQTInstallNotice(IUnknown* site) : site_(ComPtr(site).As<IQvFileIOSite>()) {}

    BOOL IsEnabled() override;
    BOOL IsFirstTime() override;
    BOOL NotShownThisProcess() override;
    BOOL Show(HWND parent, BOOL offerCheckBox) override;

private:
    static INT_PTR DialogProcedure(HWND dialog, UINT message, WPARAM wParam, LPARAM lParam);

    ComPtr<IQvFileIOSite> site_;
    BOOL offersCheckBox_ = TRUE;
};
