#pragma once

#include "plugins/framework/write_file.h"

/// A movie being written.
class CQTRenderFile final : public WriteFileBase {
public:
    /// `shape`: how much wider than high the source's pictures look; 0 when nobody knows.
    CQTRenderFile(IQvRenderFileClass* rendererClass, HostSettings settings, double shape)
        : WriteFileBase(rendererClass, std::move(settings), {.tag = "QT4"}), shape_(shape) {}

    HRESULT Render(IQvRenderSink* sink) override;
    HRESULT EstimateSize(LONGLONG* bytes) override;
    HRESULT DeriveFormat() override;

private:
    const double shape_;
};
