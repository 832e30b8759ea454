#pragma once

#include <string>

// Internal to the SDL backend.

/// Tells the desktop that another program is about to come up. Handed to that program, the answer allows it to come to
/// the front; empty without an X server.
std::string AnnounceOtherProgram();
