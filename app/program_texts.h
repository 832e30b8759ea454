#pragma once

#include "platform/base/types.h"

// The program's own texts, and the numbers by which menus, messages and language modules know them.

constexpr UINT FIRST_PROGRAMTEXT = 1000;
constexpr UINT PROGRAMTEXT_COUNT = 502;

constexpr UINT TEXT_CANTOPENFILE = 1004;
constexpr UINT TEXT_DONECANCELLED = 1115;
constexpr UINT TEXT_DONE = 1116;
constexpr UINT TEXT_DONEFAILED = 1117;
constexpr UINT TEXT_PROGRAMNAME = 1122;
constexpr UINT TEXT_DOCKING = 1123;
constexpr UINT TEXT_FLOATING = 1124;
constexpr UINT TEXT_DOCKER = 1125;
constexpr UINT TEXT_OFFERREGISTRATION = 1127;
constexpr UINT TEXT_REGISTERFAILED = 1128;
constexpr UINT TEXT_UNREGISTERFAILED = 1129;
constexpr UINT TEXT_NOPLUGIN = 1130;
constexpr UINT TEXT_WIDESTDISKSPACE = 1133;
constexpr UINT TEXT_NOTHINGDROPPED = 1146;
constexpr UINT TEXT_ASKCANCEL = 1147;
constexpr UINT TEXT_OPENING = 1185;
constexpr UINT TEXT_FILESTOCONVERT = 1196;
constexpr UINT TEXT_FIRSTCOLUMN = 1200;  ///< the headers of the list, by column
constexpr UINT TEXT_VIDEOLINE = 1231;
constexpr UINT TEXT_OFFLINE = 1242;
constexpr UINT TEXT_STILLLINE = 1247;
constexpr UINT TEXT_FILETYPE = 1248;
constexpr UINT TEXT_PENDING = 1250;
constexpr UINT TEXT_CONVERTED = 1251;
constexpr UINT TEXT_SCANNED = 1252;
constexpr UINT TEXT_COMPLETE = 1253;
constexpr UINT TEXT_ERROR = 1254;
constexpr UINT TEXT_ERRORCONVERTING = 1255;
constexpr UINT TEXT_ALLMEDIA = 1256;
constexpr UINT TEXT_CANTEXPLORE = 1262;
constexpr UINT TEXT_ALLPATTERN = 1285;
constexpr UINT TEXT_ALLFILES = 1286;
constexpr UINT TEXT_ADDMEDIA = 1287;
constexpr UINT TEXT_UNTITLED = 1288;
constexpr UINT TEXT_PRESET = 1290;
constexpr UINT TEXT_PLUGINS = 1297;
constexpr UINT TEXT_AUDIOFOLDER = 1298;
constexpr UINT TEXT_FXFOLDER = 1299;
constexpr UINT TEXT_PACKAGESFOLDER = 1300;
constexpr UINT TEXT_NEWFOLDER = 1304;
constexpr UINT TEXT_NEWPACKAGE = 1305;
constexpr UINT TEXT_ASKREPLACEPACKAGE = 1306;
constexpr UINT TEXT_NOPLUGINS = 1312;
constexpr UINT TEXT_UNREGISTERED = 1313;
constexpr UINT TEXT_PLUGIN = 1314;
constexpr UINT TEXT_PACKAGE = 1315;
constexpr UINT TEXT_NAMESTAKEN = 1322;
constexpr UINT TEXT_NOTALLMOVED = 1323;
constexpr UINT TEXT_CHAINFULL = 1325;
constexpr UINT TEXT_NOTHINGLOADED = 1328;
constexpr UINT TEXT_CHOOSER = 1330;
constexpr UINT TEXT_NOPLUGINHELP = 1358;
constexpr UINT TEXT_CANTSAVEPRESET = 1359;
constexpr UINT TEXT_CANTDELETEPRESET = 1360;
constexpr UINT TEXT_FIRSTFIELD = 1463;  ///< the names of the metadata fields
constexpr UINT TEXT_UNKNOWNFIELD = 1495;
constexpr UINT TEXT_NOPLAYER = 1496;

/// Pointers to all of them in the order of their numbers, for QvLang_AddStringTable.
const LPCSTR* ProgramTexts();
