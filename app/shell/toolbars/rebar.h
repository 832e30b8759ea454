#pragma once

#include "app/shell/frame/frame.h"

// The bar below the menu, with the program's main toolbar.

constexpr int REBAR_ID = 1701;

HRESULT Rebar_Create(FrameState* frame);
void Rebar_ShowBand(const FrameState* frame, int band, bool show);
void Toolbar_RebuildMain(FrameState* frame);       ///< after the labels have been turned on or off
void Toolbar_UpdateMain(const FrameState* frame);  ///< shows what is possible now
