#pragma once

#include <string>
#include <vector>

#include "platform/window/core.h"
#include "platform/window/dialog.h"

// Internal to the window side: what dialogs are made of, and what their windows keep.

struct DialogItem {
    DWORD style = 0;
    DWORD exStyle = 0;
    RECT place{};  ///< left, top, width and height
    int id = 0;
    std::string className;
    std::string text;
    UINT picture = 0;  ///< a resource in place of the text
};

struct DialogDescription {
    DWORD style = 0;
    DWORD exStyle = 0;
    RECT place{};
    std::string className = "#32770";
    std::string title;
    std::string menu;   ///< "#ID" for a number
    int pointSize = 0;  ///< 0: the interface font
    int weight = FW_NORMAL;
    bool isItalic = false;
    std::string face;
    std::vector<DialogItem> items;
    bool isInPixels = false;  ///< not in dialog units
};

/// Null when the module has none of that name.
const DLGTEMPLATE* FindTemplate(HINSTANCE module, LPCSTR name);
/// False for what is no template.
bool ReadDialogTemplate(const void* bytes, DialogDescription* dialog);

struct DialogRecord {
    HFONT font = nullptr;
    bool ownsFont = false;
    SIZE units{};  ///< the mean width and the height of its characters
    int defaultId = 0;
    HWND focus = nullptr;      ///< to return to when the dialog becomes active
    HWND lastFocus = nullptr;  ///< for which the default button was last chosen
    HWND ownChoice = nullptr;  ///< looked like the default button before a button got the focus
    bool hasEnded = false;
    INT_PTR result = 0;
    HWND disabledOwner = nullptr;
    std::function<void(bool backwards)> turnPage;  ///< by Ctrl+Tab, where there are pages

    ~DialogRecord() {
        if (ownsFont) DeleteObject(font);
    }
};

/// The client area in pixels.
SIZE SizeOf(const DialogDescription& description);
/// Made hidden, with its controls; WM_INITDIALOG has run. Null with the last error set.
Window* MakeDialog(const DialogDescription& description, HINSTANCE module, HWND parent, DLGPROC procedure,
                   LPARAM parameter);
/// Runs until the dialog ends. The owner is disabled meanwhile, and then as it was.
INT_PTR RunDialog(const DialogDescription& description, HINSTANCE module, HWND parent, DLGPROC procedure,
                  LPARAM parameter);

/// A third of the way down over its owner, and on the screen.
void PlaceOverOwner(HWND dialog);

/// The control with its siblings, from one that begins a group to the next.
std::vector<Window*> GroupOf(const Window& control);
/// The keyboard goes to a control as Tab does it: texts are selected.
void MoveFocusInDialog(HWND control);
/// The button that Enter presses looks like it.
void ShowDefaultButton(Window& dialog);
/// That is another one when the keyboard has come to a button or left one. Else the program's own choice stays.
void FollowFocusInDialog(Window& dialog);
