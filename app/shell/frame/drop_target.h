#pragma once

#include "app/conversion/list/open_list.h"
#include "app/shell/frame/frame.h"

// Files and folders dragged onto the program, and rows dragged inside it.

/// The source is the id of the pane where it begins. False when nobody takes any of the paths.
bool DragDrop_Begin(FrameState* frame, OpenList& files, int source);
/// The cursor for what lies under the point; IDC_NO refuses.
int DragDrop_Over(FrameState* frame, OpenList& files, POINT screen);
void DragDrop_Drop(FrameState* frame, OpenList& files, POINT screen, bool rightButton);
void DragDrop_EndInternal(FrameState* frame, POINT screen);
void DragDrop_Cancel(FrameState* frame);

/// While it is registered, every drag over the program's windows from outside goes the ways above.
void Frame_RegisterDropTarget(FrameState* frame);
void Frame_RevokeDropTarget(FrameState* frame);

/// The paths of a WM_DROPFILES block.
HRESULT OpenList_AddDropFiles(OpenList& files, HANDLE drop);
/// Takes over the block that one of the frame's windows was sent.
void Frame_OnDropFiles(FrameState* frame, HWND window, HANDLE drop);
