#pragma once

#include <optional>

#include "plugins/mpeg1/params.h"

/// What is to be converted, as far as settings can follow it.
struct MpegSource {
    LONG width, height;
    double shape;  ///< width to height as it is shown
    double frameRate;
};

/// The class object of the MPEG writer: its templates, and defaults that follow the source.
class CMpegRenderClass final : public RenderClassBase {
public:
    CMpegRenderClass();

    HRESULT GetFormatText(const QVRENDER_SETTINGS* settings, LPWSTR out, LONG size, LONG kind) override;
    HRESULT GetFormatValue(const QVRENDER_SETTINGS* settings, void* out, DWORD size, LONG kind) override;

private:
    HRESULT InitDefaults(HostSettings& defaults) override;
    HRESULT DeriveDefaults(HostSettings& defaults) override;
    HRESULT FillTemplate(HostSettings& settings, LONG index) override;
    HRESULT AfterLoad(HostSettings& settings) override;
    IQvRenderFile* NewInstance(HostSettings settings) override;
    HRESULT FollowSource(HostSettings& settings) const;

    std::optional<MpegSource> source_;
};
