language english

dialog 69, "General", 0, 0, 252, 134 {
    style WS_CHILD | WS_CLIPSIBLINGS | DS_CONTROL | DS_3DLOOK
    ltext        "General Preferences:", -1, 8, 8, 236, 8
    ltext        "", 40015, 8, 19, 236, 54
    checkbox     "&Recently used project list:", 40019, 8, 81, 122, 10, BS_AUTOCHECKBOX | WS_TABSTOP
    edittext     40020, 134, 79, 22, 13, ES_NUMBER
    control      "", 40021, "QvKrn_Spinner_Class", 157, 79, 9, 13, 0x0011
    pushbutton   "De&fault All", 40022, 188, 78, 56, 15
    ltext        "Choose &Language:", -1, 8, 105, 70, 8
    combobox     40010, 80, 102, 86, 100, CBS_DROPDOWNLIST | WS_VSCROLL | WS_TABSTOP
}

dialog 70, "Quick", 0, 0, 252, 134 {
    style WS_CHILD | WS_CLIPSIBLINGS | DS_CONTROL | DS_3DLOOK
    ltext        "Preferences:", -1, 8, 8, 236, 8
    ltext        "", 40015, 8, 19, 236, 107
}
