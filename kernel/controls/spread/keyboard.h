#pragma once

#include "kernel/controls/spread/instance.h"

LRESULT Spread_OnKeyDown(Spread& spread, WPARAM key, LPARAM data);
/// What dialogs leave to the grid; `key` is the one they ask about, or 0.
LRESULT AnswerDialogCode(const Spread& spread, WPARAM key);
