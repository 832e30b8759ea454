#pragma once

#include <vector>

#include "app/program.h"
#include "kernel/controls/view_fields.h"
#include "platform/base/text.h"

// What the user has chosen. One record for the process, read and written on the main thread.

struct Preferences {
    DWORD version = 100;
    DWORD reserved = 0;
    BOOL resetAll = FALSE;
    BOOL hidesSplash = FALSE;
    DWORD splashTime = 3000;
    LONG leftDockWidth = 300;
    LONG secondBandSize = 0;
    LONG bottomDockHeight = 310;
    BOOL passesExceptions = FALSE;
    BOOL usesMultiMonitor = FALSE;
    BOOL usesScrollWindowEx = FALSE;
    BOOL alwaysUsesClipboard = TRUE;
    BOOL reopensLastScript = FALSE;
    BOOL isRunning = TRUE;  ///< stays set in the store when the program doesn't end properly
    char lastScript[MAX_PATH_UTF8]{};
    char temporaryFolder[MAX_PATH_UTF8]{};
    char webSite[MAX_PATH]{};  ///< empty until we have one
    char mediaFolder[MAX_PATH_UTF8]{};
    BOOL showsRecentScripts = TRUE;
    BOOL showsFullRecentPaths = TRUE;
    DWORD recentScripts = 6;
    BOOL showsMainToolbar = TRUE;
    BOOL showsStatusBar = TRUE;
    BOOL showsSecondToolbar = TRUE;
    LONG listStyle = 1;
    BOOL showsToolbarText = TRUE;
    LONG scriptPaneWidth = 0;
    LONG scriptPaneHeight = 0;
    DWORD skin = 2;
    DWORD skinOptions = 0;
    DWORD modalRunOption = 0;
    char languageTag[MAX_PATH]{};
    LONG languageIndex = 0;
    char lastMediaFolder[MAX_PATH_UTF8]{};
    char lastScriptFolder[MAX_PATH_UTF8]{};
    DWORD lastMediaFilter = 2;
    DWORD chainEditorOptions[3]{0, 0, 1};
    char outputFormat[40] = "80A33477-DD7A-11D2-8761-000000000000";
    char outputTemplate[MAX_PATH] = "Stereo, 44,100 Hz, 16 bit PCM";
    char destinationFolder[MAX_PATH_UTF8]{};
    LONG normalPriority = 0;
    LONG lowPriority = -2;
    BOOL followsActivation = TRUE;
    double interleave = 0.25;
    BOOL keepsFormat = FALSE;
    BOOL usesSourceFolder = FALSE;
    BOOL keepsNames = TRUE;
    BOOL keepsSubFolders = FALSE;
    char appendedText[MAX_PATH]{};
    LONG maximumFiles = -1;
    BOOL removesConverted = FALSE;
};
extern Preferences preferences;

/// The user holds Shift and Ctrl while the program starts.
bool Prefs_IsResetWanted();
void Prefs_Load(Preferences* record);
bool Prefs_Save(Preferences* record);  ///< false when nothing could be stored
/// Only what the next script begins with.
bool Prefs_SaveScriptFields(Preferences* record);
void Prefs_Validate(Preferences* record);
/// Those with a name, for a grid; an empty line stands between groups.
std::vector<_qvviewfield> Prefs_ViewFields();

/// A text that doesn't fit leaves the field empty: a path cut short would name something else.
template <std::size_t Size>
void Prefs_SetText(char (&field)[Size], const std::string& text) {
    lstrcpyn(field, text.size() < Size ? text.c_str() : "", Size);
}

bool TempDir_IsWritable(const std::string& folder);
/// The folder itself, the program's own or the system's for temporary files.
std::string TempDir_FindWritable(const std::string& folder);
