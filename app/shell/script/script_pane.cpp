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

    void Create();
    void CreateControl(const ControlKind& kind);
    void End();

    // What it shows, and what the script has of it.
    void Load(ScriptDocument& script);
    bool Store(ScriptDocument& script);
    void OnChanged(DWORD wordA, DWORD wordB);
    void FollowBatch();

    ScriptMeasures Measure() const;
    void LayOut();
    void Paint() const;

    void UpdateControls() const;
    void OnControl(HWND control, UINT code);
    void GiveFocus() const;
    void LeaveForGreyControl(POINT point) const;
    bool IsForHeading(UINT message, POINT point) const;

    Splitter SplitterAt(POINT point) const;
    bool ShowSplitterCursor() const;
    void PressSplitter(POINT point);
    void DragSplitter(POINT point);
    void EndSplitter(bool isCancelled);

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

ScriptMeasures ScriptPane::Measure() const {
    const SIZE character = *QvGetUIFontSize(QVFONT_UI);
    const FormatItem* const format = ScriptOutput_Format(windows);
    return {.character = static_cast<int>(character.cx),
            .line = static_cast<int>(character.cy),
            .captionLine = static_cast<int>(QvGetUIFontSize(QVFONT_HEADING)->cy),
            .choiceWidth = ChoiceBox + WidestText({1444, 1445}),
            .aloneWidth = ChoiceBox + WidestText({1443, 1435, 1446}),
            .labelWidth = WidestText({1447, 1448}),
            .toolbar = Toolbar_GetSize(windows[ChainToolbar]),
            .hasAbout = format && format->hasAbout,
            .hasPages = format && format->hasPages,
            .outputWidth = preferences.scriptPaneWidth,
            .outputHeight = preferences.scriptPaneHeight};
}

/// All windows in one step: nobody sees some of them moved.
void ScriptPane::LayOut() {
    RECT client;
    GetClientRect(content, &client);
    places = Script_LayOut(Measure(), {client.right, client.bottom});
    constexpr UINT Flags = SWP_NOACTIVATE | SWP_NOZORDER;
    HDWP moves = BeginDeferWindowPos(SCRIPTCONTROL_COUNT);
    for (std::size_t i = 0; i < windows.size(); ++i) {
        const HWND control = windows.at(i);
        const RECT& place = places.controls.at(i);
        if (!control) continue;
        if (place.right <= place.left)
            moves =
                DeferWindowPos(moves, control, nullptr, 0, 0, 0, 0, Flags | SWP_NOMOVE | SWP_NOSIZE | SWP_HIDEWINDOW);
        else
            moves = DeferWindowPos(moves, control, nullptr, place.left, place.top, place.right - place.left,
                                   place.bottom - place.top, Flags | SWP_SHOWWINDOW);
    }
    EndDeferWindowPos(moves);
    heading.window = content;
    heading.place = {0, 0, client.right, places.controls[ChainGrid].top};
    InvalidateRect(content, nullptr, TRUE);
}

// ---- What can be used now

/// The focus stays in the pane: a control that goes grey would keep the keys to itself. It is grey first, or the pane
/// would give it the focus again.
void ScriptPane::UpdateControls() const {
    const ScriptDocument* const script = program.script;
    const HWND focus = GetFocus();
    for (const ControlKind& kind : OutputControls) {
        const bool isReadable = kind.control == Description || kind.windowClass == "Static";
        const bool isUsed = script && ScriptOutput_IsUsed(*script, kind.control) && (isReadable || !isLocked);
        const HWND control = windows[kind.control];
        EnableWindow(control, isUsed);
        if (!isUsed && focus && focus == control) SetFocus(window);
    }
}

void ScriptPane::GiveFocus() const {
    const bool isUsable = lastFocus && IsWindowEnabled(lastFocus) && IsWindowVisible(lastFocus);
    const HWND next = isUsable ? lastFocus : GetNextDlgTabItem(content, nullptr, FALSE);
    if (next) SetFocus(next);
}

/// Who presses a grey field types its text next. The list of effects would take it: a blank ticks "Bypass". The choice
/// that makes the field grey takes no harm.
void ScriptPane::LeaveForGreyControl(POINT point) const {
    const HWND pressed = ChildWindowFromPoint(content, point);
    if (isLocked || !pressed || IsWindowEnabled(pressed)) return;
    HWND choice = nullptr;
    for (const ControlKind& kind : OutputControls) {
        const HWND control = windows[kind.control];
        if (control == pressed) SetFocus(choice);
        if (kind.style == FirstChoice) choice = control;
    }
}

