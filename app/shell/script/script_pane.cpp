#include "app/shell/script/script_pane.h"

#include <algorithm>
#include <cstdlib>
#include <string_view>

#include "app/conversion/batch.h"
#include "app/conversion/script/script_document.h"
#include "app/preferences.h"
#include "app/program_texts.h"
#include "app/shell/frame/drop_target.h"
#include "app/shell/script/grids.h"
#include "app/shell/script/output.h"
#include "app/shell/skin/skin.h"
#include "app/shell/toolbars/button_strip.h"
#include "app/shell/toolbars/toolbars.h"
#include "kernel/ui/ui_cursors.h"
#include "kernel/ui/ui_resources.h"
#include "kernel/ui/window_tools.h"
#include "platform/controls/button.h"
#include "platform/controls/combo_box.h"
#include "platform/controls/edit.h"
#include "platform/controls/static_control.h"
#include "platform/window/dialog.h"

namespace {

using enum ScriptControl;

constexpr char ParentClass[] = "Tarvex.ScriptPaneParent";
constexpr UINT VerticalCursor = 11;
constexpr UINT HorizontalCursor = 12;
constexpr int LeastSection = 2;
constexpr int ListHeight = 260;  ///< of an open one

/// A radio button or check box, and the room before its text.
constexpr int ChoiceBox = 13 + 6;

struct ControlKind {
    ScriptControl control;
    std::string_view windowClass;
    DWORD style;
    UINT text;
};
constexpr DWORD Caption = SS_LEFTNOWORDWRAP | SS_NOPREFIX;
constexpr DWORD Label = SS_LEFTNOWORDWRAP;
constexpr DWORD FirstChoice = BS_AUTORADIOBUTTON | WS_GROUP | WS_TABSTOP;
constexpr DWORD OtherChoice = BS_AUTORADIOBUTTON | WS_TABSTOP;
constexpr DWORD PushButton = BS_PUSHBUTTON | WS_TABSTOP;
constexpr DWORD DropDownList = CBS_DROPDOWNLIST | WS_VSCROLL | WS_TABSTOP;

/// Toolbar and lists of the other sections stand between them.
constexpr ControlKind OutputControls[] = {
    {OutputCaption, "Static", Caption, 1431},
    {FolderLabel, "Static", Label, 1440},
    {SourceFolder, "Button", FirstChoice, 1443},
    {OneFolder, "Button", OtherChoice, 1444},
    {Folder, "Edit", ES_AUTOHSCROLL | WS_GROUP | WS_TABSTOP, 1428},
    {Browse, "Button", PushButton, 1436},
    {SubFolders, "Button", BS_AUTOCHECKBOX | WS_TABSTOP, 1435},
    {NamesLabel, "Static", Label, 1441},
    {SourceName, "Button", FirstChoice, 1443},
    {AppendedName, "Button", OtherChoice, 1445},
    {AppendedText, "Edit", ES_AUTOHSCROLL | WS_GROUP | WS_TABSTOP, 1428},
    {FormatLabel, "Static", Label, 1442},
    {SourceFormat, "Button", FirstChoice, 1443},
    {OneFormat, "Button", OtherChoice, 1446},
    {FormatsLabel, "Static", Label | WS_GROUP, 1447},
    {Formats, "ComboBox", DropDownList | CBS_SORT, 1428},
    {About, "Button", PushButton, 1437},
    {TemplatesLabel, "Static", Label, 1448},
    {Templates, "ComboBox", DropDownList, 1428},
    {Custom, "Button", PushButton, 1438},
    {DescriptionLabel, "Static", Label, 1449},
    {Description, "Edit", ES_READONLY | ES_MULTILINE | ES_AUTOVSCROLL | WS_GROUP, 1428},
};

enum class Splitter { None, Vertical, Horizontal };

struct ScriptPane : Pane {
    ScriptPane();
    ~ScriptPane() override;

    ScriptWindows windows{};
    ScriptGrids grids;
    ScriptPlaces places;
    ButtonStrip heading;    ///< of the effects: what their toolbar leaves of its row
    bool isLocked = false;  ///< while films are converted

