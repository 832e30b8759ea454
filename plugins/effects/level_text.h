#pragma once

#include "platform/base/types.h"

/// A level as two lines, "-6.00 dB" and "(50.12 %)", for a value in steps of its last decimal. Values down to a
/// negative `infinityLevel` are silence. The length of the text.
extern "C" int QvFormatdBPercentEx(char* buffer, int value, int percentDecimals, int dbDecimals, int infinityLevel,
                                   unsigned long reserved);
