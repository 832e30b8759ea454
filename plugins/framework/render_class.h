#pragma once

#include <cstring>
#include <new>
#include <span>

#include "kernel/image/pixeltype.h"
#include "kernel/runtime/results.h"
#include "plugins/framework/server.h"

// What the class objects of writers share: their settings, kept in records of the host, and built-in templates.

struct RenderTemplate {
    UINT name;
    UINT description;
};

/// A row of the table of settings pages: NewPage<AudioPage>.
using PageMaker = IPropertyPage* (*)();
template <typename Page>
IPropertyPage* NewPage() {
    return new (std::nothrow) Page;
}

struct RenderClassFacts {
    CLSID clsid;
    CLSID reader;  ///< the class that reads this format
    DWORD streamType;
    DWORD caps;
    DWORD settingsVersion;
    UINT title;
    UINT extensions;
    UINT typeName;
    std::span<const RenderTemplate> templates;
    std::span<const PageMaker> pages = {};
    std::span<const DWORD> summaryFields = {};  ///< RIFF INFO codes of the texts that the writer stores
    HRESULT wrongTemplate = E_FAIL;             ///< the answer to a template that there isn't
};

/// A record of the host's that knows its way back.
class HostSettings {
public:
    HostSettings() = default;
    /// Takes the record over.
    HostSettings(ComPtr<IQvRenderSettings> host, QVRENDER_SETTINGS* record) : host_(std::move(host)), record_(record) {}
    HostSettings(HostSettings&& other) noexcept
        : host_(std::move(other.host_)), record_(std::exchange(other.record_, nullptr)) {}
    HostSettings& operator=(HostSettings&& other) noexcept {
        Reset();
        host_ = std::move(other.host_);
        record_ = std::exchange(other.record_, nullptr);
        return *this;
    }
    ~HostSettings() { Reset(); }

    static HostSettings Make(IUnknown* site);
    static HostSettings CopyOf(const HostSettings& source);
    /// For records that leave the plug-in.
    QVRENDER_SETTINGS* Release() { return std::exchange(record_, nullptr); }

    explicit operator bool() const { return record_ != nullptr; }
    QVRENDER_SETTINGS* get() const { return record_; }
    QVRENDER_SETTINGS* operator->() const { return record_; }
    HRESULT Assign(const QVRENDER_SETTINGS* source) { return host_->Copy(record_, source); }
    void* Alloc(std::size_t bytes) const { return host_->MemAlloc(0x42, bytes); }
    void Free(void* block) const { host_->MemFree(block); }
    /// Gives the renderer's own block of the audio part another size: what it held stays, the rest is 0. NULL without
    /// memory or audio part; then nothing has changed.
    void* ResizeOwnBlock(std::size_t bytes) const;
    /// Makes that block a record of the renderer's.
    template <typename Params>
    HRESULT SetOwnBlock(const Params& params) const {
        void* const block = ResizeOwnBlock(sizeof params);
        if (!block) return E_OUTOFMEMORY;
        std::memcpy(block, &params, sizeof params);
        return S_OK;
    }
    /// One of the record's headers becomes that of a whole picture; it is made if there is none.
    HRESULT SetPictureSize(BITMAPINFOHEADER*& header, LONG width, LONG height, QVPIXELTYPE type = QVPIXEL_RGB24) const;
    IQvRenderSettings* Host() const { return host_.Get(); }

private:
    void Reset();
    ComPtr<IQvRenderSettings> host_;
    QVRENDER_SETTINGS* record_ = nullptr;
};

// Answers to the host's questions about a format.

std::u16string BitRateText(LONG kilobits);
/// S_FALSE when the film has no such part.
template <typename Value>
HRESULT PutFormatValue(bool applies, const Value& value, void* out, DWORD size) {
    if (!applies) return S_FALSE;
    if (size < sizeof value) return QV_E_BUFFERSIZE;
    std::memcpy(out, &value, sizeof value);
    return S_OK;
}

