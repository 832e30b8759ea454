#pragma once

#include <span>

#include "plugins/framework/server.h"

// What the class objects of writers share: their settings, kept in records of the host, and built-in templates.

struct RenderClassFacts {
    CLSID clsid;
    CLSID reader;  ///< the class that reads this format
    DWORD streamType;
    DWORD caps;
    DWORD settingsVersion;
    UINT title;
    UINT extensions;
    UINT typeName;
    std::span<const UINT> templates;  ///< their names, which are their descriptions, too
};

/// A record of the host's that knows its way back.
class HostSettings {
public:
    HostSettings() = default;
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
    IQvRenderSettings* Host() const { return host_.Get(); }

private:
    void Reset();
    ComPtr<IQvRenderSettings> host_;
    QVRENDER_SETTINGS* record_ = nullptr;
};

class RenderClassBase : public ComObject<IQvRenderFileClass, IQvRenderTemplateSelect, IQvRenderFormatText> {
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
    LONG PageCount() override { return 0; }
    HRESULT CreatePage(LONG, IPropertyPage** page) override {
        *page = nullptr;
        return E_NOINTERFACE;
    }
    HRESULT ReservedRenderer2(DWORD_PTR, DWORD_PTR) override { return E_NOTIMPL; }
    HRESULT HasAbout() override { return S_OK; }
    HRESULT ShowAbout(HWND) override { return E_NOTIMPL; }

    HRESULT FillFromTemplate(QVRENDER_SETTINGS* settings, LONG index) override;

protected:
    /// Fills a new default record. The host's source formats come later.
    virtual HRESULT InitDefaults(HostSettings& defaults) = 0;
    /// Makes the defaults fit the source that the record describes.
    virtual HRESULT DeriveDefaults(HostSettings& defaults) = 0;
    virtual HRESULT FillTemplate(HostSettings& settings, LONG index) = 0;  ///< from 1
    virtual IQvRenderFile* NewInstance(HostSettings settings) = 0;
    /// Mends what the host has loaded.
    virtual HRESULT AfterLoad(HostSettings&) { return S_OK; }

    HostSettings& Defaults() { return defaults_; }

private:
    bool IsTemplate(LONG index) const {
        return index >= 0 && static_cast<std::size_t>(index) < facts_.templates.size();
    }
    HRESULT NeedCurrent();

    const RenderClassFacts& facts_;
    ComPtr<IQvFileIOManager> site_;
    LONG index_ = 0;
    HostSettings defaults_;
    HostSettings current_;
    bool isDirty_ = false;
};
