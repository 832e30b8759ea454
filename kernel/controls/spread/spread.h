#pragma once

#include "platform/window/window.h"

// The grid: a window that shows the rows of a data source, which it never stores. Rows and columns count from 0.

inline constexpr char QVSPREAD_CLASS[] = "QvKrn_Spread_Class";
inline constexpr char QVSPREADEDIT_CLASS[] = "QvSpreadEdit";

extern "C" {
BOOL SpreadInitialize(HINSTANCE module, LPCSTR className);
/// QvSpreadEdit stays registered.
BOOL SpreadTerminate(HINSTANCE module, LPCSTR className);
}

/// In a hit: a header. In a range: every row, or every column.
constexpr DWORD QVSPREAD_ALL = 0xFFFF;
constexpr DWORD QVSPREAD_MAXINDEX = 0xFF00;  ///< from here up nothing is a real row or column

// Styles, the low word of the window's own.
constexpr DWORD QVSPS_ASKCANEDIT = 0x0002;
constexpr DWORD QVSPS_EDIT = 0x0004;  ///< typing edits the cell in place
constexpr DWORD QVSPS_SIZECOLUMNS = 0x0008;
constexpr DWORD QVSPS_CELLSELECT = 0x0010;
constexpr DWORD QVSPS_ROWSELECT = 0x0020;
constexpr DWORD QVSPS_COLUMNSELECT = 0x0040;
constexpr DWORD QVSPS_TOOLTIPS = 0x0080;
constexpr DWORD QVSPS_MULTIROW = 0x0100;
constexpr DWORD QVSPS_MULTICOLUMN = 0x0200;
constexpr DWORD QVSPS_DRAGROWS = 0x0400;
constexpr DWORD QVSPS_DRAGCOLUMNS = 0x0800;
constexpr DWORD QVSPS_HORZLINES = 0x1000;
constexpr DWORD QVSPS_VERTLINES = 0x2000;
constexpr DWORD QVSPS_SOLIDLINES = 0x4000;
constexpr DWORD QVSPS_FILLLASTCOLUMN = 0x8000;

// Options, set with QVSPM_SETOPTIONS.
constexpr DWORD QVSPO_DRAGCURSOR = 0x01;
constexpr DWORD QVSPO_DRAGSELECTION = 0x02;
constexpr DWORD QVSPO_LIST = 0x04;
constexpr DWORD QVSPO_MULTIRANGE = 0x08;
constexpr DWORD QVSPO_CLICKTHROUGH = 0x10;
constexpr DWORD QVSPO_FULLPAGE = 0x20;

// Beside the dialog code of QVSPM_SETDLGCODE: the dialog gets Esc.
constexpr DWORD QVSPDLGC_LEAVEESCAPE = 0x10000000;

// Flags of a column.
constexpr WORD QVSPCOL_RIGHT = 0;
constexpr WORD QVSPCOL_LEFT = 1;
constexpr WORD QVSPCOL_CENTER = 3;
constexpr WORD QVSPCOL_FILL = 0x0004;
constexpr WORD QVSPCOL_GREYTITLE = 0x0008;
constexpr WORD QVSPCOL_IMAGE = 0x0100;
constexpr WORD QVSPCOL_BUTTON = 0x1000;
constexpr WORD QVSPCOL_IMAGESTRIP = 0x2000;
constexpr WORD QVSPCOL_ASKCANEDIT = 0x4000;
constexpr WORD QVSPCOL_EDITABLE = 0x8000;

constexpr LONG QVSPREAD_TEXTSIZE = 512;

struct QVSPREADSOURCE;

/// Writes the text of a cell control's new value.
using QVSPREADVALUETEXT = void (*)(QVSPREADSOURCE* source, DWORD row, LONG value, LPSTR text, LONG size);

constexpr DWORD QVSPCONTROL_FADER = 1;
constexpr DWORD QVSPCONTROL_SPINNER = 2;
constexpr DWORD QVSPCONTROL_BUTTON = 3;
constexpr DWORD QVSPCONTROL_TRACKBAR = 4;
struct QVSPREADCONTROL {
    DWORD kind;
    LONG minimum;  ///< of a button: its flags
    LONG maximum;
    HANDLE images;   ///< of a button
    LONG home;       ///< of a spinner its style, of a button its width
    DWORD style;     ///< of a spinner the width of its own part
    LONG textWidth;  ///< of a spinner the line step, of a button the image
    LONG step;       ///< of a spinner the page step, of a trackbar the value of its message 1567
    QVSPREADVALUETEXT valueText;
};

