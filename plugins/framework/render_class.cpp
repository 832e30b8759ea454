#include "plugins/framework/render_class.h"

#include <algorithm>
#include <cstring>

#include "kernel/runtime/printf.h"
#include "kernel/runtime/registry.h"
#include "kernel/ui/about_box.h"
#include "kernel/ui/web_links.h"
#include "platform/base/text.h"

namespace {

constexpr DWORD LongestSummaryText = 1024;
constexpr UINT BitRate = 71;  // the text that every plug-in has for it

// What each plug-in says of itself.
constexpr UINT NameText = 462, CommentsText = 463, VersionText = 464, CopyrightText = 465, WebText = 466;

}  // namespace

HostSettings HostSettings::Make(IUnknown* site) {
    HostSettings settings;
    if (site) site->QueryInterface(InterfaceId<IQvRenderSettings>, settings.host_.OutVoid());
    if (settings.host_) settings.host_->Alloc(&settings.record_);
    return settings;
}

HostSettings HostSettings::CopyOf(const HostSettings& source) {
    HostSettings copy = Make(source.host_.Get());
    if (copy && FAILED(copy.Assign(source.get()))) copy.Reset();
    return copy;
}

void HostSettings::Reset() {
    if (record_) host_->Free(std::exchange(record_, nullptr));
}

void* HostSettings::ResizeOwnBlock(std::size_t bytes) const {
    QVAUDIO_SETTINGS* const audio = record_->audio;
    void* const block = audio ? Alloc(bytes) : nullptr;
    if (!block) return nullptr;
    if (audio->own) {
        std::memcpy(block, audio->own, std::min<std::size_t>(audio->ownSize, bytes));
        Free(audio->own);
    }
    audio->own = block;
    audio->ownSize = static_cast<DWORD>(bytes);
    return block;
}

HRESULT HostSettings::SetPictureSize(BITMAPINFOHEADER*& header, LONG width, LONG height, QVPIXELTYPE type) const {
    if (!header) header = static_cast<BITMAPINFOHEADER*>(Alloc(sizeof *header));
    if (!header) return E_OUTOFMEMORY;
    return QvVideo_InitBitmapInfo(header, type, width, height, nullptr, 0, nullptr);
}

std::u16string BitRateText(LONG kilobits) { return ToWide(Formatted(PlugInText(BitRate).c_str(), kilobits)); }

void* RenderClassBase::FindInterface(REFIID iid) {
    return iid == InterfaceId<IQvSummaryFieldEnum> && facts_.summaryFields.empty() ? nullptr
                                                                                   : ComObject::FindInterface(iid);
}

HRESULT RenderClassBase::SetIndex(LONG index) {
    index_ = index;
    return S_OK;
}

HRESULT RenderClassBase::SetSite(IQvFileIOManager* site) {
    site_ = ComPtr(site);
    TakeLanguageFrom(site);
    if (!site || defaults_) return S_OK;
    HostSettings defaults = HostSettings::Make(site);
    if (!defaults) return E_OUTOFMEMORY;
    defaults->version = facts_.settingsVersion;
    if (const HRESULT hr = InitDefaults(defaults); FAILED(hr)) return hr;
    defaults_ = std::move(defaults);
    NameAfterTemplate(defaults_, 0);
    return S_OK;
}

HRESULT RenderClassBase::GetSite(IUnknown** site) {
    *site = ComPtr<IUnknown>(site_.Get()).Detach();
    return *site ? S_OK : E_NOINTERFACE;
}

HRESULT RenderClassBase::GetClassID(CLSID* clsid) {
    *clsid = facts_.clsid;
    return S_OK;
}

HRESULT RenderClassBase::GetStreamType(DWORD* type) {
    *type = facts_.streamType;
    return S_OK;
}

HRESULT RenderClassBase::GetCaps(DWORD* caps) {
    *caps = facts_.caps;
    return S_OK;
}

HRESULT RenderClassBase::GetReaderClass(IQvReadFileClass** readerClass) {
    *readerClass = nullptr;
    return site_ ? site_->GetReaderClassByID(readerClass, facts_.reader) : E_FAIL;
}

