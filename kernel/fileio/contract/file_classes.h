#pragma once

#include "kernel/fileio/contract/render_instances.h"
#include "platform/com/property_page.h"

// What a plug-in hands out first: one object for each thing that it can do, kept by the host for its whole life.
// Extensions are a list like "*.mpg;*.mpeg", and films get the first of their writer's.

struct IQvFileIOManager;

struct IQvReadFileClass : IUnknown {
    virtual HRESULT SetIndex(LONG index) = 0;
    virtual LONG GetIndex() = 0;
    virtual HRESULT SetSite(IQvFileIOManager* site) = 0;  ///< kept without a reference: the host outlives its classes
    virtual HRESULT GetClassID(CLSID* clsid) = 0;
    virtual HRESULT GetStreamType(DWORD* type) = 0;
    virtual HRESULT GetClassValue(DWORD* value) = 0;
    virtual HRESULT GetRendererClass(IQvRenderFileClass** rendererClass) = 0;
    virtual HRESULT GetStrings(LPWSTR title, LONG titleSize, LPWSTR extensions, LONG extensionsSize, LPWSTR typeName,
                               LONG typeNameSize) = 0;
    /// S_OK for a file that the class reads, by its first 512 bytes. Several threads may ask at once.
    virtual HRESULT CheckHeader(HANDLE file, const void* header, DWORD size, DWORD flags) = 0;
    virtual HRESULT CheckFile(LPCWSTR path) = 0;  ///< the same for a file whose header nobody knows
    /// Takes over the file handle when it succeeds.
    virtual HRESULT CreateInstance(IQvReadFile** instance, HANDLE file, LPCWSTR path, DWORD open) = 0;
    virtual HRESULT ReservedReader(DWORD_PTR) = 0;
};

struct IQvEditFileClass : IUnknown {
    virtual HRESULT SetIndex(LONG index) = 0;
    virtual LONG GetIndex() = 0;
    virtual HRESULT SetSite(IQvFileIOManager* site) = 0;
    virtual HRESULT GetClassID(CLSID* clsid) = 0;
    virtual HRESULT GetStreamType(DWORD* type) = 0;
    virtual HRESULT GetClassValue(DWORD* value) = 0;
    virtual HRESULT GetRendererClass(IQvRenderFileClass** rendererClass) = 0;
    virtual HRESULT GetReaderClass(IQvReadFileClass** readerClass) = 0;
    virtual HRESULT GetStrings(LPWSTR title, LONG titleSize, LPWSTR extensions, LONG extensionsSize, LPWSTR typeName,
                               LONG typeNameSize) = 0;
    virtual HRESULT CheckHeader(HANDLE file, const void* header, DWORD size, DWORD flags) = 0;
    virtual HRESULT CheckFile(LPCWSTR path) = 0;
    virtual HRESULT CreateInstance(IQvEditFile** instance, LPCWSTR path, DWORD access, DWORD share) = 0;
    virtual HRESULT ReservedEditor(DWORD_PTR) = 0;
};

struct IQvNetReadFileClass : IUnknown {
    virtual HRESULT SetCallback(IQvNetReadCallback* callback) = 0;
    virtual HRESULT CreateInstance(IQvNetReadFile** instance, LPCWSTR url, HANDLE cancelEvent) = 0;
    virtual HRESULT GetClassID(CLSID* clsid) = 0;
    virtual HRESULT GetStrings(LPWSTR title, LONG titleSize, LPWSTR extensions, LONG extensionsSize, LPWSTR protocols,
                               LONG protocolsSize, LPWSTR typeName, LONG typeNameSize) = 0;
};

struct IQvRenderFileClass : IUnknown {
    virtual HRESULT SetIndex(LONG index) = 0;
    virtual LONG GetIndex() = 0;
    virtual HRESULT SetSite(IQvFileIOManager* site) = 0;  ///< kept with a reference
    virtual HRESULT GetSite(IUnknown** site) = 0;
    virtual HRESULT GetClassID(CLSID* clsid) = 0;
    virtual HRESULT GetStreamType(DWORD* type) = 0;
    virtual HRESULT GetCaps(DWORD* caps) = 0;  ///< this program doesn't ask
    virtual HRESULT GetReaderClass(IQvReadFileClass** readerClass) = 0;
    virtual HRESULT GetStrings(LPWSTR title, LONG titleSize, LPWSTR extensions, LONG extensionsSize, LPWSTR typeName,
                               LONG typeNameSize) = 0;
    virtual HRESULT ReservedRenderer1(DWORD_PTR, DWORD_PTR, DWORD_PTR) = 0;
    /// A write instance with a copy of the current settings.
    virtual HRESULT CreateInstance(IQvRenderFile** instance, LPCWSTR path, LONG sourceCount,
                                   IQvFileStream** sources) = 0;
    virtual HRESULT TemplateCount(LONG* count) = 0;
    virtual HRESULT TemplateName(LONG index, LPWSTR out, LONG size) = 0;
    virtual HRESULT TemplateDescription(LONG index, LPWSTR out, LONG size) = 0;
    virtual HRESULT SelectTemplate(LONG index) = 0;
    virtual HRESULT TemplateFlags(LONG index, DWORD* flags) = 0;
    virtual HRESULT SaveSettings(IStream* stream, BOOL clearDirty) = 0;
    virtual HRESULT LoadSettings(IStream* stream) = 0;
    virtual HRESULT EditSettings(HWND parent, LONG* index) = 0;
    virtual HRESULT IsDirty() = 0;
    virtual HRESULT SetDefaultSettings(const QVRENDER_SETTINGS* settings) = 0;
    virtual HRESULT GetSettings(QVRENDER_SETTINGS** settings) = 0;
    virtual HRESULT SetSettings(const QVRENDER_SETTINGS* settings) = 0;
    virtual HRESULT FreeSettings(QVRENDER_SETTINGS* settings) = 0;
    virtual LONG PageCount() = 0;
    virtual HRESULT CreatePage(LONG page, IPropertyPage** result) = 0;
    virtual HRESULT ReservedRenderer2(DWORD_PTR, DWORD_PTR) = 0;
    virtual HRESULT HasAbout() = 0;
    virtual HRESULT ShowAbout(HWND parent) = 0;
};