struct _spreadcol {
    short width;       ///< in eighths of the digit "0"; negative: a share of what the others leave, in thousandths
    short pixelWidth;  ///< written by the grid; 0 for a column that isn't shown
    WORD flags;
    WORD title;  ///< where it begins in the title block
    LONG value;  ///< the client's own
    const QVSPREADCONTROL* control;
};

/// The client keeps both arrays while the grid uses them.
struct QVSPREADLAYOUT {
    DWORD count;
    DWORD capacity;
    DWORD frozen;
    _spreadcol* columns;
    LPCSTR titles;  ///< each ended by a NUL; up to three lines in one
};

struct QVSPREADRANGE {
    DWORD firstRow, firstColumn;    ///< the corner where it began
    DWORD secondRow, secondColumn;  ///< the corner that moves
    bool operator==(const QVSPREADRANGE&) const = default;
};

constexpr WORD QVSPCELL_ALIGNMENT = 0x0001;
constexpr WORD QVSPCELL_COLOUR = 0x0002;
constexpr WORD QVSPCELL_FONT = 0x0004;
constexpr WORD QVSPCELL_BUTTON = 0x0008;
constexpr WORD QVSPCELL_RADIO = 0x2000;  ///< a radio button in place of a check box
constexpr WORD QVSPCELL_INACTIVE = 0x0100;
constexpr WORD QVSPCELL_PUSHED = 0x0200;
constexpr WORD QVSPCELL_CHECKED = 0x0400;
constexpr WORD QVSPCELL_FIRSTIMAGE = 0x0100;  ///< of a strip; each further bit is the next one
struct QVSPREADCELL {
    LPCSTR text;  ///< not always ended by a NUL
    LONG length;
    LONG capacity;
    BYTE alignment;
    WORD flags;
    COLORREF colour;
    HFONT font;
    HANDLE images;
    LONG imageWidth;
    LONG imageHeight;
    LONG value;  ///< of the cell's control, or the image's index
};

struct QVSPREADROW {
    const void* row;  ///< NULL leaves the line empty
    DWORD value;
};

// What changes with a cell's text, as the source answers it.
constexpr DWORD QVSPREDRAW_CELL = 0x01;
constexpr DWORD QVSPREDRAW_ROW = 0x02;
constexpr DWORD QVSPREDRAW_COLUMN = 0x04;
constexpr DWORD QVSPREDRAW_ROWCOUNT = 0x08;
constexpr DWORD QVSPREDRAW_LEFT = 0x20;
constexpr DWORD QVSPREDRAW_TOP = 0x40;
constexpr DWORD QVSPREDRAW_ASK = 0x80;

constexpr DWORD QVSPPURPOSE_PAINT = 0;
constexpr DWORD QVSPPURPOSE_EDIT = 3;
constexpr DWORD QVSPREAD_REDO = 2025;
constexpr DWORD QVSPREAD_SELECTALL = 32521;

/// Where the grid gets everything. It keeps a copy; each callback gets that copy's address, and NULL stands for a
/// default.
struct QVSPREADSOURCE {
    void* client[4];  ///< the client's own
    DWORD rowCount;   ///< what GetRowCount answered last
    HWND window;      ///< written by the grid

    DWORD (*GetRowCount)(QVSPREADSOURCE* source);
    QVSPREADCELL* (*GetCell)(QVSPREADSOURCE* source, DWORD row, DWORD column, DWORD purpose);
    BOOL (*CanEdit)(QVSPREADSOURCE* source, DWORD row, DWORD column, DWORD purpose);
    DWORD (*SetText)(QVSPREADSOURCE* source, DWORD row, DWORD column, DWORD flags, LPCSTR text);
    QVSPREADROW* (*GetRow)(QVSPREADSOURCE* source, DWORD row);
    DWORD (*GetFormats)(QVSPREADSOURCE* source, const QVSPREADRANGE* range, UINT* formats, LONG capacity, UINT command);
    LRESULT(*DoCommand)
    (QVSPREADSOURCE* source, const QVSPREADRANGE* range, const UINT* format, void* data, UINT command);
    QVSPREADCELL* (*GetHeaderCell)(QVSPREADSOURCE* source, DWORD row, DWORD column, DWORD purpose);
    BOOL (*FilterKey)(QVSPREADSOURCE* source, const QVSPREADRANGE* range, UINT message, WPARAM key, LPARAM data);
    DWORD (*GetRedrawFlags)(QVSPREADSOURCE* source, DWORD row, DWORD column);
    LONG (*GetColumnWidth)(QVSPREADSOURCE* source, DWORD column);

