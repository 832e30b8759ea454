#pragma once

#include "plugins/framework/write_file.h"
#include "plugins/mpeg1/params.h"

/// An MPEG file being written.
class CMpegRenderFile final : public WriteFileBase {
public:
    CMpegRenderFile(IQvRenderFileClass* rendererClass, HostSettings settings)
        : WriteFileBase(rendererClass, std::move(settings), {.tag = "LMP"}) {}

    HRESULT Render(IQvRenderSink* sink) override;
    HRESULT EstimateSize(LONGLONG* bytes) override;
    HRESULT DeriveFormat() override;

private:
    HRESULT DeriveAudio(IQvAudioStream* stream, IQvAudioStreamInfo* information);
    HRESULT DeriveVideo(IQvVideoStream* stream);
    QVMPEG_PARAMS* NeedParams();
};
