#include "app/shell/effects/editor.h"

#include <algorithm>

#include "app/conversion/script/installed_effects.h"
#include "app/program_texts.h"
#include "app/shell/effects/chain_rewrite.h"
#include "app/shell/effects/guard.h"
#include "app/shell/effects/help.h"
#include "app/shell/effects/pages.h"
#include "app/shell/effects/presets.h"
#include "app/shell/frame/frame.h"
#include "app/shell/skin/skin.h"
#include "app/shell/toolbars/toolbars.h"
#include "kernel/ui/help_files.h"
#include "kernel/ui/ui_resources.h"
#include "kernel/ui/window_tools.h"
#include "platform/controls/button.h"
#include "platform/controls/combo_box.h"
#include "platform/window/dialog.h"

namespace {

constexpr UINT EditorPane = 300;
constexpr LONG SettingsId = 1800;
constexpr int OkButton = 215;
constexpr int CancelButton = 216;
constexpr int SizeGrip = 209;
constexpr DWORD DialogStyle = WS_POPUP | WS_CAPTION | WS_SYSMENU | WS_THICKFRAME;
constexpr POINT SmallestWindow{300, 100};

constexpr DWORD HelpTexts[][2] = {{OkButton, 65800},
                                  {CancelButton, 65800},
                                  {FxPages::TabsId, 65350},
                                  {FxPresetRow::ComboId, 65400},
                                  {FxPresetRow::SaveCommand, 65500},
                                  {FxPresetRow::DeleteCommand, 65550},
                                  {FxPresetRow::HelpCommand, 65600},
                                  {}};

// ---- Where everything lies

constexpr int Edge = 3;
constexpr int TitleHeight = 17;
constexpr int Indent = 8;
constexpr int GroupMargin = 6;
constexpr int ButtonColumnMargin = 16;
constexpr int FewestPresetCharacters = 8;
constexpr int MostPresetCharacters = 64;

struct EditorSizes {
    SIZE digit;
    int tabHeight = 0;  ///< 0 without tabs
    SIZE page;
    int label;  ///< the width of "Preset:"
    SIZE toolbar;

    SIZE Button() const { return {digit.cx * 50 / 4, digit.cy * 14 / 8}; }
    int PresetTop() const { return Edge + 21 + 2 * std::min<int>(GroupMargin, digit.cy / 2); }
    int PageTop() const { return PresetTop() + digit.cy + 15 + GroupMargin; }
};

struct EditorPlaces {
    RECT title, label, combo, toolbar, page, tabs, group, ok, cancel, grip;
};

/// A window around the largest page.
SIZE ClientFor(const EditorSizes& sizes) {
    const int right = Edge + Indent + std::max<int>(sizes.page.cx, 32 * sizes.digit.cx) + 2 * GroupMargin;
    return {right + ButtonColumnMargin + sizes.Button().cx + Indent,
            sizes.PageTop() + std::max<int>(sizes.page.cy + sizes.tabHeight, 4 * sizes.digit.cy) + 4 * GroupMargin};
}

EditorPlaces LayOut(const EditorSizes& sizes, SIZE client) {
    EditorPlaces places;
    const SIZE button = sizes.Button();
    const int left = Edge + Indent, top = sizes.PresetTop();
    const int buttonLeft = client.cx - Indent - button.cx;
    const int right = buttonLeft - ButtonColumnMargin;  // of the group
    places.title = {left, Edge, client.cx - Edge, Edge + TitleHeight};
    places.group = {left, top - GroupMargin, right, client.cy - 2 * GroupMargin};
    places.ok = {buttonLeft, places.group.top, buttonLeft + button.cx, places.group.top + button.cy};
    places.cancel = places.ok;
    OffsetRect(&places.cancel, 0, button.cy + 5);

    const int rowLeft = left + GroupMargin, rowRight = right - GroupMargin;
    const int rowHeight = sizes.digit.cy + 8;
    const int comboLeft = std::min(rowLeft + sizes.label + 7, rowRight);
    const int rowWidth = std::min<int>(rowRight - comboLeft, MostPresetCharacters * sizes.digit.cx + sizes.toolbar.cx);
    // Where there is no room for both, the name is what counts.
    const bool hasToolbar = rowWidth - sizes.toolbar.cx > FewestPresetCharacters * sizes.digit.cx;
    const int toolbarLeft = comboLeft + rowWidth - (hasToolbar ? static_cast<int>(sizes.toolbar.cx) : 0);
    const int toolbarTop = top + (rowHeight - static_cast<int>(sizes.toolbar.cy)) / 2;
    places.label = {rowLeft, top, comboLeft, top + rowHeight};
    places.combo = {comboLeft, top, toolbarLeft - (hasToolbar ? GroupMargin : 0), top + rowHeight * 8};
    places.toolbar = {toolbarLeft, toolbarTop, comboLeft + rowWidth, toolbarTop + sizes.toolbar.cy};

    const int pageTop = sizes.PageTop(), pageBottom = places.group.bottom - GroupMargin - sizes.tabHeight;
    places.page = {rowLeft, pageTop, rowRight,
                   std::clamp<int>(pageTop + sizes.page.cy, pageTop, std::max(pageBottom, pageTop))};
    places.tabs = {rowLeft, places.page.bottom, rowRight, places.page.bottom + sizes.tabHeight};
    const int grip = GetSystemMetrics(SM_CXVSCROLL);
    places.grip = {client.cx - grip, client.cy - grip, client.cx, client.cy};
    return places;
}

// ---- The window

struct FxViewPane : Pane {
    FxViewPane(const FxChain& edited, int entry, std::string& preset);
    ~FxViewPane() override;

