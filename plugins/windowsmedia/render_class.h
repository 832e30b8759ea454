#pragma once

#include "plugins/windowsmedia/class_ids.h"
#include "plugins/windowsmedia/params.h"

/// The class object of the Windows Media writer, one for each of both formats.
class CWMRenderClass final : public RenderClassBase {
public:
    explicit CWMRenderClass(WMFormat format);

    HRESULT GetFormatText(const QVRENDER_SETTINGS* settings, LPWSTR out, LONG size, LONG kind) override;
    HRESULT GetFormatValue(const QVRENDER_SETTINGS* settings, void* out, DWORD size, LONG kind) override;
    LONG PageCount() override;

private:
    HRESULT InitDefaults(HostSettings& defaults) override;
    HRESULT DeriveDefaults(HostSettings& defaults) override;
    HRESULT FillTemplate(HostSettings& settings, LONG index) override;
    HRESULT AfterLoad(HostSettings& settings) override;
    IQvRenderFile* NewInstance(HostSettings settings) override;
    HRESULT SetPictures(HostSettings& settings);

    const WMFormat format_;
};

/// Whether the user wants texts of the settings in the files; the Summary page, too, depends on it.
bool UsesSummaryTexts(IUnknown* site);

/// Brings the record's plain formats in line with its block: those are what the writer is given.
HRESULT SyncFormats(HostSettings& settings);
