#pragma once

#include "platform/base/types.h"

// Commands that more than one part of the program knows, by their numbers in the menus.

constexpr UINT COMMAND_DOCKING = 1027;  ///< a floating pane docks when it is dragged there
constexpr UINT COMMAND_FLOATING = 1028;
constexpr UINT COMMAND_MAXIMIZECOLUMN = 1029;
constexpr UINT COMMAND_TOOLBAR = 1030;  ///< a pane that can do so takes the style of a toolbar, or loses it
constexpr UINT COMMAND_NEWSCRIPT = 1045;
constexpr UINT COMMAND_FIRSTRECENT = 1052;  ///< of up to ten scripts
constexpr UINT COMMAND_HOMEPAGE = 1078;
constexpr UINT COMMAND_SUPPORTPAGE = 1082;
constexpr UINT COMMAND_UPDATEPAGE = 1083;
constexpr UINT COMMAND_CONVERT = 1087;
constexpr UINT COMMAND_STOPAFTERFILE = 1088;
constexpr UINT COMMAND_STOP = 1089;
constexpr UINT COMMAND_NEWSPAGE = 1168;
constexpr UINT COMMAND_KNOWLEDGEPAGE = 1169;
constexpr UINT COMMAND_PRODUCTPAGE = 1170;
constexpr UINT COMMAND_FEEDBACKPAGE = 1171;
constexpr UINT COMMAND_REMOVECONVERTED = 1173;
constexpr UINT COMMAND_REMOVE = 40180;
constexpr UINT COMMAND_RESET = 40205;
constexpr UINT COMMAND_PREVIEW = 40208;
constexpr UINT COMMAND_RESETALL = 40210;
