#pragma once

#include "app/shell/panes/pane.h"

// What panes have around them. Docked ones have a grip, a dotted strip on their left by which they are dragged;
// floating ones have a caption, with commands of ours in its menu.

/// Whether the message was the grip's; `result` is then the answer.
bool PaneGrip_OnMessage(const Pane& pane, UINT message, WPARAM wParam, LPARAM lParam, LRESULT& result);

/// The same for the small caption of a popup, by which the user tears it off.
bool PaneCaption_OnMessage(Pane& pane, UINT message, WPARAM wParam, LPARAM lParam, LRESULT& result);

void Pane_BuildSystemMenu(const Pane& pane, HMENU menu);
/// After what its items say has changed.
void Pane_RenewSystemMenu(const Pane& pane);
/// False when it isn't one of those commands.
bool Pane_OnSysCommand(Pane& pane, WPARAM command);
