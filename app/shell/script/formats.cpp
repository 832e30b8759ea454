#include "app/shell/script/formats.h"

#include <algorithm>
#include <cstring>
#include <memory>

#include "app/conversion/script/render_templates.h"
#include "app/conversion/script/script_document.h"
#include "kernel/fileio/contract/host.h"
#include "kernel/ui/msgbox.h"
#include "platform/base/text.h"
#include "platform/controls/combo_box.h"
#include "platform/window/dialog.h"

namespace {

constexpr UINT TextPlugInNotLoaded = 1;
constexpr int LongestName = 1024;

/// Shows its settings, although it counts no pages.
constexpr CLSID ClassWithPages{0x3C87C297, 0x9D2A, 0x11D3, {0xBB, 0x2E, 0x00, 0x50, 0xDA, 0x1A, 0x5B, 0x06}};
/// Classes whose ids agree so far are the same one in different versions.
constexpr std::size_t FamilyBytes = 10;

int SelectionOf(HWND list) { return static_cast<int>(SendMessage(list, CB_GETCURSEL, 0, 0)); }
void Select(HWND list, int place) { SendMessage(list, CB_SETCURSEL, static_cast<WPARAM>(place), 0); }
int CountOf(HWND list) { return static_cast<int>(SendMessage(list, CB_GETCOUNT, 0, 0)); }

/// NULL for no entry.
template <typename Data>
Data* DataOf(HWND list, int place) {
    if (place < 0 || place >= CountOf(list)) return nullptr;
    return reinterpret_cast<Data*>(SendMessage(list, CB_GETITEMDATA, static_cast<WPARAM>(place), 0));
}

/// The entry owns its data from then on.
template <typename Data>
int AddEntry(HWND list, const std::string& text, Data data) {
    const auto place = static_cast<int>(SendMessage(list, CB_ADDSTRING, 0, text.c_str()));
    if (place >= 0) SendMessage(list, CB_SETITEMDATA, static_cast<WPARAM>(place), new Data(std::move(data)));
    return place;
}

template <typename Data>
void FreeEntries(HWND list) {
    for (int place = CountOf(list); place-- > 0;) delete DataOf<Data>(list, place);
    SendMessage(list, CB_RESETCONTENT, 0, 0);
}

/// The class itself, or else the last one of its family. -1 for none.
int FindFormat(HWND list, REFCLSID wanted) {
    int found = -1;
    for (int place = 0; place < CountOf(list); ++place) {
        const CLSID& renderer = DataOf<FormatItem>(list, place)->renderer;
        if (renderer == wanted) return place;
        if (std::memcmp(&renderer, &wanted, FamilyBytes) == 0) found = place;
    }
    return found;
}

ComPtr<IQvRenderFileClass> RendererOf(REFCLSID clsid, HRESULT& hr) {
    ComPtr<IQvRenderFileClass> renderer;
    hr = program.fileIO ? program.fileIO->GetRendererClassByID(renderer.Out(), clsid) : E_UNEXPECTED;
    return SUCCEEDED(hr) ? renderer : nullptr;
}

/// Scripts have one sound for each film.
bool HasSeveralSounds(IQvRenderFileClass& renderer) {
    QVRENDER_SETTINGS* settings = nullptr;
    if (FAILED(renderer.GetSettings(&settings)) || !settings) return false;
    const bool hasSeveral = settings->audio && settings->audio->value > 1;
    renderer.FreeSettings(settings);
    return hasSeveral;
}

std::string TemplateText(HRESULT (IQvFileIOManager::*ask)(LONG, LONG, LPWSTR, LONG), LONG renderer, LONG index) {
    WCHAR text[LongestName]{};
    (program.fileIO->*ask)(renderer, index, text, LongestName);
    return FromWide(text);
}

}  // namespace

// ---- Formats

HRESULT ScriptWnd_FillFormatCombo(HWND list, CLSID& wanted, bool& isChanged) {
    ScriptWnd_FreeFormatCombo(list);
    isChanged = false;
    ComPtr<IQvFileTypeList> types;
    LONG count = 0;
    HRESULT hr =
        program.fileIO ? program.fileIO->QueryInterface(InterfaceId<IQvFileTypeList>, types.OutVoid()) : E_UNEXPECTED;
    if (SUCCEEDED(hr)) hr = types->Build(nullptr, 0, QVACCESS_RENDERER, 0);
    if (SUCCEEDED(hr)) hr = types->Sort(FALSE);
    if (SUCCEEDED(hr)) hr = types->GetCount(&count);
    CLSID first{};
    for (LONG i = 0; i < count; ++i) {
        QVFILETYPE_ENTRY entry{};
        hr = types->GetEntry(&entry, i);
        if (FAILED(hr)) break;
        if (i == 0) first = entry.clsid;
        AddEntry(list, entry.name, FormatItem{entry.clsid});
    }
    const int found = FindFormat(list, wanted);
    const CLSID chosen = found < 0 ? first : DataOf<FormatItem>(list, found)->renderer;
    isChanged = found < 0 || chosen != wanted;
    wanted = chosen;
    Select(list, found);
    return hr;
}

