#pragma once

#include "platform/controls/styles.h"
#include "platform/window/window.h"

// Messages of the class "Static".

constexpr UINT STM_SETICON = 0x0170;  ///< wParam: the icon, which stays the caller's; answers the last one
constexpr UINT STM_GETICON = 0x0171;
