// What a chain of effects shows of itself.

language neutral

dialog 165, "Effects", 0, 0, 276, 150 {
    ltext       "&Available:", -1, 7, 7, 100, 8
    listbox     1059, 7, 17, 100, 106, WS_VSCROLL | WS_TABSTOP
    pushbutton  "A&dd >", 1061, 112, 30, 46, 14
    pushbutton  "< &Remove", 1033, 112, 48, 46, 14
    pushbutton  "&Up", 1083, 112, 78, 46, 14
    pushbutton  "Do&wn", 1084, 112, 96, 46, 14
    ltext       "&Chain:", -1, 163, 7, 106, 8
    listbox     1062, 163, 17, 106, 60, WS_VSCROLL | WS_TABSTOP
    ltext       "&Preset:", -1, 163, 82, 30, 8
    combobox    1063, 195, 80, 74, 100, CBS_DROPDOWNLIST | WS_VSCROLL | WS_TABSTOP
    ltext       "&Name:", -1, 163, 101, 30, 8
    edittext    1060, 195, 99, 74, 12, ES_AUTOHSCROLL
    defpushbutton "OK", IDOK, 165, 129, 50, 14
    pushbutton  "Cancel", IDCANCEL, 219, 129, 50, 14
}

dialog 166, "Effect", 0, 0, 190, 84 {
    ltext       "&Effect:", -1, 7, 9, 38, 8
    combobox    1059, 48, 7, 135, 120, CBS_DROPDOWNLIST | WS_VSCROLL | WS_TABSTOP
    ltext       "&Preset:", -1, 7, 26, 38, 8
    combobox    1063, 48, 24, 135, 120, CBS_DROPDOWNLIST | WS_VSCROLL | WS_TABSTOP
    ltext       "&Name:", -1, 7, 43, 38, 8
    edittext    1060, 48, 41, 135, 12, ES_AUTOHSCROLL
    defpushbutton "OK", IDOK, 79, 63, 50, 14
    pushbutton  "Cancel", IDCANCEL, 133, 63, 50, 14
}

// The pages lie where 1080 is; the dialog grows with the largest.
dialog 167, "", 0, 0, 272, 132 {
    style DS_MODALFRAME | WS_POPUP | WS_CAPTION | WS_SYSMENU | DS_CONTROL
    control     "", 1072, "SysTabControl32", 7, 7, 190, 118, WS_TABSTOP | WS_CLIPSIBLINGS
    ltext       "&Preset:", 1081, 13, 27, 28, 8
    combobox    60, 43, 25, 84, 120, CBS_DROPDOWNLIST | WS_VSCROLL | WS_TABSTOP
    checkbox    "&Bypass", 1074, 146, 26, 46, 10
    control     "", 1078, "SysTabControl32", 11, 41, 182, 80, WS_TABSTOP | WS_CLIPSIBLINGS
    ltext       "", 1080, 13, 43, 178, 78
    defpushbutton "OK", IDOK, 203, 7, 62, 14
    pushbutton  "Cancel", IDCANCEL, 203, 25, 62, 14
    ltext       "C&hain:", 1076, 203, 49, 62, 8
    combobox    1082, 203, 59, 62, 100, CBS_DROPDOWNLIST | WS_VSCROLL | WS_TABSTOP
    pushbutton  "Pre&sets...", 1077, 203, 77, 62, 14
    checkbox    "Bypass &all", 71, 203, 97, 62, 10
}

dialog 168, "", 0, 0, 196, 106 {
    style WS_CHILD | WS_CLIPSIBLINGS | WS_CLIPCHILDREN | DS_CONTROL
    control     "", 1078, "SysTabControl32", 4, 4, 188, 80, WS_TABSTOP | WS_CLIPSIBLINGS
    pushbutton  "OK", IDOK, 88, 88, 50, 14
    pushbutton  "Cancel", IDCANCEL, 142, 88, 50, 14
}

dialog 169, "Presets of the Chain", 0, 0, 166, 48 {
    combobox    1081, 7, 7, 152, 100, CBS_DROPDOWNLIST | WS_VSCROLL | WS_TABSTOP
    defpushbutton "OK", IDOK, 55, 27, 50, 14
    pushbutton  "Cancel", IDCANCEL, 109, 27, 50, 14
}
