#pragma once

#include <span>

#include "platform/com/class_table.h"
#include "plugins/framework/server.h"

// The pack as a whole: its classes, its texts and the window classes of its pages.

inline constexpr char PackName[] = "Tarvex Plug-In Pack";

/// Effects and their pages in turn.
std::span<const ClassTableRow> PackClasses();
const FILTERSETUP* SetupOfEffect(REFCLSID clsid);

/// Of the pack's table, in the user's language. The module's resource strings have numbers of their own.
LPCSTR PackText(UINT id);

/// After AttachPlugIn, and before DetachPlugIn.
void AttachPack();
void DetachPack();