void ScriptPane::FollowBatch() {
    if (std::exchange(isLocked, Batch_IsRunning()) == Batch_IsRunning()) return;
    UpdateControls();
    grids.SetLocked(isLocked);
    if (!isLocked && GetFocus() == window) GiveFocus();
}

// ---- Splitters

Splitter ScriptPane::SplitterAt(POINT point) const {
    const auto isWithin = [](LONG at, int start) { return at >= start && at < start + SCRIPT_SPLITTER; };
    if (isWithin(point.y, places.horizontalSplitter)) return Splitter::Horizontal;
    if (point.y > places.horizontalSplitter && isWithin(point.x, places.verticalSplitter)) return Splitter::Vertical;
    return Splitter::None;
}

void ScriptPane::PressSplitter(POINT point) {
    splitter = SplitterAt(point);
    if (splitter == Splitter::None) return;
    RECT client;
    GetClientRect(content, &client);
    isDragging = false;
    press = point;
    outputWidth = places.verticalSplitter;
    outputHeight = client.bottom - SCRIPT_SPLITTER - places.horizontalSplitter;
    widthBefore = preferences.scriptPaneWidth;
    heightBefore = preferences.scriptPaneHeight;
    SetCapture(content);
}

void ScriptPane::DragSplitter(POINT point) {
    if (splitter == Splitter::None) return;
    const int dx = point.x - press.x, dy = point.y - press.y;
    if (!isDragging && std::abs(dx) <= GetSystemMetrics(SM_CXDRAG) / 2 &&
        std::abs(dy) <= GetSystemMetrics(SM_CYDRAG) / 2)
        return;
    isDragging = true;
    RECT client;
    GetClientRect(content, &client);
    const auto limit = [](int size, LONG greatest) {
        return std::clamp<LONG>(size, LeastSection, std::max<LONG>(greatest, LeastSection));
    };
    if (splitter == Splitter::Vertical)
        preferences.scriptPaneWidth = limit(outputWidth + dx, client.right - 2 * SCRIPT_SPLITTER);
    else
        preferences.scriptPaneHeight = limit(outputHeight - dy, client.bottom - SCRIPT_SPLITTER);
    LayOut();
    RedrawWindow(content, nullptr, nullptr, RDW_UPDATENOW | RDW_ALLCHILDREN);
}

void ScriptPane::EndSplitter(bool isCancelled) {
    if (std::exchange(splitter, Splitter::None) == Splitter::None) return;
    if (isCancelled && isDragging) {
        preferences.scriptPaneWidth = widthBefore;
        preferences.scriptPaneHeight = heightBefore;
        LayOut();
    }
    if (GetCapture() == content) ReleaseCapture();
}

bool ScriptPane::ShowSplitterCursor() const {
    POINT point;
    GetCursorPos(&point);
    ScreenToClient(content, &point);
    const Splitter under = SplitterAt(point);
    if (under == Splitter::None) return false;
    SetCursor(QvGetUICursor(under == Splitter::Vertical ? VerticalCursor : HorizontalCursor));
    return true;
}

void ScriptPane::Paint() const {
    PAINTSTRUCT paint;
    const HDC dc = BeginPaint(content, &paint);
    RECT client;
    GetClientRect(content, &client);
    const int x = places.verticalSplitter, y = places.horizontalSplitter;
    RECT across{0, y, client.right, y + SCRIPT_SPLITTER};
    RECT down{x, across.bottom, x + SCRIPT_SPLITTER, client.bottom};
    Skin_DrawEdge(frame->skin, dc, &across, BDR_RAISEDINNER, BF_TOP | BF_BOTTOM | BF_MIDDLE);
    Skin_DrawEdge(frame->skin, dc, &down, BDR_RAISEDINNER, BF_LEFT | BF_RIGHT | BF_MIDDLE);
    EndPaint(content, &paint);
}

// ---- The heading of the effects

/// What has begun there ends there. Whoever types in the pane goes on.
bool ScriptPane::IsForHeading(UINT message, POINT point) const {
    if (splitter != Splitter::None) return false;
    const bool isHeld = GetCapture() && GetCapture() == content;
    if (message == WM_CANCELMODE) return isHeld;
    const bool isOfMouse = message >= WM_MOUSEMOVE && message <= WM_RBUTTONUP;
    return isOfMouse && (isHeld || (PtInRect(&heading.place, point) && !Pane_HasFocus(*this)));
}

// ---- Controls

