#pragma once

#include <string>

#include "platform/window/window.h"

// Help: a book is a folder with pages for the desktop's browser and with short texts for single controls.
//
//   index.html     the contents
//   NUMBER.html    a topic
//   popups.txt     lines of a number, a tab and a text

/// The folder of a book. The name of a help file, which ends with ".hlp" or ".chm", stands for a folder without that
/// end. Empty when there is no such book.
std::string HelpBook(const std::string& helpFile);

constexpr UINT HELP_CONTEXT = 1;       ///< opens the topic `data`
constexpr UINT HELP_QUIT = 2;          ///< closes a text that is shown
constexpr UINT HELP_CONTEXTPOPUP = 8;  ///< shows the text `data`
constexpr UINT HELP_WM_HELP = 12;      ///< `data`: pairs of a control's id and the number of its text, ended by a 0
/// Shown texts stay until the next press, key or change of window, and the call with them. FALSE when there is none.
BOOL WinHelp(HWND window, LPCSTR file, UINT command, DWORD_PTR data);

constexpr UINT HH_DISPLAY_TOPIC = 0;        ///< opens the contents
constexpr UINT HH_DISPLAY_TEXT_POPUP = 14;  ///< `data`: HH_POPUP
constexpr UINT HH_HELP_CONTEXT = 15;        ///< opens the topic `data`
struct HH_POPUP {
    int cbStruct;
    HINSTANCE hinst;
    UINT idString;
    LPCSTR pszText;
    POINT pt;
    COLORREF clrForeground;
    COLORREF clrBackground;
    RECT rcMargins;
    LPCSTR pszFont;
};
/// TRUE when the desktop took the page, or the text was shown.
BOOL HtmlHelp(HWND caller, LPCSTR file, UINT command, DWORD_PTR data);
