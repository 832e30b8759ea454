#pragma once

#include <memory>

#include "app/conversion/list/open_list.h"
#include "app/shell/panes/layout.h"
#include "platform/window/window.h"

// Every tool window of the frame is a pane: a record of its kind, and a window that can be made anew.

struct FrameState;
struct Pane;

/// What a kind of panes does. Only the first entry must be there.
struct PaneDescriptor {
    /// Everything that the pane's window hears, in all modes alike. The rest goes on to Pane_Default.
    LRESULT (*message)(Pane& pane, UINT message, WPARAM wParam, LPARAM lParam);
    /// The class of a window that fills the pane's and holds all controls. Its procedure is Pane_ContentProc.
    LPCSTR contentClass = nullptr;
    /// Everything that this window hears.
    LRESULT (*contentMessage)(Pane& pane, HWND content, UINT message, WPARAM wParam, LPARAM lParam) = nullptr;
    /// In hover mode it answers the cursor's id, else whether it took the files.
    LRESULT (*drop)(Pane& pane, OpenList* files, POINT screen, int mode) = nullptr;
    /// Before and after Pane_TearOff. After the pane has been closed by that there is none.
    void (*tearOff)(Pane* pane, bool tearsOff, bool isBefore) = nullptr;
};

// Modes of a drop.
constexpr int DROP_HOVER = 0;
constexpr int DROP_LEAVE = 1;
constexpr int DROP_RIGHTBUTTON = 2;
constexpr int DROP_LEFTBUTTON = 3;
constexpr int DROP_INTERNAL = 4;

// Questions to the pane that has the focus: nonzero when the command applies.
constexpr UINT PANE_CANREMOVE = 1589;
constexpr UINT PANE_CANRESET = 1590;
constexpr UINT PANE_CANPREVIEW = 1592;
// Commands that each pane understands in its own way.
constexpr UINT PANE_PROPERTIES = 1560;
constexpr UINT PANE_ACTION = 1561;
constexpr UINT PANE_OTHERACTION = 1562;
/// Something has changed: the parameters are the two words of change bits.
constexpr UINT PANE_CHANGED = 1593;

// Panes with these ids are opened by the command COMMAND_FIRSTPANE + id, at the start too.
constexpr UINT COMMAND_FIRSTPANE = 1098;
constexpr UINT PANE_SCRIPT = 1;
constexpr UINT PANE_FILES = 2;

// Modes
constexpr DWORD PANE_FLOATING = 1;
constexpr DWORD PANE_CHILD = 2;  ///< the dock bar itself
constexpr DWORD PANE_DOCKED = 3;

/// What a floating pane has around it. Without a whole caption it belongs to what has opened it, and never docks: that
/// is for popups, which stay possible though no pane is one at present.
enum class PaneBorder { Caption, Line, SmallCaption };

/// Of a pane that the user moves with the mouse.
struct PaneDrag {
    POINT press{};
    RECT start{};        ///< where the window was then
    DockPlace proposal;  ///< where it would be docked now

    POINT Grab() const { return {press.x - start.left, press.y - start.top}; }
};

/// Kinds derive their records from it.
struct Pane {
    Pane(const PaneDescriptor& kind, UINT number) : descriptor(kind), id(number) {}
    virtual ~Pane() = default;
    /// How the user has arranged what it shows. At log-out no pane comes to its end.
    virtual void SaveSettings() {}

    const PaneDescriptor& descriptor;
    const UINT id;
    FrameState* frame = nullptr;
    HWND window = nullptr;
    HWND content = nullptr;    ///< a window of the descriptor's class, until it ends
    HWND lastFocus = nullptr;  ///< of what lies in the window
    DWORD mode = PANE_CHILD;
    WNDPROC defaultProcedure = DefWindowProc;  ///< that of a dialog while the pane runs as one
    HWND overlay = nullptr;                    ///< covers a floating pane while the frame is busy
    SIZE floatingSize{};
    DockPlace dock;  ///< the last one of a floating pane
    PaneBorder border = PaneBorder::Caption;
    bool isToolbar = false;     ///< docks in the strip above the dock bar
    bool canBeToolbar = false;  ///< the user may turn that on and off
    bool docksWhenDragged = true;
    PaneDrag drag;             ///< the last one
    bool isPreviewed = false;  ///< floats over the dock bar and shows how it would be docked

