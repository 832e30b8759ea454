#pragma once

#include <vector>

#include "kernel/ui/explorer/storage.h"

// The explorer window: folders on the left, what is in them on the right, an address and buttons above. What the items
// are is up to its storage, and what happens with them up to its host, which hears of it by WM_NOTIFY.

inline constexpr char QVEXPLORER_CLASS[] = "QvKrn_ExplorerEx_Class";

extern "C" {
BOOL QvExplorerEx_RegisterClass(LPCSTR className, HINSTANCE module);
BOOL QvExplorerEx_UnregisterClass(LPCSTR className, HINSTANCE module);
}

// ---- Styles, read when the window is made

constexpr DWORD QVEXPS_REGIONS = 0x0001;       ///< the caption and the list of regions may be shown
constexpr DWORD QVEXPS_BROWSEATONCE = 0x0002;  ///< the first path is open when the window has been made
constexpr DWORD QVEXPS_ALWAYSMOVES = 0x0008;
constexpr DWORD QVEXPS_DRAGSITEMS = 0x0010;  ///< else the host does, from the list
constexpr DWORD QVEXPS_SINGLE = 0x0020;
constexpr DWORD QVEXPS_HOSTCHOOSES = 0x0040;  ///< what a drop of the host does; shortcuts lead to their targets
constexpr DWORD QVEXPS_TREEBUTTON = 0x0080;   ///< as QVEXPS_REGIONS, and the views button is that of the tree
constexpr DWORD QVEXPS_LARGEICONS = 0x0100;
constexpr DWORD QVEXPS_BUTTONSA = 0x0200;
constexpr DWORD QVEXPS_BUTTONSB = 0x0400;
constexpr DWORD QVEXPS_COLUMNORDER = 0x0800;

// ---- The state, which hosts give when they make the window, and store

constexpr int EXPLORER_VIEWS = 8;
constexpr int EXPLORER_COLUMNS = 16;

constexpr DWORD EXPSTATE_FILTER = 0x01;
constexpr DWORD EXPSTATE_PREVIEW = 0x02;
constexpr DWORD EXPSTATE_TREE = 0x04;
constexpr DWORD EXPSTATE_REGIONS = 0x08;
constexpr DWORD EXPSTATE_CAPTION = 0x10;
constexpr DWORD EXPSTATE_DETAILS = 0x20;
constexpr DWORD EXPSTATE_LIST = 0x40;
constexpr DWORD EXPSTATE_LARGEICONS = 0x80;

struct EXPVIEW {
    SHORT widths[EXPLORER_COLUMNS];  ///< 0 is 100
    LONG sortKey;                    ///< the column from 1, negative for descending; 0 is 1
};

/// Nonzero keeps the item.
using EXPFILTER = int (*)(tQVLIST* patterns, tQVLIST* data, int isOn, const char* key);

struct _initexpwindow {
    DWORD flags;
    IExpStorage* storage;
    DWORD focusPane;
    LONG treeWidth;
    LONG regionTop;
    DWORD previewDelay;  ///< 0 is 1000
    EXPVIEW views[EXPLORER_VIEWS];
    LONG regionDirections[8];  ///< 1 ascending, -1 descending
    LONG regionSortColumn;     ///< from 1; 0 is none
    LONG regionWidths[4];
    char path[EXPLORER_PATHROOM];
    tQVLIST* filterData;
    EXPFILTER filter;
    tQVLIST* patterns;  ///< becomes the window's
};

/// The stored form, with 0 in place of pointers.
constexpr std::size_t EXPLORER_STOREDBYTES = 912;
std::vector<BYTE> ExplorerState_Pack(const _initexpwindow& state);
/// False for another size. What is out of range comes as its usual value, and the pointers stay.
bool ExplorerState_Read(const void* data, std::size_t size, _initexpwindow* state);

// ---- Messages

constexpr UINT QVEXPM_SHOWADDRESS = 1536;
constexpr UINT QVEXPM_SETNOTIFYWINDOW = 1537;
constexpr UINT QVEXPM_GETSTATE = 1538;
constexpr UINT QVEXPM_SETSTATE = 1539;
constexpr UINT QVEXPM_SETPREVIEWDELAY = 1540;
constexpr UINT QVEXPM_GETSELECTION = 1541;  ///< wParam: the focused item first. lParam: a list for _EXPSELITEM
constexpr UINT QVEXPM_GETCOLUMNORDERS = 1542;
constexpr UINT QVEXPM_SETCOLUMNORDERS = 1543;
constexpr UINT QVEXPM_HITTEST = 1546;  ///< wParam: a point on the screen. lParam: an EXPHIT
constexpr UINT QVEXPM_SETDROPHILITE = 1547;
constexpr UINT QVEXPM_REFRESH = 1548;
constexpr UINT QVEXPM_SETHOSTVALUE = 1549;
constexpr UINT QVEXPM_GETCURRENTITEM = 1550;
constexpr UINT QVEXPM_REFRESHPATH = 1551;
constexpr UINT QVEXPM_RENAME = 1552;
constexpr UINT QVEXPM_DELETE = 1553;
constexpr UINT QVEXPM_SELECTALL = 1554;
constexpr UINT QVEXPM_SELECTPATHS = 1555;
constexpr UINT QVEXPM_NEWFOLDER = 1556;
constexpr UINT QVEXPM_ADDFAVORITE = 1557;
constexpr UINT QVEXPM_DRAGOVER = 1558;
constexpr UINT QVEXPM_DROP = 1559;
constexpr UINT QVEXPM_DROPEX = 1560;
constexpr UINT QVEXPM_PREVIEW = 1561;
constexpr UINT QVEXPM_GETALLITEMS = 1562;
constexpr UINT QVEXPM_RESETTOPMARGIN = 1563;

