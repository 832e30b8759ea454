#include "kernel/fileio/template_editor.h"

#include <algorithm>
#include <cstring>

#include "kernel/controls/tab_control.h"
#include "kernel/fileio/plugin_loader.h"
#include "kernel/kernel.h"
#include "kernel/runtime/lang_windows.h"
#include "kernel/runtime/path.h"
#include "kernel/runtime/strings.h"
#include "kernel/ui/dialog_template.h"
#include "kernel/ui/error_box.h"
#include "kernel/ui/msgbox.h"
#include "kernel/ui/ui_resources.h"
#include "kernel/ui/window_tools.h"
#include "platform/base/fault.h"
#include "platform/base/memory.h"
#include "platform/base/text.h"
#include "platform/com/com.h"
#include "platform/controls/button.h"
#include "platform/controls/combo_box.h"
#include "platform/controls/edit.h"
#include "platform/controls/toolbar.h"
#include "platform/shell/file_operation.h"

namespace {

constexpr char PageFrameClass[] = "QvTempEdit_PropPageSite";

constexpr WORD TemplateLabel = 300, DescriptionLabel = 301, TemplateBox = 302, DescriptionEdit = 303;
constexpr int TabBar = 304, PageFrame = 305, Buttons = 306;
constexpr WORD SaveCommand = 307, DeleteCommand = 308;

constexpr UINT TextTitle = 4260, TextTemplate = 4261, TextDescription = 4262, TextOk = 4263, TextCancel = 4264;
constexpr UINT TextSave = 4265, TextDelete = 4266, TextProjectDefault = 4267;
constexpr UINT TextCantModifyDefault = 4268, TextCantModify = 4269, TextCantModifyUntitled = 4270;
constexpr UINT TextCantDeleteDefault = 4271, TextCantDelete = 4272, TextNeedsName = 4273;
constexpr UINT TextUntitled = 4275, TextUntitledDescription = 4276, TextAskOverwrite = 4277, TextAskDelete = 4278;
constexpr DWORD SaveOperation = 23;

constexpr int LongestText = MAX_PATH - 1;  // what the settings have room for
constexpr std::size_t LongestTitle = 31;

constexpr int FrameBorder = 2;
constexpr int FrameMargin = 12;
constexpr int PageMargins = 2 * FrameBorder;

std::string TextOf(HWND dialog, int control) {
    char text[4 * MAX_PATH]{};
    GetDlgItemText(dialog, control, text, sizeof text);
    return text;
}

/// The caller's own data of the template that is shown. Without a store there is none.
class ExtraData {
public:
    ExtraData(IQvRenderFileClass& renderer, IQvTemplateDataStore* store) : renderer_(renderer), store_(store) {}

    HRESULT Open() {
        if (!store_) return S_OK;
        DWORD size = 0;
        store_->GetCurrentData(nullptr, &size);
        shown_.resize(size);
        LONG count = 0;
        renderer_.TemplateCount(&count);
        for (LONG i = 0; i < count; ++i) {
            WCHAR name[MAX_PATH]{};
            renderer_.TemplateName(i, name, MAX_PATH);
            store_->DeleteData(&renderer_, FromWide(name).c_str());
        }
        return size ? S_OK : E_OUTOFMEMORY;
    }
    void Show(const std::string& name, bool isBuiltIn) {
        if (!store_) return;
        auto size = static_cast<DWORD>(shown_.size());
        if (FAILED(store_->GetData(&renderer_, name.c_str(), shown_.data(), &size))) {
            size = static_cast<DWORD>(shown_.size());
            store_->GetDefaultData(shown_.data(), &size);
            if (!isBuiltIn) store_->StoreData(&renderer_, name.c_str(), shown_.data(), size);
        }
        store_->SetCurrentData(shown_.data(), size);
    }
    bool IsChanged() const { return store_ && Current() != shown_; }
    void Keep(const std::string& name) {
        if (!store_) return;
        shown_ = Current();
        store_->StoreData(&renderer_, name.c_str(), shown_.data(), static_cast<DWORD>(shown_.size()));
    }
    void Delete(const std::string& name) {
        if (store_) store_->DeleteData(&renderer_, name.c_str());
    }
    LONG PageCount() const { return store_ ? store_->PageCount(&renderer_) : 0; }
    HRESULT CreatePage(LONG index, IPropertyPage** page) { return store_->CreatePage(&renderer_, index, page); }
    IUnknown* Object() const { return store_; }

private:
    std::vector<BYTE> Current() const {
        std::vector<BYTE> data(shown_.size());
        auto size = static_cast<DWORD>(data.size());
        store_->GetCurrentData(data.data(), &size);
        return data;
    }

