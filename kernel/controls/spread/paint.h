#pragma once

#include "kernel/controls/spread/instance.h"

void PaintGrid(Spread& spread);
/// Only while there is nothing else to show: painting covers every pixel by itself.
void EraseGround(Spread& spread, HDC dc);
/// The width that shows every title and text of a column whole; 0 for a hidden one.
LONG MeasureColumn(Spread& spread, DWORD column);
