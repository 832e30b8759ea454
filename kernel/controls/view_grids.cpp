#include <algorithm>
#include <iterator>

#include "kernel/controls/spread/instance.h"
#include "kernel/controls/view_fields.h"
#include "kernel/ui/ui_resources.h"
#include "platform/base/text.h"
#include "platform/window/dialog.h"

// Grids over the fields of records. What each needs lies in its source: the record or list, the fields, and more.

namespace {

constexpr DWORD PropertyStyle =
    QVSPS_SOLIDLINES | QVSPS_VERTLINES | QVSPS_HORZLINES | QVSPS_FILLLASTCOLUMN | QVSPS_CELLSELECT | QVSPS_EDIT;
constexpr DWORD CheckListStyle = QVSPS_FILLLASTCOLUMN | QVSPS_TOOLTIPS | QVSPS_ROWSELECT;
constexpr DWORD ListStyle = CheckListStyle | QVSPS_MULTIROW;
constexpr LPARAM AllKeysButEscape = 0x10000000 | DLGC_WANTALLKEYS;
constexpr LPARAM ArrowsButEscape = 0x10000000 | DLGC_WANTARROWS;
constexpr LONG NumberLimit = 0xFF00;

constexpr _spreadcol NameColumn{.width = 240, .flags = QVSPCOL_LEFT};
constexpr _spreadcol CheckColumn{.width = 240, .flags = QVSPCOL_ASKCANEDIT | QVSPCOL_BUTTON | QVSPCOL_LEFT};
constexpr char PropertyTitles[] = "Field Name\0Value\0Default";
constexpr WORD ValueTitle = sizeof "Field Name", DefaultTitle = ValueTitle + sizeof "Value";

enum Slot { Record, Fields, Defaults, Columns };

const _qvviewfield& FieldOf(const QVSPREADSOURCE* source, DWORD index) {
    return static_cast<const _qvviewfield*>(source->client[Fields])[index];
}
bool IsReadOnly(const _qvviewfield& field) { return (field.type & QVVF_READONLY) != 0; }

/// The text is in the source's buffer.
QVSPREADCELL* Answer(QVSPREADSOURCE* source, LONG length, bool isGrey) {
    source->cell = {.text = source->text,
                    .length = length,
                    .capacity = QVSPREAD_TEXTSIZE,
                    .flags = isGrey ? QVSPCELL_COLOUR : WORD{0},
                    .colour = GetSysColor(COLOR_GRAYTEXT)};
    return &source->cell;
}

QVSPREADCELL* Label(QVSPREADSOURCE* source, const _qvviewfield& field) {
    lstrcpyn(source->text, field.label ? field.label : "", QVSPREAD_TEXTSIZE);
    return Answer(source, lstrlen(source->text), false);
}

QVSPREADCELL* Value(QVSPREADSOURCE* source, const void* record, const _qvviewfield& field, bool isGrey) {
    source->text[0] = '\0';
    const LONG length = record ? QvViewGetFieldText(source->text, QVSPREAD_TEXTSIZE, record, &field) : 0;
    return Answer(source, length, isGrey);
}

// ---- Fields

QVSPREADCELL* PropertyCell(QVSPREADSOURCE* source, DWORD row, DWORD column, DWORD) {
    if (row >= source->rowCount) return Answer(source, source->text[0] = '\0', false);
    const _qvviewfield& field = FieldOf(source, row);
    if (column == 0) return Label(source, field);
    if (column == 1) return Value(source, source->client[Record], field, IsReadOnly(field));
    return Value(source, source->client[Defaults], field, true);
}

BOOL CanEditProperty(QVSPREADSOURCE* source, DWORD row, DWORD column, DWORD) {
    return column == 1 && row < source->rowCount && !IsReadOnly(FieldOf(source, row));
}

DWORD SetProperty(QVSPREADSOURCE* source, DWORD row, DWORD column, DWORD, LPCSTR text) {
    if (!CanEditProperty(source, row, column, 0)) return 0;
    return QvViewSetFieldText(source->client[Record], &FieldOf(source, row), text) ? QVSPREDRAW_CELL : 0;
}

// ---- Records

void* RecordAt(const QVSPREADSOURCE* source, DWORD row) {
    const auto* const list = static_cast<const tQVLIST*>(source->client[Record]);
    return list && row < static_cast<DWORD>(list->count) ? QvList_Item<void>(list, static_cast<LONG>(row)) : nullptr;
}

const _qvviewfield& FieldOfColumn(const QVSPREADSOURCE* source, DWORD column) {
    return FieldOf(source, static_cast<DWORD>(static_cast<const _spreadcol*>(source->client[Columns])[column].value));
}

DWORD CountRecords(QVSPREADSOURCE* source) {
    const auto* const list = static_cast<const tQVLIST*>(source->client[Record]);
    return list ? static_cast<DWORD>(list->count) : 0;
}

QVSPREADCELL* RecordCell(QVSPREADSOURCE* source, DWORD row, DWORD column, DWORD) {
    const _qvviewfield& field = FieldOfColumn(source, column);
    return Value(source, RecordAt(source, row), field, IsReadOnly(field));
}

BOOL CanEditRecord(QVSPREADSOURCE* source, DWORD row, DWORD column, DWORD) {
    return RecordAt(source, row) && !IsReadOnly(FieldOfColumn(source, column));
}

DWORD SetRecord(QVSPREADSOURCE* source, DWORD row, DWORD column, DWORD, LPCSTR text) {
    if (!CanEditRecord(source, row, column, 0)) return 0;
    return QvViewSetFieldText(RecordAt(source, row), &FieldOfColumn(source, column), text) ? QVSPREDRAW_ROW : 0;
}

// ---- Check boxes

QVSPREADCELL* CheckCell(QVSPREADSOURCE* source, DWORD row, DWORD column, DWORD) {
    if (row >= source->rowCount || column != 0) return Answer(source, source->text[0] = '\0', false);
    const _qvviewfield& field = FieldOf(source, row);
    char value[8];
    QvViewGetFieldText(value, sizeof value, source->client[Record], &field);
    QVSPREADCELL* const cell = Label(source, field);
    cell->flags = value[0] == 'T' ? QVSPCELL_BUTTON | QVSPCELL_CHECKED : QVSPCELL_BUTTON;
    if (IsReadOnly(field)) cell->flags |= QVSPCELL_INACTIVE;
    return cell;
}

BOOL CanEditCheck(QVSPREADSOURCE* source, DWORD row, DWORD column, DWORD) {
    return column == 0 && row < source->rowCount && !IsReadOnly(FieldOf(source, row));
}

DWORD SetCheck(QVSPREADSOURCE* source, DWORD row, DWORD column, DWORD, LPCSTR text) {
    if (!CanEditCheck(source, row, column, 0)) return 0;
    return QvViewSetFieldText(source->client[Record], &FieldOf(source, row), text) ? QVSPREDRAW_CELL : 0;
}

/// Only several rows leave the keys to the grid.
BOOL FilterCheckKey(QVSPREADSOURCE* source, const QVSPREADRANGE* range, UINT, WPARAM key, LPARAM) {
    const bool isHeader = range->firstRow > QVSPREAD_MAXINDEX;
    if (!isHeader && range->firstColumn == range->secondColumn && range->firstRow != range->secondRow) return FALSE;
    if (!isHeader && range->firstRow == range->secondRow && (key == VK_RETURN || key == VK_SPACE))
        SendMessage(source->window, QVSPM_NOTIFY, QVSPN_BUTTONCLICK, 0);
    return TRUE;
}

// ---- Setting up

LRESULT Send(HWND grid, UINT message, WPARAM wParam, const void* record) {
    return SendMessage(grid, message, wParam, record);
}

/// Each grid writes the widths into its columns.
QVSPREADLAYOUT KeepColumns(HWND grid, std::initializer_list<_spreadcol> columns, LPCSTR titles) {
    const auto spread = RecordOf<Spread>(grid);
    std::ranges::copy(columns, spread->ownColumns.begin());
    const auto count = static_cast<DWORD>(columns.size());
    return {count, count, 0, spread->ownColumns.data(), titles};
}

HWND CreateGrid(HWND parent, const RECT& place, int id, DWORD style) {
    constexpr DWORD Common = WS_CHILD | WS_VISIBLE | WS_BORDER | WS_VSCROLL | WS_GROUP | WS_TABSTOP;
    return CreateWindowEx(WS_EX_CLIENTEDGE | WS_EX_NOPARENTNOTIFY, QVSPREAD_CLASS, "", Common | style, place.left,
                          place.top, place.right - place.left, place.bottom - place.top, parent, ChildId(id),
                          reinterpret_cast<HINSTANCE>(GetWindowLong(parent, GWL_HINSTANCE)), nullptr);
}

/// Lists are as high as their whole rows.
void SetUpList(HWND grid, const QVSPREADLAYOUT& layout, const QVSPREADSOURCE& source, LPARAM dialogCode, DWORD flags) {
    const QVSPREADHEADER header{.flags = flags, .numberLimit = NumberLimit};
    SendMessage(grid, QVSPM_SETREDRAWLOCK, TRUE, 0);
    Send(grid, QVSPM_SETCOLUMNS, 0, &layout);
    SendMessage(grid, WM_SETFONT, reinterpret_cast<WPARAM>(QvGetUIFont(QVFONT_UI)), FALSE);
    SendMessage(grid, QVSPM_SETDLGCODE, 0, dialogCode);
    Send(grid, QVSPM_SETSOURCE, 0, &source);
    Send(grid, QVSPM_FITROWS, 0, &header);
    SendMessage(grid, QVSPM_SETREDRAWLOCK, FALSE, 0);
}

}  // namespace

