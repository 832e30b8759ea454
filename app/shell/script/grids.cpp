#include "app/shell/script/grids.h"

#include <algorithm>
#include <ranges>
#include <utility>

#include "app/conversion/script/installed_effects.h"
#include "app/grid_rows.h"
#include "app/program_texts.h"
#include "app/shell/commands/menus.h"
#include "app/shell/effects/chain_rewrite.h"
#include "app/shell/effects/editor.h"
#include "kernel/ui/error_box.h"
#include "kernel/ui/ui_resources.h"
#include "platform/window/dialog.h"

namespace {

constexpr UINT ChainMenu = 467;

constexpr UINT EditCommand = 40214;
constexpr UINT RemoveCommand = 40215;
constexpr UINT PropertiesCommand = 40216;
constexpr UINT UpCommand = 40217;
constexpr UINT DownCommand = 40218;
constexpr ToolbarButton Buttons[] = {
    {98, EditCommand, 1377}, {108, RemoveCommand, 1378},   {70, UpCommand, 1379},
    {71, DownCommand, 1380}, {7, PropertiesCommand, 1381},
};

constexpr DWORD Lines = QVSPS_HORZLINES | QVSPS_VERTLINES | QVSPS_SOLIDLINES;
constexpr DWORD Common = WS_CHILD | WS_BORDER | WS_TABSTOP | QVSPS_SIZECOLUMNS | QVSPS_TOOLTIPS | Lines;

enum ChainColumn : DWORD { Bypass, PlugIn, Preset };
constexpr char ChainTitles[] = "Bypass\0Audio FX\0Preset";
enum MetadataColumn : DWORD { Field, Value, Force };
constexpr char MetadataTitles[] = "Field\0Value\0Force";

constexpr short CheckWidth = 64;
constexpr _spreadcol CheckColumn{.width = CheckWidth, .flags = QVSPCOL_BUTTON | QVSPCOL_CENTER};

void Send(HWND grid, UINT message, WPARAM wParam, const void* record) { SendMessage(grid, message, wParam, record); }

HWND CreateGrid(HWND parent, int id, DWORD style, std::vector<_spreadcol>& columns, LPCSTR titles,
                const QVSPREADSOURCE& source) {
    const HWND grid = CreateWindowEx(WS_EX_NOPARENTNOTIFY | WS_EX_ACCEPTFILES, QVSPREAD_CLASS, "", Common | style, 0, 0,
                                     0, 0, parent, ChildId(id), program.instance, nullptr);
    const auto count = static_cast<DWORD>(columns.size());
    const QVSPREADLAYOUT layout{count, count, 0, columns.data(), titles};
    const QVSPREADHEADER header{QVSPHEADER_NOAPPENDROW, QVSPREAD_MAXINDEX, -1, -1, 0, 0, 2};
    SendMessage(grid, WM_SETFONT, reinterpret_cast<WPARAM>(QvGetUIFont(QVFONT_UI)), FALSE);
    SendMessage(grid, QVSPM_SETREDRAWLOCK, TRUE, 0);
    Send(grid, QVSPM_SETCOLUMNS, 0, &layout);
    SendMessage(grid, QVSPM_SETDLGCODE, 0, DLGC_WANTARROWS | DLGC_WANTCHARS);
    Send(grid, QVSPM_SETHEADEROPTIONS, 0, &header);
    Send(grid, QVSPM_SETSOURCE, 0, &source);
    SendMessage(grid, QVSPM_SETREDRAWLOCK, FALSE, 0);
    return grid;
}

QVSPREADCELL* TextCell(QVSPREADSOURCE* source, const std::string& text, bool isGrey) {
    source->cell = {.text = text.c_str(),
                    .length = static_cast<LONG>(text.size()),
                    .flags = isGrey ? QVSPCELL_COLOUR : WORD{0},
                    .colour = GetSysColor(COLOR_GRAYTEXT)};
    return &source->cell;
}

QVSPREADCELL* CheckCell(QVSPREADSOURCE* source, bool isChecked, bool isGrey) {
    source->cell = {.text = "", .flags = QVSPCELL_BUTTON};
    if (isChecked) source->cell.flags |= QVSPCELL_CHECKED;
    if (isGrey) source->cell.flags |= QVSPCELL_INACTIVE;
    return &source->cell;
}

/// The space bar presses the check box of the row.
BOOL FilterKey(QVSPREADSOURCE* source, const QVSPREADRANGE* range, UINT, WPARAM key, LPARAM) {
    if (key != VK_SPACE || range->firstRow > QVSPREAD_MAXINDEX) return FALSE;
    SendMessage(source->window, QVSPM_NOTIFY, QVSPN_BUTTONCLICK, 0);
    return TRUE;
}

}  // namespace

