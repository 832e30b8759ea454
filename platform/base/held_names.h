#pragma once

#include <string>
#include <string_view>

// Internal to the layer: names on the disk may hold what those in C:\... paths can't, such as ':' or a byte that isn't
// UTF-8. Each such byte has a private character of its own there, from U+F001 to U+F0FF, so that every name has its
// path and every path its name.

std::string HeldName(std::string_view nameOnDisk);
std::string NameOnDisk(std::string_view held);
/// Whether a name can stand in a path as it is.
bool CanBeHeld(std::string_view name);

/// With full-width forms or symbols in place of such characters: so paths have them that earlier versions stored, and
/// names on volumes that refuse the real ones.
std::string EarlierHeldName(std::string_view nameOnDisk);
/// Many of them are usual in names of their own, Japanese ones above all.
bool HoldsEarlierStandIn(std::string_view text);
