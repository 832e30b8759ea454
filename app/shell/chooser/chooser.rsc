language english

// What can be done with the plug-ins and folders of the chooser.
menu 462 {
    popup "" {
        item "&Tree View", 40134
    }
}

menu 463 {
    popup "" {
        item "&Tree View", 40134
        item "&Refresh", 40140
        separator
        item "&New Folder", 40141
    }
}

menu 464 {
    popup "" {
        item "&Delete", 40132
        item "Rena&me", 40133
    }
}

menu 465 {
    popup "" {
        item "&Delete", 40132
        item "Rena&me", 40133
    }
}

dialog 461, "Save Plug-In Package", 0, 0, 210, 50 {
    ltext         "&Name:", -1, 7, 9, 24, 8
    combobox      40193, 34, 7, 169, 100, CBS_DROPDOWN | CBS_AUTOHSCROLL | WS_VSCROLL | WS_TABSTOP
    defpushbutton "OK", IDOK, 99, 29, 50, 14
    pushbutton    "Cancel", IDCANCEL, 153, 29, 50, 14
}