// ---- What the lists show

void ScriptGrids::Create(HWND parent) {
    constexpr WORD LeftText = QVSPCOL_LEFT;
    chainColumns_ = {CheckColumn,
                     {.width = -500, .flags = LeftText, .title = sizeof "Bypass"},
                     {.width = -500, .flags = LeftText, .title = sizeof "Bypass" + sizeof "Audio FX"}};
    metadataColumns_ = {{.width = -420, .flags = LeftText},
                        {.width = -580, .flags = LeftText | QVSPCOL_ASKCANEDIT, .title = sizeof "Field"},
                        CheckColumn};
    metadataColumns_.back().title = sizeof "Field" + sizeof "Value";

    const QVSPREADSOURCE chain{
        .client = {this},
        .GetRowCount = [](QVSPREADSOURCE* own) { return static_cast<DWORD>(Of(own).rows_.size()); },
        .GetCell = [](QVSPREADSOURCE* own, DWORD row, DWORD column,
                      DWORD) { return Of(own).ChainCell(own, row, column); },
        .DoCommand = [](QVSPREADSOURCE* own, const QVSPREADRANGE*, const UINT*, void*, UINT command) -> LRESULT {
            if (command == WM_CLEAR) Of(own).OnCommand(RemoveCommand);
            return 0;
        },
        .FilterKey = [](QVSPREADSOURCE* own, const QVSPREADRANGE* range, UINT message, WPARAM key,
                        LPARAM data) -> BOOL {
            return FilterKey(own, range, message, key, data) || TRUE;  // no cell is edited
        }};
    const QVSPREADSOURCE metadata{
        .client = {this},
        .GetRowCount = [](QVSPREADSOURCE* own) { return static_cast<DWORD>(Of(own).fields_.size()); },
        .GetCell = [](QVSPREADSOURCE* own, DWORD row, DWORD column,
                      DWORD) { return Of(own).MetadataCell(own, row, column); },
        .CanEdit = [](QVSPREADSOURCE* own, DWORD, DWORD column, DWORD) -> BOOL {
            return !Of(own).isLocked_ && MetaField_CanEditCell(static_cast<int>(column));
        },
        .SetText = [](QVSPREADSOURCE* own, DWORD row, DWORD column, DWORD,
                      LPCSTR text) { return Of(own).SetMetadataText(row, column, text); },
        .FilterKey = [](QVSPREADSOURCE* own, const QVSPREADRANGE* range, UINT message, WPARAM key, LPARAM data)
            -> BOOL { return range->firstColumn == Force && FilterKey(own, range, message, key, data); }};
    toolbar_ = Toolbar_Create(parent, SCRIPT_CHAINTOOLBAR, Buttons);
    chain_ = CreateGrid(parent, SCRIPT_CHAINGRID, QVSPS_ROWSELECT | QVSPS_MULTIROW, chainColumns_, ChainTitles, chain);
    SendMessage(chain_, QVSPM_SETOPTIONS, QVSPO_LIST | QVSPO_MULTIRANGE, 0);
    metadata_ = CreateGrid(parent, SCRIPT_METADATAGRID, QVSPS_CELLSELECT | QVSPS_EDIT | QVSPS_ASKCANEDIT,
                           metadataColumns_, MetadataTitles, metadata);
}

QVSPREADCELL* ScriptGrids::ChainCell(QVSPREADSOURCE* source, DWORD row, DWORD column) const {
    static const std::string none;
    if (row >= rows_.size()) return TextCell(source, none, false);
    const ChainRow& entry = rows_[row];
    if (column == Bypass) return CheckCell(source, entry.isBypassed, isLocked_);
    return TextCell(source, column == PlugIn ? entry.plugIn : entry.preset, isLocked_);
}

QVSPREADCELL* ScriptGrids::MetadataCell(QVSPREADSOURCE* source, DWORD row, DWORD column) const {
    static const std::string none;
    if (!program.script || row >= program.script->metadata.size()) return TextCell(source, none, false);
    const MetadataField& field = program.script->metadata[row];
    if (column == Force) return CheckCell(source, field.isEnabled, isLocked_);
    return TextCell(source, column == Field ? field.name : field.value, isLocked_);
}

