#include <algorithm>
#include <cstring>

#include "kernel/fileio/file_io_manager.h"
#include "kernel/fileio/render_settings.h"
#include "kernel/fileio/template_store.h"
#include "kernel/kernel.h"
#include "kernel/runtime/results.h"
#include "kernel/runtime/strings.h"
#include "platform/base/fault.h"
#include "platform/base/memory.h"
#include "platform/base/text.h"

// The templates of a renderer are one list: the built-in ones in the class's order, then the users' own.

namespace {

constexpr UINT StringUntitled = 4275;

// A crash in the writer that was chosen last would end the program at each start: it fails the call instead.

LONG BuiltInCount(IQvRenderFileClass* renderer) {
    LONG count = 0;
    return SUCCEEDED(guarded(PlugInPlace, [&] { return renderer->TemplateCount(&count); })) ? count : 0;
}

HRESULT SelectBuiltIn(IQvRenderFileClass* renderer, LONG index) {
    return guarded(PlugInPlace, [=] { return renderer->SelectTemplate(index); });
}

std::string BuiltInName(IQvRenderFileClass* renderer, LONG index) {
    WCHAR name[MAX_PATH] = u"";
    renderer->TemplateName(index, name, MAX_PATH);
    return FromWide(name);
}

LONG FindBuiltIn(IQvRenderFileClass* renderer, const std::string& name) {
    for (LONG i = 0, count = BuiltInCount(renderer); i < count; ++i)
        if (BuiltInName(renderer, i) == name) return i;
    return -1;
}

HRESULT StoredName(IQvRenderFileClass* renderer, LONG index, std::string* name) {
    std::vector<std::string> names;
    ListStoredTemplates(renderer, &names);
    index -= BuiltInCount(renderer);
    if (index < 0 || index >= static_cast<LONG>(names.size())) return QV_E_NOTFOUND;
    *name = names[static_cast<std::size_t>(index)];
    return S_OK;
}

HRESULT ReadStored(IQvRenderFileClass* renderer, LONG index, SavedSettings* settings) {
    std::string name;
    const HRESULT hr = StoredName(renderer, index, &name);
    return FAILED(hr) ? hr : ReadStoredTemplate(renderer, name, settings);
}

HRESULT CopyText(const std::u16string& text, LPWSTR out, LONG size) {
    lstrcpynW(out, text.c_str(), size);
    return S_OK;
}

LONG CopyBlock(const void* source, LONG bytes, void* buffer, LONG size, bool* isCopied) {
    if (!source || !buffer || size < bytes) return 0;
    std::memcpy(buffer, source, static_cast<std::size_t>(bytes));
    *isCopied = true;
    return bytes;
}

LONG FormatField(const WAVEFORMATEX* format, LONG field) {
    if (!format) return 0;
    const LONG fields[] = {format->wFormatTag,
                           format->nChannels,
                           static_cast<LONG>(format->nSamplesPerSec),
                           static_cast<LONG>(format->nAvgBytesPerSec),
                           format->nBlockAlign,
                           format->wBitsPerSample,
                           format->cbSize};
    return fields[field];
}

LONG FormatField(const BITMAPINFOHEADER* format, LONG field) {
    if (!format) return 0;
    const LONG fields[] = {static_cast<LONG>(format->biSize),
                           format->biWidth,
                           format->biHeight,
                           format->biPlanes,
                           format->biBitCount,
                           static_cast<LONG>(format->biCompression),
                           static_cast<LONG>(format->biSizeImage),
                           format->biXPelsPerMeter,
                           format->biYPelsPerMeter,
                           static_cast<LONG>(format->biClrUsed),
                           static_cast<LONG>(format->biClrImportant)};
    return fields[field];
}

LONG AudioValue(const QVAUDIO_SETTINGS& audio, LONG kind, void* buffer, LONG size, bool* isCopied) {
    constexpr LONG FormatBytes = sizeof(WAVEFORMATEX);
    if (kind == 0) {
        // The record holds the format alone, so no extra bytes go with it.
        WAVEFORMATEX format = audio.format;
        format.cbSize = 0;
        return CopyBlock(&format, FormatBytes, buffer, size, isCopied);
    }
    if (kind <= 7) return FormatField(&audio.format, kind - 1);
    if (kind == 8) return static_cast<LONG>(audio.value);
    if (kind == 9) {
        const WAVEFORMATEX* codec = audio.codecFormat;
        return codec ? CopyBlock(codec, FormatBytes + codec->cbSize, buffer, size, isCopied) : 0;
    }
    if (kind <= 16) return FormatField(audio.codecFormat, kind - 10);
    if (kind == 17) return CopyBlock(&audio.extra, sizeof audio.extra, buffer, size, isCopied);
    return sizeof audio.extra;
}

/// `kind` counts from the format's own kind.
LONG VideoValue(const BITMAPINFOHEADER* format, DWORD value, const QVVIDEO_FORMAT_EXTRA& extra, LONG kind, void* buffer,
                LONG size, bool* isCopied) {
    if (kind == 0) return CopyBlock(format, sizeof *format, buffer, size, isCopied);
    if (kind <= 11) return FormatField(format, kind - 1);
    if (kind == 12) return static_cast<LONG>(value);
    if (kind == 13) return CopyBlock(&extra, sizeof extra, buffer, size, isCopied);
    return sizeof extra;
}

LONG SettingsValue(const QVRENDER_SETTINGS& settings, LONG kind, void* buffer, LONG size, bool* isCopied) {
    if (kind < 0 || kind > 48) return 0;
    if (kind <= 18) return settings.audio ? AudioValue(*settings.audio, kind, buffer, size, isCopied) : 0;
    if (!settings.video) return 0;
    const QVVIDEO_SETTINGS& video = *settings.video;
    if (kind <= 33) return VideoValue(video.format, video.value, video.extra, kind - 19, buffer, size, isCopied);
    return VideoValue(video.secondFormat, video.secondValue, video.secondExtra, kind - 34, buffer, size, isCopied);
}

template <typename Ask>
HRESULT AskFormatTexts(FileIoManager& manager, IQvRenderFileClass* rendererClass, LONG index, Ask ask) {
    const UniqueRenderSettings settings = NewRenderSettings();
    ComPtr<IQvRenderFormatText> texts;
    if (!settings) return E_OUTOFMEMORY;
    HRESULT hr = rendererClass->QueryInterface(InterfaceId<IQvRenderFormatText>, texts.OutVoid());
    if (SUCCEEDED(hr)) hr = manager.GetTemplateSettings(rendererClass, index, settings.get());
    return FAILED(hr) ? hr : ask(texts.Get(), settings.get());
}

}  // namespace

