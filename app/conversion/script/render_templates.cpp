#include "app/conversion/script/render_templates.h"

#include "kernel/image/pixeltype.h"
#include "platform/base/text.h"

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

bool Render_HasTemplate(IQvFileIOManager* manager, IQvRenderFileClass* renderer, const std::string& name) {
    ComPtr<IQvRenderTemplates> templates;
    LONG index = 0;
    manager->QueryInterface(InterfaceId<IQvRenderTemplates>, templates.OutVoid());
    return templates && SUCCEEDED(templates->FindTemplate(renderer, ToWide(name).c_str(), &index));
}

ComPtr<IStream> Render_CopyTemplate(IQvFileIOManager* manager, const GUID& format, const std::string& name) {
    ComPtr<IQvRenderFileClass> renderer;
    ComPtr<IStream> settings;
    if (!manager || FAILED(manager->GetRendererClassByID(renderer.Out(), format))) return {};
    if (FAILED(CreateStreamOnHGlobal(nullptr, TRUE, settings.Out()))) return {};
    const ManagerLock lock(manager);
    IStream* const target = ComPtr(settings).Detach();  // the manager releases it
    return SUCCEEDED(manager->LoadTemplate(renderer.Get(), target, name.c_str())) ? settings : nullptr;
}
