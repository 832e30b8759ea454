#pragma once

#include "plugins/framework/write_file.h"

/// A movie being written.
class CQTRenderFile final : public WriteFileBase {
public:
    CQTRenderFile(IQvRenderFileClass* rendererClass, HostSettings settings)
        : WriteFileBase(rendererClass, std::move(settings), {.tag = "QT4"}) {}

    HRESULT Render(IQvRenderSink* sink) override;
    HRESULT EstimateSize(LONGLONG* bytes) override;
    HRESULT DeriveFormat() override;
};
