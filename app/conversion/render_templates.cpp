#include "app/conversion/render_templates.h"

#include "kernel/image/pixeltype.h"

UsualSource::UsualSource()
    : audio{WAVE_FORMAT_PCM, 2, 44100, 176400, 4, 16, 0},
      videoExtra{.size = sizeof videoExtra, .frameRate = 15.0, .pixelAspect = 1.0} {
    QvVideo_InitBitmapInfo(&video, QVPIXEL_RGB24, 320, 240, nullptr, 0, nullptr);
}

HRESULT Render_DescribeUsualSource(IQvFileIOManager* manager, IQvRenderFileClass* renderer) {
    const UsualSource source;
    return manager->SetRendererSourceFormat(renderer->GetIndex(), &source.audio, 1, nullptr, &source.video, 1,
                                            &source.videoExtra, 0);
}