BOOL QvViewField_SetupSpread(HWND grid, void* record, const void* defaults, const _qvviewfield* fields, LONG count) {
    constexpr WORD Editable = QVSPCOL_ASKCANEDIT | QVSPCOL_LEFT;
    const QVSPREADLAYOUT layout =
        defaults
            ? KeepColumns(grid,
                          {NameColumn,
                           {.width = -500, .flags = Editable, .title = ValueTitle},
                           {.width = -500, .flags = QVSPCOL_LEFT, .title = DefaultTitle}},
                          PropertyTitles)
            : KeepColumns(grid, {NameColumn, {.width = 96, .flags = Editable, .title = ValueTitle}}, PropertyTitles);
    const QVSPREADHEADER header{.flags = QVSPHEADER_APPENDROW, .numberLimit = NumberLimit};
    const QVSPREADSOURCE source{
        .client = {record, const_cast<_qvviewfield*>(fields), const_cast<void*>(defaults), nullptr},
        .rowCount = static_cast<DWORD>(count),
        .GetCell = PropertyCell,
        .CanEdit = CanEditProperty,
        .SetText = SetProperty};
    SendMessage(grid, QVSPM_SETREDRAWLOCK, TRUE, 0);
    Send(grid, QVSPM_SETCOLUMNS, 0, &layout);
    SendMessage(grid, QVSPM_SETDLGCODE, 0, AllKeysButEscape);
    Send(grid, QVSPM_SETHEADEROPTIONS, 0, &header);
    Send(grid, QVSPM_SETSOURCE, 0, &source);
    SendMessage(grid, WM_SETFONT, reinterpret_cast<WPARAM>(QvGetUIFont(QVFONT_UI)), FALSE);
    SendMessage(grid, QVSPM_SETREDRAWLOCK, FALSE, 0);
    return TRUE;
}