    LPSTR text;         ///< QVSPREAD_TEXTSIZE bytes for the client to fill
    QVSPREADCELL cell;  ///< for the client to fill and answer
};

/// The data of a paste.
struct QVSPREADPASTE {
    const void* data;
    std::size_t size;
};

// ---- Notifications, with this record or the one below

struct QVSPREADNMHDR {
    NMHDR header;
    DWORD row, column;
    LONG x, y;  ///< client coordinates, or -1
};
/// Of QVSPN_COLUMNDROPPED.
struct QVSPREADNMDRAG {
    NMHDR header;
    DWORD row;     ///< QVSPREAD_ALL, unless the selected columns were dragged
    DWORD column;  ///< QVSPREAD_ALL when it was dropped outside
    LONG x, y;
    DWORD draggedColumn;
    DWORD count;
};

constexpr UINT QVSPN_CURRENTCELL = 1;
constexpr UINT QVSPN_CHANGED = 2;
constexpr UINT QVSPN_RCLICK = 3;
constexpr UINT QVSPN_DBLCLK = 4;
constexpr UINT QVSPN_SETFOCUS = 5;
constexpr UINT QVSPN_KILLFOCUS = 6;
constexpr UINT QVSPN_CELLEDITED = 7;
constexpr UINT QVSPN_COMMANDDONE = 8;
constexpr UINT QVSPN_ROWHEADERDBLCLK = 9;
constexpr UINT QVSPN_COLUMNHEADERDBLCLK = 10;
constexpr UINT QVSPN_SELCHANGE = 11;
constexpr UINT QVSPN_ROWSDROPPED = 13;
constexpr UINT QVSPN_COLUMNDROPPED = 14;
constexpr UINT QVSPN_CONTEXTMENU = 15;
constexpr UINT QVSPN_BEGINEDIT = 16;  ///< -1 refuses it
constexpr UINT QVSPN_COLUMNCLICK = 17;
constexpr UINT QVSPN_BUTTONDOWN = 18;
constexpr UINT QVSPN_BUTTONLEAVE = 19;
constexpr UINT QVSPN_BUTTONCLICK = 20;
constexpr UINT QVSPN_BUTTONCLICKMOVED = 21;
constexpr UINT QVSPN_BEGINDRAG = 22;   ///< nonzero takes the drag over
constexpr UINT QVSPN_BEGINRDRAG = 23;  ///< the same

// ---- Messages

/// To the parent before each paint, with the device context and the grid. Whatever text and background colour it
/// leaves there become the grid's.
constexpr UINT QVSPREAD_CTLCOLOR = 319;

