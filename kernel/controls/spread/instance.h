#pragma once

#include <array>
#include <string>
#include <string_view>
#include <vector>

#include "kernel/controls/spread/geometry.h"
#include "platform/controls/control_record.h"

// The record behind a grid's window, its data source, and what has to be laid out or painted anew.

enum class SpreadState { Idle, Editing, Locked, NoSource };
enum class SpreadArea { Cells, Divider, ColumnHeader, RowHeader };

struct SpreadSelection {
    DWORD currentRow = 0, currentColumn = 0;
    DWORD anchorRow = 0, anchorColumn = 0;
    std::vector<QVSPREADRANGE> ranges{{}};
    int extended = 0;  ///< the range that Shift and drags extend; -1 for none
    bool operator==(const SpreadSelection&) const = default;
};

/// What the mouse does since a button went down.
struct SpreadPress {
    bool byRightButton = false;
    POINT point{};
    DWORD row = QVSPREAD_ALL, column = QVSPREAD_ALL;
    bool inSelection = false;
    bool withShift = false;
    bool withControl = false;
    bool canDrag = false;  ///< a move begins a drag
    bool hasMoved = false;
    bool isDrag = false;       ///< of rows or of a column
    bool isGridsDrag = false;  ///< nobody else took it over
    bool onButton = false;     ///< of a cell
    bool isOverButton = false;
    bool isRowOpen = false;  ///< the rows are others, and the client hasn't told yet which one the current one is
    RECT still{};            ///< leaving it is a move
    RECT boundary{};         ///< leaving it scrolls; empty for never
    SpreadSelection selectionBefore;
};

struct SliderCell;

struct Spread : SpreadSelection {
    explicit Spread(HWND grid) : window(grid) {}
    LRESULT Handle(UINT message, WPARAM wParam, LPARAM lParam);

    HWND window = nullptr;
    HWND notifyWindow = nullptr;
    SpreadState state = SpreadState::NoSource;
    DWORD style = 0;    ///< QVSPS_
    DWORD options = 0;  ///< QVSPO_
    DWORD dialogCode = DLGC_WANTARROWS | DLGC_WANTCHARS;
    bool hasFocus = false;
    bool clientFlag = false;

    // Layout.
    SpreadGeometry geometry;
    bool isLayoutDue = true;
    bool sizesHeaderByRows = false;
    bool hasColumnHeader = true;
    LONG numberLimit = 10000;  ///< rows beyond it have no text in the row header
    LONG headerDigits = -1;    ///< -1 derives them
    LONG extraHeaderWidth = 0;
    LONG extraRowHeight = 0;
    LPCSTR titles = "";
    DWORD columnCapacity = 0;
    std::array<_spreadcol, 66> ownColumns{};  ///< for clients without a table of their own
    DWORD sortColumn = QVSPREAD_ALL;
    bool sortsDown = true;
    HFONT font = nullptr;
    COLORREF textColour = 0;
    COLORREF windowColour = 0;

    // Editing in place.
    HWND edit = nullptr;  ///< lives as long as the grid; none without QVSPS_EDIT
    DWORD editedRow = 0, editedColumn = 0;
    bool isEditChanged = false;

    // Mouse.
    SpreadArea area = SpreadArea::Cells;  ///< under the pointer
    DWORD hotColumn = 0;                  ///< under the pointer, or being resized
    LONG grab = 0;                        ///< from the divider to the pointer that holds it
    LONG resizeLine = -1;                 ///< where it is drawn; -1 for nowhere
    bool isAutoScrolling = false;
    SpreadPress press;

    // Sliders in cells.
    std::vector<std::shared_ptr<SliderCell>> sliders;  ///< for each column, made when it is painted
    std::shared_ptr<SliderCell> heldSlider;            ///< by the mouse

    // The tip over a clipped cell.
    HWND tip = nullptr;
    std::string tipText;
    RECT tipPlace{};

    QVSPREADSOURCE source{};
    char sourceText[QVSPREAD_TEXTSIZE]{};
};

bool AllowsSeveral(const Spread& spread);  ///< cells in one selection
/// A click anywhere selects the row, or the column.
bool SelectsWholeRows(const Spread& spread);
bool SelectsWholeColumns(const Spread& spread);

/// The current cell looks selected, too.
bool LooksLikeList(const Spread& spread);

/// NULL stands for a source without rows.
void SetSource(Spread& spread, const QVSPREADSOURCE* source);
/// A handler may close the window while the grid still works. From then on there is nobody to ask and nobody to tell.
void ForgetClient(Spread& spread);
std::string_view TextOf(const QVSPREADCELL& cell);

/// The notify window's answer. Without a point it is about the current cell.
LRESULT Notify(Spread& spread, UINT code);
LRESULT Notify(Spread& spread, UINT code, POINT point);
LRESULT Notify(Spread& spread, NMHDR* record, UINT code);  ///< of any kind

/// Follows font, columns, headers and size, when any of them has changed.
void UpdateLayout(Spread& spread);
void RequireLayout(Spread& spread);  ///< and paints everything
/// Columns and scroll bars for the size that the window has now.
void LayOutCells(Spread& spread);

void InvalidateAll(Spread& spread);
/// With the parts of both headers that belong to it.
void InvalidateRange(Spread& spread, const QVSPREADRANGE& range);
void InvalidateRanges(Spread& spread);
/// `flags` are QVSPREDRAW_ values.
void InvalidateCell(Spread& spread, DWORD row, DWORD column, DWORD flags);

/// Asks for the row count and paints from the first changed row on. The count before.
DWORD RequeryRows(Spread& spread, DWORD firstChanged);
