#pragma once

#include "app/program.h"
#include "platform/window/window.h"

/// The picture that covers the start: over the place where the frame will open.
void Splash_Show(const WINDOWPLACEMENT* frame);
/// Before every message of the program.
void Splash_Close();
