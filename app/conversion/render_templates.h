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

/// Tells a format of a usual film. Templates are offered, edited and saved as if that were to be converted.
HRESULT Render_DescribeUsualSource(IQvFileIOManager* manager, IQvRenderFileClass* renderer);
