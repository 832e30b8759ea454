#pragma once

#include "plugins/framework/write_file.h"
#include "plugins/windowsmedia/class_ids.h"
#include "plugins/windowsmedia/params.h"

struct IWMWriter;

struct WMWriteFacts {
    WMFormat format;
    bool usesSummaryTexts;  ///< of the settings, where the film has none
};

/// A Windows Media file being written.
class CWMRenderFile final : public WriteFileBase {
public:
    CWMRenderFile(IQvRenderFileClass* rendererClass, HostSettings settings, const WMWriteFacts& facts)
        : WriteFileBase(rendererClass, std::move(settings), {.hasOptions = true}), facts_(facts) {}

    HRESULT Render(IQvRenderSink* sink) override;
    HRESULT WriteSummary(DWORD sampleRate) override;
    HRESULT EstimateSize(LONGLONG* bytes) override;
    HRESULT DeriveFormat() override;

private:
    HRESULT MakeProfile(IWMProfile** profile);
    HRESULT DeriveAudio(IQvAudioStreamInfo* information);
    HRESULT DeriveVideo(IQvVideoStream* stream);
    HRESULT NeedParams();

    const WMWriteFacts facts_;
};