HWND QvViewField_CreateSpread(HWND parent, const RECT* place, int id, void* record, const void* defaults,
                              const _qvviewfield* fields, LONG count) {
    const HWND grid = CreateGrid(parent, *place, id, PropertyStyle);
    if (grid) QvViewField_SetupSpread(grid, record, defaults, fields, count);
    return grid;
}

BOOL QvListView_SetupSpread(HWND grid, tQVLIST* records, const _qvviewfield* fields, _spreadcol* columns, LPCSTR titles,
                            LONG columnCount) {
    const auto count = static_cast<DWORD>(columnCount);
    const QVSPREADSOURCE source{.client = {records, const_cast<_qvviewfield*>(fields), nullptr, columns},
                                .GetRowCount = CountRecords,
                                .GetCell = RecordCell,
                                .CanEdit = CanEditRecord,
                                .SetText = SetRecord};
    SetUpList(grid, {count, count, 0, columns, titles}, source, AllKeysButEscape, QVSPHEADER_NOAPPENDROW);
    return TRUE;
}

HWND QvListView_Create(HWND parent, const RECT* place, int id, tQVLIST* records, const _qvviewfield* fields,
                       _spreadcol* columns, LPCSTR titles, LONG columnCount) {
    const HWND grid = CreateGrid(parent, *place, id, ListStyle);
    if (grid) QvListView_SetupSpread(grid, records, fields, columns, titles, columnCount);
    return grid;
}

BOOL QvCheckList_SetupSpread(HWND grid, void* record, const _qvviewfield* fields, LONG count) {
    const QVSPREADSOURCE source{.client = {record, const_cast<_qvviewfield*>(fields), nullptr, nullptr},
                                .rowCount = static_cast<DWORD>(count),
                                .GetCell = CheckCell,
                                .CanEdit = CanEditCheck,
                                .SetText = SetCheck,
                                .FilterKey = FilterCheckKey};
    SetUpList(grid, KeepColumns(grid, {CheckColumn}, ""), source, ArrowsButEscape,
              QVSPHEADER_NOAPPENDROW | QVSPHEADER_NOCOLUMNHEADER);
    return TRUE;
}

HWND QvCheckList_Create(HWND parent, const RECT* place, int id, void* record, const _qvviewfield* fields, LONG count) {
    const HWND grid = CreateGrid(parent, *place, id, CheckListStyle);
    if (grid) QvCheckList_SetupSpread(grid, record, fields, count);
    return grid;
}