void ScriptPane::CreateControl(const ControlKind& kind) {
    const HWND control = CreateWindowEx(kind.windowClass == "Edit" ? WS_EX_CLIENTEDGE : 0, kind.windowClass.data(),
                                        ProgramText(kind.text), WS_CHILD | kind.style, 0, 0, 0, ListHeight, content,
                                        nullptr, program.instance, nullptr);
    const HFONT font = QvGetUIFont(kind.style == Caption ? QVFONT_HEADING : QVFONT_UI);
    SendMessage(control, WM_SETFONT, reinterpret_cast<WPARAM>(font), FALSE);
    windows[kind.control] = control;
}

/// In the order in which Tab walks through them.
void ScriptPane::Create() {
    CreateControl({ChainCaption, "Static", Caption, 1432});
    grids.Create(content);
    windows[ChainToolbar] = grids.Toolbar();
    windows[ChainGrid] = grids.Chain();
    for (const ControlKind& kind : OutputControls) CreateControl(kind);
    SendMessage(windows[AppendedText], EM_LIMITTEXT, MAX_PATH, 0);
    CreateControl({MetadataCaption, "Static", Caption, 1434});
    windows[MetadataGrid] = grids.Metadata();
    SetWindowPos(grids.Metadata(), HWND_BOTTOM, 0, 0, 0, 0, SWP_NOMOVE | SWP_NOSIZE | SWP_NOACTIVATE);
    ScriptOutput_Fill(windows);
    if (program.script) Load(*program.script);
    FollowBatch();
    SetLeastHeight(content, Script_LeastHeight());
}

void ScriptPane::End() {
    if (program.script) Store(*program.script);
    ScriptOutput_Empty(windows);
}

void ScriptPane::OnControl(HWND control, UINT code) {
    const auto found = std::ranges::find(windows, control);
    if (!program.script || found == windows.end()) return;
    const auto kind = static_cast<ScriptControl>(found - windows.begin());
    ScriptOutput_OnCommand(windows, kind, code, *program.script);
    if (!IsWindow(control)) return;  // a message box may have outlived the pane
    // Also told while another script is being shown: the field that is left then would still have the old one's text.
    if (code == EN_CHANGE) return;
    UpdateControls();
    if (kind == Formats) LayOut();  // each has buttons of its own
}

// ---- The script

void ScriptPane::Load(ScriptDocument& script) {
    const HCURSOR cursor = SetCursor(QvGetUICursor(IDC_WAIT));
    grids.FillChainRows(script.effects);
    ScriptOutput_Load(windows, script);
    Script_RebuildMetadataFields(script.output.format, false);
    grids.ShowMetadata(script.metadata);
    UpdateControls();
    LayOut();
    SetCursor(cursor);
    NoteChange(CHANGE_DISK);
}

bool ScriptPane::Store(ScriptDocument& script) {
    grids.EndEdit();
    return ScriptOutput_Store(windows, script);
}

void ScriptPane::OnChanged(DWORD wordA, DWORD wordB) {
    if (ScriptDocument* const script = program.script) {
        if (wordB & SCRIPTCHANGE_DOCUMENT)
            Load(*script);
        else if (wordB & SCRIPTCHANGE_METADATA)
            grids.ShowMetadata(script->metadata);
        if (wordB & SCRIPTCHANGE_FORMATS) ScriptOutput_ListFormats(windows, *script);
        if (wordB & SCRIPTCHANGE_NAMES) grids.FillChainRows(script->effects);
    }
    if (wordA & CHANGE_BATCH) FollowBatch();
}

// ---- Messages