HRESULT RenderClassBase::GetStrings(LPWSTR title, LONG titleSize, LPWSTR extensions, LONG extensionsSize,
                                    LPWSTR typeName, LONG typeNameSize) {
    PutText(WidePlugInText(facts_.title), title, titleSize);
    PutText(WidePlugInText(facts_.extensions), extensions, extensionsSize);
    PutText(WidePlugInText(facts_.typeName), typeName, typeNameSize);
    return S_OK;
}

/// Whoever made no choice gets the defaults.
HRESULT RenderClassBase::NeedCurrent() {
    if (!current_) current_ = HostSettings::CopyOf(defaults_);
    return current_ ? S_OK : E_OUTOFMEMORY;
}

HRESULT RenderClassBase::CreateInstance(IQvRenderFile** instance, LPCWSTR path, LONG sourceCount,
                                        IQvFileStream** sources) {
    *instance = nullptr;
    HostSettings settings = HostSettings::CopyOf(current_ ? current_ : defaults_);
    if (!settings) return E_OUTOFMEMORY;
    auto made = ComPtr<IQvRenderFile>::Adopt(NewInstance(std::move(settings)));
    HRESULT hr = path ? made->SetPath(path) : S_OK;
    for (LONG i = 0; i < sourceCount && SUCCEEDED(hr); ++i) hr = made->AddSource(sources[i], i);
    if (SUCCEEDED(hr)) *instance = made.Detach();
    return hr;
}

HRESULT RenderClassBase::TemplateCount(LONG* count) {
    *count = static_cast<LONG>(facts_.templates.size());
    return S_OK;
}

void RenderClassBase::NameAfterTemplate(HostSettings& settings, LONG index) {
    settings->ownValue = static_cast<DWORD>(index);
    TemplateName(index, settings->name, MAX_PATH);
    TemplateDescription(index, settings->description, MAX_PATH);
}

HRESULT RenderClassBase::TemplateName(LONG index, LPWSTR out, LONG size) {
    if (!IsTemplate(index)) return S_FALSE;
    PutText(WidePlugInText(facts_.templates[static_cast<std::size_t>(index)].name), out, size);
    return S_OK;
}

HRESULT RenderClassBase::TemplateDescription(LONG index, LPWSTR out, LONG size) {
    if (!IsTemplate(index)) return S_FALSE;
    PutText(WidePlugInText(facts_.templates[static_cast<std::size_t>(index)].description), out, size);
    return S_OK;
}

HRESULT RenderClassBase::SelectTemplate(LONG index) {
    if (const HRESULT hr = NeedCurrent(); FAILED(hr)) return hr;
    const HRESULT hr = FillFromTemplate(current_.get(), index);
    if (hr == S_OK) isDirty_ = false;
    return hr;
}

HRESULT RenderClassBase::TemplateFlags(LONG index, DWORD* version) {
    if (!IsTemplate(index)) return E_FAIL;
    *version = facts_.settingsVersion;
    return S_OK;
}

HRESULT RenderClassBase::FillFromTemplate(QVRENDER_SETTINGS* settings, LONG index) {
    if (!settings) return E_OUTOFMEMORY;
    if (!IsTemplate(index)) return facts_.wrongTemplate;
    HostSettings filled = HostSettings::CopyOf(defaults_);
    if (!filled) return E_OUTOFMEMORY;
    if (const HRESULT hr = FillTemplate(filled, index); FAILED(hr)) return hr;
    NameAfterTemplate(filled, index);
    return filled.Host()->Copy(settings, filled.get());
}

HRESULT RenderClassBase::SaveSettings(IStream* stream, BOOL clearDirty) {
    if (const HRESULT hr = NeedCurrent(); FAILED(hr)) return hr;
    const HRESULT hr = current_.Host()->Save(current_.get(), stream);
    if (SUCCEEDED(hr) && clearDirty) isDirty_ = false;
    return hr;
}

