language neutral

dialog 1, "General", 0, 0, 180, 90 {
    control "&Name:", 0xFFFF, "Static", 7, 9, 40, 10, WS_CHILD | WS_VISIBLE
    control "", 100, "Edit", 50, 7, 120, 13, WS_CHILD | WS_VISIBLE | WS_TABSTOP | WS_BORDER
    control "&Show at the start", 101, "Button", 7, 30, 120, 10, WS_CHILD | WS_VISIBLE | WS_TABSTOP | BS_AUTOCHECKBOX
}

dialog 2, "Audio", 0, 0, 160, 120 {
    control "&Rate:", 0xFFFF, "Static", 7, 9, 40, 10, WS_CHILD | WS_VISIBLE
    control "", 100, "Edit", 50, 7, 60, 13, WS_CHILD | WS_VISIBLE | WS_TABSTOP | WS_BORDER
}

dialog 3, "Notes", 0, 0, 160, 100 {
    control "Nothing here takes the keyboard.", 0xFFFF, "Static", 7, 9, 140, 10, WS_CHILD | WS_VISIBLE
}

dialog 4, "Two fields and their buttons", 0, 0, 160, 60 {
    control "", 100, "Edit", 7, 7, 60, 13, WS_CHILD | WS_VISIBLE | WS_TABSTOP | WS_BORDER
    control "", 101, "Edit", 77, 7, 60, 13, WS_CHILD | WS_VISIBLE | WS_TABSTOP | WS_BORDER
    control "&Add", 10, "Button", 7, 30, 50, 14, WS_CHILD | WS_VISIBLE | WS_TABSTOP
    control "OK", 1, "Button", 77, 30, 50, 14, WS_CHILD | WS_VISIBLE | WS_TABSTOP | BS_DEFPUSHBUTTON
}