    Splitter splitter = Splitter::None;  ///< that is held
    bool isDragging = false;
    POINT press{};
    int outputWidth = 0;  ///< before the drag
    int outputHeight = 0;
    LONG widthBefore = 0;  ///< as the preferences had them
    LONG heightBefore = 0;
};
ScriptPane* pane = nullptr;

// ---- Places

int WidestText(std::initializer_list<UINT> texts) {
    LONG widest = 0;
    for (const UINT text : texts) {
        SIZE size{};
        QvGetTextExtent(QvGetUIFont(QVFONT_UI), ProgramText(text), -1, &size);
        widest = std::max(widest, size.cx);
    }
    return static_cast<int>(widest);
}

ScriptMeasures Measure() {
    const SIZE character = *QvGetUIFontSize(QVFONT_UI);
    const FormatItem* const format = ScriptOutput_Format(pane->windows);
    return {.character = static_cast<int>(character.cx),
            .line = static_cast<int>(character.cy),
            .captionLine = static_cast<int>(QvGetUIFontSize(QVFONT_HEADING)->cy),
            .choiceWidth = ChoiceBox + WidestText({1444, 1445}),
            .aloneWidth = ChoiceBox + WidestText({1443, 1435, 1446}),
            .labelWidth = WidestText({1447, 1448}),
            .toolbar = Toolbar_GetSize(pane->windows[ChainToolbar]),
            .hasAbout = format && format->hasAbout,
            .hasPages = format && format->hasPages,
            .outputWidth = preferences.scriptPaneWidth,
            .outputHeight = preferences.scriptPaneHeight};
}

/// All windows in one step: nobody sees some of them moved.
void LayOut() {
    RECT client;
    GetClientRect(pane->content, &client);
    pane->places = Script_LayOut(Measure(), {client.right, client.bottom});
    constexpr UINT Flags = SWP_NOACTIVATE | SWP_NOZORDER;
    HDWP moves = BeginDeferWindowPos(SCRIPTCONTROL_COUNT);
    for (std::size_t i = 0; i < pane->windows.size(); ++i) {
        const HWND window = pane->windows.at(i);
        const RECT& place = pane->places.controls.at(i);
        if (!window) continue;
        if (place.right <= place.left)
            moves =
                DeferWindowPos(moves, window, nullptr, 0, 0, 0, 0, Flags | SWP_NOMOVE | SWP_NOSIZE | SWP_HIDEWINDOW);
        else
            moves = DeferWindowPos(moves, window, nullptr, place.left, place.top, place.right - place.left,
                                   place.bottom - place.top, Flags | SWP_SHOWWINDOW);
    }
    EndDeferWindowPos(moves);
    pane->heading.window = pane->content;
    pane->heading.place = {0, 0, client.right, pane->places.controls[ChainGrid].top};
    InvalidateRect(pane->content, nullptr, TRUE);
}

// ---- What can be used now

/// The focus stays in the pane: a control that goes grey would keep the keys to itself. It is grey first, or the pane
/// would give it the focus again.
void UpdateControls() {
    const ScriptDocument* const script = program.script;
    const HWND focus = GetFocus();
    for (const ControlKind& kind : OutputControls) {
        const bool isReadable = kind.control == Description || kind.windowClass == "Static";
        const bool isUsed = script && ScriptOutput_IsUsed(*script, kind.control) && (isReadable || !pane->isLocked);
        const HWND window = pane->windows[kind.control];
        EnableWindow(window, isUsed);
        if (!isUsed && focus && focus == window) SetFocus(pane->window);
    }
}

void GiveFocus() {
    const bool isUsable = pane->lastFocus && IsWindowEnabled(pane->lastFocus) && IsWindowVisible(pane->lastFocus);
    const HWND next = isUsable ? pane->lastFocus : GetNextDlgTabItem(pane->content, nullptr, FALSE);
    if (next) SetFocus(next);
}

/// Who presses a grey field types its text next. The list of effects would take it: a blank ticks "Bypass". The choice
/// that makes the field grey takes no harm.
void LeaveForGreyControl(POINT point) {
    const HWND pressed = ChildWindowFromPoint(pane->content, point);
    if (pane->isLocked || !pressed || IsWindowEnabled(pressed)) return;
    HWND choice = nullptr;
    for (const ControlKind& kind : OutputControls) {
        const HWND window = pane->windows[kind.control];
        if (window == pressed) SetFocus(choice);
        if (kind.style == FirstChoice) choice = window;
    }
}

void FollowBatch() {
    if (std::exchange(pane->isLocked, Batch_IsRunning()) == Batch_IsRunning()) return;
    UpdateControls();
    pane->grids.SetLocked(pane->isLocked);
    if (!pane->isLocked && GetFocus() == pane->window) GiveFocus();
}

// ---- Splitters

Splitter SplitterAt(POINT point) {
    const ScriptPlaces& places = pane->places;
    const auto isWithin = [](LONG at, int start) { return at >= start && at < start + SCRIPT_SPLITTER; };
    if (isWithin(point.y, places.horizontalSplitter)) return Splitter::Horizontal;
    if (point.y > places.horizontalSplitter && isWithin(point.x, places.verticalSplitter)) return Splitter::Vertical;
    return Splitter::None;
}

void PressSplitter(POINT point) {
    pane->splitter = SplitterAt(point);
    if (pane->splitter == Splitter::None) return;
    RECT client;
    GetClientRect(pane->content, &client);
    pane->isDragging = false;
    pane->press = point;
    pane->outputWidth = pane->places.verticalSplitter;
    pane->outputHeight = client.bottom - SCRIPT_SPLITTER - pane->places.horizontalSplitter;
    pane->widthBefore = preferences.scriptPaneWidth;
    pane->heightBefore = preferences.scriptPaneHeight;
    SetCapture(pane->content);
}

void DragSplitter(POINT point) {
    if (pane->splitter == Splitter::None) return;
    const int dx = point.x - pane->press.x, dy = point.y - pane->press.y;
    if (!pane->isDragging && std::abs(dx) <= GetSystemMetrics(SM_CXDRAG) / 2 &&
        std::abs(dy) <= GetSystemMetrics(SM_CYDRAG) / 2)
        return;
    pane->isDragging = true;
    RECT client;
    GetClientRect(pane->content, &client);
    const auto limit = [](int size, LONG greatest) {
        return std::clamp<LONG>(size, LeastSection, std::max<LONG>(greatest, LeastSection));
    };
    if (pane->splitter == Splitter::Vertical)
        preferences.scriptPaneWidth = limit(pane->outputWidth + dx, client.right - 2 * SCRIPT_SPLITTER);
    else
        preferences.scriptPaneHeight = limit(pane->outputHeight - dy, client.bottom - SCRIPT_SPLITTER);
    LayOut();
    RedrawWindow(pane->content, nullptr, nullptr, RDW_UPDATENOW | RDW_ALLCHILDREN);
}

void EndSplitter(bool isCancelled) {
    if (std::exchange(pane->splitter, Splitter::None) == Splitter::None) return;
    if (isCancelled && pane->isDragging) {
        preferences.scriptPaneWidth = pane->widthBefore;
        preferences.scriptPaneHeight = pane->heightBefore;
        LayOut();
    }
    if (GetCapture() == pane->content) ReleaseCapture();
}

bool ShowSplitterCursor() {
    POINT point;
    GetCursorPos(&point);
    ScreenToClient(pane->content, &point);
    const Splitter splitter = SplitterAt(point);
    if (splitter == Splitter::None) return false;
    SetCursor(QvGetUICursor(splitter == Splitter::Vertical ? VerticalCursor : HorizontalCursor));
    return true;
}

void Paint() {
    PAINTSTRUCT paint;
    const HDC dc = BeginPaint(pane->content, &paint);
    RECT client;
    GetClientRect(pane->content, &client);
    const int x = pane->places.verticalSplitter, y = pane->places.horizontalSplitter;
    RECT across{0, y, client.right, y + SCRIPT_SPLITTER};
    RECT down{x, across.bottom, x + SCRIPT_SPLITTER, client.bottom};
    Skin_DrawEdge(dc, &across, BDR_RAISEDINNER, BF_TOP | BF_BOTTOM | BF_MIDDLE);
    Skin_DrawEdge(dc, &down, BDR_RAISEDINNER, BF_LEFT | BF_RIGHT | BF_MIDDLE);
    EndPaint(pane->content, &paint);
}

// ---- The heading of the effects

/// What has begun there ends there. Whoever types in the pane goes on.
bool IsForHeading(UINT message, POINT point) {
    if (pane->splitter != Splitter::None) return false;
    const bool isHeld = GetCapture() && GetCapture() == pane->content;
    if (message == WM_CANCELMODE) return isHeld;
    const bool isOfMouse = message >= WM_MOUSEMOVE && message <= WM_RBUTTONUP;
    return isOfMouse && (isHeld || (PtInRect(&pane->heading.place, point) && !Pane_HasFocus(*pane)));
}

// ---- Controls

void CreateControl(const ControlKind& kind) {
    const HWND window = CreateWindowEx(kind.windowClass == "Edit" ? WS_EX_CLIENTEDGE : 0, kind.windowClass.data(),
                                       ProgramText(kind.text), WS_CHILD | kind.style, 0, 0, 0, ListHeight,
                                       pane->content, nullptr, program.instance, nullptr);
    const HFONT font = QvGetUIFont(kind.style == Caption ? QVFONT_HEADING : QVFONT_UI);
    SendMessage(window, WM_SETFONT, reinterpret_cast<WPARAM>(font), FALSE);
    pane->windows[kind.control] = window;
}

/// In the order in which Tab walks through them.
void OnCreate(HWND parent) {
    pane->content = parent;
    CreateControl({ChainCaption, "Static", Caption, 1432});
    pane->grids.Create(parent);
    pane->windows[ChainToolbar] = pane->grids.Toolbar();
    pane->windows[ChainGrid] = pane->grids.Chain();
    for (const ControlKind& kind : OutputControls) CreateControl(kind);
    SendMessage(pane->windows[AppendedText], EM_LIMITTEXT, MAX_PATH, 0);
    CreateControl({MetadataCaption, "Static", Caption, 1434});
    pane->windows[MetadataGrid] = pane->grids.Metadata();
    SetWindowPos(pane->grids.Metadata(), HWND_BOTTOM, 0, 0, 0, 0, SWP_NOMOVE | SWP_NOSIZE | SWP_NOACTIVATE);
    ScriptOutput_Fill(pane->windows);
    ScriptWnd_LoadFromScript();
    FollowBatch();
}

void OnControl(HWND window, UINT code) {
    const auto found = std::ranges::find(pane->windows, window);
    if (!program.script || found == pane->windows.end()) return;
    const auto control = static_cast<ScriptControl>(found - pane->windows.begin());
    ScriptOutput_OnCommand(pane->windows, control, code, *program.script);
    if (!pane) return;  // a message box may have outlived it
    // Also told while another script is being shown: the field that is left then would still have the old one's text.
    if (code == EN_CHANGE) return;
    UpdateControls();
    if (control == Formats) LayOut();  // each has buttons of its own
}

LRESULT ParentWndProc(HWND window, UINT message, WPARAM wParam, LPARAM lParam) {
    if (IsForHeading(message, PointFromLParam(lParam)))
        return ButtonStrip_OnMouse(pane->heading, message, wParam, lParam);
    switch (message) {
        case WM_CREATE:
            OnCreate(window);
            return 0;
        case WM_DESTROY:
            ScriptWnd_StoreOutputSettings();
            ScriptOutput_Empty(pane->windows);
            pane->content = nullptr;
            return 0;
        case WM_SIZE:
            LayOut();
            return 0;
        case WM_PAINT:
            Paint();
            return 0;
        case WM_SETFOCUS:
            SetFocus(pane->window);  // which knows the control that had it last
            return 0;
        case WM_SETCURSOR:
            if (reinterpret_cast<HWND>(wParam) == window && ShowSplitterCursor()) return TRUE;
            break;
        case WM_LBUTTONDOWN:
        case WM_LBUTTONDBLCLK:
            PressSplitter(PointFromLParam(lParam));
            LeaveForGreyControl(PointFromLParam(lParam));
            return 0;
        case WM_MOUSEMOVE:
            DragSplitter(PointFromLParam(lParam));
            return 0;
        case WM_LBUTTONUP:
            EndSplitter(false);
            return 0;
        case WM_CANCELMODE:
            EndSplitter(true);
            return 0;
        case WM_COMMAND:
            if (reinterpret_cast<HWND>(lParam) == pane->grids.Toolbar())
                pane->grids.OnButton(LOWORD(wParam));
            else
                OnControl(reinterpret_cast<HWND>(lParam), HIWORD(wParam));
            return 0;
        case WM_NOTIFY:
            return pane->grids.OnNotify(reinterpret_cast<const NMHDR*>(lParam));
        case WM_DROPFILES:
            Frame_OnDropFiles(program.frameState, window, reinterpret_cast<HANDLE>(wParam));
            return 0;
        case WM_MENUSELECT:
        case WM_ENTERIDLE:
            return SendMessage(pane->window, message, wParam, lParam);
        default:
            break;
    }
    return DefWindowProc(window, message, wParam, lParam);
}

// ---- The pane

void OnChanged(DWORD wordA, DWORD wordB) {
    if (wordB & SCRIPTCHANGE_DOCUMENT)
        ScriptWnd_LoadFromScript();
    else if (wordB & SCRIPTCHANGE_METADATA)
        ScriptWnd_ResetMetadataGrid();
    if (wordB & SCRIPTCHANGE_NAMES && program.script) pane->grids.FillChainRows(program.script->effects);
    if (wordA & CHANGE_BATCH) FollowBatch();
}

LRESULT OnPaneMessage(Pane&, UINT message, WPARAM wParam, LPARAM lParam) {
    switch (message) {
        case WM_SETFOCUS:
            if (!pane->isLocked) GiveFocus();
            return 0;
        case WM_SYSCOLORCHANGE:
            Toolbar_TakePictures(pane->grids.Toolbar());
            LayOut();
            return 0;
        case PANE_CHANGED:
            OnChanged(static_cast<DWORD>(wParam), static_cast<DWORD>(lParam));
            return 0;
        default:
            return Pane_Default(*pane, message, wParam, lParam);
    }
}

constexpr PaneDescriptor Descriptor{.message = OnPaneMessage, .contentClass = ParentClass};

ScriptPane::ScriptPane() : Pane(Descriptor, PANE_SCRIPT) { pane = this; }
ScriptPane::~ScriptPane() { pane = nullptr; }

}  // namespace