HRESULT FileIoManager::IsRendererClassDirty(IQvRenderFileClass* rendererClass) { return rendererClass->IsDirty(); }

HRESULT FileIoManager::LoadTemplate(IQvRenderFileClass* rendererClass, IStream* stream, LPCSTR name) {
    const Guard guard(*this);
    return LoadStoredTemplate(rendererClass, stream, name);
}

HRESULT FileIoManager::ApplyTemplate(IQvRenderFileClass* rendererClass, LPCSTR name, LONG* index) {
    const Guard guard(*this);
    HRESULT hr = S_FALSE;
    if (FAILED(LoadStoredTemplate(rendererClass, nullptr, name))) {
        const LONG builtIn = FindBuiltIn(rendererClass, name);
        if (builtIn < 0) return E_INVALIDARG;
        hr = SelectBuiltIn(rendererClass, builtIn);
    }
    if (FAILED(hr) || !index) return hr;
    const HRESULT found = FindTemplate(rendererClass, ToWide(name).c_str(), index);
    return FAILED(found) ? found : hr;
}

HRESULT FileIoManager::DeleteTemplate(IQvRenderFileClass* rendererClass, LPCSTR name) {
    const Guard guard(*this);
    return DeleteStoredTemplate(rendererClass, name);
}

HRESULT FileIoManager::SaveTemplate(IQvRenderFileClass* rendererClass, IStream* stream, DWORD) {
    const Guard guard(*this);
    return SaveStoredTemplate(rendererClass, stream);
}

HRESULT FileIoManager::TemplateReserved(DWORD) { return E_NOTIMPL; }

HRESULT FileIoManager::GetTemplateCount(LONG renderer, LONG* count) {
    const Guard guard(*this);
    ComPtr<IQvRenderFileClass> rendererClass;
    if (const HRESULT hr = GetRendererClass(rendererClass.Out(), renderer); FAILED(hr)) return hr;
    std::vector<std::string> names;
    ListStoredTemplates(rendererClass.Get(), &names);
    *count = BuiltInCount(rendererClass.Get()) + static_cast<LONG>(names.size());
    return S_OK;
}