void ScriptWnd_FreeFormatCombo(HWND list) { FreeEntries<FormatItem>(list); }

HRESULT ScriptWnd_QueryFormatCaps(FormatItem& item) {
    HRESULT hr = S_OK;
    const auto renderer = RendererOf(item.renderer, hr);
    if (!renderer) return hr;
    item.hasAbout = renderer->HasAbout() == S_OK;
    item.hasPages = item.renderer == ClassWithPages || renderer->PageCount() > 0;
    item.isKnown = true;
    return hr;
}

HRESULT ScriptWnd_ShowFormatAbout(HWND owner, REFCLSID clsid) {
    HRESULT hr = S_OK;
    const auto renderer = RendererOf(clsid, hr);
    return renderer ? renderer->ShowAbout(owner) : hr;
}

FormatItem* FormatList_Selected(HWND list) { return DataOf<FormatItem>(list, SelectionOf(list)); }

void FormatList_Select(HWND list, REFCLSID renderer) { Select(list, FindFormat(list, renderer)); }

void FormatList_RemoveSelected(HWND list) {
    QvMsgBoxId(program.language, program.frame, MB_ICONSTOP, TextPlugInNotLoaded);
    const int place = SelectionOf(list);
    const std::unique_ptr<FormatItem> item(DataOf<FormatItem>(list, place));
    SendMessage(list, CB_DELETESTRING, static_cast<WPARAM>(place), 0);
    Select(list, 0);
}

// ---- Templates

HRESULT ScriptWnd_LoadTemplates(HWND list, REFCLSID clsid, std::string& wanted, bool* isMissing) {
    if (isMissing) *isMissing = false;
    if (list) ScriptWnd_FreeTemplateCombo(list);
    HRESULT hr = S_OK;
    const auto renderer = RendererOf(clsid, hr);
    if (!renderer) return hr;
    const ManagerLock lock(program.fileIO);
    hr = Render_DescribeUsualSource(program.fileIO, renderer.Get());
    const LONG index = renderer->GetIndex();
    if (!list) {
        if (!wanted.empty() && SUCCEEDED(program.fileIO->ApplyTemplate(renderer.Get(), wanted.c_str(), nullptr)))
            return hr;
        hr = program.fileIO->SelectTemplate(index, 0);
        wanted = TemplateText(&IQvFileIOManager::GetTemplateName, index, 0);
        if (isMissing) *isMissing = true;
        return hr;
    }
    LONG count = 0, wantedIndex = -1;
    hr = program.fileIO->GetTemplateCount(index, &count);
    // It may be spelled otherwise here: the capitals of names don't count.
    ComPtr<IQvRenderTemplates> templates;
    program.fileIO->QueryInterface(InterfaceId<IQvRenderTemplates>, templates.OutVoid());
    if (templates) templates->FindTemplate(renderer.Get(), ToWide(wanted).c_str(), &wantedIndex);
    int found = -1;
    for (LONG i = 0; i < count; ++i) {
        if (FAILED(program.fileIO->SelectTemplate(index, i)) || HasSeveralSounds(*renderer.Get())) continue;
        const std::string name = TemplateText(&IQvFileIOManager::GetTemplateName, index, i);
        const int place = AddEntry(list, name, TemplateText(&IQvFileIOManager::GetTemplateDescription, index, i));
        if (i != wantedIndex) continue;
        found = place;
        wanted = name;
    }
    if (isMissing) *isMissing = found < 0;
    Select(list, std::max(found, 0));
    return hr;
}

void ScriptWnd_FreeTemplateCombo(HWND list) { FreeEntries<std::string>(list); }

HRESULT ScriptWnd_EditTemplate(ScriptDocument* script) {
    HRESULT hr = S_OK;
    const auto renderer = RendererOf(script->output.format, hr);
    if (!renderer) return hr;
    const LONG index = renderer->GetIndex();
    LONG selected = 0;
    {
        const ManagerLock lock(program.fileIO);
        Render_DescribeUsualSource(program.fileIO, renderer.Get());
        if (FAILED(program.fileIO->ApplyTemplate(renderer.Get(), script->output.templateName.c_str(), &selected))) {
            selected = 0;
            if (hr = program.fileIO->SelectTemplate(index, 0); FAILED(hr)) return hr;
        }
    }
    // For the pages: what they are to fit, and the highest sampling rate, bits and sounds that a script can have.
    const UsualSource source;
    hr = program.fileIO->EditTemplates(index, program.frame, &selected, reinterpret_cast<DWORD_PTR>(&source.audio),
                                       reinterpret_cast<DWORD_PTR>(&source.video), 96000, 24, 1, 1, 1, nullptr);
    if (hr != S_OK) return hr;
    script->output.templateName = TemplateText(&IQvFileIOManager::GetTemplateName, index, selected);
    Script_SetModified(script);
    return hr;
}

std::string TemplateList_Description(HWND list) {
    const auto* const description = DataOf<const std::string>(list, SelectionOf(list));
    return description ? *description : std::string();
}
