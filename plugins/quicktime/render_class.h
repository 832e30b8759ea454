#pragma once

#include "plugins/framework/render_class.h"
#include "plugins/quicktime/session.h"

/// The class object of the movie writer.
class CQTRenderClass final : public RenderClassBase {
public:
    CQTRenderClass();

    HRESULT QueryInterface(REFIID iid, void** object) override;
    HRESULT GetCaps(DWORD* caps) override;
    HRESULT GetFormatText(const QVRENDER_SETTINGS* settings, LPWSTR out, LONG size, LONG kind) override;
    HRESULT GetFormatValue(const QVRENDER_SETTINGS* settings, void* out, DWORD size, LONG kind) override;
    LONG PageCount() override { return session_ ? RenderClassBase::PageCount() : 0; }
    HRESULT ShowAbout(HWND parent) override;

private:
    HRESULT InitDefaults(HostSettings& defaults) override;
    HRESULT DeriveDefaults(HostSettings& defaults) override;
    HRESULT FillTemplate(HostSettings& settings, LONG index) override;
    HRESULT AfterLoad(HostSettings& settings) override;
    IQvRenderFile* NewInstance(HostSettings settings) override;
    HRESULT FollowSource(HostSettings& settings);
    void TakeWhatSourceKeeps(HostSettings& settings);
    void LeaveOutWhatSourceLacks(HostSettings& settings);

    const QuickTimeSession session_;
};