DWORD ScriptGrids::SetMetadataText(DWORD row, DWORD column, LPCSTR text) {
    ScriptDocument& script = *program.script;
    if (row >= script.metadata.size() || script.metadata[row].value == text) return 0;
    const bool wasForced = script.metadata[row].isEnabled;
    if (!MetaField_SetCellText(script.metadata, static_cast<int>(row), static_cast<int>(column), text)) return 0;
    if (script.metadata[row].isEnabled != wasForced) forcedByText_ = {row, GetMessageTime()};
    Script_SetModified(&script);
    return QVSPREDRAW_ROW;
}

void ScriptGrids::SetLocked(bool isLocked) {
    isLocked_ = isLocked;
    for (const HWND grid : {chain_, metadata_}) SendMessage(grid, QVSPM_REDRAWCELLS, QVSPREAD_ALL, QVSPREAD_ALL);
    UpdateToolbar();
}

void ScriptGrids::FillChainRows(const FxChain& chain) {
    rows_.clear();
    const bool areNamesKnown = FxChain_HasPlugins(&chain) && PlugInList_IsReady();
    for (const FxChainEntry& entry : chain.entries)
        rows_.push_back({(entry.flags & FXENTRY_BYPASSED) != 0, areNamesKnown ? PlugInList_GetName(entry.classId) : "",
                         entry.name.empty() ? ProgramText(TEXT_UNTITLED) : entry.name});
    SendMessage(chain_, QVSPM_REQUERYROWS, 0, 0);
    if (std::exchange(document_, chain.document) != chain.document) SelectFirstPlugIn();
    SendMessage(chain_, QVSPM_REDRAWCELLS, QVSPREAD_ALL, QVSPREAD_ALL);
    UpdateToolbar();
}

/// What was selected in another chain isn't meant in this one: the next Delete would hit it.
void ScriptGrids::SelectFirstPlugIn() const { SendMessage(chain_, QVSPM_SETCURRENTCELL, 0, QVSPREAD_ALL); }

void ScriptGrids::ShowMetadata(const MetadataFields& fields) {
    std::vector<DWORD> ids;
    for (const MetadataField& field : fields) ids.push_back(field.id);
    if (ids != fields_) {
        fields_ = std::move(ids);
        SendMessage(metadata_, QVSPM_REQUERYROWS, 0, 0);
        SendMessage(metadata_, QVSPM_SETCURRENTCELL, 0, Value);
    }
    SendMessage(metadata_, QVSPM_REDRAWCELLS, QVSPREAD_ALL, QVSPREAD_ALL);
}

bool ScriptGrids::IsEditing() const {
    // Another pane may cover this one meanwhile: what counts is whether the grid shows its field.
    const HWND field = reinterpret_cast<HWND>(SendMessage(metadata_, QVSPM_GETEDITWINDOW, 0, 0));
    return (GetWindowLong(field, GWL_STYLE) & WS_VISIBLE) != 0;
}

void ScriptGrids::EndEdit() const { SendMessage(metadata_, QVSPM_ENDEDIT, 0, 0); }

int ScriptGrids::CurrentRow() const {
    const auto row = LOWORD(SendMessage(chain_, QVSPM_GETSELECTION, 0, 0));
    return row < rows_.size() ? row : -1;
}

// ---- What can be done with the chain

bool ScriptGrids::IsPossible(UINT command) const {
    if (isLocked_ || !program.script) return false;
    const FxChain& chain = program.script->effects;
    switch (command) {
        case RemoveCommand:
        case PropertiesCommand:
            return CurrentRow() >= 0;
        case UpCommand:
        case DownCommand:
            return FxChain_CanMovePlugin(&chain, CurrentRow(), command == UpCommand);
        default:
            return true;
    }
}

void ScriptGrids::UpdateToolbar() const {
    for (const ToolbarButton& button : Buttons) Toolbar_Enable(toolbar_, button.command, IsPossible(button.command));
}

void ScriptGrids::OnButton(UINT command) {
    if (command != RemoveCommand || !removeButton_.IsSecondClick()) OnCommand(command);
}

void ScriptGrids::OnCommand(UINT command) {
    if (!IsPossible(command)) return;
    switch (command) {
        case EditCommand:
            EditChain();
            break;
        case RemoveCommand:
            RemovePlugIns();
            break;
        case PropertiesCommand:
            ShowPlugInProperties(CurrentRow());
            break;
        case UpCommand:
        case DownCommand:
            MovePlugIn(command == UpCommand);
            break;
        default:
            break;
    }
}

void ScriptGrids::EditChain() {
    ScriptDocument& script = *program.script;
    if (FxChain_EditAll(program.frame, script.effects) != S_OK) return;
    Script_SetModified(&script);
    FillChainRows(script.effects);
    SelectFirstPlugIn();
}