HRESULT FileIoManager::SelectTemplate(LONG renderer, LONG index) {
    const Guard guard(*this);
    ComPtr<IQvRenderFileClass> rendererClass;
    if (const HRESULT hr = GetRendererClass(rendererClass.Out(), renderer); FAILED(hr)) return hr;
    if (index < BuiltInCount(rendererClass.Get())) return SelectBuiltIn(rendererClass.Get(), index);
    std::string name;
    const HRESULT hr = StoredName(rendererClass.Get(), index, &name);
    return FAILED(hr) ? hr : LoadStoredTemplate(rendererClass.Get(), nullptr, name);
}

HRESULT FileIoManager::GetTemplateName(LONG renderer, LONG index, LPWSTR out, LONG size) {
    const Guard guard(*this);
    ComPtr<IQvRenderFileClass> rendererClass;
    if (const HRESULT hr = GetRendererClass(rendererClass.Out(), renderer); FAILED(hr)) return hr;
    if (index < BuiltInCount(rendererClass.Get())) return rendererClass->TemplateName(index, out, size);
    std::string name;
    const HRESULT hr = StoredName(rendererClass.Get(), index, &name);
    return FAILED(hr) ? hr : CopyText(ToWide(name), out, size);
}

HRESULT FileIoManager::GetTemplateDescription(LONG renderer, LONG index, LPWSTR out, LONG size) {
    const Guard guard(*this);
    ComPtr<IQvRenderFileClass> rendererClass;
    if (const HRESULT hr = GetRendererClass(rendererClass.Out(), renderer); FAILED(hr)) return hr;
    if (index < BuiltInCount(rendererClass.Get())) return rendererClass->TemplateDescription(index, out, size);
    SavedSettings settings;
    const HRESULT hr = ReadStored(rendererClass.Get(), index, &settings);
    return FAILED(hr) ? hr : CopyText(TextInSettings(settings, SavedDescriptionOffset), out, size);
}

HRESULT FileIoManager::GetTemplateFlags(LONG renderer, LONG index, DWORD* flags) {
    const Guard guard(*this);
    ComPtr<IQvRenderFileClass> rendererClass;
    if (const HRESULT hr = GetRendererClass(rendererClass.Out(), renderer); FAILED(hr)) return hr;
    if (index < BuiltInCount(rendererClass.Get())) return rendererClass->TemplateFlags(index, flags);
    SavedSettings settings;
    if (const HRESULT hr = ReadStored(rendererClass.Get(), index, &settings); FAILED(hr)) return hr;
    if (settings.size() < SavedVersionOffset + sizeof *flags) return E_UNEXPECTED;
    std::memcpy(flags, &settings[SavedVersionOffset], sizeof *flags);
    return S_OK;
}

HRESULT FileIoManager::GetTemplateSettings(IQvRenderFileClass* rendererClass, LONG index, QVRENDER_SETTINGS* settings) {
    const Guard guard(*this);
    if (index < BuiltInCount(rendererClass)) {
        ComPtr<IQvRenderTemplateSelect> select;
        const HRESULT hr = rendererClass->QueryInterface(InterfaceId<IQvRenderTemplateSelect>, select.OutVoid());
        return FAILED(hr) ? hr : select->FillFromTemplate(settings, index);
    }
    SavedSettings saved;
    ComPtr<IStream> stream;
    if (const HRESULT hr = ReadStored(rendererClass, index, &saved); FAILED(hr)) return hr;
    if (const HRESULT hr = CreateStreamOnHGlobal(nullptr, TRUE, stream.Out()); FAILED(hr)) return hr;
    if (const HRESULT hr = stream->Write(saved.data(), static_cast<ULONG>(saved.size()), nullptr); FAILED(hr))
        return hr;
    stream->Seek(0, STREAM_SEEK_SET, nullptr);
    return LoadRenderSettings(settings, stream.Get(), QVRENDER_SETTINGS_VERSION);
}

HRESULT FileIoManager::FindTemplate(IQvRenderFileClass* rendererClass, LPCWSTR wideName, LONG* index) {
    if (!index) return QV_E_NOTFOUND;
    const Guard guard(*this);
    const std::string name = FromWide(wideName);
    *index = FindBuiltIn(rendererClass, name);
    if (*index >= 0) return S_OK;
    std::vector<std::string> names;
    ListStoredTemplates(rendererClass, &names);
    // As the store itself knows them.
    const auto found = std::ranges::find_if(names, [&](const auto& stored) { return EqualNoCase(stored, name); });
    if (found == names.end()) return QV_E_NOTFOUND;
    *index = BuiltInCount(rendererClass) + static_cast<LONG>(found - names.begin());
    return S_OK;
}