    LRESULT Create();
    void Place();
    void Paint(HDC dc) const;
    void Command(UINT id, UINT notice);
    /// The preset in the list, if the effect still has its settings. Those of colleagues, which came with the script,
    /// aren't there and keep their names.
    std::string ResultingName() const;
    EditorSizes Sizes() const;

    const FxChain& chain;
    const int index;
    std::string& name;  ///< the caller's: of the preset, before and after
    const std::string title;
    ComPtr<IQvFilterWrapper> effect;
    FxPages pages;
    FxPresetRow presets;
    EditorPlaces places{};
};

int TabHeight() { return QvGetUIFontSize(QVFONT_UIBOLD)->cy + 5; }

FxViewPane& Of(Pane& pane) { return static_cast<FxViewPane&>(pane); }

LRESULT ShowHelp(const FxViewPane& editor, LPARAM lParam) {
    auto* const help = reinterpret_cast<HELPINFO*>(lParam);
    if (!help || help->iContextType != HELPINFO_WINDOW) return FALSE;
    if (help->iCtrlId == FxPresetRow::ToolbarId) QvHelp_HitTestToolbar(editor.presets.Toolbar(), help);
    QvHelp_ContextPopupHelp(QVHELP_WINHELP, editor.window, 0, help->iCtrlId, *HelpTexts, nullptr);
    return TRUE;
}

LRESULT OnMessage(Pane& pane, UINT message, WPARAM wParam, LPARAM lParam) {
    FxViewPane& editor = Of(pane);
    switch (message) {
        case WM_CREATE:
            return editor.Create();
        case WM_SIZE:
        case WM_SYSCOLORCHANGE:
        case WM_SETTINGCHANGE:
            editor.Place();
            return 0;
        case WM_ERASEBKGND:
            editor.Paint(reinterpret_cast<HDC>(wParam));
            return TRUE;
        case WM_GETMINMAXINFO:
            reinterpret_cast<MINMAXINFO*>(lParam)->ptMinTrackSize = SmallestWindow;
            return 0;
        case WM_HELP:
            return ShowHelp(editor, lParam);
        case WM_COMMAND:
            editor.Command(LOWORD(wParam), HIWORD(wParam));
            return 0;
        case WM_DESTROY:
            PaneLayout_Save(SettingsId, Pane_LayoutOf(pane));
            editor.pages.Release();
            return 0;
        default:
            return Pane_Default(pane, message, wParam, lParam);
    }
}

/// Nothing that is dragged here belongs here.
LRESULT OnDrop(Pane&, OpenList*, POINT, int mode) {
    if (mode == DROP_HOVER) return IDC_NO;
    return mode == DROP_RIGHTBUTTON;
}

const PaneDescriptor Kind{.message = OnMessage, .drop = OnDrop};

FxViewPane::FxViewPane(const FxChain& edited, int entry, std::string& preset)
    : Pane(Kind, EditorPane),
      chain(edited),
      index(entry),
      name(preset),
      title(PlugInList_GetName(edited.entries[static_cast<std::size_t>(entry)].classId)) {
    AskEffect([this] {
        HRESULT hr = QvAudio_CreateFilterWrapper(effect.Out());
        if (SUCCEEDED(hr)) hr = effect->Attach(FxChain_GetPluginFilter(&chain, index).Get());
        return hr;
    });
    if (effect) pages.Load(*effect.Get());
}

FxViewPane::~FxViewPane() {
    pages.Release();
    IQvFilterWrapper* const wrapper = effect.Detach();
    if (wrapper) AskEffect([wrapper] { return wrapper->Release(), S_OK; });
}

LRESULT FxViewPane::Create() {
    presets.Create(window);
    presets.Fill(effect.Get(), name);
    pages.Create(window);
    const auto addButton = [this](int id, LPCSTR text, DWORD style) {
        const HWND button =
            CreateWindowEx(WS_EX_NOPARENTNOTIFY, "Button", text, WS_CHILD | WS_VISIBLE | WS_TABSTOP | style, 0, 0, 0, 0,
                           window, ChildId(id), program.instance, nullptr);
        SendMessage(button, WM_SETFONT, reinterpret_cast<WPARAM>(QvGetUIFont(QVFONT_UI)), FALSE);
    };
    addButton(OkButton, "&OK", BS_DEFPUSHBUTTON);
    addButton(CancelButton, "&Cancel", BS_PUSHBUTTON);
    CreateWindowEx(0, "Scrollbar", "", WS_CHILD | WS_VISIBLE | SBS_SIZEGRIP, 0, 0, 0, 0, window, ChildId(SizeGrip),
                   program.instance, nullptr);
    SetFocus(presets.Combo());
    return 0;
}

EditorSizes FxViewPane::Sizes() const {
    SIZE label;
    const std::string text = ProgramText(TEXT_PRESET);
    QvGetTextExtent(QvGetUIFont(QVFONT_UI), text.c_str(), static_cast<int>(text.size()), &label);
    return {.digit = *QvGetUIFontSize(QVFONT_UI),
            .tabHeight = pages.HasTabs() ? TabHeight() : 0,
            .page = pages.Size(),
            .label = label.cx,
            .toolbar = presets.Toolbar() ? Toolbar_GetSize(presets.Toolbar()) : SIZE{}};
}

void FxViewPane::Place() {
    RECT client;
    GetClientRect(window, &client);
    places = LayOut(Sizes(), {client.right, client.bottom});
    PlaceWindow(presets.Combo(), places.combo);
    PlaceWindow(presets.Toolbar(), places.toolbar);
    PlaceWindow(GetDlgItem(window, OkButton), places.ok);
    PlaceWindow(GetDlgItem(window, CancelButton), places.cancel);
    PlaceWindow(GetDlgItem(window, SizeGrip), places.grip);
    pages.Place(places.page, places.tabs);
    InvalidateRect(window, nullptr, TRUE);
}

void FxViewPane::Paint(HDC dc) const {
    RECT client;
    GetClientRect(window, &client);
    Skin_FillRect(frame->skin, dc, client);
    FillRect(dc, &places.group, GetSysColorBrush(COLOR_BTNFACE));
    RECT group = places.group;
    DrawEdge(dc, &group, EDGE_ETCHED, BF_RECT);
    SetBkMode(dc, TRANSPARENT);
    SetTextColor(dc, GetSysColor(COLOR_BTNTEXT));
    const auto write = [dc](UINT font, const std::string& text, RECT place) {
        const HGDIOBJ old = SelectObject(dc, QvGetUIFont(font));
        DrawText(dc, text.c_str(), static_cast<int>(text.size()), &place,
                 DT_LEFT | DT_VCENTER | DT_SINGLELINE | DT_END_ELLIPSIS | DT_NOPREFIX);
        SelectObject(dc, old);
    };
    write(QVFONT_UIBOLD, title, places.title);
    write(QVFONT_UI, ProgramText(TEXT_PRESET), places.label);
}

std::string FxViewPane::ResultingName() const {
    const std::string typed = presets.Name(), untitled = ProgramText(TEXT_UNTITLED);
    if (typed != untitled && effect && FxPreset_IsShown(*effect.Get(), typed)) return typed;
    return presets.HasUnknown() ? name : untitled;
}

void FxViewPane::Command(UINT id, UINT notice) {
    switch (id) {
        case FxPages::TabsId:
            if (static_cast<int>(notice) != pages.Current()) pages.Activate(static_cast<int>(notice));
            Place();
            break;
        case FxPresetRow::ComboId:
            if (notice != CBN_SELCHANGE) break;
            presets.Apply();
            pages.Refresh();
            break;
        case FxPresetRow::SaveCommand:
            pages.TakeTyped();
            presets.Save();
            break;
        case FxPresetRow::DeleteCommand:
            presets.Delete();
            break;
        case FxPresetRow::HelpCommand:
            FxHelp_Show(window, pages);
            break;
        case IDOK:
        case OkButton:
        case CancelButton:
        case IDCANCEL:
            pages.TakeTyped();
            name = ResultingName();
            EndDialog(window, static_cast<INT_PTR>(id));
            break;
        default:
            break;
    }
}

/// Where it stood last, and as large as the effect's pages need.
RECT PlaceFor(const FxViewPane& editor) {
    const SIZE client = ClientFor(editor.Sizes());
    RECT place{0, 0, client.cx, client.cy}, frame;
    AdjustWindowRectEx(&place, DialogStyle, FALSE, 0);
    const int width = place.right - place.left, height = place.bottom - place.top;
    GetWindowRect(program.frame, &frame);
    POINT corner{(frame.left + frame.right - width) / 2, (frame.top + frame.bottom - height) / 2};
    if (const auto saved = PaneLayout_Load(SettingsId))
        corner = {saved->placement.rcNormalPosition.left, saved->placement.rcNormalPosition.top};
    place = {corner.x, corner.y, corner.x + width, corner.y + height};
    QvForceRectOntoDesktop(&place, 10, 10);
    return place;
}

}  // namespace

bool FxView_EditChainEntry(FxChain& chain, int index, std::string name) {
    static int last = 0;
    const auto count = [&chain] { return static_cast<int>(chain.entries.size()); };
    if (count() == 0 || GetAsyncKeyState(VK_SHIFT) < 0) {
        index = std::min(count() - 1, last);
        if (FAILED(FxChain_EditAll(program.frame, chain, &index)) || count() == 0) return true;
        index = std::clamp(index, 0, count() - 1);
        name = chain.entries[static_cast<std::size_t>(index)].name;
        if (name.empty()) name = ProgramText(TEXT_UNTITLED);
    }
    index = last = std::clamp(index, 0, count() - 1);
    const std::string shown = name;
    auto editor = std::make_unique<FxViewPane>(chain, index, name);
    const RECT place = PlaceFor(*editor);
    const INT_PTR result =
        Pane_RunModal(program.frameState, program.frame, std::move(editor), ProgramText(TEXT_PROPERTIES), place);
    // An entry without a name is shown with one, and looking at it is no change. What was changed stays after Esc, too:
    // the list must not go on naming the preset from before.
    if (name != shown) chain.entries[static_cast<std::size_t>(index)].name = name;
    return result != IDCANCEL;
}
