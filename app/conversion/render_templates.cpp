#include "app/conversion/render_templates.h"

#include "kernel/image/pixeltype.h"

HRESULT Render_DescribeUsualSource(IQvFileIOManager* manager, IQvRenderFileClass* renderer) {
    const WAVEFORMATEX audio{WAVE_FORMAT_PCM, 2, 44100, 176400, 4, 16, 0};
    BITMAPINFOHEADER video{};
    QvVideo_InitBitmapInfo(&video, QVPIXEL_RGB24, 320, 240, nullptr, 0, nullptr);
    const QVVIDEO_FORMAT_EXTRA extra{.size = sizeof extra, .frameRate = 15.0, .pixelAspect = 1.0};
    return manager->SetRendererSourceFormat(renderer->GetIndex(), &audio, 0, nullptr, &video, 0, &extra, 0);
}