    IQvRenderFileClass& renderer_;
    IQvTemplateDataStore* const store_;
    std::vector<BYTE> shown_;
};

struct Page {
    ComPtr<IPropertyPage> page;
    std::string title;
    SIZE size{};
    bool isActive = false;
};

class TemplateEditor {
public:
    TemplateEditor(FileIoManager& manager, IQvRenderFileClass& renderer, const std::array<DWORD_PTR, 5>& pageValues,
                   IQvTemplateDataStore* store)
        : manager_(manager),
          renderer_(renderer),
          index_(renderer.GetIndex()),
          pageValues_(pageValues),
          extra_(renderer, store) {}

    HRESULT Run(HWND parent, LONG* index);

private:
    static INT_PTR DialogProcedure(HWND dialog, UINT message, WPARAM wParam, LPARAM lParam);
    void OnInit();
    void OnCommand(WORD id, WORD notice);
    void OnDestroy();

    // Pages
    void MakePages();
    void AddPage(IPropertyPage* page, IUnknown* object, bool isOfClass);
    void MakeTabs();
    void LayOut();
    void ShowPage(std::size_t number);
    void ChangePage(std::size_t number);
    void RefreshPage();
    Page* CurrentPage() { return currentPage_ < pages_.size() ? &pages_[currentPage_] : nullptr; }

    // Templates
    std::string NameOf(LONG index);
    LONG IndexOf(const std::string& name);
    bool IsBuiltIn(const std::string& name);
    bool IsStored(const std::string& name) { return IndexOf(name) >= 0 && !IsBuiltIn(name); }
    void FillTemplates();
    void ShowTemplate();
    void ChooseTemplate(const std::string& name);
    bool IsUnchanged(const std::string& name, const std::string& description);
    HRESULT Keep(const std::string& name, const std::string& description);
    void SaveTemplate();
    void DeleteTemplate();
    void Accept();

    LONG Tell(UINT style, UINT text, const std::string& name = {}) const {
        return QvMsgBox(dialog_, style, KernelText(text), name.c_str());
    }

    FileIoManager& manager_;
    IQvRenderFileClass& renderer_;
    const LONG index_;
    const std::array<DWORD_PTR, 5> pageValues_;
    ExtraData extra_;
    const ComPtr<PageSite> site_ = ComPtr<PageSite>::Adopt(new PageSite);