class RenderClassBase
    : public ComObject<IQvRenderFileClass, IQvRenderTemplateSelect, IQvRenderFormatText, IQvSummaryFieldEnum> {
public:
    explicit RenderClassBase(const RenderClassFacts& facts) : facts_(facts) {}

    HRESULT SetIndex(LONG index) override;
    LONG GetIndex() override { return index_; }
    HRESULT SetSite(IQvFileIOManager* site) override;
    HRESULT GetSite(IUnknown** site) override;
    HRESULT GetClassID(CLSID* clsid) override;
    HRESULT GetStreamType(DWORD* type) override;
    HRESULT GetCaps(DWORD* caps) override;
    HRESULT GetReaderClass(IQvReadFileClass** readerClass) override;
    HRESULT GetStrings(LPWSTR title, LONG titleSize, LPWSTR extensions, LONG extensionsSize, LPWSTR typeName,
                       LONG typeNameSize) override;
    HRESULT ReservedRenderer1(DWORD_PTR, DWORD_PTR, DWORD_PTR) override { return E_NOTIMPL; }
    HRESULT CreateInstance(IQvRenderFile** instance, LPCWSTR path, LONG sourceCount, IQvFileStream** sources) override;
    HRESULT TemplateCount(LONG* count) override;
    HRESULT TemplateName(LONG index, LPWSTR out, LONG size) override;
    HRESULT TemplateDescription(LONG index, LPWSTR out, LONG size) override;
    HRESULT SelectTemplate(LONG index) override;
    HRESULT TemplateFlags(LONG index, DWORD* version) override;
    HRESULT SaveSettings(IStream* stream, BOOL clearDirty) override;
    HRESULT LoadSettings(IStream* stream) override;
    HRESULT EditSettings(HWND, LONG*) override { return E_NOTIMPL; }
    HRESULT IsDirty() override { return isDirty_ ? S_OK : S_FALSE; }
    HRESULT SetDefaultSettings(const QVRENDER_SETTINGS* settings) override;
    HRESULT GetSettings(QVRENDER_SETTINGS** settings) override;
    HRESULT SetSettings(const QVRENDER_SETTINGS* settings) override;
    HRESULT FreeSettings(QVRENDER_SETTINGS* settings) override;
    LONG PageCount() override { return static_cast<LONG>(facts_.pages.size()); }
    HRESULT CreatePage(LONG index, IPropertyPage** page) override;
    HRESULT ReservedRenderer2(DWORD_PTR, DWORD_PTR) override { return E_NOTIMPL; }
    HRESULT HasAbout() override { return S_OK; }
    HRESULT ShowAbout(HWND parent) override;

    HRESULT FillFromTemplate(QVRENDER_SETTINGS* settings, LONG index) override;

    HRESULT Reset() override;
    HRESULT Next(DWORD* id, DWORD* longest) override;

protected:
    void* FindInterface(REFIID iid) override;

    /// Fills a new default record. The host's source formats come later.
    virtual HRESULT InitDefaults(HostSettings& defaults) = 0;
    /// Makes the defaults fit the source that the record describes.
    virtual HRESULT DeriveDefaults(HostSettings& defaults) = 0;
    /// Turns a copy of the defaults into a template. Where the first one is the defaults, it stays as it is.
    virtual HRESULT FillTemplate(HostSettings& settings, LONG index) = 0;
    virtual IQvRenderFile* NewInstance(HostSettings settings) = 0;
    /// Mends what the host has loaded: templates for a size that follows the source are stored without one.
    virtual HRESULT AfterLoad(HostSettings& settings);

    HostSettings& Defaults() { return defaults_; }
    IQvFileIOManager* Site() const { return site_.Get(); }

private:
    bool IsTemplate(LONG index) const {
        return index >= 0 && static_cast<std::size_t>(index) < facts_.templates.size();
    }
    HRESULT NeedCurrent();
    void NameAfterTemplate(HostSettings& settings, LONG index);

    const RenderClassFacts& facts_;
    ComPtr<IQvFileIOManager> site_;
    LONG index_ = 0;
    HostSettings defaults_;
    HostSettings current_;
    bool isDirty_ = false;
    std::size_t nextField_ = 0;
};
