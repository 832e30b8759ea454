#pragma once

#include <memory>
#include <vector>

#include "app/program.h"
#include "app/shell/commands/keyboard_map.h"
#include "app/shell/panes/pane.h"
#include "app/shell/script/recent_scripts.h"
#include "app/shell/skin/fonts.h"
#include "app/shell/skin/skin.h"

// The program's one main window.

constexpr UINT FRM_STARTUPDONE = 1536;
constexpr UINT FRM_ACTIVATED = 1537;
constexpr UINT FRM_SCRIPTFOUND = 1538;

/// Where the frame's children lie: bands around the panes, with splitters between them.
struct FrameBands {
    int width = 0;  ///< of the client area
    int height = 0;
    int splitterWidth = 0;
    int splitterHeight = 4;
    RECT content{};
    int left = 300;
    int top = 0;
    int right = 0;
    int bottom = 310;
    int smallestBottom = 21;
    int verticalSplitter = 0;
    int topSplitter = 0;
    int rightEdge = 0;
    int bottomSplitter = 0;
    int rebarHeight = 0;
    int statusHeight = 0;
    int available = 0;  ///< the height above the status bar
};

enum class SplitterHit { None = 0, Vertical = 1, Bottom = 4 };
enum class SplitterDrag { None, Pressed, Dragging };

struct DockBar;

constexpr int DRAG_FROMOUTSIDE = -1;

/// All that lives as long as the main window, for the main thread alone. Frame_Create makes it. Frame_Destroy ends it,
/// the last member first: typefaces and pictures outlive whatever shows them.
struct FrameState {
    ProgramFonts fonts;
    Skin skin;
    UniqueAccelerators accelerators;  ///< of the keys as they are now
    HWND window = nullptr;
    bool isClosing = false;
    FrameBands bands;
    SplitterHit hit = SplitterHit::None;
    SplitterDrag drag = SplitterDrag::None;
    POINT press{};
    FrameBands pressBands;
    HICON cornerIcon = nullptr;
    std::vector<std::unique_ptr<Pane>> panes;  ///< as they were made
    DockBar* dockBar = nullptr;
    PaneLayouts layouts;                ///< of all panes that can be opened by a command
    std::vector<Pane*> toolbarPanes;    ///< in the strip above the dock bar, as they lie there
    Pane* activePane = nullptr;         ///< had the focus last
    Pane* hoverPane = nullptr;          ///< has heard of a drag last
    int dragSource = DRAG_FROMOUTSIDE;  ///< the id of the pane where what is dragged began
    HWND overlay = nullptr;
    HWND tips = nullptr;
    HWND statusBar = nullptr;
    HWND rebar = nullptr;
    HWND toolbar = nullptr;
    RecentScripts recentScripts;
    HWND lastFocus = nullptr;  ///< inside the frame: gets the focus back
    DWORD heldWordA = 0;       ///< changes that wait for the end of the overlay
    DWORD heldWordB = 0;
};

HWND Frame_Create(HINSTANCE instance);
void Frame_Destroy(HINSTANCE instance);
void Frame_Close(FrameState* frame);
/// Those that floated last. The frame must be visible, or they would come up behind it.
void Frame_OpenFloatingPanes(FrameState* frame);
/// Stores where the window and its panes stand and how they are arranged, and the recent scripts.
void Frame_SaveLayout(FrameState* frame);
void Frame_NotifyChange(FrameState* frame, DWORD wordA, DWORD wordB, bool forced);
void Frame_UpdateTitle();
void Frame_ShowBusyOverlay(FrameState* frame);
void Frame_HideBusyOverlay(FrameState* frame);
bool Frame_IsBusy();  ///< under the overlay

// Tips for whatever lies in the frame. The id names a part of the window, or is itself a window; `window` is asked for
// the text each time, by TTN_NEEDTEXT.
void Tooltip_AddTool(const FrameState* frame, HWND window, UINT_PTR id, bool isIdWindow);
void Tooltip_DeleteTool(const FrameState* frame, HWND window, UINT_PTR id, bool isIdWindow);
void Tooltip_SetToolRect(const FrameState* frame, HWND window, UINT_PTR id, const RECT& area);
void Tooltip_Relay(const FrameState& frame, const MSG& message);  ///< each message of the mouse

// Layout
void Frame_ComputeLayout(FrameBands& bands);
constexpr int FRAME_LAYOUTREBAR = 255;
void Frame_Layout(FrameState* frame, int sizeKind);
void Frame_Invalidate(FrameState* frame);
void Frame_ApplyStatusBar(FrameState* frame);
void Frame_OnMouse(FrameState* frame, UINT message, POINT point);
LRESULT Frame_OnHitTest(FrameState* frame, WPARAM wParam, LPARAM lParam);
BOOL Frame_OnSetCursor(FrameState* frame, HWND window, int hit);
void Frame_OnPaint(FrameState* frame);

/// Whatever menus, toolbars, keys and other parts of the program ask for. What isn't possible now isn't done.
void Frame_OnCommand(FrameState* frame, UINT command, HWND control, UINT code);
