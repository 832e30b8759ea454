#pragma once

#include "platform/controls/property_sheet.h"
#include "plugins/windowsmedia/encoding_records.h"

/// Leads through the making of a streaming template, for programs that load this library alone. The places of its
/// virtual functions are what they rely on.
class CEncodeWizard final {
public:
    CEncodeWizard(HWND parent, BOOL hasVideo);
    CEncodeWizard(const CEncodeWizard& other);
    CEncodeWizard& operator=(const CEncodeWizard& other);

    virtual void Destroy(DWORD freesMemory);
    virtual HRESULT MatchTemplate(void* list, LONG* index);
    virtual BOOL Initialize();

    /// E_FAIL when it was cancelled; the records are as they were then.
    HRESULT DoEncodeWizard(QVASF3_PARAMS* params, QVASF3_TEMPLATE_INFO* information);
    void GetParams(QVASF3_PARAMS* params) const;
    HRESULT SetInfo(void* information);
    void SetFont(HFONT font);
    void FillInPropertyPage(PROPSHEETPAGE* page, UINT dialog, LPCSTR title, DLGPROC procedure);

    // For the pages.
    bool HasVideo() const { return hasVideo_ != 0; }
    HFONT Font() const { return font_; }
    QVASF3_TEMPLATE_INFO* Information() const { return information_; }
    DWORD resampleRate = 0;  ///< 0 leaves the sound as it is
    DWORD storesVideo = 1;
    DWORD hasManyRates = 1;  ///< of the pictures

private:
    HWND parent_;
    QVASF3_PARAMS params_{};
    QVASF3_TEMPLATE_INFO* information_ = nullptr;
    DWORD hasVideo_;
    HFONT font_ = nullptr;
};

extern "C" {
/// A window to choose a template in, as a child of the caller's.
HRESULT QvWMF_CreateTemplateDlg(HWND parent, const RECT* rectangle, void* information, HWND* window);
}
