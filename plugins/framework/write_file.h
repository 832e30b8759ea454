#pragma once

#include <string>
#include <vector>

#include "plugins/framework/render_class.h"

/// Compares the format family of a stream's information record with a writer's own.
struct IQvFormatTag : IUnknown {
    virtual HRESULT Compare(const void* record, DWORD size) = 0;
};
template <>
inline constexpr IID InterfaceId<IQvFormatTag>{
    0xCDE8D520, 0xEA39, 0x11D3, {0xBB, 0x40, 0x00, 0x50, 0xDA, 0x1A, 0x5B, 0x06}};

struct WriteFileFacts {
    const char* tag = nullptr;  ///< three letters of the format family; NULL for those without
    bool hasOptions = false;    ///< whether the host may set IQvRenderFileOptions
};

/// What the files being written share whatever their format: path, settings, inputs and metadata.
class WriteFileBase : public ComObject<IQvRenderFile, IQvRenderFileAutoFormat, IQvRenderFileOptions> {
public:
    WriteFileBase(IQvRenderFileClass* rendererClass, HostSettings settings, const WriteFileFacts& facts)
        : class_(rendererClass), settings_(std::move(settings)), facts_(facts) {}

    HRESULT QueryClass(IQvRenderFileClass** rendererClass) override { return GetClass(rendererClass); }
    HRESULT Reset() override;
    HRESULT IsIdle() override { return isBusy_ ? S_OK : S_FALSE; }
    HRESULT SetBusy(DWORD_PTR, DWORD_PTR) override;
    HRESULT SetPath(LPCWSTR path) override;
    HRESULT GetPath(LPWSTR out, LONG size) override;
    HRESULT GetClass(IQvRenderFileClass** rendererClass) override;
    HRESULT GetSourceCount(LONG* count) override;
    HRESULT GetStreamFormats(QVSTREAM_FORMAT_ENTRY* entries, LONG first, LONG count) override;
    HRESULT SetStreamFormats(const QVSTREAM_FORMAT_ENTRY* entries, LONG count) override;
    HRESULT GetSettings(QVRENDER_SETTINGS** settings) override;
    HRESULT FreeSettings(QVRENDER_SETTINGS* settings) override;
    HRESULT AddSource(IQvFileStream* stream, LONG index) override;
    HRESULT SetSummary(IQvSummaryInfo* summary) override;
    HRESULT WriteSummary(DWORD sampleRate) override;
    HRESULT GetFormatTag(IUnknown** tag) override;

    HRESULT SetSettingsRecord(QVRENDER_SETTINGS* settings) override;
    HRESULT GetSettingsRecord(QVRENDER_SETTINGS** settings) override;
    HRESULT SetUseDrm(BOOL use) override;
    HRESULT GetUseDrm(BOOL* use) override;
    HRESULT SetDrmLevel(DWORD level) override;
    HRESULT ReservedOptions(DWORD_PTR, DWORD_PTR, DWORD_PTR) override { return E_NOTIMPL; }

protected:
    void* FindInterface(REFIID iid) override;

    template <typename Stream>
    ComPtr<Stream> FirstSource() const {
        for (const auto& source : sources_)
            if (auto stream = source.As<Stream>()) return stream;
        return {};
    }
    const std::vector<ComPtr<IQvFileStream>>& Sources() const { return sources_; }
    HostSettings& Settings() { return settings_; }
    const std::string& Path() const { return path_; }
    IQvSummaryInfo* Summary() const { return summary_.Get(); }  ///< or NULL
    bool UsesDrm() const { return usesDrm_; }
    DWORD DrmLevel() const { return drmLevel_; }
    /// What all sources take at so many bytes a second, with room for the headers.
    LONGLONG EstimateAt(LONGLONG soundRate, LONGLONG pictureRate) const;
    /// The side file belongs to the first file written.
    HRESULT WriteSideFile(const std::string& path, DWORD sampleRate) const;

private:
    ComPtr<IQvRenderFileClass> class_;
    HostSettings settings_;
    const WriteFileFacts facts_;
    std::string path_;
    bool isBusy_ = false;
    std::vector<ComPtr<IQvFileStream>> sources_;
    std::vector<QVSTREAM_FORMAT_ENTRY> formats_;
    ComPtr<IQvSummaryInfo> summary_;
    bool usesDrm_ = false;
    DWORD drmLevel_ = 150;
};
