#pragma once

#include "app/program.h"

// Formats and their templates, as scripts name them.

/// Nobody else changes the current settings of the renderer classes meanwhile.
class ManagerLock {
public:
    explicit ManagerLock(IQvFileIOManager* manager) : manager_(manager) { manager_->Lock(); }
    ~ManagerLock() { manager_->Unlock(); }
    ManagerLock(const ManagerLock&) = delete;
    ManagerLock& operator=(const ManagerLock&) = delete;

private:
    IQvFileIOManager* manager_;
};

/// A usual film. Templates are offered, edited and saved as if that were to be converted.
struct UsualSource {
    UsualSource();
    WAVEFORMATEX audio;
    BITMAPINFOHEADER video{};
    QVVIDEO_FORMAT_EXTRA videoExtra{};
};
/// Tells a format of it.
HRESULT Render_DescribeUsualSource(IQvFileIOManager* manager, IQvRenderFileClass* renderer);

/// Also one that can't be read now: its disk may be away.
bool Render_HasTemplate(IQvFileIOManager* manager, IQvRenderFileClass* renderer, const std::string& name);

/// The settings of a user's own template as they are now: another window may change or delete it meanwhile. None for
/// the templates that come with a format.
ComPtr<IStream> Render_CopyTemplate(IQvFileIOManager* manager, const GUID& format, const std::string& name);