void ScriptGrids::RemovePlugIns() {
    ScriptDocument& script = *program.script;
    const std::vector<DWORD> rows = Grid_SelectedRows(chain_);
    if (rows.empty()) return;
    for (const DWORD row : std::views::reverse(rows))
        FxChain_RemovePlugin(&script, &script.effects, static_cast<int>(row));
    Script_SetModified(&script);
    FillChainRows(script.effects);
}

void ScriptGrids::MovePlugIn(bool up) {
    ScriptDocument& script = *program.script;
    const int row = CurrentRow(), target = up ? row - 1 : row + 1;
    FxChain_MovePluginUpDown(&script.effects, row, up);
    Script_SetModified(&script);
    FillChainRows(script.effects);
    SendMessage(chain_, QVSPM_SETCURRENTCELL, static_cast<WPARAM>(target), QVSPREAD_ALL);
    UpdateToolbar();
}

void ScriptGrids::ShowPlugInProperties(int row) {
    ScriptDocument& script = *program.script;
    const std::vector<FxCopy> before = FxChain_Copy(&script.effects);
    FxView_EditChainEntry(script.effects, row, rows_[static_cast<std::size_t>(row)].preset);
    if (FxChain_Copy(&script.effects) != before) Script_SetModified(&script);
    FillChainRows(script.effects);
}

// ---- What the grids tell

void ScriptGrids::ShowMenu(POINT point) {
    const HMENU menu = Menu_LoadPopup(ChainMenu, 0);
    if (!menu) return;
    for (const ToolbarButton& button : Buttons)
        EnableMenuItem(menu, button.command, MF_BYCOMMAND | (IsPossible(button.command) ? MF_ENABLED : MF_GRAYED));
    ClientToScreen(chain_, &point);
    const UINT command = Menu_TrackPopup(GetParent(chain_), menu, &point, TPM_RIGHTBUTTON);
    if (command) OnCommand(command);  // without one the pane may be gone
}

void ScriptGrids::OnCheckBox(HWND grid, DWORD row) {
    ScriptDocument* const script = program.script;
    if (isLocked_ || !script) return;
    if (grid == chain_ && row < rows_.size()) {
        rows_[row].isBypassed = !rows_[row].isBypassed;
        FxChain_SetPluginBypass(&script->effects, static_cast<int>(row), rows_[row].isBypassed);
    } else if (grid == metadata_ && row < script->metadata.size()) {
        if (std::exchange(isForcePressed_, false)) return;
        script->metadata[row].isEnabled = !script->metadata[row].isEnabled;
    } else {
        return;
    }
    Script_SetModified(script);
    SendMessage(grid, QVSPM_REDRAWCELLS, row, QVSPREAD_ALL);
}

LRESULT ScriptGrids::OnNotify(const NMHDR* header) {
    if (header->hwndFrom != chain_ && header->hwndFrom != metadata_) return 0;
    const auto& hit = *reinterpret_cast<const QVSPREADNMHDR*>(header);
    // A press on "Force" also ends the typing beside it. Where that has changed the box already, the click is done.
    if (header->hwndFrom == metadata_ && (header->code == QVSPN_BUTTONDOWN || header->code == QVSPN_BUTTONLEAVE))
        isForcePressed_ = std::exchange(forcedByText_, {QVSPREAD_ALL, 0}) == std::pair{hit.row, GetMessageTime()};
    // A hand that slips within the box still clicks it.
    if (header->code == QVSPN_BUTTONCLICK || header->code == QVSPN_BUTTONCLICKMOVED)
        OnCheckBox(header->hwndFrom, hit.row);
    if (header->code == QVSPN_BEGINEDIT) NoteChange(CHANGE_COMMANDS);  // there will be something to save
    if (header->hwndFrom == metadata_ && header->code == QVSPN_DBLCLK) SendMessage(metadata_, QVSPM_BEGINEDIT, 0, 0);
    if (header->hwndFrom != chain_) return 0;
    switch (header->code) {
        case QVSPN_CURRENTCELL:
        case QVSPN_SELCHANGE:
            UpdateToolbar();
            break;
        case QVSPN_RCLICK:
        case QVSPN_CONTEXTMENU:
            ShowMenu({hit.x, hit.y});
            break;
        case QVSPN_DBLCLK:
            if (hit.row < rows_.size() && !isLocked_) ShowPlugInProperties(static_cast<int>(hit.row));
            break;
        default:
            break;
    }
    return 0;
}
