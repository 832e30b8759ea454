// What the program adds to the dialog that opens media files.

language english

dialog 460, "", 0, 0, 280, 20 {
    style WS_CHILD | WS_VISIBLE | WS_CLIPSIBLINGS | DS_CONTROL | DS_3DLOOK
    ltext    "Re&cent:", -1, 7, 4, 38, 8
    combobox 40185, 53, 2, 214, 100, CBS_DROPDOWNLIST | WS_VSCROLL | WS_TABSTOP
}
