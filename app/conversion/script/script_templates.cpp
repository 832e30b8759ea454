#include "app/conversion/script/script_templates.h"

#include "app/conversion/script/render_templates.h"
#include "app/program_texts.h"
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

std::string HashOfTemplate(IQvRenderFileClass& renderer, const std::string& name) {
    return HashOf(Render_CopyTemplate(program.fileIO, ClassOf(renderer), name).Get());
}

/// The names of templates that came with scripts, and the hashes that they had then.
UniqueKey TemplatesOfScripts(IQvRenderFileClass& renderer) {
    const CLSID id = ClassOf(renderer);
    char format[MAX_PATH]{};
    QvGuidToString(&id, format, sizeof format);
    return CreateKey(HKEY_CURRENT_USER, std::string(ProductsKey) + "\\Tarvex\\Script Templates\\" + format);
}

/// Just saved from a script.
void NoteTemplate(IQvRenderFileClass& renderer, const std::string& name) {
    if (const UniqueKey key = TemplatesOfScripts(renderer))
        StoreText(key.get(), name.c_str(), HashOfTemplate(renderer, name));
}

/// Whether it came with a script that had other settings, and is still as it was then. The renderer loses its own.
bool IsOfOtherScript(IQvRenderFileClass& renderer, const std::string& name, IStream* settings) {
    const UniqueKey key = TemplatesOfScripts(renderer);
    const std::string stored = HashOfTemplate(renderer, name);
    return key && !stored.empty() && stored == LoadText(key.get(), name.c_str()) && stored != HashOf(settings);
}

/// The same for the renderer's own settings.
bool IsOfOtherScript(IQvRenderFileClass& renderer, const std::string& name) {
    ComPtr<IStream> settings;
    return SUCCEEDED(CreateStreamOnHGlobal(nullptr, TRUE, settings.Out())) &&
           SUCCEEDED(renderer.SaveSettings(settings.Get(), FALSE)) && IsOfOtherScript(renderer, name, settings.Get());
}

struct SettingsReturner {
    IQvRenderFileClass* renderer;
    void operator()(QVRENDER_SETTINGS* settings) const { renderer->FreeSettings(settings); }
};

}  // namespace

HRESULT Script_KeepTemplate(IQvRenderFileClass& renderer, std::string* name) {
    QVRENDER_SETTINGS* record = nullptr;
    if (const HRESULT hr = renderer.GetSettings(&record); FAILED(hr)) return hr;
    const std::unique_ptr<QVRENDER_SETTINGS, SettingsReturner> settings(record, {&renderer});
    *name = FromWide(settings->name);
    const std::string untitled = ProgramText(TEXT_UNTITLED);
    if (name->empty() || *name == "Project Default") *name = untitled;
    if (*name != untitled && Render_HasTemplate(program.fileIO, &renderer, *name) &&
        !IsOfOtherScript(renderer, *name)) {
        if (SUCCEEDED(program.fileIO->ApplyTemplate(&renderer, name->c_str(), nullptr))) return S_OK;
        *name = untitled;
    }
    const auto keep = [&] {
        lstrcpynW(settings->name, ToWide(*name).c_str(), MAX_PATH);
        const HRESULT hr = renderer.SetSettings(settings.get());
        return FAILED(hr) ? hr : program.fileIO->SaveTemplate(&renderer, nullptr, 0);
    };
    if (*name != untitled && SUCCEEDED(keep())) {
        NoteTemplate(renderer, *name);
        return S_OK;
    }
    *name = untitled;  // a full home disk has no room for others
    return keep();
}

void Script_RestoreTemplate(const ScriptDocument& script) {
    const OutputSettings& output = script.output;
    ComPtr<IQvRenderFileClass> renderer;
    IStream* const settings = script.templateSettings.Get();
    if (!settings || !program.fileIO) return;
    if (FAILED(program.fileIO->GetRendererClassByID(renderer.Out(), output.format))) return;
    const ManagerLock lock(program.fileIO);
    const std::string& name = output.templateName;
    const bool isOfOther = IsOfOtherScript(*renderer.Get(), name, settings);
    if (!isOfOther && Render_HasTemplate(program.fileIO, renderer.Get(), name)) return;
    settings->Seek(0, STREAM_SEEK_SET, nullptr);
    // The renderer still knows the last film, and leaves out what that lacked.
    HRESULT hr = Render_DescribeUsualSource(program.fileIO, renderer.Get());
    if (SUCCEEDED(hr)) hr = renderer->LoadSettings(settings);
    if (SUCCEEDED(hr)) hr = program.fileIO->SaveTemplate(renderer.Get(), nullptr, 0);
    if (FAILED(hr)) return;
    if (isOfOther) NoteTemplate(*renderer.Get(), name);
}
