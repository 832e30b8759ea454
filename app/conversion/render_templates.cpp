#include "app/conversion/render_templates.h"

#include "kernel/image/pixeltype.h"
#include "kernel/runtime/registry.h"
#include "platform/base/memory.h"
#include "platform/base/text.h"

namespace {

CLSID ClassOf(IQvRenderFileClass& renderer) {
    CLSID format{};
    renderer.GetClassID(&format);
    return format;
}

std::string HashOf(IStream* settings) {
    HGLOBAL block = nullptr;
    if (!settings || FAILED(GetHGlobalFromStream(settings, &block))) return "";
    const std::string_view bytes(static_cast<const char*>(GlobalLock(block)), GlobalSize(block));
    return std::to_string(std::hash<std::string_view>()(bytes));
}

std::string HashOfTemplate(IQvFileIOManager* manager, IQvRenderFileClass& renderer, const std::string& name) {
    return HashOf(Render_CopyTemplate(manager, ClassOf(renderer), name).Get());
}

/// The names of templates that came with scripts, and the hashes that they had then.
UniqueKey TemplatesOfScripts(IQvRenderFileClass& renderer) {
    const CLSID id = ClassOf(renderer);
    char format[MAX_PATH]{};
    QvGuidToString(&id, format, sizeof format);
    return CreateKey(HKEY_CURRENT_USER, std::string(ProductsKey) + "\\Tarvex\\Script Templates\\" + format);
}

}  // namespace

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

bool Render_IsOfOtherScript(IQvFileIOManager* manager, IQvRenderFileClass& renderer, const std::string& name,
                            IStream* settings) {
    const UniqueKey key = TemplatesOfScripts(renderer);
    const std::string stored = HashOfTemplate(manager, renderer, name);
    return key && !stored.empty() && stored == LoadText(key.get(), name.c_str()) && stored != HashOf(settings);
}

void Render_NoteOfScript(IQvFileIOManager* manager, IQvRenderFileClass& renderer, const std::string& name) {
    if (const UniqueKey key = TemplatesOfScripts(renderer))
        StoreText(key.get(), name.c_str(), HashOfTemplate(manager, renderer, name));
}