constexpr UINT QVSPM_SETFLAG = 1029;
constexpr UINT QVSPM_MOVECOLUMNS = 1031;
constexpr UINT QVSPM_GETCOLUMNCOUNT = 1032;
constexpr UINT QVSPM_GETCOLUMNS = 1034;
constexpr UINT QVSPM_SETCOLUMNS = 1035;
constexpr UINT QVSPM_GETSELECTION = 1038;
constexpr UINT QVSPM_SETCURRENTCELL = 1039;
constexpr UINT QVSPM_GETCELLTEXT = 1040;
constexpr UINT QVSPM_SETCELLTEXT = 1041;
constexpr UINT QVSPM_GETROW = 1042;
constexpr UINT QVSPM_GETCOMMANDSTATE = 1043;
constexpr UINT QVSPM_GETHEADERMETRICS = 1044;
constexpr UINT QVSPM_NOTIFY = 1045;
constexpr UINT QVSPM_GETSOURCE = 1048;
constexpr UINT QVSPM_SETSOURCE = 1049;
constexpr UINT QVSPM_REQUERYROWS = 1050;
constexpr UINT QVSPM_GETROWCOUNT = 1051;
constexpr UINT QVSPM_GETTOPROW = 1052;
constexpr UINT QVSPM_SETTOPROW = 1053;
constexpr UINT QVSPM_CANUNDO = 1054;
constexpr UINT QVSPM_UNDO = 1055;
constexpr UINT QVSPM_GETFROZENCOLUMNS = 1056;
constexpr UINT QVSPM_SETFROZENCOLUMNS = 1057;
constexpr UINT QVSPM_REDRAWCELLS = 1058;
constexpr UINT QVSPM_GETEDITWINDOW = 1059;
constexpr UINT QVSPM_GETNOTIFYWINDOW = 1060;
constexpr UINT QVSPM_SETNOTIFYWINDOW = 1061;
constexpr UINT QVSPM_GETVIEWSTATE = 1062;
constexpr UINT QVSPM_SETVIEWSTATE = 1063;
constexpr UINT QVSPM_GETSELECTIONEND = 1064;
constexpr UINT QVSPM_SETSELECTIONEND = 1065;
constexpr UINT QVSPM_QUERYCELL = 1066;
constexpr UINT QVSPM_SETCELLTEXTEX = 1067;
constexpr UINT QVSPM_MEASURECOLUMNS = 1068;
constexpr UINT QVSPM_FITROWS = 1069;
constexpr UINT QVSPM_SETDLGCODE = 1070;
constexpr UINT QVSPM_BEGINEDIT = 1071;
constexpr UINT QVSPM_ENDEDIT = 1072;
constexpr UINT QVSPM_REDRAWCELL = 1073;
constexpr UINT QVSPM_CANEDITCELL = 1074;
constexpr UINT QVSPM_HITTEST = 1075;
constexpr UINT QVSPM_ROWSCHANGED = 1076;
constexpr UINT QVSPM_GETSTYLE = 1077;
constexpr UINT QVSPM_SETSTYLE = 1078;
constexpr UINT QVSPM_SETHEADEROPTIONS = 1079;
constexpr UINT QVSPM_SETREDRAWLOCK = 1080;
constexpr UINT QVSPM_REDRAWRANGE = 1081;
constexpr UINT QVSPM_ENSUREVISIBLE = 1082;
constexpr UINT QVSPM_SETSORTINDICATOR = 1083;
constexpr UINT QVSPM_SETOPTIONS = 1084;
constexpr UINT QVSPM_GETRANGES = 1085;
constexpr UINT QVSPM_GETRANGECOUNT = 1086;
constexpr UINT QVSPM_SETRANGES = 1087;
constexpr UINT QVSPM_GETSELECTIONSTATE = 1088;
constexpr UINT QVSPM_SETSELECTIONSTATE = 1089;
constexpr UINT QVSPM_GETIDEALSIZE = 1090;
constexpr UINT QVSPM_SETSCROLLING = 1091;
constexpr UINT QVSPM_FREECELLCONTROLS = 1092;
constexpr UINT QVSPM_ENABLESCROLLBAR = 2024;
/// wParam: a column, or QVSPREAD_ALL for all that are shown. Each gets as wide as a double click on its divider makes
/// it.
constexpr UINT QVSPM_FITCOLUMNS = 2026;

constexpr DWORD QVSPHEADER_NOAPPENDROW = 0x1;
constexpr DWORD QVSPHEADER_APPENDROW = 0x2;
constexpr DWORD QVSPHEADER_SIZEBYROWS = 0x4;
constexpr DWORD QVSPHEADER_NOCOLUMNHEADER = 0x8;
struct QVSPREADHEADER {
    DWORD flags;
    LONG numberLimit;
    LONG rowHeaderWidth;      ///< out
    LONG columnHeaderHeight;  ///< out
    LONG digits;              ///< -1 derives them
    LONG extraHeaderWidth;
    LONG extraRowHeight;
};

// What QVSPM_GETSELECTION writes, by its wParam.
constexpr WPARAM QVSPSELECTION_RANGE = 0;       ///< a QVSPREADRANGE as it is
constexpr WPARAM QVSPSELECTION_NORMALISED = 1;  ///< the same from its least to its greatest row and column
constexpr WPARAM QVSPSELECTION_EXTENT = 2;      ///< a QVSPREADEXTENT
struct QVSPREADEXTENT {
    DWORD currentRow, currentColumn, firstRow, firstColumn, rows, columns;
};

struct QVSPREADVIEW {
    DWORD firstRow, firstColumn, secondRow, secondColumn, topRow, firstScrolledColumn;
};

struct QVSPREADSELECTION {
    DWORD topRow, firstScrolledColumn, anchorRow, anchorColumn, currentRow, currentColumn, count;
    QVSPREADRANGE* ranges;
};

struct QVSPREADQUERY {
    DWORD row, column;
    LPCSTR text;
    LONG length;
    QVSPREADROW rowRecord;
    WORD isFilled;
    DWORD purpose;  ///< or the flags for SetText
};