    HWND dialog_ = nullptr;
    SIZE startSize_{};  ///< of the dialog without pages
    std::vector<Page> pages_;
    std::size_t currentPage_ = 0;
    // Indexes change with every template that comes or goes, in other windows as well.
    std::string current_, initial_;
    std::string description_;  ///< as the current template has it
    bool isStarting_ = true;
};

// ---- The dialog

DLGTEMPLATE* MakeDialog() {
    constexpr DWORD Visible = WS_CHILD | WS_VISIBLE;
    const auto kind = [](WORD number) { return MAKEINTRESOURCE(number); };
    const QVDLGTEMPLATEITEM items[] = {
        {Visible, 0, 6, 8, 46, 8, TemplateLabel, kind(QVDLGCLASS_STATIC), KernelText(TextTemplate)},
        {Visible | WS_VSCROLL | WS_TABSTOP | CBS_DROPDOWN, 0, 55, 6, 154, 100, TemplateBox, kind(QVDLGCLASS_COMBOBOX),
         ""},
        {Visible, 0, 6, 24, 48, 8, DescriptionLabel, kind(QVDLGCLASS_STATIC), KernelText(TextDescription)},
        {Visible | WS_BORDER | WS_TABSTOP | ES_MULTILINE | ES_AUTOVSCROLL | ES_WANTRETURN, 0, 55, 23, 190, 30,
         DescriptionEdit, kind(QVDLGCLASS_EDIT), ""},
        {Visible | WS_GROUP | WS_TABSTOP | BS_DEFPUSHBUTTON, 0, 141, 66, 50, 14, IDOK, kind(QVDLGCLASS_BUTTON),
         KernelText(TextOk)},
        {Visible | WS_TABSTOP, 0, 195, 66, 50, 14, IDCANCEL, kind(QVDLGCLASS_BUTTON), KernelText(TextCancel)},
    };
    const QVDLGTEMPLATEHEADER header{
        .style = WS_POPUP | WS_CAPTION | WS_SYSMENU | DS_MODALFRAME | DS_SETFONT | DS_CONTEXTHELP,
        .exStyle = WS_EX_CONTROLPARENT,
        .itemCount = static_cast<WORD>(std::size(items)),
        .width = 251,
        .height = 86,
        .title = KernelText(TextTitle),
        .pointSize = 8,
        .face = "MS Sans Serif"};
    return QvCreateDialogTemplate(KernelLanguage(), &header, items);
}

/// An etched edge around the page.
LRESULT PageFrameProcedure(HWND window, UINT message, WPARAM wParam, LPARAM lParam) {
    if (message == WM_NCCALCSIZE) {
        InflateRect(reinterpret_cast<RECT*>(lParam), -FrameBorder, -FrameBorder);
        return 0;
    }
    if (message != WM_NCPAINT) return DefWindowProc(window, message, wParam, lParam);
    RECT place;
    GetWindowRect(window, &place);
    OffsetRect(&place, -place.left, -place.top);
    const HDC dc = GetWindowDC(window);
    DrawEdge(dc, &place, EDGE_ETCHED, BF_RECT);
    ReleaseDC(window, dc);
    return 0;
}

void RegisterPageFrame() {
    static const bool isRegistered = [] {
        const WNDCLASS description{.style = CS_GLOBALCLASS,
                                   .lpfnWndProc = PageFrameProcedure,
                                   .hInstance = KernelModule(),
                                   .hCursor = LoadCursor(nullptr, MAKEINTRESOURCE(IDC_ARROW)),
                                   .hbrBackground = reinterpret_cast<HBRUSH>(COLOR_BTNFACE + 1),
                                   .lpszClassName = PageFrameClass};
        return RegisterClass(&description) != 0;
    }();
    static_cast<void>(isRegistered);
}

HRESULT TemplateEditor::Run(HWND parent, LONG* index) {
    if (const HRESULT hr = extra_.Open(); FAILED(hr)) return hr;
    current_ = initial_ = NameOf(std::max<LONG>(*index, 0));
    DLGTEMPLATE* const dialog = MakeDialog();
    if (!dialog) return E_OUTOFMEMORY;
    const INT_PTR answer =
        QvDialogBoxIndirectParam(KernelLanguage(), dialog, parent, DialogProcedure, reinterpret_cast<LPARAM>(this));
    GlobalFree(dialog);
    *index = std::max<LONG>(IndexOf(answer == IDOK ? current_ : initial_), 0);
    manager_.SelectTemplate(index_, *index);
    if (answer != GuardedFault) return answer == IDOK ? S_OK : S_FALSE;
    QvErrorHandler_MsgBox(parent, MB_ICONEXCLAMATION, QVOPERATION(0), GuardedFault, nullptr, FALSE);
    return GuardedFault;
}

INT_PTR TemplateEditor::DialogProcedure(HWND dialog, UINT message, WPARAM wParam, LPARAM lParam) {
    if (message == WM_INITDIALOG) SetWindowLong(dialog, DWL_USER, lParam);
    auto* const self = reinterpret_cast<TemplateEditor*>(GetWindowLong(dialog, DWL_USER));
    if (!self || (message != WM_INITDIALOG && message != WM_COMMAND && message != WM_DESTROY)) return FALSE;
    self->dialog_ = dialog;
    // A page that crashes closes the editor, and not the program.
    const HRESULT hr = guarded(PlugInPlace, [&] {
        if (message == WM_INITDIALOG) self->OnInit();
        if (message == WM_COMMAND && !self->isStarting_) self->OnCommand(LOWORD(wParam), HIWORD(wParam));
        if (message == WM_DESTROY) self->OnDestroy();
        return S_OK;
    });
    if (FAILED(hr)) EndDialog(dialog, hr);
    return TRUE;
}

void TemplateEditor::OnInit() {
    RECT place;
    GetWindowRect(dialog_, &place);
    startSize_ = {place.right - place.left, place.bottom - place.top};
    SendDlgItemMessage(dialog_, TemplateBox, CB_LIMITTEXT, LongestText, 0);
    SendDlgItemMessage(dialog_, DescriptionEdit, EM_LIMITTEXT, LongestText, 0);
    MakePages();
    MakeTabs();
    LayOut();
    FillTemplates();
    ShowPage(0);
    QvWndCenter(dialog_, GetParent(dialog_), nullptr, QVCENTER_ONETHIRD | QVCENTER_PARENT);
    isStarting_ = false;
}

void TemplateEditor::OnCommand(WORD id, WORD notice) {
    switch (id) {
        case IDOK:
            if (!QvDlgUndropComboBox(dialog_)) Accept();
            break;
        case IDCANCEL:
            if (!QvDlgUndropComboBox(dialog_)) EndDialog(dialog_, 0);
            break;
        case SaveCommand:
            SaveTemplate();
            break;
        case DeleteCommand:
            DeleteTemplate();
            break;
        case TabBar:
            ChangePage(notice);
            break;
        case TemplateBox:
            if (notice == CBN_SELCHANGE) ChooseTemplate(TextOf(dialog_, TemplateBox));
            break;
        default:
            break;
    }
}

void TemplateEditor::OnDestroy() {
    for (Page& page : pages_) {
        if (page.isActive) page.page->Deactivate();
        page.page->SetObjects(0, nullptr);
        page.page->SetPageSite(nullptr);
    }
    pages_.clear();
}

// ---- Pages

void TemplateEditor::MakePages() {
    for (LONG i = 0; i < extra_.PageCount(); ++i) {
        ComPtr<IPropertyPage> page;
        if (FAILED(extra_.CreatePage(i, page.Out()))) return;
        AddPage(page.Get(), extra_.Object(), false);
    }
    for (LONG i = 0; i < renderer_.PageCount(); ++i) {
        ComPtr<IPropertyPage> page;
        if (FAILED(renderer_.CreatePage(i, page.Out()))) return;
        AddPage(page.Get(), &renderer_, true);
    }
}

void TemplateEditor::AddPage(IPropertyPage* page, IUnknown* object, bool isOfClass) {
    if (const auto own = ComPtr(page).As<IQvPropertyPage>(); own && isOfClass)
        own->SetPageValues(pageValues_[0], pageValues_[1], pageValues_[2], pageValues_[3], pageValues_[4]);
    PROPPAGEINFO information{.cb = sizeof information};
    if (FAILED(page->SetPageSite(site_.Get())) || FAILED(page->SetObjects(1, &object)) ||
        FAILED(page->GetPageInfo(&information)))
        return;
    const std::string title = information.pszTitle ? FromWide(information.pszTitle) : "";
    pages_.push_back({ComPtr(page), title, information.size});
    for (const LPWSTR text : {information.pszTitle, information.pszDocString, information.pszHelpFile})
        CoTaskMemFree(text);
}

void TemplateEditor::MakeTabs() {
    RegisterPageFrame();
    const auto make = [&](const char* windowClass, DWORD style, DWORD exStyle, int id, HWND behind) {
        const HWND window = CreateWindowEx(exStyle, windowClass, "", WS_CHILD | style, 0, 0, 0, 0, dialog_,
                                           reinterpret_cast<HMENU>(static_cast<INT_PTR>(id)), KernelModule(), nullptr);
        SetWindowPos(window, behind, 0, 0, 0, 0, SWP_NOMOVE | SWP_NOSIZE | SWP_NOACTIVATE);
        return window;
    };
    const HWND frame = make(PageFrameClass, WS_VISIBLE | WS_CLIPSIBLINGS | WS_CLIPCHILDREN | WS_GROUP,
                            WS_EX_CONTROLPARENT, PageFrame, GetDlgItem(dialog_, DescriptionEdit));
    const HWND tabs = make(QVTABCONTROL_CLASS, WS_GROUP | WS_TABSTOP | QVTCS_FOCUSRECT | QVTCS_CLICKFOCUS,
                           WS_EX_NOPARENTNOTIFY, TabBar, frame);
    std::vector<BYTE> record(sizeof(tQVTABS) + pages_.size() * sizeof(tQVTABITEM));
    auto* const list = reinterpret_cast<tQVTABS*>(record.data());
    list->size = static_cast<DWORD>(record.size());
    list->count = static_cast<DWORD>(pages_.size());
    for (std::size_t i = 0; i < pages_.size(); ++i) {
        const std::string& title = pages_[i].title;
        const std::string shown =
            title.size() <= LongestTitle ? title : title.substr(0, CutAtCharacter(title, LongestTitle - 3)) + "...";
        lstrcpyn(list->items[i].text, shown.c_str(), sizeof list->items[i].text);
        list->items[i].data = static_cast<int>(i);
    }
    SendMessage(tabs, QVTCM_SETTABS, 0, list);

    const HWND toolbar = QvCreateToolbarEmpty(KernelLanguage(), dialog_,
                                              WS_CHILD | WS_VISIBLE | WS_TABSTOP | TBSTYLE_FLAT | TBSTYLE_TOOLTIPS |
                                                  CCS_NODIVIDER | CCS_NOPARENTALIGN | CCS_NORESIZE,
                                              Buttons);
    // Tab comes here from the name that is saved or deleted.
    SetWindowPos(toolbar, GetDlgItem(dialog_, TemplateBox), 0, 0, 0, 0, SWP_NOMOVE | SWP_NOSIZE | SWP_NOACTIVATE);
    const TBADDBITMAP pictures{HINST_COMMCTRL, IDB_STD_SMALL_COLOR};
    SendMessage(toolbar, TB_ADDBITMAP, 0, &pictures);
    const auto button = [](int picture, int command, UINT text) {
        return TBBUTTON{picture, command, TBSTATE_ENABLED, BTNS_BUTTON, 0, reinterpret_cast<INT_PTR>(KernelText(text))};
    };
    const TBBUTTON buttons[] = {button(STD_FILESAVE, SaveCommand, TextSave),
                                button(STD_DELETE, DeleteCommand, TextDelete)};
    SendMessage(toolbar, TB_ADDBUTTONS, std::size(buttons), buttons);
}

/// The dialog grows with its largest page. The tabs hang below the page.
void TemplateEditor::LayOut() {
    SIZE largest{};
    for (const Page& page : pages_) largest = {std::max(largest.cx, page.size.cx), std::max(largest.cy, page.size.cy)};
    const int tabHeight = pages_.size() < 2 ? 0 : QvGetUIFontSize(QVFONT_UIBOLD)->cy + 5;
    const int border = GetSystemMetrics(SM_CXFRAME);
    const int width = std::max<int>(startSize_.cx, largest.cx + 2 * border + 2 * (FrameMargin + FrameBorder));
    const int height = startSize_.cy + tabHeight + largest.cy + PageMargins;

    RECT before, description, box, client;
    GetWindowRect(dialog_, &before);
    SetWindowPos(dialog_, nullptr, 0, 0, width, height, SWP_NOMOVE | SWP_NOZORDER | SWP_NOACTIVATE);
    const int wider = width - (before.right - before.left), higher = height - (before.bottom - before.top);
    for (const int button : {IDOK, IDCANCEL}) QvDlgDeltaControlMove(dialog_, button, wider, higher);
    GetClientRect(dialog_, &client);

    const auto place = [&](int id, int x, int y, int cx, int cy) {
        MoveWindow(GetDlgItem(dialog_, id), x, y, cx, cy, TRUE);
    };
    const auto widen = [&](int id, RECT& area) {
        QvGetWindowRectInParent(GetDlgItem(dialog_, id), &area);
        area.right += wider;
        place(id, area.left, area.top, area.right - area.left, area.bottom - area.top);
    };
    widen(TemplateBox, box);
    widen(DescriptionEdit, description);

    const RECT frame{FrameMargin - border, description.bottom + FrameMargin, client.right - (FrameMargin - border),
                     description.bottom + FrameMargin + largest.cy + PageMargins};
    place(PageFrame, frame.left, frame.top, frame.right - frame.left, frame.bottom - frame.top);
    place(TabBar, frame.left, frame.bottom - FrameBorder, frame.right - frame.left - 1, tabHeight);
    ShowWindow(GetDlgItem(dialog_, TabBar), tabHeight ? SW_SHOW : SW_HIDE);
    SIZE buttons{};
    QvGetToolbarSize(GetDlgItem(dialog_, Buttons), &buttons);
    place(Buttons, description.right - buttons.cx, (box.top + box.bottom - buttons.cy) / 2, buttons.cx, buttons.cy);
}

void TemplateEditor::ShowPage(std::size_t number) {
    const HWND frame = GetDlgItem(dialog_, PageFrame), tabs = GetDlgItem(dialog_, TabBar);
    if (Page* const old = CurrentPage(); old && old->isActive) {
        old->page->Deactivate();
        old->isActive = false;
    }
    currentPage_ = number;
    Page* const page = CurrentPage();
    if (!page) return;
    RECT area;
    GetClientRect(frame, &area);
    page->isActive = SUCCEEDED(page->page->Activate(frame, &area, FALSE));
    SendMessage(tabs, QVTCM_SETCURRENT, number, 0);
}

void TemplateEditor::ChangePage(std::size_t number) {
    if (number == currentPage_ || number >= pages_.size()) return;
    const bool keepsFocus = GetFocus() == GetDlgItem(dialog_, TabBar);
    const Page* const page = CurrentPage();
    if (page->page->IsPageDirty() == S_OK && FAILED(page->page->Apply())) {
        SendDlgItemMessage(dialog_, TabBar, QVTCM_SETCURRENT, currentPage_, 0);
        return;
    }
    ShowPage(number);
    if (keepsFocus) SetFocus(GetDlgItem(dialog_, TabBar));
}

void TemplateEditor::RefreshPage() {
    const Page* const page = CurrentPage();
    if (const auto own = page ? page->page.As<IQvPropertyPage>() : nullptr) own->Refresh();
}

// ---- Templates

std::string TemplateEditor::NameOf(LONG index) {
    WCHAR name[MAX_PATH]{};
    manager_.GetTemplateName(index_, index, name, MAX_PATH);
    return FromWide(name);
}

LONG TemplateEditor::IndexOf(const std::string& name) {
    LONG index = -1;
    return SUCCEEDED(manager_.FindTemplate(&renderer_, ToWide(name).c_str(), &index)) ? index : -1;
}

/// Without regard to case: a stored one of that name would take the built-in one's place.
bool TemplateEditor::IsBuiltIn(const std::string& name) {
    LONG count = 0;
    renderer_.TemplateCount(&count);
    for (LONG i = 0; i < count; ++i) {
        WCHAR builtIn[MAX_PATH]{};
        renderer_.TemplateName(i, builtIn, MAX_PATH);
        if (EqualNoCase(FromWide(builtIn), name)) return true;
    }
    return false;
}

void TemplateEditor::FillTemplates() {
    const HWND box = GetDlgItem(dialog_, TemplateBox);
    SendMessage(box, CB_RESETCONTENT, 0, 0);
    LONG count = 0;
    manager_.GetTemplateCount(index_, &count);
    EnableWindow(box, count > 0);
    for (LONG i = 0; i < count; ++i) {
        if (pageValues_[4] && manager_.GetTemplateValue(index_, i, 8, nullptr, 0) >= 2) continue;
        const std::string name = NameOf(i);
        const LRESULT item = SendMessage(box, CB_ADDSTRING, 0, name.c_str());
        if (EqualNoCase(name, current_)) SendMessage(box, CB_SETCURSEL, static_cast<WPARAM>(item), 0);
    }
    ShowTemplate();
}

void TemplateEditor::ShowTemplate() {
    const LONG index = IndexOf(current_);
    WCHAR description[MAX_PATH]{};
    if (index >= 0) manager_.GetTemplateDescription(index_, index, description, MAX_PATH);
    SetDlgItemText(dialog_, DescriptionEdit, FromWide(description).c_str());
    description_ = TextOf(dialog_, DescriptionEdit);
    EnableWindow(GetDlgItem(dialog_, DescriptionEdit), index >= 0);
    extra_.Show(current_, IsBuiltIn(current_));
}

void TemplateEditor::ChooseTemplate(const std::string& name) {
    const LONG index = IndexOf(name);
    if (index >= 0 && SUCCEEDED(manager_.SelectTemplate(index_, index))) {
        current_ = name;
        ShowTemplate();
        RefreshPage();
        return;
    }
    if (index >= 0 && Tell(MB_OKCANCEL | MB_ICONEXCLAMATION, TextAskDelete, name) == IDOK) {
        manager_.DeleteTemplate(&renderer_, name.c_str());
        extra_.Delete(name);
    }
    manager_.SelectTemplate(index_, std::max<LONG>(IndexOf(current_), 0));
    RefreshPage();
    FillTemplates();
}

bool TemplateEditor::IsUnchanged(const std::string& name, const std::string& description) {
    const Page* const page = CurrentPage();
    return (!page || page->page->IsPageDirty() != S_OK) && renderer_.IsDirty() != S_OK && name == current_ &&
           description == description_ && !extra_.IsChanged();
}

/// Under that name, in the place of an older one. After a failure everything is still there to be saved.
HRESULT TemplateEditor::Keep(const std::string& name, const std::string& description) {
    const Page* const page = CurrentPage();
    HRESULT hr = page ? page->page->Apply() : S_OK;
    QVRENDER_SETTINGS* settings = nullptr;
    if (SUCCEEDED(hr)) hr = renderer_.GetSettings(&settings);
    if (SUCCEEDED(hr)) {
        // What a built-in template says of itself isn't true of what was made from it, nor is "didn't save" once it is.
        const bool isUntrue =
            (IsBuiltIn(current_) && description == description_) ||
            (!EqualNoCase(name, KernelText(TextUntitled)) && description == KernelText(TextUntitledDescription));
        lstrcpynW(settings->name, ToWide(name).c_str(), MAX_PATH);
        lstrcpynW(settings->description, ToWide(isUntrue ? "" : description).c_str(), MAX_PATH);
        hr = renderer_.SetSettings(settings);
        if (SUCCEEDED(hr)) hr = manager_.SaveTemplate(&renderer_, nullptr, 0);
        if (FAILED(hr)) renderer_.SetSettings(settings);  // saving has marked them as saved
        renderer_.FreeSettings(settings);
    }
    if (FAILED(hr)) {
        QvErrorHandler_MsgBox(dialog_, MB_ICONEXCLAMATION, QVOPERATION(SaveOperation), hr, nullptr, FALSE);
        return hr;
    }
    extra_.Keep(name);
    current_ = name;
    return S_OK;
}

void TemplateEditor::SaveTemplate() {
    constexpr UINT Warning = MB_OK | MB_ICONEXCLAMATION;
    std::string name = TextOf(dialog_, TemplateBox);
    const std::string description = TextOf(dialog_, DescriptionEdit);
    QvStripWhiteSpace(name.data());
    name.resize(std::strlen(name.c_str()));
    if (EqualNoCase(name, KernelText(TextProjectDefault))) {
        Tell(Warning, TextCantModifyDefault);
    } else if (EqualNoCase(name, KernelText(TextUntitled))) {
        Tell(Warning, TextCantModifyUntitled);
    } else if (IsBuiltIn(name)) {
        Tell(Warning, TextCantModify, name);
    } else if (name.empty()) {
        Tell(Warning, TextNeedsName);
    } else if (!IsUnchanged(name, description)) {
        if (IsStored(name) && Tell(MB_OKCANCEL | MB_ICONQUESTION, TextAskOverwrite, name) != IDOK) return;
        if (FAILED(Keep(name, description))) return;
        RefreshPage();
        FillTemplates();
    }
}

void TemplateEditor::DeleteTemplate() {
    const std::string name = TextOf(dialog_, TemplateBox);
    if (EqualNoCase(name, KernelText(TextProjectDefault))) {
        Tell(MB_OK | MB_ICONEXCLAMATION, TextCantDeleteDefault);
        return;
    }
    if (IsBuiltIn(name)) {
        Tell(MB_OK | MB_ICONEXCLAMATION, TextCantDelete, name);
        return;
    }
    if (!IsStored(name) || !AskDeleteForGood(dialog_, name)) return;
    if (const HRESULT hr = manager_.DeleteTemplate(&renderer_, name.c_str()); FAILED(hr)) {
        QvErrorHandler_MsgBox(dialog_, MB_ICONEXCLAMATION, QVOPERATION(0), hr, nullptr, FALSE);
        return;
    }
    extra_.Delete(name);
    current_ = NameOf(0);
    if (EqualNoCase(initial_, name)) initial_ = current_;
    manager_.SelectTemplate(index_, 0);
    RefreshPage();
    FillTemplates();
}

/// Nobody's templates are changed without a word: what has changed under a name that is taken is kept as "(Untitled)".
/// A template that another window has deleted meanwhile is there again.
void TemplateEditor::Accept() {
    std::string name = TextOf(dialog_, TemplateBox), description = TextOf(dialog_, DescriptionEdit);
    if (!IsUnchanged(name, description) || IndexOf(name) < 0) {
        QvStripWhiteSpace(name.data());
        name.resize(std::strlen(name.c_str()));
        if (name.empty() || EqualNoCase(name, KernelText(TextProjectDefault)) || IndexOf(name) >= 0 ||
            IsBuiltIn(name)) {
            name = KernelText(TextUntitled);
            description = KernelText(TextUntitledDescription);
        }
        if (FAILED(Keep(name, description))) return;
    }
    EndDialog(dialog_, IDOK);
}

}  // namespace

HRESULT EditRenderTemplates(FileIoManager& manager, IQvRenderFileClass& renderer, HWND parent, LONG* index,
                            const std::array<DWORD_PTR, 5>& pageValues, IQvTemplateDataStore* store) {
    return TemplateEditor(manager, renderer, pageValues, store).Run(parent, index);
}

HRESULT FileIoManager::EditTemplates(LONG renderer, HWND parent, LONG* index, DWORD_PTR value1, DWORD_PTR value2,
                                     DWORD_PTR value3, DWORD_PTR value4, DWORD_PTR value5, DWORD_PTR, DWORD_PTR,
                                     IQvTemplateDataStore* store) {
    ComPtr<IQvRenderFileClass> rendererClass;
    if (const HRESULT hr = GetRendererClass(rendererClass.Out(), renderer); FAILED(hr)) return hr;
    if (rendererClass->PageCount() == 0) return rendererClass->EditSettings(parent, index);
    return EditRenderTemplates(*this, *rendererClass.Get(), parent, index, {value1, value2, value3, value4, value5},
                               store);
}