    // Buttons on the grip. The program's own panes do without them.
    bool hasCloseButton = false;
    bool hasMaximizeButton = false;  ///< for its column

    bool isCaptionHot = false;  ///< a small one, under the pointer

    bool IsModal() const { return defaultProcedure != DefWindowProc; }
    bool CanDock() const { return id < PANE_SLOTS && !IsModal() && border == PaneBorder::Caption; }
    bool IsInDockBar() const { return mode == PANE_DOCKED && !isToolbar; }
};

BOOL Pane_RegisterClass(HINSTANCE instance);
BOOL Pane_UnregisterClass(HINSTANCE instance);

/// The record lives as long as its window. NULL when there is no window. The pane stands where it stood last, or in its
/// usual place while Ctrl is held.
Pane* Pane_Create(FrameState* frame, std::unique_ptr<Pane> record, LPCSTR title, bool isByKey = false);
/// A floating pane with the border that its record names.
Pane* Pane_CreatePopup(FrameState* frame, std::unique_ptr<Pane> record, LPCSTR title, const RECT& place);
/// For the dock bar, which lies in the frame.
Pane* Pane_CreateChild(FrameState* frame, std::unique_ptr<Pane> record, LPCSTR title);
/// The pane as a dialog, until EndDialog gets its window. -1 when the dialog can't be made.
INT_PTR Pane_RunModal(FrameState* frame, HWND owner, std::unique_ptr<Pane> record, LPCSTR title, const RECT& place);
LRESULT Pane_Default(Pane& pane, UINT message, WPARAM wParam, LPARAM lParam);
LRESULT Pane_ContentProc(HWND window, UINT message, WPARAM wParam, LPARAM lParam);
// Each gives the pane another window, with everything in it. False when it stays as it was.
bool Pane_Float(Pane& pane, const RECT& place);
bool Pane_Dock(Pane& pane, const DockPlace& place);
/// Docks a floating pane where it was last, or sets a docked one free where it stands.
bool Pane_ChangeMode(Pane& pane, DWORD mode);
/// Whether a floating pane docks where it is dragged. One that doesn't is a window as a program's own: it can be
/// minimised and maximised, and stands in the task list.
void Pane_SetDocking(Pane& pane, bool docks);
/// False when it can't be one, or is as asked for already.
bool Pane_SetToolbarStyle(Pane& pane, bool isToolbar);
/// Gives a popup a whole caption, where it stands: it is free then. Or closes it.
void Pane_TearOff(Pane& pane, bool tearsOff);
/// Of a floating pane. The upper left corner of what it shows stays where it is.
void Pane_SetClientSize(Pane& pane, SIZE size);
PaneLayout Pane_LayoutOf(const Pane& pane);
void Pane_BringToFront(Pane& pane);
/// For what the user has just put into a pane: one that is closed stays closed.
void Pane_ShowWhenHidden(Pane* pane);
bool Pane_HasFocus(const Pane& pane);

Pane* Frame_FindPaneById(const FrameState* frame, UINT id);
Pane* Frame_PaneFromWindow(const FrameState* frame, HWND window);
Pane* Frame_UppermostPane(const FrameState* frame);  ///< of those inside the frame
/// The active pane is the one that had the focus last: under a dialog, or while another program is in front, the
/// commands stay as they are.
Pane* Frame_SetActivePane(FrameState* frame, Pane* pane);  ///< the one before
void Frame_FollowFocus(FrameState* frame);                 ///< before each message: a key must find the right pane
/// The active pane's answer; 0 without one.
LRESULT Frame_SendToFocusedPane(const FrameState* frame, UINT message);
void Frame_EnablePanes(FrameState* frame, bool enable);  ///< as the frame itself has just been
void Frame_TellPanes(const FrameState* frame, DWORD wordA, DWORD wordB);
