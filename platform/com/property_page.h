#pragma once

#include "platform/com/object.h"

struct MSG;

// Pages with settings of an object, shown by a container.

struct PROPPAGEINFO {
    ULONG cb;
    LPWSTR pszTitle;  ///< this text and the next two are freed by whoever asked, with CoTaskMemFree
    SIZE size;        ///< in pixels, known before any window exists
    LPWSTR pszDocString;
    LPWSTR pszHelpFile;
    DWORD dwHelpContext;
};

/// A list of class ids, freed by whoever asked with CoTaskMemFree.
struct CAUUID {
    ULONG cElems;
    GUID* pElems;
};

struct ISpecifyPropertyPages : IUnknown {
    virtual HRESULT GetPages(CAUUID* pages) = 0;
};

constexpr DWORD PROPPAGESTATUS_DIRTY = 1;
constexpr DWORD PROPPAGESTATUS_VALIDATE = 2;
struct IPropertyPageSite : IUnknown {
    virtual HRESULT OnStatusChange(DWORD flags) = 0;
    virtual HRESULT GetLocaleID(LCID* locale) = 0;
    virtual HRESULT GetPageContainer(IUnknown** container) = 0;
    virtual HRESULT TranslateAccelerator(MSG* message) = 0;
};

struct IPropertyPage : IUnknown {
    virtual HRESULT SetPageSite(IPropertyPageSite* site) = 0;
    virtual HRESULT Activate(HWND parent, const RECT* rectangle, BOOL modal) = 0;
    virtual HRESULT Deactivate() = 0;
    virtual HRESULT GetPageInfo(PROPPAGEINFO* information) = 0;
    /// The same object again on a live page reads its values anew; (0, NULL) lets go.
    virtual HRESULT SetObjects(ULONG count, IUnknown** objects) = 0;
    virtual HRESULT Show(UINT command) = 0;
    virtual HRESULT Move(const RECT* rectangle) = 0;
    virtual HRESULT IsPageDirty() = 0;
    virtual HRESULT Apply() = 0;
    virtual HRESULT Help(LPCWSTR folder) = 0;
    virtual HRESULT TranslateAccelerator(MSG* message) = 0;
};

constexpr IID IID_ISpecifyPropertyPages{0xB196B28B, 0xBAB4, 0x101A, {0xB6, 0x9C, 0x00, 0xAA, 0x00, 0x34, 0x1D, 0x07}};
constexpr IID IID_IPropertyPageSite{0xB196B28C, 0xBAB4, 0x101A, {0xB6, 0x9C, 0x00, 0xAA, 0x00, 0x34, 0x1D, 0x07}};
constexpr IID IID_IPropertyPage{0xB196B28D, 0xBAB4, 0x101A, {0xB6, 0x9C, 0x00, 0xAA, 0x00, 0x34, 0x1D, 0x07}};
template <>
inline constexpr IID InterfaceId<ISpecifyPropertyPages> = IID_ISpecifyPropertyPages;
template <>
inline constexpr IID InterfaceId<IPropertyPageSite> = IID_IPropertyPageSite;
template <>
inline constexpr IID InterfaceId<IPropertyPage> = IID_IPropertyPage;

/// Pages need somebody to belong to. They ask nothing of it.
class PageSite final : public ComObject<IPropertyPageSite> {
public:
    HRESULT OnStatusChange(DWORD) override { return S_OK; }
    HRESULT GetLocaleID(LCID* locale) override {
        constexpr LCID OfTheUser = 0x400;
        if (!locale) return E_POINTER;
        *locale = OfTheUser;
        return S_OK;
    }
    HRESULT GetPageContainer(IUnknown** container) override {
        if (!container) return E_POINTER;
        *container = nullptr;
        return S_FALSE;
    }
    HRESULT TranslateAccelerator(MSG*) override { return S_FALSE; }
};