struct EXPHIT {
    LONG reserved[2];
    tQVLIST* items;
    LONG index;
    LONG_PTR handle;  ///< of the item in the tree, or its place in the list
    char* treePath;   ///< `path` for items of the tree
    char* path;       ///< the caller's buffer
};

// ---- Commands of menus and buttons

constexpr UINT EXPCMD_UP = 40031;
constexpr UINT EXPCMD_REFRESH = 40032;
constexpr UINT EXPCMD_NEWFOLDER = 40033;
constexpr UINT EXPCMD_DELETE = 40034;
constexpr UINT EXPCMD_ADDFAVORITE = 40035;
constexpr UINT EXPCMD_PREVIEW = 40036;
constexpr UINT EXPCMD_STOPPREVIEW = 40037;
constexpr UINT EXPCMD_AUTOPREVIEW = 40038;
constexpr UINT EXPCMD_VIEWS = 40039;
constexpr UINT EXPCMD_TREE = 40040;
constexpr UINT EXPCMD_REGIONS = 40041;
constexpr UINT EXPCMD_CAPTION = 40042;
constexpr UINT EXPCMD_DETAILS = 40043;
constexpr UINT EXPCMD_FILTER = 40044;
constexpr UINT EXPCMD_RENAME = 40046;
constexpr UINT EXPCMD_HOST = 40047;  ///< goes to the host
constexpr UINT EXPCMD_LISTVIEW = 40048;
constexpr UINT EXPCMD_LARGEICONS = 40049;

// ---- Notifications. Lists of _EXPSELITEM go over to a host that answers nonzero.

constexpr UINT QVEXPN_BEGINDRAG = 1;
constexpr UINT QVEXPN_DRAGOUT = 2;
constexpr UINT QVEXPN_DROPOUT = 3;
constexpr UINT QVEXPN_DRAGCANCEL = 4;
constexpr UINT QVEXPN_DRAGRCLICK = 5;
constexpr UINT QVEXPN_BEGINRDRAG = 6;
constexpr UINT QVEXPN_RDRAGOUT = 7;
constexpr UINT QVEXPN_RDROPOUT = 8;
constexpr UINT QVEXPN_RDRAGCANCEL = 9;
constexpr UINT QVEXPN_PREVIEW = 10;
constexpr UINT QVEXPN_STOPPREVIEW = 11;
constexpr UINT QVEXPN_LISTCONTEXTMENU = 12;
constexpr UINT QVEXPN_GETTOOLTIP = 13;  ///< idFrom: the command. data: an NMTTDISPINFO to fill
constexpr UINT QVEXPN_VIEWMENU = 14;    ///< data: a TPMPARAMS that leaves the button free
constexpr UINT QVEXPN_TREECONTEXTMENU = 15;
constexpr UINT QVEXPN_REGIONCONTEXTMENU = 16;
constexpr UINT QVEXPN_BEGINDRAGOUT = 17;
constexpr UINT QVEXPN_BEGINRDRAGOUT = 18;
constexpr UINT QVEXPN_DROPOPERATION = 19;  ///< the host writes the storage's code into `code`
constexpr UINT QVEXPN_OPEN = 30;
constexpr UINT QVEXPN_SELCHANGE = 31;     ///< data: how many items are selected. value: how many containers
constexpr UINT QVEXPN_TOOLBARSETUP = 32;  ///< an EXPTOOLBARSETUP
constexpr UINT QVEXPN_COMMAND = 33;       ///< value: a command that is the host's
constexpr UINT QVEXPN_GETREGIONS = 40;    ///< data: an EXPREGIONREQUEST to fill
constexpr UINT QVEXPN_REGIONSSHOWN = 41;
constexpr UINT QVEXPN_CAPTIONCHANGED = 50;
constexpr UINT QVEXPN_SETFOCUS = 51;  ///< also when it goes from pane to pane
constexpr UINT QVEXPN_KILLFOCUS = 52;
constexpr UINT QVEXPN_CONFIRMDELETE = 54;  ///< value 1: data is an _EXPITEM; 2: a list of them. The key is the address
constexpr UINT QVEXPN_FOLDERCHANGED = 60;  ///< data: that of the folder
constexpr UINT QVEXPN_CUSTOMDRAW = 61;

constexpr LRESULT EXPDELETE_UNASKED = 2;
constexpr LRESULT EXPDELETE_CANCEL = 3;

struct _EXPNOTIFY : NMHDR {
    LONG x, y;  ///< on the screen
    LONG_PTR data;
    IExpStorage* storage;
    LONG_PTR value;
};

struct EXPTOOLBARSETUP : _EXPNOTIFY {
    const struct TBBUTTON* buttons;  ///< may be replaced; they stay the host's
    LONG buttonCount;
    HIMAGELIST normal, hot, disabled;  ///< the host's, which fills them in
};

struct EXPREGION {
    LONGLONG start;
    LONGLONG length;
    BYTE reserved[24];
    char name[1];  ///< as long as it needs
};
struct EXPREGIONREQUEST {
    char path[260];
    DWORD* value;
    tQVLIST* regions;  ///< of EXPREGION, the host's
};