HRESULT FileIoManager::GetTemplateFormatText(IQvRenderFileClass* rendererClass, LONG index, LPWSTR out, LONG size,
                                             LONG kind) {
    return AskFormatTexts(*this, rendererClass, index,
                          [=](IQvRenderFormatText* texts, const QVRENDER_SETTINGS* settings) {
                              return texts->GetFormatText(settings, out, size, kind);
                          });
}

HRESULT FileIoManager::GetTemplateFormatValue(IQvRenderFileClass* rendererClass, LONG index, void* out, DWORD size,
                                              LONG kind) {
    return AskFormatTexts(*this, rendererClass, index,
                          [=](IQvRenderFormatText* texts, const QVRENDER_SETTINGS* settings) {
                              return texts->GetFormatValue(settings, out, size, kind);
                          });
}

LONG FileIoManager::GetTemplateValue(LONG renderer, LONG index, LONG kind, void* buffer, LONG size) {
    const Guard guard(*this);
    ComPtr<IQvRenderFileClass> rendererClass;
    const UniqueRenderSettings settings = NewRenderSettings();
    if (!settings || FAILED(GetRendererClass(rendererClass.Out(), renderer))) return 0;
    bool isCopied = false;
    LONG value = 0;
    if (kind == 49) {
        isCopied = SUCCEEDED(GetTemplateFormatValue(rendererClass.Get(), index, buffer, static_cast<DWORD>(size),
                                                    QVFORMATVALUE_VIDEOCODEC));
        value = isCopied ? 4 : 0;
    } else if (SUCCEEDED(GetTemplateSettings(rendererClass.Get(), index, settings.get()))) {
        value = SettingsValue(*settings, kind, buffer, size, &isCopied);
    }
    if (!isCopied && buffer && size >= static_cast<LONG>(sizeof value)) std::memcpy(buffer, &value, sizeof value);
    return value;
}

HRESULT FileIoManager::DeleteUntitledTemplates(LONG renderer, LPSTR name) {
    const Guard guard(*this);
    const PlugInList& renderers = List(PlugInPart::Renderer);
    if (renderer < 0 || renderer >= static_cast<LONG>(renderers.size())) return E_UNEXPECTED;
    LPCSTR untitled = KernelText(StringUntitled);
    HRESULT hr = S_FALSE;
    for (PlugInRecord* record : renderers) {
        const auto rendererClass = (*record)[PlugInPart::Renderer].object.As<IQvRenderFileClass>();
        if (!rendererClass) continue;
        DeleteStoredTemplate(rendererClass.Get(), untitled);
        hr = S_OK;
    }
    if (name && std::strcmp(name, untitled) == 0) *name = 0;
    return hr;
}

HRESULT FileIoManager::SetRendererSourceFormat(LONG renderer, const WAVEFORMATEX* audio, DWORD audioValue,
                                               const QVAUDIO_FORMAT_EXTRA* audioExtra, const BITMAPINFOHEADER* video,
                                               DWORD videoValue, const QVVIDEO_FORMAT_EXTRA* videoExtra, DWORD) {
    const Guard guard(*this);
    ComPtr<IQvRenderFileClass> rendererClass;
    if (const HRESULT hr = GetRendererClass(rendererClass.Out(), renderer); FAILED(hr)) return hr;
    DWORD type = 0;
    rendererClass->GetStreamType(&type);

    // A record over the caller's formats, which the class copies from.
    QVRENDER_SETTINGS source{};
    QVAUDIO_SETTINGS sourceAudio{};
    QVVIDEO_SETTINGS sourceVideo{};
    source.size = QVRENDER_SETTINGS_SIZE;
    if (type & QVSTREAM_AUDIO && audio) {
        sourceAudio.format = *audio;
        sourceAudio.value = audioValue;
        if (audioExtra) sourceAudio.extra = *audioExtra;
        source.audio = &sourceAudio;
    }
    if (type & QVSTREAM_VIDEO && video) {
        sourceVideo.format = sourceVideo.secondFormat = const_cast<BITMAPINFOHEADER*>(video);
        sourceVideo.value = videoValue;
        if (videoExtra) sourceVideo.extra = sourceVideo.secondExtra = *videoExtra;
        source.video = &sourceVideo;
    }
    return guarded(PlugInPlace, [&] { return rendererClass->SetDefaultSettings(&source); });
}