BOOL ScriptPane_RegisterClass(HINSTANCE instance) {
    const WNDCLASS description{.style = CS_DBLCLKS,
                               .lpfnWndProc = ParentWndProc,
                               .hInstance = instance,
                               .hCursor = QvGetUICursor(IDC_ARROW),
                               .hbrBackground = reinterpret_cast<HBRUSH>(COLOR_BTNFACE + 1),
                               .lpszClassName = ParentClass};
    return QvRegisterClass(&description) != 0;
}

BOOL ScriptPane_UnregisterClass(HINSTANCE instance) { return QvUnregisterClass(ParentClass, instance); }

HRESULT ScriptPane_Toggle(FrameState* frame, bool closes) {
    if (pane && closes)
        DestroyWindow(pane->window);
    else if (pane)
        Pane_BringToFront(*pane);
    else if (!Pane_Create(frame, std::make_unique<ScriptPane>(), ProgramText(TEXT_SCRIPT)))
        return E_OUTOFMEMORY;
    return S_OK;
}

void ScriptWnd_LoadFromScript() {
    ScriptDocument* const script = program.script;
    if (!pane || !pane->content || !script) return;
    const HCURSOR cursor = SetCursor(QvGetUICursor(IDC_WAIT));
    pane->grids.FillChainRows(script->effects);
    ScriptOutput_Load(pane->windows, *script);
    Script_RebuildMetadataFields(script->output.format, false);
    ScriptWnd_ResetMetadataGrid();
    UpdateControls();
    LayOut();
    SetCursor(cursor);
    NoteChange(CHANGE_DISK);
}

bool ScriptWnd_StoreOutputSettings() {
    if (!pane || !pane->content || !program.script) return true;
    pane->grids.EndEdit();
    return ScriptOutput_Store(pane->windows, *program.script);
}

void ScriptWnd_KeepFormat() {
    if (pane && pane->content) ScriptOutput_KeepFormat(pane->windows);
}

bool ScriptWnd_IsTyping() {
    return pane && pane->content && program.script &&
           (pane->grids.IsEditing() || ScriptOutput_IsTyping(pane->windows, *program.script));
}

void ScriptWnd_ResetMetadataGrid() {
    if (pane && pane->content && program.script) pane->grids.ShowMetadata(program.script->metadata);
}