struct IQvRenderTemplateSelect : IUnknown {
    virtual HRESULT FillFromTemplate(QVRENDER_SETTINGS* settings, LONG index) = 0;
};

constexpr LONG QVFORMATTEXT_AUDIOCODEC = 1;
constexpr LONG QVFORMATTEXT_VIDEOCODEC = 2;
constexpr LONG QVFORMATTEXT_SIZEANDSOUND = 3;
constexpr LONG QVFORMATTEXT_AUDIORATE = 4;
constexpr LONG QVFORMATTEXT_VIDEORATE = 5;
constexpr LONG QVFORMATVALUE_AUDIOCODEC = 1;
constexpr LONG QVFORMATVALUE_VIDEOCODEC = 2;
constexpr LONG QVFORMATVALUE_AUDIORATE = 3;
constexpr LONG QVFORMATVALUE_VIDEORATE = 4;
struct IQvRenderFormatText : IUnknown {
    virtual HRESULT GetFormatText(const QVRENDER_SETTINGS* settings, LPWSTR out, LONG size, LONG kind) = 0;
    virtual HRESULT GetFormatValue(const QVRENDER_SETTINGS* settings, void* out, DWORD size, LONG kind) = 0;
};

/// The text fields that a writer stores, with the greatest length of each in bytes.
struct IQvSummaryFieldEnum : IUnknown {
    virtual HRESULT Reset() = 0;
    virtual HRESULT Next(DWORD* id, DWORD* longest) = 0;
};

struct IQvDrmInfo : IUnknown {
    virtual HRESULT SetRightsMask(DWORD mask) = 0;
    virtual HRESULT GetRightsMask(DWORD* mask) = 0;
    virtual HRESULT IsProtected(LPCWSTR path) = 0;
    virtual HRESULT GetAttribute(LPCWSTR path, DWORD reserved, LPCWSTR name, DWORD type, void* value, DWORD* size) = 0;
    virtual HRESULT CheckRendererClass(REFGUID clsid) = 0;
};

struct IQvFioInstallWizard : IUnknown {
    virtual BOOL IsEnabled() = 0;
    virtual BOOL IsFirstTime() = 0;
    virtual BOOL NotShownThisProcess() = 0;
    virtual BOOL Show(HWND parent, BOOL offerCheckBox) = 0;
};

struct IQvPropertyPage : IPropertyPage {
    virtual HRESULT SetPageValues(DWORD_PTR, DWORD_PTR, DWORD_PTR, DWORD_PTR, DWORD_PTR) = 0;
    virtual HRESULT Refresh() = 0;
};

template <>
inline constexpr IID InterfaceId<IQvReadFileClass>{
    0x39D2F263, 0x7655, 0x11D3, {0xA4, 0x83, 0x00, 0x10, 0x5A, 0x24, 0xAA, 0x37}};
template <>
inline constexpr IID InterfaceId<IQvRenderFileClass>{
    0x39D2F262, 0x7655, 0x11D3, {0xA4, 0x83, 0x00, 0x10, 0x5A, 0x24, 0xAA, 0x37}};
template <>
inline constexpr IID InterfaceId<IQvEditFileClass>{
    0x4366B8A3, 0xE230, 0x11D4, {0xB2, 0x6A, 0x00, 0xA0, 0xD2, 0x18, 0x83, 0x87}};
template <>
inline constexpr IID InterfaceId<IQvNetReadFileClass>{
    0x3404280C, 0x5838, 0x11D4, {0xBB, 0x62, 0x00, 0x50, 0xDA, 0x1A, 0x5B, 0x06}};
template <>
inline constexpr IID InterfaceId<IQvRenderTemplateSelect>{
    0x0EC75FC2, 0x7DCA, 0x11D4, {0xB2, 0x6A, 0x00, 0xA0, 0xD2, 0x18, 0x83, 0x87}};
template <>
inline constexpr IID InterfaceId<IQvRenderFormatText>{
    0x0EC75FC3, 0x7DCA, 0x11D4, {0xB2, 0x6A, 0x00, 0xA0, 0xD2, 0x18, 0x83, 0x87}};
template <>
inline constexpr IID InterfaceId<IQvSummaryFieldEnum>{
    0xBA95F583, 0xFA5C, 0x436E, {0xB4, 0x5A, 0x0B, 0x76, 0xB6, 0x3B, 0x01, 0x0F}};
template <>
inline constexpr IID InterfaceId<IQvDrmInfo>{
    0x69D52281, 0x5D8B, 0x11D4, {0xB2, 0x6A, 0x00, 0xA0, 0xD2, 0x18, 0x83, 0x87}};
template <>
inline constexpr IID InterfaceId<IQvFioInstallWizard>{
    0x1B5F37E1, 0x78F6, 0x11D4, {0xB2, 0x6A, 0x00, 0xA0, 0xD2, 0x18, 0x83, 0x87}};
template <>
inline constexpr IID InterfaceId<IQvPropertyPage>{
    0x2F5B6D61, 0xB2FC, 0x11D3, {0xBE, 0x36, 0x00, 0xA0, 0xC9, 0xE2, 0x16, 0xF4}};
