// Which part of a film is shown before a batch.

language english

dialog 467, "Preview Settings", 0, 0, 172, 66 {
    style DS_MODALFRAME | WS_POPUP | WS_CAPTION | WS_SYSMENU
    ltext         "&Start playing (seconds):", -1, 7, 9, 96, 8
    edittext      40004, 108, 7, 44, 12, ES_NUMBER
    control       "", 1174, "QvKrn_Spinner_Class", 153, 7, 11, 12, 0x0011
    ltext         "&Length (seconds):", -1, 7, 27, 96, 8
    edittext      1159, 108, 25, 44, 12, ES_NUMBER
    control       "", 1175, "QvKrn_Spinner_Class", 153, 25, 11, 12, 0x0011
    defpushbutton "Crea&te", IDOK, 60, 45, 50, 14
    pushbutton    "Cancel", IDCANCEL, 115, 45, 50, 14
}
