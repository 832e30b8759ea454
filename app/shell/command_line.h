#pragma once

#include <string>
#include <vector>

#include "app/program.h"

// Switches, paths and response files.

/// White space separates, double quotes keep together, and two of them inside quotes are one.
std::vector<std::string> CommandLine_Split(const std::string& text);

/// The switches that decide what is shown, before any window exists. Answers the mistake that made them all void.
std::string App_ReadDisplaySwitches();
/// File managers start a program in the folder of the file that it is to open. Its disk couldn't be ejected as long as
/// the program stays there. To be called before any thread runs.
void App_LeaveFolderOfFiles();
/// Carries out all that a command line holds; S_FALSE when nothing was opened.
HRESULT App_RunCommandString(const std::string& text, bool skipsFirst);
HRESULT App_RunResponseFile(const std::string& path);
/// The program's own command line, or the last script, once the frame stands.
void Frame_RunStartupCommandLine();