HRESULT RenderClassBase::AfterLoad(HostSettings& settings) {
    const QVVIDEO_SETTINGS* const video = settings->video;
    const QVVIDEO_SETTINGS* const standard = defaults_ ? defaults_->video : nullptr;
    if (!video || !video->format || video->format->biWidth || video->format->biHeight) return S_OK;
    if (!standard || !standard->format) return S_OK;
    return QvVideo_InitBitmapInfo(video->format, QvGetPixelType(standard->format), standard->format->biWidth,
                                  standard->format->biHeight, nullptr, 0, nullptr);
}

HRESULT RenderClassBase::LoadSettings(IStream* stream) {
    HostSettings loaded = HostSettings::Make(site_.Get());
    if (!loaded) return E_OUTOFMEMORY;
    HRESULT hr = loaded.Host()->Load(loaded.get(), stream, facts_.settingsVersion);
    if (SUCCEEDED(hr)) hr = AfterLoad(loaded);
    if (FAILED(hr)) return hr;
    current_ = std::move(loaded);
    isDirty_ = false;
    return S_OK;
}

HRESULT RenderClassBase::SetDefaultSettings(const QVRENDER_SETTINGS* settings) {
    HostSettings derived = HostSettings::Make(site_.Get());
    if (!derived) return E_OUTOFMEMORY;
    HRESULT hr = derived.Assign(settings);
    if (SUCCEEDED(hr)) {
        derived->version = facts_.settingsVersion;
        hr = DeriveDefaults(derived);
    }
    if (FAILED(hr)) return hr;
    defaults_ = std::move(derived);
    NameAfterTemplate(defaults_, 0);
    return hr;
}

HRESULT RenderClassBase::GetSettings(QVRENDER_SETTINGS** settings) {
    *settings = nullptr;
    if (const HRESULT hr = NeedCurrent(); FAILED(hr)) return hr;
    *settings = HostSettings::CopyOf(current_).Release();
    return *settings ? S_OK : E_OUTOFMEMORY;
}

HRESULT RenderClassBase::SetSettings(const QVRENDER_SETTINGS* settings) {
    if (const HRESULT hr = NeedCurrent(); FAILED(hr)) return hr;
    const HRESULT hr = current_.Assign(settings);
    if (SUCCEEDED(hr)) isDirty_ = true;
    return hr;
}

HRESULT RenderClassBase::FreeSettings(QVRENDER_SETTINGS* settings) {
    return defaults_ ? defaults_.Host()->Free(settings) : E_FAIL;
}

HRESULT RenderClassBase::CreatePage(LONG index, IPropertyPage** page) {
    *page = nullptr;
    if (index < 0 || static_cast<std::size_t>(index) >= facts_.pages.size()) return E_NOINTERFACE;
    *page = facts_.pages[static_cast<std::size_t>(index)]();
    return *page ? S_OK : E_OUTOFMEMORY;
}

HRESULT RenderClassBase::Reset() {
    nextField_ = 0;
    return S_OK;
}

HRESULT RenderClassBase::Next(DWORD* id, DWORD* longest) {
    if (nextField_ >= facts_.summaryFields.size()) return S_FALSE;
    *id = facts_.summaryFields[nextField_++];
    *longest = LongestSummaryText;
    return S_OK;
}

HRESULT RenderClassBase::ShowAbout(HWND parent) {
    const std::string name = PlugInText(NameText), comments = PlugInText(CommentsText),
                      version = PlugInText(VersionText), copyright = PlugInText(CopyrightText),
                      webText = PlugInText(WebText);
    const bool hasWebSite = !SharedInformation(SHARED_WEBSITE).empty();
    const QVABOUTBOXINFO information{.pages = QVABOUT_PLUGIN,
                                     .name = name.c_str(),
                                     .version = version.c_str(),
                                     .copyright = copyright.c_str(),
                                     .comments = comments.c_str(),
                                     .webText = webText.c_str(),
                                     .webPage = hasWebSite ? WEBPAGE_HOME : 0};
    QvAboutBox(parent, &information, sizeof information);
    return S_OK;
}
