#pragma once

#include "app/program.h"
#include "platform/window/window.h"

/// The picture that covers the start: over the place where the frame will open.
void Splash_Show(const WINDOWPLACEMENT* frame);
/// Whatever holds up the frame closes it. Boxes that come before there is a frame do it themselves.
void Splash_Close();