LRESULT OnContentMessage(Pane& pane, HWND content, UINT message, WPARAM wParam, LPARAM lParam) {
    auto& script = static_cast<ScriptPane&>(pane);
    if (script.IsForHeading(message, PointFromLParam(lParam)))
        return ButtonStrip_OnMouse(script.heading, message, wParam, lParam);
    switch (message) {
        case WM_CREATE:
            script.Create();
            return 0;
        case WM_DESTROY:
            script.End();
            return 0;
        case WM_SIZE:
            script.LayOut();
            return 0;
        case WM_PAINT:
            script.Paint();
            return 0;
        case WM_SETFOCUS:
            SetFocus(pane.window);  // which knows the control that had it last
            return 0;
        case WM_SETCURSOR:
            if (reinterpret_cast<HWND>(wParam) == content && script.ShowSplitterCursor()) return TRUE;
            break;
        case WM_LBUTTONDOWN:
        case WM_LBUTTONDBLCLK:
            script.PressSplitter(PointFromLParam(lParam));
            script.LeaveForGreyControl(PointFromLParam(lParam));
            return 0;
        case WM_MOUSEMOVE:
            script.DragSplitter(PointFromLParam(lParam));
            return 0;
        case WM_LBUTTONUP:
            script.EndSplitter(false);
            return 0;
        case WM_CANCELMODE:
            script.EndSplitter(true);
            return 0;
        case WM_COMMAND:
            if (reinterpret_cast<HWND>(lParam) == script.grids.Toolbar())
                script.grids.OnButton(LOWORD(wParam));
            else
                script.OnControl(reinterpret_cast<HWND>(lParam), HIWORD(wParam));
            return 0;
        case WM_NOTIFY:
            return script.grids.OnNotify(reinterpret_cast<const NMHDR*>(lParam));
        case WM_DROPFILES:
            Frame_OnDropFiles(pane.frame, content, reinterpret_cast<HANDLE>(wParam));
            return 0;
        case WM_MENUSELECT:
        case WM_ENTERIDLE:
            return SendMessage(pane.window, message, wParam, lParam);
        default:
            break;
    }
    return DefWindowProc(content, message, wParam, lParam);
}

LRESULT OnPaneMessage(Pane& pane, UINT message, WPARAM wParam, LPARAM lParam) {
    auto& script = static_cast<ScriptPane&>(pane);
    switch (message) {
        case WM_SETFOCUS:
            if (!script.isLocked) script.GiveFocus();
            return 0;
        case WM_SYSCOLORCHANGE:
            Toolbar_TakePictures(script.grids.Toolbar());
            script.LayOut();
            return 0;
        case PANE_CHANGED:
            script.OnChanged(static_cast<DWORD>(wParam), static_cast<DWORD>(lParam));
            return 0;
        default:
            return Pane_Default(pane, message, wParam, lParam);
    }
}

constexpr PaneDescriptor Descriptor{
    .message = OnPaneMessage, .contentClass = ParentClass, .contentMessage = OnContentMessage};

ScriptPane::ScriptPane() : Pane(Descriptor, PANE_SCRIPT) {}

/// NULL while it is closed.
ScriptPane* OpenPane() {
    if (!program.frameState) return nullptr;
    auto* const pane = dynamic_cast<ScriptPane*>(Frame_FindPaneById(program.frameState, PANE_SCRIPT));
    return pane && pane->content ? pane : nullptr;
}

}  // namespace

BOOL ScriptPane_RegisterClass(HINSTANCE instance) {
    const WNDCLASS description{.style = CS_DBLCLKS,
                               .lpfnWndProc = Pane_ContentProc,
                               .hInstance = instance,
                               .hCursor = QvGetUICursor(IDC_ARROW),
                               .hbrBackground = reinterpret_cast<HBRUSH>(COLOR_BTNFACE + 1),
                               .lpszClassName = ParentClass};
    return QvRegisterClass(&description) != 0;
}

BOOL ScriptPane_UnregisterClass(HINSTANCE instance) { return QvUnregisterClass(ParentClass, instance); }

HRESULT ScriptPane_Toggle(FrameState* frame, bool closes) {
    Pane* const pane = Frame_FindPaneById(frame, PANE_SCRIPT);
    if (pane && closes)
        DestroyWindow(pane->window);
    else if (pane)
        Pane_BringToFront(*pane);
    else if (!Pane_Create(frame, std::make_unique<ScriptPane>(), ProgramText(TEXT_SCRIPT)))
        return E_OUTOFMEMORY;
    return S_OK;
}

void ScriptWnd_LoadFromScript() {
    if (ScriptPane* const pane = OpenPane(); pane && program.script) pane->Load(*program.script);
}

bool ScriptWnd_StoreOutputSettings() {
    ScriptPane* const pane = OpenPane();
    return !pane || !program.script || pane->Store(*program.script);
}

void ScriptWnd_KeepFormat() {
    if (const ScriptPane* const pane = OpenPane()) ScriptOutput_KeepFormat(pane->windows);
}

bool ScriptWnd_IsTyping() {
    const ScriptPane* const pane = OpenPane();
    return pane && program.script && (pane->grids.IsEditing() || ScriptOutput_IsTyping(pane->windows, *program.script));
}

void ScriptWnd_ResetMetadataGrid() {
    if (ScriptPane* const pane = OpenPane(); pane && program.script) pane->grids.ShowMetadata(program.script->metadata);
}
